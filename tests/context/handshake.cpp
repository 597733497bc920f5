// Key stores at work: two environments, each with its own store, shake hands over a pair of sockets.

#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include "cms/asn1/utility.h"
#include "place.h"
#include "state/connection.h"
#include "state/environment/keys.h"
#include "state/handle.h"
#include "state/registry.h"

namespace {

// The identity is made on the first call and then shared, so leaf certificates and the stores that
// trust them refer to the same authority key. Calling makeAuthority again would give another
// authority that merely has the same name.
const pki::Identity& root() {
    static const pki::Identity identity = pki::makeAuthority("Test Root");
    return identity;
}
pki::Identity leaf(const char* name, pki::KeyKind kind = pki::KeyKind::P256) {
    return pki::makeLeaf(name, root(), {.key = kind});
}

class End {
public:
    // The key file, its password and the connection settings are filled in before
    // zvt_environment_init, because the environment is built from them there. The connection is
    // opened on the initialised environment and gets its socket last. The password must be the one
    // that store() seals with.
    End(const std::string& keyStore, std::uint32_t sessionType, std::uint32_t protocols, int socket) {
        EXPECT_EQ(zvt_environment_open(&d_environment), 0);
        const auto environment = HandleRegistry::instance().environment(d_environment);
        environment->keys->keyringFile = d_folder.write("keys.p12", keyStore);
        environment->keys->keyringPassword.setPassword(text("secret"));
        environment->connectionSettings.sessionType = sessionType;
        environment->connectionSettings.protocolMask = protocols;
        environment->connectionSettings.sslv2HelloEnable = false;
        EXPECT_EQ(zvt_environment_init(d_environment), 0);
        EXPECT_EQ(zvt_secure_soc_open(d_environment, &d_connection), 0);
        connection().fd = d_socket = socket;
    }
    // Closing runs in the reverse order of opening: the connection before the environment it
    // belongs to, and the socket last, so that it is still open while the connection shuts down.
    ~End() {
        EXPECT_EQ(zvt_secure_soc_close(&d_connection), 0);
        EXPECT_EQ(zvt_environment_close(&d_environment), 0);
        ::close(d_socket);
    }
    // A copy would hold the same handles and socket, and both destructors would close them.
    End(const End&) = delete;
    End& operator=(const End&) = delete;

    SecureSocHandle& connection() const { return *HandleRegistry::instance().connection(d_connection); }
    int shakeHands() {
        const int code = zvt_secure_soc_init(d_connection);
        if (code != 0)
            shutdown(d_socket, SHUT_RDWR);  // the other end must not wait for one that has given up
        return code;
    }
    int getValidationError() const { return zvt_get_last_validation_error(d_connection); }
    // Returns the result code of the query, not the name itself, which is dropped.
    int matchName() const {
        const char* name = nullptr;
        int length = 0;
        return zvt_attribute_get_buffer(d_connection, ZVT_HOST_MATCHED_ID, &name, &length);
    }
    // Makes a single read of at most 100 bytes. The string is built from the count because the
    // buffer has no terminating zero.
    std::string receive() {
        char buffer[100];
        int count = 0;
        EXPECT_EQ(zvt_secure_soc_read(d_connection, buffer, sizeof buffer, &count), 0);
        return std::string(buffer, static_cast<std::size_t>(count));
    }
    void send(std::string words) {
        int count = 0;
        EXPECT_EQ(zvt_secure_soc_write(d_connection, words.data(), static_cast<int>(words.size()), &count), 0);
    }

private:
    pki::Folder d_folder;
    void* d_environment = nullptr;
    void* d_connection = nullptr;
    int d_socket = -1;
};

// Members are initialised in the order of their declaration, so socketpair has filled the array
// before the two ends take their sockets from it. Moving the ends above it would hand them -1.
struct Ends {
    int sockets[2] = {-1, -1};
    const int made = socketpair(AF_UNIX, SOCK_STREAM, 0, sockets);
    End server, client;
    int serverCode = -1, clientCode = -1;

