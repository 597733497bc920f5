// Tests what the settings promise about a chain, in whole handshakes of each version.

#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>

#include <thread>

#include "state/environment/chains.h"
#include "state/registry.h"
#include "support/clock.h"
#include "support/datagramend.h"
#include "support/endpoint.h"
#include "support/memoryend.h"
#include "support/process.h"

namespace {

using Extensions = std::vector<std::pair<std::string, std::string>>;

// Made once and shared by the tests. JudgedChain adds it to every store that it builds, so chains
// that end here are accepted unless something else is wrong.
const pki::Identity& rsaRoot() {
    static const pki::Identity identity = pki::makeAuthority("Root", {.key = pki::KeyKind::RSA});
    return identity;
}
// All servers share one key, because a new one takes long to make.
pki::Identity makeServer(const pki::Identity& issuer, Extensions extensions = {}, const std::string& name = "localhost") {
    // The authority made here is discarded, and only its RSA key is kept. Tests that need another
    // kind of key call pki::makeLeaf themselves.
    static const auto key = pki::makeAuthority("Key", {.key = pki::KeyKind::RSA}).key;
    return pki::makeLeaf(name, issuer, {.extensions = std::move(extensions), .existingKey = key});
}

// Both ends after their handshake.
class Meeting {
public:
    // Delegates, so that both sockets exist before the two connections are initialized with them.
    // The extra settings go to the client's connection alone.
    Meeting(const Environment& clients, const Environment& servers, const Settings& ofClient = {})
        : Meeting(clients, servers, ofClient, socketPair()) {}

    Connection client, server;
    // The value -1 marks a handshake without a result, so that it cannot pass for the success
    // value 0. The serving thread writes serverCode, which may be read only after the join.
    int code = -1, serverCode = -1;

    // This method, text and number all ask the client. About the server, only the result of its
    // handshake is kept here.
    int reason() const { return zvt_get_last_validation_error(client.handle); }
    std::string text(int id) const { return getText(client.handle, id).c_str(); }
    int number(int id) const {
        // If the getter fails, the caller sees -1 besides the reported failure.
        int value = -1;
        EXPECT_OK(zvt_attribute_get_numeric_value(client.handle, id, &value));
        return value;
    }

private:
    static int shakeHands(Connection& end) {
        const int result = end.handshake();
        // After a failure the other end may still wait for a message. Closing both directions
        // wakes it, and without that the join in the constructor might not return.
        if (result != 0)
            shutdown(end.fd, SHUT_RDWR);
        return result;
    }
    Meeting(const Environment& clients, const Environment& servers, const Settings& ofClient, std::pair<int, int> sockets)
        : client(clients, sockets.first, ofClient), server(servers, sockets.second) {
        // Each end waits for messages of the other, so the two handshakes have to run at the same
        // time.
        std::thread serving([&] { serverCode = shakeHands(server); });
        code = shakeHands(client);
        // The thread uses members of this object, so it must have ended before the constructor
        // returns.
        serving.join();
    }
};

// Runs each test once for TLS 1.1, 1.2 and 1.3, with 11, 12 or 13 as parameter. The servers turn
// on exactly one of these versions, while the clients only switch TLS 1.3 on or off. So the server
// decides which version a handshake gets.
class JudgedChain : public testing::TestWithParam<int> {
protected:
    static bool isTLS13() { return GetParam() == 13; }
    static Settings version() {
        return {{ZVT_PROTOCOL_TLSV13, isTLS13()}, {ZVT_PROTOCOL_TLSV12, GetParam() == 12}, {ZVT_PROTOCOL_TLSV11, GetParam() == 11}};
    }

    // The store is taken by value, so adding the common root does not change the caller's list.
    static Environment makeClients(const Settings& settings = {}, std::vector<pki::Identity> store = {}) {
        store.push_back(rsaRoot());
        return {ZVT_CLIENT_SESSION, pki::keyring({}, store), Settings{{ZVT_PROTOCOL_TLSV13, isTLS13()}} + settings};
    }
    // The store supplies the issuers from which the server can build its chain. A test that uses
    // an intermediate authority has to pass it here.
    static Environment makeServers(const pki::Identity& own, std::vector<pki::Identity> store = {}, const Settings& settings = {}) {
        store.push_back(rsaRoot());
        return {ZVT_SERVER_SESSION, pki::keyring({{own, "own"}}, store), settings + version()};
    }
    // A server that staples the given bytes as its OCSP answer. They are appended to the name of
    // the test variable, so a test can supply a good answer, a bad one or one that says nothing.
    static Environment makeStaplers(const pki::Identity& own, const std::string& answer) {
        Settings settings = asking + Settings{{ZVT_OCSP_ENABLE, ZVT_TRUE}};
        return {ZVT_SERVER_SESSION, pki::keyring({{own, "own"}}, {rsaRoot()}),
                settings + version() + Settings{{ZVT_USER_ENVPTR, "ZVT_TEST_OCSP_RESPONSEDATA" + answer}}};
    }

