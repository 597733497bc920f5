#include "handshake/premaster.h"

#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/stream/data.h"
#include "record/keys.h"
#include "state/connection.h"
#include "state/environment/hellos.h"

namespace {

// 00 02, at least eight non-zero bytes, 00, the secret
constexpr unsigned smallestPadding = 8, smallestFrame = 2 + smallestPadding + 1;

bool isDatagram(ProtocolVersion version) {
    return version.major != 3 && version.major != 2;
}

// DTLS versions are kept as (1,0) and (1,2), and written as FE FF and FE FD.
ProtocolVersion getWireVersion(ProtocolVersion version) {
    return version.major == 1 ? ProtocolVersion{0xFE, static_cast<std::uint8_t>(0xFF - version.minor)} : version;
}

PremasterVersion getExpectedVersion(const SSLHandle& shp) {
    const ProtocolVersion offered = getWireVersion(shp.helloVersion);
    const bool isStrict = shp.connection->environment->hellos->strictClientVersionCheck && offered.major > 2 && offered.minor > 1;
    return {offered, isDatagram(offered) || isStrict};
}

// For keys that return only the content of a block: restores the block, so that the same checks apply to all keys.
ZVTBuffer wrapContent(ZVTASNCBuffer content) {
    ZVTBuffer block;
    block.setSensitiveData();
    block.append(0);
    block.append(2);
    for (unsigned i = 0; i < smallestPadding; ++i)
        block.append(0xFF);
    block.append(0);
    block.append(content);
    return block;
}

ZVTBuffer decryptBlock(const SSLHandle& shp, const ZVTKRYKey& privateKey, ZVTASNCBuffer encrypted) {
    const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(shp);
    const bool givesWholeBlock = ZVTKRYUtility::offersDecryptData_RSA(privateKey);
    ZVTBuffer block;
    block.setSensitiveData();
    try {
        if (givesWholeBlock)
            block = ZVTKRYUtility::decryptData_RSA(privateKey, encrypted, &factory);  // fails only for visible reasons, such as the length
        else
            block = wrapContent(ZVTKRYUtility::decryptData_RSAPKCS(privateKey, encrypted, &factory));
    } catch (const ZVTKRYException&) {  // other exceptions mean that the key is unavailable, whatever the message
        ZVTBuffer nothing;
        nothing.resize(premasterLength);
        block = wrapContent(nothing);  // the checks refuse the zeros, just as they refuse any other bad block
    }
    return block;
}

// This function and the next return a low byte of all ones for "yes", otherwise of 0.
unsigned bytesDiffer(unsigned a, unsigned b) {
    return zvtsslData::constantTimeByteDiffers(static_cast<unsigned char>(a), static_cast<unsigned char>(b));
}

unsigned isPaddingWrong(ZVTASNCBuffer block, unsigned secretLength) {
    const unsigned char* bytes = block.getValue();
    const unsigned separator = block.getLength() - secretLength - 1;
    unsigned wrong = bytesDiffer(bytes[0], 0) | bytesDiffer(bytes[1], 2) | bytesDiffer(bytes[separator], 0);
    for (unsigned i = 2; i < separator; ++i)
        wrong |= ~bytesDiffer(bytes[i], 0);  // a zero here would end the padding early
    return wrong;
}

// Replaces the secret with the end of the block, unless `wrong` is set.
void takeUnless(unsigned wrong, std::span<unsigned char> secret, ZVTASNCBuffer block) {
    const unsigned char* found = block.end() - secret.size();
    // The mask is read again for every byte, so that the compiler does not turn it into a branch.
    const volatile unsigned keep = wrong & 0xFF;
    for (std::size_t i = 0; i < secret.size(); ++i) {
        const unsigned mask = keep;
        secret[i] = static_cast<unsigned char>((secret[i] & mask) | (found[i] & ~mask));
    }
}

}  // namespace

ZVTBuffer makePremaster(const SSLHandle& shp) {
    const ProtocolVersion version = getWireVersion(shp.helloVersion);
    ZVTBuffer premaster = ZVTKRYUtility::generateRandomData(premasterLength, &getAlgorithmFactory(shp));
    premaster.setSensitiveData();
    premaster.assignAt(0, version.major);
    premaster.assignAt(1, version.minor);
    return premaster;
}

ZVTBuffer decryptPremaster(const SSLHandle& shp, const ZVTKRYKey& privateKey, ZVTASNCBuffer encrypted) {
    ZVTBuffer premaster = makePremaster(shp);  // always generated, before the message is examined
    const ZVTBuffer block = decryptBlock(shp, privateKey, encrypted);
    takePremaster(std::span<unsigned char, premasterLength>(premaster.getValue(), premasterLength), block, getExpectedVersion(shp));
    return premaster;
}

ZVTBuffer decryptSecret(const SSLHandle& shp, const ZVTKRYKey& privateKey, ZVTASNCBuffer encrypted, unsigned length) {
    ZVTBuffer secret = ZVTKRYUtility::generateRandomData(length, &getAlgorithmFactory(shp));
    secret.setSensitiveData();
    const ZVTBuffer block = decryptBlock(shp, privateKey, encrypted);
    if (block.getLength() >= smallestFrame + length)
        takeUnless(isPaddingWrong(block, length), secret.span(), block);
    return secret;
}

void takePremaster(std::span<unsigned char, premasterLength> premaster, ZVTASNCBuffer block, PremasterVersion version) {
    if (block.getLength() < smallestFrame + premasterLength)  // depends only on the size of the key
        return;
    const unsigned char* found = block.end() - premasterLength;
    const unsigned otherVersion = bytesDiffer(found[0], version.offered.major) | bytesDiffer(found[1], version.offered.minor);
    const unsigned beforeSSLV3 = (found[0] - 3U) >> 8;  // all ones for versions below 3
    takeUnless(isPaddingWrong(block, premasterLength) | (version.exact ? otherVersion : beforeSSLV3), premaster, block);
}
