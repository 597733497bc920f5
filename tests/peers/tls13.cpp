// TLS 1.3 with the openssl tool, in both roles.

#include "peers/authority.h"

namespace {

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
        Arguments all = {"openssl",  "s_client",   "-connect", "127.0.0.1:" + std::to_string(listener.port()),
                         "-CAfile",  Authority::get().rootFile, "-verify_return_error"};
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
    Connection connection(environment, connectTo(server.port));
    ASSERT_OK(connection.handshake()) << server.process.output();
    echo(connection);
    EXPECT_OK(connection.shutdown());
    EXPECT_TRUE(server.process.waitFor("CONNECTION CLOSED")) << server.process.output();
}

TEST_F(TLS13, serverTalksAndCloses) {
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer, tls13Alone);
    const Listener listener;
    Client client(listener, {"-tls1_3"});
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.process.output();
    client.process.send("over here\n");
    EXPECT_EQ(connection.read(10), "over here\n");
    EXPECT_OK(connection.write("and back\n"));
    EXPECT_TRUE(client.process.waitFor("and back\n")) << client.process.output();
    EXPECT_OK(connection.shutdown());
    EXPECT_EQ(client.process.wait(), 0);
}

}  // namespace
