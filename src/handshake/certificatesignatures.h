#pragma once

#include "cms/asn1/certificate.h"
#include "handshake/signatures.h"

// Which signatures on certificates a TLS 1.2 peer accepts: those of the (hash, signature) pairs it has named. Suite B restricts them further.

bool isSignedUnder(const ZVTASNx509Certificate& certificate, const SignaturePairs& pairs, const EnvironmentHandle& environment);
bool isSignedUnderCommonPair(const ZVTASNx509Certificate& certificate, const EnvironmentHandle& environment);  // for a client that has named none
bool fitsSuiteB(const ZVTASNx509Certificate& certificate, const EnvironmentHandle& environment);               // always true if Suite B is off
