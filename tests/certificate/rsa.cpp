/*
 * Checks the RSA operations of the old handshakes by pairs: what is encrypted or signed with one
 * half of a key must come back with the other. The fixture selects an ordinary RSA key for a
 * server before each test, and ownKey() reads whichever key the handle holds at that moment. Tests
 * that switch to another key or take it away therefore change what the later calls work with.
 */
#include "certificate/rsa.h"

#include <gtest/gtest.h>

#include "certificate/keys.h"
#include "cms/crypto/utility.h"
#include "site.h"

namespace {

struct RsaOperations : testing::Test {
    const pki::Identity root = pki::makeAuthority("Root");
    Site site{pki::keyring({{pki::makeLeaf("rsa", root, {.key = pki::KeyKind::RSA}), "rsa"},
                            {pki::makeLeaf("pss", root, {.key = pki::KeyKind::RSAPSS}), "pss"}},
                           {root}),
              true};
    // 36 bytes are the length of an MD5 digest followed by a SHA-1 digest, 16 + 20, which is what
    // handshakes before TLS 1.2 sign.
    const ZVTBuffer hash = ZVTBuffer(text("0123456789abcdef0123456789abcdef0123"));

    void SetUp() override { ASSERT_EQ(cms_setSSLKey("rsa", KeyRole::server, site.handle()), 0); }
    // Needs a selected key, since the record is dereferenced without a check.
    const ZVTKeyRecord& ownKey() { return *site.handle().localKeyRecord; }
    ZVTKRYKey ownPublicKey() { return ownKey().GetPublicKey(); }
};

TEST_F(RsaOperations, WhatOneSideDoesTheOtherUndoes) {
    ZVTBuffer made;
    EXPECT_EQ(cms_encryptData_RSAPKCS(site.context(), ownPublicKey(), hash, made), 0);
    EXPECT_TRUE(ZVTKRYUtility::decryptData_RSAPKCS(ownKey().GetPrivateKey(), made) == hash);

    made = ownKey().RSAPKCS1_EncryptWithPrivate(hash);
    EXPECT_TRUE(ZVTKRYUtility::decryptData_RSAPKCS(ownPublicKey(), made) == hash) << "the hash is signed without a DigestInfo";

    bool verified = false;
    EXPECT_EQ(cms_signDataWithPrivate_MD5WithRSA(site.handle(), hash, made), 0);
    EXPECT_EQ(cms_verifyData_MD5WithRSA(site.context(), ownPublicKey(), hash, made, verified), 0);
    EXPECT_TRUE(verified);
    // A wrong signature is not an error of the call: it returns 0 and reports the result in the
    // flag, so callers must look at both.
    EXPECT_EQ(cms_verifyData_MD5WithRSA(site.context(), ownPublicKey(), text("other"), made, verified), 0);
    EXPECT_FALSE(verified);
}

TEST_F(RsaOperations, TheAnnouncedShortKeyDecrypts) {
    ZVTBuffer encrypted;
    const auto pair = std::make_shared<ZVTRSATempKeyPair>(nullptr);
    ZVTKRYKey received;
    // Skips the two length fields: the modulus fills bytes 2 to 65 and the exponent bytes 68 to
    // 70. The public key is thus rebuilt from what a peer would receive.
    ASSERT_EQ(cms_createPublicKey(ZVTASNCBuffer(pair->parameters).sub(2, 64), ZVTASNCBuffer(pair->parameters).sub(68, 3), received), 0);
    EXPECT_EQ(cms_encryptData_RSAPKCS(site.context(), received, hash, encrypted), 0);
    EXPECT_TRUE(ZVTKRYUtility::decryptData_RSAPKCS(pair->privateKey, encrypted) == hash);
}

TEST_F(RsaOperations, KeysForPssMakeNoOtherSignatures) {
    ASSERT_EQ(cms_setSSLKey("pss", KeyRole::server, site.handle()), 0);
    ZVTBuffer signature;
    // The key is RSA, but restricted to PSS, so this signature fails as an operation. Without a
    // key the code is a different one.
    EXPECT_EQ(cms_signDataWithPrivate_MD5WithRSA(site.handle(), hash, signature), Code::cryptoFailed);
    site.handle().localKeyRecord = nullptr;
    EXPECT_EQ(cms_signDataWithPrivate_MD5WithRSA(site.handle(), hash, signature), Code::internal);
}

}  // namespace
