/*
 * Runs the record layer from end to end: one side of a connected pair seals data with SSL_Write,
 * and the other opens it with SSL_Read or with GetV3Header followed by ReadMsg. In between, many
 * tests take the sealed bytes off the socket to measure, change or drop them, and put them back
 * for the receiver. Both sides count their records, so what was taken must be given back in order,
 * or the next record fails its MAC. Other tests set counters and options directly to reach rare
 * states, and a replacement of SHA256_Update counts digest calls.
 */
#include <dlfcn.h>
#include <openssl/sha.h>
#include <sys/socket.h>

#include <functional>

#include "record/codes.h"
#include "record/connectionpair.h"
#include "record/recordread.h"
#include "record/recordwrite.h"
#include "state/environment/records.h"

namespace {
thread_local int digestCalls = 0;  // only calls with data
}

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
// Is called instead of libcrypto's function. Counts the calls, and passes them on.
extern "C" int SHA256_Update(SHA256_CTX* state, const void* data, std::size_t length) {
    // The program's own definition is found before the one in the shared library, so RTLD_NEXT is
    // needed to get the one behind it; a call by name would come back here. The lookup runs once,
    // at the first call.
    static const auto real = reinterpret_cast<decltype(&SHA256_Update)>(dlsym(RTLD_NEXT, "SHA256_Update"));
    digestCalls += length != 0;
    return real(state, data, length);
}
#pragma GCC diagnostic pop

