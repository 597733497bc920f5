// What happens to TLS 1.3 tickets after a change of suite, version, key or server.

#include <memory>

#include "peers/programs.h"

namespace {

const Setting peerId = {ZVT_PEER_ID, std::string("the peer")};
const Settings tickets = {{ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, 1}};
const Settings tls13 = speak(TLS13) + tickets;

class TicketsTLS13 : public ::testing::Test {
protected:
    const Authority& authority = Authority::get();
    const std::string file = authority.folder.path("tickets.pem");

    static bool isResumed(const Connection& connection) { return getEnum(connection.handle, ZVT_SID_FIRST) == ZVT_SID_NOT_FIRST; }

    // Runs one connection of our client. Returns whether it was resumed.
    static bool visit(const Environment& environment, int port, const Settings& settings = {}) {
        Connection connection(environment, connectTo(port), settings + Settings{peerId});
        EXPECT_OK(connection.handshake());
        talkBackwards(connection);
        EXPECT_OK(connection.shutdown());
        return isResumed(connection);
    }
    // Runs one connection of the openssl tool to our server.
    bool receive(const Environment& environment, const Arguments& arguments, const Version& version = TLS13) const {
        const Listener listener;
        OpensslClient client(version, listener, arguments);
        Connection connection(environment, listener.accept());
        EXPECT_OK(connection.handshake()) << client.output();
        talk(connection, client);
        const bool resumed = isResumed(connection);
        EXPECT_OK(connection.shutdown());
        EXPECT_EQ(client.wait(), 0);
        return resumed;
    }
};

// A ticket can be used with every suite that has the same hash as the suite of its first connection.
TEST_F(TicketsTLS13, clientChangesItsSuites) {
    const OpensslServer server(TLS13, {"-rev"});
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, tls13);
    const auto prefer = [](const char* suites) { return Settings{{ZVT_TLSV13_CIPHER_SPECS_EX, std::string(suites)}}; };
    EXPECT_FALSE(visit(environment, server.port(), prefer("TLS_AES_128_GCM_SHA256")));
    EXPECT_TRUE(visit(environment, server.port(), prefer("TLS_CHACHA20_POLY1305_SHA256,TLS_AES_128_GCM_SHA256")));
    EXPECT_FALSE(visit(environment, server.port(), prefer("TLS_AES_256_GCM_SHA384,TLS_AES_128_GCM_SHA256")));
    // After a server has declined a ticket, it may issue the next one only some connections later.
    int fullHandshakes = 0;
    while (fullHandshakes < 5 && !visit(environment, server.port(), prefer("TLS_AES_256_GCM_SHA384,TLS_AES_128_GCM_SHA256")))
        ++fullHandshakes;
    EXPECT_LT(fullHandshakes, 5);
}

TEST_F(TicketsTLS13, clientMeetsARetry) {
    const OpensslServer server(TLS13, {"-rev", "-groups", "P-384"});
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, tls13);
    EXPECT_FALSE(visit(environment, server.port()));
    EXPECT_TRUE(visit(environment, server.port()));
}

// To the client, all three servers are the same peer. But each has its own ticket key, and one of them speaks only TLS 1.2.
TEST_F(TicketsTLS13, clientMeetsOtherServers) {
    const OpensslServer newer(TLS13, {"-rev"}), other(TLS13, {"-rev"}), older(TLS12, {"-rev"});
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, tls13 + Settings{{ZVT_PROTOCOL_TLSV12, 1}});
    EXPECT_FALSE(visit(environment, newer.port()));
    EXPECT_FALSE(visit(environment, older.port()));
    EXPECT_TRUE(visit(environment, older.port()));
    EXPECT_FALSE(visit(environment, newer.port()));
    EXPECT_TRUE(visit(environment, newer.port()));
    int declined = 0;  // tickets that one server knows and the other one does not
    while (declined < 5 && !visit(environment, other.port()))
        ++declined;
    EXPECT_GE(declined, 1);
    EXPECT_LE(declined, 3);
}

// The hosts at one address may share their ticket key, but each host has its own certificate. So the client must not use a ticket of one host to
// reach another.
TEST_F(TicketsTLS13, clientChangesTheHost) {
    const OpensslServer server(TLS13, {"-rev"});
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, tls13);
    const auto host = [](const char* name) { return Settings{{ZVT_SSL_EXTN_SERVERNAME_REQUEST, std::string(name) + '\0'}}; };
    EXPECT_FALSE(visit(environment, server.port(), host("one")));
    EXPECT_TRUE(visit(environment, server.port(), host("one")));
    EXPECT_FALSE(visit(environment, server.port(), host("other")));
    EXPECT_TRUE(visit(environment, server.port(), host("other")));
}

