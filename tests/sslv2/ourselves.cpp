// Our client with our server.

#include <algorithm>
#include <map>

#include "sslv2/ends.h"

namespace {

struct Pair {
    std::array<int, 2> fds = makeSocketPair();
    Connection client, server;
    int clientCode, serverCode;

    Pair(const Environment& ofClient, const Environment& ofServer, const Settings& serverSettings = {})
        : client(ofClient, fds[0], {{ZVT_PEER_ID, "server"}, {ZVT_HOST_URI_REFID, "localhost"}}), server(ofServer, fds[1], serverSettings) {
        std::future<int> serving = startHandshake(server);
        clientCode = startHandshake(client).get();
        serverCode = serving.get();
    }

    bool moves(std::size_t count = 3) {
        std::string data(count, '\0');
        std::ranges::generate(data, [i = 0]() mutable { return static_cast<char>(++i % 251); });
        const auto from = [&](Connection& sender, Connection& receiver) {
            std::future<int> writing = std::async(std::launch::async, [&] { return sender.write(data); });
            return receiver.read(count) == data && writing.get() == 0;
        };
        return clientCode == 0 && serverCode == 0 && from(client, server) && from(server, client);
    }
    bool isResumed() {
        EXPECT_TRUE(moves());
        EXPECT_EQ(Answers(client.handle).isResumed, Answers(server.handle).isResumed);
        return Answers(server.handle).isResumed;
    }
    int version() { return moves() ? getEnum(client.handle, ZVT_PROTOCOL_USED) : 0; }
};

TEST(SSLv2, MovesDataWithEachKind) {
    const Environment server = makeServer(onlySSLv2("123467"));
    for (const scripted::Kind& kind : scripted::allKinds) {
        const Environment client = makeClient(onlySSLv2(kind.digit));
        Pair pair(client, server);
        ASSERT_TRUE(pair.moves(40000)) << kind.digit << ": " << pair.clientCode << ", " << pair.serverCode;
        EXPECT_EQ(getEnum(pair.server.handle, ZVT_PROTOCOL_USED), ZVT_PROTOCOL_USED_SSLV2);
        EXPECT_EQ(Answers(pair.client.handle).matchedName, "localhost");
        EXPECT_EQ(Answers(pair.client.handle).sessionId, Answers(pair.server.handle).sessionId);
        EXPECT_EQ(Answers(pair.server.handle).suite.substr(0, 1), kind.digit);
        EXPECT_EQ(pair.client.shutdown(), ZVT_ERROR_NOT_SSLV3);
    }
}

TEST(SSLv2, IsSpokenOnlyWhereACipherIsNamed) {
    const Environment oldClient = makeClient(), oldServer = makeServer(), freshClient = makeClient({}), freshServer = makeServer({});
    EXPECT_EQ(getText(freshServer.handle, ZVT_V2_CIPHER_SPECS), "");
    EXPECT_EQ(Pair(oldClient, freshServer).serverCode, ZVT_ERROR_NO_CIPHERS);
    EXPECT_EQ(Pair(freshClient, oldServer).serverCode, ZVT_ERROR_NO_CIPHERS);

    Scene scene(freshClient);
    scene.peer.receive();
    scene.peer.sendClear(scripted::serverHello(false, identities().server.der(), scripted::tripleDes.code, scene.peer.connectionId));
    EXPECT_EQ(scene.handshake.get(), ZVT_ERROR_BAD_MESSAGE);
}

// Servers of any version may accept a hello in SSLv2 format. A server that refuses it sends the client a TLS alert.
TEST(SSLv2, ItsHelloIsTakenWhereASettingOrACipherAllowsIt) {
    for (const bool isAllowed : {true, false}) {
        for (const char* const kinds : {"", "7"}) {
            const Environment client = makeClient({});  // a new one each time: with a session, it would begin with a hello of TLS
            const bool isTaken = isAllowed || *kinds != '\0';
            Pair pair(client, makeServer({{ZVT_SSLV2HELLO_SERVER_ENABLE, isAllowed}, {ZVT_V2_CIPHER_SPECS, kinds}}));
            EXPECT_EQ(pair.serverCode, isTaken ? 0 : ZVT_ERROR_BAD_MESSAGE);
            int alert = 0;
            EXPECT_OK(zvt_attribute_get_numeric_value(pair.client.handle, ZVT_TLS_ALERT_VALUE_RECEIVED, &alert));
            EXPECT_EQ(alert, isTaken ? 0 : 10 * 256 + 2);
        }
    }
}

TEST(SSLv2, GivesWayToEveryLaterVersion) {
    const Settings both = {{ZVT_V2_CIPHER_SPECS, "7"}};
    const Environment client = makeClient(both), server = makeServer(both), oldServer = makeServer(), oldClient = makeClient();
    EXPECT_EQ(Pair(client, oldServer).version(), ZVT_PROTOCOL_USED_SSLV2);
    EXPECT_EQ(Pair(oldClient, server).version(), ZVT_PROTOCOL_USED_SSLV2);
    EXPECT_EQ(Pair(client, server).version(), ZVT_PROTOCOL_USED_TLSV11) << "although the hello has offered a session of SSL 2.0";

    const Environment newFormat = makeClient(both + Settings{{ZVT_SSLV2HELLO_ENABLE, 0}});
    EXPECT_EQ(Pair(newFormat, oldServer).serverCode, ZVT_ERROR_NO_CIPHERS);
}

TEST(SSLv2, ClientCertificates) {
    const Identities& all = identities();
    constexpr int asks = ZVT_SERVER_SESSION_WITH_CL_AUTH, insists = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL;
    const struct {
        int type;
        const pki::Identity* own;
        int code;
        bool isReported;
    } rows[] = {{ZVT_SERVER_SESSION, &all.client, 0, false},
                {asks, &all.client, 0, true},
                {insists, &all.client, 0, true},
                {asks, nullptr, 0, false},
                {insists, nullptr, ZVT_ERROR_BAD_CERT, false}};
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        const Environment client = makeClient(onlySSLv2(), row.own), server = makeServer(onlySSLv2(), row.type);
        Pair pair(client, server);
        EXPECT_EQ(pair.serverCode, row.code);
        EXPECT_EQ(pair.moves(), row.code == 0);
        EXPECT_EQ(Answers(pair.server.handle).certificate, row.isReported ? all.client.der() : "");
    }
}

