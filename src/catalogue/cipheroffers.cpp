/*
 * Negotiates cipher suites in both directions: it encodes the enabled lists as a client's offer,
 * and picks a suite from an offer that a peer has sent. Selection walks the own list and looks up
 * each code in the offer, so the own order of preference decides, and the lists stay as they are.
 * Building an offer, in contrast, goes through joinEnabled, which empties lists of disabled
 * protocols for good. Both directions treat codes as big-endian numbers of two or three bytes.
 */
#include "catalogue/ciphersuite.h"

#include <algorithm>
#include <optional>

#include "catalogue/suites.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"

// Suites on the wire: the client's offer, and the choice from a peer's offer. An entry has two bytes, or three in a hello in SSLv2 format.

using enum CipherProtocol;

// The position counts bytes, not entries. The bytes C0 2F give 0xC02F. Nothing is checked here:
// the caller must ensure that a whole entry is left.
static std::uint32_t entryAt(ZVTASNCBuffer offer, unsigned position, unsigned size) {
    std::uint32_t code = 0;
    for (unsigned i = 0; i < size; ++i)
        code = code << 8 | offer.getValue()[position + i];
    return code;
}

static bool isOffered(std::uint32_t code, ZVTASNCBuffer offer, unsigned size) {
    // The subtraction cannot wrap, because position advances only after a whole entry was
    // available. With a length of 5 and a size of 2, entries at 0 and 2 are read and the last byte
    // is left over.
    for (unsigned position = 0; offer.getLength() - position >= size; position += size)  // an incomplete last entry is ignored
        if (entryAt(offer, position, size) == code)
            return true;
    return false;
}

// RSA is defined by what it excludes, DSA and EC by what they include. A code that is in none of
// these sets is therefore served by RSA, but not by DSA or EC.
static bool canServe(ServerKey key, std::uint32_t code) {
    using namespace Suites;
    if (contains(allowedTLSV13, code))  // a suite of TLS 1.3 does not depend on the kind of key
        return true;
    switch (key) {
        case ServerKey::RSA:
            return !contains(ecdsa, code) && !contains(dss, code);
        case ServerKey::DSA:
            return contains(dss, code);
        case ServerKey::EC:
            return contains(ecc, code) && !contains(ecrsa, code);
        case ServerKey::any:
            break;
    }
    return true;
}

// The list from which a version negotiates. DTLS versions are considered only if DTLS is enabled.
static std::optional<CipherProtocol> protocolOf(std::uint32_t enabledProtocols, std::uint8_t major, std::uint8_t minor) {
    // The DTLS bits lie in the upper half of the mask. Either of them admits both DTLS versions
    // here, so a caller that needs the exact version enabled must test its own bit, as allows
    // does.
    if (enabledProtocols >> 16 != 0 && major == 1 && (minor == 0 || minor == 2))
        return minor == 2 ? DTLSV12 : DTLSV10;
    // The minor number is the index: 3.0 is SSLV30 and 3.4 is TLSV13. Higher ones, such as 3.5,
    // have no list.
    constexpr CipherProtocol byMinor[] = {SSLV30, TLSV10, TLSV11, TLSV12, TLSV13};
    if (major == 3 && minor < std::size(byMinor))
        return byMinor[minor];
    return std::nullopt;
}

bool CipherSuite::allows(std::uint32_t enabledProtocols, std::uint8_t major, std::uint8_t minor, std::uint32_t code) const {
    // Major version 2 means SSLv2 whatever the minor number is.
    const std::optional<CipherProtocol> protocol = major == 2 ? SSLV20 : protocolOf(enabledProtocols, major, minor);
    return protocol && (enabledProtocols & getProtocolMask(*protocol)) != 0 && std::ranges::count((*this)[*protocol], code) != 0;
}

// The mask only decides whether DTLS versions are considered; the bit of a TLS version is not
// tested here. With an own list of C030, C02F and an offer of C02F, C030, the result is C030.
int CipherSuite::selectV3Cipher(std::uint32_t enabledProtocols, std::uint8_t major, std::uint8_t minor, ZVTASNCBuffer offer, ServerKey key) const {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::selectV3Cipher");
    if (auto protocol = protocolOf(enabledProtocols, major, minor))
        for (std::uint32_t code : (*this)[*protocol])
            if (canServe(key, code) && isOffered(code, offer, 2))
                return static_cast<int>(code);
    return -1;
}

