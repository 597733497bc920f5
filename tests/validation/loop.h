/*
 * Two endpoints hold a connection in memory, and the test alone decides when their bytes move. A
 * Party is one environment, and a Meeting opens a connection in each of two parties and carries
 * output between them until the judging side stops for something other than bytes. The validation
 * callback, which may run on another thread, posts the judging connection to the current Mailbox.
 * The test takes it from there and goes on with the handshake. A Mailbox must exist before the
 * first callback, since the callback reaches it through a static pointer.
 */
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

#include "support/endpoint.h"
#include "support/memoryend.h"
#include "support/process.h"

// An application with one thread and many connections, whose peers' chains are checked elsewhere.

inline const pki::Identity& trustedRoot() {
    static const pki::Identity root = pki::makeAuthority("Test Root");
    return root;
}

inline Settings speaking(int version, Settings more = {}) {
    // Party applies settings in order, so these defaults go in front and the caller's win: a
    // caller that passes ZVT_USE_IO_EVENTS_HANDSHAKE as 0 overrides the 1 given here.
    more.insert(more.begin(), {{ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_SSLV3_OFF},
                               {ZVT_PROTOCOL_TLSV10, 0},
                               {ZVT_PROTOCOL_TLSV11, 0},
                               {version, 1},
                               {ZVT_USE_IO_EVENTS_HANDSHAKE, 1},
                               {ZVT_KEYRING_LABEL, std::string("own")}});
    return more;
}
inline Settings withService(int workers) {
    return {{ZVT_VALIDATION_STATUS_CACHE_SIZE, 100},
            {ZVT_USE_VALIDATION_EVENTS, 1},
            {ZVT_VALIDATION_SERVICE_ENABLE, 1},
            {ZVT_VALIDATION_SERVICE_MAXTHREADS, workers}};
}

// The connections for which the validation callback has been called, in the order of the calls.
class Mailbox {
public:
    // The callback is a plain function that knows no mailbox, so posts go to the one constructed
    // last.
    static inline Mailbox* current = nullptr;
    std::function<void(void*)> inCallback;

    Mailbox() { current = this; }
    static void post(void* connection, void*) {
        // The hook runs without the lock and before the entry is made. So a hook may block or
        // close the connection, and whoever takes the connection knows that its hook has returned.
        if (current->inCallback)
            current->inCallback(connection);
        const std::scoped_lock lock(current->d_mutex);
        current->d_done.push_back(connection);
        current->d_changed.notify_all();
    }
    void* take(int seconds = patienceSeconds) {  // null: none came
        std::unique_lock lock(d_mutex);
        if (!d_changed.wait_for(lock, std::chrono::seconds(seconds), [this] { return !d_done.empty(); }))
            return nullptr;
        void* const connection = d_done.front();
        d_done.pop_front();
        return connection;
    }

private:
    std::mutex d_mutex;
    std::condition_variable d_changed;
    std::deque<void*> d_done;
};

// An environment that a test may close at any time.
class Party {
public:
    void* handle = nullptr;

    Party(bool isServer, const pki::Identity& own, const Settings& settings, const pki::Identity& ownRoot = trustedRoot()) {
        EXPECT_OK(zvt_environment_open(&handle));
        EXPECT_OK(zvt_attribute_set_enum(handle, ZVT_SESSION_TYPE, isServer ? ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL : ZVT_CLIENT_SESSION));
        EXPECT_OK(zvt_attribute_set_buffer(handle, ZVT_KEYRING_DATA, pki::keyring({{own, "own"}}, {trustedRoot(), ownRoot}).c_str(), 0));
        EXPECT_OK(zvt_attribute_set_callback(handle, ZVT_VALIDATION_DONE_CALLBACK, reinterpret_cast<void*>(Mailbox::post)));
        for (const Setting& setting : settings)
            EXPECT_TRUE(succeeded(("setting " + std::to_string(setting.id)).c_str(), setting.apply(handle)));
        EXPECT_OK(zvt_environment_init(handle));
    }
    ~Party() { close(); }
    Party(const Party&) = delete;
    Party& operator=(const Party&) = delete;
    void close() {
        if (handle != nullptr) {
            EXPECT_OK(zvt_environment_close(&handle));
        }
    }
};

// One connection of the party that checks chains, and its peer.
struct Meeting {
    MemoryEnd own, peer;
    int peerCode = ZVT_EVENT_IO_WANT_READ;

    Meeting(const Party& judge, const Party& other) {
        EXPECT_OK(own.open(judge.handle));
        EXPECT_OK(peer.open(other.handle));
    }
    // Continues until the own handshake returns something other than a wait for bytes.
    int advance() {
        int code = own.handshake();
        // The limit of five exchanges makes a stuck handshake return ZVT_EVENT_IO_WANT_READ
        // instead of looping forever. Output of the last own call stays undelivered, and the test
        // must pass it on if the peer needs it.
        for (int flight = 0; flight < 5 && code == ZVT_EVENT_IO_WANT_READ; ++flight) {
            own.deliverTo(peer);
            if (peerCode == ZVT_EVENT_IO_WANT_READ)
                peerCode = peer.handshake();
            peer.deliverTo(own);
            code = own.handshake();
        }
        return code;
    }
    int finish() {  // after the callback
        const int code = advance();
        return code == ZVT_EVENT_WANT_HANDSHAKE ? advance() : code;
    }
    int reason() const { return zvt_get_last_validation_error(own.handle); }
};
