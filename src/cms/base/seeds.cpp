#include "cms/base/seeds.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <array>
#include <atomic>

#include "cms/base/errorqueue.h"
#include "cms/base/exception.h"
#include "cms/base/process.h"

namespace {

constinit std::array<std::atomic<OSSL_LIB_CTX*>, 3> libraries{};  // those of defaultProvider() and cryptoLibrary(), and the one for FIPS
constinit std::atomic<std::uint32_t> seededAfter{0};              // the fork count at the last seeding

}  // namespace

void zvtKeepSeeded(OSSL_LIB_CTX* library) {
    const ZVTErrorQueueGuard guard;
    RAND_get0_primary(library);  // creates the generator now, so that forked children inherit it
    for (std::atomic<OSSL_LIB_CTX*>& place : libraries) {
        OSSL_LIB_CTX* empty = nullptr;
        if (place.compare_exchange_strong(empty, library))
            return;
    }
}

// Threads that arrive at the same time all reseed. So none of them draws random numbers before a reseeding is complete.
void zvtRenewSeeds() {
    const std::uint32_t forks = zvt_getForkCount();
    if (seededAfter.load(std::memory_order_acquire) == forks) [[likely]]
        return;
    for (const std::atomic<OSSL_LIB_CTX*>& library : libraries) {
        if (library == nullptr)
            continue;
        EVP_RAND_CTX* const primary = RAND_get0_primary(library);  // reseeding it also reseeds those of the threads
        if (primary == nullptr || EVP_RAND_reseed(primary, 0, nullptr, 0, nullptr, 0) != 1)
            throwError(ZVTError::randomFailed, "No seed for the random numbers of a child");
    }
    seededAfter.store(forks, std::memory_order_release);
}