namespace {

constexpr std::uint8_t alert = 21, applicationData = 23;
using Bytes = std::vector<std::uint8_t>;

int write(Side& side, const Bytes& data, std::uint8_t type = applicationData) {
    return SSL_Write(side.shp(), data.data(), static_cast<int>(data.size()), type);
}
// Takes up to 262144 bytes with one recv, and so keeps them from the side that should have read
// them. An error or a closed socket gives an empty result.
Bytes takeFromSocket(Side& side) {
    Bytes bytes(1 << 18);
    const ssize_t count = recv(side.connection->fd, bytes.data(), bytes.size(), 0);
    bytes.resize(count > 0 ? static_cast<std::size_t>(count) : 0);
    return bytes;
}
// Sends through the descriptor of `peer`, so the bytes arrive at the opposite side: what is given
// to the client's socket is read by the server. A failed assertion leaves only this function, not
// the test that called it.
void giveToSocket(Side& peer, const Bytes& bytes) {
    ASSERT_EQ(send(peer.connection->fd, bytes.data(), bytes.size(), 0), static_cast<ssize_t>(bytes.size()));
}
std::string hex(const Bytes& bytes) {
    return toHex({bytes.data(), static_cast<unsigned>(bytes.size())});
}

// The result of one read: content, or the code and the alert that ended it.
struct Outcome {
    int code = 0;
    int alert = 0;
    Bytes content;
};
// The header has to be complete before ReadMsg may open the body, and a code of 0 or less from
// either step ends the read without content. A thrown error is brought into the same form, so that
// tests can compare codes whichever way they were reported.
Outcome readRecord(Side& side) {
    Outcome outcome;
    SSLHandle& shp = side.shp();
    try {
        outcome.code = GetV3Header(shp);
        if (outcome.code > 0)
            outcome.code = ReadMsg(shp);
        if (outcome.code > 0)
            outcome.content.assign(shp.recordData, shp.recordData + shp.recordLength);
        // A length of 0 marks the record as used up, so that the next call can go on to the next
        // header. This must come after the copy, which still needs the length.
        shp.recordLength = 0;
    } catch (const ZVTSSLException& exception) {
        outcome.code = exception.getError();
        outcome.alert = exception.getExtra();
    }
    return outcome;
}
// Walks from header to header. The last two of the 5 header bytes hold the length of the body,
// high byte first: 00 30 means 48, and the next header starts 53 bytes further on. A rest shorter
// than a header is ignored.
std::vector<std::size_t> recordLengths(const Bytes& wire) {
    std::vector<std::size_t> lengths;
    for (std::size_t i = 0; i + 5 <= wire.size(); i += 5 + lengths.back())
        lengths.push_back(static_cast<std::size_t>(wire[i + 3] << 8 | wire[i + 4]));
    return lengths;
}

// googletest builds a new fixture for each test and suite, so no test inherits sequence numbers or
// cipher state from another.
class EachSuite : public testing::TestWithParam<Suite> {
protected:
    void SetUp() override { pair.agree(GetParam().version, GetParam().spec, GetParam().macLast); }
    ConnectionPair pair;
};
// The suite's name becomes part of the test's name, so it must be unique and may hold only
// letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Records, EachSuite, testing::ValuesIn(allSuites()), [](const auto& suite) { return std::string(suite.param.name); });

TEST_P(EachSuite, DataArriveWhole) {
    unsigned seed = 1;
    for (Side* sender : {&pair.client, &pair.server}) {
        Side& receiver = sender == &pair.client ? pair.server : pair.client;
        // The sizes lie around a cipher block of 16 bytes and around the largest plaintext of
        // 16384 bytes; 40000 needs several records. All go through the same pair, so each one also
        // depends on the state that the previous one left behind.
        for (const std::size_t size : {1u, 15u, 16u, 17u, 255u, 1000u, 16320u, 16384u, 40000u}) {
            const Bytes data = makeBytes(size, ++seed);
            ASSERT_EQ(write(*sender, data), static_cast<int>(size));
            // The buffer is kept small so that content is fetched in parts. For 255 bytes it holds
            // 86, which takes at least three calls, and the receiver must keep the rest between
            // them.
            Bytes received, piece(1 + size / 3);
            while (received.size() < size) {
                const int count = SSL_Read(receiver.shp(), piece.data(), static_cast<int>(piece.size()));
                ASSERT_GT(count, 0);
                received.insert(received.end(), piece.begin(), piece.begin() + count);
            }
            ASSERT_EQ(received, data);
        }
    }
}

TEST_P(EachSuite, NoChangedByteIsAccepted) {
    const Bytes data = makeBytes(50);
    ASSERT_EQ(write(pair.client, data), 50);
    const Bytes wire = takeFromSocket(pair.server);
    for (std::size_t i = 0; i < wire.size(); ++i) {
        if (i == 3 || i == 4)
            continue;  // the length, for which there is a test of its own
        // The record was sealed as the first of its connection, so each attempt needs a receiver
        // that has not counted any record yet. The same arguments give the same keys; with others,
        // the MAC would fail even for an unchanged record.
        ConnectionPair fresh;
        fresh.agree(GetParam().version, GetParam().spec, GetParam().macLast);
        Bytes changed = wire;
        changed[i] ^= 0x10;
        giveToSocket(fresh.client, changed);
        const Outcome outcome = readRecord(fresh.server);
        ASSERT_TRUE(outcome.content.empty()) << "byte " << i;
        // Bytes 0 to 2 are the type and the version, which may be refused before any MAC is
        // computed, so there only the absence of content is required. From byte 5 on, each change
        // must give the same code and alert, or the answer would reveal which part of the body was
        // wrong.
        if (i >= 5) {
            ASSERT_EQ(outcome.code, Code::Engine::badMac) << "byte " << i;
            ASSERT_EQ(outcome.alert, Alert::badRecordMac);
        }
    }
}

TEST_P(EachSuite, NoShortenedRecordIsAccepted) {
    ASSERT_EQ(write(pair.client, makeBytes(50)), 50);
    const Bytes wire = takeFromSocket(pair.server);
    for (std::size_t length = 0; length + 5 < wire.size(); ++length) {
        ConnectionPair fresh;
        fresh.agree(GetParam().version, GetParam().spec, GetParam().macLast);
        Bytes shortened(wire.begin(), wire.begin() + static_cast<std::ptrdiff_t>(5 + length));
        // The header must name the new length. With the old one, the reader would wait for the
        // missing bytes instead of judging the record.
        shortened[3] = static_cast<std::uint8_t>(length >> 8);
        shortened[4] = static_cast<std::uint8_t>(length);
        giveToSocket(fresh.client, shortened);
        const Outcome outcome = readRecord(fresh.server);
        ASSERT_TRUE(outcome.content.empty()) << "length " << length;
        ASSERT_LE(outcome.code, 0);
    }
}

TEST_P(EachSuite, ReplayedAndMissingRecordsAreRefused) {
    for (const int sent : {0, 1, 2})
        ASSERT_EQ(write(pair.client, makeBytes(20, static_cast<unsigned>(sent))), 20);
    const Bytes wire = takeFromSocket(pair.server);
    // Contents of equal length give records of equal length, so one third of the bytes is exactly
    // one record.
    const std::size_t one = wire.size() / 3;
    giveToSocket(pair.client, Bytes(wire.begin(), wire.begin() + static_cast<std::ptrdiff_t>(one)));
    // Leaves out the middle record. The receiver now expects sequence number 1, but this record
    // was sealed with 2, and the number is part of what the MAC covers.
    giveToSocket(pair.client, Bytes(wire.begin() + static_cast<std::ptrdiff_t>(2 * one), wire.end()));
    EXPECT_EQ(readRecord(pair.server).content.size(), 20u);
    EXPECT_EQ(readRecord(pair.server).code, Code::Engine::badMac);
}

TEST_P(EachSuite, EmptyRecordsAreCheckedAndCounted) {
    // Returns 0 because no content was taken, yet a record goes out. If only one side counted it,
    // the record after it could not be opened.
    ASSERT_EQ(write(pair.client, {}), 0);
    ASSERT_EQ(write(pair.client, makeBytes(5)), 5);
    EXPECT_EQ(readRecord(pair.server).code, Code::emptyRecord);
    EXPECT_EQ(readRecord(pair.server).content, makeBytes(5));
}

TEST_P(EachSuite, SocketsMayBlockAtEveryByte) {
    pair.client.useEvents();
    pair.server.useEvents();
    ConnectionPair::throttle(1, 1);
    const Bytes data = makeBytes(300);
    int events = 0;
    // Turns the event that reports a blocked socket into a plain 0, so that the loop below can
    // simply try again. Other exceptions still end the test.
    const auto attempt = [&](const std::function<int()>& step) {
        try {
            return step();
        } catch (const ZVTSSLIOEventException&) {
            ++events;
            return 0;
        }
    };
    SSLHandle &sender = pair.client.shp(), &receiver = pair.server.shp();
    // The data are handed over only once. What did not go out is moved later by
    // writeBlockedFragments, since a second write could add a second record.
    attempt([&] { return write(pair.client, data); });
    // The receiver's length stays 0 until a whole record has been opened. The bound on the tries
    // ends the test if no progress is made.
    for (int tries = 0; receiver.recordLength == 0; ++tries) {
        ASSERT_LT(tries, 2000);
        attempt([&] { return writeBlockedFragments(sender); });
        // After ReadMsg has blocked, the next round asks for the header again, so GetV3Header must
        // keep reporting a header that is already complete.
        attempt([&] { return GetV3Header(receiver) > 0 ? ReadMsg(receiver) : -1; });
    }
    ASSERT_EQ(receiver.recordLength, 300u);
    EXPECT_TRUE(std::equal(data.begin(), data.end(), receiver.recordData));
    // More than 600 events for 300 bytes of content are more than two per byte, which shows that
    // the throttle really took effect in both directions.
    EXPECT_GT(events, 600);
}

// The expected bytes were made without this library. If the records differ from them, other implementations cannot read ours.
TEST(KnownRecords, LeaveAsOthersWriteThem) {
    const Bytes hello{'h', 'e', 'l', 'l', 'o'}, world{'w', 'o', 'r', 'l', 'd', '!'};
    {
        // In TLS 1.0 the last encrypted block of a record is the IV of the next, so the second
        // record also checks the chaining. Each body has 32 bytes: 5 or 6 of content and 20 of
        // MAC, filled up to whole blocks of 16.
        ConnectionPair pair;
        pair.agree({3, 1}, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 16));
        write(pair.client, hello);
        write(pair.client, world);
        EXPECT_EQ(
            hex(takeFromSocket(pair.server)),
            "1703010020ec0e7d3af1e038efce8e0fabf64bef2581464285a88be40c4e3f4508797349b617030100201484cd142914a33ddf95a756094f34bf6e7166a1c5dbadc62ec3"
            "63502be56604");
    }
    {
        ConnectionPair pair;
        pair.agree({3, 0}, makeSpec(CipherSpec::TDEA, CipherSpec::SHA1, 24));
        write(pair.client, hello);
        EXPECT_EQ(hex(takeFromSocket(pair.server)), "17030000205f989db7742377147f0ff886dfa7fed65be0448f7bfa294469de7b13e2d3ff13");
    }
    {
        // The body of 0x1d = 29 bytes consists of 8 bytes of explicit nonce, 5 of content and 16
        // of tag. The nonce part is the sequence number, which is 0 here.
        ConnectionPair pair;
        pair.agree({3, 3}, makeSpec(CipherSpec::AES_GCM, CipherSpec::noHash, 32, CipherSpec::prfSHA384));
        write(pair.client, hello);
        EXPECT_EQ(hex(takeFromSocket(pair.server)), "170303001d00000000000000001c54f024e93a0756dcdd2db7ea937b3af1eccdd238");
    }
    {
        ConnectionPair pair;
        pair.agree({3, 3}, makeSpec(CipherSpec::ChaCha20Poly1305, CipherSpec::noHash, 32, CipherSpec::prfSHA256));
        write(pair.client, world);
        // Throws the first record away so that the compared one has sequence number 1. With 0 the
        // number would leave the nonce unchanged, and a mistake in mixing it in would not show.
        takeFromSocket(pair.server);
        write(pair.client, hello);
        EXPECT_EQ(hex(takeFromSocket(pair.server)), "1703030015d67a467ff6ae8e37a262188c264494c8b79b963755");
    }
}