    // Used for both ends: the client asks for a staple with it, and the server agrees to send one.
    static inline const Settings asking = {{ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, ZVT_TRUE}};
    // Makes the server send its own certificate without the issuers, so that the client has to
    // find them in its own store.
    static inline const Settings withoutChain = {{ZVT_USER_ENVPTR, "ZVT_CERTIFICATEMESSAGE_NOCHAIN"}};
    // An OCSP answer that consists of a status alone. It says nothing about any certificate, so a
    // client that receives it knows no more than without a staple.
    static inline const std::string unauthorized = "\x30\x03\x0A\x01\x06";
};
INSTANTIATE_TEST_SUITE_P(TLS, JudgedChain, testing::Values(11, 12, 13), testing::PrintToStringParamName());

TEST_P(JudgedChain, ACertificateThatInsistsOnAStapleNeedsAGoodOne) {
    const pki::Identity own = makeServer(rsaRoot(), {{"tlsfeature", "status_request"}});
    // The client honours the demand in the certificate only if this setting is on and it has also
    // asked for a staple. The last two checks leave out one of these each, and the handshake
    // succeeds.
    const Settings features = {{ZVT_TLS_FEATURES_EXTN_ENABLE, ZVT_TRUE}};
    const Environment clients = makeClients(asking + features);
    // No staple and a staple without a statement must end alike.
    for (const bool promises : {false, true}) {
        const Environment servers = promises ? makeStaplers(own, unauthorized) : makeServers(own);
        const Meeting meeting(clients, servers);
        EXPECT_EQ(meeting.code, ZVT_ERROR_BAD_PEER) << promises;
        EXPECT_EQ(meeting.reason(), ZVTError::Chain::revocationUndetermined);
    }
    EXPECT_EQ(Meeting(clients, makeStaplers(own, pki::ocspResponse(own, rsaRoot()))).code, 0);
    EXPECT_EQ(Meeting(makeClients(asking), makeServers(own)).code, 0)
        << "the client ignores the extension, because ZVT_TLS_FEATURES_EXTN_ENABLE is off";
    EXPECT_EQ(Meeting(makeClients(features), makeServers(own)).code, 0) << "no staple was asked for";
}

TEST_P(JudgedChain, WhatAStapleSaysIsTold) {
    const pki::Identity own = makeServer(rsaRoot());
    const Environment clients = makeClients(asking), silent = makeStaplers(own, unauthorized),
                      revoked = makeStaplers(own, pki::ocspResponse(own, rsaRoot(), {.status = pki::Revocation::revoked}));
    const Meeting refused(clients, revoked);
    EXPECT_NE(refused.code, 0);
    EXPECT_EQ(refused.reason(), ZVTError::Chain::revoked);
    EXPECT_EQ(refused.text(ZVT_VALIDATIONFAIL_SUBJECT), "CN=localhost");
    EXPECT_NE(refused.text(ZVT_VALIDATION_LOG).find("REVOKED"), std::string::npos);

    // The same empty answer that is fatal for a certificate with the status_request feature is
    // only a warning here. The handshake succeeds, but the subject and a warning code are kept for
    // the application.
    const Meeting warned(clients, silent);
    EXPECT_EQ(warned.code, 0);
    EXPECT_EQ(warned.text(ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT), "CN=localhost");
    EXPECT_NE(warned.number(ZVT_LAST_VALIDATION_ERROR_INCLUDING_WARNINGS), 0);
}

TEST_P(JudgedChain, AStapleCountsForOneChain) {
    // The certificate names a responder on the local host at which no answer is expected. So only
    // the staple can settle the question of revocation.
    const Extensions deadResponder = {{"authorityInfoAccess", "OCSP;URI:http://127.0.0.1:1/"}};
    const pki::Identity own = makeServer(rsaRoot(), deadResponder);
    const Environment clients = makeClients(asking + Settings{{ZVT_OCSP_ENABLE, ZVT_TRUE}}),
                      servers = makeStaplers(own, pki::ocspResponse(own, rsaRoot()));
    const Meeting meeting(clients, servers);
    ASSERT_EQ(meeting.code, 0);
    // The first certificate is a different one for the same name and key, and the second is the
    // very one that the staple was made for. Neither may profit from the staple of the finished
    // handshake, so both end as undetermined.
    for (const std::string& der : {makeServer(rsaRoot(), deadResponder).der(), own.der()}) {
        EXPECT_NE(zvt_validate_certificate_chain(meeting.client.handle, der.data(), static_cast<int>(der.size())), 0);
        EXPECT_EQ(meeting.reason(), ZVTError::Chain::revocationUndetermined);
    }
}

TEST_P(JudgedChain, AStrangersStapleIsNotLookedAt) {
    const pki::Identity stranger = pki::makeAuthority("Stranger"), own = makeServer(stranger);
    const Environment clients = makeClients(asking);
    // The root of this server is missing from the client's store, and the staple is unreadable on
    // purpose.
    const Environment servers(ZVT_SERVER_SESSION, pki::keyring({{own, "own"}}, {stranger}),
                              asking + version() + Settings{{ZVT_OCSP_ENABLE, ZVT_TRUE}, {ZVT_USER_ENVPTR, "ZVT_TEST_OCSP_RESPONSEDATAnonsense"}});
    const Meeting meeting(clients, servers);
    EXPECT_EQ(meeting.code, ZVT_ERROR_BAD_CERT);
    // The reason must name the missing chain. A complaint about revocation would show that the
    // staple was read before the chain was found.
    EXPECT_EQ(meeting.reason(), ZVTError::Chain::noChain);
}

TEST_P(JudgedChain, LeavingAWeakIssuerOutDoesNotHelp) {
    // The key of 1024 bits sits in the middle of the chain, two steps above the server's
    // certificate.
    const pki::Identity small = pki::makeAuthority("Small", {.key = pki::KeyKind::RSAPSS, .rsaBits = 1024}, &rsaRoot());
    const pki::Identity below = pki::makeAuthority("Below", {}, &small);
    // The server allows 1024 bits itself, so that it is the client that refuses.
    const Environment servers = makeServers(makeServer(below), {small, below}, withoutChain + Settings{{ZVT_MIN_RSA_KEY_SIZE, 1024}});
    // The client holds both intermediate authorities and completes the chain from its store. There
    // it meets the key of 1024 bits, below its own limit of 2048, although the server did not send
    // that certificate.
    const Environment clients = makeClients({{ZVT_MIN_RSA_KEY_SIZE, 2048}}, {small, below});
    const Meeting meeting(clients, servers);
    EXPECT_NE(meeting.code, 0);
    EXPECT_EQ(meeting.reason(), ZVTError::Chain::incorrectKeySize);
}

TEST_P(JudgedChain, NoVersionEscapesTheSignatureList) {
    // The signature on this authority is made with MD5. Its own signature on the server's
    // certificate is not the subject of this test.
    const pki::Identity weak = pki::makeAuthority("Weak", {.hash = "MD5"}, &rsaRoot());
    const Environment servers = makeServers(makeServer(weak), {weak}, withoutChain);
    // TLS 1.3 refuses the signature with its default lists. The older versions are given a
    // stricter mode for this, and they report a different reason.
    const Environment clients = makeClients(isTLS13() ? Settings() : Settings{{ZVT_NIST_SP800_131A_MODE, ZVT_TRUE}}, {weak});
    const Meeting meeting(clients, servers);
    EXPECT_EQ(meeting.code, ZVT_ERROR_BAD_CERT);
    EXPECT_EQ(meeting.reason(), isTLS13() ? ZVTError::Chain::badSignature : ZVTError::Chain::incorrectCurve);
    EXPECT_EQ(meeting.text(ZVT_VALIDATIONFAIL_SUBJECT), "CN=Weak");
    // The same client accepts a certificate directly below the root, so the refusals above are due
    // to the authority and not to the client's settings.
    EXPECT_EQ(Meeting(clients, makeServers(makeServer(rsaRoot()))).code, 0);
}

// The peer chooses the version, so an older version must not allow what TLS 1.2 refuses.
TEST(SignatureWithMD5, BelowTheRootIsRefusedWhereTLS12IsOn) {
    // MD5 appears in three places: on an intermediate authority, on a root's signature of itself,
    // and on the end certificate.
    const pki::Identity weak = pki::makeAuthority("Weak", {.key = pki::KeyKind::RSA, .hash = "MD5"}, &rsaRoot()),
                        old = pki::makeAuthority("Old", {.key = pki::KeyKind::RSA, .hash = "MD5"}),
                        leaf = pki::makeLeaf("localhost", rsaRoot(), {.hash = "MD5", .existingKey = makeServer(rsaRoot()).key});
    // The side that judges may have TLS 1.2 on, but the other side has it off, so an older version
    // is spoken. An explicit list that names MD5, or settings that pass all chains through, lift
    // the refusal.
    const Settings on = {{ZVT_PROTOCOL_TLSV12, 1}}, off = {{ZVT_PROTOCOL_TLSV12, 0}},
                   listed = on + Settings{{ZVT_SSL_EXTN_SIGALG, "ZVT_TLS_SIGALG_RSA_WITH_MD5,ZVT_TLS_SIGALG_RSA_WITH_SHA256"}},
                   unread = on + Settings{{ZVT_SERVER_AUTH_TYPE, ZVT_SERVER_AUTH_PASSTHRU}, {ZVT_CLIENT_AUTH_TYPE, ZVT_CLIENT_AUTH_PASSTHRU}};
    // A row may bind its references to temporaries such as makeServer(weak). Because the array is
    // initialized with braces, they live as long as the array.
    const struct {
        const pki::Identity& own;
        const Settings& judge;
        bool passes;
    } rows[] = {{leaf, on, false}, {makeServer(weak), on, false}, {makeServer(old), on, true},
                {leaf, off, true}, {leaf, listed, true},          {leaf, unread, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        const std::string keyring = pki::keyring({{row.own, "own"}}, {rsaRoot(), weak, old});
        // Without this setting the client might not show its certificate, and the server would
        // have nothing to judge.
        const Settings shows = off + Settings{{ZVT_CLIENT_DEFAULT_CERT_ENABLE, 1}};
        {
            // First the client is the judge of the server's certificate.
            const Environment clients(ZVT_CLIENT_SESSION, keyring, row.judge), servers(ZVT_SERVER_SESSION, keyring, off);
            EXPECT_EQ(Meeting(clients, servers).code, row.passes ? 0 : ZVT_ERROR_BAD_CERT);
        }
        // Then the roles are swapped: the server demands a certificate and judges it by the same
        // row, with the same verdict expected.
        const Environment clients(ZVT_CLIENT_SESSION, keyring, shows), servers(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, keyring, row.judge);
        EXPECT_EQ(Meeting(clients, servers).serverCode, row.passes ? 0 : ZVT_ERROR_BAD_CERT);
    }
}

// The padding of a signature depends on the issuer's key, not on the key in the certificate.
TEST(SignatureWithPSS, FitsCertificatesOfAnyKey) {
    const pki::Identity pssRoot = pki::makeAuthority("PSS Root", {.key = pki::KeyKind::RSAPSS});
    // Three kinds of key, two roots, and the issuer sent or left out make twelve handshakes. In
    // each of them both ends show a certificate and judge the other's.
    for (const pki::KeyKind kind : {pki::KeyKind::RSA, pki::KeyKind::RSAPSS, pki::KeyKind::P256}) {
        for (const pki::Identity& root : {rsaRoot(), pssRoot}) {
            // The signature uses PSS under both roots, even under the one whose key also allows
            // PKCS #1.
            const pki::Identity own = pki::makeLeaf("localhost", root, {.key = kind, .signedWithPSS = true});
            // If the issuer is not sent, its key has to come from the keyring of the end that
            // judges.
            for (const bool sendsIssuer : {true, false}) {
                const Settings settings = {
                    {ZVT_PROTOCOL_TLSV13, 1}, {ZVT_CLIENT_DEFAULT_CERT_ENABLE, 1}, {ZVT_CERTIFICATEMESSAGE_NOROOT, !sendsIssuer}};
                const std::string keyring = pki::keyring({{own, "own"}}, {root});
                const Environment clients(ZVT_CLIENT_SESSION, keyring, settings),
                    servers(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, keyring, settings);
                const Meeting meeting(clients, servers);
                EXPECT_EQ(meeting.code, 0);
                EXPECT_EQ(meeting.serverCode, 0);
            }
        }
    }
}

TEST_P(JudgedChain, TooLongAListHasItsReason) {
    // The server's certificate and its root are two, which is more than the limit of 1.
    const Environment clients = makeClients({{ZVT_VALIDATION_MAX_CHAIN_LEN, 1}}), servers = makeServers(makeServer(rsaRoot()));
    EXPECT_EQ(Meeting(clients, servers).reason(), ZVTError::Chain::invalidChain);
}

TEST_P(JudgedChain, AConstrainedAuthoritySpeaksForItsOwnNamesAlone) {
    // Limits DNS names only: corp.example and the names below it are allowed, except for
    // vault.corp.example. Names of a kind that is not mentioned, such as an email or IP address,
    // stay unrestricted.
    const char* const hosts = "critical,permitted;DNS:corp.example,excluded;DNS:vault.corp.example";
    const char* const others = "critical,permitted;email:corp.example,permitted;URI:.corp.example,permitted;IP:10.0.0.0/255.0.0.0";
    const char* const banks = "critical,DER:3017A1153013A411300F310D300B060355040A0C0442616E6B";  // O=Bank is excluded
    // A name is judged by what it looks like, not only by the field in which it stands: an address
    // in the subject is held against the IP limits. Matching works on whole labels and ignores
    // case, so evilcorp.example is not below corp.example, and VAULT.corp.example is excluded
    // although the wildcard covers it.
    const struct {
        const char *constraints, *subject, *alternativeNames, *identity;
        bool matches;
    } rows[] = {
        {hosts, "*.bank.example", "", "www.bank.example", false},
        {hosts, "*.evilcorp.example", "", "www.evilcorp.example", false},
        {hosts, "x", "URI:x:www.bank.example", "www.bank.example", false},
        {hosts, "x", "URI:https://www.bank.example/a", "https://www.bank.example/a", false},
        {hosts, "x", "URI:https://intranet/a", "https://intranet/a", false},
        {hosts, "x", "URI:sip:intranet", "sip:intranet", false},
        {hosts, "x", "URI:urn:example:a", "urn:example:a", true},
        {hosts, "x", "email:www.bank.example", "www.bank.example", false},
        {hosts, "x", "otherName:1.3.6.1.5.5.7.8.7;IA5STRING:_ldap.bank.example", "_ldap.bank.example", false},
        {hosts, "x", "DNS:*.corp.example", "VAULT.corp.example", false},
        {hosts, "x", "DNS:*.corp.example", "www.CORP.example", true},
        {hosts, "x", "URI:https://www.corp.example:8443/a", "https://www.corp.example:8443/a", true},
        {hosts, "x", "email:me@bank.example", "me@bank.example", true},
        {hosts, "x", "IP:10.0.0.1", "10.0.0.1", true},
        {others, "10.0.0.1", "", "10.0.0.1", true},
        {others, "192.0.2.1", "", "192.0.2.1", false},
        {others, "2001:db8::1", "", "2001:db8::1", false},
        {others, "x", "DNS:192.0.2.1", "192.0.2.1", false},
        {others, "x", "IP:10.0.0.1", "10.0.0.1", true},
        {others, "me@corp.example", "", "me@corp.example", true},
        {others, "boss@bank.example", "", "boss@bank.example", false},
        {others, "x", "DNS:boss@bank.example", "boss@bank.example", false},
        {others, "x", "email:me@corp.example", "me@corp.example", true},
        {others, "x", "DNS:https://www.corp.example/", "https://www.corp.example/", true},
        {others, "x", "DNS:https://www.bank.example/", "https://www.bank.example/", false},
        {others, "x", "DNS:https://[2001:db8::1]/", "https://[2001:db8::1]/", false},
        {others, "www.bank.example", "", "www.bank.example", true},
        {banks, "O=Bank", "", "O=Bank", false},
        {banks, "O=Corp", "", "O=Corp", true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.identity);
        const pki::Identity corp = pki::makeAuthority("Corp", {.extensions = {{"nameConstraints", row.constraints}}}, &rsaRoot());
        const Settings tickets = {{ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, ZVT_TRUE}};
        const Environment clients = makeClients(tickets),
                          servers = makeServers(makeServer(corp, {{"subjectAltName", row.alternativeNames}}, row.subject), {corp}, tickets);
        // The second round resumes the session of the first. No certificate is shown then, so the
        // verdict on the name has to come from what was kept.
        for (const bool resumes : {false, true}) {
            // The same peer name in both rounds lets the client find its session again.
            Meeting meeting(clients, servers, {{ZVT_HOST_URI_REFID, row.identity}, {ZVT_PEER_ID, "server"}});
            // A name that does not match does not end the handshake. It only leaves the matched
            // name empty.
            ASSERT_EQ(meeting.code, 0);
            // Without this check a full handshake in the second round would go unnoticed, and the
            // round would prove nothing about resumption.
            ASSERT_EQ(getEnum(meeting.client.handle, ZVT_SID_FIRST), resumes ? ZVT_SID_NOT_FIRST : ZVT_SID_IS_FIRST);
            EXPECT_EQ(meeting.text(ZVT_HOST_MATCHED_ID), row.matches ? row.identity : "") << resumes;
            ASSERT_OK(meeting.server.write("x"));  // the client has to read the tickets first, and can then resume the session
            meeting.client.read(1);
        }
    }
}

TEST_P(JudgedChain, TheConstraintsHoldInsideTheValidationCallback) {
    const pki::Identity corp = pki::makeAuthority("Corp", {.extensions = {{"nameConstraints", "critical,permitted;DNS:corp.example"}}}, &rsaRoot());
    const Environment clients = makeClients(), servers = makeServers(makeServer(corp, {{"subjectAltName", ""}}, "*.bank.example"), {corp});
    // The callback has to be a plain function pointer, so the lambda cannot capture anything. It
    // reaches the handle and the result through static variables.
    static void* asker;
    static std::string matched;
    // Differs from the expected empty text, so a callback that was not called makes the test fail.
    matched = "never asked";
    const auto askForName = [](unsigned char*, int) {
        matched = getText(asker, ZVT_HOST_MATCHED_ID);
        return 0;
    };
    // Writes the callback directly into the environment's state. It runs after the library's own
    // checks.
    HandleRegistry::instance().environment(clients.handle)->chains->certValidationCallback = {askForName, ZVT_VALIDATION_AFTER_LIBRARY,
                                                                                              ZVT_VALIDATION_CHAIN_LEAF};
    const auto [first, second] = socketPair();
    // The connections are made by hand, because Meeting shakes hands in its constructor. Here the
    // handle must be stored in between, before the callback can ask for it.
    Connection client(clients, first, {{ZVT_HOST_URI_REFID, "www.bank.example"}}), server(servers, second);
    asker = client.handle;
    std::thread serving([&] { EXPECT_OK(server.handshake()); });
    EXPECT_OK(client.handshake());
    serving.join();
    EXPECT_EQ(matched, "");
}

// The chain is chosen once, and shown until the own certificate expires. So it needs the issuer that lasts longest: otherwise all servers with this
// issuer would be refused from the same second on.
TEST_P(JudgedChain, ARenewedIssuerTakesOver) {
    constexpr int twoDays = 2 * 86400;
    // Both authorities have the same name and key, so the certificate that the old one has issued
    // also verifies below the renewed one. The old one ends after one day.
    const pki::Identity old = pki::makeAuthority("Middle", {.toDays = 1}, &rsaRoot()),
                        renewed = pki::makeAuthority("Middle", {.existingKey = old.key}, &rsaRoot());
    const std::string below = pki::keyring({{makeServer(old), "own"}}, {old, renewed, rsaRoot()});
    const Settings shows = {{ZVT_PROTOCOL_TLSV13, isTLS13()}, {ZVT_CLIENT_DEFAULT_CERT_ENABLE, 1}};
    // One server and one client own the certificate, and each is judged by an end that trusts only
    // the root. So the issuer must come from the end that shows the chain.
    const Environment servers(ZVT_SERVER_SESSION, below, version()), clients(ZVT_CLIENT_SESSION, below, shows),
        strangers = makeClients(),
        judges(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, pki::keyring({{makeServer(rsaRoot()), "own"}}, {rsaRoot()}), version());
    // All environments exist before the clock is moved, so their chains were chosen while both
    // issuers were valid.
    const ClockStandIn clock;
    for (const int age : {0, twoDays}) {
        clock.pass(age);
        // After two days the old issuer has expired. The handshake then succeeds only if the
        // renewed issuer was chosen from the start.
        EXPECT_EQ(Meeting(strangers, servers).code, 0) << age;
        EXPECT_EQ(Meeting(clients, judges).serverCode, 0) << age;
    }
}

// ---- A callback that judges after the library, and a library that checks nothing ----

// Installs a callback, and lets the library accept all chains in `laterRole`. A callback that judges after the library contradicts that. But the
// setters check only the role that the environment has now, so they accept both settings.
void letAllPass(void* environment, std::uint32_t mode, int laterRole) {
    CertValidationCallbackRecord record{[](unsigned char*, int) { return 1; }, mode, ZVT_VALIDATION_CHAIN_RECEIVED};
    EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_CERT_VALIDATION_CALLBACK, &record));
    // The setting is named after the side that is judged: a client judges servers, and a server
    // judges clients.
    if (laterRole == ZVT_CLIENT_SESSION)
        EXPECT_OK(zvt_attribute_set_enum(environment, ZVT_SERVER_AUTH_TYPE, ZVT_SERVER_AUTH_PASSTHRU));
    else
        EXPECT_OK(zvt_attribute_set_enum(environment, ZVT_CLIENT_AUTH_TYPE, ZVT_CLIENT_AUTH_PASSTHRU));
}

