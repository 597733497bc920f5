// A failed connection stays failed, and a closed one is no longer used.

#include "engine/line.h"
#include "state/environment/chains.h"

namespace {

TEST(Endings, ARefusedServerIsNotHeardAgain) {
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, {{pki::makeLeaf("localhost", root()), "web"}});
    const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {}, pki::makeAuthority("Other Root"));
    Pair pair(server, client);
    EXPECT_EQ(pair.clientCode, ZVT_ERROR_BAD_CERT);
    // The rest of the server's flight is still in the socket. Further reads must not finish the handshake.
    EXPECT_EQ(pair.client.receive(), "(5)");
}

void* closing = nullptr;
bool isClosed = false;
int writesAfterClose = 0;
std::weak_ptr<SSLHandle> engineOfClosed;
int closeInCallback(void*) {
    engineOfClosed = HandleRegistry::instance().connection(closing)->sslHandle;
    EXPECT_EQ(zvt_secure_soc_close(&closing), 0);
    isClosed = true;
    return 0;
}
int countWrites(int fd, char* bytes, int length, void*) {
    writesAfterClose += isClosed;
    return static_cast<int>(write(fd, bytes, static_cast<std::size_t>(length)));
}

// The application closes the connection in its callback. The descriptor may belong to another connection when the callback returns.
TEST(Endings, NothingIsWrittenAfterACloseInACallback) {
    const Site server(ZVT_SERVER_SESSION_WITH_CL_AUTH, ProtocolMask::TLSV12, {{pki::makeLeaf("localhost", root()), "web"}});
    const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    client.get().chains->clientCertCallback = closeInCallback;
    const Sockets sockets;
    Line serverLine(server, sockets.ends[0]), clientLine(client, sockets.ends[1]);
    clientLine.connection().settings.ioCallbacks.ioWrite = countWrites;
    closing = clientLine.handle;
    std::thread other([&] { EXPECT_NE(serverLine.shakeHands(), 0); });
    EXPECT_NE(clientLine.shakeHands(), 0);
    other.join();
    EXPECT_TRUE(isClosed);
    EXPECT_EQ(writesAfterClose, 0);
    EXPECT_TRUE(engineOfClosed.expired()) << "the engine still exists, with its keys";
    clientLine.handle = nullptr;
}

}  // namespace
