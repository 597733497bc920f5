// Key exchange: both sides calculate the same premaster secret, and damaged messages are refused.

#include "certificate/keys.h"
#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "codec/codes.h"
#include "extension/groups.h"
#include "handshake/keyexchange.h"
#include "handshake/keys/pair.h"
#include "state/environment/algorithms.h"

namespace {

using pki::KeyKind;
constexpr ProtocolVersion ssl30{3, 0}, tls10{3, 1}, tls12{3, 3};
// Alert numbers of the TLS standard.
constexpr int handshakeFailure = 40, illegalParameter = 47;

using TLS12 = KeyPeers<TLSV12Protocol>;

// Used as 16 characters, not as 8 bytes in hex. The premaster lengths below count on these 16
// bytes.
const char* const pskKey = "0123456789abcdef";

// Runs the exchange in the order of the handshake and leaves both premaster secrets in the
// protocols. An ASSERT that fails here ends just this function, so the caller still goes on to its
// own checks.
void exchangeKeys(TLS12& pair) {
    // With RSA key transport there is no server message. For plain PSK without a label,
    // SendServerKeyExchange returns 0, and the client likewise continues without one.
    if (!isRsaKeyTransport(*pair.server.shp) && pair.server.protocol.SendServerKeyExchange() > 0) {
        pair.serverToClient();
        ASSERT_EQ(pair.client.protocol.RcvServerKeyExchange(), 0);
    }
    ASSERT_EQ(pair.client.protocol.SendClientKeyExchange(), 0);
    pair.clientToServer();
    // The result is 1 here, while the client's RcvServerKeyExchange returns 0 on success.
    ASSERT_EQ(pair.server.protocol.RcvClientKeyExchange(), 1);
}

// One row of the table below. The label comes last and has a default, so rows without one can
// leave it out.
struct Exchange {
    const char* name;
    std::uint32_t kea;
    std::uint32_t group;  // offered by the client, 0 none
    KeyKind key;
    // Finite-field Diffie-Hellman uses 0, because TLS 1.2 strips leading zero bytes from the
    // shared value and so its length can vary.
    unsigned premasterLength;  // 0: any
    const char* label = "";
};
class EveryExchange : public testing::TestWithParam<Exchange> {};

TEST_P(EveryExchange, GivesBothSidesTheSamePremasterSecret) {
    const Exchange& exchange = GetParam();
    TLS12 pair(tls12, exchange.kea);
    pair.ownServerKey(exchange.key);
    pair.shareSecret(exchange.label, pskKey);
    // With 0, the list of shared groups stays untouched and the server falls back on its own
    // choice, which gives 32 bytes in the rows concerned.
    if (exchange.group != 0)
        pair.server.shp->sharedList = {exchange.group};
    // Both sides must have the same setting. It is on just for the rows whose group counts as a
    // safe curve, such as x25519 and x448.
    pair.client.connection->settings.tlsv12SafeCurves = pair.server.connection->settings.tlsv12SafeCurves = isSafeCurve(exchange.group);
    // The empty object has to exist before the next statement decodes into it. The parameters come
    // from the public key of a newly made 2048-bit pair; the pair itself is not used further.
    pair.server.environment->algorithms->dhParams = ZVTASNDHParms();
    ZVTASNUtility::setDEREncoding(*pair.server.environment->algorithms->dhParams,
                                  ZVTKRYUtility::convertPublicKey(ZVTKRYUtility::generateKeyPair_DH(2048).getPublicKey()).algorithm.parameters);

    exchangeKeys(pair);
    // Two empty secrets would also be equal, so this is checked first.
    EXPECT_FALSE(pair.client.protocol.premaster.empty());
    EXPECT_EQ(pair.client.protocol.premaster, pair.server.protocol.premaster);
    if (exchange.premasterLength != 0) {
        EXPECT_EQ(pair.client.protocol.premaster.getLength(), exchange.premasterLength);
    }
    // Each message must have entered the transcript of its sender and of its receiver in the same
    // form.
    EXPECT_EQ(pair.client.shp->handshakeBuffer, pair.server.shp->handshakeBuffer);
}

// The lengths follow from the method. RSA sends 2 version bytes and 46 random ones. PSK gives 2 +
// 16 + 2 + 16 = 36, and ECDHE_PSK with x25519 gives 2 + 32 + 2 + 16 = 52. For ECDHE it is the size
// of a coordinate, so P-521 needs 66 bytes. The ECDSA rows give 32 for each certificate key,
// because the group of the exchange counts and not the curve of the certificate.
INSTANTIATE_TEST_SUITE_P(
    TLS12, EveryExchange,
    testing::Values(Exchange{"RSA", CipherSpec::RSA, 0, KeyKind::RSA, 48}, Exchange{"DHE_RSA", CipherSpec::DHE_RSA, 0, KeyKind::RSA, 0},
                    Exchange{"PSK", CipherSpec::PSK, 0, KeyKind::RSA, 36}, Exchange{"PSK_labelled", CipherSpec::PSK, 0, KeyKind::RSA, 36, "abc"},
                    Exchange{"DHE_PSK", CipherSpec::DHE_PSK, 0, KeyKind::RSA, 0}, Exchange{"ECDHE_RSA", CipherSpec::ECDHE_RSA, 0, KeyKind::RSA, 32},
                    Exchange{"P384", CipherSpec::ECDHE_RSA, NamedGroup::secp384r1, KeyKind::RSA, 48},
                    Exchange{"P521", CipherSpec::ECDHE_RSA, NamedGroup::secp521r1, KeyKind::RSA, 66},
                    Exchange{"X25519", CipherSpec::ECDHE_RSA, NamedGroup::x25519, KeyKind::RSA, 32},
                    Exchange{"X448", CipherSpec::ECDHE_RSA, NamedGroup::x448, KeyKind::RSA, 56},
                    Exchange{"ECDSA_P256", CipherSpec::ECDHE_ECDSA, 0, KeyKind::P256, 32},
                    Exchange{"ECDSA_P384", CipherSpec::ECDHE_ECDSA, 0, KeyKind::P384, 32},
                    Exchange{"ECDSA_P521", CipherSpec::ECDHE_ECDSA, 0, KeyKind::P521, 32},
                    Exchange{"ECDHE_PSK", CipherSpec::ECDHE_PSK, NamedGroup::x25519, KeyKind::RSA, 52, "abc"}),
    [](const auto& test) { return test.param.name; });

// The messages and the premaster secret must have the form of RFC 5489, which other programs expect.
TEST(KeyExchange, ECDHE_PSKMixesTheKeyIn) {
    TLS12 pair(tls12, CipherSpec::ECDHE_PSK);
    pair.shareSecret("abc", pskKey);
    pair.server.shp->sharedList = {NamedGroup::x25519};
    pair.client.connection->settings.tlsv12SafeCurves = pair.server.connection->settings.tlsv12SafeCurves = true;
    exchangeKeys(pair);
    // The body is 0x29 = 41 bytes: 2 + 3 for the label "abc", 1 for the curve type 03, 2 for the
    // group 001D, 1 for the key length 0x20 and 32 for the key. Nothing is left for a signature,
    // since the shared key proves the server.
    EXPECT_EQ(ZVTASNCBuffer(pair.server.protocol.sent).sub(0, 13), hex("0C00002900036162630300"
                                                                       "1D20"));
    EXPECT_EQ(pair.server.protocol.sent.getLength(), 4 + 0x29U);
    // 0x26 = 38 is 2 + 3 for the label, 1 for the key length and 32 for the client's key.
    EXPECT_EQ(ZVTASNCBuffer(pair.client.protocol.sent).sub(0, 10), hex("10000026000361626320"));
    const ZVTASNCBuffer premaster = pair.client.protocol.premaster;
    // The premaster secret has two parts, each behind a two-byte length: the x25519 result at
    // bytes 2 to 33, then the shared key from byte 36.
    EXPECT_EQ(premaster.sub(0, 2), hex("0020"));
    EXPECT_EQ(premaster.sub(34, 2), hex("0010"));
    EXPECT_EQ(premaster.sub(36, 16), text(pskKey));
}

TEST(KeyExchange, PlainPSKWithoutALabelNeedsNoServerMessage) {
    TLS12 pair(tls12, CipherSpec::PSK);
    pair.shareSecret("", pskKey);
    // A server message would carry nothing but the label, so with an empty one it is left out and
    // the result is 0.
    EXPECT_EQ(pair.server.protocol.SendServerKeyExchange(), 0);
    EXPECT_TRUE(pair.server.protocol.sent.empty());
    ASSERT_EQ(pair.client.protocol.SendClientKeyExchange(), 0);
    // The body is just the two-byte length of the empty label.
    EXPECT_EQ(pair.client.protocol.sent, hex("100000020000"));
}

TEST(KeyExchange, NothingIsSentWithoutAPreSharedKey) {
    TLS12 pair(tls12, CipherSpec::PSK);
    // There was no call of shareSecret, so the client has no key to mix in and must fail before it
    // writes anything.
    EXPECT_EQ(errorOf([&] { return pair.client.protocol.SendClientKeyExchange(); }), Code::otherFatalAlert);
    EXPECT_TRUE(pair.client.protocol.sent.empty());
}

TEST(KeyExchange, ClientWithoutAServerKeySendsNothing) {
    TLS12 pair(tls12, CipherSpec::ECDHE_RSA);
    // The client knows the key of the certificate, but ECDHE also needs the server's key from
    // ServerKeyExchange, which has not come. The wrong order of calls is reported as an internal
    // error.
    pair.client.trust(KeyKind::RSA);
    EXPECT_EQ(errorOf([&] { return pair.client.protocol.SendClientKeyExchange(); }), Code::internal);
    EXPECT_TRUE(pair.client.protocol.sent.empty());
}

// The signature protects the parameters, so a change in either must be noticed.
TEST(KeyExchange, SpoiltServerKeyIsRefused) {
    for (const KeyKind key : {KeyKind::RSA, KeyKind::P256}) {
        TLS12 pair(tls12, key == KeyKind::RSA ? CipherSpec::ECDHE_RSA : CipherSpec::ECDHE_ECDSA);
        pair.ownServerKey(key);
        pair.server.protocol.SendServerKeyExchange();
        const ZVTBuffer good = pair.server.protocol.sent;
        // The point starts at byte 8, behind the header, curve type, group and length. With 65
        // bytes it reaches byte 72, so 12 and 60 change the point and the last position changes
        // the signature.
        for (const unsigned position : {12U, 60U, good.getLength() - 1}) {
            ZVTBuffer bad = good;
            bad.assignAt(position, bad[position] ^ 1);
            pair.client.protocol.alert = -1;
            pair.client.receive(bad);
            EXPECT_EQ(errorOf([&] { return pair.client.protocol.RcvServerKeyExchange(); }), Code::Engine::badPeer) << position;
            EXPECT_EQ(pair.client.protocol.alert, handshakeFailure);
            // No key may be kept from a refused message, or the client could go on with it.
            EXPECT_FALSE(pair.client.shp->keyHolder);
        }
        // The same client then takes the good message, so the refusals have left nothing behind
        // that disturbs it.
        pair.client.receive(good);
        EXPECT_EQ(pair.client.protocol.RcvServerKeyExchange(), 0);
    }
}

// If a client has offered TLS 1.3 too, a server may sign with a scheme of that version even in TLS 1.2.
TEST(KeyExchange, RsaKeyMaySignWithPss) {
    for (const unsigned char scheme : {0x04, 0x09, 0x07}) {  // both names of PSS with SHA-256, and Ed25519, which is not for RSA keys
        TLS12 pair(tls12, CipherSpec::ECDHE_RSA);
        pair.ownServerKey(KeyKind::RSA);
        pair.server.protocol.SendServerKeyExchange();
        ZVTBuffer message = pair.server.protocol.sent;
        // 4 bytes of header, 4 for curve type, group and point length, and an uncompressed P-256
        // point of 65 bytes.
        const unsigned parametersEnd = 4 + 4 + 65;
        // The signature covers both randoms, the client's first, and then the parameters without
        // the message header.
        ZVTBuffer content(32, pair.server.shp->clientRandom.data());
        content.append(32, pair.server.shp->serverRandom.data());
        content.append(ZVTASNCBuffer(message).sub(4, parametersEnd - 4));
        // Cuts off the server's own pair and signature. The new ones have the same size, 2 + 2 +
        // 256 bytes, so the length in the header stays right.
        message.truncate(parametersEnd);
        message.append(8);
        message.append(scheme);
        message.append(hex("0100"));
        // The salt has 32 bytes, the length of a SHA-256 digest, as the TLS 1.3 schemes demand.
        message.append(ZVTKRYUtility::signData_RSASSAPSS(pair.server.key->GetPrivateKey(),
                                                         ZVTASNRSASSAPssParms(ZVTASNOID::VALUE_SHA256DigestAlgorithm, 32), content));
        pair.client.receive(message);
        // The scheme in use is offered in each round. For 0x07 the refusal therefore comes from
        // its not fitting the RSA key, not from a lack of an offer.
        pair.client.shp->offeredSignatureAlgorithms = {{HashCode::ofScheme, scheme}};
        EXPECT_EQ(errorOf([&] { return pair.client.protocol.RcvServerKeyExchange(); }), scheme == 0x07 ? Code::Engine::badPeer : 0);
    }
}

// A body that is cut off anywhere, with a matching header, causes an alert.
TEST(KeyExchange, ShortMessagesAreRefused) {
    // Keeps the first bytes of a message and corrects the header, so that the cut shows up only
    // inside the body. A length of 300 leaves a body of 296 bytes, written as 01 28. The length
    // must be at least 4, and the high byte of the header is not touched.
    const auto cut = [](const ZVTBuffer& message, unsigned length) {
        ZVTBuffer part(ZVTASNCBuffer(message).sub(0, length));
        part.assignAt(2, static_cast<unsigned char>((length - 4) >> 8));
        part.assignAt(3, static_cast<unsigned char>(length - 4));
        return part;
    };
    TLS12 pair(tls12, CipherSpec::ECDHE_RSA);
    pair.ownServerKey(KeyKind::RSA);
    pair.server.protocol.SendServerKeyExchange();
    const ZVTBuffer serverMessage = pair.server.protocol.sent;
    for (unsigned length = 4; length < serverMessage.getLength(); ++length) {
        pair.client.protocol.alert = -1;
        pair.client.receive(cut(serverMessage, length));
        // The place of the cut decides which check fails, so any error will do here, as long as an
        // alert goes with it.
        EXPECT_NE(errorOf([&] { return pair.client.protocol.RcvServerKeyExchange(); }), 0) << length;
        EXPECT_NE(pair.client.protocol.alert, -1) << length;
    }
    // The client needs the whole server message before it can make its own, which is then cut in
    // the same way.
    pair.serverToClient();
    pair.client.protocol.RcvServerKeyExchange();
    pair.client.protocol.SendClientKeyExchange();
    const ZVTBuffer clientMessage = pair.client.protocol.sent;
    for (unsigned length = 4; length < clientMessage.getLength(); ++length) {
        pair.server.protocol.alert = -1;
        pair.server.receive(cut(clientMessage, length));
        EXPECT_EQ(errorOf([&] { return pair.server.protocol.RcvClientKeyExchange(); }), Code::Engine::badPeer) << length;
        EXPECT_EQ(pair.server.protocol.alert, Alert::decodeError);
    }
    // None of the cut messages has left a premaster secret behind.
    EXPECT_TRUE(pair.server.protocol.premaster.empty());
}

TEST(KeyExchange, PointOffTheCurveIsRefused) {
    TLS12 pair(tls12, CipherSpec::ECDHE_RSA);
    pair.ownServerKey(KeyKind::RSA);
    pair.server.protocol.SendServerKeyExchange();
    // 0x42 = 66 is one length byte, 0x41, and the point of 65 bytes, which starts with 04 for
    // uncompressed. With the resize to 70 bytes the lengths fit, so it is the coordinates that are
    // refused, with illegalParameter and not with a decoding alert.
    ZVTBuffer message = hex("100000424104");
    message.resize(4 + 66);
    pair.server.receive(message);
    EXPECT_EQ(errorOf([&] { return pair.server.protocol.RcvClientKeyExchange(); }), ZVTError::badPeerKey);
    EXPECT_EQ(pair.server.protocol.alert, illegalParameter);
}

TEST(KeyExchange, SmallFiniteFieldIsRefused) {
    TLS12 pair(tls12, CipherSpec::DHE_PSK);
    pair.shareSecret("", pskKey);
    // The client asks for at least 3072 bits while the server below uses a group of 2048. DHE_PSK
    // has no signature, so neither side needs a certificate.
    pair.client.environment->algorithms->dhParamsMinimumBits = 3072;
    pair.server.environment->algorithms->dhParams = ZVTASNDHParms();
    ZVTASNUtility::setDEREncoding(*pair.server.environment->algorithms->dhParams,
                                  ZVTKRYUtility::convertPublicKey(ZVTKRYUtility::generateKeyPair_DH(2048).getPublicKey()).algorithm.parameters);
    pair.server.protocol.SendServerKeyExchange();
    pair.serverToClient();
    EXPECT_EQ(errorOf([&] { return pair.client.protocol.RcvServerKeyExchange(); }), Code::Engine::badPeer);
    EXPECT_EQ(pair.client.protocol.alert, handshakeFailure);
}

// The client's order of signatures decides, among those that the server's key can make.
TEST(KeyExchange, ServerSignsWithThePairThatFitsItsKey) {
    using Pairs = std::vector<std::pair<std::uint32_t, std::uint32_t>>;
    struct Case {
        KeyKind key;
        Pairs offered;
        std::pair<std::uint32_t, std::uint32_t> used;  // 0: refused, or not checked
    };
    // P-256, P-384 and P-521 each take ECDSA with SHA-256, SHA-384 and SHA-512 in turn, even if
    // another ECDSA pair comes first. The RSA key skips 4, 3 and uses 2, 1, because the client put
    // it before 6, 1. In the fifth case both pairs are for RSA and the P-256 key can make neither.
    const Case cases[] = {
        {KeyKind::P256, {{6, 3}, {4, 3}}, {4, 3}},        {KeyKind::P384, {{6, 3}, {5, 3}}, {5, 3}}, {KeyKind::P521, {{6, 3}, {5, 3}}, {6, 3}},
        {KeyKind::RSA, {{4, 3}, {2, 1}, {6, 1}}, {2, 1}}, {KeyKind::P256, {{4, 1}, {5, 1}}, {0, 0}}, {KeyKind::RSA, {}, {0, 0}},
    };
    for (const Case& test : cases) {
        TLS12 pair(tls12, test.key == KeyKind::RSA ? CipherSpec::ECDHE_RSA : CipherSpec::ECDHE_ECDSA);
        pair.ownServerKey(test.key);
        pair.server.shp->peerSignatureAlgorithms = test.offered;
        if (test.offered.empty()) {  // then the allowed list is used, in its own order
            ASSERT_GT(pair.server.protocol.SendServerKeyExchange(), 0);
            continue;
        }
        if (test.used.first == 0) {
            EXPECT_EQ(errorOf([&] { return pair.server.protocol.SendServerKeyExchange(); }), Code::Engine::badCertificate);
            EXPECT_EQ(pair.server.connection->lastValidationError, ZVTError::Chain::incorrectSignatureAlgorithm);
            continue;
        }
        pair.server.protocol.SendServerKeyExchange();
        const ZVTBuffer& sent = pair.server.protocol.sent;
        // Byte 7 is the length of the point. With 65 this gives 73, so the hash is at byte 73 and
        // the signature kind at byte 74.
        const unsigned behindPoint = 4 + 4 + sent[7];
        EXPECT_EQ(sent[behindPoint], test.used.first);
        EXPECT_EQ(sent[behindPoint + 1], test.used.second);
    }
}

TEST(Groups, ServerPreferenceDecides) {
    struct Case {
        std::vector<std::uint32_t> offered;
        std::uint32_t suiteHash;
        bool safeCurves;
        std::uint32_t chosen;  // 0: refused
    };
    // The client's order does not count: 25, 24, 23 gives 23. Suite hash 2 prefers 24, or 30 with
    // safe curves, but settles for 23 if nothing else is offered. Without safe curves, 29 is
    // passed over. An empty list means that the client named no groups, and the server takes its
    // first choice. 26 alone matches nothing.
    const Case cases[] = {
        {{25, 24, 23}, 1, false, 23}, {{23}, 2, false, 23}, {{29, 24}, 2, true, 24}, {{24, 30}, 1, true, 30},  {{}, 1, false, 23}, {{}, 1, true, 29},
        {{}, 2, false, 24},           {{}, 2, true, 30},    {{26}, 1, false, 0},     {{29, 23}, 1, false, 23},
    };
    for (const Case& test : cases) {
        // Stays 0 if the selector fails, because the assignment in the lambda is then not reached.
        // On success errorOf gives 0, although the lambda returns the number of the group.
        std::uint32_t chosen = 0;
        const int error = errorOf([&] { return chosen = TLSv12SupportedGroupSelector(test.offered, test.suiteHash, test.safeCurves); });
        EXPECT_EQ(chosen, test.chosen);
        EXPECT_EQ(error, test.chosen == 0 ? Code::Engine::noCiphers : 0);
    }
}

// ---- RSA key transport ----

TEST(RsaKeyTransport, SSLv3SendsTheBareCiphertext) {
    KeyPeers<SSLV3Protocol> old(ssl30, CipherSpec::RSA);
    KeyPeers<TLSV10Protocol> tls(tls10, CipherSpec::RSA);
    old.ownServerKey(KeyKind::RSA);
    tls.ownServerKey(KeyKind::RSA);
    // Both sides need the offered version: the client writes it into the first two bytes of the
    // secret, and the server compares them.
    old.client.shp->helloVersion = old.server.shp->helloVersion = tls12;
    ASSERT_EQ(old.client.protocol.SendClientKeyExchange(), 0);
    ASSERT_EQ(tls.client.protocol.SendClientKeyExchange(), 0);
    // 4 + 256 bytes for a 2048-bit key. TLS puts a two-byte length before the ciphertext, which
    // makes 262.
    EXPECT_EQ(old.client.protocol.sent.getLength(), 260U);
    EXPECT_EQ(tls.client.protocol.sent.getLength(), 262U);
    old.clientToServer();
    ASSERT_EQ(old.server.protocol.RcvClientKeyExchange(), 1);
    // This is the real proof. The result 1 alone says little, since a server also returns it after
    // replacing a bad secret with a random one.
    EXPECT_EQ(old.server.protocol.premaster, old.client.protocol.premaster);
    EXPECT_EQ(ZVTASNCBuffer(old.client.protocol.premaster).sub(0, 2), hex("0303"));  // what was offered, not what was agreed
}

TEST(RsaKeyTransport, LengthsThatDoNotFitAreRefused) {
    // In turn: an empty body, half a length field, a length of 2 with one byte behind it, and a
    // length of 0 with one byte left over. Bodies too short for the length field give badPeer, the
    // others badMessage.
    const std::pair<std::string_view, int> tests[] = {{"10000000", Code::Engine::badPeer},
                                                      {"1000000100", Code::Engine::badPeer},
                                                      {"100000030002aa", Code::Engine::badMessage},
                                                      {"100000030000aa", Code::Engine::badMessage}};
    KeyPeers<TLSV10Protocol> pair(tls10, CipherSpec::RSA);
    pair.ownServerKey(KeyKind::RSA);
    for (const auto& [message, code] : tests) {
        pair.server.receive(hex(message));
        EXPECT_EQ(errorOf([&] { return pair.server.protocol.RcvClientKeyExchange(); }), code) << message;
        // Reads the alert and resets it to -1 in one step, so the next message has to raise its
        // own.
        EXPECT_EQ(std::exchange(pair.server.protocol.alert, -1), Alert::decodeError) << message;
    }
}

// In suites for export, the certificate's key signs a short key, which encrypts the premaster secret.
TEST(RsaKeyTransport, ExportSuitesUseAShortKey) {
    KeyPeers<TLSV10Protocol> pair(tls10, CipherSpec::RSA);
    pair.ownServerKey(KeyKind::RSA);
    pair.client.shp->pendingCipherSpec.Strength = CipherSpec::export40;
    // The short key has 512 bits and belongs to the server alone. The client learns it from the
    // signed message.
    pair.server.shp->temporaryRsaKey = std::make_shared<ZVTRSATempKeyPair>(&pair.server.shp->context->algorithmFactory, 512);
    ASSERT_GT(pair.server.protocol.SendServerKeyExchange(), 0);
    ZVTBuffer spoilt = pair.server.protocol.sent;
    // The modulus starts at byte 6, behind the header and its two-byte length, so this changes the
    // short key and the signature no longer fits.
    spoilt.assignAt(10, spoilt[10] ^ 1);
    pair.client.receive(spoilt);
    EXPECT_EQ(errorOf([&] { return pair.client.protocol.RcvServerKeyExchange(); }), Code::Engine::certificateRefused);
    pair.serverToClient();
    ASSERT_EQ(pair.client.protocol.RcvServerKeyExchange(), 0);
    ASSERT_EQ(pair.client.protocol.SendClientKeyExchange(), 0);
    // 64 bytes are the 512 bits of the short key. With the certificate's key it would be 256.
    EXPECT_EQ(pair.client.protocol.sent.getLength(), 6 + 64U);
    pair.clientToServer();
    ASSERT_EQ(pair.server.protocol.RcvClientKeyExchange(), 1);
    EXPECT_EQ(pair.server.protocol.premaster, pair.client.protocol.premaster);
}

// In any other suite, a short key can only come from an attacker.
TEST(RsaKeyTransport, OtherSuitesTakeNoShortKey) {
    // The same protocol class runs with TLS 1.0 and with TLS 1.2 as the agreed version, and the
    // rule has to hold for both.
    for (const bool tls12Client : {false, true}) {
        KeyPeers<TLSV12Protocol> pair(tls12Client ? tls12 : tls10, CipherSpec::RSA);
        pair.client.trust(KeyKind::RSA);
        // A modulus of one byte and the start of the next length. The expected error is noCiphers
        // and not one about lengths, so the suite decides.
        pair.client.receive(hex("0C00000400010100"));
        EXPECT_EQ(errorOf([&] { return pair.client.protocol.RcvServerKeyExchange(); }), Code::noCiphers);
        EXPECT_EQ(pair.client.protocol.alert, handshakeFailure);
    }
}

// Whatever a client sends, the server continues in the same way. If it showed which secrets are good, an attacker could decrypt recorded connections.
TEST(RsaKeyTransport, BadPremasterSecretsGoOnWithRandomOnes) {
    KeyPeers<TLSV12Protocol> pair(tls12, CipherSpec::RSA);
    pair.ownServerKey(KeyKind::RSA);
    // The filling byte must not be 0, because the first zero after the block type ends the
    // padding. 256 is the size of the RSA modulus, so the result is a complete block for
    // encryptBlock.
    const auto padded = [](std::string_view start, std::string_view end) {  // fills up to 256 bytes between start and end
        ZVTBuffer block = hex(start);
        const ZVTBuffer tail = hex(end);
        while (block.getLength() + tail.getLength() < 256)
            block.append(0x55);
        block.append(tail);
        return block;
    };
    // 48 bytes: the version 3.3 and 46 times 0x77.
    const std::string secret = "0303" + std::string(92, '7');
    struct Case {
        ZVTBuffer block;
        bool good;
    };
    // A good block is 00 02, nonzero padding, 00 and a secret of 48 bytes. The bad ones have, in
    // turn: a wrong first byte, block type 01, 01 as the separator, a zero too early in the
    // padding, a secret of 49 bytes, one of 47, and the version 2.0.
    const Case cases[] = {
        {padded("0002", "00" + secret), true},
        {padded("0002", "000301" + std::string(92, '7')), true},  // the agreed version in place of the offered one
        {padded("0102", "00" + secret), false},
        {padded("0001", "00" + secret), false},
        {padded("0002", "01" + secret), false},
        {padded("00025500", "00" + secret), false},
        {padded("0002", "00" + secret + "77"), false},
        {padded("0002", "00" + secret.substr(2)), false},
        {padded("0002", "000200" + std::string(92, '7')), false},
    };
    for (const Case& test : cases) {
        // 0x0102 = 258 is the two-byte length 0x0100 and the ciphertext of 256 bytes.
        ZVTBuffer message = hex("100001020100");
        message.append(encryptBlock(testKey(KeyKind::RSA), test.block));
        // Without this, a secret from the round before could be mistaken for the result of this
        // one.
        pair.server.protocol.premaster.clear();
        pair.server.receive(message);
        EXPECT_EQ(pair.server.protocol.RcvClientKeyExchange(), 1);
        const ZVTASNCBuffer premaster = pair.server.protocol.premaster;
        ASSERT_EQ(premaster.getLength(), 48U);
        // The secret is the end of the block, 256 - 48 = 208. For a bad block the server must hold
        // something else, still 48 bytes long, and the checks around this line show the same
        // result and no alert as for a good one.
        EXPECT_EQ(premaster == ZVTASNCBuffer(test.block).sub(208, 48), test.good);
        EXPECT_EQ(pair.server.protocol.alert, -1);
    }
}

}  // namespace
