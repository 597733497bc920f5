/*
 * Certificate names are compared here with the identities a caller expects, first through the name
 * classes alone and then through connection attributes. Peer replaces the handshake: it puts
 * certificates into the session of a connected handle, calls provePeer and reads back which
 * identity matched. The comparison functions return 0 for a match, while the attribute read gives
 * a text, which is empty when no identity fits. The remaining tests cover server names, which a
 * connection takes over from its environment, and session values that are told after a handshake.
 */
#include <gtest/gtest.h>

#include "attribute/accessors.h"
#include "attribute/hostname.h"
#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"

using namespace std::string_literals;

namespace {

// A star stands for a run of host name characters, even an empty one, so w*.example.com takes
// w.example.com. It does not stretch over a dot, a blank or an at sign. In a later label the star
// is an ordinary character, which is why web.*.com takes its own text but not web.example.com.
TEST(HostNames, MatchOneStarInTheFirstLabel) {
    struct {
        const char *pattern, *host;
        bool matches;
    } constexpr rows[] = {
        {"web.example.com", "WEB.Example.COM", true},
        {"web.example.com", "web.example.com.", false},
        {"*.example.com", "foo.example.com", true},
        {"*.example.com", ".example.com", true},
        {"*.example.com", "example.com", false},
        {"*.example.com", "a.b.example.com", false},
        {"*.com", "example.com", true},
        {"w*.example.com", "w.example.com", true},
        {"w*.example.com", "vw.example.com", false},
        {"*b.example.com", "web.example.com", true},
        {"f*o.example.com", "fo.example.com", true},
        {"f*o.example.com", "fox.example.com", false},
        {"f*o.example.com", "f", false},
        {"web.*.com", "web.example.com", false},
        {"web.*.com", "web.*.com", true},
        {"*.*.example.com", "a.b.example.com", false},
        {"*.*.example.com", "a.*.example.com", true},
        {"*", "example", false},
        {"*.uni.example", "rector@cs.uni.example", false},  // a mail address is not a host name
        {"r*.uni.example", "rector@cs.uni.example", false},
        {"*.uni.example", "cn=Rector,o=cs.uni.example", false},
        {"*.uni.example", "the rector of cs.uni.example", false},
        {"*@corp.example", "alice@corp.example", true},
        {"*@corp.example", "alice@home@corp.example", false},
        {"alice@*.corp.example", "alice@sales.corp.example", true},
        {"", "", true},
        {"", "a", false},
    };
    for (const auto& row : rows)
        EXPECT_EQ(DNSname(row.pattern).match(DNSname(row.host)) == 0, row.matches) << row.pattern << ' ' << row.host;
    // The suffix s keeps all 22 characters, including the NUL in the middle. A comparison that
    // stopped at the NUL would see only bank.example and accept a name that really ends in
    // evil.com.
    EXPECT_NE(DNSname("bank.example\0.evil.com"s).match(DNSname("bank.example")), 0);
    // A scheme and its colon do not count, so this entry can answer for a bare host. Slashes after
    // the colon do count, hence the mismatch in the next line.
    EXPECT_EQ(URIname("ldaps:host.example.com").match(URIname("host.example.com")), 0);
    EXPECT_NE(URIname("ldaps://host.example.com").match(URIname("host.example.com")), 0);
    EXPECT_NE(URIname("sip:*.uni.example").match(URIname("sip:rector@cs.uni.example")), 0);
    EXPECT_EQ(URIname("sip:*@corp.example").match(URIname("sip:alice@corp.example")), 0);
    // The service label before the first dot does not count, so both names come down to
    // example.com. In _ldap there is no dot, and nothing is left.
    EXPECT_EQ(DNSSRVname("_ldap.example.com").match(DNSSRVname("_kerberos.example.com")), 0);
    EXPECT_EQ(DNSSRVname("_ldap").getName(), "");
}

// Values in one part of a name are joined by a plus sign, values of different parts by a comma.
// For CN=a,O=x,CN=b the parsed name begins with b and O=x is skipped, which gives "b, a". Without
// a common name the result is empty.
TEST(DistinguishedNames, JoinTheValuesOfOneType) {
    struct {
        const char *name, *joined;
    } constexpr rows[] = {{"CN=a+CN=b,O=x", "a + b"}, {"CN=a,O=x,CN=b", "b, a"}, {"O=x", ""}};  // in a certificate, the parts have the reverse order
    for (const auto& row : rows)
        EXPECT_EQ(getDNString(ZVTASNUtility::parseRFC2253Name(row.name), ZVTASNOID::VALUE_CommonName), row.joined);
}

TEST(DistinguishedNames, StandForIdentitiesToo) {
    ZVTASNGeneralName entry;
    entry.directoryName = ZVTASNUtility::parseRFC2253Name("CN=Me,O=x");
    entry.select(3);
    ZVTString matched;
    EXPECT_NE(matchSanId(entry, "host.example.com", matched), 0);  // this is no distinguished name, but must not end in an exception
    EXPECT_NE(matchSanId(entry, "CN=you,O=x", matched), 0);
    // Case and the blank after the comma make no difference. The matched text has the caller's
    // spelling, not the entry's.
    EXPECT_EQ(matchSanId(entry, "cn=me, O=x", matched), 0);
    EXPECT_EQ(matched, "cn=me, O=x");
}

// A connection whose peer has sent these certificates.
struct Peer {
    OpenEnvironment env;
    // The connection is built from env, so env must be declared first. Destruction runs in reverse
    // order and ends the connection before its environment.
    OpenConnection soc{env};
    std::string chain, leaf;

