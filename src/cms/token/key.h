#pragma once

#include "cms/token/session.h"
#include "cms/token/token.h"

CK_ATTRIBUTE tokenKeyType(int algorithm);  // of a template, for ZVTKRYKey::RSA or EC

// The private key of this name that fits the public one. It stays on the token. Empty for other kinds than RSA and EC.
ZVTKRYKey makeTokenKey(std::shared_ptr<const ZVTPKCS11Token> token, const ZVTPKCS11ObjectName& name, const ZVTKRYKey& publicKey);
