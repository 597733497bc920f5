// TLS 1.3 with the openssl and GnuTLS tools: every suite, group and kind of certificate, in both roles.

#include <algorithm>

#include "peers/programs.h"

namespace {

const Settings alone = speak(TLS13), older = alone + Settings{{ZVT_PROTOCOL_TLSV12, 1}};
const Settings finiteField =
    alone + Settings{{ZVT_TLS_EXTN_SUPPORTED_GROUPS, std::string("ZVT_TLS_SUPPORTED_GROUP_FFDHE2048,ZVT_TLS_SUPPORTED_GROUP_ECDHE_X25519")}};

// ---- Options of the openssl tool, on either side ----

struct Scenario {
    const char* name;
    Arguments arguments;
    Settings settings = alone;
};
// GoogleTest uses this to print the parameter of a failed test; otherwise it would dump the bytes
// of the object.
std::ostream& operator<<(std::ostream& out, const Scenario& scenario) {
    return out << scenario.name;
}
std::string nameOf(const ::testing::TestParamInfo<Scenario>& info) {
    return info.param.name;
}

// Limits both sides to the same single suite, so the handshake cannot succeed with another one.
// TLS 1.3 suites come from `-ciphersuites`; `-cipher` is there only to carry the security level.
Scenario suite(const char* name) {
    const std::string text = name;
    // At its usual security level the tool may refuse the short tags of CCM_8.
    return {name, {"-ciphersuites", text, "-cipher", "ALL:@SECLEVEL=0"}, alone + Settings{{ZVT_TLSV13_CIPHER_SPECS_EX, text}}};
}

// One key of each kind, in a keyring and as files for the tool.
struct Keys {
    const pki::Identity& root = Authority::get().root;
    struct Key {
        const char* label;
        pki::Identity identity;
    };
    std::vector<Key> all;
    std::string keyring;

