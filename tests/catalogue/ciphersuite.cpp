/*
 * Tests the lists of cipher suites that CipherSuite keeps, one ordered list for each protocol.
 * Names are parsed into a NameList, checked against what the protocol allows, and stored. Filters
 * then shorten the lists, and in the end they are written as the bytes of an offer or compared
 * with the offer of a peer. Order matters throughout, since it expresses preference. Some calls
 * that build an offer also empty lists in the object, so most tests start each case with a new
 * one.
 */
#include "catalogue/ciphersuite.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "cms/base/exception.h"
#include "codec/codes.h"
#include "support/bytes.h"

using enum CipherProtocol;

namespace {

// The columns of the size tables below follow this order. The sizes of the allowed sets are looked
// up by the value of the enumerator instead, so the array and the enumeration have to agree.
constexpr CipherProtocol allProtocols[] = {SSLV20, SSLV30, TLSV10, TLSV11, TLSV12, TLSV13, DTLSV10, DTLSV12};
// One bit for each protocol, to be combined into the masks that the selecting and offering methods
// take. Bit 1, used directly further down, stands for SSLV20.
constexpr std::uint32_t tls10 = 4, tls11 = 8, tls12 = 0x10, tls13 = 0x20, dtls12 = 0x40000000, dtls10 = 0x80000000;

// Writes two upper-case digits for each byte without separators, so the suite 0x002F appears as
// 002F. The third character of pair holds the terminating zero that snprintf adds.
std::string hex(const ZVTBuffer& bytes) {
    std::string digits;
    for (unsigned i = 0; i < bytes.getLength(); ++i) {
        char pair[3];
        std::snprintf(pair, sizeof pair, "%02X", bytes[i]);
        digits += pair;
    }
    return digits;
}
NameList names(const char* list) {
    NameList parsed;
    CipherSuite::parse(list, parsed);
    return parsed;
}
// Takes the length from the array type, because offers contain zero bytes at which strlen would
// stop. N - 1 leaves out the terminating zero of the literal, so "\x00\x2F" gives two bytes.
template <std::size_t N>
ZVTASNCBuffer offer(const char (&bytes)[N]) {
    return {bytes, N - 1};
}

std::vector<std::size_t> sizes(const CipherSuite& suites) {
    std::vector<std::size_t> counts;
    for (CipherProtocol protocol : allProtocols)
        counts.push_back(suites[protocol].size());
    return counts;
}

}  // namespace

