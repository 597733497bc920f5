// Client certificates, asked for and required, in both roles.

#include "peers/programs.h"

namespace {

// A stranger's certificate is well formed, but its chain ends at a root that the server does not
// trust.
enum class Shown { nothing, good, ofStranger };
// The difference shows only when the client sends nothing: the handshake goes on if a certificate
// was merely asked for, and fails if it was required. A stranger's certificate is refused in both
// cases.
enum class Demand { asked, required };

struct Case {
    const Version& version;
    Demand demand;
    Shown shown;
    bool accepted;
};

// Each row holds the version, the demand, what the client shows and whether the server must accept
// it. Both tests below run through the same rows, with the roles exchanged.
const Case cases[] = {
    {TLS10, Demand::asked, Shown::good, true},           {TLS10, Demand::required, Shown::nothing, false},
    {TLS11, Demand::required, Shown::good, true},        {TLS12, Demand::asked, Shown::nothing, true},
    {TLS12, Demand::asked, Shown::good, true},           {TLS12, Demand::asked, Shown::ofStranger, false},
    {TLS12, Demand::required, Shown::nothing, false},    {TLS12, Demand::required, Shown::good, true},
    {TLS12, Demand::required, Shown::ofStranger, false}, {TLS13, Demand::asked, Shown::nothing, true},
    {TLS13, Demand::asked, Shown::good, true},           {TLS13, Demand::asked, Shown::ofStranger, false},
    {TLS13, Demand::required, Shown::nothing, false},    {TLS13, Demand::required, Shown::good, true},
    {TLS13, Demand::required, Shown::ofStranger, false},
};

// A client whose authority no server here trusts.
struct Stranger {
    pki::Identity root = pki::makeAuthority("Other Root", {.key = pki::KeyKind::RSA});
    pki::Identity client = pki::makeLeaf("Client", root, {.key = pki::KeyKind::RSA});

    static const Stranger& get() {
        static const Stranger instance;
        return instance;
    }
};

class ClientCertificate : public ::testing::TestWithParam<Case> {
protected:
    const Authority& authority = Authority::get();
    const Stranger& stranger = Stranger::get();
    const Case& row = GetParam();
};

TEST_P(ClientCertificate, shownToOpenssl) {
    // With -verify the server only asks for a certificate, with -Verify it insists on one. Without
    // -verify_return_error it would go on after a failed check, and the rows with a stranger would
    // be accepted.
    OpensslServer server(row.version,
                         {"-rev", "-CAfile", authority.rootFile, "-verify_return_error", row.demand == Demand::asked ? "-verify" : "-Verify", "3"});
    // The stranger's keyring needs both roots: the first to accept the server's certificate, the
    // second as the issuer of the client's own. So only the server has a reason to refuse.
    const std::string keyring = row.shown == Shown::nothing ? authority.trust
                                : row.shown == Shown::good  ? authority.clientKey
                                                            : pki::keyring({{stranger.client, "client"}}, {authority.root, stranger.root});
    const Environment environment(ZVT_CLIENT_SESSION, keyring, speak(row.version) + Settings{{ZVT_CLIENT_DEFAULT_CERT_ENABLE, 1}});
    Connection connection(environment, connectTo(server.port()));
    int code = connection.handshake();
    if (code == 0 && !row.accepted)
        code = connection.readCode();  // a TLS 1.3 server checks the certificate after the client has finished
    // Compares success with the expectation in both directions, so a handshake that should have
    // been refused fails the test too.
    EXPECT_EQ(code == 0, row.accepted) << code << "\n" << server.output();
    if (row.accepted && code == 0)
        talkBackwards(connection);
}

TEST_P(ClientCertificate, askedOfOpenssl) {
    const int type = row.demand == Demand::asked ? ZVT_SERVER_SESSION_WITH_CL_AUTH : ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL;
    const Environment environment(type, authority.rsaServer, speak(row.version));
    // The socket listens before the client program starts. The kernel queues the connection until
    // accept is called.
    const Listener listener;
    Arguments arguments;
    if (row.shown != Shown::nothing)
        arguments = {"-cert", row.shown == Shown::good
                                  ? authority.clientFile
                                  : authority.folder.write("stranger.pem", stranger.client.keyPEM() + stranger.client.certificatePEM())};
    // The file given with -cert also holds the private key, and openssl looks for the key there if
    // no -key is given. With empty arguments the client has no certificate to show.
    OpensslClient client(row.version, listener, arguments);
    Connection connection(environment, listener.accept());
    const int code = connection.handshake();
    EXPECT_EQ(code == 0, row.accepted) << code << "\n" << client.output();
    if (!row.accepted || code != 0)
        return;
    talk(connection, client);
    cms_cert_data_elem_t* elements = nullptr;
    int count = 0;
    ASSERT_OK(zvt_attribute_get_cert_info(connection.handle, ZVT_CERT_INFO_PEER, &elements, &count));
    // Only accepted rows get here. If a certificate was asked for and none was shown, the session
    // must report no peer certificate.
    EXPECT_EQ(count > 0, row.shown == Shown::good);
}

// The name joins all three parts because a version occurs in several rows, and googletest needs
// unique names.
INSTANTIATE_TEST_SUITE_P(Versions, ClientCertificate, ::testing::ValuesIn(cases), [](const auto& test) {
    const Case& row = test.param;
    return std::string(row.version.name) + (row.demand == Demand::asked ? "_asked_" : "_required_") +
           (row.shown == Shown::nothing ? "nothing"
            : row.shown == Shown::good  ? "good"
                                        : "stranger");
});

// A server asks for a kind of certificate that the client does not have. The certificate is optional, so the handshake succeeds without it, and the
// session can be resumed.
TEST(ClientWithoutTheKindAskedFor, goesOnWithoutCertificate) {
    const Authority& authority = Authority::get();
    for (const Version* const version : {&TLS12, &TLS13}) {
        // The server accepts only ECDSA signatures from clients, but the client key is RSA. The
        // same server process stays for all four connections of a version, so it can recognise its
        // sessions.
        const OpensslServer server(*version, {"-rev", "-verify", "1", "-client_sigalgs", "ECDSA+SHA256"});
        const Settings settings = speak(*version) + Settings{{ZVT_CLIENT_DEFAULT_CERT_ENABLE, 1}, {ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, 1}};
        // The first keyring has a key of the wrong kind, the second has none. Both must lead to
        // the same result.
        for (const std::string& keyring : {authority.clientKey, authority.trust}) {
            const Environment environment(ZVT_CLIENT_SESSION, keyring, settings);
            // The second connection uses the same environment and peer ID as the first and must
            // resume its session. A new keyring means a new environment, which must begin with a
            // full handshake again.
            for (const int expected : {ZVT_SID_IS_FIRST, ZVT_SID_NOT_FIRST}) {
                Connection connection(environment, connectTo(server.port()), {{ZVT_PEER_ID, std::string("server")}});
                ASSERT_OK(connection.handshake());
                // In TLS 1.3 the tickets follow the handshake, so data has to flow before the next
                // connection can resume.
                talkBackwards(connection);
                EXPECT_EQ(getEnum(connection.handle, ZVT_SID_FIRST), expected) << version->name;
                EXPECT_OK(connection.shutdown());
            }
        }
    }
}

}  // namespace