    Keys() {
        // The labels serve as names in the keyring, as file names and as test parameters. A new
        // kind must also be added to the list of `CertificateKind` at its instantiation, or it is
        // never tested.
        const std::pair<const char*, pki::KeyKind> kinds[] = {
            {"RSA", pki::KeyKind::RSA},   {"RSAPSS", pki::KeyKind::RSAPSS}, {"RSAPSSWithSHA384", pki::KeyKind::RSAPSSWithSHA384},
            {"P256", pki::KeyKind::P256}, {"P384", pki::KeyKind::P384},     {"P521", pki::KeyKind::P521}};
        std::vector<pki::Entry> entries;
        for (const auto& [label, kind] : kinds) {
            all.push_back({label, pki::makeLeaf("localhost", root, {.key = kind})});
            entries.push_back({all.back().identity, label});
        }
        keyring = pki::keyring(entries, {root});
    }
    std::string file(const std::string& label) const {
        // `label` must be one of those in the constructor, since the result of the search is used
        // at once.
        const auto key = std::ranges::find(all, label, &Key::label);
        // Key and certificate share one file, because the openssl tool also looks for the key in
        // the file of the certificate when no other is named.
        return Authority::get().folder.write(label + ".pem", key->identity.keyPEM() + key->identity.certificatePEM());
    }
    static const Keys& get() {
        // Built at the first call and then shared, so the keyring and the files hold the same keys
        // in every test.
        static const Keys instance;
        return instance;
    }
};

// Two classes with the same parameter type, because each list of rows is bound to a class, and the
// client and the server need different rows.
class ClientScenario : public ::testing::TestWithParam<Scenario> {};
class ServerScenario : public ::testing::TestWithParam<Scenario> {};
class CertificateKind : public ::testing::TestWithParam<const char*> {};

TEST_P(ClientScenario, exchangesData) {
    // The version is left to the rows: `olderServer`, for example, brings its own "-tls1_2" among
    // the arguments.
    const Version any{"", 0, 0, 0, {}, ""};
    OpensslServer server(any, GetParam().arguments + Arguments{"-rev"});
    const Environment environment(ZVT_CLIENT_SESSION, Authority::get().clientKey, GetParam().settings);
    Connection connection(environment, connectTo(server.port()));
    ASSERT_OK(connection.handshake()) << server.output();
    talkBackwards(connection);
    // With its line end, the text has 9002 bytes. In rows with `-max_send_frag 512`, the answer
    // therefore needs at least 18 records, which the read must put together. The "b" at the end
    // has to come back first, which shows that the order is right.
    const std::string line = std::string(9000, 'a') + "b";
    EXPECT_OK(connection.write(line + "\n"));
    EXPECT_EQ(connection.read(line.size() + 1), std::string(line.rbegin(), line.rend()) + "\n");
    EXPECT_OK(connection.shutdown());
    EXPECT_EQ(connection.readCode(), ZVT_ERROR_SOCKET_CLOSED) << server.output();
}

// The rows named "retry" leave the server a single group. A client whose first key share belongs
// to another group must then send a second hello. One of them uses AES-256, because its handshake
// hash is SHA-384 instead of SHA-256, and a retry replaces the first hello by its hash.
INSTANTIATE_TEST_SUITE_P(OpenSSL, ClientScenario,
                         ::testing::Values(suite("TLS_AES_128_GCM_SHA256"), suite("TLS_AES_256_GCM_SHA384"), suite("TLS_CHACHA20_POLY1305_SHA256"),
                                           suite("TLS_AES_128_CCM_SHA256"), suite("TLS_AES_128_CCM_8_SHA256"),
                                           Scenario{"retryP256", {"-groups", "P-256"}}, Scenario{"retryP384", {"-groups", "P-384"}},
                                           Scenario{"retryP521AES256", {"-groups", "P-521", "-ciphersuites", "TLS_AES_256_GCM_SHA384"}},
                                           Scenario{"retryX448", {"-groups", "X448"}}, Scenario{"finiteFieldFirst", {}, finiteField},
                                           Scenario{"padding", {"-record_padding", "512"}}, Scenario{"shortRecords", {"-max_send_frag", "512"}},
                                           Scenario{"olderServer", {"-tls1_2"}, older},
                                           Scenario{"olderServerShortRecords", {"-tls1_2", "-max_send_frag", "512"}, older}),
                         nameOf);

TEST_P(ServerScenario, exchangesData) {
    const Environment environment(ZVT_SERVER_SESSION, Authority::get().p256Server, GetParam().settings);
    const Listener listener;
    OpensslClient client({"", 0, 0, 0, {}, ""}, listener, GetParam().arguments);
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    const std::string line = std::string(9000, 'a') + "\n";
    // Several long lines in both directions, so that the record counters of both sides have to
    // stay in step well beyond the first record.
    for (int i = 0; i < 3; ++i) {
        client.send(line);
        EXPECT_EQ(connection.read(line.size()), line);
        EXPECT_OK(connection.write(line));
    }
    talk(connection, client);
    EXPECT_OK(connection.shutdown());
    EXPECT_EQ(client.wait(), 0);
}

// In the row "retry", the client prefers P-256 and sends its key share for that, but the library
// allows only X25519. Since the client lists X25519 too, the server can ask for a second hello
// instead of giving up.
INSTANTIATE_TEST_SUITE_P(
    OpenSSL, ServerScenario,
    ::testing::Values(suite("TLS_AES_128_GCM_SHA256"), suite("TLS_AES_256_GCM_SHA384"), suite("TLS_CHACHA20_POLY1305_SHA256"),
                      suite("TLS_AES_128_CCM_SHA256"), suite("TLS_AES_128_CCM_8_SHA256"), Scenario{"X25519", {"-groups", "X25519"}},
                      Scenario{"P256", {"-groups", "P-256"}}, Scenario{"P384", {"-groups", "P-384"}}, Scenario{"P521", {"-groups", "P-521"}},
                      Scenario{"X448", {"-groups", "X448"}},
                      Scenario{"retry",
                               {"-groups", "P-256:X25519"},
                               alone + Settings{{ZVT_TLS_EXTN_SUPPORTED_GROUPS_ALLOWED, std::string("ZVT_TLS_SUPPORTED_GROUP_ECDHE_X25519")}}},
                      Scenario{"shortRecords", {"-max_send_frag", "512"}}, Scenario{"padding", {"-record_padding", "512"}},
                      Scenario{"olderClient", {"-tls1_2"}, older}, Scenario{"olderClientShortRecords", {"-tls1_2", "-max_send_frag", "512"}, older}),
    nameOf);

TEST_P(CertificateKind, isAccepted) {
    // Here the tool is the server and shows the certificate, so the library has to verify a
    // signature of each kind. `isShown` swaps the roles, and the library has to sign.
    OpensslServer server(TLS13, {"-rev"}, Keys::get().file(GetParam()));
    const Environment environment(ZVT_CLIENT_SESSION, Authority::get().trust, alone);
    Connection connection(environment, connectTo(server.port()));
    ASSERT_OK(connection.handshake()) << server.output();
    talkBackwards(connection);
}
TEST_P(CertificateKind, isShown) {
    // All keys are in the same keyring, so the label decides which of them the server shows.
    const Environment environment(ZVT_SERVER_SESSION, Keys::get().keyring, alone + Settings{{ZVT_KEYRING_LABEL, std::string(GetParam())}});
    const Listener listener;
    OpensslClient client(TLS13, listener);
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    talk(connection, client);
}
// The strings must equal the labels in `Keys`. They also become the names of the tests, so they
// may hold only letters and digits.
INSTANTIATE_TEST_SUITE_P(Keys, CertificateKind, ::testing::Values("RSA", "RSAPSS", "RSAPSSWithSHA384", "P256", "P384", "P521"),
                         [](const auto& test) { return test.param; });

// A server that supports only TLS 1.3 tells an older client the reason.
TEST(OlderPeer, hearsWhy) {
    const Environment environment(ZVT_SERVER_SESSION, Authority::get().rsaServer, alone);
    const Listener listener;
    OpensslClient client(TLS12, listener, {"-msg"});
    Connection connection(environment, listener.accept());
    // The failure on this side is not enough: the client must also have received an alert. It
    // prints one because of `-msg`.
    EXPECT_EQ(connection.handshake(), ZVT_ERROR_NO_CIPHERS);
    EXPECT_TRUE(waitForAlert(client, 2, 70)) << client.output();
}

// With -stateless, the server keeps nothing between the two hellos. So the client must return the cookie.
TEST(StatelessServer, isAnswered) {
    OpensslServer server(TLS13, {"-stateless"});
    const Environment environment(ZVT_CLIENT_SESSION, Authority::get().trust, alone);
    Connection connection(environment, connectTo(server.port()));
    ASSERT_OK(connection.handshake()) << server.output();
    EXPECT_OK(connection.write("it is me\n"));
    EXPECT_TRUE(server.waitFor("it is me\n")) << server.output();
}

// ---- After the handshake ----

class Afterwards : public ::testing::Test {
protected:
    const Authority& authority = Authority::get();

