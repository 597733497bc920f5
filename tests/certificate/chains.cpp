// Lists of certificates, and the testers that examine them.

#include <gtest/gtest.h>

#include "certificate/testers.h"
#include "site.h"

namespace {

// Made at the first call and then kept, so all leaves from leafWith have the same issuer.
const pki::Identity& root() {
    static const pki::Identity made = pki::makeAuthority("Test Root");
    return made;
}

pki::Identity leafWith(const pki::Options& options) {
    return pki::makeLeaf("localhost", root(), options);
}

// Takes the list by value, so the options set here do not reach the caller's list. The count comes
// from decoding the written bytes again.
unsigned encodedCount(SSLCertificateList list, bool includeChain, bool includeRoot) {
    list.includeChain = includeChain;
    list.includeRoot = includeRoot;
    ZVTBuffer out;
    list.encode(out);
    return SSLCertificateList(out).count();
}

TEST(CertificateList, WritesWhatItsOptionsSay) {
    const pki::Identity middle = pki::makeAuthority("Middle", {}, &root()), leaf = pki::makeLeaf("a", middle);
    // Without the root, three certificates become two and two become one, but a lone leaf stays,
    // because it is no root. If includeChain is off, only the leaf is written, whatever
    // includeRoot says.
    const ZVTBuffer one = chainOf({leaf}), two = chainOf({leaf, root()}), three = chainOf({leaf, middle, root()});
    EXPECT_EQ(encodedCount(three, true, true), 3U);
    EXPECT_EQ(encodedCount(three, true, false), 2U);
    EXPECT_EQ(encodedCount(two, true, false), 1U);
    EXPECT_EQ(encodedCount(one, true, false), 1U);
    EXPECT_EQ(encodedCount(three, false, true), 1U);

    const SSLCertificateList list(three);
    EXPECT_TRUE(list.getCertificate(1).getDER() == text(middle.der()));
    // Indexes start at 0, so 3 is just past the end. That gives an absent certificate and no
    // exception.
    EXPECT_FALSE(list.getCertificate(3).is_present());
    EXPECT_TRUE(SSLCertificateTruncator(list).get() == one);

    ZVTBuffer untouched(text("x"));
    // An empty list writes nothing and does not clear the buffer, so the one byte remains.
    SSLCertificateList().encode(untouched);
    EXPECT_EQ(untouched.getLength(), 1U);
    EXPECT_TRUE(SSLCertificateTruncator(ZVTBuffer()).get().empty());
}

TEST(CertificateList, RefusesWhatIsCutShort) {
    ZVTBuffer chain = chainOf({root()});
    // Each entry begins with a length of three bytes. The cuts fall inside that length, right
    // behind it, and one byte before the end of the content.
    for (const unsigned length : {1U, 2U, 3U, chain.getLength() - 1})
        EXPECT_EQ(errorOf([&] { return SSLCertificateList(ZVTASNCBuffer(chain).sub(0, length)); }), Code::badMessage) << length;
    EXPECT_NE(errorOf([] { return SSLCertificateList(hex("000000")); }), 0) << "an entry without content";
    // The length of 2 is right, but the DER inside announces five bytes and has none.
    EXPECT_NE(errorOf([] { return SSLCertificateList(hex("0000023005")); }), 0) << "no DER";
}

TEST(CertificateTesters, KeyUsage) {
    using Tester = SSLCertificateKeyUsageTester;
    const struct {
        const char* usage;
        std::uint32_t wanted;
        bool passes;
    } cases[] = {
        {"", Tester::keyEncipherment, true},
        {"critical,keyCertSign", Tester::digitalSignature, false},
        {"critical,keyCertSign", Tester::keyEncipherment, false},
        {"digitalSignature,keyAgreement", Tester::digitalSignature, true},
        {"digitalSignature", Tester::keyEncipherment, false},
    };
    for (const auto& row : cases)
        EXPECT_EQ(Tester(chainOf({leafWith({.extensions = {{"keyUsage", row.usage}}})}), row.wanted)() != 0, row.passes) << row.usage;
}

TEST(CertificateTesters, Tls13RefusesOldSignatures) {
    const pki::Identity root = pki::makeAuthority("Root", {.key = pki::KeyKind::RSA, .hash = "SHA224"}),
                        old = pki::makeAuthority("Root", {.key = pki::KeyKind::RSA, .hash = "SHA224"}, &root);  // not a root, despite its names
    // The leaf has a SHA256 signature, but its issuer was signed with SHA224. The first flag asks
    // for a check of the leaf, and the second for a check of the certificates above it.
    const ZVTBuffer chain = chainOf({pki::makeLeaf("a", old, {.hash = "SHA256"}), old});
    EXPECT_TRUE(SSLCertificateTLS13CompliantTester(chain, true, false)());
    EXPECT_FALSE(SSLCertificateTLS13CompliantTester(chain, true, true)()) << "the signature on the issuer counts too";
    EXPECT_FALSE(SSLCertificateTLS13CompliantTester(chainOf({old}), true, false)());
    EXPECT_TRUE(SSLCertificateTLS13CompliantTester(chainOf({old}), false, true)());
    // The root signed itself with SHA224 as well, but as the last certificate it is exempt.
    EXPECT_TRUE(SSLCertificateTLS13CompliantTester(chainOf({pki::makeLeaf("a", root, {.hash = "SHA256"}), root}), true, true)());
    EXPECT_FALSE(SSLCertificateTLS13CompliantTester(chainOf({pki::makeLeaf("a", root, {.hash = "SHA256"}), root, root}), true, true)())
        << "only the last certificate may be a root";
}

TEST(CertificateTesters, KeySizes) {
    const ZVTBuffer chain = chainOf({leafWith({.key = pki::KeyKind::P256}), leafWith({.key = pki::KeyKind::RSA})});
    // The limit is inclusive: 2048 bits pass a limit of 2048 and fail one of 2049. The P-256 key
    // in front is skipped.
    EXPECT_TRUE(SSLCertificateMinRSAKeySizeTester(chain, 2048)());
    EXPECT_FALSE(SSLCertificateMinRSAKeySizeTester(chain, 2049)()) << "the second certificate has only 2048 bits";
    // A limit of 0 refuses nothing.
    EXPECT_TRUE(SSLCertificateMinRSAKeySizeTester(chain, 0)());
    EXPECT_TRUE(SSLCertificateMinRSAKeySizeTester(chainOf({leafWith({.key = pki::KeyKind::P256})}), 4096)()) << "the limit is for RSA keys";
    EXPECT_TRUE(SSLCertificateValidECPublicKeyTester(chain)());
}

TEST(CertificateTesters, MustStaple) {
    // Only status_request counts as a demand for a staple. The second version of that feature
    // alone does not.
    const auto demands = [](const char* features) {
        return hasTLSFeatureStatusRequest(ZVTASNx509Certificate(text(leafWith({.extensions = {{"tlsfeature", features}}}).der())));
    };
    EXPECT_TRUE(demands("status_request_v2,status_request"));
    EXPECT_FALSE(demands("status_request_v2"));
    EXPECT_FALSE(demands(""));
}

}  // namespace