TEST(KnownRecords, AreReadAsOthersWriteThem) {
    struct Case {
        std::uint32_t cipher, hash;
        bool macLast;
        const char* record;
    };
    // Both CBC records have a body of 64 bytes, so the length does not tell them apart. With the
    // MAC inside, it is 16 of IV and 48 encrypted (5 + 32 + 11 of padding); with the MAC last, it
    // is 16 of IV, 16 encrypted and 32 of MAC.
    const Case cases[] = {
        {CipherSpec::AES_CBC, CipherSpec::SHA256, false,
         "170303004032333435363738393a3b3c3d3e3f4041146db8afa0db00d838a0bbac2915df283b3bd240bbae9dac6c04ae87e7a919ef7105d8f1cb3016bf793f920c4246025"
         "d"},
        {CipherSpec::AES_CBC, CipherSpec::SHA256, true,
         "170303004032333435363738393a3b3c3d3e3f4041486f788f8e60145af2d90c40eecdd60724ec2156bcee928ee1e82d54a76fa3995867167c07fc4630370c419abac965a"
         "b"},
        {CipherSpec::AES_CCM, CipherSpec::noHash, false, "170303001d0001020304050607147a1fb7208f8a248329275116ff9fad206ca0dda0"},
    };
    for (const Case& test : cases) {
        ConnectionPair pair;
        pair.agree({3, 3}, makeSpec(test.cipher, test.hash, 16, CipherSpec::prfSHA256), test.macLast);
        giveToSocket(pair.client, fromHex(test.record));
        EXPECT_EQ(readRecord(pair.server).content, (Bytes{'h', 'e', 'l', 'l', 'o'}));
    }
}

