// A network that forges datagrams, and peers that lie.

#include <algorithm>

#include "dtls/link.h"
#include "record/protection.h"

namespace {

const std::string fatalAlert = "\x02\x28";

// Returns a record of any type, sealed with the write keys of a side.
std::string seal(Side& side, std::uint8_t type, const std::string& text) {
    Direction& direction = side.engine().write;
    const std::uint64_t number = direction.sequence++;
    ZVTBuffer body;
    sealFragment(direction, {1ULL << 48 | number, type, {0xFE, 0xFD}}, ZVTASNCBuffer(text), {}, 0, body);
    return WireRecord{type, 1, number, {reinterpret_cast<const char*>(body.getValue()), body.getLength()}}.encode();
}

Datagrams makeForgeries(unsigned firstEpoch) {
    Datagrams forged = {"x", std::string(13, '\0'), std::string(700, '\xFF'), WireRecord{23, 1, 9, "cut short"}.encode().substr(0, 17)};
    const std::string bodies[] = {"",
                                  "\x01",
                                  fatalAlert,
                                  std::string("\x01\x00", 2),
                                  std::string(16, 'f'),
                                  std::string(24, 'f'),
                                  std::string(47, 'f'),
                                  std::string(64, 'f'),
                                  fragmentOf(HandshakeType::finished, 3, 12, 0, std::string(12, 'f')),
                                  fragmentOf(HandshakeType::helloRequest, 0, 0, 0, "")};
    for (unsigned epoch = firstEpoch; epoch <= 3; ++epoch) {
        for (const unsigned type : {0, 19, 20, 21, 22, 23, 24, 25}) {
            for (const std::uint64_t number : {1ULL, 1ULL << 31, 1ULL << 32, (1ULL << 48) - 1}) {
                for (const std::string& body : bodies)
                    forged.push_back(WireRecord{type, epoch, number, body}.encode());
            }
        }
    }
    return forged;
}

TEST(Forgeries, ChangeNothingOnAnEstablishedConnection) {
    const Settings cbc = suite("TLS_RSA_WITH_AES_128_CBC_SHA"), macLast = {{ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE, 1}};
    const Settings limited = {{ZVT_ENFORCE_GCM_RESTRICTION_EX, 1}};
    const Datagrams forged = makeForgeries(0);
    for (const Settings& settings :
         {dtls12 + ephemeral + limited, dtls12 + cbc, dtls12 + cbc + macLast, dtls10, dtls12 + suite("TLS_RSA_WITH_AES_128_CCM"),
          dtls12 + suite("TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256"), dtls12 + suite("TLS_RSA_WITH_NULL_SHA256")}) {
        Link link({.client = settings + withEvents});
        ASSERT_TRUE(link.connect());
        for (Side* to : {&link.client, &link.server}) {
            Side& from = link.peerOf(*to);
            Datagrams sent;
            for (std::size_t i = 0; i < forged.size(); ++i) {
                to->input.push_back(forged[i]);
                if (i % 100 != 0)
                    continue;
                sent.push_back("real " + std::to_string(i));
                ASSERT_OK(from.write(sent.back()));
                std::string spoilt = from.output.back();
                spoilt.back() ^= 1;
                to->input.push_back(spoilt);
                from.deliverTo(*to);
            }
            to->step();
            EXPECT_OK(to->code);
            EXPECT_EQ(to->received, sent);
            EXPECT_TRUE(to->output.empty());
        }
        link.expectEcho();
    }
}

// No MAC covers the padding. If an attacker could change it unnoticed, the receiver would help to decrypt other blocks.
TEST(Forgeries, InThePaddingCountWhateverIsSetForTLS) {
    const Settings lenient = {{ZVT_STRICTCHECK_CBCPADBYTES, 0}, {ZVT_USER_ENVPTR, "ZVT_PADDINGMAX_ON"}};
    Link link({.client = dtls12 + suite("TLS_RSA_WITH_AES_128_CBC_SHA") + lenient + withEvents});
    ASSERT_TRUE(link.connect());
    ASSERT_OK(link.client.write("x"));
    std::string& datagram = link.client.output.back();
    ASSERT_GT(datagram.size(), 256u);
    datagram[datagram.size() - 100] ^= 1;
    link.client.deliverTo(link.server);
    link.server.step();
    EXPECT_TRUE(link.server.received.empty());
    link.expectEcho();
}

TEST(Forgeries, DoNotStopAHandshakeOrBecomeItsData) {
    Datagrams forged = makeForgeries(1);
    for (const unsigned type : {ContentType::applicationData, ContentType::heartbeat})
        forged.push_back(WireRecord{type, 0, (1ULL << 48) - 1, "in the clear"}.encode());
    Link link;
    link.network = [&](Side&, Datagrams sent) {
        if (!sent.empty())
            sent.insert(sent.begin(), forged.begin(), forged.end());
        return sent;
    };
    link.turns(7);
    EXPECT_OK(link.client.code);
    EXPECT_OK(link.server.code);
    EXPECT_TRUE(link.client.received.empty() && link.server.received.empty());
}

TEST(Forgeries, BehindTheChangeCipherSpecOnlyKeysCount) {
    Link link;
    link.turns(5);
    link.server.step();
    const std::vector<WireRecord> last = recordsOf(std::exchange(link.server.output, {}));
    ASSERT_EQ(last.size(), 2u);
    link.client.input.push_back(last[0].encode());
    link.client.input.push_back(WireRecord{ContentType::alert, 0, 50, fatalAlert}.encode());
    for (unsigned number = 0; number < 10; ++number)
        link.client.input.push_back(
            WireRecord{22, 0, 60 + number, fragmentOf(HandshakeType::finished, number, 12, 0, std::string(12, 'f'))}.encode());
    link.client.step();
    EXPECT_TRUE(link.client.isWaiting());
    link.client.input.push_back(last[1].encode());
    link.client.step();
    EXPECT_OK(link.client.code);
}

TEST(Forgeries, OldRecordsStayOld) {
    Link link;
    ASSERT_TRUE(link.connect());
    Datagrams all;
    for (const std::uint64_t number : {5ULL, (1ULL << 31) + 6, (1ULL << 32) + 5, (1ULL << 48) - 1}) {
        link.client.engine().write.sequence = number;
        ASSERT_OK(link.client.write("once"));
        all.push_back(link.client.output.back());
        link.server.input.assign(all.rbegin(), all.rend());
        link.server.step();
        EXPECT_EQ(link.server.received.size(), all.size());
    }
    EXPECT_EQ(link.client.write("one too many"), ZVT_ERROR_SEQNUM_EXHAUSTED);
    EXPECT_EQ(link.client.write("again"), ZVT_INVALID_STATE);
}

TEST(Forgeries, TheLimitOfAKeyEndsTheConnection) {
    Link link({.server = dtls12 + ephemeral + withEvents + Settings{{ZVT_ENFORCE_GCM_RESTRICTION_EX, 1}}});
    ASSERT_TRUE(link.connect());
    link.client.engine().write.sequence = 23726567;
    ASSERT_OK(link.client.write("late"));
    link.turns(2);
    EXPECT_EQ(link.server.code, ZVT_ERROR_BYTECOUNT_EXHAUSTED);
}

// Each row changes the flight that holds a message. The messages get new numbers, so that the receiver sees no gap.
TEST(Liars, EveryMessageComesOnceAndInItsPlace) {
    using namespace HandshakeType;
    enum Change { leaveOut, repeat, spoil, empty };
    const struct {
        bool byClient;
        unsigned message;
        Change change;
        int code;
    } rows[] = {
        {false, certificate, leaveOut, ZVT_ERROR_BAD_MESSAGE},
        {false, certificate, repeat, ZVT_ERROR_BAD_MESSAGE},
        {false, serverHello, repeat, ZVT_ERROR_BAD_MESSAGE},
        {false, serverKeyExchange, leaveOut, ZVT_INTERNAL_ERROR},
        {false, serverKeyExchange, spoil, ZVT_ERROR_BAD_PEER},
        {true, certificate, leaveOut, ZVT_ERROR_BAD_CERT},
        {true, clientKeyExchange, leaveOut, ZVT_ERROR_BAD_MESSAGE},
        {true, clientKeyExchange, repeat, ZVT_ERROR_BAD_MESSAGE},
        {true, certificateVerify, spoil, ZVT_ERROR_BAD_PEER},
        {true, certificateVerify, leaveOut, ZVT_ERROR_IO},  // the server waits for it in vain
        {true, clientHello, empty, ZVT_ERROR_BAD_PEER},
        {false, helloVerifyRequest, empty, ZVT_ERROR_BAD_PEER},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        const Settings uncut = dtls12 + ephemeral + withEvents + Settings{{ZVT_DTLS_PMTU, 16000}};
        Link link({.client = uncut, .serverType = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, .clientKeys = Keyrings::get().small});
        Side& liar = row.byClient ? link.client : link.server;
        link.network = [&](Side& from, const Datagrams& sent) {
            Datagrams arriving;
            unsigned shift = 0;
            for (WireRecord record : recordsOf(sent)) {
                const bool isMeant = &from == &liar && record.isMessage(row.message);
                if (record.type == ContentType::handshake && record.epoch == 0)
                    record.setMessageNumber(record.getMessageNumber() + shift);
                if (isMeant && row.change == leaveOut) {
                    --shift;
                    continue;
                }
                if (isMeant && row.change == spoil)
                    record.body.back() ^= 1;
                if (isMeant && row.change == empty)
                    record.body = fragmentOf(row.message, record.getMessageNumber(), 0, 0, "");
                arriving.push_back(record.encode());
                if (isMeant && row.change == repeat) {
                    record.setMessageNumber(record.getMessageNumber() + ++shift);
                    arriving.push_back(record.encode());
                }
            }
            return arriving;
        };
        link.settle();
        Side& victim = link.peerOf(liar);
        EXPECT_EQ(victim.code, row.code);
        EXPECT_EQ(victim.handshake(), ZVT_INVALID_STATE);
        EXPECT_EQ(victim.write("secret"), ZVT_INVALID_STATE);
        EXPECT_NE(liar.code, 0);
    }
}

// The signature itself is correct: the server accepts it if it has asked for this pair of algorithms.
TEST(Liars, AProofNeedsAPairThatWasAskedFor) {
    const Settings uncut = dtls12 + ephemeral + withEvents + Settings{{ZVT_DTLS_PMTU, 16000}};
    const std::string sha256 = "ZVT_TLS_SIGALG_RSA_WITH_SHA256";
    for (const bool isAskedFor : {true, false}) {
        Link link({.client = uncut,
                   .server = uncut + Settings{{ZVT_SSL_EXTN_SIGALG, isAskedFor ? sha256 + ",ZVT_TLS_SIGALG_RSA_WITH_SHA512" : sha256}},
                   .serverType = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL,
                   .clientKeys = Keyrings::get().small});
        link.turns(4);
        const std::vector<WireRecord> flight = recordsOf({link.client.input.begin(), link.client.input.end()});
        link.client.input.clear();
        for (const WireRecord& record : flight) {
            if (record.isMessage(HandshakeType::serverHelloDone))
                link.client.engine().certificateRequestAlgorithms = {{HashCode::SHA512, SignatureCode::RSA}, {HashCode::SHA256, SignatureCode::RSA}};
            link.client.input.push_back(record.encode());
            link.client.step();
        }
        link.settle();
        EXPECT_EQ(link.server.code, isAskedFor ? 0 : ZVT_ERROR_BAD_PEER);
    }
}

TEST(Liars, AFinishedCountsOnlyBehindAChangeCipherSpecAndWithTwelveBytes) {
    const auto finishedOf = [](Side& client, const std::string& more) {
        const ZVTBuffer& value = client.engine().clientVerifyData;
        return std::string(reinterpret_cast<const char*>(value.getValue()), value.getLength()) + more;
    };
    for (const bool inTheClear : {true, false}) {
        Link link;
        link.turns(5);
        const std::vector<WireRecord> flight = recordsOf({link.server.input.begin(), link.server.input.end()});
        ASSERT_EQ(flight.size(), 3u);
        link.server.input = {flight[0].encode()};
        const std::string body = finishedOf(link.client, inTheClear ? "" : "x");
        std::string message = fragmentOf(HandshakeType::finished, flight[0].getMessageNumber() + 1, body.size(), 0, body);
        if (!inTheClear) {
            link.server.input.push_back(flight[1].encode());
            message = seal(link.client, ContentType::handshake, message);
        }
        link.server.input.push_back(inTheClear ? WireRecord{ContentType::handshake, 0, 9, message}.encode() : message);
        link.server.step();
        EXPECT_EQ(link.server.code, ZVT_ERROR_BAD_MESSAGE) << inTheClear;
    }
}

TEST(Liars, AWarningIsNoCertificate) {
    Link link({.serverType = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL});
    link.turns(4);
    link.server.input.push_back(WireRecord{ContentType::alert, 0, 7, "\x01\x29"}.encode());
    link.settle();
    EXPECT_EQ(link.server.code, ZVT_ERROR_BAD_CERT);
    EXPECT_EQ(link.client.code, ZVT_ERROR_SOCKET_CLOSED);
}

TEST(Liars, WhatAPeerWithKeysMaySend) {
    const struct {
        std::uint8_t type;
        std::string text;
        int code;
    } rows[] = {
        {ContentType::applicationData, "", 0},
        {ContentType::changeCipherSpec, "\x01", 0},
        {ContentType::alert, "\x01\x0A", 0},
        {ContentType::alert, fatalAlert, ZVT_ERROR_SOCKET_CLOSED},
        {ContentType::heartbeat, "beat", ZVT_ERROR_IO},
        {ContentType::handshake, fragmentOf(HandshakeType::clientHello, 0, 100, 0, "begins"), ZVT_INVALID_STATE},
    };
    for (const auto& row : rows) {
        Link link;
        ASSERT_TRUE(link.connect());
        link.server.input.push_back(seal(link.client, row.type, row.text));
        link.server.step();
        EXPECT_EQ(link.server.code, row.code) << &row - rows;
        EXPECT_TRUE(link.server.received.empty());
    }
}

TEST(Liars, AMessageBeyondTheLimitIsRefused) {
    for (const std::size_t length : {131072, 131073}) {
        Link link;
        link.server.input.push_back(WireRecord{22, 0, 0, fragmentOf(HandshakeType::clientHello, 0, length, 0, "begins")}.encode());
        EXPECT_EQ(link.server.handshake(), length == 131072 ? ZVT_EVENT_IO_WANT_READ : ZVT_ERROR_BAD_MESSAGE);
    }
}

}  // namespace