    // s_server takes the first letter of a line as a command. The command has been carried out when the message appears.
    static void command(Process& server, const char* letter, const std::string& message, int number) {
        // `number` is the total count of the message in the output so far, not the count of new
        // ones. The server must run with `-msg`, or the message never appears. A failed assertion
        // leaves only this function, and the calling test goes on.
        server.send(std::string(letter) + "\n");
        ASSERT_TRUE(server.waitForCount(", " + message, number)) << server.output();
    }
};

TEST_F(Afterwards, clientAnswersKeyUpdates) {
    OpensslServer server(TLS13, {"-msg"});
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, alone);
    Connection connection(environment, connectTo(server.port()));
    ASSERT_OK(connection.handshake()) << server.output();
    int rounds = 0;
    // "K" also asks the client to renew its keys, while "k" renews only those of the server. The
    // mix checks that the library answers when asked and carries on when not.
    for (const char* letter : {"K", "k", "K"}) {
        // The number is counted anew each time, because the client's answer to "K" shows up in the
        // same output. After the first round there can be two messages, one sent and one received.
        command(server, letter, "KeyUpdate", server.countOf(", KeyUpdate") + 1);
        server.send("new keys\n");
        EXPECT_EQ(connection.read(9), "new keys\n");
        EXPECT_OK(connection.write("read with them\n"));
        EXPECT_TRUE(server.waitForCount("read with them\n", ++rounds));
    }
    EXPECT_OK(zvt_secure_soc_misc(connection.handle, ZVT_SOC_RENEGOTIATE));
    // The server can read this line only if both sides still agree on the keys after the call
    // above.
    EXPECT_OK(connection.write("with my own\n"));
    EXPECT_TRUE(server.waitFor("with my own\n")) << server.output();
    EXPECT_OK(connection.shutdown());
}

TEST_F(Afterwards, clientShowsCertificate) {
    // `-verify` asks for a certificate during the handshake already, which is why the count below
    // starts at 2.
    OpensslServer server(TLS13, {"-msg", "-CAfile", authority.rootFile, "-verify", "1"});
    const Environment environment(ZVT_CLIENT_SESSION, authority.clientKey, alone + Settings{{ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}});
    Connection connection(environment, connectTo(server.port()));
    ASSERT_OK(connection.handshake()) << server.output();
    for (int i = 0; i < 3; ++i) {
        command(server, "c", "CertificateRequest", i + 2);  // the first one was part of the handshake
        server.send("known\n");
        // The library handles the request while it reads, and the request lies ahead of this line
        // in the stream. So once the text is here, the request has been seen.
        EXPECT_EQ(connection.read(6), "known\n") << server.output();
        // The number makes each mark unique; otherwise, `waitFor` could be satisfied by the line
        // of an earlier round.
        const std::string mark = "certificate " + std::to_string(i) + " is out\n";  // s_server asks again only after the certificate has arrived
        EXPECT_OK(connection.write(mark));
        EXPECT_TRUE(server.waitFor(mark)) << server.output();
    }
    EXPECT_OK(connection.shutdown());
}

