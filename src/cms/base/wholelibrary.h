#pragma once

#include <openssl/core_dispatch.h>
#include <openssl/crypto.h>

#include <functional>
#include <initializer_list>
#include <memory>

// The kinds of algorithms that this library uses, except encoders.
inline constexpr std::initializer_list<int> kindsInUse = {OSSL_OP_DIGEST,  OSSL_OP_CIPHER,  OSSL_OP_MAC,       OSSL_OP_KDF,         OSSL_OP_RAND,
                                                          OSSL_OP_KEYMGMT, OSSL_OP_KEYEXCH, OSSL_OP_SIGNATURE, OSSL_OP_ASYM_CIPHER, OSSL_OP_DECODER};

using ZVTOwnedLibrary = std::unique_ptr<OSSL_LIB_CTX, decltype(&OSSL_LIB_CTX_free)>;

// Creates a libcrypto context with all algorithms of these kinds (OSSL_OP_...) that its providers offer. `load` loads the providers.
//
// libcrypto creates the algorithms of a kind when one is first requested, and never again: any that fail then, for lack of memory, are missing for as
// long as the context lives. So this function creates them all at once, while an incomplete context can still be discarded. Forked children then need
// not create them either.
ZVTOwnedLibrary makeWholeLibrary(std::initializer_list<int> kinds, const std::function<void(OSSL_LIB_CTX*)>& load);

// Returns how many algorithms of these kinds the providers offer, but the context lacks. This shows whether a provider that was loaded later is
// complete.
int countMissingAlgorithms(OSSL_LIB_CTX* library, std::initializer_list<int> kinds);
