/*
 * Checks the lists of names by which a program chooses signature algorithms, signature schemes,
 * groups and application protocols. The helpers turn short names into a NameList with full
 * prefixes, the tests hand that to a setter, and the result is read back as code numbers or as the
 * joined API text. A refusal is recognized by the number from errorOf, and a later comparison
 * shows that the previous value has survived it. So the statements within a test depend on their
 * order.
 */
#include <gtest/gtest.h>

#include <thread>

#include "catalogue/groups.h"
#include "catalogue/protocols.h"
#include "catalogue/signatures.h"
#include "codec/tls13/extensions.h"
#include "support/bytes.h"

namespace {

// The bar as separator keeps commas and spaces inside a name visible, so the one name "a,b"
// differs from the two names "a|b".
std::string joined(const NameList& list) {
    ZVTString text;
    NameTexts::unparse(text, list, '|');
    return text;
}
// The list starts empty, and parse leaves a list alone when the text is empty. So an empty text
// gives an empty list here.
NameList names(const ZVTString& list) {
    NameList parsed;
    NameTexts::parse(list, parsed);
    return parsed;
}
// Adds the prefix to each name of the list.
NameList names(const char* prefix, const char* list) {
    NameList full;
    // An empty text yields no names, and so no bare prefix either. The setters then really receive
    // an empty list.
    for (const ZVTConstString& name : names(list))
        full.emplace_back(ZVTString(prefix) + name.substr(0));
    return full;
}
NameList schemes(const char* list) {
    return names("ZVT_TLS_SIG_SCHEME_", list);
}
NameList algorithms(const char* list) {
    return names("ZVT_TLS_SIGALG_", list);
}
NameList groups(const char* list) {
    return names("ZVT_TLS_SUPPORTED_GROUP_", list);
}

using Codes = std::vector<std::uint32_t>;
// The order counts, because the tests compare whole vectors.
const Codes defaultSchemes = {0x0401, 0x0501, 0x0601, 0x0403, 0x0503, 0x0603, 0x0804, 0x0805, 0x0806, 0x0809, 0x080A, 0x080B};

Codes codes(const ZVTTLSV13SignatureSchemeList& list) {
    // The one element put in beforehand has to vanish: an empty list is expected to give no codes
    // at all, so the getter must replace the content and not append to it.
    std::vector<TLSV13Extension_Signature_Schemes::Signature_Scheme> fields(1);
    list.getSigSchemeListValues(fields);
    Codes values;
    for (const auto& field : fields)
        values.push_back(field.get());
    return values;
}
Codes codes(const ZVTTLSV13SupportedGroupsList& list) {
    Codes values;
    list.getNamedGroupListValues(values);
    return values;
}

}  // namespace

TEST(Names, Parse) {
    // Only commas separate here, and spaces around a name are dropped, while a semicolon or a tab
    // stays part of it. The word "none" empties the list only if it stands alone: "NONE," is a
    // name.
    const struct {
        const char* text;
        const char* list;
    } cases[] = {
        {"A,B", "A|B"}, {" ,A,, B ", "A|B"}, {"a;b\tc", "a;b\tc"}, {"none", ""}, {"NONE,", "NONE"}, {" ,, ", ""}, {"", "kept"},
    };
    for (const auto& [given, expected] : cases) {
        // The old entry tells a list that was emptied from one that was not touched. Only the
        // empty text leaves it.
        NameList list{"kept"};
        NameTexts::parse(given, list);
        EXPECT_EQ(joined(list), expected) << given;
    }
}

TEST(Names, ListsWithEscapes) {
    // Unlike NameTexts::parse, splitListString appends, so "w" stays in front, and an unescaped
    // space separates too. A backslash is removed only before a comma or a space: a\,b,c gives
    // "a,b" and "c", but a\xb keeps its backslash.
    const struct {
        const char* text;
        const char* list;
    } cases[] = {
        {"a, b,,c  d", "w|a|b|c|d"},
        {" , ", "w"},
        {"", "w"},
        {"NONE", ""},
        {"none", ""},
        {" NONE", "w|NONE"},
        {"a\\,b,c", "w|a,b|c"},
        {"a\\ b", "w|a b"},
        {"a\\xb", "w|a\\xb"},
        {"a\\", "w|a\\"},
        {"a\\,", "w|a,"},
    };
    for (const auto& [given, expected] : cases) {
        NameList list{"w"};
        splitListString(given, list);
        EXPECT_EQ(joined(list), expected) << given;
    }
    // The old text shows that joining replaces its target, even when there are no names.
    ZVTString written = "old";
    joinListString(written, {});
    EXPECT_EQ(written, "");
    // Commas and spaces inside names are escaped, so that splitListString finds the same two names
    // again.
    joinListString(written, {"a,b", "c d"});
    EXPECT_EQ(written, "a\\,b,c\\ d");
}

