// A server that supports TLS 1.3 but agrees to an older version marks its random. An attacker who changes the hello cannot remove the mark, and a
// client that has offered TLS 1.3 gives up.

#include <thread>

#include "peers/hostile/rawpeer.h"

namespace {

using namespace raw;

constexpr int rsaSuite = 0x009C, oldSuite = 0x002F;
const std::string mark12("DOWNGRD\1", 8), mark11("DOWNGRD\0", 8);
const Settings older = {{ZVT_PROTOCOL_TLSV12, 1}, {ZVT_PROTOCOL_TLSV11, 1}};

// Returns the end of the random in the ServerHello that answers a hello of this version.
std::string markOf(const Settings& settings, int version) {
    const Environment environment(ZVT_SERVER_SESSION, Authority::get().rsaServer, settings);
    const auto [ours, theirs] = socketPair();
    Connection connection(environment, ours);
    std::thread server([&] { EXPECT_NE(connection.handshake(), 0); });
    Hello hello = clientHelloWith({rsaSuite, oldSuite});
    hello.version = number(static_cast<std::size_t>(version), 2);
    {
        const Peer peer(theirs);
        peer.send(messageRecord(clientHello, hello.body()));
        std::string answer(5 + 4 + 2 + 32, '\0');  // headers, version, random
        EXPECT_EQ(::recv(theirs, answer.data(), answer.size(), MSG_WAITALL), static_cast<ssize_t>(answer.size()));
        hello.random = answer.substr(answer.size() - 8);
    }
    server.join();
    return hello.random;
}

TEST(Downgrade, isMarkedByTheServer) {
    const Settings both = speak(TLS13) + older;
    EXPECT_EQ(markOf(both, 0x0303), mark12);
    EXPECT_EQ(markOf(both, 0x0302), mark11);
    EXPECT_NE(markOf(speak(TLS12), 0x0303), mark12);
}

TEST(Downgrade, isSeenByTheClient) {
    const struct {
        const char* name;
        std::string random;
        int alert, code;
    } cases[] = {
        {"honest", std::string(32, 'r'), 0, ZVT_ERROR_SOCKET_CLOSED},
        {"from 1.3 to 1.2", std::string(24, 'r') + mark12, 47, ZVT_ERROR_BAD_MESSAGE},
        {"from 1.3 to 1.1", std::string(24, 'r') + mark11, 47, ZVT_ERROR_BAD_MESSAGE},
    };
    const Environment environment(ZVT_CLIENT_SESSION, Authority::get().trust, speak(TLS13) + older);
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const auto [ours, theirs] = socketPair();
        Connection connection(environment, ours);
        int code = 0;
        std::thread client([&] {
            code = connection.handshake();
            ::shutdown(connection.fd, SHUT_WR);
        });
        Peer peer(theirs);
        EXPECT_TRUE(peer.awaitMessage(clientHello));
        Hello hello = serverHelloWith(rsaSuite);
        hello.random = row.random;
        peer.send(messageRecord(serverHello, hello.body()));
        peer.hangUp();
        const int end = peer.awaitEnd();
        client.join();
        expectAlert(connection, end, row.alert);
        EXPECT_EQ(code, row.code) << zvt_strerror(code);
    }
}

}  // namespace
