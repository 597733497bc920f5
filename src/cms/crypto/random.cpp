// Random bytes.

#include <openssl/rand.h>

#include "cms/base/process.h"
#include "cms/base/seeds.h"
#include "cms/base/shelf.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/utility.h"

namespace {

// Who has no factory may be working for any environment, so the strictest in the process counts.
bool needsFipsGenerator(ZVTKRYUtility::Factory f) {
    return f != nullptr ? f->isFips() : isFipsProviderLoaded();
}

const ZVTKRYAccelerator* findRandomDevice(ZVTKRYUtility::Factory f) {
    return f != nullptr ? f->getAccelerator() : nullptr;
}

// RAND_bytes would ask the generator that the application, or an engine of it, may have put in the place of libcrypto's.
void drawRandom(std::span<unsigned char> bytes, bool fips) {
    ZVTErrorQueueGuard guard;
    zvtRenewSeeds();
    EVP_RAND_CTX* const generator = RAND_get0_public(cryptoLibrary(fips));
    checkCrypto<ZVTKRYException>(generator != nullptr && EVP_RAND_generate(generator, bytes.data(), bytes.size(), 0, 0, nullptr, 0) == 1,
                                 ZVTError::randomFailed, "No random bytes");
}

// libcrypto takes about as long for a kilobyte as for four bytes, and a handshake asks several times.
class RandomStock {
public:
    static constexpr unsigned size = 1024;

    ZVTBuffer take(unsigned count) {
        const std::uint64_t process = zvt_getProcessMark();
        if (d_left < count || process != d_process) {  // a child must not repeat its parent
            d_left = 0;
            drawRandom(d_bytes, false);
            d_left = size;
            d_process = process;
        }
        d_left -= count;
        return ZVTBuffer(count, d_bytes.data() + d_left);
    }

private:
    std::array<unsigned char, size> d_bytes{};
    unsigned d_left = 0;
    std::uint64_t d_process = 0;
};

}  // namespace

ZVTBuffer ZVTKRYUtility::generateRandomData(unsigned count, Factory f) {
    ZVTBuffer bytes;
    bytes.setSensitiveData();  // most of it becomes keys
    bytes.resize(count);
    const ZVTKRYAccelerator* const device = findRandomDevice(f);
    if (count != 0 && (device == nullptr || !device->random(bytes.span())))
        drawRandom(bytes.span(), needsFipsGenerator(f));
    return bytes;
}

ZVTBuffer ZVTKRYUtility::generatePublicRandomData(unsigned count, Factory f) {
    if (count > RandomStock::size || findRandomDevice(f) != nullptr || needsFipsGenerator(f))
        return ZVTBuffer(ZVTASNCBuffer(generateRandomData(count, f)));
    static constinit ZVTShelf<RandomStock> stocks;
    return stocks.borrow([] { return std::make_unique<RandomStock>(); })->take(count);
}