TEST(SSLv2, TheSettingsForCertificatesHold) {
    const Environment server = makeServer();
    const Environment strict = makeClient(onlySSLv2() + Settings{{ZVT_MIN_RSA_KEY_SIZE, 3072}});
    Pair pair(strict, server);
    EXPECT_EQ(pair.clientCode, ZVT_ERROR_BAD_CERT);
    EXPECT_EQ(zvt_get_last_validation_error(pair.client.handle), ZVTVAL_ERROR_INCORRECT_KEYSIZE);
}

TEST(SSLv2, AConstrainedAuthoritySpeaksForItsOwnHostsAlone) {
    for (const std::string domain : {"localhost", "corp.example"}) {
        const pki::Identity corp = pki::makeAuthority("Corp", {.extensions = {{"nameConstraints", "critical,permitted;DNS:" + domain}}});
        const pki::Identity own =
            pki::makeLeaf("x", corp, {.extensions = {{"subjectAltName", "URI:x:localhost"}}, .existingKey = identities().server.key});
        const Environment client(ZVT_CLIENT_SESSION, pki::keyring({}, {corp}), onlySSLv2());
        const Environment server(ZVT_SERVER_SESSION, pki::keyring({{own, "own"}}, {corp}), onlySSLv2() + Settings{{ZVT_KEYRING_LABEL, "own"}});
        Pair pair(client, server);
        ASSERT_EQ(pair.clientCode, 0);
        EXPECT_EQ(Answers(pair.client.handle).matchedName, domain == "localhost" ? domain : "");
    }
}

