/*
 * Wraps random and Base64 helpers of the crypto library; two of the three functions turn its
 * exceptions into return codes.
 */
#include "certificate/random.h"

#include <algorithm>

#include "cms/crypto/utility.h"
#include "state/context.h"
#include "state/frame.h"

ZVTBuffer RNG_GenRanBytes(unsigned count, const ZVTKRYAlgorithmFactory* factory) {
    return ZVTKRYUtility::generatePublicRandomData(count, factory);
}

int RNG_ProtectedGenRanBytes(ZVTContext* context, unsigned char* out, unsigned count) {
    return exceptionFrame("RNG_ProtectedGenRanBytes", [&] {
        if (out == nullptr || count == 0)
            return 0;
        // All bytes are drawn before the copy starts, so an exception here cannot leave the
        // caller's memory half filled. Without a context, a null factory is passed on.
        const ZVTBuffer bytes = RNG_GenRanBytes(count, context != nullptr ? &context->algorithmFactory : nullptr);
        std::copy_n(bytes.getValue(count), count, out);
        return 0;
    });
}

int cms_encodeData_BASE64(ZVTASNCBuffer data, ZVTBuffer& text, const ZVTKRYAlgorithmFactory* factory) {
    return exceptionFrame("cms_encodeData_BASE64", [&] {
        text = ZVTKRYUtility::encodeData_BASE64(data, factory);
        return 0;
    });
}