TEST(Padding, WrongBytesAreRefusedSinceTLS10) {
    // SSL 3.0 does not define the values of the padding bytes, so a receiver cannot check them and
    // has to accept the record. Since TLS 1.0 each of them must equal the padding length.
    for (const std::uint8_t minor : {0, 1, 3}) {
        for (const bool macLast : {false, true}) {
            if (macLast && minor != 3)
                continue;
            ConnectionPair pair;
            pair.agree({3, minor}, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 16, CipherSpec::prfSHA256), macLast);
            pair.client.environment->records->paddingFlip = true;
            ASSERT_EQ(write(pair.client, makeBytes(20)), 20);
            const Outcome outcome = readRecord(pair.server);
            // `paddingFlip` has no effect if the MAC comes last.
            EXPECT_EQ(outcome.content.empty(), minor != 0 && !macLast);
        }
    }
}

TEST(Padding, LengthsAsChosen) {
    ConnectionPair pair;
    pair.agree({3, 1}, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 16));
    // Gives the record back and reads it after measuring, so that both sides keep the same
    // sequence number and chained IV for the next call.
    const auto bodyLength = [&] {
        write(pair.client, makeBytes(17));
        const Bytes wire = takeFromSocket(pair.server);
        giveToSocket(pair.client, wire);
        EXPECT_EQ(readRecord(pair.server).content, makeBytes(17));
        return recordLengths(wire).at(0);
    };
    // 17 bytes of content, 20 of MAC and 1 for the padding length make 38, which is filled up to
    // 48.
    EXPECT_EQ(bodyLength(), 48u);
    pair.client.environment->records->paddingMax = true;
    // At most 256 bytes of padding can be added, counting the length byte: 37 + 256 = 293, and the
    // largest multiple of 16 within that is 288.
    EXPECT_EQ(bodyLength(), 288u);
    // `paddingMax` stays on, so the next length is the result of both settings together.
    pair.client.environment->records->paddingSmart = true;
    EXPECT_EQ(bodyLength(), 256u);
}

