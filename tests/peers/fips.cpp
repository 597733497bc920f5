// FIPS mode, where libcrypto has its FIPS provider.

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include "cms/crypto/utility.h"
#include "cms/trust/validation.h"
#include "peers/programs.h"
#include "support/bytes.h"

namespace {

const Settings fipsOn = {{ZVT_QOR_FIPS_MODE_PROCESSING, ZVT_QOR_FIPS_MODE_PROCESSING_ON}};

bool hasFipsProvider() {
    const char* const elsewhere = std::getenv("OPENSSL_MODULES");
    const std::string modules = elsewhere != nullptr ? elsewhere : OPENSSL_info(OPENSSL_INFO_MODULES_DIR);
    return std::filesystem::exists(modules + "/fips.so") &&
           std::filesystem::exists(std::string(OPENSSL_info(OPENSSL_INFO_CONFIG_DIR)) + "/fipsmodule.cnf");
}

int codeOfInit(const Settings& settings) {
    void* handle = nullptr;
    EXPECT_OK(zvt_environment_open(&handle));
    for (const Setting& setting : settings + Settings{{ZVT_KEYRING_DATA, Authority::get().trust}})
        EXPECT_OK(setting.apply(handle));
    const int code = zvt_environment_init(handle);
    EXPECT_OK(zvt_environment_close(&handle));
    return code;
}

TEST(FipsMode, needsTheProviderAndExcludesThePostQuantumMode) {
    EXPECT_EQ(codeOfInit(fipsOn), hasFipsProvider() ? 0 : ZVT_ERROR_FIPS_NOT_SUPPORTED);
    EXPECT_EQ(codeOfInit(fipsOn + Settings{{ZVT_PQCDEMO_ENABLE, 1}}), ZVT_ERROR_FIPS_NOT_SUPPORTED);
}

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
    for (const std::string algorithm : {"AES-GCM", "SHA256", "HMAC", "RSA", "ECDSA", "DH", "ECDH", "HKDF", "TLS1-PRF", "RANDOM"})
        EXPECT_NE(map.find(algorithm + "   fips\n"), std::string::npos) << map;
    EXPECT_EQ(map.find("default"), std::string::npos) << map;
    const Environment ordinary(ZVT_CLIENT_SESSION, authority.trust);
    EXPECT_EQ(getText(ordinary.handle, ZVT_FACTORY_IMPL_MAP).find("fips"), std::string::npos);
}

// It takes no RSA key below 1024 bits, which the ordinary provider does.
TEST_F(FipsProvider, judgesTheSignaturesOfAChain) {
    const pki::Identity root =
        pki::makeAuthority("Weak Root", {.existingKey = {EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", std::size_t{768}), EVP_PKEY_free}});
    const ZVTASNx509Certificate anchor(text(root.der())), leaf(text(pki::makeLeaf("localhost", root).der()));
    ZVTKRYAlgorithmFactory factory;
    ZVTValidator validator;
    const auto anchors = std::make_shared<ZVTASNCertificateContainer>();
    anchors->push_back(anchor);
    validator.trustPoints = anchors;
    EXPECT_EQ(ZVTVALManager({validator}).validate(leaf), 0);
    validator.fipsFactory = factory.attachImpl(ZVTKRYAttachInfo::QORFIPS);
    EXPECT_EQ(ZVTVALManager({validator}).validate(leaf), ZVTError::Chain::badSignature);
}

// A module may say whether a block was padded well, or show it by its time. So the library judges by itself, and the module never sees the padding.
TEST_F(FipsProvider, leavesThePaddingOfKeyExchangesToTheLibrary) {
    ZVTKRYAlgorithmFactory factory;
    factory.attachImpl(ZVTKRYAttachInfo::QORFIPS);
    const ZVTKRYKeyPair pair = ZVTKRYUtility::generateKeyPair_RSA(2048);
    ASSERT_TRUE(ZVTKRYUtility::offersDecryptData_RSA(pair.getPrivateKey()));
    ZVTBuffer sent = ZVTKRYUtility::encryptData_RSAPKCS(pair.getPublicKey(), ZVTASNCBuffer(std::string_view("secret")));
    const ZVTBuffer block = ZVTKRYUtility::decryptData_RSA(pair.getPrivateKey(), sent, &factory);
    ASSERT_EQ(block.getLength(), 256u);
    EXPECT_EQ(ZVTASNCBuffer(block).sub(249, 7), hex("00736563726574"));
    sent.assignAt(9, sent[9] ^ 1);
    EXPECT_EQ(ZVTKRYUtility::decryptData_RSA(pair.getPrivateKey(), sent, &factory).getLength(), 256u) << "badly padded";
}

TEST_F(FipsProvider, talksToOpensslInBothRoles) {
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
