// Own keys: what a key record holds, and which one a connection gets.

#include <gtest/gtest.h>

#include "certificate/keys.h"
#include "certificate/testers.h"
#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/crypto/utility.h"
#include "site.h"
#include "state/environment/chains.h"
#include "zvtssl.h"

namespace {

// Joins the certificate of one identity with the private key of another. Passing the same identity
// twice gives a matching pair, and two different ones give a record whose key does not fit.
ZVTKeyCertItem itemOf(const pki::Identity& identity, const pki::Identity& keyOwner) {
    ZVTKeyCertItem item;
    item.certificate = ZVTASNx509Certificate(text(identity.der()));
    // The private key takes the way through a keyring file, which is written, read back and
    // searched for its first item. The folder is declared before the store, so it outlives it.
    const pki::Folder folder;
    const ZVTDBDataStore store(folder.write("k.pem", pki::keyring({{keyOwner, "k"}}, {})), ZVTPasswordEncryptor());
    item.privateKey = store.getKeyCertItems().at(0).privateKey;
    return item;
}

// Builds a manager with a single validator. The anchors are where a path may end, while the others
// only help to find the way there and are not trusted themselves.
ZVTVALManager trusting(std::initializer_list<pki::Identity> anchors, std::initializer_list<pki::Identity> others = {}) {
    const auto list = [](std::initializer_list<pki::Identity> identities) {
        auto certificates = std::make_shared<ZVTASNCertificateContainer>();
        for (const pki::Identity& identity : identities)
            certificates->emplace_back(text(identity.der()));
        return certificates;
    };
    ZVTValidator validator;
    validator.trustPoints = list(anchors);
    validator.intermediates = list(others);
    return ZVTVALManager({validator});
}

struct KeyRecords : testing::Test {
    const ZVTKRYAlgorithmFactory factory;
    // The root must be declared before the middle authority, which is signed with it. The 100 days
    // make the middle one expire before the root, which the check of caNotAfter relies on.
    const pki::Identity root = pki::makeAuthority("Root"), middle = pki::makeAuthority("Middle", {.toDays = 100}, &root);

