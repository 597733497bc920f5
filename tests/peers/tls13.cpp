// TLS 1.3 with the openssl tool, in both roles.

#include <chrono>

#include "peers/authority.h"

namespace {

// A peer that says nothing fails the test in place of holding it up.
int impatient(int descriptor) {
    const timeval limit{20, 0};
    EXPECT_EQ(setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit), 0);
    return descriptor;
}

const Settings tls13Alone = {{ZVT_PROTOCOL_TLSV13, 1}, {ZVT_PROTOCOL_TLSV12, 0}, {ZVT_PROTOCOL_TLSV11, 0}, {ZVT_PROTOCOL_TLSV10, 0}};

Settings operator+(Settings first, const Settings& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

using Arguments = std::vector<std::string>;

// `openssl s_server`, with whatever a test adds.
class Server {
public:
    const int port = freePort();
    Process process;

    explicit Server(const std::string& key, const Arguments& more = {}) : process(arguments(port, key, more)) {
        EXPECT_TRUE(process.waitFor("ACCEPT")) << process.output();
    }

private:
    static Arguments arguments(int port, const std::string& key, const Arguments& more) {
        Arguments all = {"openssl", "s_server", "-accept", std::to_string(port), "-cert", key};
        all.insert(all.end(), more.begin(), more.end());
        return all;
    }
};

// `openssl s_client`, which trusts our authority alone.
class Client {
public:
    Process process;

    explicit Client(const Listener& listener, const Arguments& more = {}) : process(arguments(listener, more)) {}

private:
    static Arguments arguments(const Listener& listener, const Arguments& more) {
        Arguments all = {"openssl",
                         "s_client",
                         "-connect",
                         "127.0.0.1:" + std::to_string(listener.port()),
                         "-CAfile",
                         Authority::get().rootFile,
                         "-verify_return_error"};
        all.insert(all.end(), more.begin(), more.end());
        return all;
    }
};

class TLS13 : public ::testing::Test {
protected:
    const Authority& authority = Authority::get();
};

// Text both ways; what a server has in `-rev` mode.
void echo(Connection& connection) {
    EXPECT_OK(connection.write("olleh\n"));
    EXPECT_EQ(connection.read(6), "hello\n");
}

TEST_F(TLS13, clientTalksAndCloses) {
    Server server(authority.p256File, {"-tls1_3", "-rev"});
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, tls13Alone);
    Connection connection(environment, impatient(connectTo(server.port)));
    ASSERT_OK(connection.handshake()) << server.process.output();
    echo(connection);
    EXPECT_OK(connection.shutdown());
    EXPECT_TRUE(server.process.waitFor("CONNECTION CLOSED")) << server.process.output();
}

TEST_F(TLS13, serverTalksAndCloses) {
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer, tls13Alone);
    const Listener listener;
    Client client(listener, {"-tls1_3"});
    Connection connection(environment, impatient(listener.accept()));
    ASSERT_OK(connection.handshake()) << client.process.output();
    client.process.send("over here\n");
    EXPECT_EQ(connection.read(10), "over here\n");
    EXPECT_OK(connection.write("and back\n"));
    EXPECT_TRUE(client.process.waitFor("and back\n")) << client.process.output();
    EXPECT_OK(connection.shutdown());
    EXPECT_EQ(client.process.wait(), 0);
}

// ---- What the openssl tool can be told to do, on either side ----

struct Scenario {
    const char* name;
    Arguments arguments;
    Settings settings;
};
std::ostream& operator<<(std::ostream& out, const Scenario& scenario) {
    return out << scenario.name;
}
std::string nameOf(const ::testing::TestParamInfo<Scenario>& info) {
    return info.param.name;
}

const Settings older = {{ZVT_PROTOCOL_TLSV13, 1}, {ZVT_PROTOCOL_TLSV12, 1}};

class ClientScenario : public ::testing::TestWithParam<Scenario> {};
class ServerScenario : public ::testing::TestWithParam<Scenario> {};

