/*
 * Translates the code of a TLS 1.3 cipher suite into its cipher, hash, lengths and record limits,
 * and runs digest and HMAC with the suite's hash. The constructor copies one row of a constant
 * table and adds the limits for the kind of cipher. The two functions take the resulting hashKind
 * as a plain number, so they also work without a suite object.
 */
#include "tls13/keys/suite.h"

#include <algorithm>
#include <iterator>

#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/exceptions.h"

namespace {

struct Row {
    std::uint16_t code;
    // Lengths in bytes. The two CCM suites differ only in the tag, which has 16 bytes or 8.
    std::uint8_t cipherKind, hashKind, hashLength, keyLength, ivLength, tagLength;
};
using Suite = tls13CipherSuite;
constexpr Row rows[] = {
    {0x1301, Suite::AES128GCM, Suite::SHA256, 32, 16, 12, 16},        {0x1302, Suite::AES256GCM, Suite::SHA384, 48, 32, 12, 16},
    {0x1303, Suite::ChaCha20Poly1305, Suite::SHA256, 32, 32, 12, 16}, {0x1304, Suite::AES128CCM, Suite::SHA256, 32, 16, 12, 16},
    {0x1305, Suite::AES128CCM8, Suite::SHA256, 32, 16, 12, 8},
};

// One AES-GCM key can safely protect 2 to the power 24.5 full records. The updates start early enough for the peer to answer them.
constexpr std::uint64_t gcmExhaustion = 23726566, gcmReadUpdate = gcmExhaustion - 16384, gcmWriteUpdate = gcmExhaustion - 32768;
// The other ciphers have limits that no connection reaches.
constexpr std::uint64_t farExhaustion = 0xFFFFFFFFFFFFFFFF, farReadUpdate = 0xFFFFFFFF7FFFBFFF, farWriteUpdate = 0xFFFFFFFF07FF7FFF;

[[noreturn]] void throwNoHash() {
    throwError<ZVTSSLException>(Code::wrongState, "No hash selected");
}

}  // namespace

tls13CipherSuite::tls13CipherSuite(std::uint32_t code) {
    const Row* row = std::ranges::find(rows, code, &Row::code);
    // Nothing has been assigned yet at this point, and no suite object results from an unknown
    // code.
    if (row == std::end(rows))
        throwError<ZVTSSLException>(Code::wrongState, "Selected cipher suite is not a TLSV13 cipher suite");
    suiteCode = code;
    cipherKind = row->cipherKind;
    hashKind = row->hashKind;
    hashLength = row->hashLength;
    keyLength = row->keyLength;
    ivLength = row->ivLength;
    tagLength = row->tagLength;
    const bool isGCM = cipherKind == AES128GCM || cipherKind == AES256GCM;
    // For AES-GCM the write update is due at record 23726566 - 32768 = 23693798 and the read
    // update at 23710182. The write limit has to stay the lowest and the exhaustion limit the
    // highest, as they do for the other ciphers.
    writeUpdateLimit = isGCM ? gcmWriteUpdate : farWriteUpdate;
    readUpdateLimit = isGCM ? gcmReadUpdate : farReadUpdate;
    exhaustionLimit = isGCM ? gcmExhaustion : farExhaustion;
}

ZVTBuffer tls13Digest(std::uint32_t hashKind, ZVTASNCBuffer bytes, const ZVTKRYAlgorithmFactory* factory) {
    switch (hashKind) {
        case tls13CipherSuite::SHA256:
            return ZVTKRYUtility::digestData_SHA256(bytes, factory);
        case tls13CipherSuite::SHA384:
            return ZVTKRYUtility::digestData_SHA384(bytes, factory);
        default:
            // A suite made by the default constructor ends here, since its hashKind is noHash.
            throwNoHash();
    }
}

// The key may have any length, as HMAC allows, and the result has the length of the hash.
ZVTBuffer tls13HMAC(std::uint32_t hashKind, ZVTASNCBuffer key, ZVTASNCBuffer bytes, const ZVTKRYAlgorithmFactory* factory) {
    switch (hashKind) {
        case tls13CipherSuite::SHA256:
            return ZVTKRYUtility::hmacData_SHA256(key, bytes, factory);
        case tls13CipherSuite::SHA384:
            return ZVTKRYUtility::hmacData_SHA384(key, bytes, factory);
        default:
            throwNoHash();
    }
}