TEST(Judging, AfterALibraryThatDoesNotEndsBeforeAByteIsSent) {
    // The environment is opened in one role, and the connection then takes another.
    // ZVT_EVENT_IO_WANT_READ means that no conflict was found and the handshake waits for the
    // peer. Only a callback that judges after the library conflicts, and only in a role that
    // receives a chain.
    const struct {
        int environmentsRole, role;
        std::uint32_t mode;
        int code;
    } rows[] = {
        {ZVT_CLIENT_SESSION, ZVT_SERVER_SESSION_WITH_CL_AUTH, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_CONFLICTING_VALIDATION_SETTING},
        {ZVT_CLIENT_SESSION, ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_CONFLICTING_VALIDATION_SETTING},
        {ZVT_CLIENT_SESSION, ZVT_SERVER_SESSION_WITH_CL_AUTH, ZVT_VALIDATION_BY_APPLICATION, ZVT_EVENT_IO_WANT_READ},
        {ZVT_CLIENT_SESSION, ZVT_SERVER_SESSION, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_EVENT_IO_WANT_READ},  // a server that asks for no chain
        {ZVT_SERVER_SESSION, ZVT_CLIENT_SESSION, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_CONFLICTING_VALIDATION_SETTING},
        {ZVT_SERVER_SESSION, ZVT_CLIENT_SESSION, ZVT_VALIDATION_BY_APPLICATION, ZVT_EVENT_IO_WANT_READ},
    };
    const std::string keyring = pki::keyring({{makeServer(rsaRoot()), "own"}}, {rsaRoot()});
    const auto expectCode = [&](auto end, int version, const auto& row) {
        SCOPED_TRACE(std::to_string(version) + ", row " + std::to_string(&row - rows));
        const Environment environment(row.environmentsRole, keyring, {{version, 1}, {ZVT_USE_IO_EVENTS_HANDSHAKE, 1}},
                                      [&](void* handle) { letAllPass(handle, row.mode, row.role); });
        ASSERT_EQ(end->open(environment.handle), 0);
        // The role changes after the connection was opened, so the conflict cannot show before the
        // handshake.
        EXPECT_OK(zvt_attribute_set_enum(end->handle, ZVT_SESSION_TYPE, row.role));
        EXPECT_EQ(end->handshake(), row.code);
        // Output is expected only from a client whose handshake goes on, because it sends its
        // hello. A waiting server has sent nothing yet, and after a conflict no byte may leave
        // either end.
        EXPECT_EQ(end->output.empty(), row.code != ZVT_EVENT_IO_WANT_READ || row.role != ZVT_CLIENT_SESSION);
        // The parameter would outlive the local environment, so the connection is destroyed here,
        // while its environment still exists.
        end.reset();
    };
    for (const auto& row : rows) {
        for (const int version : {ZVT_PROTOCOL_TLSV11, ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13})
            expectCode(std::make_unique<MemoryEnd>(), version, row);
        expectCode(std::make_unique<DatagramEnd>(), ZVT_PROTOCOL_DTLSV12, row);
    }
}

