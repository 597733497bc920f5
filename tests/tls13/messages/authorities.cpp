// Ends that trust more authorities than they can name in one message.

#include <thread>

#include "support/process.h"
#include "tls13/messages/ends.h"

namespace {

// Long names take about 1000 bytes, short ones about 15. The authority of both ends comes first.
std::vector<pki::Identity> makeAuthorities(int longCount, int shortCount) {
    const pki::Identity& root = TestKeys::get().root;
    std::vector<pki::Identity> roots{root};
    std::string company;
    for (int i = 0; i < 14; ++i)
        company += "/O=" + std::string(60, 'x');
    for (int i = 0; i < longCount + shortCount; ++i)
        roots.push_back(pki::makeAuthority((i < longCount ? company : std::string()) + "/CN=" + std::to_string(i), {.existingKey = root.key}));
    return roots;
}

TEST(ManyAuthorities, LetTheirClientsIn) {
    const Settings settings = onlyTLS13({{ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}, {ZVT_CLIENT_DEFAULT_CERT_ENABLE, 1}});
    // More names than fit into the list. The short ones fill the space that the long ones leave, so that hardly a byte stays free.
    const std::string store = pki::keyring({{TestKeys::get().server, "server"}}, makeAuthorities(65, 65));
    const Environment clientSide(ZVT_CLIENT_SESSION, TestKeys::get().clientKeys, settings);
    for (const bool isAskedLater : {false, true}) {
        SCOPED_TRACE(isAskedLater ? "asked later" : "asked in the handshake");
        const Environment serverSide(isAskedLater ? ZVT_SERVER_SESSION : ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, store, settings);
        const auto [first, second] = socketPair();
        Connection server(serverSide, first), client(clientSide, second);
        std::thread other([&client = client] {
            if (client.handshake() == 0) {
                EXPECT_EQ(client.read(1), "a");
                EXPECT_OK(client.write("b"));
            }
            ::shutdown(client.fd, SHUT_RDWR);
        });
        const int code = server.handshake();
        EXPECT_OK(code);
        if (code == 0) {
            if (isAskedLater) {
                EXPECT_OK(zvt_secure_soc_misc(server.handle, ZVT_SOC_REQUEST_CERTIFICATE));
            }
            EXPECT_OK(server.write("a"));
            EXPECT_EQ(server.read(1), "b");
            EXPECT_NE(getText(server.handle, ZVT_PEER_CERT_CHAIN).find(TestKeys::get().client.der()), std::string::npos);
        }
        ::shutdown(server.fd, SHUT_RDWR);
        other.join();
    }
}

// The names are about as long as an extension can be, and leave no room for the other extensions of a hello. So the client must leave the names out.
TEST(ManyAuthorities, LeaveAClientItsHello) {
    const Settings naming{{ZVT_SSL_EXTN_TCA_ENABLE, 1}, {ZVT_SSL_EXTN_TCA_ID, "X509_NAME"}};
    for (const int version : {ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13}) {
        const Settings settings{{ZVT_PROTOCOL_TLSV13, 0}, {version, 1}};
        const Environment serverSide(ZVT_SERVER_SESSION, TestKeys::get().serverKeys, settings);
        for (const int shortCount : {33, 34}) {
            SCOPED_TRACE(std::to_string(version) + ", " + std::to_string(shortCount));
            const Environment clientSide(ZVT_CLIENT_SESSION, pki::keyring({}, makeAuthorities(64, shortCount)), settings + naming);
            const auto [first, second] = socketPair();
            Connection server(serverSide, first), client(clientSide, second);
            std::thread other([&client = client] {
                EXPECT_OK(client.handshake());
                ::shutdown(client.fd, SHUT_WR);
            });
            EXPECT_OK(server.handshake());
            other.join();
        }
    }
}

}  // namespace
