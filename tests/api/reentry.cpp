// Callbacks may call the library. A call that would have to wait for its own thread is refused.

#include <semaphore>

#include "api/wire.h"
#include "state/connection.h"
#include "state/registry.h"
#include "support/coroutine.h"

namespace {

constexpr WireKind withoutEvents{true, Events::off};

TEST(Reentry, ACloseBesideAnotherThreadsTransferIsRefused) {
    Wire wire(withoutEvents);
    static int closeCode;
    SecureSocSettings& settings = HandleRegistry::instance().connection(wire.client.handle)->settings;
    settings.cipherSessionResetCallback = [](void* soc) { closeCode = zvt_secure_soc_close(&soc); };
    ASSERT_OK(wire.server.run(ZVT_SOC_RENEGOTIATE));

    std::binary_semaphore isWriting(0), mayGoOn(0);
    wire.up.onWrite = [&] {
        isWriting.release();
        mayGoOn.acquire();
    };
    std::thread writer([&] { EXPECT_OK(wire.client.write("data")); });
    isWriting.acquire();
    closeCode = 0;
    EXPECT_EQ(wire.client.read(), ZVT_WOULD_BLOCK);
    EXPECT_EQ(closeCode, ZVT_INVALID_STATE);
    mayGoOn.release();
    writer.join();
    wire.server.read();
    EXPECT_EQ(wire.server.received, "data");
}

TEST(Reentry, AWriteInsideTheReadersOwnAnswerWouldBlock) {
    Wire wire(withoutEvents);
    ASSERT_OK(wire.server.run(ZVT_SOC_RENEGOTIATE));
    wire.up.onWrite = [&] { EXPECT_EQ(wire.client.write("data"), ZVT_WOULD_BLOCK); };
    EXPECT_EQ(wire.client.read(), ZVT_WOULD_BLOCK);
    EXPECT_FALSE(wire.up.onWrite);
    EXPECT_OK(wire.client.write("data"));
    wire.settle();
    EXPECT_EQ(wire.server.received, "data");
}

// The reason for a callback's failure is in the errno of the thread on which the callback returns. The library must not look into the errno of the
// thread that has called it.
TEST(Reentry, ACallbackMayComeBackOnAnotherThread) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "ThreadSanitizer cannot follow a stack that moves to another thread.";
#endif
    for (const WireKind& kind : {olderKinds[0], tls13Kinds[0]}) {
        SCOPED_TRACE(testing::PrintToString(kind));
        Wire wire(kind);
        int readCode = 0, writeCode = 0;
        Coroutine calls([&] {
            readCode = wire.client.read();
            writeCode = wire.client.write("data");
        });
        wire.down.onRead = wire.up.onWrite = [&] { calls.pause(); };
        wire.up.room = 0;
        calls.resume();
        std::thread([&] { calls.resume(); }).join();
        EXPECT_EQ(readCode, ZVT_WOULD_BLOCK);
        calls.resume();
        EXPECT_EQ(writeCode, ZVT_WOULD_BLOCK);

        wire.up.room = Pipe::unlimited;
        EXPECT_OK(wire.client.write("data"));
        wire.settle();
        EXPECT_EQ(wire.server.received, "data");
    }
}

}  // namespace
