// OCSP responses that are sent with the Certificate.

#include <openssl/crypto.h>

#include "certificate/list.h"
#include "certificate/peerchain.h"
#include "cms/crypto/utility.h"
#include "end.h"
#include "state/environment/revocation.h"
#include "support/fixedsource.h"

namespace {

// The handshake type of the message, which is the 16 in hexadecimal at the start of what
// StaplingServer expects.
constexpr int certificateStatus = 22;
const std::string undetermined = "42 -10015";  // the refusal of a chain without a status

std::string digitsOf(const std::string& bytes) {
    return digits(text(bytes));
}
// The argument is already in digits, two for each byte, so "300000" counts as 3 bytes and becomes
// "000003300000". Calls can be nested: the inner one frames a single answer and the outer one a
// list of them.
std::string withLength(const std::string& bytes) {  // with three bytes in front
    const auto length = static_cast<std::uint32_t>(bytes.size() / 2);
    // TLS writes lengths with the highest byte first.
    const unsigned char prefix[] = {static_cast<unsigned char>(length >> 16), static_cast<unsigned char>(length >> 8),
                                    static_cast<unsigned char>(length)};
    return digits({prefix, 3}) + bytes;
}

// A client that has received the certificate "one". The server has promised a CertificateStatus.
class Staples : public testing::Test {
protected:
    // A reference to the shared keys, because the tests compare and sign with the same identities
    // that the End knows.
    const Keys& keys = Keys::get();
    End client{false};

