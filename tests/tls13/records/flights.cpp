// Handshake messages between the sequencer and the records, and their transcript.

#include "codec/tls/hellorandom.h"
#include "state/environment/records.h"
#include "tls13/keys/pair.h"

namespace {

ZVTBuffer join(std::initializer_list<ZVTASNCBuffer> parts) {
    ZVTBuffer all;
    for (const ZVTASNCBuffer part : parts)
        all.append(part);
    return all;
}
ZVTBuffer encode(TLSV13Handshake message) {
    zvtsslData data;
    message.encode(data);
    return data.takeBuffer();
}
// TLS 1.3 sends a HelloRetryRequest under type 2, the type of ServerHello. The fixed random is
// what tells the two apart, so it has to be set here.
TLSV13Handshake makeRetry(std::uint32_t suite) {
    TLSV13HelloRetryRequest retry;
    retry.random.setValue(ZVTASNCBuffer(helloRetryRequestRandom));
    retry.cipher_suite.set(suite);
    zvtsslData body;
    retry.encode(body);
    return {2, body.takeBuffer()};
}

}  // namespace

TEST(Tls13Flights, MessagesMayBeSplitAndPacked) {
    Pair pair;
    pair.useHandshakeKeys();
    const ZVTBuffer first = encode(makeMessage(8, text("first"))), second = encode(makeMessage(11, text("the second one")));
    const ZVTBuffer both = join({first, second});
    // The first message takes 4 + 5 = 9 bytes and the second 4 + 14 = 18. The cut at 12 thus packs
    // one whole message with 3 bytes of the next header, and the other 15 bytes come in a later
    // record.
    writeRecord(pair.client.records(), 22, ZVTASNCBuffer(both).sub(0, 12));
    const std::uint8_t compatibility[] = {1};
    writeRecord(pair.client.records(), 20, {compatibility, 1});  // is ignored, and changes nothing
    writeRecord(pair.client.records(), 22, ZVTASNCBuffer(both).sub(12, both.getLength() - 12));
    pair.server.flight().receive();
    EXPECT_EQ(pair.server.flight().getNextType(), 8);
    EXPECT_TRUE(pair.server.flight().pop_front()->hs_body.value == text("first"));
    EXPECT_TRUE(pair.server.flight().pop_front()->hs_body.value == text("the second one"));
    EXPECT_EQ(pair.server.flight().pop_front(), nullptr);

    // Five bytes are the header and one byte of the body, so the fragment is accepted but the
    // message stays open.
    writeRecord(pair.client.records(), 22, ZVTASNCBuffer(first).sub(0, 5));
    EXPECT_EQ(errorOf([&] { pair.server.flight().addFragment(ZVTASNCBuffer(pair.server.receive(22))); }), 0);
    EXPECT_EQ(errorOf([&] { pair.server.flight().demandMessageBoundary(); }), Code::alertQueued);  // keys must not change inside a message
}

TEST(Tls13Flights, LimitOfMessagesHolds) {
    Pair pair;
    pair.server.environment->records->maxSslMessageSize = 20000;
    // The header announces 0x010000 = 65536 bytes of body, and 2 * 16384 = 32768 bytes follow.
    // Both figures exceed the limit of 20000, and the message never completes, so the refusal must
    // come before its end. Description 50 is decode_error.
    std::uint8_t header[] = {11, 1, 0, 0};
    writeRecord(pair.client.records(), 22, {header, sizeof header});
    ZVTBuffer much;
    much.resize(16384);
    for (int i = 0; i < 2; ++i)
        writeRecord(pair.client.records(), 22, much);
    EXPECT_EQ(errorOf([&] { pair.server.flight().receive(); }), Code::alertQueued);
    EXPECT_EQ(pair.server.connection->getEnding().sentAlert.value().description, 50U);
}

TEST(Tls13Transcript, RetryReplacesTheFirstHello) {
    for (const std::uint32_t suite : {0x1301U, 0x1302U}) {
        Pair pair;
        const TLSV13Handshake hello = makeMessage(1, text("first"));
        // The hello goes in before its hash is known, because the retry decides the suite and with
        // it the hash. The retry then turns the hello into a message of type 254 that holds the
        // digest: 4 + 32 bytes with SHA-256 under 0x1301, 4 + 48 with SHA-384 under 0x1302.
        pair.record(hello);
        pair.record(makeRetry(suite));
        EXPECT_EQ(pair.client.crypto().cipherSuite.suiteCode, suite);
        const ZVTBuffer hash = tls13Digest(suite == 0x1302 ? 2 : 1, encode(hello), nullptr);
        const ZVTBuffer expected = join({encode(makeMessage(254, hash)), encode(makeRetry(suite))});
        EXPECT_TRUE(pair.client.records().transcript.getAllHSTraffic() == expected);
        EXPECT_TRUE(pair.client.records().transcript.getBinderHSTraffic(false) == expected);
    }
}

