#include <gtest/gtest.h>

#include <openssl/pkcs12.h>
#include <openssl/x509.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <iostream>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/crypto/utility.h"
#include "cms/store/contents.h"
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
        EXPECT_TRUE(first.isDefault && !other.isDefault) << "without a mark, the first key is the default";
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

// The usual command for such files, with its most common options.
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

    // The tool's output for such a file is a valid keyring.
    ASSERT_EQ(run("-name 'my server' -passout pass:secret"), 0);
    ASSERT_EQ(std::system(("openssl pkcs12 -in " + folder.path("t.p12") + " -passin pass:secret -passout pass:secret -out " + folder.path("t.pem") +
                           " 2>/dev/null")
                              .c_str()),
              0);
    const ZVTDBDataStore keyring(folder.path("t.pem"), secret);
    ASSERT_EQ(keyring.getKeyCertItems().size(), 1u);
    EXPECT_EQ(keyring.getKeyCertItems()[0].label, "my server");
}

// Whoever makes a file decides how much work its password takes. A file that demands too much must be refused at once.
using Scheme = std::shared_ptr<X509_ALGOR>;
enum class Derivation { pbkdf2, old, scrypt };

Scheme makeScheme(Derivation derivation, int rounds) {
    unsigned char salt[8] = {1}, iv[16] = {};
    switch (derivation) {
        case Derivation::pbkdf2:
            return {PKCS5_pbe2_set_iv(EVP_aes_256_cbc(), rounds, salt, sizeof salt, iv, NID_hmacWithSHA256), X509_ALGOR_free};
        case Derivation::old:
            return {PKCS5_pbe_set(NID_pbe_WithSHA1And3_Key_TripleDES_CBC, rounds, salt, sizeof salt), X509_ALGOR_free};
        default:
            return {PKCS5_pbe2_set_scrypt(EVP_aes_256_cbc(), salt, sizeof salt, iv, 1024, 8, static_cast<std::uint64_t>(rounds) / 100'000),
                    X509_ALGOR_free};
    }
}
X509_SIG* makeEncipheredKey(const Scheme& scheme) {
    X509_SIG* const key = X509_SIG_new();
    X509_ALGOR* algorithm = nullptr;
    ASN1_OCTET_STRING* bytes = nullptr;
    X509_SIG_getm(key, &algorithm, &bytes);
    X509_ALGOR_copy(algorithm, scheme.get());
    const unsigned char content[32] = {};
    ASN1_OCTET_STRING_set(bytes, content, sizeof content);
    return key;
}
template <class Encode, class Object>
std::string encode(Encode encode, const Object* object) {
    unsigned char* bytes = nullptr;
    const int length = encode(object, &bytes);
    const std::string der(reinterpret_cast<char*>(bytes), static_cast<std::size_t>(length));
    OPENSSL_free(bytes);
    return der;
}
std::string makeFile(STACK_OF(PKCS7) * safes, int macRounds) {
    const std::shared_ptr<PKCS12> file(PKCS12_init(NID_pkcs7_data), PKCS12_free);
    PKCS12_pack_authsafes(file.get(), safes);
    if (macRounds != 0)
        PKCS12_setup_mac(file.get(), macRounds, nullptr, 8, EVP_sha256());
    return encode(i2d_PKCS12, file.get());
}
// Files that need so many rounds for the keys, for the certificates, or for the MAC.
std::vector<std::string> makeFiles(const Scheme& scheme, int rounds) {
    const std::shared_ptr<STACK_OF(PKCS12_SAFEBAG)> bags(sk_PKCS12_SAFEBAG_new_null(),
                                                         [](auto* all) { sk_PKCS12_SAFEBAG_pop_free(all, PKCS12_SAFEBAG_free); });
    const auto freeSafes = [](auto* all) { sk_PKCS7_pop_free(all, PKCS7_free); };
    const std::shared_ptr<STACK_OF(PKCS7)> keys(sk_PKCS7_new_null(), freeSafes), certificates(sk_PKCS7_new_null(), freeSafes),
        nothing(sk_PKCS7_new_null(), freeSafes);
    sk_PKCS12_SAFEBAG_push(bags.get(), PKCS12_SAFEBAG_create0_pkcs8(makeEncipheredKey(scheme)));
    sk_PKCS7_push(keys.get(), PKCS12_pack_p7data(bags.get()));
    PKCS7* const enciphered = PKCS7_new();
    PKCS7_set_type(enciphered, NID_pkcs7_encrypted);
    PKCS7_ENC_CONTENT* const content = enciphered->d.encrypted->enc_data;
    X509_ALGOR_copy(content->algorithm, scheme.get());
    content->enc_data = ASN1_OCTET_STRING_new();
    ASN1_OCTET_STRING_set(content->enc_data, reinterpret_cast<const unsigned char*>("no bags, whatever comes of it..."), 32);
    sk_PKCS7_push(certificates.get(), enciphered);
    return {makeFile(keys.get(), 0), makeFile(certificates.get(), 0), makeFile(nothing.get(), rounds)};
}

TEST_F(PKCS12File, DemandsBearableWork) {
    for (const auto derivation : {Derivation::pbkdf2, Derivation::old, Derivation::scrypt}) {
        for (const auto& [rounds, error] : {std::pair{200'000, int{ZVTError::wrongPKCS12Password}}, {2'000'000'000, int{ZVTError::badFormat}}}) {
            const Scheme scheme = makeScheme(derivation, rounds);
            for (const std::string& file : makeFiles(scheme, rounds))
                EXPECT_EQ(errorOf([&] { return ZVTP12DataStore(folder.write("slow.p12", file), secret); }), error) << rounds;

            const std::shared_ptr<X509_SIG> key(makeEncipheredKey(scheme), X509_SIG_free);
            const ZVTString lines(ZVTKRYUtility::encodeData_BASE64(text(encode(i2d_X509_SIG, key.get()))));
            const std::string keyring = "-----BEGIN ENCRYPTED PRIVATE KEY-----\n" + lines + "\n-----END ENCRYPTED PRIVATE KEY-----\n";
            EXPECT_EQ(errorOf([&] { return ZVTDBDataStore(text(keyring), secret); }),
                      error == ZVTError::badFormat ? ZVTError::badFormat : ZVTError::wrongPassword);
        }
    }
    // An encrypted part without content must not cause a crash.
    const std::shared_ptr<STACK_OF(PKCS7)> safes(sk_PKCS7_new_null(), [](auto* all) { sk_PKCS7_pop_free(all, PKCS7_free); });
    PKCS7* const hollow = PKCS7_new();
    hollow->type = OBJ_nid2obj(NID_pkcs7_encrypted);
    sk_PKCS7_push(safes.get(), hollow);
    EXPECT_NE(errorOf([&] { return ZVTP12DataStore(folder.write("hollow.p12", makeFile(safes.get(), 0)), secret); }), 0);

    // Each key may be bearable alone, so the work for all keys of a file is added up.
    const Scheme slow = makeScheme(Derivation::pbkdf2, 10'000'000);
    ZVTPasswordWork work;
    int begun = 0;
    while (begun < 100 && errorOf([&] { return work.begin(slow.get()), 0; }) == 0)
        ++begun;
    EXPECT_EQ(begun, 5);
}

// On some systems, the ciphers of old files are in a separate package. Without it, no password works. The files are made here, and read by a new
// process that does not find the package. Once the package can be found, the same process must decipher the files. But the second
// one contains no real key, so its password still seems to be wrong.
TEST_F(PKCS12File, AMissingCipherIsNoWrongPassword) {
#if defined(ZVT_EMULATED)
    GTEST_SKIP() << "the emulator starts no further program of its kind";
#endif
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    constexpr const char* place = "ZVT_TEST_OLD_KEYS";
    if (std::getenv(place) == nullptr) {
        unsigned char salt[8] = {1};
        const Scheme scheme(PKCS5_pbe_set(NID_pbe_WithSHA1And40BitRC2_CBC, 2048, salt, sizeof salt), X509_ALGOR_free);
        const std::shared_ptr<X509_SIG> key(makeEncipheredKey(scheme), X509_SIG_free);
        folder.write("old.p12", pki::pkcs12(keys(), {root}, "secret", true));
        folder.write("old.pem", "-----BEGIN ENCRYPTED PRIVATE KEY-----\n" +
                                    ZVTString(ZVTKRYUtility::encodeData_BASE64(text(encode(i2d_X509_SIG, key.get())))) +
                                    "\n-----END ENCRYPTED PRIVATE KEY-----\n");
        setenv(place, folder.path("").c_str(), 1);
        setenv("OPENSSL_MODULES", "/nowhere", 1);
    }
    const auto openAll = [&] {
        const std::string files = std::getenv(place);
        std::ifstream lines(files + "old.pem");
        const std::string keyring{std::istreambuf_iterator<char>(lines), {}};
        for (int round = 0; round < 2; ++round) {
            std::cerr << errorOf([&] { return ZVTP12DataStore(ZVTString(files + "old.p12"), secret); }) << ' '
                      << errorOf([&] { return ZVTDBDataStore(text(keyring), secret); }) << ' ';
            unsetenv("OPENSSL_MODULES");
        }
        std::exit(0);
    };
    const std::string unreadable = std::to_string(ZVTError::badFormat) + " ", undeciphered = std::to_string(ZVTError::wrongPassword);
    EXPECT_EXIT(openAll(), testing::ExitedWithCode(0), unreadable + unreadable + "0 " + undeciphered);
    unsetenv(place);
    unsetenv("OPENSSL_MODULES");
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
        EXPECT_EQ(errorOf([&] { return ZVTDBDataStore(file, secret, true); }), *password != 0 ? 0 : ZVTError::wrongPassword)
            << "a strong store accepts only encrypted keys";
    }
    // The result of `cat key.pem cert.pem ca.pem` can also be read from memory, and with the line ends of another system.
    std::string plain = server.keyPEM() + server.certificatePEM() + root.certificatePEM(), other;
    for (char c : plain)
        other += c == '\n' ? std::string("\r\n") : std::string(1, c);
    for (const std::string& content : {plain, other}) {
        const auto store = std::make_unique<ZVTDBDataStore>(text(content), none);
        ASSERT_EQ(store->getKeyCertItems().size(), 1u);
        EXPECT_EQ(store->getKeyCertItems()[0].label, "localhost");
    }
}

