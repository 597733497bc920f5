#include "codec/dtls/flight.h"
#include "codec/dtls/window.h"

#include <numeric>

#include "captures.h"
#include "support.h"

namespace {
constexpr int needMore = ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE, valueError = ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE,
              pushBack = ZVTSSLPROTOCOLDISSECTOR_ERROR_PUSHBACK, noFlight = ZVTSSLPROTOCOLDISSECTOR_ERROR_NO_FLIGHT;

ZVTFastBuffer sample(unsigned length) {
    ZVTFastBuffer bytes;
    bytes.resize(length);
    std::iota(bytes.getValue(), bytes.getValue() + length, static_cast<unsigned char>(1));
    return bytes;
}

struct Piece {
    unsigned offset, end;
    unsigned total = 300, sequence = 7, type = 11;
};

DTLSV10Record recordOf(std::initializer_list<Piece> pieces) {
    const ZVTFastBuffer whole = sample(1000);
    DTLSV10HandshakeDissector fragments;
    for (const Piece& piece : pieces) {
        DTLSV10HandshakeFragment fragment;
        fragment.msg_type.set(piece.type);
        fragment.length.set(piece.total);
        fragment.message_seq.set(piece.sequence);
        fragment.fragment_offset.set(piece.offset);
        fragment.body.setValue(ZVTASNCBuffer(whole).sub(piece.offset, piece.end - piece.offset));
        fragments.addChild(fragment);
    }
    DTLSV10Record record;
    record.contentType.set(22);
    fragments.encode(record);
    return record;
}

DTLSV10Handshake messageOf(unsigned type, std::string_view body = "") {
    return DTLSV10Handshake(SSLV3Handshake(type, bytesOf(body)));
}
}  // namespace

TEST(DTLS, RecordsOfRealPeersDecodeAndEncodeBack) {
    for (const auto& datagrams : {captures::dtlsClient, captures::dtlsServer})
        for (const std::string_view datagram : datagrams) {
            zvtsslData data(bytesOf(datagram));
            std::string again;
            while (data.getRemaining() != 0) {
                DTLSV10Record record;
                record.decode(data);
                again += encoded(record);
            }
            EXPECT_EQ(again, datagram);
            tryDamaged(bytesOf(datagram), [](zvtsslData& damaged) { DTLSV10Record().decode(damaged); });
        }
}

TEST(DTLS, CookieExchangeOfARealPeer) {
    const auto messageIn = [](std::string_view datagram) {
        zvtsslData data(bytesOf(datagram));
        DTLSV10Record record;
        record.decode(data);
        DTLSV10HandshakeDissector fragments;
        fragments.decode(record);
        return zvtsslData(fragments.at(0).body.value);
    };
    zvtsslData firstBody = messageIn(captures::dtlsClient[0]), requestBody = messageIn(captures::dtlsServer[0]),
               secondBody = messageIn(captures::dtlsClient[1]);
    DTLSV10ClientHello first, second;
    DTLSV10HelloVerifyRequest request;
    first.decode(firstBody);
    request.decode(requestBody);
    second.decode(secondBody);
    EXPECT_EQ(first.client_version.dtlsMinor.get(), 2u);  // DTLS 1.2
    EXPECT_TRUE(first.cookie.value.empty());
    EXPECT_EQ(request.cookie.value.getLength(), 20u);
    EXPECT_EQ(second.cookie.value.compare(request.cookie.value), 0);
    zvtsslData a, b;
    first.encodeForCookie(a);
    second.encodeForCookie(b);
    EXPECT_EQ(hexOf(a.getBuffer()), hexOf(b.getBuffer()));
    EXPECT_EQ(encoded(second), hexOf(secondBody.getBuffer()));
}

TEST(DTLS, VersionsAreComplementsOnTheWire) {
    DTLSVersion version(1, 2);
    EXPECT_EQ(encoded(version), "FEFD");
    EXPECT_TRUE(DTLSVersion(1, 2) < DTLSVersion(1, 0));
    DTLSV10HelloVerifyRequest request;
    EXPECT_EQ(encoded(request), "FEFF00");
}

TEST(DTLS, ShortRecordsAndFragmentsWait) {
    DTLSV10Record record;
    zvtsslData data(bytesOf("16 FEFF 0000 000000000001 0003 AABB"));
    EXPECT_EQ(decodeError(record, data), needMore);
    EXPECT_EQ(data.getPosition(), 0u);
    data.append(bytesOf("CC"));
    record.decode(data);
    EXPECT_EQ(record.sequenceNumber.getNumber(), 1u);
    zvtsslData macInput;
    record.encodeMacInput(macInput, 9);
    EXPECT_EQ(hexOf(macInput.getBuffer()), withoutBlanks("0000 000000000001 16 FEFF 0009 AABBCC"));

    zvtsslData fragmentData(bytesOf("0B 000002 0001 000000 000002 AA"));
    DTLSV10HandshakeFragment fragment;
    EXPECT_EQ(decodeError(fragment, fragmentData), needMore);
    EXPECT_EQ(fragmentData.getPosition(), 0u);
    fragmentData.append(bytesOf("BBFF"));
    fragment.decode(fragmentData);
    EXPECT_TRUE(fragment.isWholeMessage());
    EXPECT_EQ(fragmentData.getRemaining(), 1u);

    zvtsslData typeZero(bytesOf("00 FEFF 0000 000000000001 0000"));
    EXPECT_EQ(decodeError(record, typeZero), valueError);
    EXPECT_EQ(typeZero.getRemaining(), 0u);
}

