#pragma once

#include <openssl/core_dispatch.h>
#include <openssl/crypto.h>

#include <functional>
#include <initializer_list>
#include <memory>

// The kinds of algorithms that this library asks for.
inline constexpr std::initializer_list<int> kindsInUse = {OSSL_OP_DIGEST,  OSSL_OP_CIPHER,  OSSL_OP_MAC,       OSSL_OP_KDF,         OSSL_OP_RAND,
                                                          OSSL_OP_KEYMGMT, OSSL_OP_KEYEXCH, OSSL_OP_SIGNATURE, OSSL_OP_ASYM_CIPHER, OSSL_OP_DECODER};

using ZVTOwnedLibrary = std::unique_ptr<OSSL_LIB_CTX, decltype(&OSSL_LIB_CTX_free)>;

// A context of libcrypto with all the algorithms that its providers offer, of these kinds (OSSL_OP_...). `load` gives it the providers.
//
// libcrypto makes the algorithms of a kind when it is first asked for one, and never again: what fails there, for lack of memory, is missing for as
// long as the context lives. So they are made here, where a context that lacks some can still be given up. Forked children need not make them either.
ZVTOwnedLibrary makeWholeLibrary(std::initializer_list<int> kinds, const std::function<void(OSSL_LIB_CTX*)>& load);

// The same for a provider that is loaded later: how many algorithms are missing?
int countMissingAlgorithms(OSSL_LIB_CTX* library, std::initializer_list<int> kinds);