TEST(Judging, ThatHasNobodyAlsoEndsWhereTheRoleChangesLater) {
    const std::string keyring = pki::keyring({{makeServer(rsaRoot()), "own"}}, {rsaRoot()});
    const Environment clients(ZVT_CLIENT_SESSION, keyring, {{ZVT_CLIENT_DEFAULT_CERT_ENABLE, 1}});
    // The environment changes from client to server, a role in which no certificate is asked for.
    // So its settings do not conflict yet.
    const Environment servers(ZVT_CLIENT_SESSION, keyring, {}, [](void* handle) {
        letAllPass(handle, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_SERVER_SESSION);
        // Replaces the role by one that demands a certificate from the client, and thereby creates
        // the conflict during the handshake.
        const zvt_resetSessionTypeCallback askAll = [](int* type, const char*) { *type = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL; };
        EXPECT_OK(zvt_attribute_set_callback(handle, ZVT_RESET_SESSION_TYPE_CALLBACK, reinterpret_cast<void*>(askAll)));
        EXPECT_OK(zvt_attribute_set_enum(handle, ZVT_SESSION_TYPE, ZVT_SERVER_SESSION));
    });
    const Settings named = {{ZVT_PEER_ID, "server"}};
    // Both handshakes use the same environments and the same peer name. So the different results
    // come from the session that the first one leaves behind.
    EXPECT_EQ(Meeting(clients, servers, named).serverCode, 0);
    EXPECT_EQ(Meeting(clients, servers, named).serverCode, ZVT_CONFLICTING_VALIDATION_SETTING);
}

