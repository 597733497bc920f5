// What zvt_secure_soc_init does on a connection that has had a handshake, or half of one.

#include "api/wire.h"

namespace {

// The number of bytes sent must not change, so the refusal has to come before any part of a hello
// has gone out.
void expectNoHandshake(const WireEnd& end) {
    const std::size_t before = end.out.bytes.size();
    EXPECT_EQ(zvt_secure_soc_init(end.handle), ZVT_INVALID_STATE);
    EXPECT_EQ(end.out.bytes.size(), before);
}

struct SecondHandshake : ::testing::Test {
    Wire wire{{false, Events::off}};
};

TEST_F(SecondHandshake, BeginsNeitherBehindACutNorBehindAFailure) {
    wire.up.bytes = "no record";
    // Any failure will do, as long as the server does not wait for more of a record that can never
    // become valid.
    EXPECT_NE(wire.server.read(), ZVT_WOULD_BLOCK);
    expectNoHandshake(wire.server);
    // The transport ends without a closing alert. The read returns the same code as after a clean
    // end, but here no new handshake may follow.
    wire.down.cut();
    EXPECT_EQ(wire.client.read(), ZVT_ERROR_SOCKET_CLOSED);
    expectNoHandshake(wire.client);
}

TEST_F(SecondHandshake, BeginsBehindACleanEndIfBothWantIt) {
    EXPECT_OK(wire.client.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(wire.server.read(), ZVT_ERROR_SOCKET_CLOSED);
    // The client sees an end as well, so both directions are closed before the new handshake.
    EXPECT_EQ(wire.client.read(), ZVT_ERROR_SOCKET_CLOSED);
    // Each end now runs on its own thread and has to wait for the other's flights. If a read
    // returned at once, the handshake would end with ZVT_WOULD_BLOCK.
    wire.up.readsWait = wire.down.readsWait = true;
    std::thread other([&] { EXPECT_OK(zvt_secure_soc_init(wire.server.handle)); });
    EXPECT_OK(zvt_secure_soc_init(wire.client.handle));
    other.join();
    EXPECT_OK(wire.client.write("again"));
    // Otherwise the read would wait for more once it had delivered the data.
    wire.up.readsWait = false;
    wire.server.read();
    EXPECT_EQ(wire.server.received, "again");
}

// Only the events for handshakes allow a blocked handshake to continue. The events for transfers change nothing here, in any version.
TEST(FirstHandshake, EndsWhereNothingMovesUnlessItHasEvents) {
    for (const WireKind& kind : {olderKinds[0], olderKinds[1], tls13Kinds[0], tls13Kinds[1]}) {
        SCOPED_TRACE(kind);
        const Wire wire(kind);
        Pipe up, down, full;
        up.readsWait = down.readsWait = false;
        // Not even a client's hello fits, since its random value alone takes 32 bytes.
        full.room = 20;
        const WireEnd client(wire.clientSide, down, up), server(wire.serverSide, up, down), stuck(wire.clientSide, down, full);
        EXPECT_EQ(zvt_secure_soc_init(server.handle), ZVT_WOULD_BLOCK);  // nothing has arrived yet, so the handshake may begin again
        EXPECT_EQ(zvt_secure_soc_init(client.handle), ZVT_WOULD_BLOCK);
        // Now the hello has arrived, so the server answers and then waits in the middle of the
        // handshake. From here on, it can no longer start again.
        EXPECT_EQ(zvt_secure_soc_init(server.handle), ZVT_WOULD_BLOCK);
        EXPECT_FALSE(down.bytes.empty());
        EXPECT_EQ(zvt_secure_soc_init(stuck.handle), ZVT_WOULD_BLOCK);
        for (const WireEnd* const end : {&client, &server, &stuck})
            expectNoHandshake(*end);
    }
}

TEST_F(SecondHandshake, ASignalEndsTheFirst) {
    Pipe up, down;
    down.readsWait = false;
    // An interrupted read counts as a failure of the transport, not as one that would block, so
    // the handshake cannot be repeated.
    down.emptyErrno = EINTR;
    const WireEnd client(wire.clientSide, down, up);
    EXPECT_EQ(zvt_secure_soc_init(client.handle), ZVT_ERROR_IO);
    expectNoHandshake(client);
}

}  // namespace
