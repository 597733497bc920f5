#pragma once

#include "cms/asn1/certificate.h"
#include "handshake/signatures.h"

// Whether the receiver of a certificate accepts the signature on it: the receiver's (hash, signature) pairs decide. Suite B restricts them further.

bool isSignedUnder(const ZVTASNx509Certificate& certificate, const SignaturePairs& pairs, const EnvironmentHandle& environment);
bool isSignedUnderCommonPair(const ZVTASNx509Certificate& certificate, const EnvironmentHandle& environment);  // for a client that has named none
bool fitsSuiteB(const ZVTASNx509Certificate& certificate, const EnvironmentHandle& environment);               // always true if Suite B is off