// A server without a certificate must send an alert. Otherwise a client that uses UDP would wait for minutes for the answer to its hello.
TEST(OwnCertificate, AServerWithoutOneSaysSo) {
    // The keyring holds a trusted root but no certificate with a key, so the server has nothing to
    // show.
    const std::string trust = pki::keyring({}, {rsaRoot()});
    const auto meet = [&](auto client, auto server, int version) {
        const Settings settings = {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}, {version, 1}};
        const Environment clients(ZVT_CLIENT_SESSION, trust, settings), servers(ZVT_SERVER_SESSION, trust, settings);
        ASSERT_EQ(client->open(clients.handle), 0);
        ASSERT_EQ(server->open(servers.handle), 0);
        // The client has written its hello and waits. Nothing reaches the other end until
        // deliverTo hands it over, so the steps run in a fixed order without threads.
        EXPECT_EQ(client->handshake(), ZVT_EVENT_IO_WANT_READ);
        client->deliverTo(*server);
        EXPECT_EQ(server->handshake(), ZVT_ERROR_BAD_KEYFILE_LABEL);
        // Although its handshake has failed, the server must have left an alert in its output.
        server->deliverTo(*client);
        EXPECT_EQ(client->handshake(), ZVT_ERROR_SOCKET_CLOSED);
        int alert = 0;
        EXPECT_OK(zvt_attribute_get_numeric_value(client->handle, ZVT_TLS_ALERT_VALUE_RECEIVED, &alert));
        // The description stands in the upper byte and the level in the lower one: 40 is
        // handshake_failure and 2 is fatal, together 10242.
        EXPECT_EQ(alert, 40 * 256 + 2) << version;
        // Both connections have to go before the environments of this function do, and as
        // parameters they would live longer.
        client.reset();
        server.reset();
    };
    for (const int version : {ZVT_PROTOCOL_TLSV11, ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13})
        meet(std::make_unique<MemoryEnd>(), std::make_unique<MemoryEnd>(), version);
    meet(std::make_unique<DatagramEnd>(), std::make_unique<DatagramEnd>(), ZVT_PROTOCOL_DTLSV12);
}

