#pragma once

#include "cms/token/session.h"
#include "cms/token/token.h"

CK_ATTRIBUTE tokenKeyType(int algorithm);  // to search for keys of ZVTKRYKey::RSA or EC

// Returns the private key that has this name and belongs to the public key. It stays on the token. Empty unless it is an RSA or EC key.
ZVTKRYKey makeTokenKey(std::shared_ptr<const ZVTPKCS11Token> token, const ZVTPKCS11ObjectName& name, const ZVTKRYKey& publicKey);
