/*
 * Refuses every token driver: connecting throws, with the path in the message.
 */
#include "cms/crypto/pkcs11.h"

#include "cms/base/exception.h"

std::unique_ptr<ZVTPKCS11Manager> ZVTPKCS11Manager::connectPKCS11(const ZVTString& path) {
    throwError<ZVTPKCS11Exception>(ZVTError::driverNotLoaded, "Drivers of cryptographic tokens are not supported: " + path);
}