TEST_F(TicketsTLS13, serverMeetsOtherSuites) {
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer, tls13);
    EXPECT_FALSE(receive(environment, {"-sess_out", file}));
    EXPECT_FALSE(receive(environment, {"-sess_in", file, "-ciphersuites", "TLS_CHACHA20_POLY1305_SHA256"}));
    EXPECT_TRUE(receive(environment, {"-sess_in", file}));
}

// The request for another key share already names the suite. If its hash is not that of the ticket, the client drops the ticket.
TEST_F(TicketsTLS13, serverAsksForARetry) {
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer,
                                  tls13 + Settings{{ZVT_TLS_EXTN_SUPPORTED_GROUPS_ALLOWED, std::string("ZVT_TLS_SUPPORTED_GROUP_ECDHE_X25519")}});
    EXPECT_FALSE(receive(environment, {"-sess_out", file, "-groups", "X25519"}));
    EXPECT_TRUE(receive(environment, {"-sess_in", file, "-groups", "P-256:X25519"}));
    EXPECT_FALSE(receive(environment, {"-sess_in", file, "-groups", "P-256:X25519", "-ciphersuites", "TLS_AES_256_GCM_SHA384"}));
}

// The client has its ticket from other server software, which allows early data. The library must skip the early data, and continue with a full
// handshake.
TEST_F(TicketsTLS13, serverPassesOverEarlyData) {
    OpensslServer other(TLS13, {"-early_data"});
    ASSERT_TRUE(other.waitFor("ACCEPT"));
    const Listener nobody;
    OpensslClient client(TLS13, nobody, {"-connect", "127.0.0.1:" + std::to_string(other.port()), "-sess_out", file});
    client.send("hello\n");
    ASSERT_TRUE(other.waitFor("hello\n"));
    other.send("behind the tickets\n");
    ASSERT_TRUE(client.waitFor("behind the tickets\n"));
    client.send("Q\n");
    ASSERT_EQ(client.wait(), 0);
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer,
                                  tls13 + Settings{{ZVT_TLS_EXTN_SUPPORTED_GROUPS_ALLOWED, std::string("ZVT_TLS_SUPPORTED_GROUP_ECDHE_X25519")}});
    const std::string earlyData = authority.folder.write("early.txt", std::string(16000, 'x'));
    for (const char* groups : {"X25519", "P-256:X25519"})  // the second one needs a retry
        EXPECT_FALSE(receive(environment, {"-sess_in", file, "-early_data", earlyData, "-groups", groups}));
}

TEST_F(TicketsTLS13, serverLosesItsKey) {
    auto environment = std::make_unique<Environment>(ZVT_SERVER_SESSION, authority.rsaServer, tls13);
    EXPECT_FALSE(receive(*environment, {"-sess_out", file}));
    environment.reset();
    environment = std::make_unique<Environment>(ZVT_SERVER_SESSION, authority.rsaServer, tls13);
    EXPECT_FALSE(receive(*environment, {"-sess_in", file, "-sess_out", file}));
    EXPECT_TRUE(receive(*environment, {"-sess_in", file}));
}

// A key that the application has set expires in the end, and the server continues with its own keys.
TEST_F(TicketsTLS13, serverOutlivesItsKey) {
    const Environment environment(
        ZVT_SERVER_SESSION, authority.rsaServer,
        tls13 + Settings{{ZVT_SSL_EXTN_SESSIONTICKET_KEY_LIFETIME, 1}, {ZVT_SSL_EXTN_SESSIONTICKET_KEY, std::string(64, 'k')}});
    std::this_thread::sleep_for(std::chrono::milliseconds(2100));
    EXPECT_FALSE(receive(environment, {"-sess_out", file}));
    EXPECT_TRUE(receive(environment, {"-sess_in", file}));
}

// Tickets under the previous key are still valid, older ones are not.
TEST_F(TicketsTLS13, serverRotatesItsKey) {
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer, tls13 + Settings{{ZVT_SSL_EXTN_SESSIONTICKET_KEY_LIFETIME, 1}});
    const std::string later = authority.folder.path("later.pem");
    EXPECT_FALSE(receive(environment, {"-sess_out", file}));
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    EXPECT_FALSE(receive(environment, {"-sess_out", later}));
    EXPECT_TRUE(receive(environment, {"-sess_in", later}));
    std::this_thread::sleep_for(std::chrono::milliseconds(3100));
    EXPECT_FALSE(receive(environment, {"-sess_in", file}));
}

}  // namespace
