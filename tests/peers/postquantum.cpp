// To the openssl and GnuTLS tools, an end in post-quantum mode is an ordinary one.

#include "peers/programs.h"

namespace {

// The parameter: whether the client's first key share cannot be used, so that a HelloRetryRequest is needed.
class PostQuantumAlone : public ::testing::TestWithParam<bool> {
protected:
    const Authority& authority = Authority::get();
    const Settings mode = {{ZVT_PQCDEMO_ENABLE, 1}};

    // A failed ASSERT_OK returns from this helper only, so the calling test still goes on to its
    // exchange of data.
    static void expectOrdinary(Connection& connection) {
        ASSERT_OK(connection.handshake());
        // The mode is switched on, but the attribute must tell that it was not negotiated with
        // such a peer.
        EXPECT_EQ(getEnum(connection.handle, ZVT_PQCDEMO_NEGOTIATED), 0);
    }
    // For the retried case, the server allows only P-384. The clients below name another group
    // first and P-384 second, so they can still agree after the retry.
    Settings serverSettings() const {
        return mode +
               (GetParam() ? Settings{{ZVT_TLS_EXTN_SUPPORTED_GROUPS_ALLOWED, std::string("ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP384R1")}} : Settings{});
    }
};

TEST_P(PostQuantumAlone, asClientOfOpenssl) {
    // In the retried case P-521 is the only group that the server accepts. `-rev` is what
    // talkBackwards() relies on.
    OpensslServer server(TLS13, Arguments{"-rev"} + (GetParam() ? Arguments{"-groups", "P-521"} : Arguments{}));
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, mode);
    Connection connection(environment, connectTo(server.port()));
    expectOrdinary(connection);
    talkBackwards(connection);
}

TEST_P(PostQuantumAlone, asClientOfGnutls) {
    // The suffix removes all groups from the priority and adds a single one. This server echoes,
    // so the line comes back unchanged.
    GnutlsServer server(TLS13.gnutls + (GetParam() ? ":-GROUP-ALL:+GROUP-SECP521R1" : ""));
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, mode);
    Connection connection(environment, connectTo(server.port()));
    expectOrdinary(connection);
    EXPECT_OK(connection.write("one\n"));
    EXPECT_EQ(connection.read(4), "one\n");
}

TEST_P(PostQuantumAlone, asServerOfOpenssl) {
    const Environment environment(ZVT_SERVER_SESSION, authority.p256Server, serverSettings());
    const Listener listener;
    // OpenSSL sends a key share for the first group, X25519. A server limited to P-384 must
    // therefore ask for another one.
    OpensslClient client(TLS13, listener, {"-groups", "X25519:P-384"});
    Connection connection(environment, listener.accept());
    expectOrdinary(connection);
    talk(connection, client);
}

TEST_P(PostQuantumAlone, asServerOfGnutls) {
    const Environment environment(ZVT_SERVER_SESSION, authority.p256Server, serverSettings());
    const Listener listener;
    // P-256 leads here, and P-384 is the group left for the retry.
    GnutlsClient client(TLS13.gnutls + ":-GROUP-ALL:+GROUP-SECP256R1:+GROUP-SECP384R1", listener);
    Connection connection(environment, listener.accept());
    expectOrdinary(connection);
    talk(connection, client);
}

INSTANTIATE_TEST_SUITE_P(Tools, PostQuantumAlone, ::testing::Bool(), [](const auto& test) { return test.param ? "retried" : "direct"; });

}  // namespace
