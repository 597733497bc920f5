// A handshake in which the peer omits, repeats, forges or mixes up messages. A peer without a proof must never get in.

#include <thread>

#include "support/memoryend.h"
#include "tls13/hostile/peer.h"

namespace {

using Extensions = tls13EncryptedExtensions;
using Certificate = tls13Certificate;
using Verify = tls13CertificateVerify;
using Finished = tls13Finished;

// Flips one bit at the end of a signature or a checksum. The header and the lengths stay right, so
// the message can be parsed and fails only when it is verified. The message must not be empty,
// because the index of the last byte would wrap around.
ZVTBuffer spoil(ZVTBuffer message) {
    const unsigned last = message.getLength() - 1;
    message.assignAt(last, static_cast<unsigned char>(message[last] ^ 1));
    return message;
}
// Returns the same message with one more byte.
ZVTBuffer lengthen(const ZVTBuffer& message) {
    // Skips the old header of four bytes and has a new one made, so the announced length includes
    // the extra byte. The fault is then in the body and not in the framing.
    return makeBytes(message[0], ZVTBuffer(ZVTASNCBuffer(message).sub(4, message.getLength() - 4)) + text("x"));
}

// Two keys with a certificate each.
const std::string& keyring() {
    static const std::string text = [] {
        const TestKeys& keys = TestKeys::get();
        // The second certificate is a proper one from the test root. A proof made with its key is
        // a correct signature, just not by the key in the certificate that was shown.
        return pki::keyring({{keys.server, "own"}, {pki::makeLeaf("somebody else", keys.root), "other"}}, {keys.root});
    }();
    return text;
}

// The messages are made and sent strictly from left to right. Each is made only after the one
// before was sent, because Verify and Finished depend on everything said so far.
template <class... Messages>
void sayAll(HostilePeer& peer) {
    (peer.say(peer.make<Messages>()), ...);
}

// Both are well formed. In the tables below they are wrong only because of the moment at which
// they arrive.
const ZVTBuffer updateKey = makeBytes(24, hex("00")), ticket = makeBytes(4, hex("0000000000000000000001AA0000"));

// Each row gives the alert that the peer must receive, the code that our handshake must return,
// and the script that the peer plays after the hellos. Alert 10 stands for a message out of order,
// 51 for a proof that fails, 50 for one that cannot be decoded.
const HostileCase servers[] = {
    {"noCertificate", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { sayAll<Extensions, Finished>(peer); }},
    {"noProof", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { sayAll<Extensions, Certificate, Finished>(peer); }},
    {"forgedProof", 51, ZVT_ERROR_BAD_PEER,
     [](HostilePeer& peer) {
         sayAll<Extensions, Certificate>(peer);
         peer.say(spoil(peer.make<Verify>()));
     }},
    {"proofOfAnotherKey", 51, ZVT_ERROR_BAD_PEER,
     [](HostilePeer& peer) {
         sayAll<Extensions, Certificate>(peer);
         // The certificate has gone out under "own". Changing the key only now makes the next
         // Verify sign with "other".
         peer.useKey("other");
         sayAll<Verify, Finished>(peer);
     }},
    {"proofWithTail", 50, ZVT_ERROR_UNKNOWN_ERROR,
     [](HostilePeer& peer) {
         sayAll<Extensions, Certificate>(peer);
         peer.say(lengthen(peer.make<Verify>()));
     }},
    {"emptyCertificate", 42, ZVT_ERROR_NO_CERTIFICATE,
     [](HostilePeer& peer) {
         sayAll<Extensions>(peer);
         peer.say(makeBytes(11, hex("00000000")));
     }},
    {"forgedFinished", 51, ZVT_ERROR_BAD_MESSAGE,
     [](HostilePeer& peer) {
         sayAll<Extensions, Certificate, Verify>(peer);
         peer.say(spoil(peer.make<Finished>()));
     }},
    {"shortFinished", 51, ZVT_ERROR_BAD_MESSAGE,
     [](HostilePeer& peer) {
         sayAll<Extensions, Certificate, Verify>(peer);
         // A Finished without any bytes. Its length must be checked too, since a comparison of
         // zero bytes would find no difference.
         peer.say(makeBytes(20, {}));
     }},
    {"noExtensions", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { sayAll<Certificate, Verify, Finished>(peer); }},
    {"extensionsTwice", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { sayAll<Extensions, Extensions>(peer); }},
    {"lateRequest", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { sayAll<Extensions, Certificate, tls13CertificateRequest>(peer); }},
    {"dataInFront", 10, ZVT_ERROR_BAD_MESSAGE,
     [](HostilePeer& peer) {
         sayAll<Extensions>(peer);
         peer.say(text("early"), 23);
     }},
    {"dataInside", 10, ZVT_ERROR_BAD_MESSAGE,
     [](HostilePeer& peer) {
         const ZVTBuffer extensions = peer.make<Extensions>();
         // Four bytes of header and one of the body, so the data record that follows splits a
         // handshake message.
         peer.say(ZVTASNCBuffer(extensions).sub(0, 5));
         peer.say(text("early"), 23);
     }},
    {"ticketBehindFinished", 10, ZVT_ERROR_BAD_MESSAGE,
     [](HostilePeer& peer) {
         sayAll<Extensions, Certificate, Verify>(peer);
         // The keys change behind Finished, so nothing may share its record. In a record of its
         // own, a ticket would be allowed at this point.
         peer.say(peer.make<Finished>() + ticket);
     }},
    {"ticketEarly", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { peer.say(ticket); }},
    {"keyUpdateEarly", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { peer.say(updateKey); }},
    {"helloAgain", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { sayAll<tls13ServerHello>(peer); }},
    {"longMessage", 50, ZVT_ERROR_BAD_MESSAGE,
     [](HostilePeer& peer) {
         const ZVTBuffer much = makeBytes(8, text(std::string(16380, 'x')));
         // Announces a Certificate of 16777215 bytes. Each of the nine pieces fills a record with
         // 4 + 16380 = 16384 bytes, about 147 KB in all, so the refusal must come long before the
         // message is complete.
         peer.say(hex("0BFFFFFF"));
         for (int i = 0; i < 9; ++i)
             peer.say(much);
     }},
};

// The server insists on a certificate here, so a client that shows none or proves nothing must
// fail. In "answerToAnotherRequest" the context is the single byte AA, while a request during the
// handshake has an empty one.
const HostileCase clients[] = {
    {"noCertificate", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { sayAll<Finished>(peer); }},
    {"emptyCertificate", 42, ZVT_ERROR_NO_CERTIFICATE,
     [](HostilePeer& peer) {
         peer.say(makeBytes(11, hex("00000000")));
         sayAll<Finished>(peer);
     }},
    {"noProof", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { sayAll<Certificate, Finished>(peer); }},
    {"forgedProof", 51, ZVT_ERROR_BAD_PEER,
     [](HostilePeer& peer) {
         sayAll<Certificate>(peer);
         peer.say(spoil(peer.make<Verify>()));
     }},
    {"proofOfAnotherKey", 51, ZVT_ERROR_BAD_PEER,
     [](HostilePeer& peer) {
         sayAll<Certificate>(peer);
         peer.useKey("other");
         sayAll<Verify, Finished>(peer);
     }},
    {"answerToAnotherRequest", 47, ZVT_ERROR_BAD_MESSAGE, [](HostilePeer& peer) { peer.say(makeBytes(11, hex("01AA000000"))); }},
    {"forgedFinished", 51, ZVT_ERROR_BAD_MESSAGE,
     [](HostilePeer& peer) {
         sayAll<Certificate, Verify>(peer);
         peer.say(spoil(peer.make<Finished>()));
     }},
    {"certificateTwice", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { sayAll<Certificate, Certificate>(peer); }},
    {"helloAgain", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { sayAll<tls13ClientHello>(peer); }},
    {"keyUpdateEarly", 10, ZVT_ERROR_BAD_PEER, [](HostilePeer& peer) { peer.say(updateKey); }},
    {"dataInFront", 10, ZVT_ERROR_BAD_MESSAGE, [](HostilePeer& peer) { peer.say(text("early"), 23); }},
    {"keyUpdateBehindFinished", 10, ZVT_ERROR_BAD_MESSAGE,
     [](HostilePeer& peer) {
         sayAll<Certificate, Verify>(peer);
         peer.say(peer.make<Finished>() + updateKey);
     }},
};

void meet(const Environment& environment, bool isPeerServer, const HostileCase& row) {
    const auto [ours, theirs] = socketPair();
    Connection connection(environment, ours);
    HostilePeer peer(theirs, isPeerServer, keyring());
    peer.useKey("own");
    // Written by the handshake thread and read only after the join, so it needs no lock.
    int code = 0;
    std::thread handshake([&] {
        code = connection.handshake();
        ::shutdown(connection.fd, SHUT_WR);
    });
    peer.greet();
    row.script(peer);
    // The thread shuts our sending direction when the handshake returns, so this wait ends even if
    // no alert was sent.
    EXPECT_EQ(peer.awaitAlert(), row.alert);
    handshake.join();
    EXPECT_EQ(code, row.code) << zvt_strerror(code);
    // The failure must be final: reading, writing and a second attempt at the handshake all fail,
    // and no certificate of the peer is reported.
    EXPECT_NE(connection.readCode(), 0);
    EXPECT_NE(connection.write("x"), 0);
    EXPECT_NE(connection.handshake(), 0);
    EXPECT_TRUE(getText(connection.handle, ZVT_PEER_CERT_CHAIN).empty());
}

// Returns only the first record, a hello, without its last bytes and with matching lengths.
std::string cutShort(std::string flight) {
    constexpr std::size_t header = 5, missing = 3;
    // Reads a length of two bytes, high byte first, lowers it by three, writes it back and returns
    // it. For example, 01 01 is 257 and becomes 254, or 00 FE. The casts matter because char may
    // be signed.
    const auto shorten = [&](std::size_t at) {
        const int length = static_cast<unsigned char>(flight[at]) * 256 + static_cast<unsigned char>(flight[at + 1]) - static_cast<int>(missing);
        flight[at] = static_cast<char>(length / 256);
        flight[at + 1] = static_cast<char>(length % 256);
        return static_cast<std::size_t>(length);
    };
    const std::size_t length = shorten(3);
    // The length of a handshake message has three bytes, and this changes the lower two. That is
    // enough for a hello, whose length is below 65536.
    shorten(header + 2);
    // Cuts the three missing bytes and all later records. A record of 245 bytes keeps 5 + 242 =
    // 247 characters.
    return flight.erase(header + length);
}

TEST(HelloThatIsCutShort, IsABadMessageToBothEnds) {
    const Settings events = {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}, {ZVT_PROTOCOL_TLSV13, 1}};
    for (const int older : {0, 1}) {
        const Settings settings = events + Settings{{ZVT_PROTOCOL_TLSV12, older}};
        const Environment clients(ZVT_CLIENT_SESSION, TestKeys::get().trust, settings),
            servers(ZVT_SERVER_SESSION, TestKeys::get().serverKeys, settings);
        // Two servers are needed because the deceived one gives up. The other gets the whole
        // hello, so that there is an answer to cut short for the client.
        MemoryEnd client, server, deceived;
        ASSERT_EQ(client.open(clients.handle) + server.open(servers.handle) + deceived.open(servers.handle), 0);
        EXPECT_EQ(client.handshake(), ZVT_EVENT_IO_WANT_READ);
        deceived.input = cutShort(client.output);
        EXPECT_EQ(deceived.handshake(), ZVT_ERROR_BAD_MESSAGE);
        // A fatal alert 50 as a plain record, since no keys exist yet. The explicit length is
        // needed because the text contains a zero byte.
        EXPECT_EQ(deceived.output, std::string("\x15\x03\x03\0\x02\x02\x32", 7));
        client.deliverTo(server);
        EXPECT_EQ(server.handshake(), ZVT_EVENT_IO_WANT_READ);
        client.input = cutShort(server.output);
        EXPECT_EQ(client.handshake(), ZVT_ERROR_BAD_MESSAGE);
    }
}

class HostileTLS13Server : public ::testing::TestWithParam<HostileCase> {};
class HostileTLS13Client : public ::testing::TestWithParam<HostileCase> {};

TEST_P(HostileTLS13Server, getsItsAlert) {
    meet(Environment(ZVT_CLIENT_SESSION, TestKeys::get().trust, onlyTLS13()), true, GetParam());
}
TEST_P(HostileTLS13Client, getsItsAlert) {
    meet(Environment(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, TestKeys::get().serverKeys, onlyTLS13()), false, GetParam());
}
INSTANTIATE_TEST_SUITE_P(Handshake, HostileTLS13Server, ::testing::ValuesIn(servers), nameOfCase);
INSTANTIATE_TEST_SUITE_P(Handshake, HostileTLS13Client, ::testing::ValuesIn(clients), nameOfCase);

}  // namespace
