/*
 * Runs both ends of a DTLS connection in memory and lets tests see and change what passes between
 * them. Each Side has its own environment; its step() moves the handshake or the reading on and
 * leaves datagrams in its output. Link takes that output through a replaceable function into the
 * other end's input, turn by turn or until neither end waits. Timers follow TestClock, which
 * replaces the library's time source. WireRecord and its helpers take records apart and build them
 * byte by byte, so that tests can forge them.
 */
#pragma once

#include "dtls/handle.h"
#include "state/connection.h"
#include "support/datagramend.h"
#include "support/endpoint.h"
#include "support/largeleaf.h"

// A client and a server in one thread, the network between them, and a clock that moves only when the test says so.

using Datagrams = std::vector<std::string>;
using namespace std::chrono_literals;

inline const Settings dtls10 = {{ZVT_PROTOCOL_DTLSV10, 1}}, dtls12 = {{ZVT_PROTOCOL_DTLSV12, 1}};
inline const Settings withEvents = {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}};
inline Settings suite(const char* name) {
    return {{ZVT_DTLSV12_CIPHER_SPECS_EX, name}};
}
inline const Settings ephemeral = suite("TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256");

// `root` must stay first, because the rings are built from it in order of declaration. `trust` has
// no certificate of its own and suits a client that does not identify itself.
struct Keyrings {
    pki::Identity root = pki::makeAuthority("Root", {.key = pki::KeyKind::RSA});
    std::string trust = pki::keyring({}, {root});
    std::string small = pki::keyring({{pki::makeLeaf("localhost", root, {.key = pki::KeyKind::RSA}), "own"}}, {root});
    std::string large = pki::keyring({{makeLargeLeaf(root), "own"}}, {root});

    static const Keyrings& get() {
        static const Keyrings instance;
        return instance;
    }
};

// The time source is a plain function, so the time must be static. Clocks that exist together
// share it, and must go in reverse order, as each puts back the source it found.
class TestClock {
public:
    TestClock() : d_before(DTLSClock::source.exchange([] { return s_now; })) {}
    ~TestClock() { DTLSClock::source = d_before; }
    void advance(std::chrono::milliseconds time) { s_now += time; }

private:
    static inline DTLSClock::Time s_now;
    DTLSClock::Time (*d_before)();
};

// ---- The wire, read and written without the library ----

inline std::string bigEndian(std::uint64_t number, int size) {
    std::string bytes;
    // Goes from the highest byte down: for 0x1234 and size 2, the shifts are 8 and 0. Higher bytes
    // that do not fit are dropped.
    while (size-- > 0)
        bytes += static_cast<char>(number >> 8 * size);
    return bytes;
}
// The result holds up to four bytes. The cast keeps bytes from 0x80 up from being sign-extended.
inline unsigned numberAt(const std::string& bytes, std::size_t at, std::size_t size) {
    unsigned number = 0;
    for (const char byte : bytes.substr(at, size))
        number = number << 8 | static_cast<unsigned char>(byte);
    return number;
}

struct WireRecord {
    unsigned type, epoch;
    std::uint64_t number;
    std::string body;
    std::string version = "\xFE\xFD";

    // The header takes 1 + 2 + 2 + 6 + 2 = 13 bytes. Its length field follows the body, so a test
    // may change the body freely.
    std::string encode() const {
        return bigEndian(type, 1) + version + bigEndian(epoch, 2) + bigEndian(number, 6) + bigEndian(body.size(), 2) + body;
    }
    // Later epochs are encrypted, so their first byte says nothing about the message.
    bool isMessage(unsigned messageType) const { return type == ContentType::handshake && epoch == 0 && numberAt(body, 0, 1) == messageType; }
    unsigned getMessageNumber() const { return numberAt(body, 4, 2); }
    void setMessageNumber(unsigned messageNumber) { body.replace(4, 2, bigEndian(messageNumber, 2)); }
};

inline std::vector<WireRecord> recordsOf(const Datagrams& datagrams) {
    std::vector<WireRecord> records;
    for (const std::string& bytes : datagrams) {
        // Of the six bytes of the record number, the low four are read. A datagram that ends
        // within a header makes substr throw.
        for (std::size_t at = 0; at < bytes.size(); at += 13 + records.back().body.size()) {
            records.push_back({numberAt(bytes, at, 1), numberAt(bytes, at + 3, 2), numberAt(bytes, at + 7, 4),
                               bytes.substr(at + 13, numberAt(bytes, at + 11, 2)), bytes.substr(at + 1, 2)});
        }
    }
    return records;
}

