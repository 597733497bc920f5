// Keys of ML-DSA in key files and in certificate paths.

#include <gtest/gtest.h>
#include <openssl/pkcs12.h>

#include "answers.h"
#include "cms/crypto/libcrypto.h"
#include "cms/store/datastore.h"
#include "cms/trust/validation.h"
#include "support/latticepki.h"

namespace {
using namespace ZVTKRYUtility;
using pki::bothForms, pki::expandedForm, pki::Holder;

// Shares one ML-DSA-65 key among the tests: seed and expanded are two forms of the private key
// that belongs to leaf, and root is the issuer of leaf. The helpers take a key through a store, or
// a certificate through the validator, and leave the tests to vary the input.
struct LatticeKeys : testing::Test {
    const ZVTASNx509Certificate root{decodeData_BASE64(text(answers::root))}, leaf{decodeData_BASE64(text(answers::leaf))};
    const ZVTBuffer seed = hex("202122232425262728292a2b2c2d2e2f303132333435363738393a3b3c3d3e3f");
    // Computed from seed, so it must stay declared after it; members are initialised in order of
    // declaration.
    const ZVTBuffer expanded = mldsa::PrivateKey::fromSeed(*pki::mlDsa65, seed)->encode();
    const ZVTPasswordEncryptor password{text("secret")};

