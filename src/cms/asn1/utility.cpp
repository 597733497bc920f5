/*
 * Wraps the reading and writing of ASN.1 objects so that failures become exceptions, and draws
 * plain facts from decoded structures: hash names, PSS parameters, key sizes. Decoding relies on
 * read() moving a view past what it has consumed, so whatever is left in the view came after the
 * element. Key parameters that cannot be read give size 0, while bad PSS parameters throw. The
 * only state that changes is the process-wide switch for TeletexStrings, which the string classes
 * ask for when they convert text.
 */
#include "cms/asn1/utility.h"

#include <algorithm>
#include <atomic>

#include "cms/asn1/oid.h"

namespace {

struct HashName {
    std::string_view oid;
    const char* name;
};
constexpr HashName hashNames[] = {{ZVTASNOID::VALUE_SHA1DigestAlgorithm, "SHA1"},
                                  {"2.16.840.1.101.3.4.2.4", "SHA224"},
                                  {ZVTASNOID::VALUE_SHA256DigestAlgorithm, "SHA256"},
                                  {ZVTASNOID::VALUE_SHA384DigestAlgorithm, "SHA384"},
                                  {ZVTASNOID::VALUE_SHA512DigestAlgorithm, "SHA512"}};

ZVTString nameOfHash(const ZVTASNAlgorithmID& hash) {
    for (const auto& row : hashNames) {
        if (hash.algorithm == row.oid)
            return row.name;
    }
    return hash.algorithm.display();
}

// P-521 counts as 512 bits, as everywhere in this layer.
struct CurveSize {
    std::string_view oid;
    unsigned bits;
};
constexpr CurveSize curveSizes[] = {{ZVTASNOID::VALUE_EC_NamedCurve_secp256r1, 256},
                                    {ZVTASNOID::VALUE_EC_NamedCurve_secp384r1, 384},
                                    {ZVTASNOID::VALUE_EC_NamedCurve_secp521r1, 512},
                                    {ZVTASNOID::VALUE_EC_NamedCurve_x25519, 256},
                                    {ZVTASNOID::VALUE_EC_NamedCurve_x448, 448}};

// Counts from the highest set bit: 01 00 01 has 24 bits, less 7 leading zeros, which gives 17.
// Zero is the single octet 00 and gives 0.
unsigned bitsOf(const ZVTASNInteger& number) {
    const ZVTBuffer octets = number.getUnsigned();
    unsigned bits = octets.getLength() * 8;
    // Testing bits first keeps octets[0] from throwing when the number has no octets.
    for (unsigned mask = 0x80; bits != 0 && mask != 0 && (octets[0] & mask) == 0; mask >>= 1)
        --bits;
    return bits;
}

// The view is passed by value, so the caller's data stays unmoved. Unlike setDEREncoding, this
// reports failure as false.
template <class Structure>
bool readWhole(Structure& structure, ZVTASNCBuffer der) {
    return structure.read(der) == 0 && der.empty();
}

// RSA keys carry their modulus in the key itself; for DSA and Diffie-Hellman the size is that of
// the prime in the algorithm parameters. For curves only the name counts. Unknown algorithms,
// unknown curves and unreadable structures give 0.
unsigned sizeOf(const ZVTASNSubjectPublicKeyInfo& spki) {
    const ZVTASNObjectID& algorithm = spki.algorithm.algorithm;
    ZVTASNRSAPublicKey rsa;
    if (algorithm == ZVTASNOID::VALUE_RSA || algorithm == ZVTASNOID::VALUE_RSASSAPSSSignature)
        return readWhole(rsa, spki.subjectPublicKey) ? bitsOf(rsa.modulus) : 0;
    ZVTASNDssParms dss;
    if (algorithm == ZVTASNOID::VALUE_DSA)
        return readWhole(dss, spki.algorithm.parameters) ? bitsOf(dss.p) : 0;
    ZVTASNDHParms dh;
    if (algorithm == ZVTASNOID::VALUE_DiffieHellman)
        return readWhole(dh, spki.algorithm.parameters) ? bitsOf(dh.prime) : 0;
    ZVTASNObjectID curve;
    if (algorithm == ZVTASNOID::VALUE_EC_ecPublicKey && readWhole(curve, spki.algorithm.parameters)) {
        for (const auto& row : curveSizes) {
            if (curve == row.oid)
                return row.bits;
        }
    }
    return 0;
}

ZVTBuffer bytesOf(const std::string& text) {
    return ZVTBuffer(ZVTASNCBuffer(text));
}

// Atomic because one thread may change the switch while others convert strings.
std::atomic<bool> t61asLatin1 = true;

}  // namespace