// The padding must not change the number of calls. Otherwise the time for a forged record would show whether its padding was valid.
TEST(Padding, DoesNotShowInTheCallsOfTheDigest) {
    // Two records with equally long bodies but opposite padding: 287 + 32 + 1 = 320 with the
    // shortest, and 32 + 32 + 256 = 320 with the longest. On the wire, the IV adds 16 bytes to
    // each.
    constexpr std::size_t macLength = 32, longestPadding = 256, wholeLength = 320;
    const auto countCalls = [](std::size_t dataLength, bool isPaddingLong) {
        ConnectionPair pair;
        pair.agree({3, 3}, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA256, 16, CipherSpec::prfSHA256));
        pair.client.environment->records->paddingMax = isPaddingLong;
        write(pair.client, makeBytes(dataLength));
        const Bytes wire = takeFromSocket(pair.server);
        EXPECT_EQ(recordLengths(wire).at(0), 16 + wholeLength);
        giveToSocket(pair.client, wire);
        // Set to zero only here, because sealing the record above also computes a digest in this
        // thread.
        digestCalls = 0;
        EXPECT_EQ(readRecord(pair.server).content, makeBytes(dataLength));
        return digestCalls;
    };
    const int calls = countCalls(wholeLength - macLength - 1, false);
    // Without this, the comparison below would also hold as 0 == 0 if the digest did not pass
    // through the counting function.
    EXPECT_GT(calls, 0);
    EXPECT_EQ(countCalls(wholeLength - macLength - longestPadding, true), calls);
}

TEST(Writing, CutsAsTheKeysAllow) {
    struct Case {
        ProtocolVersion version;
        CipherSpec spec;
        std::uint32_t limit;
    };
    // The CBC and RC4 limits keep the body within 16384 bytes. RC4 only needs room for the MAC:
    // 16384 - 20 = 16364. CBC needs up to a block of padding as well, which gives 16348, and TLS
    // 1.1 adds an explicit IV of 16, which gives 16332.
    const Case cases[] = {
        {{3, 1}, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 16), 16348},
        {{3, 2}, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 16), 16332},
        {{3, 1}, makeSpec(CipherSpec::RC4, CipherSpec::SHA1, 16), 16364},
        {{3, 3}, makeSpec(CipherSpec::AES_GCM, CipherSpec::noHash, 16, CipherSpec::prfSHA256), 16320},
    };
    for (const Case& test : cases) {
        ConnectionPair pair;
        pair.agree(test.version, test.spec);
        EXPECT_EQ(pair.client.shp().maxRecordPlaintext, test.limit);
        ASSERT_EQ(write(pair.client, makeBytes(40000)), 40000);
        // For the first case, 40000 bytes are cut into 16348, 16348 and 7304.
        for (const std::uint32_t expected : {test.limit, test.limit, 40000 - 2 * test.limit})
            EXPECT_EQ(readRecord(pair.server).content.size(), expected);
    }
}

TEST(Writing, ShortRecordInFrontOfChainedOnes) {
    // Returns the content lengths of the records that `writes` calls of 100 bytes each produce. An
    // empty record counts as 0 and does not end the loop; the first other code without content
    // does.
    const auto sizes = [](int method, std::uint8_t minor, int writes) {
        ConnectionPair pair;
        pair.agree({3, minor}, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 16));
        pair.client.environment->records->cbcProtectionMethod = method;
        // Both sides have to be moved, because a record sealed with number 1 fails its MAC at a
        // receiver that expects 0.
        pair.client.shp().write.sequence = pair.server.shp().read.sequence = 1;  // as after Finished
        std::vector<std::size_t> result;
        for (int i = 0; i < writes; ++i)
            write(pair.client, makeBytes(100));
        for (Outcome next = readRecord(pair.server); next.code > 0 || next.code == Code::emptyRecord; next = readRecord(pair.server))
            result.push_back(next.content.size());
        return result;
    };
    using Sizes = std::vector<std::size_t>;
    EXPECT_EQ(sizes(0, 1, 1), (Sizes{100}));
    EXPECT_EQ(sizes(1, 1, 1), (Sizes{0, 100}));
    EXPECT_EQ(sizes(2, 0, 1), (Sizes{1, 99}));
    // Method 3 leaves the first write whole and cuts only the second, while method 2 above already
    // cuts the first.
    EXPECT_EQ(sizes(3, 1, 2), (Sizes{100, 1, 99}));
    // From TLS 1.1 on, each record carries its own IV and is not chained to the one before, so
    // nothing is put in front.
    EXPECT_EQ(sizes(2, 2, 1), (Sizes{100}));
}