TEST_F(Afterwards, serverAsksForCertificate) {
    const Environment environment(ZVT_SERVER_SESSION, authority.p256Server, alone);
    const Listener listener;
    // Under TLS 1.3, a server may ask for a certificate later only if the client has offered this
    // in its hello, which `-enable_pha` does.
    OpensslClient client(TLS13, listener, {"-enable_pha", "-cert", authority.clientFile});
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    // Nothing was asked for during the handshake, so a chain found later can come only from the
    // requests below.
    EXPECT_TRUE(getText(connection.handle, ZVT_PEER_CERT_CHAIN).empty());
    for (int i = 0; i < 6; ++i) {  // more requests than may be unanswered at once
        ASSERT_OK(zvt_secure_soc_misc(connection.handle, ZVT_SOC_REQUEST_CERTIFICATE));
        EXPECT_OK(connection.write("who are you?\n"));
        ASSERT_TRUE(client.waitForCount("who are you?\n", i + 1));  // so the client has seen the request
        client.send("it is me\n");
        // The client's certificate precedes this line in the stream. Reading the line makes the
        // library process the certificate first, so the chain can be checked right after.
        ASSERT_EQ(connection.read(9), "it is me\n") << client.output();
        EXPECT_FALSE(getText(connection.handle, ZVT_PEER_CERT_CHAIN).empty());
    }
    EXPECT_OK(connection.shutdown());
    EXPECT_EQ(client.wait(), 0);
}

TEST_F(Afterwards, gnutlsRenewsKeysAndShowsCertificate) {
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer, alone);
    const Listener listener;
    GnutlsClient client(
        TLS13.gnutls, listener,
        {"--inline-commands", "--post-handshake-auth", "--x509certfile", authority.clientFile, "--x509keyfile", authority.clientFile});
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    talk(connection, client);
    // With `--inline-commands`, the client carries out these lines instead of sending them, so the
    // library never reads them as data. The talk after each one shows that both directions still
    // work.
    for (const char* line : {"^rekey^\n", "^rekey1^\n"}) {
        client.send(line);
        talk(connection, client);
    }
    // The new keys and the request go out one after the other without a read in between, so the
    // client has to cope with both before the next text.
    EXPECT_OK(zvt_secure_soc_misc(connection.handle, ZVT_SOC_RENEGOTIATE));
    ASSERT_OK(zvt_secure_soc_misc(connection.handle, ZVT_SOC_REQUEST_CERTIFICATE));
    talk(connection, client);
    talk(connection, client);  // the client's next line comes after its certificate
    EXPECT_FALSE(getText(connection.handle, ZVT_PEER_CERT_CHAIN).empty());
    EXPECT_OK(connection.shutdown());
}

TEST_F(Afterwards, gnutlsServerRenewsKeysAndAsks) {
    GnutlsServer server(TLS13.gnutls, {"--x509cafile", authority.rootFile});
    const Environment environment(ZVT_CLIENT_SESSION, authority.clientKey, alone + Settings{{ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}});
    Connection connection(environment, connectTo(server.port()));
    ASSERT_OK(connection.handshake()) << server.output();
    for (const std::string line : {"**REHANDSHAKE**\n", "with new keys\n", "**REAUTH**\n", "and known\n"}) {
        // A line that starts with a star is a command to the server, which confirms it with a
        // fixed text. Any other line comes back as it is: "and known\n" returns as "and known\n".
        const std::string answer = line[0] == '*' ? "Successfully executed command\n" : line;
        EXPECT_OK(connection.write(line));
        EXPECT_EQ(connection.read(answer.size()), answer) << server.output();
    }
    EXPECT_OK(connection.shutdown());
}

// When its input ends, gnutls-cli sends its closing alert, and still waits for the answer.
TEST_F(Afterwards, gnutlsGetsAWholeAnswerBehindItsGoodbye) {
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer, alone);
    const Listener listener;
    GnutlsClient client(TLS13.gnutls, listener);
    {
        Connection connection(environment, listener.accept());
        ASSERT_OK(connection.handshake()) << client.output();
        client.send("request\n");
        client.closeInput();
        EXPECT_EQ(connection.read(8), "request\n");
        // The client's goodbye ends only its own direction. TLS 1.3 lets the other side go on
        // sending, so the write below must still succeed.
        EXPECT_EQ(connection.readCode(), ZVT_ERROR_SOCKET_CLOSED);
        // 100,004 bytes do not fit into one record of at most 16,384 bytes; at least seven are
        // needed. The "end" shows that the last one has arrived too.
        EXPECT_OK(connection.write(std::string(100'000, 'a') + "end\n"));
    }
    // The connection must be gone by now, because the client waits for the end of the stream
    // before it exits. The block calls no `shutdown`, so this end has to come from the destruction
    // of `connection`.
    EXPECT_TRUE(client.waitFor("aaaend\n"));
    EXPECT_EQ(client.wait(), 0) << "a stream without an end counts as a failure";
}

}  // namespace