TEST(SigAlgList, StartsEmptyAndTakesWhatItKnows) {
    ZVTSigAlgList list;
    ZVTSigAlgList::Values values;
    list.getSigAlgListValues(values);
    EXPECT_TRUE(values.empty());
    EXPECT_EQ(list.getAPIBuffer(), "");

    list.setSigAlgString(algorithms("ECDSA_WITH_SHA384,RSA_WITH_MD5"));
    // An empty list, a duplicate, lower case and an unknown name are all refused, and the two
    // algorithms set before must remain.
    for (const char* bad : {"", "RSA_WITH_SHA256,RSA_WITH_SHA256", "rsa_with_sha256", "RSA_WITH_SHA3"})
        EXPECT_EQ(errorOf([&] { list.setSigAlgString(algorithms(bad)); }), 13) << bad;
    list.getSigAlgListValues(values);
    // A pair holds the number of the hash and then that of the signature, as TLS 1.2 assigns them:
    // SHA384 is 5 and ECDSA is 3.
    EXPECT_EQ(values, (ZVTSigAlgList::Values{{5, 3}, {1, 1}}));
    EXPECT_EQ(list.getAPIBuffer(), "ZVT_TLS_SIGALG_ECDSA_WITH_SHA384,ZVT_TLS_SIGALG_RSA_WITH_MD5");
}

TEST(SigAlgList, FixedSets) {
    ZVTSigAlgList::Values all, secure, own;
    ZVTSigAlgList::getDefaultSigAlgListValues(all);
    ZVTSigAlgList::getSecureSigAlgListValues(secure);
    EXPECT_EQ(secure, (ZVTSigAlgList::Values{{3, 1}, {4, 1}, {5, 1}, {6, 1}, {3, 3}, {4, 3}, {5, 3}, {6, 3}, {2, 3}, {2, 1}, {2, 2}}));
    ZVTSigAlgList list;
    // Goes the long way, from names to numbers, and must reach the same pairs in the same order as
    // the direct getter.
    list.setSigAlgString(ZVTSigAlgList::getSecureDefault());
    list.getSigAlgListValues(own);
    EXPECT_EQ(own, secure);
    // The default set is the secure one with MD5 and RSA added at its end, which makes 12 pairs.
    secure.emplace_back(1, 1);
    EXPECT_EQ(all, secure);

    SigAlgNameList names;
    ZVTSigAlgList::setAllowed(names);
    EXPECT_EQ(names.size(), 12u);
    EXPECT_TRUE(std::is_sorted(names.begin(), names.end()));
    ZVTTLSV13SignatureSchemeList::setAllowed(names);
    EXPECT_EQ(names.size(), 14u);
    EXPECT_TRUE(std::is_sorted(names.begin(), names.end()));
}

TEST(SignatureSchemes, EachKindOfListHasItsRule) {
    ZVTTLSV13SignatureSchemeList offered;
    ZVTTLSV13SignatureSchemeCertificateList forCertificates;
    ZVTTLSV13SignatureSchemeCertificateAllowedList accepted;
    EXPECT_EQ(codes(offered), defaultSchemes);
    EXPECT_EQ(codes(forCertificates), Codes());
    EXPECT_EQ(codes(accepted), defaultSchemes);

    // Only the list for certificates may be empty. The list that is offered needs at least one
    // scheme that can sign a handshake, so PKCS #1 alone is refused, but passes next to
    // ECDSA_SHA1.
    const struct {
        const char* names;
        bool offered, forCertificates, accepted;
    } cases[] = {
        {"", false, true, false},
        {"RSA_PKCS1_SHA256", false, true, true},  // TLS 1.3 never signs a handshake with PKCS #1
        {"RSA_PKCS1_SHA256,ECDSA_SHA1", true, true, true},
        {"ED25519", false, false, false},
        {"RSA_PSS_RSAE_SHA256,RSA_PSS_RSAE_SHA256", false, false, false},
        {"rsa_pss_rsae_sha256", false, false, false},
    };
    for (const auto& expected : cases) {
        // All three lists are passed as their common base, so the different verdicts come from the
        // object behind the reference.
        auto takes = [&](ZVTSigAlgList& list) { return errorOf([&] { list.setSigAlgString(schemes(expected.names)); }) == 0; };
        EXPECT_EQ(takes(offered), expected.offered) << expected.names;
        EXPECT_EQ(takes(forCertificates), expected.forCertificates) << expected.names;
        EXPECT_EQ(takes(accepted), expected.accepted) << expected.names;
    }
    // Only one row was accepted by this list. The refused rows after it have changed nothing.
    EXPECT_EQ(codes(offered), (Codes{0x0401, 0x0203}));

    // The lookup by number also knows schemes that the setters refuse, such as ED25519.
    EXPECT_EQ(offered.getAPIBuffer(0x0807), ZVTConstString("ZVT_TLS_SIG_SCHEME_ED25519"));
    EXPECT_EQ(offered.getAPIBuffer(0x0202), ZVTConstString("NONE"));
}