// Applies each ready-made configuration to a new object and compares the length of all eight
// lists. The beginning of the TLSV12 list is compared too, since lengths alone would not notice a
// changed order.
TEST(CipherSuite, WholeConfigurations) {
    const struct {
        void (CipherSuite::*apply)();
        std::vector<std::size_t> sizes;
        // The comma at the end makes sure that the name is complete and that another follows. The
        // 192 bit configuration has one suite and so no comma. An empty text fits any list, so for
        // the last two rows only the size 0 says something.
        const char* tlsv12First;
    } cases[] = {
        {&CipherSuite::setDefaultCipherSpecs, {0, 3, 3, 3, 17, 3, 3, 17}, "TLS_RSA_WITH_AES_128_GCM_SHA256,"},
        {&CipherSuite::setFIPSCipherSpecs, {0, 0, 3, 3, 21, 2, 3, 21}, "TLS_RSA_WITH_AES_128_CBC_SHA,"},
        {&CipherSuite::setFIPSCipherSpecsNoTDEA, {0, 0, 2, 2, 18, 2, 2, 18}, "TLS_RSA_WITH_AES_128_CBC_SHA,"},
        {&CipherSuite::setSuiteBCipherSpecs, {0, 0, 0, 0, 2, 3, 0, 2}, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256,"},
        {&CipherSuite::setSuiteB128BitCipherSpecs, {0, 0, 0, 0, 2, 3, 0, 2}, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256,"},
        {&CipherSuite::setSuiteB192BitCipherSpecs, {0, 0, 0, 0, 1, 3, 0, 1}, "TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384"},
        {&CipherSuite::setStepUpCipherSpecs, {0, 3, 3, 0, 0, 3, 0, 0}, ""},
        {&CipherSuite::clearPreTLSV13CipherSpecs, {0, 0, 0, 0, 0, 3, 0, 0}, ""},
    };
    for (const auto& [apply, expected, first] : cases) {
        CipherSuite suites;
        (suites.*apply)();
        EXPECT_EQ(sizes(suites), expected);
        EXPECT_TRUE(suites.getCipherString(TLSV12).starts_with(first)) << suites.getCipherString(TLSV12);
        // The search for 3DES concerns a single configuration. For the others the first condition
        // is false and the check passes.
        for (CipherProtocol protocol : allProtocols)
            EXPECT_FALSE(apply == &CipherSuite::setFIPSCipherSpecsNoTDEA && suites.getCipherString(protocol).find("3DES") != std::string::npos);
    }
    CipherSuite suites;
    suites.setStepUpCipherSpecs();
    EXPECT_EQ(suites.getCipherString(SSLV30), "TLS_RSA_WITH_3DES_EDE_CBC_SHA,TLS_RSA_WITH_RC4_128_SHA,TLS_RSA_WITH_RC4_128_MD5");
}

TEST(CipherSuite, AllowedSetsAreSortedAndHoldTheDefaults) {
    const std::size_t expected[] = {6, 15, 13, 9, 54, 5, 7, 51};
    for (CipherProtocol protocol : allProtocols) {
        NameList allowed;
        CipherSuite::setAllowed(protocol, allowed);
        const NameList atStart = names(CipherSuite().getCipherString(protocol).c_str());
        EXPECT_EQ(allowed.size(), expected[static_cast<unsigned>(protocol)]);
        EXPECT_TRUE(std::is_sorted(allowed.begin(), allowed.end()));
        EXPECT_TRUE(CipherSuite::isValid(protocol, allowed));
        // A new object has no SSLV20 suites. An empty list is not accepted as a setting, so it is
        // not put to isValid.
        EXPECT_TRUE(atStart.empty() || CipherSuite::isValid(protocol, atStart));
    }
}

// Keywords may be written in any case, but suite names may not. A keyword can stand beside a name
// it already includes, whereas a name given twice is refused. The keyword default is refused for
// SSLV20 and DTLSV12.
TEST(CipherSuite, ListsFromNames) {
    const struct {
        CipherProtocol protocol;
        const char* names;
        std::size_t accepted;  // 0: the list is refused with ZVT_INVALID_PARAMETER
    } cases[] = {
        {TLSV12, "TLS_RSA_WITH_AES_256_CBC_SHA,TLS_RSA_WITH_AES_128_CBC_SHA", 2},
        {TLSV12, "Allowed", 54},
        {TLSV12, "DEFAULT TLS_RSA_WITH_AES_128_CBC_SHA", 17},
        {TLSV13, "TLS_AES_128_CCM_8_SHA256", 1},
        {TLSV13, "tls_aes_128_gcm_sha256", 0},
        {TLSV10, "TLS_RSA_WITH_AES_128_CBC_SHA,TLS_RSA_WITH_AES_128_CBC_SHA", 0},
        {TLSV10, "TLS_RSA_WITH_AES_128_CBC_SHA,TLS_RSA_WITH_NOTHING", 0},
        {TLSV10, "", 0},
        {TLSV11, "TLS_RSA_WITH_RC4_128_MD5", 1},
        {TLSV12, "TLS_RSA_WITH_RC4_128_MD5", 0},
        {SSLV30, "SSL_RSA_FIPS_WITH_DES_CBC_SHA", 1},
        {TLSV10, "SSL_RSA_FIPS_WITH_DES_CBC_SHA", 0},
        {TLSV10, "TLS_RSA_EXPORT_WITH_RC4_40_MD5", 1},
        {TLSV11, "TLS_RSA_EXPORT_WITH_RC4_40_MD5", 0},
        {SSLV20, "SSL_CK_DES_64_CBC_WITH_MD5", 1},
        {SSLV20, "default", 0},
        {DTLSV12, "default", 0},
        {DTLSV12, "TLS_ECDHE_RSA_WITH_RC4_128_SHA", 0},
        {DTLSV10, "TLS_RSA_WITH_RC4_128_SHA", 0},
    };
    for (const auto& [protocol, list, accepted] : cases) {
        CipherSuite suites;
        const CipherSpecList before = suites[protocol];
        // One bad name spoils the whole list. After a refusal the old list must still be in place,
        // without the good names that came before the bad one.
        EXPECT_EQ(errorOf([&] { suites.setCipherString(protocol, names(list)); }), accepted != 0 ? 0 : 13) << list;
        if (accepted != 0)
            EXPECT_EQ(suites[protocol].size(), accepted) << list;
        else
            EXPECT_EQ(suites[protocol], before) << list;
    }
}

// Unlike setCipherString, the shared setters pass over names that a protocol cannot use, and even
// unknown ones. The GCM suite reaches only TLSV12. The SSLV30 list is replaced as well, although
// the method's name does not mention it.
TEST(CipherSuite, OneListForSeveralProtocols) {
    CipherSuite suites;
    suites.setTLSV12TLSV11TLSV10CipherString(
        names("TLS_RSA_WITH_RC4_128_MD5,TLS_RSA_WITH_AES_128_GCM_SHA256,TLS_RSA_WITH_AES_128_CBC_SHA,TLS_UNKNOWN"));
    EXPECT_EQ(suites.getCipherString(TLSV12), "TLS_RSA_WITH_AES_128_GCM_SHA256,TLS_RSA_WITH_AES_128_CBC_SHA");
    for (CipherProtocol protocol : {TLSV11, TLSV10, SSLV30})
        EXPECT_EQ(suites.getCipherString(protocol), "TLS_RSA_WITH_AES_128_CBC_SHA");
    // No error here, but the keyword leaves both DTLS lists empty, as the last two sizes show.
    suites.setDTLSV12DTLSV10CipherString(names("default"));
    EXPECT_EQ(sizes(suites), (std::vector<std::size_t>{0, 1, 1, 1, 2, 3, 0, 0}));
}

// The mixed list has one suite without encryption, ECDHE with RSA, ECDHE with ECDSA, DHE with RSA,
// and ECDHE with a pre-shared key, so each filter has something to keep or remove. The FIPS filter
// also changes the order: ECDSA moves ahead of RSA.
TEST(CipherSuite, Filters) {
    const char* mixed =
        "TLS_RSA_WITH_NULL_SHA,TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256,TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256,"
        "TLS_DHE_RSA_WITH_AES_128_CBC_SHA256,TLS_ECDHE_PSK_WITH_AES_128_CBC_SHA256";
    const struct {
        void (CipherSuite::*apply)();
        const char* tls;
        const char* dtls;  // null: as in `tls`
    } cases[] = {
        {&CipherSuite::pruneOffECCCipherSpecs, "TLS_RSA_WITH_NULL_SHA,TLS_DHE_RSA_WITH_AES_128_CBC_SHA256", nullptr},
        {&CipherSuite::pruneOffECWithDSACipherSpecs,
         "TLS_RSA_WITH_NULL_SHA,TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256,TLS_DHE_RSA_WITH_AES_128_CBC_SHA256,TLS_ECDHE_PSK_WITH_AES_128_CBC_SHA256",
         mixed},
        {&CipherSuite::pruneOffECWithRSACipherSpecs,
         "TLS_RSA_WITH_NULL_SHA,TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256,TLS_DHE_RSA_WITH_AES_128_CBC_SHA256,TLS_ECDHE_PSK_WITH_AES_128_CBC_SHA256",
         nullptr},
        {&CipherSuite::pruneOffNonECCCipherSpecs,
         "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256,TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256,TLS_ECDHE_PSK_WITH_AES_128_CBC_SHA256", nullptr},
        {&CipherSuite::pruneOffNonDSSCipherSpecs, "", nullptr},
        {&CipherSuite::pruneOffWeakCipherSpecs,
         "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256,TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256,TLS_DHE_RSA_WITH_AES_128_CBC_SHA256,"
         "TLS_ECDHE_PSK_WITH_AES_128_CBC_SHA256",
         nullptr},
        {&CipherSuite::pruneNonLTSCipherSpecs,  // the remaining suites get the order of the set of LTS suites
         "TLS_DHE_RSA_WITH_AES_128_CBC_SHA256,TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256,TLS_ECDHE_PSK_WITH_AES_128_CBC_SHA256", nullptr},
        {&CipherSuite::pruneNonFIPSCipherSpecs,
         "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256,TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256,TLS_DHE_RSA_WITH_AES_128_CBC_SHA256,"
         "TLS_ECDHE_PSK_WITH_AES_128_CBC_SHA256",
         nullptr},
    };
    for (const auto& [apply, tls, dtls] : cases) {
        CipherSuite suites;
        suites.setCipherString(TLSV12, names(mixed));
        suites.setCipherString(DTLSV12, names(mixed));
        (suites.*apply)();
        EXPECT_EQ(suites.getCipherString(TLSV12), tls);
        EXPECT_EQ(suites.getCipherString(DTLSV12), dtls != nullptr ? dtls : tls);
        // Among these filters only the FIPS one touches the TLSV13 list, where it removes one of
        // the three suites.
        EXPECT_EQ(suites[TLSV13].size(), apply == &CipherSuite::pruneNonFIPSCipherSpecs ? 2u : 3u);
    }
    CipherSuite suites;
    suites.setCipherString(SSLV30, names("SSL_RSA_FIPS_WITH_3DES_EDE_CBC_SHA,TLS_RSA_WITH_AES_128_CBC_SHA"));
    suites.pruneOffNonECCCipherSpecs();
    // The filter for suites without elliptic curves removes the AES suite but keeps this one. The
    // FIPS filter then removes it, despite the FIPS in its name.
    EXPECT_EQ(suites.getCipherString(SSLV30), "SSL_RSA_FIPS_WITH_3DES_EDE_CBC_SHA");
    suites.pruneNonFIPSCipherSpecs();
    EXPECT_TRUE(suites[SSLV30].empty());
}

TEST(CipherSuite, Selection) {
    CipherSuite suites;
    suites.setCipherString(TLSV12, names("TLS_RSA_WITH_AES_128_CBC_SHA,TLS_RSA_WITH_AES_256_CBC_SHA"));
    suites.setCipherString(SSLV30, names("SSL_RSA_FIPS_WITH_3DES_EDE_CBC_SHA"));
    // The version chooses the list: 3.3 is TLS 1.2 and 3.0 is SSL 3.0, which is why 0xFEFF is
    // found there even with the mask of TLS 1.2. Versions 1.0 and 1.2 belong to DTLS and need a
    // DTLS mask. The signalling values 00FF and 5600 are never selected. -1 means that nothing
    // fits.
    const struct {
        std::uint32_t mask;
        std::uint8_t major, minor;
        ZVTASNCBuffer offer;
        int selected;
    } cases[] = {
        {tls12, 3, 3, offer("\x00\x35\x00\x2F"), 0x2F},  // this side's order decides
        {tls12, 3, 3, offer("\x00\x35\x00"), 0x35},      // the last entry is incomplete, and ignored
        {tls12, 3, 3, offer("\x00\xFF\x56\x00"), -1},
        {tls12, 3, 3, {}, -1},
        {tls12 | dtls12, 3, 3, offer("\x00\x2F"), 0x2F},
        {tls13, 3, 4, offer("\x13\x01"), 0x1301},
        {dtls12, 1, 2, offer("\x00\x9C"), 0x9C},
        {dtls10, 1, 0, offer("\x00\x9C\x00\x0A"), 0x0A},
        {tls12, 1, 2, offer("\x00\x9C"), -1},
        {tls12, 3, 0, offer("\xFE\xFF"), 0xFEFF},
        {tls12, 3, 5, offer("\x00\x2F"), -1},
        {tls12, 2, 0, offer("\x00\x2F"), -1},
    };
    for (const auto& [mask, major, minor, offered, selected] : cases)
        EXPECT_EQ(suites.selectV3Cipher(mask, major, minor, offered), selected) << int(major) << "." << int(minor);

    // In an SSLV2 hello each entry has three bytes. 07 00 C0 is a suite of SSLV2 itself and is
    // skipped here, while 00 00 35 is the two-byte code 0x35 behind a zero. TLS 1.3 cannot be
    // chosen this way.
    EXPECT_EQ(suites.selectV3CipherFromV2(3, 3, offer("\x07\x00\xC0\x00\x00\x35")), 0x35);
    EXPECT_EQ(suites.selectV3CipherFromV2(3, 4, offer("\x00\x13\x01")), -1);
    // The SSLV20 list is still empty here, so the same suite can be selected only after the next
    // line.
    EXPECT_EQ(suites.selectV2Cipher(offer("\x07\x00\xC0")), -1);
    suites.setCipherString(SSLV20, names("SSL_CK_DES_192_EDE3_CBC_WITH_MD5"));
    EXPECT_EQ(suites.selectV2Cipher(offer("\x01\x00\x80\x07\x00\xC0")), 0x0700C0);

    EXPECT_TRUE(CipherSuite::search_V3Suite(0x2F, offer("\x00\x35\x00\x2F")));
    // These are the bytes from which selectV3Cipher chose 0x35 above. This search answers false
    // for them, so the two treat an incomplete list differently.
    EXPECT_FALSE(CipherSuite::search_V3Suite(0x35, offer("\x00\x35\x00")));
}

TEST(CipherSuite, AServerPassesOverWhatItsKeyCannotServe) {
    const CipherSuite suites;
    const auto everything = offer("\xC0\x2B\xC0\x2F\x00\x9C\x13\x02");  // ECDSA, ECDHE with RSA, RSA, TLS 1.3
    // The server's own order puts 0x9C first, and this needs an RSA key. An EC key makes it move
    // on to 0xC02B, and for a DSA key nothing is left. TLS 1.3 suites do not name a key type, so
    // 0x1302 is chosen with all of them.
    const struct {
        ServerKey key;
        int tls12, tls13, dtls12;
    } cases[] = {
        {ServerKey::any, 0x9C, 0x1302, 0x9C},
        {ServerKey::RSA, 0x9C, 0x1302, 0x9C},
        {ServerKey::EC, 0xC02B, 0x1302, 0xC02B},
        {ServerKey::DSA, -1, 0x1302, -1},
    };
    for (const auto& expected : cases) {
        EXPECT_EQ(suites.selectV3Cipher(tls12, 3, 3, everything, expected.key), expected.tls12);
        EXPECT_EQ(suites.selectV3Cipher(tls13, 3, 4, everything, expected.key), expected.tls13);
        EXPECT_EQ(suites.selectV3Cipher(dtls12, 1, 2, everything, expected.key), expected.dtls12);
    }
    // The filter removes ECDSA suites only from the TLS lists. With DTLS, a server with an RSA key must pass over them itself.
    CipherSuite narrowed;
    narrowed.pruneOffECWithDSACipherSpecs();
    const auto ecdheOnly = offer("\xC0\x2B\xC0\x2F");
    // Without a key type, the ECDSA suite 0xC02B comes first in this side's order. The RSA key
    // moves the choice to 0xC02F.
    EXPECT_EQ(narrowed.selectV3Cipher(dtls12, 1, 2, ecdheOnly), 0xC02B);
    EXPECT_EQ(narrowed.selectV3Cipher(dtls12, 1, 2, ecdheOnly, ServerKey::RSA), 0xC02F);
}

TEST(CipherSuite, Offers) {
    // The 17 default suites of TLS 1.2 in order of preference, four digits each.
    const std::string tlsv12 = "009C009D003C003D002F0035000AC009C00AC023C024C027C028C02BC02CC02FC030";
    const struct {
        std::uint32_t mask;
        std::string offer;
    } cases[] = {
        {tls12, tlsv12},
        {tls12 | tls13, "130113021303" + tlsv12},
        {tls10 | tls11 | tls12, tlsv12},  // a suite of several versions is offered once
        {tls10, "002F0035000A"},
        {dtls10 | dtls12, tlsv12},
    };
    for (const auto& [mask, expected] : cases) {
        CipherSuite suites;
        EXPECT_EQ(hex(suites.getV3CipherSuite(mask)), expected);
        // Building an offer also changes the object: lists of protocols outside the mask are empty
        // afterwards. SSLV20 is empty in any case, as it has no default suites.
        for (CipherProtocol protocol : allProtocols)
            EXPECT_EQ(suites[protocol].empty(), protocol == SSLV20 || (mask & CipherSuite::getProtocolMask(protocol)) == 0);
    }

    CipherSuite suites;
    suites.setCipherString(SSLV20, names("SSL_CK_DES_192_EDE3_CBC_WITH_MD5"));
    // The copy has to be made before the next call, which may change the lists of its object.
    CipherSuite withoutV2 = suites;
    // Each two-byte code gets a zero in front, so 002F becomes 00002F, and the SSLV2 suite follows
    // at the end. The suites that only TLS 1.2 has are not written, though its bit is set and its
    // list keeps all 17.
    EXPECT_EQ(hex(suites.getV3CipherSuiteInV2(1 | tls10 | tls12)), "00002F00003500000A0700C0");
    EXPECT_EQ(suites[TLSV12].size(), 17u);
    // The copy still has its SSLV20 suite. It is left out because the mask lacks bit 1.
    EXPECT_EQ(hex(withoutV2.getV3CipherSuiteInV2(tls10)), "00002F00003500000A");
    EXPECT_EQ(errorOf([&] { withoutV2.getV3CipherSuiteInV2(tls12); }), Code::Engine::noCiphers);
    EXPECT_EQ(errorOf([&] { withoutV2.getV3CipherSuite(1); }), Code::Engine::noCiphers);
}

TEST(CipherSuite, SignallingValuesAndCurves) {
    // 00FF signals secure renegotiation and 5600 a fallback to an older version. Each has its own
    // flag. With TLS 1.3 alone neither is sent, whatever the flags say.
    EXPECT_EQ(hex(CipherSuite::getV3SpecialCipherSuite(tls12, true, true)), "00FF5600");
    EXPECT_EQ(hex(CipherSuite::getV3SpecialCipherSuite(tls10 | tls13, false, true)), "5600");
    EXPECT_EQ(hex(CipherSuite::getV3SpecialCipherSuite(tls13, true, true)), "");
    const CipherSuite suites;
    EXPECT_TRUE(suites.getHaveECCCipherSuite(tls10 | tls12));
    // The default list of TLS 1.0 has no elliptic curve suites, and those of TLS 1.3 do not count
    // as such.
    EXPECT_FALSE(suites.getHaveECCCipherSuite(tls10 | tls13));
}

// The old interface writes an SSLV2 suite as one digit and a later one as two hexadecimal digits,
// without separators. Small letters are read, but capitals are written.
TEST(CipherSuite, CodesOfTheOldInterface) {
    NameList list;
    CipherSuite::parse_oldAPI_V2("1367", list);
    CipherSuite suites;
    suites.setCipherString(SSLV20, list);
    EXPECT_EQ(suites.getCipherString(SSLV20),
              "SSL_CK_RC4_128_WITH_MD5,SSL_CK_RC2_128_CBC_WITH_MD5,SSL_CK_DES_64_CBC_WITH_MD5,SSL_CK_DES_192_EDE3_CBC_WITH_MD5");
    EXPECT_EQ(suites.getCipherString_oldAPI(SSLV20), "1367");

    CipherSuite::parse_oldAPI_V3("2f350AFE", list);
    suites.setCipherString(SSLV30, list);
    EXPECT_EQ(suites.getCipherString_oldAPI(SSLV30), "2F350AFE");
    CipherSuite::parse_oldAPI_V3("9E9C", list);  // 9E is the code of a DHE suite, which is read but not written
    suites.setCipherString(TLSV12, list);
    EXPECT_EQ(suites.getCipherString(TLSV12), "TLS_DHE_RSA_WITH_AES_128_GCM_SHA256,TLS_RSA_WITH_AES_128_GCM_SHA256");
    EXPECT_EQ(suites.getCipherString_oldAPI(TLSV12), "9C");

    // Tries all 256 two-digit codes. Of the 26 that can be read, 20 come back unchanged. The other
    // 6 are not written back, and 9E is one of them.
    unsigned understood = 0, written = 0;
    for (int code = 0; code < 256; ++code) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02X", code);
        if (errorOf([&] { CipherSuite::parse_oldAPI_V3(digits, list); }) != 0)
            continue;
        ++understood;
        for (CipherProtocol protocol : {SSLV30, TLSV12})
            if (CipherSuite::isValid(protocol, list)) {
                suites.setCipherString(protocol, list);
                written += suites.getCipherString_oldAPI(protocol) == digits;
                // Without this, a code valid for both protocols could be counted twice.
                break;
            }
    }
    EXPECT_EQ(understood, 26u);
    EXPECT_EQ(written, 20u);

    // The list still holds the codes from the loop, so this also shows that parsing replaces the
    // old content.
    CipherSuite::parse_oldAPI_V3("None", list);
    EXPECT_TRUE(list.empty());
    for (const char* bad : {"5", "1 3", "1,3", "0", "A"})
        EXPECT_EQ(errorOf([&] { CipherSuite::parse_oldAPI_V2(bad, list); }), Code::badV2Cipher) << bad;
    for (const char* bad : {"07", "2G", "G2", "  "})
        EXPECT_EQ(errorOf([&] { CipherSuite::parse_oldAPI_V3(bad, list); }), Code::badV3Cipher) << bad;
    // An odd number of digits gives the general parameter error 13 and not badV3Cipher, so the
    // length is checked before the digits.
    EXPECT_EQ(errorOf([&] { CipherSuite::parse_oldAPI_V3("GG2", list); }), 13);
}

// For an unknown code the method returns false and leaves the name alone. The SSLV2 code 0x0700C0
// counts as unknown here. Code 0 is a real suite, so only the return value tells whether a name
// was found.
TEST(CipherSuite, NamesOfCodes) {
    ZVTConstString name = "untouched";
    for (std::uint32_t code : {0x33u, 0x0700C0u, 0xFFFFu})
        EXPECT_FALSE(CipherSuite::getCipherSpecName(code, name));
    EXPECT_EQ(name, ZVTConstString("untouched"));
    EXPECT_TRUE(CipherSuite::getCipherSpecName(0, name));
    EXPECT_EQ(name, ZVTConstString("TLS_RSA_WITH_NULL_NULL"));
    EXPECT_TRUE(CipherSuite::getCipherSpecName(0x1301, name));
    EXPECT_EQ(name, ZVTConstString("TLS_AES_128_GCM_SHA256"));
}
