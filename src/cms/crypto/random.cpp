// Random bytes.

#include <openssl/rand.h>

#include "cms/base/process.h"
#include "cms/base/seeds.h"
#include "cms/base/shelf.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/utility.h"

namespace {

// A caller without a factory may work for any environment, so the strictest one in the process decides.
bool needsFipsGenerator(ZVTKRYUtility::Factory f) {
    return f != nullptr ? f->isFips() : isFipsProviderLoaded();
}

const ZVTKRYAccelerator* findRandomDevice(ZVTKRYUtility::Factory f) {
    return f != nullptr ? f->getAccelerator() : nullptr;
}

// Not RAND_bytes: it would use a generator with which the application, or one of its engines, may have replaced libcrypto's.
void drawRandom(std::span<unsigned char> bytes, bool fips) {
    ZVTErrorQueueGuard guard;
    zvtRenewSeeds();
    EVP_RAND_CTX* const generator = RAND_get0_public(cryptoLibrary(fips));
    checkCrypto<ZVTKRYException>(generator != nullptr && EVP_RAND_generate(generator, bytes.data(), bytes.size(), 0, 0, nullptr, 0) == 1,
                                 ZVTError::randomFailed, "No random bytes");
}

// Four random bytes take libcrypto about as long as a kilobyte. A handshake needs a few bytes several times, so they are taken from a stock.
class RandomStock {
public:
    static constexpr unsigned size = 1024;

    ZVTBuffer take(unsigned count) {
        const std::uint64_t process = zvt_getProcessMark();
        if (d_left < count || process != d_process) {  // a forked child must not repeat its parent's bytes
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
    bytes.setSensitiveData();  // most of them become keys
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