    static ZVTKRYKey keyOf(ZVTASNCBuffer form) { return pki::latticeKey(*pki::mlDsa65, form); }
    static ZVTBuffer changed(ZVTBuffer bytes, unsigned index, unsigned char bits = 1) {
        bytes.assignAt(index, bytes[index] ^ bits);
        return bytes;
    }
    std::unique_ptr<ZVTDataStore> keyring(ZVTASNCBuffer form) const {
        return std::make_unique<ZVTDBDataStore>(text(Holder{{}, keyOf(form), leaf}.keyringEntry("mine")), password);
    }
    // Shows that the stored private key fits the certificate by signing with one and verifying
    // with the other. A failed ASSERT leaves only this helper, but it does so before element 0 of
    // an empty list is touched.
    void expectKeyOfLeaf(const ZVTDataStore& store) const {
        ASSERT_EQ(store.getKeyCertItems().size(), 1U);
        const ZVTBuffer signature = signData_SHA256WithDilithium(store.getKeyCertItems()[0].privateKey, text("data"));
        EXPECT_TRUE(verifyData_SHA256WithDilithium(ZVTKRYKey(leaf), text("data"), signature));
    }
    // Returns the validator's status, 0 for a valid path. Only anchor becomes a trust point; the
    // certificates in sent are merely offered as helpers for building the path.
    static int judge(const ZVTASNx509Certificate& anchor, const ZVTASNx509Certificate& endEntity, const std::vector<Holder>& sent = {}) {
        ZVTASNCertificateContainer anchors, helpers;
        anchors.push_back(anchor);
        for (const Holder& holder : sent)
            helpers.push_back(holder.certificate);
        ZVTValidator validator;
        validator.trustPoints = std::make_shared<const ZVTASNCertificateContainer>(anchors);
        return ZVTVALManager({validator}).validate(endEntity, &helpers);
    }
};

TEST_F(LatticeKeys, SignTheHashOfTheDataWithFreshRandomness) {
    const ZVTKRYKey key = keyOf(pki::seedForm(seed));
    const ZVTBuffer signature = signData_SHA256WithDilithium(key, text("data"));
    // The message handed to ML-DSA is the 32-byte SHA-256 hash, so a direct verification must be
    // given the hash and not the data.
    EXPECT_TRUE(mldsa::PrivateKey::fromSeed(*pki::mlDsa65, seed)->publicKey().verify(digestData_SHA256(text("data")), signature));
    EXPECT_FALSE(signature == signData_SHA256WithDilithium(key, text("data")));
    EXPECT_FALSE(verifyData_SHA256WithDilithium(ZVTKRYKey(leaf), text("date"), signature));
    EXPECT_FALSE(verifyData_SHA256WithDilithium(ZVTKRYKey(root), text("data"), signature));
    // The right algorithm without a private half fails in the signing itself, while a key of the
    // wrong algorithm, as below, is refused as badKey.
    EXPECT_EQ(errorOf([&] { return signData_SHA256WithDilithium(ZVTKRYKey(leaf), text("data")); }), ZVTError::cryptoFailed);
    EXPECT_EQ(errorOf([&] { return signData_ECDSAWithSHA256(key, text("data")); }), ZVTError::badKey);
    const ZVTKRYKey classical = pki::reissue(pki::makeAuthority("Curve"), pki::keyOfDraft).key;
    EXPECT_EQ(errorOf([&] { return signData_SHA256WithDilithium(classical, text("data")); }), ZVTError::badKey);
}

TEST_F(LatticeKeys, LoadFromAKeyringInEachForm) {
    for (const ZVTBuffer& form : {pki::seedForm(seed), expandedForm(expanded), bothForms(seed, expanded)})
        expectKeyOfLeaf(*keyring(form));
    // A sound key that does not match its certificate is left out without an error, unlike the
    // malformed keys below, which make loading fail.
    EXPECT_TRUE(keyring(pki::seedForm(changed(seed, 0)))->getKeyCertItems().empty()) << "the key does not belong to the certificate";

    // The expanded form holds two 32-byte values, then the 64-byte hash of the public key from 64,
    // the secret vectors from 128, and t0 at the end. One changed bit keeps the length right, so a
    // length check alone would not notice it.
    const unsigned inTr = 64, inS1 = 128, inT0 = expanded.getLength() - 1;
    for (const ZVTBuffer& form :
         {pki::seedForm(text("short")), expandedForm(seed), bothForms(changed(seed, 0), expanded), expandedForm(changed(expanded, inTr)),
          expandedForm(changed(expanded, inS1)), expandedForm(changed(expanded, inT0))})
        EXPECT_EQ(errorOf([&] { return keyring(form); }), ZVTError::badKey);
}

TEST_F(LatticeKeys, LoadFromAPKCS12File) {
    const ZVTBuffer der = keyOf(bothForms(seed, expanded)).getKeyBlob();
    const unsigned char* at = der.getValue();
    const ZVTOwned<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> info(d2i_PKCS8_PRIV_KEY_INFO(nullptr, &at, static_cast<long>(der.getLength())));
    STACK_OF(PKCS12_SAFEBAG)* bags = nullptr;
    STACK_OF(PKCS7)* safes = nullptr;
    PKCS12_add_cert(&bags, leaf.getX509());
    // The key bag is encrypted by itself, while the -1 in PKCS12_add_safe leaves the safe around
    // it unencrypted. Encrypting makes a new structure, so info still owns the plain key.
    sk_PKCS12_SAFEBAG_push(bags, PKCS12_SAFEBAG_create_pkcs8_encrypt(NID_aes_256_cbc, "secret", -1, nullptr, 0, 1, info.get()));
    PKCS12_add_safe(&safes, bags, -1, 0, nullptr);
    const ZVTOwned<PKCS12, PKCS12_free> file(PKCS12_add_safes(safes, 0));
    // PKCS12_add_safes has encoded the contents into file by now, so both stacks are still ours to
    // free.
    sk_PKCS7_pop_free(safes, PKCS7_free);
    sk_PKCS12_SAFEBAG_pop_free(bags, PKCS12_SAFEBAG_free);
    // The MAC covers the encoded safes and therefore has to be set after they are in place.
    ASSERT_EQ(PKCS12_set_mac(file.get(), "secret", -1, nullptr, 0, 1, EVP_sha256()), 1);

    const pki::Folder folder;
    const std::string path = folder.path("keys.p12");
    // The temporary BIO is freed at the end of this statement, which flushes and closes the file
    // before the store opens it.
    ASSERT_EQ(i2d_PKCS12_bio(ZVTOwned<BIO, BIO_free>(BIO_new_file(path.c_str(), "wb")).get(), file.get()), 1);
    expectKeyOfLeaf(ZVTP12DataStore(path, password));
}

TEST_F(LatticeKeys, TheChainOfAnotherImplementationValidatesUntilABitChanges) {
    EXPECT_EQ(judge(root, leaf), 0);
    EXPECT_TRUE(isSelfSigned(root));
    EXPECT_TRUE(isSignedBy(leaf, root));
    // Both offsets fall inside long raw values, the public key near the front and the signature at
    // the end, so the DER structure survives and the failure comes from the signature check.
    const unsigned inKey = 1000, inSignature = leaf.getDER().getLength() - 1000;
    for (const unsigned index : {inKey, inSignature})
        EXPECT_EQ(judge(root, ZVTASNx509Certificate(changed(leaf.getDER(), index))), ZVTError::Chain::badSignature);
    EXPECT_EQ(judge(ZVTASNx509Certificate(changed(root.getDER(), inKey)), leaf), ZVTError::Chain::badSignature);
}

TEST_F(LatticeKeys, PathsAreHeldToTheUsualRules) {
    using namespace ZVTError::Chain;
    struct Row {
        int status;
        pki::Options middle, leaf;
    };
    // Each row after the first breaks one rule, in the middle or the leaf, and names the status
    // expected for it. The name constraint fails because the leaf is made for bad.example.
    const Row rows[] = {
        {0, {}, {}},
        {expired, {}, {.fromDays = -10, .toDays = -1}},
        {notYetValid, {.fromDays = 1}, {}},
        {issuerIsNoAuthority, {.extensions = {{"basicConstraints", "critical,CA:FALSE"}, {"keyUsage", ""}}}, {}},
        {keyMayNotSign, {.extensions = {{"keyUsage", "critical,cRLSign"}}}, {}},
        {nameNotPermitted, {.extensions = {{"nameConstraints", "critical,permitted;DNS:good.example"}}}, {}},
        {unknownCriticalExtension, {}, {.extensions = {{"1.2.3.4", "critical,DER:0500"}}}},
    };
    // The two orders alternate the key kinds, so an ML-DSA issuer signs for a key of the other
    // kind and the reverse.
    const mldsa::Parameters* const keys[][3] = {{pki::keyOfDraft, pki::mlDsa44, pki::keyOfDraft}, {pki::mlDsa44, pki::keyOfDraft, pki::mlDsa44}};
    for (const auto& [ofRoot, ofMiddle, ofLeaf] : keys) {
        const Holder top = pki::reissue(pki::makeAuthority("Root"), ofRoot);
        for (const Row& row : rows) {
            // The issuer is passed twice: its draft when the new draft is made, and its holder
            // when the certificate is reissued. Hence the order top, middle, end.
            const Holder middle = pki::reissue(pki::makeAuthority("Middle", row.middle, &top.draft), ofMiddle, &top);
            const Holder end = pki::reissue(pki::makeLeaf("bad.example", middle.draft, row.leaf), ofLeaf, &middle);
            EXPECT_EQ(judge(top.certificate, end.certificate, {middle}), row.status);
        }
    }
}
}  // namespace
