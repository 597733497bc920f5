// Which side has to prove itself again when a ticket is used.

#include <thread>

#include "support/memoryend.h"
#include "support/process.h"
#include "tls13/messages/ends.h"

namespace {

class Resumption : public ::testing::Test {
protected:
    const TestKeys& keys = TestKeys::get();
    const Settings tickets = onlyTLS13({{ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE, 1}});

    // The tests compare all four members at once. The output operator lets a failed comparison
    // show both outcomes in words.
    struct Outcome {
        int client, server;
        bool isResumed, hasClientCertificate;
        bool operator==(const Outcome&) const = default;
        friend std::ostream& operator<<(std::ostream& out, const Outcome& outcome) {
            return out << "client " << outcome.client << ", server " << outcome.server << (outcome.isResumed ? ", resumed" : ", in full")
                       << (outcome.hasClientCertificate ? ", with certificate" : "");
        }
    };

    // Runs one connection, with data in both directions, so that the client gets its tickets.
    static Outcome connect(const Environment& clientSide, const Environment& serverSide, int serverType) {
        // Each end has its own thread, because the handshakes wait for each other on blocking
        // sockets.
        const auto [first, second] = socketPair();
        Connection client(clientSide, first, {{ZVT_PEER_ID, std::string("server")}});
        Connection server(serverSide, second, {{ZVT_SESSION_TYPE, serverType}});
        // Starts with zeros, so both flags stay false if the server fails. The threads write
        // different members, client and server, and therefore need no lock.
        Outcome outcome{};
        std::thread other([&] {
            outcome.server = server.handshake();
            if (outcome.server == 0) {
                EXPECT_OK(server.write("welcome"));
                EXPECT_EQ(server.read(6), "thanks");
            }
        });
        outcome.client = client.handshake();
        if (outcome.client == 0) {
            char text[7];
            int count = 0;
            // In TLS 1.3 a client completes its handshake before the server has checked the
            // client's certificate. A refusal can therefore arrive as late as this first read.
            outcome.client = zvt_secure_soc_read(client.handle, text, sizeof text, &count);  // reports a refused certificate
            if (outcome.client == 0) {
                EXPECT_OK(client.write("thanks"));
            }
        }
        // The server's code may be read only after the join, and its connection is then idle for
        // the queries below.
        other.join();
        if (outcome.server == 0) {
            outcome.isResumed = getEnum(server.handle, ZVT_SID_FIRST) == ZVT_SID_NOT_FIRST;
            outcome.hasClientCertificate = !getText(server.handle, ZVT_PEER_CERT_CHAIN).empty();
        }
        return outcome;
    }
};

// A server sends its tickets as soon as the client's Finished arrives. If the client has gone by then, that fails, but the server must still deliver
// the data that the client has sent.
TEST_F(Resumption, aClientThatIsGoneNeedsNoTickets) {
    const Settings settings = tickets + Settings{{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}};
    const Environment clientSide(ZVT_CLIENT_SESSION, keys.trust, settings), serverSide(ZVT_SERVER_SESSION, keys.serverKeys, settings);
    MemoryEnd client, server;
    ASSERT_OK(client.open(clientSide.handle));
    ASSERT_OK(server.open(serverSide.handle));
    EXPECT_EQ(client.handshake(), ZVT_EVENT_IO_WANT_READ);
    client.deliverTo(server);
    EXPECT_EQ(server.handshake(), ZVT_EVENT_IO_WANT_READ);
    server.deliverTo(client);
    EXPECT_OK(client.handshake());
    // The client may write at once after its own Finished. So the Finished, the word and the
    // closing message reach the server together.
    EXPECT_OK(client.write("word"));
    EXPECT_OK(client.operate(ZVT_SOC_SHUTDOWN));
    client.deliverTo(server);

    // This comes after the last delivery: the client's bytes are already here, and only what the
    // server sends from now on finds no peer.
    server.hasPeerGone = true;
    EXPECT_OK(server.handshake());
    std::string received;
    EXPECT_OK(server.read(received));
    EXPECT_EQ(received, "word");
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
}

// An application's cache does not keep TLS 1.3 tickets. A server may send many of them, so the library must not call the cache for each one.
TEST_F(Resumption, asksTheApplicationsCacheOnce) {
    // The callbacks are plain function pointers, so their lambdas cannot capture a local counter.
    // A static one keeps its value when the test is repeated, hence the reset.
    static int calls;
    calls = 0;
    const auto useOwnCache = [](void* environment) {
        SidCacheCallbackRecord cache{};
        // Counts the call and then returns null, so the cache never offers a session.
        cache.getSession = [](const unsigned char*, int, int) -> sessionRecordBuffer* { return ++calls, nullptr; };
        cache.putSession = [](sessionRecordBuffer*, const unsigned char*, int, int) { ++calls; };
        cache.deleteSession = [](const unsigned char*, int, int) {};
        cache.freeSession = [](sessionRecordBuffer*) {};
        EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_SID_CACHE_CALLBACK, &cache));
    };
    const Settings settings = tickets + Settings{{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}};
    const Environment clientSide(ZVT_CLIENT_SESSION, keys.trust, settings, useOwnCache), serverSide(ZVT_SERVER_SESSION, keys.serverKeys, settings);
    MemoryEnd client, server;
    ASSERT_OK(client.open(clientSide.handle));
    ASSERT_OK(server.open(serverSide.handle));
    ASSERT_OK(zvt_attribute_set_buffer(client.handle, ZVT_PEER_ID, "server", 6));
    ASSERT_OK(shakeHandsInMemory(client, server));
    // Sends five tickets and returns the calls counted so far, not just the new ones. Tickets
    // carry no data for the application, so the client's read ends by waiting for more.
    const auto takeTickets = [&] {
        for (int i = 0; i < 5; ++i)
            EXPECT_OK(server.operate(ZVT_SOC_SEND_TICKET));
        server.deliverTo(client);
        EXPECT_EQ(client.read(), ZVT_EVENT_IO_WANT_READ);
        return calls;
    };
    const int first = takeTickets();
    // Shows that the callbacks are in use at all. Otherwise the next comparison could pass with 0
    // on both sides.
    EXPECT_GT(first, 0);
    // One call for each ticket would raise the total by at least 5 here.
    EXPECT_EQ(takeTickets(), first);
}

