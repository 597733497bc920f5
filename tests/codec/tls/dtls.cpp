/*
 * Checks the DTLS handshake code against captured datagrams and hand-made fragments. Captured
 * handshake records are decoded, encoded back and compared as hex, while synthetic messages take
 * the round trip from write processor to read processor and must come out unchanged. The helpers
 * cut fragment bodies out of one counting byte pattern, so a piece joined at the wrong offset
 * shows up in the comparison. The remaining tests cover flight numbers, version order and the
 * window that refuses repeated record numbers.
 */
#include "codec/dtls/flight.h"
#include "codec/dtls/window.h"

#include <numeric>

#include "captures.h"
#include "fragments.h"
#include "support.h"

namespace {
constexpr int noFlight = ZVTSSLPROTOCOLDISSECTOR_ERROR_NO_FLIGHT;

// Yields 1, 2, 3 and so on, wrapping from 255 to 0, so a shorter sample is a prefix of a longer
// one. Expected bodies rely on that.
ZVTFastBuffer sample(unsigned length) {
    ZVTFastBuffer bytes;
    bytes.resize(length);
    std::iota(bytes.getValue(), bytes.getValue() + length, static_cast<unsigned char>(1));
    return bytes;
}

// A half-open range, end excluded: {100, 200} carries bytes 100 to 199. Cases that name only two
// numbers get a 300-byte message of type 11.
struct Piece {
    unsigned offset, end;
    unsigned total = 300, type = 11;
};

DTLSV10HandshakeFragment fragmentOf(const Piece& piece) {
    DTLSV10HandshakeFragment fragment;
    fragment.msg_type.set(piece.type);
    fragment.length.set(piece.total);
    fragment.fragment_offset.set(piece.offset);
    // The pattern is longer than the default total on purpose: {299, 301} can then carry a real
    // byte beyond the 300 declared. A piece must not end after 1000.
    fragment.body.setValue(ZVTASNCBuffer(sample(1000)).sub(piece.offset, piece.end - piece.offset));
    return fragment;
}

DTLSV10HandshakeFragment fragmentIn(ZVTASNCBuffer bytes) {
    zvtsslData data(bytes);
    DTLSV10HandshakeFragment fragment;
    fragment.decode(data);
    return fragment;
}

DTLSV10Handshake messageOf(unsigned type, std::string_view body = "") {
    return DTLSV10Handshake(SSLV3Handshake(type, bytesOf(body)));
}
}  // namespace

TEST(DTLS, FragmentsOfRealPeersDecodeAndEncodeBack) {
    for (const auto& datagrams : {captures::dtlsClient, captures::dtlsServer}) {
        std::string all;
        // Records are read from the joined datagrams, so the break below ends the whole side at
        // its first non-handshake record, not just one datagram.
        for (const std::string_view datagram : datagrams)
            all += datagram;
        for (const PlainRecord& record : recordsIn(bytesOf(all), Framing::datagram)) {
            if (record.type != ContentType::handshake)
                break;  // what follows a ChangeCipherSpec is encrypted
            zvtsslData data(record.fragment);
            DTLSV10HandshakeDissector fragments;
            fragments.decode(data);
            EXPECT_EQ(encoded(fragments), hexOf(record.fragment));
            tryDamaged(record.fragment, [](zvtsslData& damaged) { DTLSV10HandshakeDissector().decode(damaged); });
        }
    }
}

