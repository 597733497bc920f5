// If a peer sends requests and reads none of the answers, the library must stop reading the requests. Otherwise the answers would fill its memory.

#include "api/wire.h"
#include "state/connection.h"
#include "state/handle.h"
#include "state/registry.h"
#include "support/bytes.h"

namespace {

SecureSocHandle& connectionOf(const WireEnd& end) {
    return *HandleRegistry::instance().connection(end.handle);
}

// Clears the list of open requests, so that the server may send any number of them.
int requestCertificate(WireEnd& server) {
    connectionOf(server).pendingCertRequestContexts.clear();
    return server.run(ZVT_SOC_REQUEST_CERTIFICATE);
}

TEST(Unread, CertificatesStopTheClientsReading) {
    for (const WireKind kind : {WireKind{true, Events::off}, WireKind{true, Events::transfers}}) {
        Wire wire(kind);
        wire.up.room = 0;
        for (int requests = 0; wire.down.bytes.empty(); ++requests) {
            ASSERT_LT(requests, 1000);
            ASSERT_OK(requestCertificate(wire.server));
            ASSERT_EQ(wire.client.read(), kind.blockedWrite());
        }
        ASSERT_OK(wire.server.write("data"));
        wire.up.room = Pipe::unlimited;
        EXPECT_EQ(wire.client.read(), kind.blockedRead());
        EXPECT_EQ(wire.client.received, "data");
    }
}

TEST(Unread, CertificatesThatHaveLeftAreNotKept) {
    Wire wire({true, Events::off});
    ASSERT_OK(requestCertificate(wire.server));
    wire.settle();
    EXPECT_EQ(connectionOf(wire.client).sslHandle->handshakeBuffer.getLength(), 0U);
}

TEST(Unread, FlightsEndAClientThatStartsOver) {
    const Settings settings{{ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_SSLV3_ON},
                            {ZVT_PROTOCOL_TLSV10, 0},
                            {ZVT_PROTOCOL_TLSV11, 0},
                            {ZVT_PROTOCOL_TLSV12, 0},
                            {ZVT_USE_IO_EVENTS_HANDSHAKE, 1},
                            {ZVT_V3_CIPHER_SPECS, "2F"}};
    const pki::Identity root = pki::makeAuthority("Root");
    const std::string keyring = pki::keyring({{pki::makeLeaf("localhost", root, {.key = pki::KeyKind::RSA}), "web"}}, {root});
    const Environment serverSide(ZVT_SERVER_SESSION, keyring, settings);
    Pipe up, down;
    up.readsWait = false;
    WireEnd server(serverSide, up, down);
    const ZVTBuffer record = hex("160300002D010000290300" + std::string(64, '7') + "000002002F0100");
    const std::string hello(reinterpret_cast<const char*>(record.getValue()), record.getLength());
    up.bytes = hello;
    ASSERT_EQ(zvt_secure_soc_init(server.handle), ZVT_EVENT_IO_WANT_READ);

    down.room = 0;
    up.bytes = hello;
    EXPECT_EQ(server.read(), ZVT_EVENT_IO_WANT_WRITE);
    up.bytes = hello;
    EXPECT_EQ(server.read(), ZVT_ERROR_BAD_MESSAGE);
}

}  // namespace
