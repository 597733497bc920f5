/*
 * Converts signature pairs between their bytes in a message and a vector, and selects those that
 * the configuration permits.
 */
#include "extension/signaturepairs.h"

#include <algorithm>

#include "state/environment/algorithms.h"

ZVTBuffer encodeSignaturePairs(const SignaturePairs& pairs) {
    ZVTBuffer bytes;
    for (const auto& [hash, signature] : pairs) {
        // Each cast keeps only the low byte, so both numbers must be below 256.
        bytes.append(static_cast<unsigned char>(hash));
        bytes.append(static_cast<unsigned char>(signature));
    }
    return bytes;
}

SignaturePairs decodeSignaturePairs(ZVTASNCBuffer bytes) {
    SignaturePairs pairs;
    // Comparing i + 1 keeps both reads inside the buffer: five bytes give two pairs, at 0 and 2,
    // and an empty buffer gives none.
    for (unsigned i = 0; i + 1 < bytes.getLength(); i += 2)
        pairs.emplace_back(bytes[i], bytes[i + 1]);
    return pairs;
}

SignaturePairs decodeAllowedSignaturePairs(ZVTASNCBuffer bytes, const SignaturePairs& allowed) {
    SignaturePairs pairs = decodeSignaturePairs(bytes);
    std::erase_if(pairs, [&](SignaturePair pair) { return std::ranges::find(allowed, pair) == allowed.end(); });
    return pairs;
}

SignaturePairs getAcceptedSignaturePairs(const EnvironmentHandle& environment) {
    SignaturePairs pairs;
    environment.algorithms->sigAlgList.getSigAlgListValues(pairs);
    if (pairs.empty())
        ZVTSigAlgList::getSecureSigAlgListValues(pairs);
    return pairs;
}
