#pragma once

#include <memory>

#include "cms/base/text.h"

// Drivers of cryptographic tokens. None can be loaded yet: connecting throws 577003.
class ZVTPKCS11Manager {
public:
    static std::unique_ptr<ZVTPKCS11Manager> connectPKCS11(const ZVTString& path);
};