    Ends(const std::string& serverStore, const std::string& clientStore, std::uint32_t protocols, std::uint32_t serverType = ZVT_SERVER_SESSION)
        : server(serverStore, serverType, protocols, sockets[0]), client(clientStore, ZVT_CLIENT_SESSION, protocols, sockets[1]) {}
    // Each end waits for messages of the other, so they need two threads. The join comes before
    // anyone reads serverCode, which the other thread writes.
    void shakeHands() {
        std::thread other([this] { serverCode = server.shakeHands(); });
        clientCode = client.shakeHands();
        other.join();
    }
};

// With no keys this gives a store that holds trusted authorities alone, which is what a client
// without a certificate uses.
std::string store(const std::vector<pki::Entry>& keys, const std::vector<pki::Identity>& others = {root()}) {
    return pki::pkcs12(keys, others, "secret");
}

TEST(KeyStoreHandshake, EveryVersionAndKindOfKey) {
    using namespace pki;
    struct {
        std::uint32_t protocol;
        KeyKind key;
    } constexpr cases[] = {
        {ProtocolMask::SSLV3, KeyKind::RSA},   {ProtocolMask::TLSV10, KeyKind::RSA},  {ProtocolMask::TLSV11, KeyKind::RSA},
        {ProtocolMask::TLSV12, KeyKind::RSA},  {ProtocolMask::TLSV12, KeyKind::P256}, {ProtocolMask::TLSV12, KeyKind::P384},
        {ProtocolMask::TLSV12, KeyKind::P521},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << "protocol " << row.protocol << ", key " << static_cast<int>(row.key));
        Ends ends(store({{leaf("localhost", row.key), "web"}}), store({}), row.protocol);
        ends.shakeHands();
        // A failed handshake ends the test here, since the reads below would have no connection to
        // work with.
        ASSERT_EQ(ends.serverCode, 0);
        ASSERT_EQ(ends.clientCode, 0);
        // One thread can play both parts because the socket holds these few bytes until the other
        // end reads them. Sending both ways uses the keys of both directions.
        ends.client.send("question");
        EXPECT_EQ(ends.server.receive(), "question");
        ends.server.send("answer");
        EXPECT_EQ(ends.client.receive(), "answer");
    }
}

TEST(KeyStoreHandshake, ServerOfAnotherAuthorityIsRefused) {
    for (const std::uint32_t protocol : {ProtocolMask::TLSV12, ProtocolMask::TLSV13}) {
        SCOPED_TRACE(protocol);
        Ends ends(store({{leaf("localhost"), "web"}}), store({}, {pki::makeAuthority("Other Root")}), protocol);
        // The server's certificate does bear this name, so the missing chain is the one reason for
        // refusal. The client trusts Other Root, while the leaf comes from Test Root.
        ends.client.connection().settings.hostUriRefIds.change() = {"localhost"};
        ends.shakeHands();
        EXPECT_NE(ends.serverCode, 0);
        EXPECT_NE(ends.clientCode, 0);
        EXPECT_EQ(ends.client.getValidationError(), ZVTError::Chain::noChain);
        EXPECT_EQ(ends.client.matchName(), ZVT_CERTIFICATE_NOT_AVAILABLE) << "a refused peer has proved no name";
    }
}

TEST(KeyStoreHandshake, ClientCertificate) {
    // The label picks the client's key: "2" selects the leaf "two", whose name the server must
    // then see. The label "other" fits no key, and the single key in that store is not sent in its
    // place. The last row has no key at all.
    struct {
        std::vector<pki::Entry> keys;
        const char* label;
        bool accepted;
    } const cases[] = {
        {{{leaf("one"), "1"}, {leaf("two"), "2"}}, "2", true},
        {{{leaf("one"), "1"}}, "other", false},
        {{}, "", false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.label);
        Ends ends(store({{leaf("localhost"), "web"}}), store(row.keys), ProtocolMask::TLSV12, ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL);
        ends.client.connection().settings.keyLabel = row.label;
        ends.shakeHands();
        EXPECT_EQ(ends.serverCode == 0, row.accepted) << ends.serverCode;
        if (row.accepted) {
            // The session has a peer certificate to read only after an accepted handshake, hence
            // the condition.
            const ZVTASNx509Certificate peer(ends.server.connection().sslHandle->session->peerCertificate);
            EXPECT_EQ(ZVTASNUtility::getRFC2253String(peer.subject()), "CN=two");
        }
    }
}

}  // namespace
