// An authority with a key of ML-DSA can revoke what it has issued.

#include <gtest/gtest.h>
#include <openssl/x509.h>

#include "cms/base/errors.h"
#include "cms/revocation/list.h"
#include "cms/trust/ocsp.h"
#include "support/latticepki.h"
#include "support/lists.h"

namespace {
using pki::element, pki::Holder, ZVTASNUtility::getDEREncoding;

// Checks that revocations signed with ML-DSA count when the right party signed them, both as OCSP
// answers and as lists. Ordinary drafts supply the data: the fields to be signed are cut out of a
// draft, wrapped in a new SEQUENCE and signed with the key of the signer under test. The result
// then goes to the code that judges it against the root. The root must be declared before the
// leaf, since members are initialized in that order and the leaf is issued by the root.
struct LatticeRevocation : testing::Test {
    const Holder root = pki::reissue(pki::makeAuthority("Root"), pki::mlDsa65);
    const Holder leaf = pki::reissue(pki::makeLeaf("localhost", root.draft), pki::mlDsa44, &root);

    // The fields that the signature of a draft covers.
    static std::string signedFields(ZVTASNCBuffer draft) {
        // Parses the outer SEQUENCE and then its first element, whose content is returned without
        // tag and length. Callers therefore wrap it in element(0x30, ...) again before they sign
        // it.
        ZVTASNElement whole, data;
        EXPECT_TRUE(whole.parse(draft) && data.parse(whole.content));
        return {data.content.begin(), data.content.end()};
    }
    static std::string encodedAlgorithm(const Holder& signer) {
        const ZVTBuffer der = getDEREncoding(pki::signatureAlgorithmOf(signer.key));
        return {ZVTASNCBuffer(der).begin(), ZVTASNCBuffer(der).end()};
    }
    Holder makeResponder(const mldsa::Parameters* set, const Holder& issuer, const char* purpose = "OCSPSigning") const {
        return pki::reissue(pki::makeLeaf("responder", root.draft, {.extensions = {{"extendedKeyUsage", purpose}}}), set, &issuer);
    }

    int statusSignedBy(const Holder& signer) const {
        pki::Identity issuer = root.draft;  // a response contains the hash of the issuer's real key
        issuer.certificate.reset(X509_dup(root.certificate.getX509()), X509_free);
        ZVTASNOcspResponse response;
        const std::string draft = pki::ocspResponse(leaf.draft, issuer, {.status = pki::Revocation::revoked, .signer = &signer.draft});
        ZVTASNUtility::setDEREncoding(response, text(draft));
        const std::string fields = signedFields(response.responseBytes->response);
        // The tag 0xA0 is the explicit [0] under which a basic OCSP response carries its optional
        // certificates. Through it, the signer's certificate travels with the answer.
        const ZVTBuffer certificates = element(0xA0, {element(0x30, {signer.certificate.getDER()})});
        response.responseBytes->response = pki::signedBy(signer.key, element(0x30, {text(fields)}), certificates);
        return response.getAnswer(leaf.certificate, root.certificate, nullptr, false).status;
    }
};

TEST_F(LatticeRevocation, AnswersCountFromTheAuthorityAndItsResponders) {
    EXPECT_EQ(statusSignedBy(root), ZVTError::Chain::revoked);
    // The impostor comes from the same draft as the root and differs by its key.
    const Holder impostor = pki::reissue(root.draft, pki::mlDsa65);
    EXPECT_EQ(statusSignedBy(impostor), ZVTError::Chain::badSignature);
    for (const mldsa::Parameters* set : {pki::keyOfDraft, pki::mlDsa44}) {
        EXPECT_EQ(statusSignedBy(makeResponder(set, root)), ZVTError::Chain::revoked);
        // An issuer's signature is not enough: with another purpose than OCSPSigning, even a
        // responder certified by the root is refused.
        EXPECT_EQ(statusSignedBy(makeResponder(set, root, "serverAuth")), ZVTError::Chain::badSignature);
        EXPECT_EQ(statusSignedBy(makeResponder(set, impostor)), ZVTError::Chain::badSignature);
    }
}

TEST_F(LatticeRevocation, ListsCountFromTheAuthorityAlone) {
    std::string fields = signedFields(text(pki::revocationList(root.draft, {.revoked = {leaf.draft}})));
    const std::string classical = encodedAlgorithm(pki::reissue(root.draft, pki::keyOfDraft));
    // The signed fields of a list name the signature algorithm too, and it has to agree with the
    // new signature. The new encoding may differ in length, which is harmless because element()
    // writes the header afterwards.
    fields.replace(fields.find(classical), classical.size(), encodedAlgorithm(root));
    const auto listSignedBy = [&](const Holder& signer) {
        return ZVTRevocationList({pki::signedBy(signer.key, element(0x30, {text(fields)}))}, root.certificate);
    };
    EXPECT_TRUE(listSignedBy(root).lists(leaf.certificate));
    EXPECT_THROW(listSignedBy(pki::reissue(root.draft, pki::mlDsa65)), ZVTException);
}

}  // namespace
