// This library, through its public header.

#include <stdexcept>

#include "library.h"
#include "zvtssl.h"

namespace {

// Names the key both in the keyring entries and in ZVT_KEYRING_LABEL. The two must agree, or the
// label selects nothing.
constexpr const char* ownLabel = "own";

// Treats every code but 0 as a failure, so a caller that expects an event code has to sort it out
// first, as step() does.
void check(int code, const char* what) {
    if (code != 0)
        throw std::runtime_error(std::string(what) + ": " + zvt_strerror(code) + ", " + zvt_msgerror(code));
}

// The user data holds the bytes of a pointer to the End, not the End itself. Copying them out
// works whatever the alignment of the buffer.
End* endOf(void* userData) {
    End* end = nullptr;
    std::memcpy(&end, userData, sizeof end);
    return end;
}
// The descriptor is ignored, since the user data already leads to the right pipe. An empty pipe
// means that the other end has not written yet, not that the stream has ended, so it is reported
// as an operation that would block.
int readWire(int, char* buffer, int length, void* userData) {
    const std::size_t taken = endOf(userData)->in->read(buffer, static_cast<std::size_t>(length));
    return taken != 0 ? static_cast<int>(taken) : ZVT_IO_WOULD_BLOCK;
}
// Reports the whole length as written, because a Pipe grows as needed and never takes only a part.
int writeWire(int, char* buffer, int length, void* userData) {
    endOf(userData)->out->write(buffer, static_cast<std::size_t>(length));
    return length;
}

// Runs after the switches of the constructor, which treat DTLS 1.2 like TLS 1.2, and before
// zvt_environment_init. The suite is set again because DTLS has a list of its own. The lambdas
// only drop the extra first argument, and capture nothing so that they convert to plain function
// pointers.
void useDatagrams(void* environment, const Task& task) {
    DtlsIoCallbackRecord callbacks{ZVT_DTLS_IO_VERSION,
                                   [](void*, int fd, char* buffer, int length, void* userData) { return readWire(fd, buffer, length, userData); },
                                   [](void*, int fd, char* buffer, int length, void* userData) { return writeWire(fd, buffer, length, userData); }};
    check(zvt_attribute_set_enum(environment, ZVT_PROTOCOL_DTLSV12, ZVT_TRUE), "DTLS");
    check(zvt_attribute_set_buffer(environment, ZVT_DTLSV12_CIPHER_SPECS_EX, task.suite.c_str(), 0), "suite");
    check(zvt_attribute_set_numeric_value(environment, ZVT_DTLS_PMTU, pathMtu), "path MTU");
    check(zvt_attribute_set_callback(environment, ZVT_DTLS_IO_CALLBACK, &callbacks), "callbacks");
}

// Holds one side's configuration: role, version, suite and keyring. Every attribute is set before
// zvt_environment_init, and sockets are opened from the finished handle. Copying is disabled
// because two owners would close the same handle twice.
class Environment {
public:
    Environment(const Task& task, int sessionType, const std::string& keyring) {
        check(zvt_environment_open(&d_handle), "zvt_environment_open");
        const bool isTLS13 = task.version == Version::TLS13;
        // Sets each version explicitly, so that the task does not depend on defaults. For TLS 1.3
        // only that row is on; for TLS 1.2 and DTLS 1.2 it is the row of TLS 1.2. Tickets are on
        // only if a TLS 1.3 task resumes.
        const struct {
            int id, value;
        } switches[] = {
            {ZVT_SESSION_TYPE, sessionType},
            {ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_SSLV3_OFF},
            {ZVT_PROTOCOL_TLSV10, ZVT_FALSE},
            {ZVT_PROTOCOL_TLSV11, ZVT_FALSE},
            {ZVT_PROTOCOL_TLSV12, isTLS13 ? ZVT_FALSE : ZVT_TRUE},
            {ZVT_PROTOCOL_TLSV13, isTLS13 ? ZVT_TRUE : ZVT_FALSE},
            {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE, ZVT_TRUE},
            {ZVT_CERTIFICATEMESSAGE_NOROOT, ZVT_TRUE},
            {ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, isTLS13 && task.resumes ? ZVT_TRUE : ZVT_FALSE},
            {ZVT_USE_IO_EVENTS_HANDSHAKE, ZVT_TRUE},
        };
        for (const auto& row : switches)
            check(zvt_attribute_set_enum(d_handle, row.id, row.value), "zvt_attribute_set_enum");
        if (task.cachesVerdicts)
            check(zvt_attribute_set_numeric_value(d_handle, ZVT_VALIDATION_STATUS_CACHE_SIZE, 100), "status cache");
        // A TLS 1.3 server that gets no key share has to ask for one with a HelloRetryRequest,
        // which adds a round trip.
        if (task.exchange == Exchange::retried)
            check(zvt_attribute_set_enum(d_handle, ZVT_TLS_EXTN_SEND_EMPTY_KEY_SHARE, ZVT_TRUE), "no key share");
        if (task.exchange == Exchange::postQuantum)
            check(zvt_attribute_set_enum(d_handle, ZVT_PQCDEMO_ENABLE, ZVT_TRUE), "post-quantum mode");
        check(zvt_attribute_set_buffer(d_handle, isTLS13 ? ZVT_TLSV13_CIPHER_SPECS_EX : ZVT_TLSV12_CIPHER_SPECS_EX, task.suite.c_str(), 0), "suite");
        check(zvt_attribute_set_buffer(d_handle, ZVT_KEYRING_DATA, keyring.c_str(), 0), "keyring");
        if (task.strangers == Strangers::clients)
            check(zvt_attribute_set_buffer(d_handle, ZVT_KEYRING_LABEL, ownLabel, 0), "label");
        check(zvt_attribute_set_numeric_value(d_handle, ZVT_SSL_EXTN_SESSIONTICKET_NUMBER, 1), "tickets");
        IoCallbackRecord callbacks{readWire, writeWire, nullptr, nullptr, nullptr};
        check(zvt_attribute_set_callback(d_handle, ZVT_IO_CALLBACK, &callbacks), "callbacks");
        if (task.version == Version::DTLS12)
            useDatagrams(d_handle, task);
        check(zvt_environment_init(d_handle), "zvt_environment_init");
    }
    ~Environment() { zvt_environment_close(&d_handle); }
    Environment(const Environment&) = delete;
    Environment& operator=(const Environment&) = delete;
    void* get() const { return d_handle; }

private:
    void* d_handle = nullptr;
};

class Socket {
public:
    // Stores only the address of the End, so the Wire that contains it must outlive the socket.
    // The sizes differ for a reason: the pointer is binary data and needs its length, while the
    // peer's name is text and is passed with 0.
    Socket(const Environment& environment, End& end, bool namesPeer) {
        check(zvt_secure_soc_open(environment.get(), &d_handle), "zvt_secure_soc_open");
        const End* const address = &end;
        check(zvt_attribute_set_buffer(d_handle, ZVT_USER_DATA, reinterpret_cast<const char*>(&address), sizeof address), "user data");
        if (namesPeer)
            check(zvt_attribute_set_buffer(d_handle, ZVT_PEER_ID, "server", 0), "peer id");
    }
    ~Socket() { zvt_secure_soc_close(&d_handle); }
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;
    void* get() const { return d_handle; }

private:
    void* d_handle = nullptr;
};

// Both ends of one connection, driven by a single thread over the same Wire. Only the client names
// its peer, and only if the task resumes.
class ZVTConnection : public Connection {
public:
    ZVTConnection(const Environment& client, const Environment& server, Wire& wire, bool resumes)
        : d_client(client, wire.client, resumes), d_server(server, wire.server, false) {}