// `cat server.pem chain.pem`, where the first file ends without a line break or the second begins with a byte-order mark.
TEST_F(Keyring, JoinedFiles) {
    const auto open = [](std::string pem) {
        pem.pop_back();
        return pem;
    };
    const std::string mark = "\xEF\xBB\xBF", key = server.keyPEM(), own = server.certificatePEM(), ca = root.certificatePEM(),
                      named = "Bag Attributes\n    friendlyName: own\n";
    for (const std::string& content :
         {open(key) + open(own) + ca, mark + key + own + ca, mark + named + key + own + ca, key + own + mark + ca,
          open(key) + mark + open(own) + "\r\n" + ca, open(key) + " " + open(own) + "\t" + ca, open(ca) + named + own + key}) {
        SCOPED_TRACE(content);
        const auto store = std::make_unique<ZVTDBDataStore>(text(content), none);
        ASSERT_EQ(store->getKeyCertItems().size(), 1u);
        EXPECT_EQ(store->getKeyCertItems()[0].label, content.find(named) == content.npos ? "localhost" : "own");
        EXPECT_EQ(store->getCertItems().size(), 1u);
    }
    // Any other text around a block is ignored.
    for (const std::string& content :
         {"note" + ca + own, "----------BEGIN CERTIFICATE-----\n" + own, open(own) + "note----------BEGIN X-----\n" + named,
          open(own) + "# note\n" + named, open(own) + named + "note\n"}) {
        SCOPED_TRACE(content);
        const auto store = std::make_unique<ZVTDBDataStore>(text(content), none);
        ASSERT_EQ(store->getCertItems().size(), 1u);
        EXPECT_EQ(store->getCertItems()[0].label, "localhost");
    }
}

