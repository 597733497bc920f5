#pragma once

#include "cms/token/session.h"
#include "cms/token/token.h"

// The private key of this name, which stays on the token. Empty for other kinds than RSA and EC.
ZVTKRYKey makeTokenKey(std::shared_ptr<const ZVTPKCS11Token> token, const ZVTPKCS11ObjectName& name, const ZVTKRYKey& publicKey);
