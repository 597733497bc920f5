/*
 * Runs 64 threads for three seconds, each making random calls on handles from two shared tables,
 * while the main thread closes the first environment half way through. A new connection gets a
 * scripted engine instead of a real handshake, so reads and writes reach the code that gives up
 * the lock during I/O. Threads store handles without regard to who uses them, so a call may meet
 * one that is null, closed or in use elsewhere. Each thread stops at the first code outside the
 * accepted list. After all have ended, the first environment must have been freed.
 */
#include <algorithm>
#include <array>
#include <chrono>
#include <random>
#include <thread>

#include "api/interface.h"
#include "tls13/protocol.h"

// Many threads open, use and close any handles, including those of other threads and closed ones. Every result must be one that the interface
// documents. Builds with a sanitizer also find faults of memory and races.

namespace {

constexpr int threadCount = 64;
constexpr auto duration = std::chrono::seconds(3);

struct Handles {
    // The slots are atomic, so the table itself has no race and what a sanitizer reports comes
    // from elsewhere. They start as null, so calls with null handles occur too.
    std::array<std::atomic<void*>, 256> slots{};
    void* pick(std::minstd_rand& random) { return slots[random() % slots.size()]; }
    void put(std::minstd_rand& random, void* handle) { slots[random() % slots.size()] = handle; }
};

// A code that is missing here fails the test, so a call added to the storm may need its own codes
// in this list.
bool isDocumented(int code) {
    constexpr int codes[] = {ZVT_OK,           ZVT_INVALID_HANDLE,  ZVT_INVALID_STATE,   ZVT_ERROR_TIMEOUT,    ZVT_WOULD_BLOCK,
                             ZVT_ERROR_IO,     ZVT_MISC_INVALID_ID, ZVT_INVALID_SESSION, ZVT_ERROR_SSL_CLOSED, ZVT_ERROR_BAD_KEYFILE_LABEL,
                             ZVT_ERROR_BAD_MAC};
    return std::ranges::find(codes, code) != std::end(codes);
}

// Gives the connection a protocol that frees the lock while it "waits for the socket", as the real protocols do.
void connect(void* soc) {
    // The open before this may have failed, or another thread may have closed the connection
    // since, so there may be nothing to find.
    const auto connection = HandleRegistry::instance().connection(soc);
    if (!connection)
        return;
    try {
        // The lock is held until the engine is complete and attached, so no other thread sees a
        // connection that is half set up.
        ZVTSSLSOCLocker locker(connection.get());
        const auto engine = makeStreamEngine(ProtocolMask::TLSV12, connection.get(), false);
        const auto protocol = std::make_shared<ScriptedProtocol>(engine.get());
        // The plain pointer is intended. The connection holds the engine, which leads to this
        // function, so an owning pointer would close a circle and the connection would never be
        // freed.
        protocol->receive = [connection = connection.get(), reads = 0](std::uint8_t*, int) mutable {
            const zvtThread self = connection->lock->unlockForIO();
            std::this_thread::yield();
            connection->lock->relockAfterIO(self);
            // While the lock was free, another thread may have closed the connection or removed
            // its engine. This can only be known after the lock has been taken again.
            if (!connection->sslHandle)
                return Code::wrongState;
            // The first three calls return 1 and the fourth fails, so connections also lose their
            // engine while other threads are using them.
            return ++reads % 4 != 0 ? 1 : Code::Engine::badMac;  // a failure removes the engine
        };
        engine->protocolManager->useProtocol(protocol);
        engine->session = std::make_unique<ZvtSSLSession>(false, ZVTBuffer(16, "0123456789abcdef"));
        connection->sslHandle = engine;
        connection->state = 2;
    } catch (const ZVTException&) {
        // Another thread has closed the connection.
    }
}

}  // namespace

TEST(Storm, AnyCallOnAnyHandleAtAnyTime) {
    OpenEnvironment environment;
    // Watches the environment without keeping it alive.
    const std::weak_ptr<EnvironmentHandle> alive = HandleRegistry::instance().environment(environment.handle);
    Handles connections, environments;
    environments.slots[0] = environment.handle;
    // This memory was never handed out as a handle. It has to be refused like a closed one, in
    // every call that picks it.
    static char foreign[4096] = "ZVTSOC";
    connections.slots[0] = foreign;

    std::atomic<int> calls{0};
    const auto end = std::chrono::steady_clock::now() + duration;
    std::vector<std::thread> threads;
    for (int i = 0; i < threadCount; ++i) {
        threads.emplace_back([&, i] {
            // Each thread gets its own sequence. The seeds begin at 1, because minstd_rand treats
            // 0 and 1 alike.
            std::minstd_rand random(static_cast<unsigned>(i + 1));
            while (std::chrono::steady_clock::now() < end) {
                ++calls;
                void* soc = connections.pick(random);
                char data[4] = "abc";
                int count = 0, code = 0;
                // The weights matter: 3 of 13 calls open a connection with an engine, 2 close one
                // and 1 opens a bare one, so the table stays filled while handles keep going
                // stale.
                switch (random() % 13) {
                    case 0:
                    case 1:
                    case 2:
                        code = zvt_secure_soc_open(environment.handle, &soc);
                        connect(soc);
                        connections.put(random, soc);
                        break;
                    case 3:
                    case 4:
                        code = zvt_secure_soc_close(&soc);
                        break;
                    case 5:
                        code = zvt_secure_soc_read(soc, data, 4, &count);
                        break;
                    case 6:
                        code = zvt_secure_soc_write(soc, data, 4, &count);
                        break;
                    case 7:
                        code = zvt_secure_soc_misc(soc, 95 + static_cast<int>(random() % 8));
                        break;
                    case 8:
                        code = zvt_get_last_validation_error(soc);
                        break;
                    case 9: {
                        cms_cert_data_elem_t* elements = nullptr;
                        code = zvt_get_cert_by_label(soc, "", &elements, &count);
                        break;
                    }
                    case 10: {
                        void* other = nullptr;
                        code = zvt_environment_open(&other);
                        environments.put(random, other);
                        break;
                    }
                    case 11: {
                        void* other = environments.pick(random);
                        // Only the main thread may close this one, and at a set time. Otherwise it
                        // would soon be gone, and most of the storm would run without connections.
                        if (other != environment.handle)
                            code = zvt_environment_close(&other);
                        break;
                    }
                    default:
                        code = zvt_secure_soc_open(environments.pick(random), &soc);
                        connections.put(random, soc);
                        break;
                }
                // Inside a thread, a failed ASSERT leaves only this function. The other threads go
                // on until the time is up.
                ASSERT_TRUE(isDocumented(code)) << code;
            }
        });
    }
    // Closes the environment half way, while all other threads still use it.
    std::this_thread::sleep_for(duration / 2);
    void* handle = environment.handle;
    EXPECT_EQ(zvt_environment_close(&handle), 0);
    for (std::thread& thread : threads)
        thread.join();
    // No thread can hold the environment any more. It must be gone although nobody has closed the
    // connections whose handles are still in the table.
    EXPECT_TRUE(alive.expired());
    // About 16 calls for each thread. Fewer would mean that the threads had mostly been stuck, and
    // the test would have shown little.
    EXPECT_GT(calls, 1000);

    for (std::atomic<void*>& other : environments.slots) {
        void* left = other;
        // The result is not checked, because a slot may hold null or a handle that has already
        // been closed.
        zvt_environment_close(&left);
    }
}
