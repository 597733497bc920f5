#pragma once

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <cstring>
#include <limits>
#include <mutex>
#include <optional>
#include <random>
#include <thread>

#include "tls13/messages/ends.h"

// Two ends of the library, joined in memory by a transport whose results the test decides.

// One direction. The test changes the public members while no other thread uses it.
class Pipe {
public:
    static constexpr std::size_t unlimited = std::numeric_limits<std::size_t>::max();

    std::string bytes;                   // written and not yet read
    std::size_t room = unlimited;        // how many more bytes it accepts before it blocks
    int fullErrno = EAGAIN;              // of a write that finds no room
    int emptyErrno = EAGAIN;             // of a read that finds no bytes
    bool readsWait = true;               // like a blocking socket
    std::optional<std::mt19937> chance;  // blocks and cuts short at random
    std::function<void()> onWrite;       // runs once, during the next write
    std::function<void()> onRead;        // runs once, during the next read
    std::function<void()> onArrival;     // runs once, during the next write, after its bytes have arrived

    int write(const char* data, int length) {
        runOnce(onWrite);
        const int count = take(data, length);
        if (count > 0)
            runOnce(onArrival);
        return count;
    }
    int read(char* buffer, int length) {
        runOnce(onRead);
        std::unique_lock lock(d_mutex);
        d_changed.wait(lock, [&] { return !readsWait || d_isCut || !bytes.empty(); });
        if (bytes.empty() && d_isCut)
            return 0;
        const std::size_t count = bytes.copy(buffer, allow(length));
        bytes.erase(0, count);
        if (count == 0)
            return errno = emptyErrno, -1;
        return static_cast<int>(count);
    }
    // The types of the records that wait to be read.
    std::vector<int> recordTypes() const {
        constexpr std::size_t header = 5;
        const auto at = [&](std::size_t index) { return static_cast<std::uint8_t>(bytes.at(index)); };
        std::vector<int> types;
        for (std::size_t start = 0; start < bytes.size(); start += header + (at(start + 3) << 8 | at(start + 4)))
            types.push_back(at(start));
        return types;
    }
    void cut() {
        const std::lock_guard lock(d_mutex);
        d_isCut = true;
        d_changed.notify_all();
    }

private:
    std::mutex d_mutex;
    std::condition_variable d_changed;
    bool d_isCut = false;

    int take(const char* data, int length) {
        const std::lock_guard lock(d_mutex);
        if (d_isCut)
            return errno = EPIPE, -1;
        const std::size_t count = std::min(allow(length), room);
        if (count == 0)
            return errno = fullErrno, -1;
        bytes.append(data, count);
        if (room != unlimited)
            room -= count;
        d_changed.notify_all();
        return static_cast<int>(count);
    }
    static void runOnce(std::function<void()>& hook) {
        if (hook)
            std::exchange(hook, nullptr)();
    }
    std::size_t allow(int length) {
        const auto wanted = static_cast<std::size_t>(length);
        if (!chance)
            return wanted;
        switch ((*chance)() % 3) {
            case 0:
                return 0;
            case 1:
                return 1 + (*chance)() % wanted;
            default:
                return wanted;
        }
    }
};

inline bool isWait(int code) {
    return code == ZVT_WOULD_BLOCK || code == ZVT_EVENT_IO_WANT_READ || code == ZVT_EVENT_IO_WANT_WRITE;
}

class WireEnd {
public:
    void* handle = nullptr;
    Pipe &in, &out;
    std::string received;
    int written = 0;  // the count of the last write

    WireEnd(const Environment& environment, Pipe& from, Pipe& to) : in(from), out(to) {
        EXPECT_OK(zvt_secure_soc_open(environment.handle, &handle));
        const void* const self = this;
        EXPECT_OK(zvt_attribute_set_buffer(handle, ZVT_USER_DATA, reinterpret_cast<const char*>(&self), sizeof self));
        IoCallbackRecord record{[](int, char* buffer, int length, void* data) { return of(data).in.read(buffer, length); },
                                [](int, char* buffer, int length, void* data) { return of(data).out.write(buffer, length); }, nullptr, nullptr,
                                nullptr};
        EXPECT_OK(zvt_attribute_set_callback(handle, ZVT_IO_CALLBACK, &record));
    }
    ~WireEnd() {
        if (handle != nullptr) {
            EXPECT_OK(zvt_secure_soc_close(&handle));
        }
    }
    WireEnd(const WireEnd&) = delete;
    WireEnd& operator=(const WireEnd&) = delete;

