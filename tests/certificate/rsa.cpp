#include "certificate/rsa.h"

#include <gtest/gtest.h>

#include "certificate/keys.h"
#include "site.h"

namespace {

struct RsaOperations : testing::Test {
    const pki::Identity root = pki::makeAuthority("Root");
    Site site{pki::keyring({{pki::makeLeaf("rsa", root, {.key = pki::KeyKind::RSA}), "rsa"},
                            {pki::makeLeaf("pss", root, {.key = pki::KeyKind::RSAPSS}), "pss"}},
                           {root}),
              true};
    const ZVTBuffer hash = ZVTBuffer(text("0123456789abcdef0123456789abcdef0123"));

    void SetUp() override { ASSERT_EQ(cms_setSSLKey("rsa", 1, site.handle()), 0); }
    ZVTKRYKey ownPublicKey() { return site.handle().localKeyRecord->GetPublicKey(); }
};

TEST_F(RsaOperations, WhatOneSideDoesTheOtherUndoes) {
    ZVTBuffer made, back;
    EXPECT_EQ(cms_encryptData_RSAPKCS(site.context(), ownPublicKey(), hash, made), 0);
    EXPECT_EQ(cms_decryptDataWithPrivate_RSAPKCS(site.handle(), false, made, back), 0);
    EXPECT_TRUE(back == hash);
    zvtsslData stream(text("old"));
    stream.read(2);
    EXPECT_EQ(cms_decryptDataWithPrivate_RSAPKCS(site.handle(), false, made, stream), 0);
    EXPECT_EQ(stream.getPosition(), 0U);
    EXPECT_TRUE(stream.getBuffer() == hash);

    EXPECT_EQ(cms_encryptDataWithPrivate_RSAPKCS(site.handle(), hash, made), 0);
    EXPECT_EQ(cms_decryptData_RSAPKCS(site.context(), ownPublicKey(), made, back), 0);
    EXPECT_TRUE(back == hash) << "no DigestInfo around it";

    bool verified = false;
    EXPECT_EQ(cms_signDataWithPrivate_MD5WithRSA(site.handle(), hash, made), 0);
    EXPECT_EQ(cms_verifyData_MD5WithRSA(site.context(), ownPublicKey(), hash, made, verified), 0);
    EXPECT_TRUE(verified);
    EXPECT_EQ(cms_verifyData_MD5WithRSA(site.context(), ownPublicKey(), text("other"), made, verified), 0);
    EXPECT_FALSE(verified);
}

TEST_F(RsaOperations, TheAnnouncedShortKeyDecrypts) {
    ZVTBuffer encrypted, back(text("old"));
    EXPECT_NE(cms_decryptDataWithPrivate_RSAPKCS(site.handle(), true, encrypted, back), 0) << "none was announced";
    EXPECT_TRUE(back == text("old"));

    const auto pair = site.handle().temporaryRsaKey = std::make_shared<ZVTRSATempKeyPair>(nullptr);
    ZVTKRYKey received;
    ASSERT_EQ(cms_createPublicKey(ZVTASNCBuffer(pair->parameters).sub(2, 64), ZVTASNCBuffer(pair->parameters).sub(68, 3), received), 0);
    EXPECT_EQ(cms_encryptData_RSAPKCS(site.context(), received, hash, encrypted), 0);
    EXPECT_EQ(cms_decryptDataWithPrivate_RSAPKCS(site.handle(), true, encrypted, back), 0);
    EXPECT_TRUE(back == hash);
}

TEST_F(RsaOperations, KeysForPssMakeNoOtherSignatures) {
    ASSERT_EQ(cms_setSSLKey("pss", 1, site.handle()), 0);
    ZVTBuffer signature;
    EXPECT_EQ(cms_encryptDataWithPrivate_RSAPKCS(site.handle(), hash, signature), -36);
    site.handle().localKeyRecord = nullptr;
    EXPECT_EQ(cms_encryptDataWithPrivate_RSAPKCS(site.handle(), hash, signature), -29);
}

}  // namespace