// `length` is that of the whole message, `piece` the part that starts at `offset`. The header
// takes 12 bytes.
inline std::string fragmentOf(unsigned type, unsigned messageNumber, std::size_t length, std::size_t offset, const std::string& piece) {
    return bigEndian(type, 1) + bigEndian(length, 3) + bigEndian(messageNumber, 2) + bigEndian(offset, 3) + bigEndian(piece.size(), 3) + piece;
}

// ---- The two ends ----

class Side : public DatagramEnd {
    Environment d_environment;

public:
    // Starts as waiting, so that the first step() begins the handshake.
    int code = ZVT_EVENT_IO_WANT_READ;  // of the handshake; later of the read that has ended the connection
    Datagrams received;

    Side(int sessionType, const std::string& keyring, const Settings& settings) : d_environment(sessionType, keyring, settings) {
        EXPECT_OK(open(d_environment.handle));
    }
    // Runs before the members are destroyed, so the connection closes while its environment still
    // exists.
    ~Side() { zvt_secure_soc_close(&handle); }

    int validateQueued() { return zvt_environment_misc(&d_environment.handle, ZVT_ENV_VALIDATE_QUEUED); }
    bool isWaiting() const { return code == ZVT_EVENT_IO_WANT_READ || code == ZVT_EVENT_IO_WANT_WRITE; }
    // A handshake that ends with 0 goes on to reading in the same step. After an error, further
    // steps do nothing.
    void step() {
        if (isWaiting())
            code = handshake();
        if (code == 0)
            code = readAll(received);
    }
    int number(int id) const {
        int value = -1;
        EXPECT_OK(zvt_attribute_get_numeric_value(handle, id, &value));
        return value;
    }
    // For tests in which a peer has the keys and misuses them.
    DTLSHandle& engine() const { return static_cast<DTLSHandle&>(*static_cast<SecureSocHandle*>(handle)->sslHandle); }
};

struct LinkSetup {
    // A setup that names just `client` gives the server the same settings.
    Settings client = dtls12 + ephemeral + withEvents, server = client;
    int serverType = ZVT_SERVER_SESSION;
    std::string serverKeys = Keyrings::get().small, clientKeys = Keyrings::get().trust;
};

class Link {
public:
    // Declared before the ends, so that they are created and closed in test time.
    TestClock clock;
    Side client, server;
    // Gets what one end has sent in one step, and returns what arrives.
    std::function<Datagrams(Side& from, Datagrams sent)> network = [](Side&, Datagrams sent) { return sent; };

    explicit Link(const LinkSetup& setup = {})
        : client(ZVT_CLIENT_SESSION, setup.clientKeys, setup.client), server(setup.serverType, setup.serverKeys, setup.server) {}

    Side& peerOf(const Side& side) { return &side == &client ? server : client; }
    // `network` is called for empty output too, and must cope with it.
    void carry(Side& from) {
        from.output = network(from, std::move(from.output));
        from.deliverTo(peerOf(from));
    }
    void turn(Side& side) {
        side.step();
        carry(side);
    }
    void turns(int count) {  // the client begins; the clock does not move
        for (int i = 0; i < count; ++i)
            turn(i % 2 == 0 ? client : server);
    }
    // Runs until neither end is waiting. The library gives up long before this loop does.
    void settle() {
        for (int rounds = 0; rounds < 4000 && (client.isWaiting() || server.isWaiting()); ++rounds) {
            turns(2);
            clock.advance(250ms);
        }
    }
    ::testing::AssertionResult connect() {
        settle();
        if (client.code == 0 && server.code == 0)
            return ::testing::AssertionSuccess();
        return ::testing::AssertionFailure() << "client " << zvt_strerror(client.code) << ", server " << zvt_strerror(server.code);
    }
    // Sends one datagram each way, without `network`.
    void expectEcho() {
        for (Side* from : {&client, &server}) {
            Side& to = peerOf(*from);
            to.received.clear();
            EXPECT_OK(from->write("are you there"));
            from->deliverTo(to);
            EXPECT_OK(to.readAll(to.received));
            EXPECT_EQ(to.received, Datagrams{"are you there"});
        }
    }
};
