// Resumed sessions: by session ID and by ticket, in both roles, after a restart, and through an application's own cache.

#include <map>

#include "peers/programs.h"

namespace {

enum class Means { sessionId, ticket };

struct Case {
    const Version& version;
    Means means;
};
// TLS 1.3 has no resumption by session ID, so it appears with tickets only. TLS 1.2 has a row for
// each means.
const Case cases[] = {{TLS10, Means::sessionId}, {TLS11, Means::ticket}, {TLS12, Means::sessionId}, {TLS12, Means::ticket}, {TLS13, Means::ticket}};

const Setting peerId = {ZVT_PEER_ID, std::string("the peer")};
const Settings withTickets = {{ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, 1}};

// The answer comes from the handshake that has just taken place, so callers ask only after
// handshake() has succeeded.
bool isResumed(const Connection& connection) {
    return getEnum(connection.handle, ZVT_SID_FIRST) == ZVT_SID_NOT_FIRST;
}

class Resumption : public ::testing::TestWithParam<Case> {
protected:
    const Authority& authority = Authority::get();
    const Case& row = GetParam();
    const bool byTicket = row.means == Means::ticket;
};

TEST_P(Resumption, asClient) {
    // Without tickets on the server, the session ID is the only means left, so a resumed session
    // proves the means of this row.
    OpensslServer server(row.version, Arguments{"-rev"} + (byTicket ? Arguments{} : Arguments{"-no_ticket"}));
    // One environment serves all three rounds, because the session of one round has to be found
    // again in the next.
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, speak(row.version) + (byTicket ? withTickets : Settings{}));
    for (int round = 0; round < 3; ++round) {
        Connection connection(environment, connectTo(server.port()), {peerId});
        ASSERT_OK(connection.handshake()) << server.output();
        // In TLS 1.3 the ticket arrives after the handshake, so the client has to read something
        // before it closes, or it would have nothing to resume with.
        talkBackwards(connection);
        EXPECT_EQ(isResumed(connection), round > 0) << "round " << round;
        EXPECT_OK(connection.shutdown());
    }
}

// s_client keeps its session in a file. Before the last connection with a ticket, a new environment takes over, which has only the ticket key.
TEST_P(Resumption, asServer) {
    // The key and the name of the tickets are fixed here, and both environments get the same
    // settings. That is how the second one can read a ticket which the first one has issued.
    Settings settings = speak(row.version);
    if (byTicket)
        settings = settings + withTickets +
                   Settings{{ZVT_SSL_EXTN_SESSIONTICKET_KEY, std::string(64, 'k')}, {ZVT_SSL_EXTN_SESSIONTICKET_NAME, std::string(16, 'n')}};
    const std::string file = authority.folder.path("session.pem");
    const Listener listener;
    auto environment = std::make_unique<Environment>(ZVT_SERVER_SESSION, authority.rsaServer, settings);
    for (int round = 0; round < 3; ++round) {
        // Only round 0 writes the file. Rounds 1 and 2 both offer what it holds, so round 2 brings
        // a session that the new environment has never seen.
        OpensslClient client(
            row.version, listener,
            (round == 0 ? Arguments{"-sess_out", file} : Arguments{"-sess_in", file}) + (byTicket ? Arguments{} : Arguments{"-no_ticket"}));
        {
            Connection connection(*environment, listener.accept());
            ASSERT_OK(connection.handshake()) << client.output();
            talk(connection, client);
            EXPECT_EQ(isResumed(connection), round > 0) << "round " << round;
            EXPECT_OK(connection.shutdown());
        }
        // The wait ensures that the session file is complete before the next round reads it.
        EXPECT_EQ(client.wait(), 0);
        if (byTicket && round == 1) {
            // The old environment goes first, since a plain assignment would build the new one
            // while the old one still exists. The connection has already ended with the inner
            // block.
            environment.reset();
            environment = std::make_unique<Environment>(ZVT_SERVER_SESSION, authority.rsaServer, settings);
        }
    }
}

TEST_P(Resumption, withGnutls) {
    const Listener listener;
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer, speak(row.version) + (byTicket ? withTickets : Settings{}));
    // With --resume a single client process connects twice, so it is started once, outside the
    // loop.
    GnutlsClient client(row.version.gnutls + (byTicket ? "" : ":%NO_TICKETS"), listener, {"--resume"});
    for (int round = 0; round < 2; ++round) {
        Connection connection(environment, listener.accept());
        ASSERT_OK(connection.handshake()) << client.output();
        EXPECT_EQ(isResumed(connection), round > 0) << "round " << round;
        // The client closes its first connection by itself and talks only on the second, so round
        // 0 expects the end of the stream instead of data.
        if (round == 0)
            EXPECT_EQ(connection.readCode(), ZVT_ERROR_SOCKET_CLOSED);
        else
            talk(connection, client);
    }
}