TEST(DTLS, CookieExchangeOfARealPeer) {
    // Takes the first fragment's body as the whole message, which holds only while the captured
    // hello is not split.
    const auto messageIn = [](std::string_view datagram) {
        return zvtsslData(fragmentIn(recordsIn(bytesOf(datagram), Framing::datagram).at(0).fragment).body.value);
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
    // The first hello has an empty cookie and the second a 20-byte one, so equal output means the
    // cookie itself is left out of these bytes.
    first.encodeForCookie(a);
    second.encodeForCookie(b);
    EXPECT_EQ(hexOf(a.getBuffer()), hexOf(b.getBuffer()));
    EXPECT_EQ(encoded(second), hexOf(secondBody.getBuffer()));
}

TEST(DTLS, VersionsAreComplementsOnTheWire) {
    DTLSVersion version(1, 2);
    // Each part is sent as 255 minus its value: 1 gives FE and 2 gives FD. A newer version
    // therefore compares as smaller.
    EXPECT_EQ(encoded(version), "FEFD");
    EXPECT_TRUE(DTLSVersion(1, 2) < DTLSVersion(1, 0));
    DTLSV10HelloVerifyRequest request;
    EXPECT_EQ(encoded(request), "FEFF00");
}

TEST(DTLS, ShortFragmentsWait) {
    // Twelve header bytes announce a two-byte body, but only AA is there. The failed decode must
    // leave the position at 0, so that the same data can be decoded again once more bytes are
    // appended.
    zvtsslData fragmentData(bytesOf("0B 000002 0001 000000 000002 AA"));
    DTLSV10HandshakeFragment fragment;
    EXPECT_EQ(decodeError(fragment, fragmentData), needMore);
    EXPECT_EQ(fragmentData.getPosition(), 0u);
    fragmentData.append(bytesOf("BBFF"));
    fragment.decode(fragmentData);
    EXPECT_EQ(hexOf(fragment.body.value), "AABB");
    EXPECT_EQ(fragmentData.getRemaining(), 1u);
}

TEST(DTLS, FragmentsJoinInAnyOrderAndCut) {
    const struct {
        const char* name;
        std::vector<Piece> pieces;
        // Completeness needs every byte from 0 to the total, with matching type and total: the gap
        // case lacks only byte 100. An empty message still needs its one empty piece.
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
        {"other type", {{0, 100}, {100, 300, 300, 12}}, false},
        {"without a body", {{0, 0, 0}}, true},
    };
    for (const auto& c : cases) {
        DTLSV10HandshakeReadProcessor processor;
        for (const Piece& piece : c.pieces)
            processor.store(fragmentOf(piece));
        ASSERT_EQ(processor.reassemble(), c.complete) << c.name;
        if (!c.complete)
            continue;
        const unsigned total = c.pieces[0].total;
        EXPECT_EQ(hexOf(processor.body.value), hexOf(ZVTASNCBuffer(sample(1000)).sub(0, total))) << c.name;
    }
}

TEST(DTLS, MessagesAreCutToTheRecord) {
    // A fragment header takes 12 bytes, so payloads 0 and 12 leave no room for a body and the
    // limit rises to 13. With 17, five body bytes fit, and 250 bytes need at least 50 fragments.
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
            // The body runs at least once because an empty message also needs a fragment. The
            // count ends the loop if the writer never reports that it is done.
            do {
                const ZVTFastBuffer text = writer.nextFragment();
                EXPECT_LE(text.getLength(), std::max(payload, 13u));
                reader.store(fragmentIn(text));
            } while (!writer.isDone() && ++records < 1000);
            ASSERT_TRUE(reader.reassemble()) << payload << ' ' << length;
            EXPECT_EQ(hexOf(reader.body.value), hexOf(sample(length)));
        }
}

TEST(DTLS, FlightsOfBothSides) {
    // Version, 32 random bytes and an empty session id come first; the cookie goes between the two
    // strings. Its presence alone separates flight 3 from flight 1.
    const std::string hello = "FEFD" + std::string(64, '1') + "00", rest = "0002002F0100";
    DTLSV10HandshakeFlight client(false), server(true);
    EXPECT_EQ(client.flightOfMessage(messageOf(1, hello + "00" + rest)), 1u);
    EXPECT_EQ(client.flightOfMessage(messageOf(1, hello + "01AA" + rest)), 3u);
    EXPECT_EQ(client.flightOfMessage(messageOf(20)), 5u);
    EXPECT_EQ(server.flightOfMessage(messageOf(14)), 4u);
    EXPECT_EQ(server.flightOfMessage(DTLSV10ChangeCipherSpec()), 6u);
    EXPECT_EQ(thrownBy([&] { server.flightOfMessage(messageOf(16)); }), noFlight);

    client.setFlight(5);
    // Flight 4 belongs to the server, so the client must refuse it.
    EXPECT_EQ(thrownBy([&] { client.setFlight(4); }), valueError);
    client.addMessage(messageOf(16));
    client.addMessage(DTLSV10ChangeCipherSpec());
    // Flight 5 counts as complete only once the Finished message, type 20, has been added.
    EXPECT_FALSE(client.isReadyToSend());
    client.addMessage(messageOf(20));
    EXPECT_TRUE(client.isReadyToSend());
    client.nextFlight();
    // The three messages sent become the previous flight, and the new one starts out not ready.
    EXPECT_EQ(client.previousCount(), 3u);
    EXPECT_FALSE(client.isReadyToSend());
}

TEST(DTLS, WindowAcceptsEachNumberOnce) {
    // Must stay at or below 1001, or the unsigned subtractions below wrap around.
    constexpr unsigned size = zvtsslSlidingWindow::size;
    zvtsslSlidingWindow window;
    EXPECT_TRUE(window.update(0));
    EXPECT_FALSE(window.update(0));
    EXPECT_TRUE(window.update(1000));
    EXPECT_TRUE(window.update(1001));
    EXPECT_FALSE(window.update(1000));
    // With 1001 as the highest number seen, this is the oldest one still inside the window.
    EXPECT_TRUE(window.update(1001 - size + 1));
    EXPECT_FALSE(window.update(1001 - size + 1));
    EXPECT_FALSE(window.update(1001 - size));  // too old
    EXPECT_TRUE(window.update(1001 + size));   // moves on by exactly its size
    EXPECT_FALSE(window.update(1001));
    EXPECT_TRUE(window.update((std::uint64_t(1) << 32) + 1001 + size));  // the window must compare all 64 bits
}
