// What applications may do to a library: cancel its threads, close its connections during calls, and call it while a thread ends.

#include <fcntl.h>
#include <pthread.h>
#include <sys/resource.h>

#include <atomic>
#include <semaphore>
#include <thread>

#include "process/ends.h"
#include "support/process.h"

namespace {

// Tests set this only after connect(), so the handshake's reads do not trigger it.
std::function<void()> beforeRead;  // of the client's socket
// With 1, the next read reports "would block" and leaves the data in the socket, and the one after
// it reads for real. At 0 the count stays put.
int blockedReads = 0;
int readAfterHook(int fd, char* buffer, int length, void*) {
    if (beforeRead)
        beforeRead();
    if (blockedReads > 0 && blockedReads--)
        return ZVT_IO_WOULD_BLOCK;
    return static_cast<int>(::read(fd, buffer, static_cast<std::size_t>(length)));
}

// Members are destroyed in reverse order, so both connections go before the environments they were
// made from.
struct Survival : ::testing::Test {
    const Environment serverSide{ZVT_SERVER_SESSION, keyringOfBothEnds(), speaking(ZVT_PROTOCOL_TLSV12)};
    const Environment clientSide{ZVT_CLIENT_SESSION, keyringOfBothEnds(), speaking(ZVT_PROTOCOL_TLSV12)};
    const std::pair<int, int> sockets = socketPair();
    Connection server{serverSide, sockets.first}, client{clientSide, sockets.second};

    // Each side of a handshake waits for messages of the other, so the server needs a thread of
    // its own. A failed assertion here ends connect() but not the test that called it.
    void connect() {
        IoCallbackRecord callbacks{readAfterHook, nullptr, nullptr, nullptr, nullptr};
        ASSERT_OK(zvt_attribute_set_callback(client.handle, ZVT_IO_CALLBACK, &callbacks));
        std::thread other([&] { EXPECT_OK(server.handshake()); });
        EXPECT_OK(client.handshake());
        other.join();
    }
    // The hooks capture locals of the test body by reference. Those are gone by now, but the
    // client is destroyed later, and a read at that point must not call into them.
    void TearDown() override { beforeRead = nullptr; }
};

// The request stays pending until the thread reaches a cancellation point, and the ::read() right
// after the hook is one. The call can return its code only if the library holds cancellation off
// meanwhile.
TEST_F(Survival, aCancelledThreadFinishesItsCall) {
    connect();
    ASSERT_OK(server.write("x"));
    beforeRead = [] { pthread_cancel(pthread_self()); };
    // Both start with values that fail the checks below, in case the thread ends before it stores
    // its results.
    int code = -1, state = PTHREAD_CANCEL_DISABLE;
    std::thread([&] {
        code = client.readCode();
        // This call is no cancellation point. It fetches the state that the library left behind
        // and keeps the pending request from ending the thread afterwards.
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &state);
    }).join();
    EXPECT_OK(code);
    EXPECT_EQ(state, PTHREAD_CANCEL_ENABLE);
}

// The hook runs inside a read of the same handle, so a close that waited for this read would wait
// for itself. The refusal must leave the handle usable: the read still delivers its byte, and a
// later close succeeds.
TEST_F(Survival, aCloseFromTheOwnCallbackIsRefused) {
    connect();
    ASSERT_OK(server.write("x"));
    beforeRead = [&] { EXPECT_EQ(zvt_secure_soc_close(&client.handle), ZVT_INVALID_STATE); };
    EXPECT_EQ(client.read(1), "x");
    EXPECT_OK(zvt_secure_soc_close(&client.handle));
}

TEST_F(Survival, aWaitingCloseLetsNoNewTransferIn) {
    connect();
    // The closer passes client.handle by address, so the other threads work with a copy of its
    // value.
    void* const handle = client.handle;
    std::counting_semaphore<> isReading(0);
    beforeRead = [&] { isReading.release(); };
    char byte = 0;
    std::thread reader([&] {
        int count = 0;
        EXPECT_OK(zvt_secure_soc_read(handle, &byte, 1, &count));
        EXPECT_EQ(zvt_secure_soc_read(handle, &byte, 1, &count), ZVT_INVALID_HANDLE);
    });
    isReading.acquire();
    std::thread closer([&] { EXPECT_OK(zvt_secure_soc_close(&client.handle)); });
    // Writes of no bytes probe the handle without sending anything. Once one is refused, the close
    // has begun and is waiting for the reader. If "x" were sent earlier, the first read could end
    // before the close starts, and the second would wait for data instead of being refused.
    for (int written = 0; zvt_secure_soc_write(handle, "", 0, &written) != ZVT_INVALID_HANDLE;)
        std::this_thread::yield();
    EXPECT_OK(server.write("x"));
    reader.join();
    closer.join();
    EXPECT_EQ(byte, 'x');
}