    explicit Peer(const std::vector<pki::Identity>& certificates) : leaf(certificates.empty() ? "" : certificates.front().der()) {
        for (const pki::Identity& identity : certificates) {
            const std::string der = identity.der();
            // Each certificate follows its length in three bytes, highest first: 700 is 0x0002BC
            // and becomes 00 02 BC. The casts keep the low eight bits, and the braces would refuse
            // the wider type without them.
            chain += {static_cast<char>(der.size() >> 16), static_cast<char>(der.size() >> 8), static_cast<char>(der.size())};
            chain += der;
        }
    }
    Read match(const std::vector<std::string>& identities) {
        for (const std::string& identity : identities)
            EXPECT_EQ(setText(soc.handle, ZVT_HOST_URI_REFID, identity.c_str()), 0);
        // The session is filled after connect but before provePeer. A change after that call may
        // stay unseen, as the session ID in the last test of this group shows.
        soc.connect();
        soc.get().sslHandle->session->peerCertificate = ZVTBuffer(ZVTASNCBuffer(std::string_view(leaf)));
        soc.get().sslHandle->peerCertificateChain = ZVTBuffer(ZVTASNCBuffer(std::string_view(chain)));
        soc.get().sslHandle->session->newSession = !chain.empty();
        provePeer(*soc.get().sslHandle);
        return read(soc.handle, ZVT_HOST_MATCHED_ID);
    }
};

TEST(MatchedIdentity, ComesFromTheCertificatesNames) {
    const pki::Identity root = pki::makeAuthority("Test Root");
    // The identity is reported in the caller's spelling. Schemes and service labels are ignored,
    // so alpha:h.b.c answers beta:h.b.c. IP addresses are an exception: without their first parts
    // x:db8::1 and 2001:db8::1 would both leave db8::1, yet they must not match, and a star must
    // not stand for the 10 in 10.0.0.1. In the last row the other name of type 1.2.3 is passed
    // over and the DNS name still counts.
    struct {
        const char *subject, *alternativeNames;
        std::vector<std::string> identities;
        Read expected;
    } const rows[] = {
        {"x", "DNS:*.b.c", {"x.y.z", "a.b.c"}, text("a.b.c")},
        {"x", "DNS:*.b.c", {"x.a.b.c"}, text("")},
        {"a.b.c", "DNS:other", {"a.b.c"}, text("")},  // the common name does not count beside alternative names
        {"a.b.c", "", {"A.B.C"}, text("A.B.C")},
        {"a.b.c", "", {}, text("")},
        {"x", "IP:10.0.0.1", {"a.b.c", "10.0.0.1"}, text("10.0.0.1")},
        {"x", "IP:10.0.0.1", {"10.0.0.2"}, text("")},
        {"x", "URI:alpha:h.b.c", {"beta:h.b.c"}, text("beta:h.b.c")},
        {"x", "email:me@b.c", {"ME@b.c"}, text("ME@b.c")},
        {"x", "RID:1.2.3.4.5", {"1.2.3.4.5"}, text("1.2.3.4.5")},
        {"x", "RID:1.2.3.4", {"1.2.3.4"}, text("")},  // an IP address matches only an IP address or a host name with exactly this text
        {"x", "DNS:*.0.0.1", {"10.0.0.1"}, text("")},
        {"*.0.0.1", "", {"10.0.0.1"}, text("")},
        {"x", "URI:x:db8::1", {"2001:db8::1"}, text("")},
        {"x", "DNS:10.0.0.1", {"10.0.0.1"}, text("10.0.0.1")},
        {"10.0.0.1", "", {"10.0.0.1"}, text("10.0.0.1")},
        {"x", "otherName:1.3.6.1.5.5.7.8.7;IA5STRING:_one.b.c", {"_two.b.c"}, text("_two.b.c")},
        {"x", "otherName:1.2.3;UTF8:b.c,DNS:b.c", {"b.c"}, text("b.c")},
    };
    for (const auto& row : rows) {
        const pki::Identity leaf = pki::makeLeaf(row.subject, root, {.extensions = {{"subjectAltName", row.alternativeNames}}});
        EXPECT_EQ(Peer({leaf, root}).match(row.identities), row.expected) << row.subject << ' ' << row.alternativeNames;
    }
    EXPECT_EQ(Peer({}).match({"a.b.c"}), refused(ZVT_CERTIFICATE_NOT_AVAILABLE));
}

// The reported text is the name set for the pin, not the certificate's own name. That name must be
// set before the chain, and an accepted chain uses it up.
TEST(MatchedIdentity, ComesFromAPin) {
    Peer peer({pki::makeAuthority("Pinned")});
    void* const soc = peer.soc.handle;
    EXPECT_EQ(set(soc, ZVT_HOST_PIN_CERT_CHAIN, peer.chain), ZVT_INVALID_STATE);
    EXPECT_EQ(setText(soc, ZVT_HOST_PIN_URI_REFID, "friend"), 0);
    EXPECT_EQ(set(soc, ZVT_HOST_PIN_CERT_CHAIN, peer.chain), 0);
    EXPECT_EQ(set(soc, ZVT_HOST_PIN_CERT_CHAIN, peer.chain), ZVT_INVALID_STATE);  // each pin needs its own ZVT_HOST_PIN_URI_REFID
    EXPECT_EQ(peer.match({}), text("friend"));
    EXPECT_EQ(read(soc, ZVT_PEER_CERT_CHAIN), text(peer.chain));
}

TEST(ServerNames, CountTheirNul) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    const SecureSocSettings& settings = soc.get().settings;
    // The counted length must include the final NUL: the five bytes of a.b.c are refused and six
    // are taken, but the name is stored without the NUL.
    EXPECT_EQ(setText(soc.handle, ZVT_SSL_EXTN_SERVERNAME_REQUEST, "a.b.c"), ZVT_ATTRIBUTE_INVALID_LENGTH);
    EXPECT_EQ(set(soc.handle, ZVT_SSL_EXTN_SERVERNAME_CRITICAL_REQUEST, "a.b.c\0"s), 0);
    EXPECT_EQ(settings.serverNameRequest.compare(ZVTASNCBuffer(std::string_view("a.b.c"))), 0);
    EXPECT_TRUE(settings.serverNameRequestCritical);
    EXPECT_EQ(setText(soc.handle, ZVT_SSL_EXTN_SERVERNAME_REQUEST, "None"), 0);
    EXPECT_TRUE(settings.serverNameRequest.empty());
    EXPECT_FALSE(settings.serverNameRequestCritical);
}