int CipherSuite::selectV3CipherFromV2(std::uint8_t major, std::uint8_t minor, ZVTASNCBuffer offer) const {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::selectV3CipherFromV2");
    // A mask of 0 rules out DTLS, which has no hello in SSLv2 format. Two-byte suites appear there
    // with a leading zero, so 0x002F matches the bytes 00 00 2F.
    auto protocol = protocolOf(0, major, minor);
    if (protocol && *protocol != TLSV13)
        for (std::uint32_t code : (*this)[*protocol])
            if (Suites::isInSSLV2Hello(code) && isOffered(code, offer, 3))
                return static_cast<int>(code);
    return -1;
}

int CipherSuite::selectV2Cipher(ZVTASNCBuffer offer) const {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::selectV2Cipher");
    for (std::uint32_t code : (*this)[SSLV20])
        if (isOffered(code, offer, 3))
            return static_cast<int>(code);
    return -1;
}

bool CipherSuite::search_V3Suite(std::uint32_t code, ZVTASNCBuffer offer) {
    // Without the test for an even length, isOffered would silently ignore the last byte.
    return offer.getLength() % 2 == 0 && isOffered(code, offer, 2);
}

// Joins the lists of the enabled protocols, each suite once, and empties the others.
static CipherSpecList joinEnabled(CipherSuite& suites, std::uint32_t enabledProtocols, std::span<const CipherProtocol> protocols) {
    // The order of the protocols sets the order of the offer, and a repeated suite keeps its first
    // place: lists of 1, 2 and 2, 3 become 1, 2, 3. A disabled list is emptied before it is read,
    // so it adds nothing.
    CipherSpecList joined;
    for (CipherProtocol protocol : protocols) {
        if ((enabledProtocols & CipherSuite::getProtocolMask(protocol)) == 0)
            suites[protocol].clear();
        for (std::uint32_t code : suites[protocol])
            if (!contains(joined, code))
                joined.push_back(code);
    }
    return joined;
}

static ZVTBuffer encode(const CipherSpecList& codes, unsigned size) {
    if (codes.empty())
        throwError<ZVTSSLException>(Code::Engine::noCiphers, "No Ciphers.");
    ZVTBuffer offer;
    offer.reserve(static_cast<unsigned>(codes.size()) * size);
    for (std::uint32_t code : codes)
        for (unsigned shift = size * 8; shift != 0; shift -= 8)
            offer.append(static_cast<unsigned char>(code >> (shift - 8)));
    return offer;
}

ZVTBuffer CipherSuite::getV3CipherSuite(std::uint32_t enabledProtocols) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::getV3CipherSuite");
    constexpr CipherProtocol protocols[] = {DTLSV12, DTLSV10, TLSV13, TLSV12, TLSV11, TLSV10, SSLV30};
    return encode(joinEnabled(*this, enabledProtocols, protocols), 2);
}

ZVTBuffer CipherSuite::getV3CipherSuiteInV2(std::uint32_t enabledProtocols) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::getV3CipherSuiteInV2");
    // TLS 1.2 is not among the protocols joined below, so joinEnabled would not empty its list.
    if ((enabledProtocols & getProtocolMask(TLSV12)) == 0)
        (*this)[TLSV12].clear();
    constexpr CipherProtocol protocols[] = {TLSV11, TLSV10, SSLV30, SSLV20};
    CipherSpecList codes = joinEnabled(*this, enabledProtocols, protocols);
    // This filters the joined copy; the lists themselves keep these suites. If none is left,
    // encode throws.
    std::erase_if(codes, [](std::uint32_t code) { return !Suites::isInSSLV2Hello(code); });
    return encode(codes, 3);
}

ZVTBuffer CipherSuite::getV3SpecialCipherSuite(std::uint32_t enabledProtocols, bool renegotiationScsv, bool fallbackScsv) {
    ZVTBuffer values;
    // The signalling values are sent only if TLS 1.0, 1.1 or 1.2 is enabled. With just SSLv3 or
    // TLS 1.3 the result is empty.
    const std::uint32_t wanted = getProtocolMask(TLSV10) | getProtocolMask(TLSV11) | getProtocolMask(TLSV12);
    if ((enabledProtocols & wanted) == 0)
        return values;
    // The length is passed explicitly because a value may contain a zero byte, which would end a C
    // string.
    if (renegotiationScsv)
        values.append(2, "\x00\xFF");
    if (fallbackScsv)
        values.append(2, "\x56\x00");
    return values;
}

bool CipherSuite::getHaveECCCipherSuite(std::uint32_t enabledProtocols) const {
    constexpr CipherProtocol protocols[] = {DTLSV12, DTLSV10, TLSV12, TLSV11, TLSV10, SSLV30};
    return std::ranges::any_of(protocols, [&](CipherProtocol protocol) {
        return (enabledProtocols & getProtocolMask(protocol)) != 0 &&
               std::ranges::any_of((*this)[protocol], [](std::uint32_t code) { return contains(Suites::ecc, code); });
    });
}
