// FIPS mode. Most of these tests are skipped if libcrypto has no FIPS provider.

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include "cms/crypto/fips.h"
#include "cms/crypto/utility.h"
#include "cms/trust/validation.h"
#include "peers/programs.h"
#include "support/bytes.h"

namespace {

// Moves the library's cryptography to the FIPS provider and checks who does the work, what is
// refused and which suites remain. Settings are joined with + and given to an Environment, and
// Connections made from it meet the openssl and GnuTLS programs or are asked for a single code.
// The tests named FipsMode also run without the provider and then expect the refusal, whereas
// those of the fixture FipsProvider skip themselves. Where the outcome depends on how the provider
// was installed, a test asks isFipsSwitchOn() first.
const Settings fipsOn = {{ZVT_QOR_FIPS_MODE_PROCESSING, ZVT_QOR_FIPS_MODE_PROCESSING_ON}};

// The environment variable is read anew at each call and wins over the folder built into
// libcrypto. A caller that changes the variable must therefore fetch the old folder first.
std::string modulesFolder() {
    const char* const elsewhere = std::getenv("OPENSSL_MODULES");
    return elsewhere != nullptr ? elsewhere : OPENSSL_info(OPENSSL_INFO_MODULES_DIR);
}
// Only looks for the two files, the module and its configuration, and loads neither. So asking
// does not spoil a test that needs a process without the provider.
bool hasFipsProvider() {
    return std::filesystem::exists(modulesFolder() + "/fips.so") &&
           std::filesystem::exists(std::string(OPENSSL_info(OPENSSL_INFO_CONFIG_DIR)) + "/fipsmodule.cnf");
}

TEST(FipsMode, needsTheProviderAndExcludesThePostQuantumMode) {
    EXPECT_EQ(codeOfInit(Authority::get().trust, fipsOn), hasFipsProvider() ? 0 : ZVT_ERROR_FIPS_NOT_SUPPORTED);
    // The post-quantum setting is refused whether or not the provider exists, so this line, unlike
    // the one before, has one expected code on every machine.
    EXPECT_EQ(codeOfInit(Authority::get().trust, fipsOn + Settings{{ZVT_PQCDEMO_ENABLE, 1}}), ZVT_ERROR_FIPS_NOT_SUPPORTED);
}

// The test needs a new process, which has not loaded the provider yet. Any other would not miss its file.
TEST(FipsMode, tellsWhyItIsRefusedAndForgetsIt) {
#if defined(ZVT_EMULATED)
    GTEST_SKIP() << "the emulator starts no further program of its kind";
#endif
    // In this style the test program is started again for the death test. A mere fork would
    // inherit a provider that an earlier test has loaded, and the wrong folder would go unnoticed.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto tryTwice = [] {
        // Must come before setenv, or modulesFolder() would return /nowhere and the second attempt
        // would fail too.
        const std::string modules = modulesFolder();
        setenv("OPENSSL_MODULES", "/nowhere", 1);
        try {
            ZVTKRYAlgorithmFactory().attachImpl(ZVTKRYAttachInfo::QORFIPS);
        } catch (const ZVTException& refusal) {
            // EXPECT_EXIT compares its pattern with the standard error stream, so both the message
            // and the later code are written there.
            std::cerr << refusal.getMessage();
        }
        // The second attempt gets the right folder again, in the same process. It succeeds only if
        // the first failure has left nothing behind.
        setenv("OPENSSL_MODULES", modules.c_str(), 1);
        std::cerr << " then " << codeOfInit(Authority::get().trust, fipsOn);
        std::exit(0);
    };
    // With the provider, the message names the module missing from /nowhere, and the second
    // attempt gives 0. Without it, a file is missing both times, and the second attempt ends with
    // the code of the refusal.
    const std::string outcome = hasFipsProvider() ? "/nowhere/fips.so.* then 0" : "No such file.* then 207";
    EXPECT_EXIT(tryTwice(), ::testing::ExitedWithCode(0), "/fipsmodule.cnf.*" + outcome);
}

// GTEST_SKIP in SetUp keeps the body of the test from running, so the tests of this fixture may
// load the provider without asking again.
class FipsProvider : public ::testing::Test {
protected:
    void SetUp() override {
        if (!hasFipsProvider())
            GTEST_SKIP() << "libcrypto has no FIPS provider here";
    }
    const Authority& authority = Authority::get();
};

TEST_F(FipsProvider, servesEverythingInItsEnvironmentAndNothingElsewhere) {
    const Environment strict(ZVT_CLIENT_SESSION, authority.trust, fipsOn + Settings{{ZVT_CRYPTOTEST_ENABLE, 1}});
    const std::string map = getText(strict.handle, ZVT_FACTORY_IMPL_MAP);
    // The line break in the searched text ties the algorithm to the end of its line, so that a
    // longer provider name beginning with "fips" would not pass.
    for (const std::string algorithm : {"AES-GCM", "SHA256", "HMAC", "RSA", "ECDSA", "DH", "ECDH", "HKDF", "TLS1-PRF", "RANDOM"})
        EXPECT_NE(map.find(algorithm + "   fips\n"), std::string::npos) << map;
    EXPECT_EQ(map.find("default"), std::string::npos) << map;
    // Made while the strict environment still exists. So the mode must belong to an environment
    // and not to the whole process.
    const Environment ordinary(ZVT_CLIENT_SESSION, authority.trust);
    EXPECT_EQ(getText(ordinary.handle, ZVT_FACTORY_IMPL_MAP).find("fips"), std::string::npos);
}

