#pragma once

#include "cms/revocation/responders.h"

ZVTASNOcspRequestCertID zvtGetOcspCertID(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer);
ZVTASNx509Extensions zvtGetOcspExtensions(const ZVTOcspSettings& settings);  // a fresh nonce, or nothing
// The DER of a request about one certificate, signed when the settings have a signer.
ZVTBuffer zvtMakeOcspRequest(const ZVTASNOcspRequestCertID& id, const ZVTASNx509Extensions& extensions, const ZVTOcspSettings& settings);