// The object has already been filled when trailing octets are found, so its content must not be
// used after an exception.
void ZVTASNUtility::setDEREncoding(ZVTASNObject& object, ZVTASNCBuffer der) {
    if (const int error = object.read(der); error != 0)
        throwError<ZVTASNException>(error, "An ASN.1 encoding cannot be read");
    if (!der.empty())
        throwError<ZVTASNException>(ZVTError::badDER, "Something follows an ASN.1 encoding");
}

ZVTBuffer ZVTASNUtility::getDEREncoding(const ZVTASNObject& object) {
    ZVTBuffer der;
    if (const int error = object.write(der); error != 0)
        throwError<ZVTASNException>(error, "An ASN.1 object cannot be written");
    return der;
}

const ZVTASNx509Extension* ZVTASNUtility::getExtension(const ZVTASNx509Extensions& list, std::string_view oid) {
    // Converted once here, so that the search compares encoded octets.
    const ZVTASNObjectID wanted(oid);
    // The first match wins. The pointer leads into the list and is valid only while the list lives
    // unchanged.
    const auto found = std::find_if(list.begin(), list.end(), [&](const ZVTASNx509Extension& extension) { return extension.extnID == wanted; });
    return found != list.end() ? &*found : nullptr;
}

void ZVTASNUtility::decodePSSParams(ZVTASNCBuffer parameters, ZVTString& hashName, ZVTString& mgfHashName, int& saltLength) {
    ZVTASNRSASSAPssParms pss;
    if (!parameters.empty())
        setDEREncoding(pss, parameters);
    readPSSParams(pss, hashName, mgfHashName, saltLength);
}

// The outputs are assigned after all checks, so rejected parameters leave them as they were.
void ZVTASNUtility::readPSSParams(const ZVTASNRSASSAPssParms& pss, ZVTString& hashName, ZVTString& mgfHashName, int& saltLength) {
    if (!(pss.maskGenAlgorithm->algorithm == ZVTASNOID::VALUE_MGF1))
        throwError<ZVTASNException>(ZVTError::badDER, "A mask generation function is unknown");
    ZVTASNAlgorithmID mgfHash;
    setDEREncoding(mgfHash, pss.maskGenAlgorithm->parameters);
    const std::int64_t salt = pss.saltLength->getNumber();
    // The range is checked in 64 bits, before the cast to int could cut anything off.
    if (salt < 0 || salt > 0xFFFF)
        throwError<ZVTASNException>(ZVTError::badDER, "A salt length makes no sense");
    hashName = nameOfHash(*pss.hashAlgorithm);
    mgfHashName = nameOfHash(mgfHash);
    saltLength = static_cast<int>(salt);
}

std::vector<ZVTASNUtility::SpkiElement> ZVTASNUtility::getSpkiData(const ZVTASNSubjectPublicKeyInfo& spki) {
    constexpr int algorithmId = 664, bitsId = 665, keyId = 666;  // the numbers that the application uses for these elements
    // The size is passed as decimal text, such as "2048", and as "0" if it could not be
    // determined.
    return {{algorithmId, bytesOf(spki.algorithm.algorithm.display())},
            {bitsId, bytesOf(std::to_string(sizeOf(spki)))},
            {keyId, spki.subjectPublicKey.getValue()}};
}

void ZVTCMSGlobal::setT61asLatin1(bool on) {
    t61asLatin1 = on;
}

bool ZVTCMSGlobal::treatT61asLatin1() {
    return t61asLatin1;
}