// The environments outlive the connections, so a later connection can use a ticket of an earlier
// one. The third server asks for a certificate without insisting on it, and that does not prevent
// the resumption.
TEST_F(Resumption, needsNoCertificateTwice) {
    const Environment clientSide(ZVT_CLIENT_SESSION, keys.trust, tickets), serverSide(ZVT_SERVER_SESSION, keys.serverKeys, tickets);
    EXPECT_EQ(connect(clientSide, serverSide, ZVT_SERVER_SESSION), (Outcome{0, 0, false, false}));
    EXPECT_EQ(connect(clientSide, serverSide, ZVT_SERVER_SESSION), (Outcome{0, 0, true, false}));
    EXPECT_EQ(connect(clientSide, serverSide, ZVT_SERVER_SESSION_WITH_CL_AUTH), (Outcome{0, 0, true, false}));
}

// The first server does not ask for the client's certificate, so its ticket stands for a client
// that has not proved itself. The second server insists on a certificate, and so the handshake
// must run in full, although a ticket is there.
TEST_F(Resumption, doesNotReplaceARequiredCertificate) {
    const Environment clientSide(ZVT_CLIENT_SESSION, keys.clientKeys, tickets), serverSide(ZVT_SERVER_SESSION, keys.serverKeys, tickets);
    EXPECT_EQ(connect(clientSide, serverSide, ZVT_SERVER_SESSION), (Outcome{0, 0, false, false}));
    EXPECT_EQ(connect(clientSide, serverSide, ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL), (Outcome{0, 0, false, true}));
}

// Only the server's code is fixed. The client may fail in its handshake or in the read after it,
// so any code except 0 will do.
TEST_F(Resumption, clientWithoutCertificateIsRefused) {
    const Environment clientSide(ZVT_CLIENT_SESSION, keys.trust, tickets), serverSide(ZVT_SERVER_SESSION, keys.serverKeys, tickets);
    const Outcome outcome = connect(clientSide, serverSide, ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL);
    EXPECT_EQ(outcome.server, ZVT_ERROR_NO_CERTIFICATE);
    EXPECT_NE(outcome.client, 0);
}

}  // namespace