TEST_F(Keyring, EachCertificateFindsTheFirstOfItsKeys) {
    std::vector<pki::Identity> identities;
    for (const pki::KeyKind kind : {pki::KeyKind::RSA, pki::KeyKind::RSAPSS, pki::KeyKind::P256, pki::KeyKind::P521})
        identities.push_back(pki::makeLeaf("kind " + std::to_string(identities.size()), root, {.key = kind}));
    identities.push_back(pki::makeLeaf("renewed", root, {.existingKey = identities[2].key}));
    std::string keys, certificates = root.certificatePEM();
    for (const pki::Identity& identity : identities) {
        certificates += identity.certificatePEM();
        keys.insert(0, "Bag Attributes\n    friendlyName: key " + std::to_string(&identity - identities.data()) + "\n" + identity.keyPEM());
    }
    const ZVTDBDataStore store(folder.write("keys.pem", certificates + keys), none);
    ASSERT_EQ(store.getKeyCertItems().size(), identities.size());
    EXPECT_EQ(store.getCertItems().size(), 1u);
    constexpr const char* labels[] = {"key 0", "key 1", "key 4", "key 3", "key 4"};
    for (std::size_t i = 0; i < identities.size(); ++i) {
        const ZVTKeyCertItem& item = store.getKeyCertItems()[i];
        EXPECT_EQ(item.label, labels[i]);
        EXPECT_TRUE(ZVTKRYUtility::checkKeyPair({ZVTKRYKey(item.certificate.subjectPublicKeyInfo()), item.privateKey})) << i;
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
    EXPECT_TRUE(items[1].label == "two" && !items[1].trusted && items[1].isDefault) << "the label and the mark are those of the key";
    EXPECT_TRUE(items[2].label == "Self" && items[2].trusted) << "a self-signed certificate is trusted";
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

// Both kinds of store must say what is wrong with a file, and no file may cause a crash.
TEST_F(Keyring, WrongFiles) {
    const std::string whole = server.certificatePEM();
    struct {
        ZVTString file;
        int keyring, pkcs12;
    } const rows[] = {
        {folder.path("missing"), ZVTError::fileNotFound, ZVTError::fileNotFound},
        {folder.path(""), ZVTError::fileIO, ZVTError::fileIO},
        {"/dev/zero", ZVTError::badFormat, ZVTError::badFormat},  // never ends, and must be given up in linear time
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
    ASSERT_EQ(std::system(("touch -d 2040-01-01 " + file).c_str()), 0);  // such dates need 64 bits
    EXPECT_EQ(ZVTUtility::readStashFile(file).getPassword(), text("secret word"));
    EXPECT_EQ(errorOf([&] { return ZVTUtility::readStashFile(folder.path("missing")); }), ZVTError::fileNotFound);
}
}  // namespace