// The FIPS provider accepts no RSA key below 1024 bits, but the ordinary provider does. So the result shows which of them has checked the signature.
TEST_F(FipsProvider, judgesTheSignaturesOfAChain) {
    // The number of bits is passed through a variable argument list, where libcrypto reads a
    // size_t. A plain 768 would be an int, and nothing would convert it.
    const pki::Identity root =
        pki::makeAuthority("Weak Root", {.existingKey = {EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", std::size_t{768}), EVP_PKEY_free}});
    const ZVTASNx509Certificate anchor(text(root.der())), leaf(text(pki::makeLeaf("localhost", root).der()));
    ZVTKRYAlgorithmFactory factory;
    ZVTValidator validator;
    const auto anchors = std::make_shared<ZVTASNCertificateContainer>();
    anchors->push_back(anchor);
    validator.trustPoints = anchors;
    // The same chain is valid without the FIPS factory. This rules out a wrong name, date or
    // anchor as the reason for the refusal below.
    EXPECT_EQ(ZVTVALManager({validator}).validate(leaf), 0);
    validator.fipsFactory = factory.attachImpl(ZVTKRYAttachInfo::QORFIPS);
    EXPECT_EQ(ZVTVALManager({validator}).validate(leaf), ZVTError::Chain::badSignature);
}

// A module could reveal by its result or its time whether a block was padded correctly. So the library checks the padding itself, and the module
// only decrypts the block.
TEST_F(FipsProvider, leavesThePaddingOfKeyExchangesToTheLibrary) {
    ZVTKRYAlgorithmFactory factory;
    factory.attachImpl(ZVTKRYAttachInfo::QORFIPS);
    const ZVTKRYKeyPair pair = ZVTKRYUtility::generateKeyPair_RSA(2048);
    ASSERT_TRUE(ZVTKRYUtility::offersDecryptData_RSA(pair.getPrivateKey()));
    ZVTBuffer sent = ZVTKRYUtility::encryptData_RSAPKCS(pair.getPublicKey(), ZVTASNCBuffer(std::string_view("secret")));
    const ZVTBuffer block = ZVTKRYUtility::decryptData_RSA(pair.getPrivateKey(), sent, &factory);
    ASSERT_EQ(block.getLength(), 256u);
    // A key of 2048 bits gives a block of 256 bytes. "secret" fills the last 6, and the zero byte
    // that ends the padding stands before it, so the comparison starts at 256 - 7 = 249.
    EXPECT_EQ(ZVTASNCBuffer(block).sub(249, 7), hex("00736563726574"));
    // One changed bit in the encrypted data turns the decrypted block into something unrelated. It
    // must still come back whole, without an exception that would tell the two cases apart.
    sent.assignAt(9, sent[9] ^ 1);
    EXPECT_EQ(ZVTKRYUtility::decryptData_RSA(pair.getPrivateKey(), sent, &factory).getLength(), 256u) << "badly padded";
}

// The FIPS provider lacks ChaCha20. The library must choose another suite, even if the peer prefers ChaCha20, and the application puts it first after
// the init of the environment.
TEST_F(FipsProvider, isAskedForNothingThatItLacks) {
    const struct {
        const Version& version;
        const char* ours;
        Arguments theirs;
    } cases[] = {
        {TLS12,
         "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256,TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256",
         {"-cipher", "ECDHE-RSA-CHACHA20-POLY1305:ECDHE-RSA-AES128-GCM-SHA256"}},
        {TLS13, "TLS_CHACHA20_POLY1305_SHA256,TLS_AES_128_GCM_SHA256", {"-ciphersuites", "TLS_CHACHA20_POLY1305_SHA256:TLS_AES_128_GCM_SHA256"}},
    };
    // Three different settings switch the mode on, and each must lead to the same choice of
    // suites. With two versions and two roles, that makes twelve handshakes.
    const Setting modes[] = {fipsOn.front(), {ZVT_CC_MODE_CONTROL, ZVT_CC_MODE_FIPS_ON}, {ZVT_FIPS_MODE_PROCESSING, ZVT_FIPS_MODE_PROCESSING_ON}};
    for (const Setting& mode : modes) {
        for (const auto& [version, ours, theirs] : cases) {
            SCOPED_TRACE(std::to_string(mode.id) + version.name);
            // The list is kept apart from the settings of the environment and given to the
            // connection, so the library has to drop ChaCha20 there as well.
            const Settings settings = Settings{mode} + speak(version), list = {{version.suites, ours}};
            // With -serverpref the server follows its own order, which starts with ChaCha20. With
            // -rev it returns each line reversed, as talkBackwards() expects.
            OpensslServer server(version, theirs + Arguments{"-serverpref", "-rev"});
            const Environment asClient(ZVT_CLIENT_SESSION, authority.trust, settings);
            Connection outgoing(asClient, connectTo(server.port()), list);
            ASSERT_OK(outgoing.handshake()) << server.output();
            talkBackwards(outgoing);

            const Environment asServer(ZVT_SERVER_SESSION, authority.rsaServer, settings);
            const Listener listener;
            OpensslClient client(version, listener, theirs);
            Connection incoming(asServer, listener.accept(), list);
            ASSERT_OK(incoming.handshake()) << client.output();
            talk(incoming, client);
        }
    }
}

// The suites for FIPS mode begin with RSA key transport. If the provider was installed with all restrictions, it refuses those suites, and requires
// the extended master secret.
TEST_F(FipsProvider, reachesServersHoweverItWasInstalled) {
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust,
                                  {{ZVT_FIPS_MODE_PROCESSING, ZVT_FIPS_MODE_PROCESSING_ON}, {ZVT_PROTOCOL_TLSV12, 1}});
    OpensslServer server(TLS12, {"-rev"});
    Connection connection(environment, connectTo(server.port()));
    ASSERT_OK(connection.handshake()) << server.output();
    talkBackwards(connection);

    // This server does without the extended master secret. Whether the handshake succeeds is up to
    // the provider's own configuration, so both outcomes can be right.
    GnutlsServer old("+VERS-TLS1.2:%NO_SESSION_HASH");
    EXPECT_EQ(Connection(environment, connectTo(old.port())).handshake(),
              isFipsSwitchOn("tls1-prf-ems-check") ? ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION : 0);
}

TEST_F(FipsProvider, servesNoVersionBeforeTLS12) {
    const Environment environment(ZVT_CLIENT_SESSION, authority.trust, {{ZVT_FIPS_MODE_PROCESSING, ZVT_FIPS_MODE_PROCESSING_ON}});
    OpensslServer server(TLS12);
    // The two attempts differ only in TLS 1.2 being switched on for the second connection. So the
    // first does not fail because of the server or its certificate.
    EXPECT_EQ(Connection(environment, connectTo(server.port())).handshake(), ZVT_ERROR_NO_CIPHERS);
    EXPECT_OK(Connection(environment, connectTo(server.port()), {{ZVT_PROTOCOL_TLSV12, 1}}).handshake());
}

TEST_F(FipsProvider, isTriedWithOwnKeys) {
    // For signatures, the provider accepts 1024 bits when verifying but not when signing, so this
    // key is of no use to a server.
    const pki::Identity weak = pki::makeLeaf("localhost", authority.root, {.key = pki::KeyKind::RSA, .rsaBits = 1024});
    const std::pair<std::string, int> cases[] = {
        {authority.rsaServer, 0}, {authority.p256Server, 0}, {pki::keyring({{weak, "weak"}}, {authority.root}), ZVT_ERROR_CRYPTO}};
    for (const auto& [keyring, code] : cases) {
        const Environment environment(ZVT_SERVER_SESSION, keyring, fipsOn);
        // The check concerns only the server's own key, so the connection needs no socket and gets
        // -1.
        EXPECT_EQ(zvt_secure_soc_misc(Connection(environment, -1).handle, ZVT_SOC_VALIDATE_OWN_CERT), code);
    }
}

TEST_F(FipsProvider, talksToOpensslInBothRoles) {
    // In TLS 1.2 the suite dictates the kind of certificate, so isRSA must agree with it. In TLS
    // 1.3 it does not, and the flag is free to bring in both kinds.
    const struct {
        const Version& version;
        const char* suite;
        bool isRSA;
    } cases[] = {
        {TLS13, "TLS_AES_128_GCM_SHA256", true},
        {TLS13, "TLS_AES_256_GCM_SHA384", false},
        {TLS12, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", true},
        {TLS12, "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA384", false},
        {TLS12, "TLS_RSA_WITH_AES_128_GCM_SHA256", true},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.suite);
        // Matches only RSA key transport, here the last row. Names such as TLS_ECDHE_RSA begin
        // differently, and those suites need no RSA decryption.
        if (std::string_view(row.suite).starts_with("TLS_RSA") && isFipsSwitchOn("rsa-pkcs15-pad-disabled"))
            continue;
        const Settings settings = fipsOn + speak(row.version) + Settings{{row.version.suites, row.suite}};
        OpensslServer server(row.version, {"-rev"}, row.isRSA ? authority.rsaFile : authority.p256File);
        const Environment asClient(ZVT_CLIENT_SESSION, authority.trust, settings);
        Connection outgoing(asClient, connectTo(server.port()));
        ASSERT_OK(outgoing.handshake()) << server.output();
        talkBackwards(outgoing);

        const Environment asServer(ZVT_SERVER_SESSION, row.isRSA ? authority.rsaServer : authority.p256Server, settings);
        const Listener listener;
        OpensslClient client(row.version, listener);
        Connection incoming(asServer, listener.accept());
        ASSERT_OK(incoming.handshake()) << client.output();
        talk(incoming, client);
    }
}

}  // namespace