// An fd_set of select() has room for descriptors below FD_SETSIZE only, so a wait built on it
// could not handle this socket.
TEST_F(Survival, theTimeOutWaitsForDescriptorsOfAnyNumber) {
    constexpr int anHour = 3'600'000;
    rlimit limit{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
    // F_DUPFD returns the lowest free number from FD_SETSIZE upwards. If the limit does not allow
    // one, the test goes on with the old descriptor.
    if (const int high = fcntl(client.fd, F_DUPFD, FD_SETSIZE); high >= 0)
        ::close(std::exchange(client.fd, high));
    ASSERT_OK(zvt_attribute_set_numeric_value(client.handle, ZVT_FD, client.fd));
    ASSERT_OK(zvt_attribute_set_numeric_value(client.handle, ZVT_SKIO_TIMEOUT, anHour));
    connect();
    ASSERT_OK(server.write("x"));
    // Set after connect(), or the handshake would use it up. The byte is already in the socket,
    // yet the read reports a block, so the library has to wait on the descriptor. That wait should
    // end at once, long before the hour.
    blockedReads = 1;
    EXPECT_EQ(client.read(1), "x");
}

// An application's thread_local object may use the library in its destructor. If it is older than the library's own objects for this thread, they
// have been destroyed by then, and the write must work without them. Exit handlers on the main thread are in the same situation.
TEST_F(Survival, aThreadMayWriteWhileItEnds) {
    connect();
    struct Farewell {
        Connection& connection;
        ~Farewell() { EXPECT_OK(connection.write("bye")); }
    };
    std::thread([&] {
        // Objects of a thread are destroyed in reverse order of construction. This one is made
        // before the thread's first call of the library, so it outlives what that call creates.
        thread_local const Farewell farewell{client};
        EXPECT_OK(client.write("hi "));
    }).join();
    EXPECT_EQ(server.read(6), "hi bye");
}

std::string traced;
void collectTrace(void*, const char* text, int length) {
    traced.append(text, static_cast<std::size_t>(length));
}

TEST(TraceHook, outlivesOtherEnvironmentsAndSeesNoBytesOfABadLength) {
    void *older = nullptr, *newer = nullptr;
    for (void** environment : {&older, &newer}) {
        ASSERT_OK(zvt_environment_open(environment));
        ASSERT_OK(zvt_attribute_set_callback(*environment, ZVT_TRACE_HOOK, reinterpret_cast<void*>(collectTrace)));
    }
    // Both environments share one hook function. Closing the older must not switch it off for the
    // newer, whose messages are checked below.
    ASSERT_OK(zvt_environment_close(&older));
    traced.clear();
    // The trace may name the length of -1, but must not take it as a count of bytes to show.
    EXPECT_EQ(zvt_attribute_set_buffer(newer, ZVT_KEYRING_LABEL, "foreign", -1), ZVT_ATTRIBUTE_INVALID_LENGTH);
    EXPECT_NE(traced.find("in_buf_size size: -1"), std::string::npos);
    EXPECT_EQ(traced.find("foreign"), std::string::npos);
    EXPECT_OK(zvt_environment_close(&newer));
    zvt_start_trace(nullptr, 0, 0);
}

std::atomic<bool> hasEntered, hasLeft;
void dawdle() {
    hasEntered = true;
    // The pause gives a close that does not wait for the hook time to return while hasLeft is
    // still false.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    hasLeft = true;
}

TEST(Hooks, areLeftWhenTheCloseOfTheirEnvironmentReturns) {
    const zvt_traceHookCallback ofTrace = [](void*, const char*, int) { dawdle(); };
    const zvt_ycapCallback ofFailures = [](void*) { dawdle(); };
    const std::pair<int, void*> hooks[] = {{ZVT_TRACE_HOOK, reinterpret_cast<void*>(ofTrace)},
                                           {ZVT_YCAP_CALLBACK, reinterpret_cast<void*>(ofFailures)}};
    void* other = nullptr;
    ASSERT_OK(zvt_environment_open(&other));
    for (const auto& [id, hook] : hooks) {
        void* environment = nullptr;
        ASSERT_OK(zvt_environment_open(&environment));
        // The reset comes before the reporter starts. A value left from the previous hook would
        // end its loop without a report.
        hasEntered = hasLeft = false;
        std::thread reporter([&] {
            while (!hasEntered)  // the main thread may not have set the hook yet
                zvt_environment_misc(&other, ZVT_ENV_UNEXPECTED_FAILURE);
        });
        EXPECT_OK(zvt_attribute_set_callback(environment, id, hook));
        EXPECT_OK(zvt_start_trace(nullptr, ~0u, ZVT_TRACE_LEVEL_INFORMATION));
        while (!hasEntered)
            std::this_thread::yield();
        EXPECT_OK(zvt_environment_close(&environment));
        EXPECT_TRUE(hasLeft) << id;
        reporter.join();
        zvt_start_trace(nullptr, 0, 0);
    }
    EXPECT_OK(zvt_environment_close(&other));
}

// An open and a close of a connection trace the number of connections right after they have changed it. `whenCounted` runs at that moment, as if
// another thread came in between.
std::function<void()> whenCounted;
void interrupt(void*, const char* text, int length) {
    // The hook is emptied before it runs, because the opens and closes inside it trace their
    // counts too and would call it again.
    if (whenCounted && std::string_view(text, static_cast<std::size_t>(length)).find("Soc Handle Count") != std::string_view::npos)
        std::exchange(whenCounted, nullptr)();
}

// The listener is an environment of its own, so its trace hook keeps working while the tested
// environment closes.
struct DelayedClose : ::testing::Test {
    static inline int closeCount;
    void *listener = nullptr, *environment = nullptr, *first = nullptr, *second = nullptr;

    void SetUp() override {
        closeCount = 0;
        ASSERT_OK(zvt_environment_open(&environment));
        ASSERT_OK((Setting{ZVT_KEYRING_DATA, keyringOfBothEnds()}.apply(environment)));
        ASSERT_OK(zvt_attribute_set_enum(environment, ZVT_ENVIRONMENT_CLOSE_OPTIONS, ZVT_DELAYED_ENVIRONMENT_CLOSE));
        const zvt_environmentCloseCallback count = [](void*) { ++closeCount; };
        ASSERT_OK(zvt_attribute_set_callback(environment, ZVT_ENVIRONMENT_CLOSE_CALLBACK, reinterpret_cast<void*>(count)));
        ASSERT_OK(zvt_environment_init(environment));
        ASSERT_OK(zvt_secure_soc_open(environment, &first));
        ASSERT_OK(zvt_environment_open(&listener));
        ASSERT_OK(zvt_attribute_set_callback(listener, ZVT_TRACE_HOOK, reinterpret_cast<void*>(interrupt)));
        ASSERT_OK(zvt_start_trace(nullptr, ~0u, ~0u));
    }
    void TearDown() override {
        // A hook that is still set was never reached, and then the test has shown nothing.
        EXPECT_FALSE(whenCounted);
        EXPECT_OK(zvt_environment_close(&listener));
        zvt_start_trace(nullptr, 0, 0);
        EXPECT_EQ(closeCount, 1);
    }
};

// The count falls from 1 to 0, and the hook opens the second connection before the first close
// goes on. That close must not end the environment on the strength of the old 0; the close of the
// second one does.
TEST_F(DelayedClose, waitsForAConnectionThatIsOpenedWhileTheLastOneCloses) {
    whenCounted = [&] {
        EXPECT_OK(zvt_secure_soc_open(environment, &second));
        EXPECT_OK(zvt_environment_close(&environment));
    };
    EXPECT_OK(zvt_secure_soc_close(&first));
    EXPECT_EQ(closeCount, 0);
    EXPECT_OK(zvt_secure_soc_close(&second));
}

// The open raises the count to 2, and the hook's close of the first connection lowers it to 1.
// This last one belongs to the open in progress, which must fail, leave no handle and finish the
// environment's close itself.
TEST_F(DelayedClose, refusesAConnectionThatComesTooLateAndEndsWithIt) {
    whenCounted = [&] {
        EXPECT_OK(zvt_environment_close(&environment));
        EXPECT_OK(zvt_secure_soc_close(&first));
        EXPECT_EQ(closeCount, 0);
    };
    EXPECT_EQ(zvt_secure_soc_open(environment, &second), ZVT_INVALID_STATE);
    EXPECT_EQ(second, nullptr);
}

}  // namespace
