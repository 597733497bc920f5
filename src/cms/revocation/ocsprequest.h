#pragma once

#include "cms/revocation/responders.h"

ZVTASNOcspRequestCertID zvtGetOcspCertID(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer);
ZVTASNx509Extensions zvtGetOcspExtensions(const ZVTOcspSettings& settings);  // a fresh nonce, or nothing
// Returns the DER of a request about one certificate, signed if the settings have a signer.
ZVTBuffer zvtMakeOcspRequest(const ZVTASNOcspRequestCertID& id, const ZVTASNx509Extensions& extensions, const ZVTOcspSettings& settings);