TEST_P(ClientScenario, exchangesData) {
    const Authority& authority = Authority::get();
    Arguments arguments = GetParam().arguments;
    arguments.push_back("-rev");
    Server server(authority.rsaFile, arguments);
    const Environment environment(ZVT_CLIENT_SESSION, authority.clientKey, GetParam().settings);
    Connection connection(environment, impatient(connectTo(server.port)));
    ASSERT_OK(connection.handshake()) << server.process.output();
    echo(connection);
    const std::string line = std::string(9000, 'a') + "b";
    EXPECT_OK(connection.write(line + "\n"));
    EXPECT_EQ(connection.read(line.size() + 1), std::string(line.rbegin(), line.rend()) + "\n");
    EXPECT_OK(connection.shutdown());
    EXPECT_TRUE(server.process.waitFor("CONNECTION CLOSED")) << server.process.output();
}

INSTANTIATE_TEST_SUITE_P(
    OpenSSL, ClientScenario,
    ::testing::Values(Scenario{"AES256", {"-ciphersuites", "TLS_AES_256_GCM_SHA384"}, tls13Alone},
                      Scenario{"ChaCha20", {"-ciphersuites", "TLS_CHACHA20_POLY1305_SHA256"}, tls13Alone},
                      Scenario{"HelloRetryRequest", {"-groups", "P-384"}, tls13Alone},
                      Scenario{"HelloRetryRequestAES256", {"-groups", "P-521", "-ciphersuites", "TLS_AES_256_GCM_SHA384"}, tls13Alone},
                      Scenario{"asksForCertificate", {"-verify", "1", "-CAfile", Authority::get().rootFile}, tls13Alone},
                      Scenario{"requiresCertificate", {"-Verify", "1", "-verify_return_error", "-CAfile", Authority::get().rootFile}, tls13Alone},
                      Scenario{"padding", {"-record_padding", "512"}, tls13Alone}, Scenario{"shortRecords", {"-max_send_frag", "512"}, tls13Alone},
                      Scenario{"olderServer", {"-tls1_2"}, older}, Scenario{"olderServerShortRecords", {"-tls1_2", "-max_send_frag", "512"}, older}),
    nameOf);

TEST_P(ServerScenario, exchangesData) {
    const Authority& authority = Authority::get();
    const Environment environment(ZVT_SERVER_SESSION, authority.bothServers,
                                  GetParam().settings + Settings{{ZVT_KEYRING_LABEL, std::string("p256")}});
    const Listener listener;
    Client client(listener, GetParam().arguments);
    Connection connection(environment, impatient(listener.accept()));
    ASSERT_OK(connection.handshake()) << client.process.output();
    const std::string line = std::string(9000, 'a') + "\n";
    for (int i = 0; i < 3; ++i) {
        client.process.send(line);
        EXPECT_EQ(connection.read(line.size()), line);
        EXPECT_OK(connection.write(line));
    }
    EXPECT_OK(connection.write("the end\n"));
    EXPECT_TRUE(client.process.waitFor("the end\n")) << client.process.output();
    EXPECT_OK(connection.shutdown());
    EXPECT_EQ(client.process.wait(), 0);
}

INSTANTIATE_TEST_SUITE_P(
    OpenSSL, ServerScenario,
    ::testing::Values(Scenario{"ChaCha20", {"-ciphersuites", "TLS_CHACHA20_POLY1305_SHA256"}, tls13Alone},
                      Scenario{"HelloRetryRequest",
                               {"-groups", "P-256:X25519"},
                               tls13Alone + Settings{{ZVT_TLS_EXTN_SUPPORTED_GROUPS_ALLOWED, std::string("ZVT_TLS_SUPPORTED_GROUP_ECDHE_X25519")}}},
                      Scenario{"shortRecords", {"-max_send_frag", "512"}, tls13Alone}, Scenario{"padding", {"-record_padding", "512"}, tls13Alone},
                      Scenario{"olderClient", {"-tls1_2"}, older}, Scenario{"olderClientShortRecords", {"-tls1_2", "-max_send_frag", "512"}, older}),
    nameOf);