// The versions before TLS 1.3 cannot sign with a key that allows only RSA-PSS. The result must blame the certificate, not the cipher suites.
TEST(OwnCertificate, AKeyForPSSAloneIsNamedAsTheFault) {
    const auto makeKeyring = [](pki::KeyKind kind) {
        return pki::keyring({{pki::makeLeaf("localhost", rsaRoot(), {.key = kind}), "own"}}, {rsaRoot()});
    };
    const std::string pss = makeKeyring(pki::KeyKind::RSAPSS), usual = makeKeyring(pki::KeyKind::RSA);
    const Settings shows = {{ZVT_CLIENT_DEFAULT_CERT_ENABLE, 1}};
    for (const int version : {ZVT_PROTOCOL_TLSV10, ZVT_PROTOCOL_TLSV11, ZVT_PROTOCOL_TLSV12}) {
        // The first suite needs the server's key for decryption and the second for a signature. A
        // key for PSS alone can do neither, so both must lead to the same result.
        for (const char* const suite : {"TLS_RSA_WITH_AES_128_CBC_SHA", "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA"}) {
            SCOPED_TRACE(std::to_string(version) + suite);
            Settings settings;
            // Turns on exactly one version, so that no other one can step in.
            for (const int other : {ZVT_PROTOCOL_TLSV10, ZVT_PROTOCOL_TLSV11, ZVT_PROTOCOL_TLSV12})
                settings.push_back({other, other == version});
            settings.push_back({ZVT_TLSV12_CIPHER_SPECS_EX, suite});
            {
                const Environment clients(ZVT_CLIENT_SESSION, usual, settings), servers(ZVT_SERVER_SESSION, pss, settings);
                EXPECT_EQ(Meeting(clients, servers).serverCode, ZVT_ERROR_UNUSABLE_CERTIFICATE);
            }
            // The client now holds the PSS key and has to show it, so the error is expected on its
            // side.
            const Environment clients(ZVT_CLIENT_SESSION, pss, settings + shows), servers(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, usual, settings);
            EXPECT_EQ(Meeting(clients, servers).code, ZVT_ERROR_UNUSABLE_CERTIFICATE);
        }
    }
}

TEST(OwnCertificate, WithoutParametersNoSuiteWithDHEIsChosen) {
    // The certificate fits both suites. What the servers lack is Diffie-Hellman parameters, which
    // none of the settings here supply.
    const std::string keyring = pki::keyring({{makeServer(rsaRoot()), "own"}}, {rsaRoot()}), dhe = "TLS_DHE_RSA_WITH_AES_128_GCM_SHA256",
                      rsa = "TLS_RSA_WITH_AES_128_GCM_SHA256";
    const auto speak = [](const std::string& suites) {
        return Settings{{ZVT_PROTOCOL_TLSV12, 1}, {ZVT_PROTOCOL_TLSV11, 0}, {ZVT_PROTOCOL_TLSV10, 0}, {ZVT_TLSV12_CIPHER_SPECS_EX, suites}};
    };
    const Environment clients(ZVT_CLIENT_SESSION, keyring, speak(dhe + "," + rsa)), servers(ZVT_SERVER_SESSION, keyring, speak(dhe)),
        both(ZVT_SERVER_SESSION, keyring, speak(dhe + "," + rsa));
    // If DHE is all that the server allows, no suite is left.
    EXPECT_EQ(Meeting(clients, servers).serverCode, ZVT_ERROR_NO_CIPHERS);
    const Meeting meeting(clients, both);
    EXPECT_EQ(meeting.serverCode, 0);
    // The client names the DHE suite first, but the server has to pass over it and not fail.
    EXPECT_EQ(meeting.text(ZVT_CONNECT_CIPHER_SPEC_EX), rsa);
}

// If the peer has one list for all signatures, either list of this side may allow the signature on the certificate. If the peer has a separate list
// for certificates, only this side's list for certificates counts. In both cases, the list for own signatures limits the proof of the own key.
TEST(OwnCertificate, TheListsOfTLS13BindWhatTheyAreNamedFor) {
    const std::string keyring = pki::keyring({{makeServer(rsaRoot()), "own"}}, {rsaRoot()});  // signed with PKCS #1
    // The own list in each row allows pss384 as its only PSS scheme, so a successful proof has to
    // use that one.
    const std::string pss = "ZVT_TLS_SIG_SCHEME_RSA_PSS_RSAE_SHA256", pss384 = "ZVT_TLS_SIG_SCHEME_RSA_PSS_RSAE_SHA384",
                      pkcs1 = "ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA256", both = pss384 + "," + pkcs1;
    const Settings tls13 = {{ZVT_PROTOCOL_TLSV13, 1}, {ZVT_PROTOCOL_TLSV12, 0}};
    // The peer with one list keeps the defaults. The others add a separate list for certificates,
    // narrow the general list, or do both.
    const Settings oneList, twoLists = {{ZVT_TLS_EXTN_SIG_SCHEME_CERT, pss + "," + pkcs1}}, apart = {{ZVT_TLS_EXTN_SIG_SCHEME, pss384}, twoLists[0]},
                            withoutPKCS1 = {{ZVT_TLS_EXTN_SIG_SCHEME, pss + "," + pss384}};
    // The certificate carries a PKCS #1 signature. With one list at the peer, pkcs1 in either own
    // list is enough, as in the first two rows. With two lists, the sixth row fails, because pkcs1
    // stands only in the list for own signatures. The fourth fails because the peer does not
    // accept pkcs1 at all.
    const struct {
        const Settings& peer;
        std::string own, certificates;
        bool isShown;
    } rows[] = {
        {oneList, pss384, pkcs1, true},  {oneList, both, pss, true},   {oneList, pss384, pss, false},  {withoutPKCS1, both, pkcs1, false},
        {twoLists, pss384, pkcs1, true}, {twoLists, both, pss, false}, {twoLists, pss384, pss, false}, {apart, pss384, pkcs1, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::to_string(&row - rows));
        const Settings lists = tls13 + Settings{{ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED, row.own}, {ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED, row.certificates}};
        {
            // First the server has the lists under test, and the client is the peer.
            const Environment clients(ZVT_CLIENT_SESSION, keyring, tls13 + row.peer), servers(ZVT_SERVER_SESSION, keyring, lists);
            const Meeting meeting(clients, servers);
            EXPECT_EQ(meeting.serverCode, row.isShown ? 0 : ZVT_ERROR_NO_CERTIFICATE);
            // The client is asked which scheme its peer used. If no certificate was shown, there
            // was no signature either.
            EXPECT_EQ(meeting.text(ZVT_TLS_EXTN_SIG_SCHEME_PEER_USED), row.isShown ? pss384 : "NONE");
        }
        // Now the client has the lists. If it finds no certificate that it may show, the server
        // reports the missing one, because it insists on it.
        const Environment clients(ZVT_CLIENT_SESSION, keyring, lists + Settings{{ZVT_CLIENT_DEFAULT_CERT_ENABLE, 1}}),
            servers(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, keyring, tls13 + row.peer);
        const Meeting meeting(clients, servers);
        // The scheme is again read from the client, but this time it is the one that the client
        // itself signed with.
        EXPECT_EQ(meeting.serverCode, row.isShown ? 0 : ZVT_ERROR_NO_CERTIFICATE);
        EXPECT_EQ(meeting.text(ZVT_TLS_EXTN_SIG_SCHEME_USED), row.isShown ? pss384 : "NONE");
    }
}