TEST(Tls13Transcript, LateRetryLeavesTheKeysAlone) {
    Pair pair;
    pair.useApplicationKeys();
    const tls13CryptoProcessor* const before = &pair.client.crypto();
    pair.record(makeRetry(0x1302));
    // Addresses are compared, so even an equal new object would fail here.
    EXPECT_EQ(&pair.client.crypto(), before);
    pair.client.send(text("still secret"));
    EXPECT_TRUE(pair.server.receive() == text("still secret"));
}

TEST(Tls13Transcript, LateAuthenticationCoversItsOwnExchange) {
    Pair pair;
    pair.useApplicationKeys();
    const tls13Transcript& transcript = pair.client.records().transcript;
    const ZVTBuffer handshake = transcript.getAllHSTraffic();
    // The body opens with a context of one byte, written as its length and its value: request1 is
    // 1, 'a', "r" and answer1 is 1, 'a', "c". The shared 'a' ties the answer to its request.
    const auto withContext = [](unsigned type, char context, std::string_view rest) {
        return makeMessage(type, text(std::string{'\1', context} + std::string(rest)));
    };
    const TLSV13Handshake request1 = withContext(13, 'a', "r"), request2 = withContext(13, 'b', "r");
    const TLSV13Handshake answer1 = withContext(11, 'a', "c"), answer2 = withContext(11, 'b', "");
    const TLSV13Handshake verify1 = makeMessage(15, text("v"));
    pair.record(request1);
    pair.record(request2);
    pair.record(answer1);
    EXPECT_TRUE(transcript.getClientCertVerify() == join({handshake, encode(request1), encode(answer1)}));
    pair.record(verify1);
    EXPECT_TRUE(transcript.getClientFinishedVerify() == join({handshake, encode(request1), encode(answer1), encode(verify1)}));
    EXPECT_TRUE(pair.client.crypto().finishedVerify() == pair.server.crypto().finishedVerifyDecode());
    pair.record(makeMessage(20, text("f")));
    // The tickets arrive while request2 is still open. They must neither enter the transcript of
    // its exchange nor push the request out.
    for (int i = 0; i < 40; ++i)
        pair.record(makeMessage(4, text("ticket")));
    pair.record(answer2);  // empty: no CertificateVerify follows, and the old one no longer counts
    EXPECT_TRUE(transcript.getClientFinishedVerify() == join({handshake, encode(request2), encode(answer2)}));
}

// A silent connection keeps later messages for its whole life, and the peer decides how many it sends. Without a limit, it could use up the memory.
TEST(Tls13Transcript, LaterMessagesAreKeptUpToALimit) {
    Pair pair;
    pair.useApplicationKeys();
    tls13Transcript& transcript = pair.server.records().transcript;
    const ZVTBuffer handshake = transcript.getAllHSTraffic();
    const auto countLater = [&] { return transcript.getAllHSTraffic().getLength() - handshake.getLength(); };
    ZVTBuffer large;
    large.resize(30000);
    const auto withContext = [&](unsigned type, char context) {
        ZVTBuffer body(text(std::string{'\1', context}));
        body.append(large);
        return makeMessage(type, body);
    };
    const TLSV13Handshake answered = withContext(13, 'a'), open = withContext(13, 'b'), answer = withContext(11, 'a'), late = withContext(11, 'b');
    // The open request is the oldest of the later messages, and 5 * 30004 bytes of tickets follow
    // it. Dropping simply the oldest ones would lose it, though its answer is still to come.
    pair.record(open);
    for (int i = 0; i < 5; ++i)
        pair.record(makeMessage(4, large));
    EXPECT_LE(countLater(), 65536U);
    // This exchange and the open request take 3 * 30006 = 90018 bytes, more than 65536. The limit
    // has to give way until endExchange, because a signature cannot be checked against a shortened
    // transcript.
    pair.record(answered);
    pair.record(answer);
    EXPECT_TRUE(transcript.getClientCertVerify() == join({handshake, encode(answered), encode(answer)})) << "the exchange under way is kept whole";
    transcript.endExchange(true);
    EXPECT_LE(countLater(), 65536U);
    pair.record(late);
    EXPECT_TRUE(transcript.getClientCertVerify() == join({handshake, encode(open), encode(late)})) << "an open request stays";
    transcript.endExchange(false);
    EXPECT_LE(countLater(), 65536U);
}
