/*
 * Sets up both ends of a TLS 1.3 connection in one process and moves them straight to handshake or
 * application keys, without sending any hello. Pair opens the sockets and gives one to each End,
 * which builds its own environment, connection and processor. The two ends reach the same secrets
 * because record puts the same messages into both transcripts before keys are derived. The
 * engine's socket calls pass through throttled, whose thread-local state is set by Pair::throttle,
 * so that tests can force short and blocked transfers.
 */
#include "tls13/keys/pair.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include "state/environment/keys.h"
#include "support/pki.h"
#include "tls13/protocol.h"

namespace {

// Thread-local, so a limit applies only to socket calls made by the thread that called throttle.
thread_local int mostBytes = 0;
thread_local bool isBlocked = false;

template <class Call>
int throttled(int length, Call call) {
    if (mostBytes == 0)
        return static_cast<int>(call(static_cast<std::size_t>(length)));
    // Every other call is refused, starting with the first. With a limit of 3, reading 10 bytes
    // goes: would block, 3 bytes, would block, 3 bytes.
    isBlocked = !isBlocked;
    return isBlocked ? ZVT_IO_WOULD_BLOCK : static_cast<int>(call(static_cast<std::size_t>(std::min(length, mostBytes))));
}
int readSocket(int fd, char* buffer, int length, void*) {
    return throttled(length, [=](std::size_t count) { return recv(fd, buffer, count, 0); });
}
int writeSocket(int fd, char* buffer, int length, void*) {
    return throttled(length, [=](std::size_t count) { return ::send(fd, buffer, count, MSG_NOSIGNAL); });
}

std::string getKeyring() {
    // Static, so all ends in the process share one root and one server key.
    static const std::string text = [] {
        const pki::Identity root = pki::makeAuthority("Test Root");
        return pki::keyring({{pki::makeLeaf("localhost", root), "key"}}, {root});
    }();
    return text;
}

}  // namespace

End::End(int fd, bool isServer, bool isShared) : environment(std::make_shared<EnvironmentHandle>()) {
    environment->keys->keyringData = ZVTBuffer(text(getKeyring()));
    environment->connectionSettings.ioCallbacks.ioRead = readSocket;
    environment->connectionSettings.ioCallbacks.ioWrite = writeSocket;
    connection = std::make_shared<SecureSocHandle>(environment, std::make_shared<ZVTContext>(*environment));
    connection->fd = fd;
    connection->settings.sessionProtectionIo = isShared;
    connection->sslHandle = makeStreamEngine(ProtocolMask::TLSV13, connection.get(), isServer);
    connection->sslHandle->session = std::make_unique<ZvtSSLSession>(isServer);
    processor = std::make_unique<tls13ProtocolProcessor>(connection->sslHandle.get());
}
End::~End() {
    processor.reset();
    connection->sslHandle.reset();
}

ZVTBuffer End::receive(std::uint8_t type) {
    const tls13PlainRecord record = readRecord(records());
    EXPECT_EQ(record.type, type);
    return ZVTBuffer(ZVTASNCBuffer(record));
}

namespace {
int openSockets(int (&ends)[2], bool isShared) {
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0)
        throw std::runtime_error("no sockets");
    if (!isShared) {
        for (const int fd : ends)
            fcntl(fd, F_SETFL, O_NONBLOCK);
    }
    return ends[0];
}
}  // namespace

// openSockets runs while client is being initialised and fills d_sockets before server reads its
// entry. This relies on d_sockets, client and server being declared in that order.
Pair::Pair(bool isShared) : client(openSockets(d_sockets, isShared), false, isShared), server(d_sockets[1], true, isShared) {
    throttle(0);
}
Pair::~Pair() {
    throttle(0);
    for (const int fd : d_sockets)
        close(fd);
}

void Pair::throttle(int bytesAtOnce) {
    mostBytes = bytesAtOnce;
    isBlocked = false;
}

void Pair::record(TLSV13Handshake message) {
    client.records().transcript.add(message);
    server.records().transcript.add(message);
}

void Pair::useHandshakeKeys(std::uint32_t suite) {
    record(makeMessage(1, text("a hello")));
    record(makeMessage(2, text("and its answer")));
    // The crypto processors must exist before the key exchange, which hands its result to them.
    // Group 29 is x25519.
    for (End* end : {&client, &server}) {
        end->processor->createCryptoProcessor(suite);
        end->processor->d_keyExchange.generateKeyPair(29);
    }
    client.processor->d_keyExchange.makeSharedSecret(server.processor->d_keyExchange.getParameters(), client.crypto());
    server.processor->d_keyExchange.makeSharedSecret(client.processor->d_keyExchange.getParameters(), server.crypto());
    for (End* end : {&client, &server}) {
        end->crypto().advanceReadKeys(end->shp().isServer, 1);
        end->crypto().advanceWriteKeys(end->shp().isServer, 1);
    }
}

// The bodies are not real Finished data. The derivation only needs both transcripts to hold the
// same four messages.
void Pair::useApplicationKeys(std::uint32_t suite) {
    useHandshakeKeys(suite);
    record(makeMessage(20, text("server")));
    record(makeMessage(20, text("client")));
    for (End* end : {&client, &server}) {
        end->crypto().advanceReadKeys(end->shp().isServer, 2);
        end->crypto().advanceWriteKeys(end->shp().isServer, 2);
        end->crypto().keySchedule.makeMasterSecretsPhase2();
    }
}

TLSV13Handshake makeMessage(unsigned type, ZVTASNCBuffer body) {
    return {type, ZVTFastBuffer(body)};
}

std::vector<std::uint8_t> takeFromSocket(End& end) {
    std::vector<std::uint8_t> bytes(1 << 16);
    // Takes the bytes away from the engine without waiting, 65536 at most. An error, an empty
    // socket and a closed one all give an empty vector.
    const ssize_t count = recv(end.connection->fd, bytes.data(), bytes.size(), MSG_DONTWAIT);
    bytes.resize(count > 0 ? static_cast<std::size_t>(count) : 0);
    return bytes;
}
