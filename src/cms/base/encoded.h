#pragma once

#include <algorithm>

#include "cms/base/buffer.h"

// Encodes an object of libcrypto with its i2d function. The result is empty if that fails.
template <class Object>
ZVTBuffer zvtEncode(const Object* object, int (*encoder)(const Object*, unsigned char**)) {
    ZVTBuffer der;
    der.resize(static_cast<unsigned>(std::max(encoder(object, nullptr), 0)));
    unsigned char* at = der.getValue();
    if (!der.empty())
        encoder(object, &at);
    return der;
}