// A resumption shows no certificate. So it must not decide which kind of key is used if the client begins a new session on that connection.
TEST(OwnCertificate, OfTheSecondKindIsStillThereBehindAResumption) {
    const std::string suite = "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256";
    const pki::Identity ecdsa = pki::makeLeaf("localhost", rsaRoot());
    // The RSA key comes first in the labels, and the ECDSA key is the second kind.
    const Environment servers(ZVT_SERVER_SESSION, pki::keyring({{makeServer(rsaRoot()), "rsa"}, {ecdsa, "ecdsa"}}, {rsaRoot()}),
                              {{ZVT_PROTOCOL_TLSV12, 1},
                               {ZVT_KEYRING_LABEL_EX, "rsa,ecdsa"},
                               {ZVT_TLSV12_CIPHER_SPECS_EX, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256," + suite}});
    // The client offers only the ECDSA suite, so the server can serve it with the second key
    // alone.
    const Environment clients(ZVT_CLIENT_SESSION, pki::keyring({}, {rsaRoot()}),
                              {{ZVT_PROTOCOL_TLSV12, 1}, {ZVT_TLSV12_TLSV11_TLSV10_CIPHER_SPECS, suite}});
    const Settings named = {{ZVT_PEER_ID, "server"}};
    ASSERT_EQ(Meeting(clients, servers, named).code, 0);
    Meeting meeting(clients, servers, named);
    ASSERT_EQ(meeting.code, 0);
    // The renegotiation below must start from a resumed session, or the case under test would not
    // occur.
    EXPECT_EQ(getEnum(meeting.client.handle, ZVT_SID_FIRST), ZVT_SID_NOT_FIRST);
    // The server takes part in the new handshake only while it reads. So it reads on its own
    // thread, and gets the byte that the client writes after asking for a new session.
    std::thread reading([&] { EXPECT_EQ(meeting.server.read(1), "x"); });
    EXPECT_OK(zvt_secure_soc_misc(meeting.client.handle, ZVT_SOC_RENEGOTIATE_NEW));
    EXPECT_OK(meeting.client.write("x"));
    reading.join();
}

// Most older roots have signed themselves with SHA-1. Nobody relies on that signature, so it must not exclude the chain.
TEST(OwnCertificate, MayLeadToARootWithAnOldSelfSignature) {
    const pki::Identity root = pki::makeAuthority("Old Root", {.key = pki::KeyKind::RSA, .hash = "SHA1"}),
                        below = pki::makeAuthority("Old Root", {.key = pki::KeyKind::RSA, .hash = "SHA1"}, &root);  // not a root, despite its name
    const auto makeKeyring = [&](const pki::Identity& issuer) { return pki::keyring({{makeServer(issuer), "own"}}, {root, below}); };
    // The two keyrings differ only in the issuer of the server's certificate. In the second, the
    // chain contains an authority whose SHA-1 signature was made by another key, so that signature
    // counts although its subject and issuer names are equal.
    const std::string good = makeKeyring(root), bad = makeKeyring(below), trust = pki::keyring({}, {root});
    for (const int version : {ZVT_PROTOCOL_TLSV11, ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13}) {
        // The client lists SHA-256 with RSA as the only signature that it accepts, and the server
        // is told to follow such lists strictly.
        const Settings settings = {{ZVT_PROTOCOL_TLSV11, 0}, {version, 1}, {ZVT_STRICT_SIGALG, 1}},
                       lists = settings + Settings{{ZVT_SSL_EXTN_SIGALG, "ZVT_TLS_SIGALG_RSA_WITH_SHA256"}};
        const Environment clients(ZVT_CLIENT_SESSION, trust, lists);
        EXPECT_EQ(Meeting(clients, Environment(ZVT_SERVER_SESSION, good, settings)).code, 0) << version;
        EXPECT_NE(Meeting(clients, Environment(ZVT_SERVER_SESSION, bad, settings)).code, 0) << version;
    }
}

// After a root has expired, clients that know another root with the same key still accept the chain. So the server continues to show it.
TEST(OwnCertificate, OutlivesARootOfItsOwnChain) {
    const auto key = rsaRoot().key;
    // Both roots have the same name and key, so the server's certificate verifies below either.
    // Only their validity differs: the first ended a day ago.
    const pki::Identity ended = pki::makeAuthority("Moved Root", {.fromDays = -10, .toDays = -1, .existingKey = key}),
                        next = pki::makeAuthority("Moved Root", {.existingKey = key}), own = makeServer(ended);
    for (const int version : {ZVT_PROTOCOL_TLSV11, ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13}) {
        const Settings settings = {{ZVT_PROTOCOL_TLSV11, 0}, {version, 1}};
        // The server knows only the expired root, and must still show its chain.
        const Environment servers(ZVT_SERVER_SESSION, pki::keyring({{own, "own"}}, {ended}), settings);
        const Environment clients(ZVT_CLIENT_SESSION, pki::keyring({}, {next}), settings),
            others(ZVT_CLIENT_SESSION, pki::keyring({}, {ended}), settings);
        EXPECT_EQ(Meeting(clients, servers).code, 0) << version;
        EXPECT_EQ(Meeting(others, servers).code, ZVT_ERROR_BAD_CERT) << "these clients know no other root than the expired one";
    }
}

// The fault of a key is reported in the same way, whether the client's server name or a setting has chosen the key.
TEST(OwnCertificate, ThatCannotBeUsedIsNamedAsTheFault) {
    const pki::Identity good = makeServer(rsaRoot()),
                        ended = pki::makeLeaf("localhost", rsaRoot(), {.fromDays = -10, .toDays = -1, .existingKey = good.key});
    // The length of 10 takes in the zero byte after the nine letters. The list of server names
    // below needs it as separator, so host also supplies it for the end of the label.
    const std::string keyring = pki::keyring({{ended, "ended"}, {makeServer(pki::makeAuthority("Stranger")), "stray"}, {good, "good"}}, {rsaRoot()}),
                      host("localhost", 10);
    // Each label leads to one fault: an expired certificate, one whose issuer is not in the
    // keyring, and a label that does not exist. The last row shows that the rest of the setup
    // works.
    const struct {
        std::string label;
        int code;
    } rows[] = {{"ended", ZVT_ERROR_BAD_DATE}, {"stray", ZVT_ERROR_CERT_VALIDATION}, {"missing", ZVT_ERROR_BAD_KEYFILE_LABEL}, {"good", 0}};
    for (const int version : {ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13}) {
        const Environment clients(ZVT_CLIENT_SESSION, keyring, {{version, 1}, {ZVT_SSL_EXTN_SERVERNAME_REQUEST, host}});
        for (const auto& row : rows) {
            SCOPED_TRACE(std::to_string(version) + row.label);
            // The entry reads localhost, a zero byte, the label and another zero byte. So the name
            // that the client sends selects the key.
            const Environment byName(ZVT_SERVER_SESSION, keyring, {{version, 1}, {ZVT_SSL_EXTN_SERVERNAME_LIST, host + row.label + host.back()}}),
                bySetting(ZVT_SERVER_SESSION, keyring, {{version, 1}, {ZVT_KEYRING_LABEL, row.label}});
            EXPECT_EQ(Meeting(clients, bySetting).serverCode, row.code);
            const Meeting meeting(clients, byName);
            EXPECT_EQ(meeting.serverCode, row.code);
            // Whatever the fault is, the client receives the same fatal handshake_failure, 10242.
            // The exact cause stays with the server.
            EXPECT_EQ(meeting.number(ZVT_TLS_ALERT_VALUE_RECEIVED), row.code == 0 ? 0 : 40 * 256 + 2);
        }
    }
}

// With a key on brainpoolP256r1, the server signs under the scheme of P-256, which has the same length. Only clients with this library accept that,
// so the server prefers any other key that fits.
TEST(OwnCertificate, OnAnotherCurveIsTheLastChoice) {
    const pki::Identity other = pki::makeLeaf("localhost", rsaRoot(), {.existingKey = {EVP_EC_gen("brainpoolP256r1"), EVP_PKEY_free}});
    const std::string keyring = pki::keyring({{other, "other"}, {makeServer(rsaRoot()), "usual"}}, {rsaRoot()});
    const Environment clients(ZVT_CLIENT_SESSION, keyring, {{ZVT_PROTOCOL_TLSV13, 1}});
    // In the second round the unusual key is still named first, so the order of the labels must
    // not decide.
    for (const std::string labels : {"other", "other,usual"}) {
        const Environment servers(ZVT_SERVER_SESSION, keyring, {{ZVT_PROTOCOL_TLSV13, 1}, {ZVT_KEYRING_LABEL_EX, labels}});
        const Meeting meeting(clients, servers);
        EXPECT_EQ(meeting.code, 0);
        // An ECDSA scheme is expected exactly when there is no other key. With both labels the RSA
        // key has to be used.
        EXPECT_EQ(meeting.text(ZVT_TLS_EXTN_SIG_SCHEME_PEER_USED).find("ECDSA") != std::string::npos, labels == "other");
    }
}

// The key is refused for its size, before any time is spent on calculations with it.
TEST(Judging, AnAbsurdlyLongKeyIsARefusedCertificate) {
    // The modulus has 1200 bytes, or 9600 bits. It belongs to no real key pair, which does not
    // matter, because only its length is judged.
    std::string modulus(1200, '\xFF');
    const std::unique_ptr<BIGNUM, decltype(&BN_free)> n(BN_bin2bn(reinterpret_cast<const unsigned char*>(modulus.data()), 1200, nullptr), BN_free);
    const std::unique_ptr<OSSL_PARAM_BLD, decltype(&OSSL_PARAM_BLD_free)> builder(OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    // The builder keeps only a reference to the number, so n has to live until the parameters have
    // been made.
    OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_RSA_N, n.get());
    OSSL_PARAM_BLD_push_ulong(builder.get(), OSSL_PKEY_PARAM_RSA_E, 65537);
    const std::unique_ptr<OSSL_PARAM, decltype(&OSSL_PARAM_free)> parameters(OSSL_PARAM_BLD_to_param(builder.get()), OSSL_PARAM_free);
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY* key = nullptr;
    ASSERT_EQ(EVP_PKEY_fromdata_init(context.get()), 1);
    // The public half is enough, because the certificate is signed with the root's key.
    ASSERT_EQ(EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters.get()), 1);
    // The certificate takes over the key together with the function that frees it.
    const std::string der = pki::makeLeaf("a", rsaRoot(), {.existingKey = {key, EVP_PKEY_free}}).der();
    const Environment clients(ZVT_CLIENT_SESSION, pki::keyring({}, {rsaRoot()}));
    // No handshake takes place, but a connection needs a descriptor. A duplicate is used, so that
    // closing it leaves the standard error stream open.
    const Connection connection(clients, dup(STDERR_FILENO));
    EXPECT_EQ(zvt_validate_certificate_chain(connection.handle, der.data(), static_cast<int>(der.size())), ZVT_ERROR_CERT_VALIDATION);
    EXPECT_EQ(zvt_get_last_validation_error(connection.handle), ZVTError::Chain::incorrectKeySize);
}

TEST(OwnCertificate, IsJudgedInTheOwnRole) {
    // Validates the own certificate without a peer. Its extended key usage must fit the role of
    // the environment: a server needs serverAuth and a client clientAuth.
    const auto judge = [](int role, const char* purpose) {
        const Environment environment(role, pki::keyring({{makeServer(rsaRoot(), {{"extendedKeyUsage", purpose}}), "own"}}, {rsaRoot()}),
                                      {{ZVT_KEYRING_LABEL, "own"}, {ZVT_VALIDATE_EXTENDEDKEYUSAGE_ENABLE, ZVT_TRUE}});
        // The temporary connection lives until the end of this statement, and so throughout the
        // call.
        return zvt_secure_soc_misc(Connection(environment, dup(STDERR_FILENO)).handle, ZVT_SOC_VALIDATE_OWN_CERT);
    };
    EXPECT_EQ(judge(ZVT_SERVER_SESSION, "serverAuth"), 0);
    EXPECT_EQ(judge(ZVT_SERVER_SESSION, "clientAuth"), ZVT_ERROR_CERT_VALIDATION);
    EXPECT_EQ(judge(ZVT_CLIENT_SESSION, "clientAuth"), 0);
    EXPECT_EQ(judge(ZVT_CLIENT_SESSION, "serverAuth"), ZVT_ERROR_CERT_VALIDATION);
}

}  // namespace