TEST(SSLv2, ResumesWhatStillHolds) {
    const Environment client = makeClient(onlySSLv2("71"), &identities().client);
    Environment server = makeServer(onlySSLv2("71"));
    const Settings insisting = {{ZVT_SESSION_TYPE, ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL}};
    EXPECT_FALSE(Pair(client, server).isResumed());
    EXPECT_TRUE(Pair(client, server).isResumed());
    EXPECT_FALSE(Pair(client, server, insisting).isResumed()) << "the earlier session had no client certificate";

    Pair again(client, server, insisting);
    EXPECT_TRUE(again.isResumed());
    EXPECT_EQ(Answers(again.server.handle).certificate, identities().client.der());
    EXPECT_EQ(Answers(again.client.handle).matchedName, "localhost");

    Pair other(client, server, {{ZVT_V2_CIPHER_SPECS, "1"}});
    EXPECT_FALSE(other.isResumed()) << "this connection does not allow the cipher of the session";
    const std::string id = Answers(other.server.handle).sessionId;
    EXPECT_OK(zvt_environment_misc_ex(&server.handle, ZVT_ENV_FORGET_SERVER_SESSION, id.data(), static_cast<unsigned>(id.size())));
    EXPECT_FALSE(Pair(client, server).isResumed());
}

// A careless application, which stores sessions of all kinds together.
struct ApplicationCache {
    std::map<std::string, std::string> records;
    std::vector<int> types;
    sessionRecordBuffer lent{};

    static std::string nameOf(const unsigned char* key, int length) { return {key, key + length}; }
    static sessionRecordBuffer* get(const unsigned char* key, int length, int, void* context) {
        auto& self = *static_cast<ApplicationCache*>(context);
        const auto found = self.records.find(nameOf(key, length));
        if (found == self.records.end())
            return nullptr;
        self.lent = {static_cast<std::uint32_t>(found->second.size()), reinterpret_cast<unsigned char*>(found->second.data())};
        return &self.lent;
    }
    static void put(sessionRecordBuffer* record, const unsigned char* key, int length, int type, void* context) {
        auto& self = *static_cast<ApplicationCache*>(context);
        self.records[nameOf(key, length)].assign(record->data, record->data + record->length);
        self.types.push_back(type);
    }
    static void remove(const unsigned char* key, int length, int, void* context) {
        static_cast<ApplicationCache*>(context)->records.erase(nameOf(key, length));
    }

    // Opens the environment again: its constructor has already run the initialisation, but the callbacks must be set before it.
    void serve(Environment& environment, int type, const Settings& settings) {
        const std::string keyring = pki::keyring({{identities().server, "own"}}, {identities().root});
        EXPECT_OK(zvt_environment_close(&environment.handle));
        EXPECT_OK(zvt_environment_open(&environment.handle));
        for (const Setting& setting : Settings{{ZVT_SESSION_TYPE, type}, {ZVT_KEYRING_DATA, keyring}, {ZVT_KEYRING_LABEL, "own"}} + settings)
            EXPECT_OK(setting.apply(environment.handle));
        SidCacheCallbackRecordEx callbacks{get, put, remove, [](sessionRecordBuffer*, void*) {}, this};
        EXPECT_OK(zvt_attribute_set_callback(environment.handle, ZVT_SID_CACHE_CALLBACK_EX, &callbacks));
        EXPECT_OK(zvt_environment_init(environment.handle));
    }
};

TEST(SSLv2, ResumesFromTheApplicationsCache) {
    ApplicationCache ofClient, ofServer;
    Environment client = makeClient(), server = makeServer();
    ofClient.serve(client, ZVT_CLIENT_SESSION, onlySSLv2());
    ofServer.serve(server, ZVT_SERVER_SESSION, {{ZVT_V2_CIPHER_SPECS, "7"}});
    EXPECT_FALSE(Pair(client, server).isResumed());
    EXPECT_TRUE(Pair(client, server).isResumed());
    EXPECT_EQ(ofClient.types, std::vector{ZVT_SID_TYPE_SSLV2});
    EXPECT_EQ(ofServer.types, std::vector{ZVT_SID_TYPE_SSLV2});

    ofServer.records.clear();
    const Environment later = makeClient({});
    EXPECT_EQ(Pair(later, server).version(), ZVT_PROTOCOL_USED_TLSV11);
    ASSERT_EQ(ofServer.records.size(), 1u);
    Scene scene(server);
    scene.peer.sessionId = ofServer.records.begin()->first;
    EXPECT_FALSE(scene.peer.greet()) << "SSL 2.0 must not resume a session of TLS";
}

}  // namespace
