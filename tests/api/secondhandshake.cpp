// What zvt_secure_soc_init does on a connection that has had a handshake, or half of one.

#include "api/wire.h"

namespace {

struct SecondHandshake : ::testing::Test {
    Wire wire{{false, Events::off}};

    void expectNone(const WireEnd& end) const {
        const std::size_t before = end.out.bytes.size();
        EXPECT_EQ(zvt_secure_soc_init(end.handle), ZVT_INVALID_STATE);
        EXPECT_EQ(end.out.bytes.size(), before);
    }
};

TEST_F(SecondHandshake, BeginsNeitherBehindACutNorBehindAFailure) {
    wire.up.bytes = "no record";
    EXPECT_NE(wire.server.read(), ZVT_WOULD_BLOCK);
    expectNone(wire.server);
    wire.down.cut();
    EXPECT_EQ(wire.client.read(), ZVT_ERROR_SOCKET_CLOSED);
    expectNone(wire.client);
}

TEST_F(SecondHandshake, BeginsBehindACleanEndIfBothWantIt) {
    EXPECT_OK(wire.client.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(wire.server.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_EQ(wire.client.read(), ZVT_ERROR_SOCKET_CLOSED);
    wire.up.readsWait = wire.down.readsWait = true;
    std::thread other([&] { EXPECT_OK(zvt_secure_soc_init(wire.server.handle)); });
    EXPECT_OK(zvt_secure_soc_init(wire.client.handle));
    other.join();
    EXPECT_OK(wire.client.write("again"));
    wire.up.readsWait = false;
    wire.server.read();
    EXPECT_EQ(wire.server.received, "again");
}

TEST_F(SecondHandshake, BeginsNotInTheMiddleOfTheFirst) {
    Pipe up, down;
    up.readsWait = down.readsWait = false;
    const WireEnd client(wire.clientSide, down, up), server(wire.serverSide, up, down);
    EXPECT_EQ(zvt_secure_soc_init(server.handle), ZVT_WOULD_BLOCK);  // nothing has come, and nothing is lost
    EXPECT_EQ(zvt_secure_soc_init(client.handle), ZVT_WOULD_BLOCK);
    expectNone(client);
    EXPECT_EQ(zvt_secure_soc_init(server.handle), ZVT_WOULD_BLOCK);
    EXPECT_FALSE(down.bytes.empty());
    expectNone(server);
}

TEST_F(SecondHandshake, ASignalEndsTheFirst) {
    Pipe up, down;
    down.readsWait = false;
    down.emptyErrno = EINTR;
    const WireEnd client(wire.clientSide, down, up);
    EXPECT_EQ(zvt_secure_soc_init(client.handle), ZVT_ERROR_IO);
    expectNone(client);
}

}  // namespace