    void shakeHands() override {
        bool clientDone = false, serverDone = false;
        // The ends take turns, because each can continue only after the other has written. An end
        // that is done is not stepped again, while the other still handles what is left in its
        // pipe.
        while (!clientDone || !serverDone) {
            clientDone = clientDone || step(d_client);
            serverDone = serverDone || step(d_server);
        }
    }
    void send(bool fromServer, const char* bytes, int length) override {
        const Socket& socket = fromServer ? d_server : d_client;
        // Asked at the first send and then kept for both directions.
        if (d_largestWrite == 0)  // one record, which is the most that a write with events accepts
            check(zvt_attribute_get_numeric_value(socket.get(), ZVT_MTU, &d_largestWrite), "largest write");
        // Advances by what the call accepted, not by what was offered. With a largest write of
        // 16384, a text of 20000 bytes needs at least two calls.
        for (int sent = 0; sent < length;) {
            int count = 0;
            check(zvt_secure_soc_write(socket.get(), bytes + sent, std::min(length - sent, d_largestWrite), &count), "zvt_secure_soc_write");
            sent += count;
        }
    }
    // Collects exactly `length` bytes, over several reads if necessary. The matching send() must
    // have finished, since no other thread fills the pipe in the meantime.
    void receive(bool atServer, char* buffer, int length) override {
        for (int received = 0; received < length;) {
            int count = 0;
            check(zvt_secure_soc_read((atServer ? d_server : d_client).get(), buffer + received, length - received, &count), "zvt_secure_soc_read");
            received += count;
        }
    }
    bool isResumed() const override {
        int value = 0;
        check(zvt_attribute_get_enum(d_client.get(), ZVT_SID_FIRST, &value), "resumed");
        return value == ZVT_SID_NOT_FIRST;
    }

private:
    Socket d_client, d_server;
    int d_largestWrite = 0;

