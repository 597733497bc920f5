#pragma once

#include "cms/asn1/certificate.h"
#include "handshake/signatures.h"

// Which signatures on certificates a TLS 1.2 peer takes: those of the (hash, signature) pairs it names. Suite B narrows them further.

bool isSignedUnder(const ZVTASNx509Certificate& certificate, const SignaturePairs& pairs, const EnvironmentHandle& environment);
bool isSignedUnderCommonPair(const ZVTASNx509Certificate& certificate, const EnvironmentHandle& environment);  // for a client that names none
bool fitsSuiteB(const ZVTASNx509Certificate& certificate, const EnvironmentHandle& environment);               // true while Suite B is off