// Without I/O events, the application repeats the call, perhaps with more data. No byte may be sent twice or lost.
TEST(Writing, ARepeatedCallGoesOn) {
    for (const int method : {0, 2}) {
        ConnectionPair pair;
        pair.agree({3, 1}, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 16));
        pair.client.environment->records->cbcProtectionMethod = method;
        ConnectionPair::throttle(7000, 2);
        const Bytes data = makeBytes(100000);
        Bytes received, piece(5000);
        int blocked = 0;
        for (std::size_t position = 0; received.size() < data.size();) {
            if (position < data.size()) {
                // Each blocked call makes the next offer 3000 bytes longer, unless the data end
                // before: 20000 bytes from one position, then 23000 from the same position. The
                // bytes offered before are thus repeated at the start.
                const std::size_t length = std::min<std::size_t>(data.size() - position, 20000 + 3000 * static_cast<std::size_t>(blocked));
                const int count = SSL_Write(pair.client.shp(), data.data() + position, static_cast<int>(length), applicationData);
                if (count > 0)
                    position += static_cast<std::size_t>(count);
                else
                    ASSERT_EQ(count, Code::wouldBlock);
                blocked += count < 0;
            }
            // Reading after each attempt makes room in the socket. Without it, a blocked writer
            // could never go on.
            const int count = SSL_Read(pair.server.shp(), piece.data(), static_cast<int>(piece.size()));
            if (count > 0)
                received.insert(received.end(), piece.begin(), piece.begin() + count);
            else
                ASSERT_EQ(count, Code::wouldBlock);
        }
        EXPECT_EQ(received, data);
        EXPECT_GT(blocked, 3);
    }
}

TEST(Writing, AnAlertWaitsBehindABlockedRecord) {
    ConnectionPair pair;
    pair.agree({3, 3}, makeSpec(CipherSpec::AES_GCM, CipherSpec::noHash, 16, CipherSpec::prfSHA256));
    ConnectionPair::throttle(10, 1);
    EXPECT_EQ(write(pair.client, makeBytes(30)), Code::wouldBlock);
    // 1 and 0 are a warning and close_notify. The alert has to queue up, because bytes sent now
    // would land in the middle of the unfinished record.
    EXPECT_EQ(write(pair.client, {1, 0}, alert), Code::wouldBlock);
    ConnectionPair::throttle(0, 0);
    EXPECT_GT(writeBlockedFragments(pair.client.shp()), 0);
    EXPECT_EQ(readRecord(pair.server).content, makeBytes(30));
    EXPECT_EQ(readRecord(pair.server).content, (Bytes{1, 0}));
}

// The compressor and the decompressor keep their history across records. If they started anew each
// time, both copies would take about the same space on the wire.
TEST(Compression, RunsOnFromRecordToRecord) {
    ConnectionPair pair;
    pair.agree({3, 3}, makeSpec(CipherSpec::AES_GCM, CipherSpec::noHash, 16, CipherSpec::prfSHA256), false, true);
    const Bytes data = makeBytes(2000);
    std::size_t first = 0;
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(write(pair.client, data), 2000);
        const Bytes wire = takeFromSocket(pair.server);
        giveToSocket(pair.client, wire);
        EXPECT_EQ(readRecord(pair.server).content, data);
        if (i == 0)
            first = wire.size();
        else
            EXPECT_LT(wire.size(), first / 10);  // the second copy only refers to the first one
    }
}