    // Runs the step that fills in the chain and the status of a new record. The record keeps plain
    // pointers: the factory lives as long as the fixture, but the manager may end with the calling
    // statement, so that pointer is cleared before the record is returned.
    std::unique_ptr<ZVTKeyRecord> complete(const pki::Identity& identity, const ZVTVALManager& manager) const {
        auto record = std::make_unique<ZVTKeyRecord>(itemOf(identity, identity), "label");
        record->init_dataStore(&manager, &factory);
        record->validationManager = nullptr;  // the manager may be a temporary object of the caller
        return record;
    }
};

TEST_F(KeyRecords, HoldTheChainUpToTheRoot) {
    const pki::Identity leaf = pki::makeLeaf("localhost", middle, {.key = pki::KeyKind::RSA});
    const auto record = complete(leaf, trusting({root}, {middle}));
    EXPECT_EQ(record->status, 0);
    // The stored chain starts with the leaf and includes the root, in the same form that chainOf()
    // writes.
    EXPECT_TRUE(record->certChain == chainOf({leaf, middle, root}));
    EXPECT_EQ(record->chainSubjects, (std::vector<ZVTString>{"CN=localhost", "CN=Middle", "CN=Root"}));
    EXPECT_EQ(record->keySizeInBits, 2048);
    EXPECT_EQ(ZVTVariantTime::compare(record->caNotAfter, ZVTASNx509Certificate(text(middle.der())).notAfter()), 0)
        << "the issuer that expires first counts";
    EXPECT_TRUE(record->getIsMyCertValid());
}

TEST_F(KeyRecords, ASelfSignedCertificateStandsAlone) {
    const auto record = complete(root, trusting({root}));
    EXPECT_EQ(record->status, 0);
    EXPECT_TRUE(record->certChain == chainOf({root}));
    // Without an issuer there is no date to hold, so the field still equals a default time.
    EXPECT_EQ(ZVTVariantTime::compare(record->caNotAfter, {}), 0);
    EXPECT_TRUE(record->getIsMyCertValid());
}

TEST_F(KeyRecords, SayWhyTheyCannotBeUsed) {
    // The middle authority is not handed over here, so the path from the leaf stops before the
    // root.
    EXPECT_EQ(complete(pki::makeLeaf("a", middle), trusting({root}))->status, Code::validationFailed) << "no path to a trusted root";

    const pki::Identity leaf = pki::makeLeaf("a", root);
    // Both leaves come from the trusted root, so the path is fine and only the mismatch of key and
    // certificate can cause the failure.
    ZVTKeyRecord swapped(itemOf(leaf, pki::makeLeaf("b", root)), "label");
    // The manager is a named object here and outlives its use, so this record needs no clearing of
    // the pointer as in complete().
    const ZVTVALManager manager = trusting({root});
    swapped.init_dataStore(&manager, &factory);
    EXPECT_EQ(swapped.status, Code::validationFailed) << "the key of another certificate";
}

TEST_F(KeyRecords, AreCompleteAlsoWhenOutOfDate) {
    // Dates do not affect the status. They are asked for separately with getIsMyCertValid(), so an
    // expired certificate still gets a complete record.
    const auto expired = complete(pki::makeLeaf("a", root, {.fromDays = -10, .toDays = -1}), trusting({root}));
    EXPECT_EQ(expired->status, 0);
    EXPECT_FALSE(expired->getIsMyCertValid());
    const pki::Identity old = pki::makeAuthority("Old", {.fromDays = -10, .toDays = -1}, &root);
    // Here the issuer has expired but the leaf has not, and only the dates of the leaf decide.
    const auto underOld = complete(pki::makeLeaf("a", old), trusting({root}, {old}));
    EXPECT_EQ(underOld->status, 0);
    EXPECT_TRUE(underOld->getIsMyCertValid()) << "the peer judges the issuers";
}

TEST_F(KeyRecords, NoPasswordIsNotAnEmptyOne) {
    const ZVTKeyCertItem item = itemOf(root, root);
    // A record without a password refuses even the empty string. The next line sets an empty
    // password, and then the same string is right.
    EXPECT_FALSE(ZVTKeyRecord(item, "k").getIsPasswordValid(""));
    EXPECT_TRUE(ZVTKeyRecord(item, "k", ZVTPasswordEncryptor(text(""))).getIsPasswordValid(""));
    const ZVTKeyRecord record(item, "k", ZVTPasswordEncryptor(text("secret")));
    EXPECT_TRUE(record.getIsPasswordValid("secret"));
    // One character less and one more: a comparison that stops at the end of the shorter string
    // would accept one of them.
    EXPECT_FALSE(record.getIsPasswordValid("secre"));
    EXPECT_FALSE(record.getIsPasswordValid("secrets"));
}

// ---- Which key a connection gets ----

struct OwnKey : testing::Test {
    const pki::Identity root = pki::makeAuthority("Root");
    // The three keys stand for the cases of the tests below: usable, past its date, and issued by
    // an authority that the keyring does not trust.
    const pki::Identity good = pki::makeLeaf("good", root), expired = pki::makeLeaf("expired", root, {.fromDays = -10, .toDays = -1}),
                        orphan = pki::makeLeaf("orphan", pki::makeAuthority("Unknown"));
    // The keyring is protected with "secret", so a Site that reads it has to be given the same
    // password.
    const std::string keyring = pki::keyring({{good, "good"}, {expired, "expired"}, {orphan, "orphan"}}, {root}, "secret");
};

TEST_F(OwnKey, ServersNeedAKeyThatCanBeUsedAndClientsDoNot) {
    Site site(keyring, true, "secret");
    const struct {
        const char* label;
        int asServer, asClient;
    } cases[] = {{"good", 0, 0}, {"expired", Code::outOfDate, 0}, {"orphan", Code::validationFailed, 0}, {"none", Code::noSuchLabel, 0}};
    // For a server the result is the problem of the key. For a client it is 0 in every row, even
    // for an unknown label, because a client can go on without a certificate.
    for (const auto& row : cases) {
        EXPECT_EQ(cms_setSSLKey(row.label, KeyRole::server, site.handle()), row.asServer) << row.label;
        EXPECT_EQ(cms_setSSLKey(row.label, KeyRole::client, site.handle()), row.asClient) << row.label;
    }
    // The last row asked for a label that does not exist, so no key is set now. That is no error:
    // the call returns 0 with an empty chain.
    ZVTASNCBuffer chain;
    EXPECT_EQ(cms_getMyCertChain(site.handle(), chain), 0);
    EXPECT_TRUE(chain.empty());

    ASSERT_EQ(cms_setSSLKey("good", KeyRole::server, site.handle()), 0);
    cms_getMyCertChain(site.handle(), chain);
    EXPECT_TRUE(chain == chainOf({good, root}));
    std::uint32_t type = 0, hash = 0, size = 0;
    // Starts as true, so the expected false must really have been written by the call.
    bool sha3 = true;
    ZVTASNECParameters curve;
    ZVTASNx509Extensions extensions;
    site.handle().getLocalCertificateSignatureInfo(hash, sha3, type, size, curve, extensions);
    EXPECT_EQ(std::tuple(hash, sha3, type, size), std::tuple(4U, false, 3U, 256U));
    EXPECT_TRUE(curve.namedCurve == ZVTASNOID::VALUE_EC_NamedCurve_secp256r1);
}

// The callbacks are plain functions without captures, so they report through these variables. The
// test sets them back before use.
int expiredCalls, pendingDays;

TEST_F(OwnKey, ExpiryIsReported) {
    const pki::Identity soon = pki::makeLeaf("soon", root, {.toDays = 10});
    Site site(pki::keyring({{soon, "soon"}, {expired, "expired"}}, {root}), true);
    site.connection->certExpiryCallback = [](void*, const char* label) {
        // Counts only calls that name the right label, so the number checks the argument too.
        expiredCalls += std::string(label) == "expired";
        throw 1;  // the library must catch what a callback throws
    };
    site.connection->certPendingExpiryCallback = [](void*, const char*, int days) { pendingDays = days; };
    site.connection->certPendingExpiryDays = 30;
    expiredCalls = pendingDays = 0;
    EXPECT_EQ(cms_setSSLKey("expired", KeyRole::server, site.handle()), Code::outOfDate);
    EXPECT_EQ(expiredCalls, 1);
    // A certificate that has already expired leads to the expiry callback alone, not to the
    // warning beforehand.
    EXPECT_EQ(pendingDays, 0);
    EXPECT_EQ(cms_setSSLKey("soon", KeyRole::server, site.handle()), 0);
    EXPECT_EQ(expiredCalls, 1);
    // A little time has passed since the certificate was made, so slightly less than 10 days
    // remain. Rounded down this gives 9, and without a measurable delay 10.
    EXPECT_TRUE(pendingDays == 9 || pendingDays == 10) << pendingDays;
    // The warning period and the recorded result are cleared together, so a callback that still
    // ran would show up as 9 or 10.
    site.connection->certPendingExpiryDays = pendingDays = 0;
    EXPECT_EQ(cms_setSSLKey("soon", KeyRole::server, site.handle()), 0);
    EXPECT_EQ(pendingDays, 0) << "0 days switch the warning off";
}

TEST_F(OwnKey, PasswordsBelongToUsableKeys) {
    Site site(keyring, true, "secret");
    // The password of the keyring is also the one that its keys accept.
    EXPECT_EQ(cms_validatePassword(site.context(), "good", "secret"), 0);
    EXPECT_EQ(cms_validatePassword(site.context(), "good", "secreT"), Code::wrongPassword);
    EXPECT_EQ(cms_validatePassword(site.context(), "good", ""), Code::wrongPassword);
    // The right password does not help here: the state of the key decides, and its own code comes
    // back instead of wrongPassword.
    EXPECT_EQ(cms_validatePassword(site.context(), "expired", "secret"), Code::outOfDate);
    EXPECT_EQ(cms_validatePassword(site.context(), "orphan", "secret"), Code::validationFailed);
    EXPECT_EQ(cms_validatePassword(site.context(), "none", "secret"), Code::noSuchLabel);
}

TEST_F(OwnKey, AnotherCertificateEndsAResumption) {
    Site site(keyring, true, "secret");
    // Each call compares the current certificate with the digest in the session and stores the new
    // digest. That is why asking twice in a row gives true and then false.
    SSLLocalCertificateChangedTester changed(site.handle());
    EXPECT_FALSE(changed()) << "still no certificate, so no change";
    cms_setSSLKey("good", KeyRole::server, site.handle());
    EXPECT_TRUE(changed());
    EXPECT_FALSE(changed());
    EXPECT_EQ(site.handle().session->localCertificateDigest.getLength(), 32U);
    // The server is told that this key is out of date, but the key is set all the same. Otherwise
    // taking the key away below would not count as another change.
    cms_setSSLKey("expired", KeyRole::server, site.handle());
    EXPECT_TRUE(changed());
    site.handle().localKeyRecord = nullptr;
    EXPECT_TRUE(changed());
    EXPECT_TRUE(site.handle().session->localCertificateDigest.empty());
}

// ---- A callback chooses the client's key ----

int answer;
// These variables connect the test and the callback: the test sets the answer and the label to
// choose, and the callback records what it was offered.
std::string chosen;
std::vector<std::string> keysShown, authoritiesShown;

// Plays the application. It clears its records first, so that after a call they describe that call
// alone, and copies the texts because the test reads them after the handshake code has returned.
int chooseKey(void* soc) {
    auto& connection = *static_cast<SecureSocHandle*>(soc);
    EXPECT_TRUE(connection.inClientCertCallback);
    keysShown.clear();
    authoritiesShown.clear();
    for (const ssl_strList* node = connection.acceptableKeyLabels.get(); node != nullptr; node = node->next)
        keysShown.emplace_back(node->text);
    for (const ssl_strList* node = connection.acceptableCaNames.get(); node != nullptr; node = node->next)
        authoritiesShown.emplace_back(node->text);
    // The choice is made by writing a label into the settings of the connection. The return value
    // only says whether the choice holds.
    connection.settings.keyLabel = chosen;
    return answer;
}

// Makes one entry of the list of authorities in a server's certificate request: the DER of the
// name behind its length in two bytes, high byte first. A name of 300 bytes would start with 01
// 2c. The total length of the list is not included.
ZVTBuffer nameOf(const pki::Identity& authority) {
    const ZVTBuffer der = ZVTASNUtility::getDEREncoding(ZVTASNx509Certificate(text(authority.der())).subject());
    ZVTBuffer entry;
    entry.append(static_cast<unsigned char>(der.getLength() >> 8));
    entry.append(static_cast<unsigned char>(der.getLength()));
    entry.append(der);
    return entry;
}

TEST_F(OwnKey, TheApplicationChoosesTheClientsKey) {
    Site site(keyring, false, "secret");
    const ZVTBuffer names = nameOf(root);
    ASSERT_EQ(cms_setSSLKey("good", KeyRole::client, site.handle()), 0);
    EXPECT_EQ(cms_processServerIssuersList(site.handle(), names), 0);
    EXPECT_NE(site.handle().localKeyRecord, nullptr) << "without a callback, the key stays";

    site.environment->chains->clientCertCallback = chooseKey;
    const struct {
        int answer;
        const char* label;
        int result;
        bool hasKey;
    } cases[] = {{0, "good", 0, true},
                 {0, "none", 0, false},
                 {ZVT_ERROR_NO_CERTIFICATE, "good", 0, false},
                 {1, "good", Code::badCertificate, false},
                 {0, "expired", Code::outOfDate, true}};
    // The rows run on the same connection, so each starts with the key that the one before has
    // left. An unknown label and the answer "no certificate" both mean going on without a key.
    // Another nonzero answer is an error. An expired key gives an error too, but stays set.
    for (const auto& row : cases) {
        answer = row.answer;
        chosen = row.label;
        EXPECT_EQ(cms_processServerIssuersList(site.handle(), names), row.result) << row.answer << row.label;
        EXPECT_EQ(site.handle().localKeyRecord != nullptr, row.hasKey) << row.answer << row.label;
        // The flag must be cleared after failures as well, not just after a successful choice.
        EXPECT_FALSE(site.connection->inClientCertCallback);
    }
    EXPECT_EQ(authoritiesShown, std::vector<std::string>{"CN=Root"});
    // The orphan is not offered, since its issuer is not among the names the server sent. The
    // expired key is offered nevertheless.
    EXPECT_EQ(keysShown, (std::vector<std::string>{"expired", "good"}));

    answer = 0;
    chosen = "good";
    EXPECT_EQ(cms_processServerIssuersList(site.handle(), {}), 0) << "the server has named no authorities";
    // The list held two labels before, so being empty proves that the callback was called again
    // and shown none. Its choice still takes effect.
    EXPECT_TRUE(keysShown.empty());
    EXPECT_NE(site.handle().localKeyRecord, nullptr);
    // A marker that the callback would overwrite. Without its last byte the entry is shorter than
    // its length says, so the call has to fail before the application is asked.
    authoritiesShown = {"not asked"};
    EXPECT_EQ(cms_processServerIssuersList(site.handle(), ZVTASNCBuffer(names).sub(0, names.getLength() - 1)), Code::badDER);
    EXPECT_EQ(authoritiesShown, std::vector<std::string>{"not asked"});
}

TEST_F(OwnKey, ExportSuitesShareOneShortKey) {
    Site site(keyring, true, "secret");
    // The temporary pair is made only with a provider factory, as the end of the test shows.
    site.context().providerFactory = &site.context().algorithmFactory;
    const auto first = getTemporaryRsaKeyPair(site.context());
    ASSERT_TRUE(first);
    // The parameters are a modulus of 64 bytes and an exponent of 3 bytes, each behind a length of
    // two bytes: 2 + 64 + 2 + 3 = 71. The exponent's length therefore starts at offset 66.
    EXPECT_EQ(first->parameters.getLength(), 71U);
    EXPECT_TRUE(ZVTASNCBuffer(first->parameters).sub(0, 2) == hex("0040"));
    EXPECT_TRUE(ZVTASNCBuffer(first->parameters).sub(66, 5) == hex("0003010001"));
    EXPECT_EQ(getTemporaryRsaKeyPair(site.context()), first);
    // An expiry time of 1 counts as passed, so the next call makes a new pair instead of returning
    // the shared one.
    site.context().rsaTempKeyExpiry = 1;
    EXPECT_NE(getTemporaryRsaKeyPair(site.context()), first);
    site.context().providerFactory = nullptr;
    EXPECT_FALSE(getTemporaryRsaKeyPair(site.context()));
}

}  // namespace