    int write(std::string_view data) { return zvt_secure_soc_write(handle, data.data(), static_cast<int>(data.size()), &written); }
    int run(int operation) { return zvt_secure_soc_misc(handle, operation); }
    int read() {  // until there are no more data; returns the reason
        char buffer[4000];
        int code = 0, count = 0;
        while ((code = zvt_secure_soc_read(handle, buffer, sizeof buffer, &count)) == 0)
            received.append(buffer, std::min(static_cast<std::size_t>(count), sizeof buffer));
        return code;
    }
    int describePeer() {
        cms_cert_data_elem_t* elements = nullptr;
        int count = 0;
        return zvt_attribute_get_cert_info(handle, ZVT_CERT_INFO_PEER, &elements, &count);
    }

private:
    static WireEnd& of(const void* userData) {
        void* self = nullptr;
        std::memcpy(&self, userData, sizeof self);
        return *static_cast<WireEnd*>(self);
    }
};

enum class Events { off, transfers, handshakes };

struct WireKind {
    bool isTLS13;
    Events events;
    const char* suite = nullptr;  // null: the default suites

    int blockedWrite() const { return events == Events::off ? ZVT_WOULD_BLOCK : ZVT_EVENT_IO_WANT_WRITE; }
    int blockedRead() const { return events == Events::off ? ZVT_WOULD_BLOCK : ZVT_EVENT_IO_WANT_READ; }
    Settings settings() const {
        Settings all{{ZVT_PROTOCOL_TLSV12, 1},
                     {ZVT_PROTOCOL_TLSV13, isTLS13},
                     {ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, 1},
                     {ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE, isTLS13},
                     {ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}};
        if (suite != nullptr)
            all.push_back({isTLS13 ? ZVT_TLSV13_CIPHER_SPECS_EX : ZVT_TLSV12_CIPHER_SPECS_EX, suite});
        if (events != Events::off)
            all.push_back({events == Events::transfers ? ZVT_USE_IO_EVENTS : ZVT_USE_IO_EVENTS_HANDSHAKE, 1});
        return all;
    }
    friend std::ostream& operator<<(std::ostream& out, const WireKind& kind) {
        constexpr const char* names[] = {"NoEvents", "TransferEvents", "HandshakeEvents"};
        return out << (kind.isTLS13 ? "TLS13" : "TLS12") << names[static_cast<int>(kind.events)] << (kind.suite != nullptr ? kind.suite : "");
    }
};
constexpr WireKind olderKinds[] = {{false, Events::off}, {false, Events::transfers}, {false, Events::handshakes}};
constexpr WireKind tls13Kinds[] = {{true, Events::off}, {true, Events::transfers}, {true, Events::handshakes}};

// Two ends after their handshake, with all messages read. From then on, a read that finds no bytes fails instead of waiting.
struct Wire {
    Environment serverSide, clientSide;
    Pipe up, down;
    WireEnd server{serverSide, up, down}, client{clientSide, down, up};

    explicit Wire(const WireKind& kind) : Wire(kind, kind) {}
    Wire(const WireKind& serverKind, const WireKind& clientKind)
        : serverSide(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, TestKeys::get().serverKeys, serverKind.settings()),
          clientSide(ZVT_CLIENT_SESSION, TestKeys::get().clientKeys, clientKind.settings()) {
        std::thread other(shakeHands, std::ref(server));
        shakeHands(client);
        other.join();
        up.readsWait = down.readsWait = false;
        settle();
    }

    // Both ends read until no bytes are left.
    void settle() {
        do {
            ASSERT_PRED1(isWait, server.read());
            ASSERT_PRED1(isWait, client.read());
        } while (!up.bytes.empty() || !down.bytes.empty());
    }

private:
    static void shakeHands(WireEnd& end) {
        const int code = zvt_secure_soc_init(end.handle);
        EXPECT_OK(code);
        if (code != 0)
            end.out.cut();
    }
};
