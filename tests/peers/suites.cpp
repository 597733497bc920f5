// Suites up to TLS 1.2 that the library and OpenSSL share, with the library as client and as server.

#include "peers/authority.h"

namespace {

// Decides which keyring the library gets and which arguments the tool gets. With `PSK`, the server
// shows no certificate at all.
enum Key { RSA, P256, PSK };

struct Suite {
    const char* version;  // the switch of the openssl tool
    Key key;
    const char* name;
    const char* opensslName;
};

const Suite suites[] = {
    {"-tls1_2", RSA, "TLS_RSA_WITH_AES_128_GCM_SHA256", "AES128-GCM-SHA256"},
    {"-tls1_2", RSA, "TLS_RSA_WITH_AES_256_GCM_SHA384", "AES256-GCM-SHA384"},
    {"-tls1_2", RSA, "TLS_RSA_WITH_AES_128_CBC_SHA256", "AES128-SHA256"},
    {"-tls1_2", RSA, "TLS_RSA_WITH_AES_256_CBC_SHA", "AES256-SHA"},
    {"-tls1_2", RSA, "TLS_RSA_WITH_AES_128_CCM", "AES128-CCM"},
    {"-tls1_2", RSA, "TLS_RSA_WITH_AES_256_CCM_8", "AES256-CCM8"},
    {"-tls1_2", RSA, "TLS_RSA_WITH_NULL_SHA256", "NULL-SHA256"},
    {"-tls1_2", RSA, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", "ECDHE-RSA-AES128-GCM-SHA256"},
    {"-tls1_2", RSA, "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA384", "ECDHE-RSA-AES256-SHA384"},
    {"-tls1_2", RSA, "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256", "ECDHE-RSA-CHACHA20-POLY1305"},
    {"-tls1_2", P256, "TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384", "ECDHE-ECDSA-AES256-GCM-SHA384"},
    {"-tls1_2", P256, "TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA256", "ECDHE-ECDSA-AES128-SHA256"},
    {"-tls1_2", P256, "TLS_ECDHE_ECDSA_WITH_AES_128_CCM_8", "ECDHE-ECDSA-AES128-CCM8"},
    {"-tls1_2", P256, "TLS_ECDHE_ECDSA_WITH_CHACHA20_POLY1305_SHA256", "ECDHE-ECDSA-CHACHA20-POLY1305"},
    {"-tls1_2", PSK, "TLS_ECDHE_PSK_WITH_AES_128_CBC_SHA256", "ECDHE-PSK-AES128-CBC-SHA256"},
    {"-tls1_1", RSA, "TLS_RSA_WITH_AES_128_CBC_SHA", "AES128-SHA"},
    {"-tls1", RSA, "TLS_RSA_WITH_AES_256_CBC_SHA", "AES256-SHA"},
};

// The tool takes the key as hexadecimal digits, here 32 for 16 bytes. If this changes, the Base64
// text in `pskBlock` must change with it, or the two sides hold different keys.
constexpr const char* pskDigits = "000102030405060708090a0b0c0d0e0f";

// The bytes of `pskDigits` in a keyring, under the label "abc".
constexpr const char* pskBlock =
    "Bag Attributes\n    friendlyName: abc\n-----BEGIN PRE-SHARED KEY-----\nAAECAwQFBgcICQoLDA0ODw==\n-----END PRE-SHARED KEY-----\n";

// Links a switch of the tool to two settings of the library: the one that enables the version and
// the one that lists its suites.
struct VersionOption {
    const char* option;
    int enable, suites;
};
const VersionOption versions[] = {
    {"-tls1_2", ZVT_PROTOCOL_TLSV12, ZVT_TLSV12_CIPHER_SPECS_EX},
    {"-tls1_1", ZVT_PROTOCOL_TLSV11, ZVT_TLSV11_CIPHER_SPECS_EX},
    {"-tls1", ZVT_PROTOCOL_TLSV10, ZVT_TLSV10_CIPHER_SPECS_EX},
};

// Turns on exactly one version with exactly one suite. With any other choice impossible, a
// handshake that succeeds has used the row under test.
Settings settingsFor(const Suite& suite) {
    Settings settings;
    for (const VersionOption& version : versions) {
        // One side must be a `std::string`, because comparing two `const char*` would compare
        // addresses.
        const bool wanted = std::string(version.option) == suite.version;
        settings.push_back({version.enable, wanted ? 1 : 0});
        if (wanted)
            settings.push_back({version.suites, std::string(suite.name)});
    }
    settings.push_back({ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_SSLV3_OFF});
    settings.push_back({ZVT_PROTOCOL_SSLV2, ZVT_PROTOCOL_SSLV2_OFF});
    settings.push_back({ZVT_SSLV2HELLO_ENABLE, 0});
    if (suite.key == PSK)
        settings.push_back({ZVT_SSL_PRE_SHARED_KEY_LABEL, std::string("abc")});
    return settings;
}

class SuiteTest : public ::testing::TestWithParam<Suite> {
protected:
    const Authority& authority = Authority::get();
    const Suite& suite = GetParam();
    // At higher security levels OpenSSL refuses weak suites, such as the one without encryption.
    // Level 0 admits the whole table.
    const std::string cipher = std::string(suite.opensslName) + ":@SECLEVEL=0";

    // Transfers no data: it checks that the library reports the suite of this row as the
    // negotiated one, so it needs a finished handshake.
    void exchange(Connection& connection) { EXPECT_EQ(getText(connection.handle, ZVT_CONNECT_CIPHER_SPEC_EX), suite.name); }
};

TEST_P(SuiteTest, asClient) {
    const int port = freePort();
    // With `-rev`, the tool sends each line back reversed but keeps the line end in its place. So
    // "olleh\n" returns as "hello\n", which also proves that the tool has decrypted the text.
    std::vector<std::string> arguments = {"openssl", "s_server", "-accept", std::to_string(port), suite.version, "-cipher", cipher, "-rev"};
    if (suite.key == PSK)
        arguments.insert(arguments.end(), {"-nocert", "-psk", pskDigits, "-psk_identity", "abc", "-psk_hint", "abc"});
    else
        arguments.insert(arguments.end(), {"-cert", suite.key == RSA ? authority.rsaFile : authority.p256File});
    Process server(arguments);

    const Environment environment(ZVT_CLIENT_SESSION, authority.trust + (suite.key == PSK ? pskBlock : ""), settingsFor(suite));
    Connection connection(environment, connectTo(port));
    ASSERT_OK(connection.handshake()) << server.output();
    exchange(connection);
    EXPECT_OK(connection.write("olleh\n"));
    EXPECT_EQ(connection.read(6), "hello\n");
    EXPECT_OK(connection.shutdown());
    // After the library's own goodbye, the next read has to report the end of the stream, not data
    // or another error.
    EXPECT_EQ(connection.readCode(), ZVT_ERROR_SOCKET_CLOSED) << server.output();
}

TEST_P(SuiteTest, asServer) {
    const std::string keyring = suite.key == RSA ? authority.rsaServer : suite.key == P256 ? authority.p256Server : authority.trust + pskBlock;
    const Environment environment(ZVT_SERVER_SESSION, keyring, settingsFor(suite));
    const Listener listener;
    // The listener must exist before the client starts, because its port is among the client's
    // arguments.
    std::vector<std::string> arguments = {"openssl",     "s_client", "-connect", "127.0.0.1:" + std::to_string(listener.port()),
                                          suite.version, "-cipher",  cipher};
    // Without `-verify_return_error`, the tool would go on after a failed check of the
    // certificate, and the test would pass with a bad chain.
    if (suite.key == PSK)
        arguments.insert(arguments.end(), {"-psk", pskDigits, "-psk_identity", "abc"});
    else
        arguments.insert(arguments.end(), {"-CAfile", authority.rootFile, "-verify_return_error"});
    Process client(arguments);

    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    exchange(connection);
    client.send("over here\n");
    EXPECT_EQ(connection.read(10), "over here\n");
    EXPECT_OK(connection.write("and back\n"));
    EXPECT_TRUE(client.waitFor("and back\n")) << client.output();
    EXPECT_OK(connection.shutdown());
    // The client ends by itself once the library has closed the connection, and its exit status
    // must show no error.
    EXPECT_EQ(client.wait(), 0);
}

// GoogleTest accepts only letters, digits and underscores here, so the dash of the switch is cut
// off: "-tls1_2" gives "tls1_2_TLS_RSA_...". The version is needed because
// TLS_RSA_WITH_AES_256_CBC_SHA occurs for two versions, and names must be unique.
INSTANTIATE_TEST_SUITE_P(OpenSSL, SuiteTest, ::testing::ValuesIn(suites),
                         [](const auto& row) { return std::string(row.param.version).substr(1) + "_" + std::string(row.param.name); });

}  // namespace