    // Returns true once the handshake of this end is complete. Waiting for input is the one
    // nonzero code that is not an error here: it returns false, and shakeHands() turns to the
    // other end.
    static bool step(const Socket& socket) {
        const int code = zvt_secure_soc_init(socket.get());
        if (code != ZVT_EVENT_IO_WANT_READ)
            check(code, "zvt_secure_soc_init");
        return code == 0;
    }
};

class ZVT : public Library {
public:
    // Builds all environments in advance, so that connect() only opens sockets. With strange
    // clients, each of them gets an environment with its own key, and the one server demands a
    // certificate. Otherwise a single client without a key meets either one server or one
    // environment for each strange server. Every keyring is given the same root.
    ZVT(const Task& task, const Identities& identities) : d_resumes(task.resumes) {
        const auto make = [&](int role, const std::vector<pki::Entry>& keys) {
            return std::make_unique<Environment>(task, role, pki::keyring(keys, {identities.root}));
        };
        if (task.strangers == Strangers::clients) {
            for (const pki::Identity& stranger : identities.strangers)
                d_clients.add(make(ZVT_CLIENT_SESSION, {{stranger, ownLabel}}));
        } else {
            d_clients.add(make(ZVT_CLIENT_SESSION, {}));
        }
        const int serverRole = task.strangers == Strangers::clients ? ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL : ZVT_SERVER_SESSION;
        // The conditional yields a vector by value in both cases, and the loop keeps that
        // temporary alive until it ends.
        for (const pki::Identity& server : task.strangers == Strangers::servers ? identities.strangers : std::vector{identities.server})
            d_servers.add(make(serverRole, {{server, ownLabel}}));
    }
    // The handshake has not run yet when this returns; the caller starts it with shakeHands().
    std::unique_ptr<Connection> connect(Wire& wire) override {
        return std::make_unique<ZVTConnection>(*d_clients.next(), *d_servers.next(), wire, d_resumes);
    }

private:
    Side<std::unique_ptr<Environment>> d_clients, d_servers;
    bool d_resumes;
};

}  // namespace

std::unique_ptr<Library> makeZVT(const Task& task, const Identities& identities) {
    return std::make_unique<ZVT>(task, identities);
}