// The suffix keeps the names unique, as TLS 1.2 occurs twice among the cases.
INSTANTIATE_TEST_SUITE_P(Versions, Resumption, ::testing::ValuesIn(cases), [](const auto& test) {
    return std::string(test.param.version.name) + (test.param.means == Means::ticket ? "_ticket" : "_sessionId");
});

// ---- The application keeps the sessions ----

struct Store {
    // Keys and records are binary and may contain zero bytes, so strings are always built with an
    // explicit length.
    std::map<std::string, std::string> records;
    // Only successful lookups count in gets, so it can be compared with frees.
    int gets = 0, frees = 0;

    static std::string keyOf(const unsigned char* key, int length) { return {reinterpret_cast<const char*>(key), static_cast<std::size_t>(length)}; }
    static sessionRecordBuffer* get(const unsigned char* key, int length, int type, void* context) {
        EXPECT_EQ(type, ZVT_SID_TYPE_SSLV3);
        auto& store = *static_cast<Store*>(context);
        const auto found = store.records.find(keyOf(key, length));
        if (found == store.records.end())
            return nullptr;
        ++store.gets;
        // The new record points into the string in the map and owns no bytes. It is valid only
        // until that entry is replaced or erased, and free() therefore deletes nothing but the
        // record itself.
        return new sessionRecordBuffer{static_cast<std::uint32_t>(found->second.size()), reinterpret_cast<unsigned char*>(found->second.data())};
    }
    // The bytes are copied, so the entry does not depend on the library's record after the call. A
    // known key gets its record replaced.
    static void put(sessionRecordBuffer* session, const unsigned char* key, int length, int, void* context) {
        static_cast<Store*>(context)->records[keyOf(key, length)] = std::string(reinterpret_cast<char*>(session->data), session->length);
    }
    static void erase(const unsigned char* key, int length, int, void* context) { static_cast<Store*>(context)->records.erase(keyOf(key, length)); }
    static void free(sessionRecordBuffer* session, void* context) {
        ++static_cast<Store*>(context)->frees;
        delete session;
    }
};

// Two servers of one application share its store, like two processes behind one address.
TEST(ApplicationCache, servesAnotherServer) {
    const Authority& authority = Authority::get();
    Store store;
    SidCacheCallbackRecordEx callbacks{Store::get, Store::put, Store::erase, Store::free, &store};
    // The callbacks have to be set between opening and initializing the environment. They live
    // outside the lambda, and so outlast each environment that gets their address.
    const auto makeServer = [&] {
        void* handle = nullptr;
        EXPECT_OK(zvt_environment_open(&handle));
        for (const Setting& setting :
             speak(TLS12) +
                 Settings{{ZVT_SESSION_TYPE, ZVT_SERVER_SESSION}, {ZVT_KEYRING_DATA, authority.rsaServer}, {ZVT_KEYRING_PW, std::string("shared")}})
            EXPECT_OK(setting.apply(handle));
        EXPECT_OK(zvt_attribute_set_callback(handle, ZVT_SID_CACHE_CALLBACK_EX, &callbacks));
        EXPECT_OK(zvt_environment_init(handle));
        return handle;
    };
    const Listener listener;
    const std::string file = authority.folder.path("shared.pem");
    for (int round = 0; round < 2; ++round) {
        // Each round has its own environment, closed at the end of the round, so round 1 can know
        // the session of round 0 only from the store.
        void* environment = makeServer();
        OpensslClient client(TLS12, listener, {"-no_ticket", round == 0 ? "-sess_out" : "-sess_in", file});
        void* soc = nullptr;
        const int fd = listener.accept();
        EXPECT_OK(zvt_secure_soc_open(environment, &soc));
        EXPECT_OK(zvt_attribute_set_numeric_value(soc, ZVT_FD, fd));
        EXPECT_OK(zvt_secure_soc_init(soc)) << client.output();
        EXPECT_EQ(getEnum(soc, ZVT_SID_FIRST), round == 0 ? ZVT_SID_IS_FIRST : ZVT_SID_NOT_FIRST);
        // The descriptor is closed before the wait, so that the client sees the end of the
        // connection.
        EXPECT_OK(zvt_secure_soc_close(&soc));
        ::close(fd);
        client.wait();  // the client writes its session at the end
        EXPECT_OK(zvt_environment_close(&environment));
    }
    // The resumed round adds no second record, and each record handed out has come back through
    // free().
    EXPECT_EQ(store.records.size(), 1U);
    EXPECT_GT(store.gets, 0);
    EXPECT_EQ(store.gets, store.frees);
}

}  // namespace
