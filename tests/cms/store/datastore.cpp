#include <gtest/gtest.h>

#include <sys/stat.h>

#include <cstdlib>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/crypto/utility.h"
#include "cms/store/datastore.h"
#include "support/bytes.h"
#include "support/pki.h"

namespace {
const ZVTPasswordEncryptor secret(text("secret")), wrong(text("wrong")), none;

struct Fixture : testing::Test {
    pki::Folder folder;
    pki::Identity root = pki::makeAuthority("/C=DE/CN=Test Root");
    pki::Identity server = pki::makeLeaf("localhost", root), second = pki::makeLeaf("second", root, {.key = pki::KeyKind::RSA});

    void expectServerStore(const ZVTDataStore& store) const {
        ASSERT_EQ(store.getKeyCertItems().size(), 2u);
        ASSERT_EQ(store.getCertItems().size(), 1u);
        const ZVTKeyCertItem &first = store.getKeyCertItems()[0], &other = store.getKeyCertItems()[1];
        EXPECT_EQ(first.label, "my server");
        EXPECT_EQ(other.label, "other one");
        EXPECT_TRUE(first.isDefault && !other.isDefault) << "the first one, when none is marked";
        EXPECT_FALSE(first.trusted) << "an own certificate is no anchor";
        EXPECT_EQ(first.certificate.getDER(), text(server.der()));
        EXPECT_EQ(first.privateKey.getFormat(), ZVTKRYKey::pkcs8);
        EXPECT_TRUE(ZVTKRYUtility::checkKeyPair({ZVTKRYKey(first.certificate.subjectPublicKeyInfo()), first.privateKey}));
        EXPECT_EQ(store.getCertItems()[0].label, "Test Root") << "the common name, without a friendlyName";
        EXPECT_TRUE(store.getCertItems()[0].trusted);
    }
    std::vector<pki::Entry> keys() const { return {{server, "my server"}, {second, "other one"}}; }
};
using PKCS12File = Fixture;
using Keyring = Fixture;
using StashFile = Fixture;

TEST_F(PKCS12File, OldAndNewEncryption) {
    for (bool legacy : {false, true}) {
        const ZVTString file = folder.write("keys.p12", pki::pkcs12(keys(), {root}, "secret", legacy));
        const ZVTP12DataStore store(file, secret);
        expectServerStore(store);
        for (const ZVTPasswordEncryptor& password : {wrong, none})
            EXPECT_EQ(errorOf([&] { return ZVTP12DataStore(file, password); }), ZVTError::wrongPKCS12Password);
    }
}

// The command that everybody uses, with and without a password.
TEST_F(PKCS12File, MadeByTheOpensslTool) {
    const std::string key = folder.write("s.key", server.keyPEM()), certificate = folder.write("s.pem", server.certificatePEM()),
                      ca = folder.write("ca.pem", root.certificatePEM());
    const auto run = [&](const std::string& options) {
        return std::system(("openssl pkcs12 -export -inkey " + key + " -in " + certificate + " -certfile " + ca + " -out " + folder.path("t.p12") +
                            " " + options + " 2>/dev/null")
                               .c_str());
    };
    for (const char* options : {"-name server -passout pass:secret", "-name server -passout pass:secret -legacy", "-name server -passout pass:",
                                "-name server -passout pass:secret -nomac", "-name server -passout pass:secret -keypbe NONE -certpbe NONE"}) {
        SCOPED_TRACE(options);
        ASSERT_EQ(run(options), 0);
        const ZVTP12DataStore store(folder.path("t.p12"), std::string_view(options).ends_with("pass:") ? none : secret);
        ASSERT_EQ(store.getKeyCertItems().size(), 1u);
        EXPECT_EQ(store.getKeyCertItems()[0].label, "server");
        EXPECT_EQ(store.getCertItems().size(), 1u);
    }
    ASSERT_EQ(run("-name server -passout pass:secret -nomac"), 0);
    EXPECT_EQ(errorOf([&] { return ZVTP12DataStore(folder.path("t.p12"), wrong); }), ZVTError::wrongPKCS12Password);

    // What the tool prints of such a file is a keyring.
    ASSERT_EQ(run("-name 'my server' -passout pass:secret"), 0);
    ASSERT_EQ(std::system(("openssl pkcs12 -in " + folder.path("t.p12") + " -passin pass:secret -passout pass:secret -out " + folder.path("t.pem") +
                           " 2>/dev/null")
                              .c_str()),
              0);
    const ZVTDBDataStore keyring(folder.path("t.pem"), secret);
    ASSERT_EQ(keyring.getKeyCertItems().size(), 1u);
    EXPECT_EQ(keyring.getKeyCertItems()[0].label, "my server");
}

TEST_F(PKCS12File, TruncatedAtEveryLength) {
    const std::string whole = pki::pkcs12({{server, "a"}}, {}, "secret");
    for (std::size_t length = 0; length < whole.size(); length += length < 64 ? 1 : 37)
        EXPECT_EQ(errorOf([&] { return ZVTP12DataStore(folder.write("cut.p12", whole.substr(0, length)), secret); }), ZVTError::badFormat) << length;
}

TEST_F(Keyring, FindsItsItems) {
    for (const char* password : {"", "secret"}) {
        const ZVTString file = folder.write("keys.pem", "any text\n" + pki::keyring(keys(), {root}, password));
        expectServerStore(ZVTDBDataStore(file, secret));
        EXPECT_EQ(errorOf([&] { return ZVTDBDataStore(file, wrong); }), *password != 0 ? ZVTError::wrongPassword : 0);
        EXPECT_EQ(errorOf([&] { return ZVTDBDataStore(file, secret, true); }), *password != 0 ? 0 : ZVTError::wrongPassword) << "strong";
    }
    // cat key.pem cert.pem ca.pem, from memory and with the line ends of another system
    std::string plain = server.keyPEM() + server.certificatePEM() + root.certificatePEM(), other;
    for (char c : plain)
        other += c == '\n' ? std::string("\r\n") : std::string(1, c);
    for (const std::string& content : {plain, other}) {
        const auto store = std::make_unique<ZVTDBDataStore>(text(content), none);
        ASSERT_EQ(store->getKeyCertItems().size(), 1u);
        EXPECT_EQ(store->getKeyCertItems()[0].label, "localhost");
    }
}

TEST_F(Keyring, Attributes) {
    const auto attributes = [](const char* lines) { return std::string("Bag Attributes\n") + lines; };
    const pki::Identity self = pki::makeAuthority("Self");
    const std::string content = attributes("    friendlyName: one\n    trusted: yes\n") + server.certificatePEM() + server.keyPEM() +  //
                                second.certificatePEM() + attributes("    friendlyName: two\n    default: yes\n") + second.keyPEM() +  //
                                attributes("    trusted: no\n") + root.certificatePEM() + self.certificatePEM() + self.keyPEM() +
                                pki::makeLeaf("x", root).keyPEM();
    const auto store = std::make_unique<ZVTDBDataStore>(text(content), none);
    ASSERT_EQ(store->getKeyCertItems().size(), 3u);
    const auto& items = store->getKeyCertItems();
    EXPECT_TRUE(items[0].label == "one" && items[0].trusted && !items[0].isDefault);
    EXPECT_TRUE(items[1].label == "two" && !items[1].trusted && items[1].isDefault) << "label and mark of the key";
    EXPECT_TRUE(items[2].label == "Self" && items[2].trusted) << "self-signed";
    ASSERT_EQ(store->getCertItems().size(), 1u);
    EXPECT_FALSE(store->getCertItems()[0].trusted);
}

TEST_F(Keyring, ParametersAndPreSharedKeys) {
    const auto block = [](const std::string& type, const char* base64) {
        return "-----BEGIN " + type + "-----\n" + base64 + "\n-----END " + type + "-----\n";
    };
    const std::string content = block("DH PARAMETERS", "MAYCAQsCAQI=") + "Bag Attributes\n    friendlyName: shared\n" +
                                block("PRE-SHARED KEY", "AAECAwQFBgcICQoLDA0ODw==") + block("PRE-SHARED KEY", "/w==");
    const auto store = std::make_unique<ZVTDBDataStore>(text(content), none);
    const auto blob = [&](const char* label, std::string_view oid) { return store->getExtensionBlob(label, oid).value_or(ZVTBuffer()); };
    EXPECT_EQ(blob("defaultDhParams", ZVTASNOID::VALUE_ZVT_DiffieHellmanParms), hex("300602010b020102"));
    EXPECT_EQ(blob("shared", ZVTASNOID::VALUE_ZVT_EncryptedSymmetricKey), hex("000102030405060708090a0b0c0d0e0f"));
    EXPECT_TRUE(blob("shared", ZVTASNOID::VALUE_ZVT_EncryptedSymmetricKey).isSensitiveData());
    EXPECT_EQ(blob("defaultPsk", ZVTASNOID::VALUE_ZVT_EncryptedSymmetricKey), hex("ff"));
    EXPECT_FALSE(store->getExtensionBlob("shared", ZVTASNOID::VALUE_ZVT_DSAParms));
}

TEST_F(Keyring, InitialPolicy) {
    const pki::Identity policies = pki::makeLeaf("policies", root, {.extensions = {{"certificatePolicies", "1.2.3.4"}}});
    const auto store = std::make_unique<ZVTDBDataStore>(text(root.certificatePEM() + policies.certificatePEM()), none);
    const auto found = ZVTUtility::FindInitialPolicyCert(*store, "policies");
    ASSERT_TRUE(found);
    EXPECT_EQ(ZVTASNCBuffer(found->extnValue), hex("300730050603"
                                                   "2a0304"));
    EXPECT_FALSE(ZVTUtility::FindInitialPolicyCert(*store, "Test Root"));
}

// Each kind of wrong file has its number, in both kinds of store, and none brings a crash.
TEST_F(Keyring, WrongFiles) {
    const std::string whole = server.certificatePEM();
    struct {
        ZVTString file;
        int keyring, pkcs12;
    } const rows[] = {
        {folder.path("missing"), ZVTError::fileNotFound, ZVTError::fileNotFound},
        {folder.path(""), ZVTError::fileIO, ZVTError::fileIO},
        {folder.write("empty", ""), ZVTError::badFormat, ZVTError::badFormat},
        {folder.write("text", "hello\nworld"), ZVTError::badFormat, ZVTError::badFormat},
        {folder.write("cut", whole.substr(0, whole.size() / 2)), ZVTError::badFormat, ZVTError::badFormat},
        {folder.write("p12", pki::pkcs12(keys(), {}, "secret")), ZVTError::badFormat, 0},
        {folder.write("damaged", "-----BEGIN CERTIFICATE-----\nMAUCAQECAQ==\n-----END CERTIFICATE-----\n"), ZVTError::badDER, ZVTError::badFormat},
        {folder.write("no base64", "-----BEGIN CERTIFICATE-----\n!!!!\n-----END CERTIFICATE-----\n"), ZVTError::cryptoFailed, ZVTError::badFormat},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(errorOf([&] { return ZVTDBDataStore(row.file, secret); }), row.keyring) << row.file;
        EXPECT_EQ(errorOf([&] { return ZVTP12DataStore(row.file, secret); }), row.pkcs12) << row.file;
    }
}

TEST_F(StashFile, MustBelongToTheUserAlone) {
    const ZVTString file = folder.write("keys.sth", "secret word\r\nnot this\n");
    struct {
        mode_t mode;
        int error;
    } constexpr rows[] = {{0600, 0}, {0640, 0}, {0400, 0}, {0644, ZVTError::unsafeFile}, {0620, ZVTError::unsafeFile}, {0602, ZVTError::unsafeFile}};
    for (const auto& row : rows) {
        chmod(file.c_str(), row.mode);
        EXPECT_EQ(errorOf([&] { return ZVTUtility::readStashFile(file); }), row.error) << std::oct << row.mode;
    }
    chmod(file.c_str(), 0600);
    EXPECT_EQ(ZVTUtility::readStashFile(file).getPassword(), text("secret word"));
    EXPECT_EQ(errorOf([&] { return ZVTUtility::readStashFile(folder.path("missing")); }), ZVTError::fileNotFound);
}
}  // namespace
