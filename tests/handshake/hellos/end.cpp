/*
 * Builds one end of a TLS connection in memory, so that a test can feed it a hello and look at
 * what it does and sends. The constructor wires environment, connection, engine and protocol
 * together, with socket callbacks that work on maps keyed by descriptor. Input arrives either as a
 * record placed straight into the engine, or as bytes that the read callback hands out slowly.
 * Output gathers in the socket map until takeSent() fetches it.
 */
#include "handshake/hellos/end.h"

#include <map>

#include "engine/protocolmanager.h"
#include "record/recordread.h"
#include "state/environment/keys.h"
#include "support/pki.h"
#include "tls13/protocol.h"

namespace {

// A server has an RSA key of 2048 bits, a client has none.
class KeyedHandle : public SSLHandle {
public:
    using SSLHandle::SSLHandle;
    // The two unnamed parameters stay as the caller passed them.
    void getLocalCertificateKeyInfo(std::uint32_t& type, std::uint32_t& bits, ZVTASNECParameters&, ZVTASNx509Extensions&) override {
        type = isServer ? 1 : 0;
        bits = 2048;
    }
};

// Shared by all ends in the process and not cleared. Ends stay apart because each constructor
// takes a new descriptor, the first one being 1001.
std::map<int, ZVTBuffer> sockets, inputs;
std::map<int, bool> isInterrupted;
int writeSocket(int fd, char* bytes, int length, void*) {
    sockets[fd].append(static_cast<unsigned>(length), bytes);
    return length;
}

// Reads one byte at a time, and nothing in every other call.
int readSocket(int fd, char* bytes, int, void*) {
    ZVTBuffer& input = inputs[fd];
    bool& interrupted = isInterrupted[fd];
    // Flips even if there is no input. For the input "ab", the calls yield would-block, 'a',
    // would-block, 'b'.
    interrupted = !interrupted;
    if (interrupted || input.empty())
        return ZVT_IO_WOULD_BLOCK;
    *bytes = static_cast<char>(input[0]);
    input.crop(1);
    return 1;
}

// Yields the body alone. giveMessage() puts the handshake header in front of it.
template <class Hello>
ZVTBuffer bodyOf(Hello& hello) {
    zvtsslData body;
    hello.encode(body);
    return body.takeBuffer();
}

// The engine's session and those from makeSession() share this ID, so a cached session names the
// same peer.
const ZVTBuffer peerId(16, "0123456789abcdef");

}  // namespace

HelloEnd::HelloEnd(bool isServer, std::uint32_t protocols) : environment(std::make_shared<EnvironmentHandle>()) {
    // Static, so the root certificate is made once for all tests.
    static const std::string keyring = pki::keyring({}, {pki::makeAuthority("Test Root")});
    static int descriptor = 1000;
    environment->keys->keyringData = ZVTBuffer(text(keyring));
    environment->connectionSettings.sessionType = isServer ? ZVT_SERVER_SESSION : ZVT_CLIENT_SESSION;
    environment->connectionSettings.protocolMask = protocols;
    environment->connectionSettings.ioCallbacks.ioWrite = writeSocket;
    environment->connectionSettings.ioCallbacks.ioRead = readSocket;
    connection = std::make_shared<SecureSocHandle>(environment, std::make_shared<ZVTContext>(*environment));
    connection->fd = ++descriptor;
    connection->lock->lock();  // as an exported function holds it
    engine = std::make_shared<KeyedHandle>(protocols, connection.get(), isServer);
    engine->protocolManager = SSLProtocolManager::Create(engine.get(), makeStreamProtocol);
    engine->session = std::make_unique<ZvtSSLSession>(isServer, peerId);
    connection->sslHandle = engine;
    protocol = std::make_shared<HelloProtocol>(engine.get(), engine->protocolManager.get());
    // A client gets its version only in runClient(), as if its own hello had gone out before.
    if (isServer)
        engine->version = engine->helloVersion = {3, 3};
}

HelloEnd::~HelloEnd() {
    connection->lock->unlock();
    // The connection lets go of the engine here. The members then die in reverse order, so the
    // engine goes before the connection to which it has a raw pointer.
    connection->sslHandle.reset();
}

void HelloEnd::giveRecord(std::uint8_t type, ZVTASNCBuffer bytes) {
    engine->recordHeader[0] = type;
    // Must come before the copy, which writes through recordData without a check of its own.
    GetReadBuf(*engine, bytes.getLength());
    std::copy(bytes.begin(), bytes.end(), engine->recordData);
    engine->recordLength = bytes.getLength();
}

void HelloEnd::giveMessage(unsigned type, ZVTASNCBuffer body) {
    SSLV3Handshake message(type, ZVTBuffer(body));
    zvtsslData encoded;
    message.encode(encoded);
    // 22 is the record type for handshake messages.
    giveRecord(22, encoded.getBuffer());
}

int HelloEnd::runServer(SSLV3ClientHello& hello) {
    giveMessage(1, bodyOf(hello));
    return protocol->RcvClientHello();
}

int HelloEnd::runClient(SSLV3ServerHello& hello) {
    engine->version = {3, 3};
    giveMessage(2, bodyOf(hello));
    return protocol->RcvServerHello();
}

void HelloEnd::giveInput(ZVTASNCBuffer bytes) {
    inputs[connection->fd].append(bytes);
}

ZVTBuffer HelloEnd::takeSent() {
    engine->output.drain(*connection);  // what waits for the end of its flight
    // The exchange leaves an empty buffer, so the next call returns only newer bytes.
    return std::exchange(sockets[connection->fd], {});
}

SSLV3ClientHello makeClientHello(std::string_view suites, std::string_view sessionId) {
    SSLV3ClientHello hello;
    hello.client_version.set(3, 3);
    // These are 28 bytes. The four bytes of time before them stay zero, as the tests of
    // clientRandom show.
    hello.random.random_bytes.setValue(hex("404142434445464748494a4b4c4d4e4f505152535455565758595a5b"));
    hello.session_id.setValue(hex(sessionId));
    hello.cipher_suites.setValue(hex(suites));
    hello.compression_methods.setValue(hex("00"));
    return hello;
}

SSLV3ServerHello makeServerHello(std::uint32_t suite, std::string_view sessionId) {
    SSLV3ServerHello hello;
    hello.server_version.set(3, 3);
    hello.random.random_bytes.setValue(hex("606162636465666768696a6b6c6d6e6f707172737475767778797a7b"));
    hello.session_id.setValue(hex(sessionId));
    hello.cipher_suite.set(suite);
    return hello;
}

ZvtSSLSession makeSession(bool isServer) {
    ZvtSSLSession session(isServer, peerId);
    session.sessionId = hex("1111111111111111111111111111111111111111111111111111111111111111");
    session.masterSecret.assign(48, std::string(48, 'm').data());
    // An empty DER sequence: enough for a certificate to be present, which some resumption tests
    // undo by clearing it.
    session.peerCertificate = hex("3000");
    session.cipherSpec = hex("00009C");
    session.majorVersion = session.minorVersion = 3;
    session.rehash();
    return session;
}