// ---- After the handshake ----

// A command of the openssl tool is the first letter of what it reads at once, and it says when it is done.
void command(Process& process, const char* letter, int number) {
    process.send(std::string(letter) + "\n");
    const auto count = [&] {
        const std::string output = process.output();
        int found = 0;
        for (std::size_t at = 0; (at = output.find("SSL_do_handshake -> 1", at)) != std::string::npos; ++at)
            ++found;
        return found;
    };
    for (int tries = 0; count() < number && tries < 1000; ++tries)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    ASSERT_EQ(count(), number) << process.output();
}

TEST_F(TLS13, clientAnswersKeyUpdates) {
    Server server(authority.p256File, {"-tls1_3"});
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, tls13Alone);
    Connection connection(environment, impatient(connectTo(server.port)));
    ASSERT_OK(connection.handshake()) << server.process.output();
    int number = 0;
    for (const char* letter : {"K", "k", "K"}) {
        command(server.process, letter, ++number);
        server.process.send("new keys\n");
        EXPECT_EQ(connection.read(9), "new keys\n");
        EXPECT_OK(connection.write("read with them\n"));
    }
    EXPECT_OK(zvt_secure_soc_misc(connection.handle, ZVT_SOC_RENEGOTIATE));
    EXPECT_OK(connection.write("with my own\n"));
    EXPECT_TRUE(server.process.waitFor("with my own\n")) << server.process.output();
    EXPECT_OK(connection.shutdown());
}

TEST_F(TLS13, clientShowsCertificateLater) {
    Server server(authority.p256File, {"-tls1_3", "-CAfile", authority.rootFile, "-verify", "1"});
    const Environment environment(ZVT_CLIENT_SESSION, authority.clientKey, tls13Alone + Settings{{ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}});
    Connection connection(environment, impatient(connectTo(server.port)));
    ASSERT_OK(connection.handshake()) << server.process.output();
    for (int i = 0; i < 3; ++i) {
        command(server.process, "c", i + 1);
        server.process.send("known\n");
        EXPECT_EQ(connection.read(6), "known\n") << server.process.output();
        EXPECT_OK(connection.write("still here\n"));
        EXPECT_TRUE(server.process.waitFor("still here\n")) << server.process.output();
    }
    EXPECT_OK(connection.shutdown());
}

TEST_F(TLS13, serverAsksForCertificateLater) {
    const Environment environment(ZVT_SERVER_SESSION, authority.p256Server, tls13Alone);
    const Listener listener;
    Client client(listener, {"-tls1_3", "-enable_pha", "-cert", authority.clientFile});
    Connection connection(environment, impatient(listener.accept()));
    ASSERT_OK(connection.handshake()) << client.process.output();
    for (int i = 0; i < 6; ++i) {  // answered requests make room for others
        ASSERT_OK(zvt_secure_soc_misc(connection.handle, ZVT_SOC_REQUEST_CERTIFICATE));
        EXPECT_OK(connection.write("who are you?\n"));
        client.process.send("it is me\n");
        ASSERT_EQ(connection.read(9), "it is me\n") << client.process.output();
    }
    EXPECT_OK(connection.shutdown());
    EXPECT_EQ(client.process.wait(), 0);
}

// ---- Resumption ----

TEST_F(TLS13, clientResumes) {
    Server server(authority.p256File, {"-tls1_3", "-rev"});
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, tls13Alone + Settings{{ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE, 1}});
    for (int i = 0; i < 3; ++i) {
        Connection connection(environment, impatient(connectTo(server.port)), {{ZVT_PEER_ID, std::string("the peer")}});
        ASSERT_OK(connection.handshake()) << server.process.output();
        echo(connection);
        EXPECT_EQ(getEnum(connection.handle, ZVT_SID_FIRST), i == 0 ? ZVT_SID_IS_FIRST : ZVT_SID_NOT_FIRST) << "connection " << i;
        EXPECT_OK(connection.shutdown());
    }
}

}  // namespace