TEST(Groups, Configuration) {
    ZVTTLSV13SupportedGroupsList list;
    EXPECT_EQ(codes(list), (Codes{29, 23, 24, 25, 30}));
    list.setNamedGroupString(groups("FFDHE2048,ECDHE_X25519,FFDHE3072,ECDHE_SECP384R1"));
    for (const char* bad : {"", "ecdhe_x448", "ECDHE_X448,ECDHE_X448", "ECDHE_SECP192R1"})
        EXPECT_EQ(errorOf([&] { list.setNamedGroupString(groups(bad)); }), 13) << bad;
    EXPECT_EQ(codes(list), (Codes{256, 29, 257, 24}));

    Codes curves;
    // Keeps the order of the curves and drops the finite field groups: 256, 29, 257, 24 becomes
    // 29, 24.
    list.getECNamedGroupListValues(curves);
    EXPECT_EQ(curves, (Codes{29, 24}));
    list.setNamedGroupString(groups("FFDHE2048"));
    // Without any curve the getter fails and leaves its output alone, which the comparison with 29
    // and 24 below confirms.
    EXPECT_EQ(errorOf([&] { list.getECNamedGroupListValues(curves); }), 3);
    EXPECT_EQ(list.getAPIBuffer(), "ZVT_TLS_SUPPORTED_GROUP_FFDHE2048");
    list.clear();
    EXPECT_EQ(errorOf([&] { list.getECNamedGroupListValues(curves); }), 3);
    EXPECT_EQ(list.getAPIBuffer(), "");
    EXPECT_EQ(curves, (Codes{29, 24}));
    list.setFips();
    EXPECT_EQ(codes(list), (Codes{29, 23, 24, 25, 30}));

    EXPECT_EQ(ZVTTLSV13SupportedGroupsList::getNamedGroup(23), ZVTConstString("ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP256R1"));
    EXPECT_EQ(ZVTTLSV13SupportedGroupsList::getNamedGroup(31), ZVTConstString("NONE"));
}

TEST(Groups, RemovingFromASharedListLosesNothingElse) {
    ZVTTLSV13SupportedGroupsList list;
    list.setNamedGroupString(
        groups("ECDHE_SECP256R1,ECDHE_SECP384R1,ECDHE_SECP521R1,ECDHE_X25519,ECDHE_X448,FFDHE2048,FFDHE3072,FFDHE4096,FFDHE6144,FFDHE8192"));
    std::vector<std::thread> threads;
    // Each thread removes a different group. If two of them worked on the same old copy of the
    // list, a removed group would come back.
    for (std::uint32_t group : {23u, 256u, 258u, 260u})
        threads.emplace_back([&list, group] { list.remove(group); });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(codes(list), (Codes{24, 25, 29, 30, 257, 259}));
    list.remove(30);  // removes both X448 and X25519
    EXPECT_EQ(codes(list), (Codes{24, 25, 257, 259}));
}

TEST(Groups, OfAPeer) {
    ZVTTLSV13PeerSupportedGroupsList peer;
    EXPECT_EQ(codes(peer), Codes());
    std::vector<TLSV13Extension_Supported_Groups_Named_Group> received;
    // The unknown number 0x0A0A is dropped, while the order and the repeated 29 are kept.
    for (std::uint32_t group : {29u, 0x0A0Au, 23u, 256u, 29u})
        received.emplace_back().set(group);
    peer.setNamedGroupListValues(received);
    EXPECT_EQ(codes(peer), (Codes{29, 23, 256, 29}));
    // A list with nothing but the unknown group still replaces the earlier one, and leaves it
    // empty.
    peer.setNamedGroupListValues(std::vector(1, received[1]));
    EXPECT_EQ(codes(peer), Codes());
}

TEST(ApplicationProtocols, Lists) {
    ZVTAPIList_ALPN alpn;
    EXPECT_EQ(alpn.getAPIBuffer(), "");
    alpn.setAPIList(names("http/1.1,h2"));
    for (const char* bad : {"", "HTTP/1.1", "h2,h2", "h3"}) {
        // Caught by hand, because errorOf would give only the number, and the message is compared
        // too.
        try {
            alpn.setAPIList(names(bad));
            ADD_FAILURE() << bad;
        } catch (const zvtsslAPIListException& refusal) {
            EXPECT_EQ(refusal.getError(), ZVTError::badArgument);
            EXPECT_EQ(refusal.getMessage(), "invalid alpn protocol");
        }
    }
    EXPECT_EQ(alpn.getAPIBuffer(), "http/1.1,h2");

    ZVTAPIList_ALPN copy = alpn;
    // Clearing the copy must not reach the original.
    copy.clear();
    EXPECT_EQ(joined(alpn.getAPIList()), "http/1.1|h2");
    copy = alpn;
    EXPECT_EQ(joined(copy.getAPIList()), "http/1.1|h2");

    ZVTAPIList_NPN npn;
    npn.setAPIList(names("spdy/3,http/1.1"));
    // NPN has its own set of names: it takes spdy/3 but refuses h2, which ALPN accepts.
    for (const char* bad : {"h2", "stun.turn", "stun.nat-discovery"})
        EXPECT_EQ(errorOf([&] { npn.setAPIList(names(bad)); }), ZVTError::badArgument) << bad;
    EXPECT_EQ(npn.getAPIBuffer(), "spdy/3,http/1.1");
}
