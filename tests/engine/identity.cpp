// A connection has the name of a peer only after that peer has proved it. In these tests, clients pretend to be someone whose certificate and session
// they have seen on the wire.

#include "codec/tls/handshake.h"
#include "engine/line.h"
#include "handshake/versions.h"
#include "state/lock.h"

namespace {

const pki::Identity& victim() {
    static const pki::Identity identity = pki::makeLeaf("victim", root(), {.key = pki::KeyKind::RSA});
    return identity;
}

// Returns whose certificate the session has after the read, and the data.
std::string receiveWithName(Line& line) {
    const std::string words = line.receive();
    if (words[0] == '(')
        return words;
    const ZVTBuffer& peer = line.engine().session->peerCertificate;
    return (peer.empty() ? "nobody: " : peer == ZVTBuffer(text(victim().der())) ? "victim: " : "somebody: ") + words;
}

// A client that can send anything over an established connection.
class Intruder {
public:
    explicit Intruder(Line& line)
        : d_lock(&line.connection()), d_shp(line.engine()), d_protocol(dynamic_cast<SSLV3Protocol&>(*d_shp.protocolManager->getProtocol())) {}

    void sendHello(const ZVTBuffer& sessionId) {
        d_shp.session->newSession = sessionId.empty();
        d_shp.session->sessionId = sessionId;
        EXPECT_GT(d_protocol.SendClientHello(false), 0);
    }
    void send(std::uint8_t recordType, const ZVTBuffer& bytes) {
        sealRecord(d_shp, bytes, recordType);
        EXPECT_GT(writeBlockedFragments(d_shp), 0);
    }

private:
    ZVTSSLSOCLocker d_lock;
    SSLHandle& d_shp;
    SSLV3Protocol& d_protocol;
};

constexpr std::uint8_t handshakeRecord = 22, applicationData = 23;

ZVTBuffer makeMessage(unsigned type, ZVTASNCBuffer body) {
    SSLV3Handshake message(type, ZVTBuffer(body));
    zvtsslData out;
    message.encode(out);
    return out.takeBuffer();
}

ZVTBuffer makeCertificate(const pki::Identity& identity) {
    const std::string der = identity.der();
    SSLV3ASN1Cert entry;
    entry.setValue(ZVTBuffer(text(der)));
    zvtsslData entries, body;
    entry.encode(entries);
    zvtsslDissector_Length3ByteVector list;
    list.setValue(entries.getBuffer());
    list.encode(body);
    return makeMessage(11, body.getBuffer());
}

const ZVTBuffer words(text("words"));

class Impostor : public testing::Test {
protected:
    Site server{ZVT_SERVER_SESSION_WITH_CL_AUTH, ProtocolMask::TLSV12, {{pki::makeLeaf("localhost", root()), "web"}}};
    Site honest{ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {{victim(), "own"}}};
    Site stranger{ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {}};
};

TEST_F(Impostor, SessionOfSomebodyElse) {
    const Pair seen(server, honest);
    ASSERT_TRUE(seen.isOpen());
    const ZVTBuffer id = seen.client.engine().session->sessionId;
    ASSERT_FALSE(id.empty());

    Pair pair(server, stranger);
    ASSERT_TRUE(pair.isOpen());
    {
        Intruder intruder(pair.client);
        intruder.send(applicationData, words);
    }
    EXPECT_EQ(receiveWithName(pair.server), "nobody: words");
    {
        Intruder intruder(pair.client);
        intruder.sendHello(id);
        intruder.send(applicationData, words);
    }
    EXPECT_EQ(receiveWithName(pair.server), "(410)");
}

TEST_F(Impostor, CertificateOfSomebodyElse) {
    Pair pair(server, stranger);
    ASSERT_TRUE(pair.isOpen());
    {
        Intruder intruder(pair.client);
        intruder.sendHello({});
        intruder.send(applicationData, words);
    }
    EXPECT_EQ(receiveWithName(pair.server), "nobody: words");  // a renegotiation does not stop the data
    {
        Intruder intruder(pair.client);
        intruder.send(handshakeRecord, makeCertificate(victim()));
        intruder.send(applicationData, words);
    }
    EXPECT_EQ(receiveWithName(pair.server), "(410)");
}

// An SSLv3 client may start over in the middle of a handshake. Then the server must forget what the client has shown before.
TEST(ImpostorSSLv3, StartsOverWithAnUnprovedCertificate) {
    const Site site(ZVT_SERVER_SESSION_WITH_CL_AUTH, ProtocolMask::SSLV3, {{pki::makeLeaf("localhost", root(), {.key = pki::KeyKind::RSA}), "web"}});
    const Sockets sockets;
    Line server(site, sockets.ends[0]);
    std::thread other([&] { EXPECT_NE(server.shakeHands(), 0); });

    const auto send = [&](const ZVTBuffer& message) {
        const unsigned length = message.getLength();
        const unsigned char header[] = {handshakeRecord, 3, 0, static_cast<unsigned char>(length >> 8), static_cast<unsigned char>(length)};
        ZVTBuffer record(sizeof header, header);
        record.append(message);
        EXPECT_EQ(write(sockets.ends[1], record.getValue(), record.getLength()), static_cast<ssize_t>(record.getLength()));
    };
    // Returns the type of the next record, followed by its content.
    const auto receive = [&] {
        unsigned char bytes[20000];
        EXPECT_EQ(recv(sockets.ends[1], bytes, 5, MSG_WAITALL), 5);
        const int length = bytes[3] << 8 | bytes[4];
        EXPECT_EQ(recv(sockets.ends[1], bytes + 1, static_cast<std::size_t>(length), MSG_WAITALL), length);
        return ZVTBuffer(static_cast<unsigned>(length + 1), bytes);
    };
    const auto makeHello = [](const ZVTBuffer& sessionId) {
        SSLV3ClientHello hello;
        hello.client_version.set(3, 0);
        hello.random.random_bytes.setValue(ZVTBuffer(28, std::string(28, 'r').data()));
        hello.session_id.setValue(sessionId);
        hello.cipher_suites.setValue(hex("002F0035000A"));
        hello.compression_methods.setValue(hex("00"));
        zvtsslData body;
        hello.encode(body);
        return makeMessage(1, body.getBuffer());
    };
    constexpr unsigned idLengthAt = 1 + 38;  // after record type, header, version and random

    send(makeHello({}));
    const ZVTBuffer flight = receive();
    ASSERT_EQ(flight[1], 2);
    const ZVTBuffer id(ZVTASNCBuffer(flight).sub(idLengthAt + 1, flight[idLengthAt]));
    ASSERT_EQ(id.getLength(), 32u);

    ZVTBuffer enciphered(256, std::string(256, '1').data());  // not a premaster secret, but the server must not reveal that
    send(makeCertificate(victim()));
    send(makeMessage(16, enciphered));
    send(makeHello(id));
    const ZVTBuffer answer = receive();
    ASSERT_EQ(answer[0], handshakeRecord);
    ASSERT_EQ(answer[1], 2);
    EXPECT_FALSE(ZVTASNCBuffer(answer).sub(idLengthAt + 1, answer[idLengthAt]) == ZVTASNCBuffer(id))
        << "the session of an unproved client was resumed";
    shutdown(sockets.ends[1], SHUT_RDWR);
    other.join();
    close(sockets.ends[1]);
}

}  // namespace