TEST(DTLS, FragmentsJoinInAnyOrderAndCut) {
    const struct {
        const char* name;
        std::vector<Piece> pieces;
        bool complete;
    } cases[] = {
        {"last first", {{200, 300}, {0, 100}, {100, 200}}, true},
        {"repeated", {{0, 100}, {0, 100}, {100, 300}}, true},
        {"overlapping", {{0, 150}, {100, 300}}, true},
        {"around the middle", {{100, 200}, {0, 300}}, true},
        {"islands", {{50, 60}, {100, 110}, {0, 105}, {108, 300}}, true},
        {"gap", {{0, 100}, {101, 300}}, false},
        {"empty piece of a message that is not", {{0, 0}, {0, 100}}, false},
        {"past the end", {{0, 299}, {299, 301}}, false},
        {"other length", {{0, 100}, {100, 300, 301}}, false},
        {"other type", {{0, 100}, {100, 300, 300, 7, 12}}, false},
        {"older message", {{0, 300, 300, 6}}, false},
        {"without a body", {{0, 0, 0}}, true},
    };
    for (const auto& c : cases) {
        DTLSV10HandshakeReadProcessor processor;
        processor.setExpectedMessageSeq(7);
        bool complete = false;
        for (const Piece& piece : c.pieces)
            complete = processor.addRecord(recordOf({piece}));
        ASSERT_EQ(complete, c.complete) << c.name;
        if (!complete)
            continue;
        const unsigned total = c.pieces[0].total;
        EXPECT_EQ(hexOf(processor.body.value), hexOf(ZVTASNCBuffer(sample(1000)).sub(0, total))) << c.name;
        EXPECT_TRUE(processor.isWholeMessage());
        encoded(processor);
        EXPECT_FALSE(processor.isComplete() || processor.reassemble());  // ready for the next one
    }
}

TEST(DTLS, LaterMessagesArePushedBack) {
    DTLSV10HandshakeReadProcessor processor;
    processor.setExpectedMessageSeq(7);
    EXPECT_EQ(thrownBy([&] { processor.addRecord(recordOf({{0, 300}, {0, 10, 300, 8}})); }), pushBack);
    EXPECT_TRUE(processor.isComplete());
}

TEST(DTLS, MessagesAreCutToTheRecord) {
    for (const unsigned payload : {0u, 12u, 17u, 112u, 1000u})
        for (const unsigned length : {0u, 1u, 250u}) {
            DTLSV10Handshake message = messageOf(11);
            message.setBody(sample(length));
            zvtsslData data;
            message.encode(data);
            data.rewind();
            DTLSV10HandshakeWriteProcessor writer(payload);
            writer.decode(data);
            DTLSV10HandshakeReadProcessor reader;
            unsigned records = 0;
            do {
                DTLSV10Record record;
                writer.nextFragment(record);
                EXPECT_LE(record.length.get(), std::max(payload, 13u));
                reader.addRecord(record);
            } while (!writer.isDone() && ++records < 1000);
            ASSERT_TRUE(reader.isComplete()) << payload << ' ' << length;
            EXPECT_EQ(hexOf(reader.body.value), hexOf(sample(length)));
        }
}

TEST(DTLS, FlightsOfBothSides) {
    const std::string hello = "FEFD" + std::string(64, '1') + "00", rest = "0002002F0100";
    DTLSV10HandshakeFlight clientWrites(false, true, false), clientReads(false, false, false);
    EXPECT_EQ(clientWrites.getFlight(), 1u);
    EXPECT_EQ(clientReads.getFlight(), 2u);
    EXPECT_EQ(clientWrites.flightOfMessage(messageOf(1, hello + "00" + rest)), 1u);
    EXPECT_EQ(clientWrites.flightOfMessage(messageOf(1, hello + "01AA" + rest)), 3u);
    EXPECT_EQ(clientWrites.flightOfMessage(messageOf(20)), 5u);
    EXPECT_EQ(clientReads.flightOfMessage(messageOf(14)), 4u);
    EXPECT_EQ(clientReads.flightOfMessage(DTLSV10ChangeCipherSpec()), 6u);
    EXPECT_EQ(thrownBy([&] { clientReads.flightOfMessage(messageOf(16)); }), noFlight);

    clientWrites.setFlight(5);
    EXPECT_EQ(thrownBy([&] { clientWrites.setFlight(4); }), valueError);
    clientWrites.addMessage(messageOf(16));
    clientWrites.addMessage(DTLSV10ChangeCipherSpec());
    EXPECT_FALSE(clientWrites.isReadyToSend());
    clientWrites.addMessage(messageOf(20));
    EXPECT_TRUE(clientWrites.isReadyToSend());
    clientWrites.nextFlight();
    EXPECT_EQ(clientWrites.previousCount(), 3u);
    EXPECT_EQ(clientWrites.count(), 0u);
}

TEST(DTLS, WindowAcceptsEachNumberOnce) {
    for (const unsigned size : {64u, 128u}) {
        zvtsslSlidingWindow window(size);
        EXPECT_TRUE(window.update(0));
        EXPECT_FALSE(window.update(0));
        EXPECT_TRUE(window.update(1000));
        EXPECT_TRUE(window.update(1001));
        EXPECT_FALSE(window.update(1000));
        EXPECT_TRUE(window.update(1001 - size + 1));
        EXPECT_FALSE(window.update(1001 - size + 1));
        EXPECT_FALSE(window.update(1001 - size));  // too old
        EXPECT_TRUE(window.update(1001 + size));   // moves on by exactly its size
        EXPECT_FALSE(window.check(1001));
        EXPECT_TRUE(window.update((std::uint64_t(1) << 32) + 1001 + size));  // the high half counts too
    }
}
