// Certificate, CertificateRequest and CertificateVerify.

#include "certificate/list.h"
#include "handshake/certificatesignatures.h"
#include "handshake/keys/pair.h"
#include "state/environment/algorithms.h"
#include "state/environment/hellos.h"

namespace {

using pki::KeyKind;
using Pairs = SignaturePairs;
// Major and minor version bytes as they go over the wire, so SSL 3.0 is 3.0 and TLS 1.2 is 3.3.
constexpr ProtocolVersion ssl30{3, 0}, tls10{3, 1}, tls12{3, 3};
// Alert numbers of the TLS standard. The tests compare them with the peer's alert field, which is
// -1 as long as no alert was raised.
constexpr int handshakeFailure = 40, badCertificate = 42;

// ---- CertificateRequest ----

TEST(CertificateRequest, HasTheFormOfItsVersion) {
    // Before TLS 1.2 the request has no list of signature pairs. The body is 01 01 0000: one
    // certificate type, RSA, and an empty list of names, 4 bytes in all.
    KeyPeers<TLSV10Protocol> old(tls10, CipherSpec::RSA);
    old.server.environment->hellos->certReqDnListEnable = false;
    ASSERT_GT(old.server.protocol.SendCertificateRequest(), 0);
    EXPECT_EQ(old.server.protocol.sent, hex("0D00000401010000"));
    // Sending the request makes the server expect a certificate from the client. An empty
    // Certificate message clears this flag again, see WithoutACertificate.
    EXPECT_TRUE(old.server.shp->certificateOwed);

    KeyPeers<TLSV12Protocol> pair(tls12, CipherSpec::RSA);
    // One name with its own two-byte length: 0002, then an empty SEQUENCE, 3000. The message puts
    // the total length of the list, 0004, in front of it.
    pair.server.shp->context->caNameList = hex("00023000");
    ASSERT_GT(pair.server.protocol.SendCertificateRequest(), 0);
    // The length 0x24 = 36 is 4 bytes for the count and three types, 2 + 24 for the twelve
    // signature pairs and 2 + 4 for the names. The order of the pairs is part of the expected
    // bytes.
    EXPECT_EQ(pair.server.protocol.sent, hex("0D000024"
                                             "03010240"
                                             "0018"
                                             "030104010501060103030403050306030203020102020101"
                                             "0004"
                                             "00023000"));
}

// Returns the number of certificates that a client with this key sends to a server that accepts these kinds.
template <class Version>
unsigned countShown(ProtocolVersion version, KeyKind key, const char* kinds) {
    KeyPeers<Version> pair(version, CipherSpec::RSA);
    pair.client.own(key);
    // The string starts with the number of types: "020140" means two, 01 for RSA and 40 for ECDSA.
    ZVTBuffer body = hex(kinds);
    // A TLS 1.2 request has signature pairs between the types and the names. Both RSA and ECDSA
    // with SHA-256 are offered, so the outcome depends on the types alone.
    if (version.minor == tls12.minor)
        body.append(hex("000404010403"));
    body.append(hex("0000"));
    ZVTBuffer message = hex("0D0000");
    // This single byte completes the three-byte length, so the body must stay below 256 bytes. For
    // "020140" in TLS 1.2 it is 3 + 6 + 2 = 11.
    message.append(static_cast<unsigned char>(body.getLength()));
    message.append(body);
    pair.client.receive(message);
    EXPECT_EQ(errorOf([&] { return pair.client.protocol.RcvCertificateRequest(); }), 0);
    // The result is positive even if no certificate is shown, because in TLS the client then sends
    // a message with an empty list.
    EXPECT_GT(pair.client.protocol.SendCertificate(), 0);
    EXPECT_EQ(pair.client.protocol.alert, -1);
    const ZVTASNCBuffer sent = pair.client.protocol.sent;
    // Skips the 4 bytes of the message header and the 3 bytes of the list length. An empty list
    // leaves nothing behind them and gives 0.
    const unsigned count = SSLCertificateList(sent.sub(7, sent.getLength() - 7)).count();
    EXPECT_EQ(pair.client.shp->certificateOwed, count != 0);  // only a certificate is followed by a CertificateVerify
    return count;
}

TEST(CertificateRequest, ClientWithAnotherKindOfKeyShowsNone) {
    // Two entries are the leaf and its root. A P-256 key needs type 40 in the request; the types
    // 01 and 02 in the next line stand for RSA and DSS, so nothing is shown there.
    EXPECT_EQ(countShown<TLSV12Protocol>(tls12, KeyKind::P256, "020140"), 2U);
    EXPECT_EQ(countShown<TLSV12Protocol>(tls12, KeyKind::P256, "020102"), 0U);
    EXPECT_EQ(countShown<TLSV12Protocol>(tls12, KeyKind::RSA, "020140"), 2U);
    EXPECT_EQ(countShown<TLSV12Protocol>(tls12, KeyKind::RSA, "0140"), 0U);
    EXPECT_EQ(countShown<TLSV10Protocol>(tls10, KeyKind::RSA, "020140"), 2U);
    EXPECT_EQ(countShown<TLSV10Protocol>(tls10, KeyKind::RSA, "0140"), 0U);
    EXPECT_EQ(countShown<TLSV10Protocol>(tls10, KeyKind::P256, "020140"), 0U);  // before TLS 1.2, the library signs only with RSA
}

TEST(CertificateRequest, KeepsTheCommonSignatures) {
    // The lengths in the message are fixed: 0x0A = 2 + 2 + 4 + 2. The argument must therefore be
    // exactly two pairs, or 4 bytes.
    const auto ask = [](const char* pairs) {
        KeyPeers<TLSV12Protocol> peers(tls12, CipherSpec::RSA);
        ZVTBuffer message =
            hex("0D00000A"
                "0101"
                "0004");
        message.append(hex(pairs));
        message.append(hex("0000"));
        peers.client.receive(message);
        EXPECT_EQ(peers.client.protocol.RcvCertificateRequest(), 0);
        return peers.client.shp->certificateRequestAlgorithms;
    };
    // 0804 is a PSS scheme, which the client drops here, while 0401, RSA with SHA-256, stays.
    EXPECT_EQ(ask("08040401"), (Pairs{{4, 1}}));
    EXPECT_EQ(ask("08040805").size(), 11U);  // with nothing in common, the client keeps all that it may use
}

TEST(CertificateRequest, LengthsMustAgree) {
    // The header fits the body in each case, so the fault is inside: a byte behind the names, a
    // name list that claims a byte too many, a name length cut in half, and an empty body.
    for (const char* message : {"0D00000501010000FF", "0D00000401010001", "0D000003010100", "0D000000"}) {
        KeyPeers<TLSV10Protocol> pair(tls10, CipherSpec::RSA);
        pair.client.receive(hex(message));
        EXPECT_EQ(errorOf([&] { return pair.client.protocol.RcvCertificateRequest(); }), Code::Engine::badMessage) << message;
    }
}

// ---- Certificate ----

TEST(CertificateMessage, LeavesOutWhatTheSettingsSay) {
    // Sends the server's Certificate message under the two settings and counts its entries. The
    // full chain is a leaf and a root, so either setting alone leaves just the leaf.
    const auto sentEntries = [](bool noRoot, bool noChain) {
        KeyPeers<TLSV10Protocol> pair(tls10, CipherSpec::RSA);
        pair.server.own(KeyKind::RSA);
        pair.server.connection->settings.certificateMessageNoRoot = noRoot;
        pair.server.connection->settings.certificateMessageNoChain = noChain;
        EXPECT_GT(pair.server.protocol.SendCertificate(), 0);
        // Sending also records a digest of the server's own certificate in the session.
        EXPECT_FALSE(pair.server.shp->session->localCertificateDigest.empty());
        const ZVTASNCBuffer sent = pair.server.protocol.sent;
        return SSLCertificateList(sent.sub(7, sent.getLength() - 7)).count();
    };
    EXPECT_EQ(sentEntries(false, false), 2U);
    EXPECT_EQ(sentEntries(true, false), 1U);
    EXPECT_EQ(sentEntries(false, true), 1U);
}

TEST(CertificateMessage, WithoutACertificate) {
    KeyPeers<TLSV10Protocol> tls(tls10, CipherSpec::RSA);
    // Set by hand, as if a request had come, to show that sending an empty list clears it: without
    // a certificate, no CertificateVerify may follow.
    tls.client.shp->certificateOwed = true;
    ASSERT_GT(tls.client.protocol.SendCertificate(), 0);
    EXPECT_EQ(tls.client.protocol.sent, hex("0B000003000000"));
    EXPECT_FALSE(tls.client.shp->certificateOwed);
    // The same situation is an error for a server, which cannot answer with an empty list.
    EXPECT_EQ(errorOf([&] { return tls.server.protocol.SendCertificate(); }), Code::Engine::noCertificate);
    EXPECT_EQ(tls.server.protocol.alert, handshakeFailure);

    // Both flags start as true, so the check below proves that receiving the empty list resets
    // them.
    tls.server.shp->certificateOwed = tls.server.shp->clientCertificateReceived = true;
    tls.clientToServer();
    EXPECT_EQ(tls.server.protocol.RcvCertificate(), 0);
    EXPECT_FALSE(tls.server.shp->certificateOwed || tls.server.shp->clientCertificateReceived);
    EXPECT_EQ(tls.server.shp->lastReceivedType, 11);

    tls.client.receive(hex("0B000003000000"));  // a server has to show one
    EXPECT_EQ(errorOf([&] { return tls.client.protocol.RcvCertificate(); }), Code::Engine::certificateRefused);
    EXPECT_EQ(tls.client.protocol.alert, badCertificate);

    // SSL 3.0 has no empty Certificate message. The client sends the alert no_certificate, 41, in
    // its place, and the result 0 says that no message was written.
    KeyPeers<SSLV3Protocol> old(ssl30, CipherSpec::RSA);
    EXPECT_EQ(old.client.protocol.SendCertificate(), 0);
    EXPECT_TRUE(old.client.protocol.sent.empty());
    EXPECT_EQ(old.client.protocol.alert, 41);
}

TEST(CertificateMessage, ChainIsCheckedAndKept) {
    KeyPeers<TLSV12Protocol> pair(tls12, CipherSpec::ECDHE_ECDSA);
    pair.server.own(KeyKind::P256);
    ASSERT_GT(pair.server.protocol.SendCertificate(), 0);
    pair.serverToClient();
    ASSERT_EQ(pair.client.protocol.RcvCertificate(), 0);
    // The client keeps the chain in the same form in which the server holds it, and the leaf's DER
    // goes into the session.
    EXPECT_EQ(pair.client.shp->peerCertificateChain, pair.server.key->certChain);
    EXPECT_EQ(pair.client.shp->session->peerCertificate, pair.server.key->certificate.getDER());
    EXPECT_EQ(pair.client.shp->peerPublicKey->getKeySizeInBits(), 256);

    KeyPeers<TLSV12Protocol> strangers(tls12, CipherSpec::ECDHE_ECDSA);
    const pki::Identity otherRoot = pki::makeAuthority("Other Root");
    // Built by hand: the type, then zeros for the body length and the list length. The entry
    // length follows below, and the loop fills in all three.
    ZVTBuffer message = hex("0B000000000000");
    const ZVTBuffer der(text(pki::makeLeaf("localhost", otherRoot).der()));
    // From the outside in: the body holds two three-byte lengths and the certificate, the list
    // holds one length and the certificate, and the entry is the certificate itself.
    const unsigned lengths[] = {der.getLength() + 6, der.getLength() + 3, der.getLength()};
    message.append(hex("000000"));
    message.append(der);
    for (unsigned i = 0; i < 3; ++i) {
        // The three-byte lengths start at offsets 1, 4 and 7. Their high bytes stay 0, so this
        // works below 65536 bytes. A certificate of 400 bytes gives 406, 403 and 400, which is
        // 0196, 0193 and 0190.
        message.assignAt(2 + 3 * i, static_cast<unsigned char>(lengths[i] >> 8));
        message.assignAt(3 + 3 * i, static_cast<unsigned char>(lengths[i]));
    }
    strangers.client.receive(message);
    EXPECT_LT(strangers.client.protocol.RcvCertificate(), 0);
    // The message holds just the leaf, and the client does not know the root that issued it.
    EXPECT_EQ(strangers.client.connection->lastValidationError, ZVTError::Chain::noChain);
    EXPECT_TRUE(strangers.client.shp->handshakeBuffer.empty());  // a refused message does not enter the transcript
    EXPECT_FALSE(strangers.client.shp->peerPublicKey);
}

TEST(CertificateMessage, PeerMustTakeTheSignature) {
    KeyPeers<TLSV12Protocol> pair(tls12, CipherSpec::ECDHE_ECDSA);
    pair.server.own(KeyKind::P256);  // signed with ECDSA and SHA-256
    // The pair 5, 3 is ECDSA too, but with SHA-384. A matching kind of key is not enough; the hash
    // has to match as well, which 4, 3 does.
    pair.server.shp->peerSignatureAlgorithms = {{2, 1}, {5, 3}};
    EXPECT_EQ(errorOf([&] { return pair.server.protocol.SendCertificate(); }), ZVT_ERROR_CERTIFICATE_INVALIDSIGALG);
    pair.server.shp->peerSignatureAlgorithms = {{2, 1}, {4, 3}};
    EXPECT_GT(pair.server.protocol.SendCertificate(), 0);
    pair.server.environment->algorithms->suiteB192Mode = true;
    EXPECT_EQ(errorOf([&] { return pair.server.protocol.SendCertificate(); }), ZVT_ERROR_CERTIFICATE_INVALIDSIGALG);
    // The 192-bit mode is still on. With the 128-bit mode beside it, the P-256 certificate is
    // accepted again.
    pair.server.environment->algorithms->suiteB128Mode = true;
    EXPECT_GT(pair.server.protocol.SendCertificate(), 0);
}

TEST(CertificateMessage, LengthsMustAgree) {
    KeyPeers<TLSV10Protocol> pair(tls10, CipherSpec::RSA);
    for (const char* message : {"0B0000020000", "0B00000400000000", "0B000003000001", "0B000000"}) {
        // The client is used again for each message, so the alert is reset to show that this
        // message caused a new one.
        pair.client.protocol.alert = -1;
        pair.client.receive(hex(message));
        EXPECT_EQ(errorOf([&] { return pair.client.protocol.RcvCertificate(); }), Code::Engine::badMessage) << message;
        EXPECT_NE(pair.client.protocol.alert, -1);
    }
    // The outer lengths agree, 8 = 3 + 5, but of the list's 5 bytes only 2 are left after the
    // entry's length, which claims 5. This gives another error code than the cases above.
    pair.client.receive(hex("0B00000800000500000530000000"));  // the entry is longer than its list
    EXPECT_EQ(errorOf([&] { return pair.client.protocol.RcvCertificate(); }), Code::badMessage);
    EXPECT_EQ(pair.client.protocol.alert, badCertificate);
}

// ---- CertificateVerify ----

template <class Version>
void prove(ProtocolVersion version, KeyKind key, const Pairs& asked = {}) {
    KeyPeers<Version> pair(version, CipherSpec::RSA);
    pair.client.own(key);
    pair.server.trust(key);
    pair.client.shp->certificateRequestAlgorithms = asked;
    // Both sides need the same transcript, which the signature covers, and the same master secret,
    // which SSL 3.0 mixes into the signed hash.
    for (KeyParty* side : {static_cast<KeyParty*>(&pair.client), static_cast<KeyParty*>(&pair.server)}) {
        side->shp->handshakeBuffer = ZVTBuffer(text("all that was said"));
        side->shp->session->masterSecret = ZVTBuffer(text("master secret"));
    }
    ASSERT_GT(pair.client.protocol.SendCertificateVerify(), 0);

    // The same signature over other messages, or with a flipped bit, proves nothing.
    pair.clientToServer();
    pair.server.shp->handshakeBuffer.append(0);
    EXPECT_NE(errorOf([&] { return pair.server.protocol.RcvCertificateVerify(); }), 0);
    EXPECT_EQ(pair.server.protocol.alert, handshakeFailure);
    // Back to the 17 characters of "all that was said", without the extra byte.
    pair.server.shp->handshakeBuffer.truncate(17);
    ZVTBuffer spoilt = pair.client.protocol.sent;
    // The last byte of the message belongs to the signature, so the lengths and the signature pair
    // stay as they were.
    spoilt.assignAt(spoilt.getLength() - 1, spoilt[spoilt.getLength() - 1] ^ 1);
    pair.server.receive(spoilt);
    EXPECT_NE(errorOf([&] { return pair.server.protocol.RcvCertificateVerify(); }), 0);
    EXPECT_FALSE(pair.server.protocol.cipherChanged);

    pair.clientToServer();
    EXPECT_EQ(pair.server.protocol.RcvCertificateVerify(), 1);
    EXPECT_TRUE(pair.server.protocol.cipherChanged);
    // The transcripts are equal only if the good message entered both and the refused ones left
    // nothing behind.
    EXPECT_EQ(pair.client.shp->handshakeBuffer, pair.server.shp->handshakeBuffer);
}

TEST(CertificateVerify, ProvesTheKeyInEveryVersion) {
    prove<SSLV3Protocol>(ssl30, KeyKind::RSA);
    prove<TLSV10Protocol>(tls10, KeyKind::RSA);
    // The first pair is for ECDSA, so the RSA key has to go on to the second. In the next line,
    // P-256 likewise passes over SHA-512 and takes 4, 3.
    prove<TLSV12Protocol>(tls12, KeyKind::RSA, {{4, 3}, {5, 1}});
    prove<TLSV12Protocol>(tls12, KeyKind::P256, {{6, 3}, {4, 3}});
    prove<TLSV12Protocol>(tls12, KeyKind::P384, {{5, 3}});
    prove<TLSV12Protocol>(tls12, KeyKind::P521, {{6, 3}});
}

TEST(CertificateVerify, NoCommonSignatureIsRefused) {
    KeyPeers<TLSV12Protocol> pair(tls12, CipherSpec::RSA);
    pair.client.own(KeyKind::P256);
    // Neither pair fits: 4, 1 is for RSA, and 6, 3 is ECDSA with SHA-512, which a P-256 key does
    // not use here.
    pair.client.shp->certificateRequestAlgorithms = {{4, 1}, {6, 3}};
    EXPECT_EQ(errorOf([&] { return pair.client.protocol.SendCertificateVerify(); }), ZVT_ERROR_CERTIFICATE_INVALIDSIGALG);
    EXPECT_EQ(pair.client.protocol.alert, handshakeFailure);
}

// The pairs in our CertificateRequest do not include the schemes of TLS 1.3, so a client must not sign with one.
TEST(CertificateVerify, TakesNoPssScheme) {
    KeyPeers<TLSV12Protocol> pair(tls12, CipherSpec::RSA);
    pair.server.trust(KeyKind::RSA);
    // The lengths agree, 6 = 2 for the scheme + 2 for the signature length + 2 for the signature,
    // so the framing is not what gets refused.
    pair.server.receive(
        hex("0F000006"
            "0804"
            "0002"
            "0000"));
    EXPECT_EQ(errorOf([&] { return pair.server.protocol.RcvCertificateVerify(); }), Code::Engine::badPeer);
}

}  // namespace
