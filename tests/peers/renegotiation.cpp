// New handshakes on an established connection, started by either side, with data before and after.

#include <thread>

#include "peers/programs.h"

namespace {

// Finished messages that the tool has sent and received, as `-msg` shows them: two in each handshake.
const std::string finishedMessage = ", Finished";

// Reading runs the library's side of the handshake. The tool gets its line only after that, because it drops whatever it reads together with the
// command.
void expectLineAfterHandshake(Connection& connection, Process& peer, int finished) {
    std::thread sender([&] {
        EXPECT_TRUE(peer.waitForCount(finishedMessage, finished));
        peer.send("from here\n");
    });
    EXPECT_EQ(connection.read(10), "from here\n");
    sender.join();
    EXPECT_EQ(peer.countOf(finishedMessage), finished) << peer.output();
}

enum class Begun { byPeer, byUs, byUsAnew };

struct Case {
    const Version& version;
    Begun begun;
};
const Case cases[] = {
    {TLS10, Begun::byPeer}, {TLS10, Begun::byUs}, {TLS11, Begun::byUsAnew}, {TLS12, Begun::byPeer}, {TLS12, Begun::byUs}, {TLS12, Begun::byUsAnew},
};

class Renegotiation : public ::testing::TestWithParam<Case> {
protected:
    const Authority& authority = Authority::get();
    const Case& row = GetParam();

    void begin(Connection& connection, Process& peer, const char* command) const {
        if (row.begun == Begun::byPeer)
            peer.send(command);
        else
            EXPECT_OK(zvt_secure_soc_misc(connection.handle, row.begun == Begun::byUs ? ZVT_SOC_RENEGOTIATE : ZVT_SOC_RENEGOTIATE_NEW));
    }
};

TEST_P(Renegotiation, asClient) {
    OpensslServer server(row.version, {"-msg", "-client_renegotiation", "-CAfile", authority.rootFile});
    const Environment environment(ZVT_CLIENT_SESSION, authority.clientKey, speak(row.version));
    Connection connection(environment, connectTo(server.port()));
    ASSERT_OK(connection.handshake()) << server.output();
    for (int round = 1; round <= 3; ++round) {
        begin(connection, server, "r\n");
        expectLineAfterHandshake(connection, server, 2 + 2 * round);
        const std::string answer = "answer " + std::to_string(round);
        EXPECT_OK(connection.write(answer + "\n"));
        EXPECT_TRUE(server.waitFor(answer)) << server.output();
    }
    EXPECT_OK(connection.shutdown());
}

TEST_P(Renegotiation, asServer) {
    const Environment environment(ZVT_SERVER_SESSION_WITH_CL_AUTH, authority.rsaServer, speak(row.version));
    const Listener listener;
    OpensslClient client(row.version, listener, {"-msg", "-cert", authority.clientFile});
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    for (int round = 1; round <= 3; ++round) {
        begin(connection, client, "R\n");
        expectLineAfterHandshake(connection, client, 2 + 2 * round);
        const std::string answer = "answer " + std::to_string(round);
        EXPECT_OK(connection.write(answer + "\n"));
        EXPECT_TRUE(client.waitFor(answer)) << client.output();
    }
    EXPECT_OK(connection.shutdown());
}

INSTANTIATE_TEST_SUITE_P(Versions, Renegotiation, ::testing::ValuesIn(cases), [](const auto& test) {
    const Begun begun = test.param.begun;
    return std::string(test.param.version.name) + (begun == Begun::byPeer ? "_byPeer" : begun == Begun::byUs ? "_byUs" : "_byUsAnew");
});

// A server that allows no renegotiation sends a warning, and ends the connection.
TEST(RenegotiationRefused, byWarning) {
    const Authority& authority = Authority::get();
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer, speak(TLS12) + Settings{{ZVT_ALLOW_ONLY_EXTENDED_RENEGOTIATION, 0}});
    const Listener listener;
    OpensslClient client(TLS12, listener, {"-msg"});
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    client.send("R\n");
    EXPECT_NE(connection.readCode(), 0);
    EXPECT_TRUE(waitForAlert(client, 1, 100)) << client.output();
}

}  // namespace
