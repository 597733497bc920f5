// The GnuTLS tools: ordinary suites, and old ones that the openssl tool no longer has.

#include <openssl/evp.h>
#include <openssl/pem.h>

#include <memory>

#include "peers/programs.h"

namespace {

// Connects the library to the GnuTLS tools, once as client and once as server for each row of a
// table. A row fixes one suite on the library's side through settings, while a priority string
// makes GnuTLS offer or accept it, sometimes with extensions or groups removed. After the
// handshake, the tests compare the negotiated suite with the row, exchange data and close.
struct Case {
    const char* name;
    const Version& version;
    const char* suite;
    const char* priority;  // added after the version
    Settings settings = {};
};
// Some rows share a suite and differ in the peer's behaviour. For TLS_RSA_WITH_AES_256_CBC_SHA,
// %NO_ETM keeps GnuTLS from encrypt-then-MAC, and the next row switches that extension on. A name
// may return with another version, but not with the same one.
std::vector<Case> cases() {
    return {
        {"GCM", TLS12, "TLS_RSA_WITH_AES_128_GCM_SHA256", ""},
        {"ECDHE", TLS12, "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384", ""},
        {"ChaCha20", TLS12, "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256", ""},
        {"CCM", TLS12, "TLS_RSA_WITH_AES_128_CCM", ":+AES-128-CCM"},
        {"CBC", TLS12, "TLS_RSA_WITH_AES_256_CBC_SHA", ":%NO_ETM"},
        {"EncryptThenMac", TLS12, "TLS_RSA_WITH_AES_256_CBC_SHA", "", {{ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE, 1}}},
        {"noMasterSecretExtension", TLS12, "TLS_RSA_WITH_AES_128_GCM_SHA256", ":%NO_SESSION_HASH"},
        {"noExtensions", TLS12, "TLS_RSA_WITH_AES_128_GCM_SHA256", ":%NO_EXTENSIONS"},
        {"smallGroup", TLS12, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", ":-GROUP-ALL:+GROUP-SECP384R1"},
        {"DHE", TLS12, "TLS_DHE_RSA_WITH_AES_128_GCM_SHA256", ":+DHE-RSA"},
        {"TripleDES", TLS12, "TLS_RSA_WITH_3DES_EDE_CBC_SHA", ":-CIPHER-ALL:+3DES-CBC"},
        {"TripleDES", TLS10, "TLS_RSA_WITH_3DES_EDE_CBC_SHA", ":-CIPHER-ALL:+3DES-CBC"},
        {"RC4", TLS12, "TLS_RSA_WITH_RC4_128_SHA", ":-CIPHER-ALL:+ARCFOUR-128"},
        {"RC4", TLS11, "TLS_RSA_WITH_RC4_128_SHA", ":-CIPHER-ALL:+ARCFOUR-128"},
        {"AES", TLS10, "TLS_RSA_WITH_AES_128_CBC_SHA", ""},
        {"AES", TLS11, "TLS_RSA_WITH_AES_128_CBC_SHA", ""},
        {"AES128", TLS13, "TLS_AES_128_GCM_SHA256", ""},
        {"AES256", TLS13, "TLS_AES_256_GCM_SHA384", ":-GROUP-ALL:+GROUP-SECP384R1"},
        {"ChaCha20", TLS13, "TLS_CHACHA20_POLY1305_SHA256", ":-GROUP-ALL:+GROUP-X448"},
        {"CCM", TLS13, "TLS_AES_128_CCM_SHA256", ":+AES-128-CCM"},
        {"CCM8", TLS13, "TLS_AES_128_CCM_8_SHA256", ":+AES-128-CCM-8"},
    };
}

// Returns a group for DHE, which the server finds in its keyring.
std::string dhParameters() {
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(EVP_PKEY_CTX_new_from_name(nullptr, "DH", nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY* group = nullptr;
    EXPECT_EQ(EVP_PKEY_paramgen_init(context.get()), 1);
    // A named group is merely looked up, whereas generating a new prime of 2048 bits could take
    // long.
    EXPECT_EQ(EVP_PKEY_CTX_set_group_name(context.get(), "ffdhe2048"), 1);
    EXPECT_EQ(EVP_PKEY_paramgen(context.get(), &group), 1);
    const std::unique_ptr<BIO, decltype(&BIO_free)> out(BIO_new(BIO_s_mem()), BIO_free);
    EXPECT_EQ(PEM_write_bio_Parameters(out.get(), group), 1);
    EVP_PKEY_free(group);
    char* text = nullptr;
    // The pointer leads into the memory of the BIO, and no zero byte ends the text. So the length
    // is needed, and the string must be copied before the BIO is freed on return.
    const long length = BIO_get_mem_data(out.get(), &text);
    return std::string(text, static_cast<std::size_t>(length));
}

class Gnutls : public ::testing::TestWithParam<Case> {
protected:
    const Authority& authority = Authority::get();
    // Must stay above settings and priority, because members are initialized in the order of their
    // declaration and both read the row.
    const Case& row = GetParam();
    const Settings settings = speak(row.version) + Settings{{row.version.suites, std::string(row.suite)}} + row.settings;
    // The order matters, since GnuTLS applies the parts from left to right. For the CBC row,
    // ":+RSA:%NO_ETM" follows the version.
    const std::string priority = row.version.gnutls + ":+RSA" + row.priority;
};

TEST_P(Gnutls, asClient) {
    GnutlsServer server(priority, {"--disable-client-cert"});
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, settings);
    Connection connection(environment, connectTo(server.port()));
    ASSERT_OK(connection.handshake()) << server.output();
    EXPECT_EQ(getText(connection.handle, ZVT_CONNECT_CIPHER_SPEC_EX), row.suite);
    // The server sends each line back unchanged, so exactly as many bytes are read as were
    // written, here four.
    for (const std::string line : {"one\n", "two\n"}) {
        EXPECT_OK(connection.write(line));
        EXPECT_EQ(connection.read(line.size()), line);
    }
    EXPECT_OK(connection.shutdown());
    // After its own closing alert, the library reads on until the server's arrives, which shows
    // that both directions were closed in order.
    EXPECT_EQ(connection.readCode(), ZVT_ERROR_SOCKET_CLOSED);
}

TEST_P(Gnutls, asServer) {
    // The group is appended to the keyring as further PEM text. Every row gets it, though only the
    // DHE suite uses it.
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer + dhParameters(), settings);
    const Listener listener;
    GnutlsClient client(priority, listener);
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    EXPECT_EQ(getText(connection.handle, ZVT_CONNECT_CIPHER_SPEC_EX), row.suite);
    talk(connection, client);
    EXPECT_OK(connection.shutdown());
}

// The version and the name of the row form the test's name, which must be unique in the suite and
// may hold only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Suites, Gnutls, ::testing::ValuesIn(cases()),
                         [](const auto& test) { return std::string(test.param.version.name) + "_" + test.param.name; });

}  // namespace