    // Replaces what the server has shown, also in the middle of a test. Each certificate goes
    // behind its own three-byte length, and the first one becomes the peer's certificate, so the
    // chain must not be empty.
    void show(std::initializer_list<pki::Identity> chain) {
        std::string bytes;
        for (const pki::Identity& identity : chain)
            bytes += withLength(digitsOf(identity.der()));
        beginPeerChain(*client.connection);
        client.shp().peerCertificateChain = hex(bytes);
        client.session().peerCertificate = ZVTBuffer(text(chain.begin()->der()));
    }
    void SetUp() override {
        show({keys.one, keys.root});
        // Both promises are set, so a test can send either type of status and withdraw the promise
        // it wants to examine.
        client.shp().statusRequestAcknowledged = client.shp().statusRequestV2Acknowledged = true;
        for (ZVTValidator& validator : client.connection->d_valManagerPtr->getValidators())
            validator.responders = deadResponder();  // it never answers, so only the staple can give the status
    }
    // Returns the alert and the code of the exception, or the code that the call returns, or "" for success.
    std::string receive(const std::string& body) {
        client.giveMessage(certificateStatus, hex(body));
        int result = 0;
        try {
            result = client.protocol->RcvCertificateStatus();
        } catch (const ZVTException& exception) {
            // The exception's own alert has priority. If it has none, the alert that the
            // connection has sent is used.
            const int alert = exception.getExtra() != 0
                                  ? exception.getExtra()
                                  : static_cast<int>(client.connection->getEnding().sentAlert.value_or(AlertRecord{}).description);
            return std::to_string(alert) + " " + std::to_string(exception.getError());
        }
        // A failure that is returned and not thrown appears as a bare code, without an alert in
        // front.
        return result != 0 ? std::to_string(result) : "";
    }
    // By default this is a good status for "one", signed by the root. The content can change the
    // status or the signer.
    std::string answer(const pki::Answer& content) { return withLength(digitsOf(pki::ocspResponse(keys.one, keys.root, content))); }
};

// The alert tells three kinds of failure apart. 42 means that the answer is valid and the
// certificate revoked, 113 that the answer itself is not acceptable, and 40 that the message has
// the wrong form. In a list, each entry belongs to the certificate at the same place in the chain,
// so a second answer about "one" does not fit the root.
TEST_F(Staples, AnswersAreJudged) {
    const struct {
        const char* what;
        // The first byte is the type: 01 carries one answer, 02 a list with a length of its own
        // around the answers.
        std::string body, refused;
    } tests[] = {
        {"good", "01" + answer({}), ""},
        {"good, in a list", "02" + withLength(answer({})), ""},
        {"revoked", "01" + answer({.status = pki::Revocation::revoked}), "42 -10011"},
        {"revoked, in a list", "02" + withLength(answer({.status = pki::Revocation::revoked})), "42 -10011"},
        {"signed by somebody else", "01" + answer({.signer = &keys.two}), "113 -10011"},
        {"no answer at all",
         "01"
         "000003"
         "300000",
         "113 -10011"},
        {"two answers for one certificate and its root", "02" + withLength(answer({}) + answer({})), "113 -10011"},
        {"unknown type", "03" + answer({}), "40 -10011"},
        {"cut short",
         "01000005"
         "3003",
         "40 -10011"},
    };
    for (const auto& test : tests)
        EXPECT_EQ(receive(test.body), test.refused) << test.what;
}

// "Unauthorized" gives no status. A client that needs one must then refuse the chain.
TEST_F(Staples, WithoutAStatusTheChainDecides) {
    // The five bytes are a DER sequence with the enumerated value 6, "unauthorized". It has no
    // signature and says nothing about the certificate.
    EXPECT_EQ(receive("01"
                      "000005"
                      "30030A0106"),
              undetermined);
    // Without a responder the validators no longer insist on a status, and the same message is
    // accepted.
    for (ZVTValidator& validator : client.connection->d_valManagerPtr->getValidators())
        validator.responders = nullptr;
    EXPECT_EQ(receive("01"
                      "000005"
                      "30030A0106"),
              "");
}

TEST_F(Staples, RootMayBeLeftOut) {
    // The chain no longer contains the issuer, so the client has to find the root by itself to
    // check who signed the answer.
    show({keys.one});
    EXPECT_EQ(receive("01" + answer({})), "");
    EXPECT_EQ(receive("02" + withLength(answer({}))), "");
}

// A revoked server could make an "issuer" with the right name, and use its key to sign an answer about the certificate.
TEST_F(Staples, OnlyTheIssuerAnswers) {
    // Has the right name but a different key.
    const pki::Identity impostor = pki::makeAuthority("Test Root");
    show({keys.one, impostor});
    EXPECT_EQ(receive("01" + withLength(digitsOf(pki::ocspResponse(keys.one, impostor)))), "113 -10011");
    // The genuine answer still counts although the impostor stands in the chain, so the client
    // does not simply take the issuer from there.
    EXPECT_EQ(receive("01" + answer({})), "");
}

// The signature on a certificate does not identify the issuer's key: an attacker can make other keys that verify it.
TEST_F(Staples, AKeyThatFitsTheSignatureIsNotTheIssuer) {
    if (OPENSSL_version_major() >= 4)
        GTEST_SKIP() << "libcrypto 4 does not sign with keys on unnamed curves";
    const pki::Identity impostor = pki::makeAuthority("Test Root", {.existingKey = pki::makeKeyForSignature(keys.one, keys.root)});
    // Confirms the premise: the impostor's key really verifies the signature on "one". Otherwise
    // this test would only repeat the one before it.
    ASSERT_TRUE(ZVTKRYUtility::isSignedBy(ZVTASNx509Certificate(text(keys.one.der())), ZVTASNx509Certificate(text(impostor.der()))));
    show({keys.one, impostor});
    EXPECT_EQ(receive("01" + withLength(digitsOf(pki::ocspResponse(keys.one, impostor)))), "113 -10011");
    EXPECT_EQ(receive("01" + answer({})), "");
}

TEST_F(Staples, AnOldAnswerExcusesNoLaterCertificate) {
    // Leaves a good status behind. After the change to "two", an answer without a status must not
    // profit from it.
    EXPECT_EQ(receive("01" + answer({})), "");
    show({keys.two, keys.root});
    EXPECT_EQ(receive("01"
                      "000005"
                      "30030A0106"),
              undetermined);
}

TEST_F(Staples, ComeOnlyWhenPromised) {
    // The two promises are separate. Type 01 is refused here although the newer form is still
    // acknowledged.
    client.shp().statusRequestAcknowledged = false;
    EXPECT_EQ(receive("01" + answer({})), "40 -10011");
    client.shp().statusRequestV2Acknowledged = false;
    EXPECT_EQ(receive("02" + withLength(answer({}))), "40 -10011");
}

// Without a promise nothing is sent, and that is no error. If both forms were accepted, the older
// one is used. With no test data the server sends "unauthorized".
TEST(StaplingServer, SendsWhatItHas) {
    const struct {
        bool first, second;
        // For a list, the test data holds several answers behind two-byte lengths, and the message
        // gives them three bytes each. "ab" and "c" become 3 + 2 + 3 + 1 = 9 bytes, and with the
        // type and the list length 13, which is 0D. The string needs its explicit size because it
        // contains zeros.
        std::string testData, message;
    } tests[] = {
        {false, false, "", ""},
        {true, false, "",
         "16000009"
         "01"
         "000005"
         "30030A0106"},
        {true, true, "abc",
         "16000007"
         "01"
         "000003"
         "616263"},
        {false, true, "",
         "1600000C"
         "02"
         "000008"
         "000005"
         "30030A0106"},
        {false, true, std::string("\0\2ab\0\1c", 7),
         "1600000D"
         "02"
         "000009"
         "000002"
         "6162"
         "000001"
         "63"},
    };
    for (const auto& test : tests) {
        End server(true);
        server.environment->revocation->testOcspResponseData = test.testData;
        server.shp().statusRequestAccepted = test.first;
        server.shp().statusRequestV2Accepted = test.second;
        EXPECT_GE(server.protocol->SendCertificateStatus(), 0);
        EXPECT_EQ(server.takeSentMessage(), test.message);
    }
}

}  // namespace