TEST(Compression, ALargeTextIsRefused) {
    ConnectionPair pair;
    pair.agree({3, 3}, makeSpec(CipherSpec::AES_GCM, CipherSpec::noHash, 16, CipherSpec::prfSHA256), false, true);
    pair.client.shp().session->maxFragmentLength = 1 << 20;  // a sender that ignores the limit
    // So many equal bytes shrink to a short record, so its length on the wire gives no hint. The
    // receiver has to notice the excess while it decompresses.
    ASSERT_GT(write(pair.client, Bytes(100000, 'a')), 0);
    const Outcome outcome = readRecord(pair.server);
    EXPECT_EQ(outcome.alert, Alert::decompressionFailure);
    EXPECT_LT(outcome.code, 0);
}

// Sets the write counters just below or at a limit, switches on one restriction, and writes 5
// bytes. The result is 5 if the key may still be used, otherwise the code of the refusal.
TEST(Limits, EndTheUseOfAKey) {
    struct Case {
        std::uint32_t cipher;
        bool RecordSettings::*limit;
        std::uint64_t sequence, bytes;
        int code;
    };
    // The cases come in pairs on both sides of a limit: RC4 may still write at 67108863 = 2^26 - 1
    // but not at 2^26. Rows that name another cipher's restriction show that it does not apply,
    // while the last sequence number is refused even then.
    const Case cases[] = {
        {CipherSpec::AES_GCM, &RecordSettings::enforceGcmRestriction, 0xFFFFFFFE, 0, 5},
        {CipherSpec::AES_GCM, &RecordSettings::enforceGcmRestriction, 0xFFFFFFFF, 0, Code::bytesExhausted},
        {CipherSpec::AES_GCM, &RecordSettings::enforceRc4Restriction, 0xFFFFFFFF, 0, 5},
        {CipherSpec::AES_GCM, &RecordSettings::enforceGcmRestrictionEx, 23726565, 0, 5},
        {CipherSpec::AES_GCM, &RecordSettings::enforceGcmRestrictionEx, 23726566, 0, Code::bytesExhausted},
        {CipherSpec::AES_GCM, &RecordSettings::enforceRc4Restriction, ~std::uint64_t{0}, 0, Code::sequenceExhausted},
        {CipherSpec::RC4, &RecordSettings::enforceRc4Restriction, 67108863, 0, 5},
        {CipherSpec::RC4, &RecordSettings::enforceRc4Restriction, 67108864, 0, Code::bytesExhausted},
        {CipherSpec::TDEA, &RecordSettings::enforceTdeaRestriction, 0, 34359738367, Code::bytesExhausted},
        {CipherSpec::TDEA, &RecordSettings::enforceRc4Restriction, 0, 34359738367, 5},
    };
    for (const Case& test : cases) {
        ConnectionPair pair;
        const bool isAead = test.cipher == CipherSpec::AES_GCM;
        pair.agree({3, 3}, makeSpec(test.cipher, isAead ? CipherSpec::noHash : CipherSpec::SHA1, test.cipher == CipherSpec::TDEA ? 24 : 16,
                                    CipherSpec::prfSHA256));
        (*pair.client.environment->records).*test.limit = true;
        // Only the sender is moved. Nothing is read in this test, so the receiver's counter need
        // not match.
        pair.client.shp().write.sequence = test.sequence;
        pair.client.shp().write.bytes = test.bytes;
        int code;
        // A refusal may be returned or thrown; both end up in `code`.
        try {
            code = write(pair.client, makeBytes(5));
        } catch (const ZVTSSLException& exception) {
            code = exception.getError();
        }
        EXPECT_EQ(code, test.code) << test.sequence;
    }
}

// The callback captures nothing, so its counter has to live outside the test.
int warnings = 0;
TEST(Limits, TheApplicationIsWarnedOnce) {
    ConnectionPair pair;
    pair.agree({3, 3}, makeSpec(CipherSpec::AES_GCM, CipherSpec::noHash, 16, CipherSpec::prfSHA256));
    pair.client.environment->records->enforceGcmRestrictionEx = true;
    pair.client.connection->settings.cipherHighwaterCallback = [](void*, int, void*) {
        ++warnings;
        throw 1;  // has no effect
    };
    // Lies 16385 below 23726565, the last number that the test above still allows, so the three
    // writes are warned about but not refused.
    pair.client.shp().write.sequence = 23710180;
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(write(pair.client, makeBytes(5)), 5);
    EXPECT_EQ(warnings, 1);
}

}  // namespace
