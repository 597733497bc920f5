/*
 * Drives one end of a TLS 1.3 connection by hand: the engine's own message classes build and parse
 * the messages, while the caller picks what goes out and in which order. Both constructors fill
 * d_connection and then call start, which creates the SSLHandle and the processor that the other
 * methods work on. greet or shakeHands brings up the keys, say encrypts whatever it is given under
 * the current write keys, and awaitAlert reads until the other end has given its verdict. Keys,
 * sequence numbers and transcript live in the processor, so each call depends on those before it.
 */
#include "tls13/hostile/peer.h"

#include "state/environment/keys.h"
#include "state/registry.h"
#include "tls13/protocol.h"
#include "tls13/records/keyupdate.h"

HostilePeer::HostilePeer(int fd, bool isServer, const std::string& keyring) : d_fd(fd) {
    const auto environment = std::make_shared<EnvironmentHandle>();
    environment->keys->keyringData = ZVTBuffer(text(keyring));
    d_connection = std::make_shared<SecureSocHandle>(environment, std::make_shared<ZVTContext>(*environment));
    start(isServer);
}
HostilePeer::HostilePeer(int fd, const Connection& earlier) : d_fd(fd) {
    const auto before = HandleRegistry::instance().connection(earlier.handle);
    d_connection = std::make_shared<SecureSocHandle>(before->environment, before->context);
    // start has to run first, since it creates the SSLHandle and the session that the next lines
    // overwrite.
    start(before->sslHandle->isServer);
    shp().localKeyRecord = before->sslHandle->localKeyRecord;  // a session belongs to the key with which it was made
    if (!shp().isServer)
        *shp().session = *before->sslHandle->session;
}
void HostilePeer::start(bool isServer) {
    d_connection->fd = d_fd;
    d_connection->sslHandle = makeStreamEngine(ProtocolMask::TLSV13, d_connection.get(), isServer);
    shp().session = std::make_unique<ZvtSSLSession>(isServer, ZVTBuffer(text("whoever it is...")));
    shp().session->rehash();
    d_processor = std::make_unique<tls13ProtocolProcessor>(&shp());
}
HostilePeer::~HostilePeer() {
    // The processor was built on a raw pointer to the SSLHandle, so it has to go before the handle
    // does.
    d_processor.reset();
    d_connection->sslHandle.reset();
    ::close(d_fd);
}

std::unique_ptr<TLSV13Handshake> HostilePeer::hear() {
    tls13FlightProcessor& flight = *d_processor->getFlightProcessor();
    // One flight can bring several messages. Receiving again while some are still queued could
    // wait for bytes that the other end has no reason to send.
    if (flight.isReceiveQueueEmpty())
        flight.receive();
    return flight.pop_front();
}

void HostilePeer::greet() {
    tls13FlightProcessor& flight = *d_processor->getFlightProcessor();
    TLSV13Handshake message;
    if (shp().isServer) {
        tls13ClientHello(d_processor.get(), &shp()).decode(*hear());
        tls13ServerHello(d_processor.get(), &shp()).encode(message);
        flight.push_back(message);
        flight.send();
        return;
    }
    tls13ClientHello(d_processor.get(), &shp()).encode(message);
    flight.push_back(message);
    flight.send();
    tls13ServerHello(d_processor.get(), &shp()).decode(*hear());
    tls13CryptoProcessor& crypto = *d_processor->d_cryptoProcessor;
    crypto.advanceReadKeys(false, tls13CryptoProcessor::handshake);
    crypto.advanceWriteKeys(false, tls13CryptoProcessor::handshake);
    constexpr unsigned certificateRequest = 13, finished = 20;
    // Messages other than a CertificateRequest are only taken off the queue; this client does not
    // judge the server's certificate.
    for (unsigned type = 0; type != finished;) {
        const auto next = hear();
        type = next->hs_msg_type.get();
        if (type == certificateRequest)
            tls13CertificateRequest(d_processor.get(), &shp()).decode(*next);
    }
    // Only the read side moves on. The client's own Certificate, CertificateVerify and Finished
    // still have to go out under the handshake keys.
    crypto.advanceReadKeys(false, tls13CryptoProcessor::application);
}

void HostilePeer::shakeHands() {
    d_connection->settings.postHandshakeAuthEnable = true;
    EXPECT_EQ(d_processor->handshake(), 0);
}

void HostilePeer::hearRequest() {
    tls13CertificateRequest(d_processor.get(), &shp()).decode(*hear());
}

void HostilePeer::say(ZVTASNCBuffer content, std::uint8_t type) {
    std::uint64_t number = records().getWriteSequenceNumber();
    ZVTFastBuffer record;
    d_processor->d_cryptoProcessor->encrypt(type, content, number, record);  // an honest record layer would refuse some of this
    records().setWriteSequenceNumber(number);
    shp().output.append(std::move(record));
    records().tryFlush();
}

void HostilePeer::askForNewKeys() {
    d_processor->d_keyUpdateProcessor->encode();
    records().tryFlush();
}

// Counts handshake records (type 22) without looking inside them. The read keys move on after each
// one, because the next record is already encrypted under the new keys. Two updates followed by
// application data give 2, and that data record is consumed.
int HostilePeer::countNewKeys() {
    for (int count = 0;; ++count) {
        try {
            if (readRecord(records()).type != 22)
                return count;
        } catch (const ZVTSSLIOEventException&) {
            return count;
        }
        records().keyUpdate(false);
    }
}

int HostilePeer::awaitAlert() {
    ::shutdown(d_fd, SHUT_WR);  // so that the other end does not wait for more
    try {
        for (;;) {
            // Records of other types are dropped. An alert consists of a level and a description,
            // so the bytes 02 0A return 10.
            const tls13PlainRecord record = readRecord(records());
            if (record.type == 21)
                return record.content[1];
        }
    } catch (const ZVTException&) {  // the end of the stream
        return -1;
    }
}

ZVTBuffer makeBytes(unsigned type, ZVTASNCBuffer body) {
    TLSV13Handshake message(type, ZVTFastBuffer(body));
    zvtsslData encoded;
    message.encode(encoded);
    return encoded.takeBuffer();
}

ZVTBuffer operator+(ZVTBuffer first, ZVTASNCBuffer second) {
    first.append(second);
    return first;
}