TEST(ServerNames, MapToKeyLabels) {
    const OpenEnvironment env(false);
    const SecureSocSettings& settings = env.get().connectionSettings;
    EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SERVERNAME_CRITICAL_LIST, "a.b.c\0label1\0"s), 0);
    EXPECT_TRUE(settings.serverNameListCritical);
    // The two names differ only in case, so both calls feed one entry, which ends up with two
    // labels. The critical flag belongs to the whole list and follows the latest call.
    EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SERVERNAME_LIST, "A.B.C\0label2\0"s), 0);
    EXPECT_FALSE(settings.serverNameListCritical);
    EXPECT_EQ(settings.serverNameKeyMap.size(), 1);
    EXPECT_EQ(settings.serverNameKeyMap.getKeyLabels("a.B.c").size(), 2u);
    // These values lack the last NUL, the label, or both. A refused value leaves the map as it
    // was, whereas an empty one clears it.
    for (const std::string& malformed : {"a.b.c\0label"s, "a.b.c\0"s, "a.b.c"s})
        EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SERVERNAME_LIST, malformed), ZVT_ATTRIBUTE_INVALID_LENGTH);
    EXPECT_EQ(settings.serverNameKeyMap.size(), 1);
    EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SERVERNAME_LIST, ""), 0);
    EXPECT_TRUE(settings.serverNameKeyMap.isEmpty());
}

