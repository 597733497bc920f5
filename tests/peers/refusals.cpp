// A server that refuses the sessions that it has issued. This may cost a client one connection, but the next one must succeed. OpenSSL refuses its
// own sessions if it asks for certificates and the application has not set a session context.

#include <openssl/ssl.h>

#include "peers/programs.h"

namespace {

class WithoutContext {
public:
    WithoutContext(int version, bool hasTickets) : d_settings(SSL_CTX_new(TLS_server_method()), SSL_CTX_free) {
        SSL_CTX* const settings = d_settings.get();
        const std::string& file = Authority::get().rsaFile;
        EXPECT_EQ(SSL_CTX_use_certificate_file(settings, file.c_str(), SSL_FILETYPE_PEM), 1);
        EXPECT_EQ(SSL_CTX_use_PrivateKey_file(settings, file.c_str(), SSL_FILETYPE_PEM), 1);
        EXPECT_EQ(SSL_CTX_set_min_proto_version(settings, version), 1);
        EXPECT_EQ(SSL_CTX_set_max_proto_version(settings, version), 1);
        SSL_CTX_set_verify(settings, SSL_VERIFY_PEER, nullptr);
        if (!hasTickets)
            SSL_CTX_set_options(settings, SSL_OP_NO_TICKET);
    }

    // Sends a word to the client, which also brings the tickets.
    void serve(int fd) const {
        const std::unique_ptr<SSL, decltype(&SSL_free)> connection(SSL_new(d_settings.get()), SSL_free);
        SSL_set_fd(connection.get(), fd);
        char answer;
        if (SSL_accept(connection.get()) == 1 && SSL_write(connection.get(), "a", 1) == 1)
            SSL_read(connection.get(), &answer, 1);
        ::shutdown(fd, SHUT_RDWR);
    }

private:
    std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> d_settings;
};

int visit(const WithoutContext& server, const Environment& environment) {
    const auto [near, far] = socketPair();
    Connection client(environment, near, {{ZVT_PEER_ID, std::string("the peer")}});
    std::thread other([&server, far = far] { server.serve(far); });
    const int code = client.handshake();
    if (code == 0) {
        EXPECT_EQ(client.read(1), "a");
        EXPECT_OK(client.write("b"));
    }
    ::shutdown(near, SHUT_RDWR);
    other.join();
    ::close(far);
    return code;
}

TEST(RefusedSession, ShutsNoClientOut) {
    const struct {
        const Version& ours;
        int theirs;
        bool hasTickets;
    } rows[] = {{TLS12, TLS1_2_VERSION, false}, {TLS12, TLS1_2_VERSION, true}, {TLS13, TLS1_3_VERSION, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(row.ours.name) + (row.hasTickets ? " ticket" : " ID"));
        const WithoutContext server(row.theirs, row.hasTickets);
        const Environment client(ZVT_CLIENT_SESSION, Authority::get().trust,
                                 speak(row.ours) + Settings{{ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, row.hasTickets ? 1 : 0}});
        ASSERT_OK(visit(server, client));
        for (int round = 0; round < 3; ++round) {
            if (visit(server, client) != 0) {
                EXPECT_OK(visit(server, client));
            }
        }
    }
}

// A client that demands encrypt-then-MAC must still reach servers with AEAD suites, which have no use for it.
TEST(DemandedEncryptThenMac, ReachesServersOfEverySuite) {
    for (const char* const suite : {"ECDHE-RSA-AES128-GCM-SHA256", "ECDHE-RSA-AES128-SHA256"}) {
        SCOPED_TRACE(suite);
        OpensslServer server(TLS12, {"-rev", "-cipher", suite});
        const Environment client(ZVT_CLIENT_SESSION, Authority::get().trust,
                                 speak(TLS12) + Settings{{ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE, 1}, {ZVT_SSL_EXTN_ENCRYPTTHENMAC_CRITICAL, 1}});
        for (const int kind : {ZVT_SID_IS_FIRST, ZVT_SID_NOT_FIRST, ZVT_SID_NOT_FIRST}) {
            Connection connection(client, connectTo(server.port()), {{ZVT_PEER_ID, std::string("the peer")}});
            ASSERT_OK(connection.handshake()) << server.output();
            talkBackwards(connection);
            EXPECT_EQ(getEnum(connection.handle, ZVT_SID_FIRST), kind);
            EXPECT_OK(connection.shutdown());
        }
    }
}

}  // namespace
