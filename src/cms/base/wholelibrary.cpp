/*
 * Creates a libcrypto context and checks that the algorithms its providers offer have really
 * become usable objects. For each kind of operation, the entries in the providers' tables are
 * counted against the objects that libcrypto can list. A shortfall leads to a second attempt with
 * a fresh context, which shows whether the gap is permanent or came from a passing lack of memory.
 */
#include "cms/base/wholelibrary.h"

#include <openssl/core_dispatch.h>
#include <openssl/decoder.h>
#include <openssl/evp.h>
#include <openssl/kdf.h>
#include <openssl/provider.h>

#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>

#include "cms/base/errorqueue.h"

namespace {

// Each of these libcrypto functions passes its callback a different object type. The generic
// lambda fits them all, and the counter travels through the untyped argument.
template <auto visitAll>
int countMade(OSSL_LIB_CTX* library) {
    int count = 0;
    visitAll(
        library, [](auto*, void* made) { ++*static_cast<int*>(made); }, &count);
    return count;
}

int countMade(OSSL_LIB_CTX* library, int kind) {
    switch (kind) {
        case OSSL_OP_DIGEST:
            return countMade<EVP_MD_do_all_provided>(library);
        case OSSL_OP_CIPHER:
            return countMade<EVP_CIPHER_do_all_provided>(library);
        case OSSL_OP_MAC:
            return countMade<EVP_MAC_do_all_provided>(library);
        case OSSL_OP_KDF:
            return countMade<EVP_KDF_do_all_provided>(library);
        case OSSL_OP_RAND:
            return countMade<EVP_RAND_do_all_provided>(library);
        case OSSL_OP_KEYMGMT:
            return countMade<EVP_KEYMGMT_do_all_provided>(library);
        case OSSL_OP_KEYEXCH:
            return countMade<EVP_KEYEXCH_do_all_provided>(library);
        case OSSL_OP_SIGNATURE:
            return countMade<EVP_SIGNATURE_do_all_provided>(library);
        case OSSL_OP_ASYM_CIPHER:
            return countMade<EVP_ASYM_CIPHER_do_all_provided>(library);
        case OSSL_OP_DECODER:
            return countMade<OSSL_DECODER_do_all_provided>(library);
    }
    // A kind without a case counts as nothing made, so all that is offered of it would be reported
    // as missing.
    return 0;
}

int countOffered(OSSL_LIB_CTX* library, int kind) {
    std::pair<int, int> kindAndCount(kind, 0);
    const auto addAll = [](OSSL_PROVIDER* provider, void* context) {
        auto& [asked, count] = *static_cast<std::pair<int, int>*>(context);
        int isTransient = 0;
        const OSSL_ALGORITHM* const offered = OSSL_PROVIDER_query_operation(provider, asked, &isTransient);
        // The table ends at an entry without names; a provider that has nothing of this kind may
        // return null.
        for (const OSSL_ALGORITHM* each = offered; each != nullptr && each->algorithm_names != nullptr; ++each)
            ++count;
        OSSL_PROVIDER_unquery_operation(provider, asked, offered);
        // Any other result than 1 could end the walk before the remaining providers are counted.
        return 1;
    };
    OSSL_PROVIDER_do_all(library, addAll, &kindAndCount);
    return kindAndCount.second;
}

bool hasMemory() {
    constexpr std::size_t ample = 1 << 20;
    void* volatile const probe = std::malloc(ample);  // volatile: otherwise the compiler would drop the allocation and return true
    std::free(probe);
    return probe != nullptr;
}

}  // namespace

int countMissingAlgorithms(OSSL_LIB_CTX* library, std::initializer_list<int> kinds) {
    // Each kind is clamped at 0 on its own, so a surplus in one cannot hide a gap in another: 5
    // offered and 7 made adds 0, not -2.
    int missing = 0;
    for (const int kind : kinds)
        missing += std::max(countOffered(library, kind) - countMade(library, kind), 0);
    return missing;
}

ZVTOwnedLibrary makeWholeLibrary(std::initializer_list<int> kinds, const std::function<void(OSSL_LIB_CTX*)>& load) {
    const ZVTErrorQueueGuard guard;
    int missingBefore = 0;
    // `load` may run twice, each time on a new context. If 3 are missing both times and memory is
    // available, the second context is returned without them; 3 and then 1 ends in the exception.
    for (const bool isSecondTry : {false, true}) {
        ZVTOwnedLibrary library(OSSL_LIB_CTX_new(), OSSL_LIB_CTX_free);
        if (!library)
            break;
        load(library.get());
        const int missing = countMissingAlgorithms(library.get(), kinds);
        // If the same number is missing again although there is memory, this libcrypto cannot provide them.
        if (missing == 0 || (isSecondTry && missing == missingBefore && hasMemory()))
            return library;
        missingBefore = missing;
    }
    throw std::bad_alloc();
}