// A connection begins with the server names of its environment. Its own changes must not affect the environment or other connections.
TEST(ServerNames, OfOneConnectionAreNotThoseOfOthers) {
    const OpenEnvironment env;
    SecureSocSettings& common = env.get().connectionSettings;
    common.serverNameKeyMap.add("common.example", ZVTConstString("label"));
    const OpenConnection first(env), second(env);
    const SecureSocSettings &ofFirst = first.get().settings, &ofSecond = second.get().settings;
    EXPECT_EQ(set(first.handle, ZVT_SSL_EXTN_SERVERNAME_LIST, "own.example\0label\0"s), 0);
    EXPECT_EQ(set(second.handle, ZVT_SSL_EXTN_SERVERNAME_LIST, ""), 0);
    // The inherited entry and the connection's own make two. If the map were shared, the empty
    // list set on second would have wiped out the entries of first and common too.
    EXPECT_EQ(ofFirst.serverNameKeyMap.size(), 2);
    EXPECT_TRUE(ofSecond.serverNameKeyMap.isEmpty());
    EXPECT_EQ(common.serverNameKeyMap.size(), 1);
    EXPECT_EQ(common.serverNameKeyMap.getKeyLabels("common.example").size(), 1U);
}

TEST(ServerNames, AreToldAfterTheHandshake) {
    const OpenEnvironment env;
    const OpenConnection client(env), server(env);
    client.connect(false);
    server.connect(true);
    EXPECT_EQ(read(client.handle, ZVT_SSL_EXTN_SERVERNAME_REQUEST), refused(ZVT_ATTRIBUTE_INVALID_ID));
    EXPECT_EQ(read(server.handle, ZVT_SSL_EXTN_SERVERNAME_REQUEST), refused(ZVT_ERROR_NO_RESULT));
    server.get().sslHandle->serverName = "a.b.c\0"s;
    EXPECT_EQ(read(server.handle, ZVT_SSL_EXTN_SERVERNAME_REQUEST), text("a.b.c"));
    EXPECT_EQ(read(client.handle, ZVT_SSL_EXTN_SERVERNAME), nothing);
    client.get().sslHandle->agreedServerName = ZVTBuffer(5, "a.b.c");
    EXPECT_EQ(read(client.handle, ZVT_SSL_EXTN_SERVERNAME), nothing);
    // Until this call the client is told nothing, although agreedServerName is already filled.
    provePeer(*client.get().sslHandle);
    EXPECT_EQ(read(client.handle, ZVT_SSL_EXTN_SERVERNAME), text("a.b.c"));
}

TEST(SessionIdentity, IsToldInBase64) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    EXPECT_EQ(set(soc.handle, ZVT_PEER_ID, std::string(17, 'x')), ZVT_PEERID_LENGTH_ERROR);
    EXPECT_EQ(set(soc.handle, ZVT_PEER_ID, "my\0peer"s), 0);
    EXPECT_EQ(read(soc.handle, ZVT_PEER_ID), text("my\0peer"s));
    soc.connect();
    EXPECT_EQ(read(soc.handle, ZVT_SID_VALUE), text(""));
    soc.get().sslHandle->session->sessionId = ZVTBuffer(3, "abc");
    provePeer(*soc.get().sslHandle);
    // Three bytes make four Base64 characters without padding, so abc becomes YWJj.
    EXPECT_EQ(read(soc.handle, ZVT_SID_VALUE), text("YWJj"));
    soc.get().sslHandle->session->sessionId = ZVTBuffer(3, "xyz");
    EXPECT_EQ(read(soc.handle, ZVT_SID_VALUE), text("YWJj"));  // the old ID is reported until the next handshake is complete
    EXPECT_EQ(read(soc.handle, ZVT_SSL_EXTN_SESSIONTICKET_ID), text("MDEyMzQ1Njc4OWFiY2RlZg=="));
}

}  // namespace
