/*
 * Turns unsigned big-endian bytes into an owned BIGNUM, throwing if they exceed an int's range.
 */
#pragma once

#include <openssl/bn.h>

#include "cms/base/buffer.h"
#include "cms/crypto/libcrypto.h"

using Number = ZVTOwned<BIGNUM, BN_free>;

inline Number toNumber(ZVTASNCBuffer bigEndian) {
    return Number(checkAllocated(BN_bin2bn(bigEndian.getValue(), cryptoLength(bigEndian.getLength()), nullptr)));
}
