// By default, a close waits until all threads have left the connection. So it must make them leave, whatever they are waiting for.

#include <fcntl.h>

#include <atomic>
#include <chrono>
#include <semaphore>
#include <thread>

#include "process/ends.h"
#include "support/process.h"

namespace {

using namespace std::chrono_literals;

// Each read returns soon, but no message of the peer is ever complete. The reads fail in the end. Otherwise the test would hang if the close did not
// work.
struct Peer {
    // With a pause of 1 ms in each call, the reads give up after 20 seconds at the earliest.
    static constexpr int mostCalls = 20000;
    std::binary_semaphore hasBegun{0};
    std::atomic<int> calls{0};

    // Called by each read. The first call tells the test that the library is inside, and later
    // ones do not release the semaphore again, since it can hold only 1. The call that brings the
    // count to 20000 answers false.
    bool goesOn() {
        if (calls++ == 0)
            hasBegun.release();
        std::this_thread::sleep_for(1ms);
        return calls < mostCalls;
    }
};
// Each test sets this before its thread starts, so no callback sees the object of an earlier test.
Peer* peer;

// Claims that everything has been sent, so the library goes on to wait for an answer.
int writeNothing(int, char*, int length, void*) {
    return length;
}
int dripHello(int, char* buffer, int, void*) {
    constexpr char start[] = {22, 3, 1, 64, 0, 1, 1, 0, 0};
    // The count is read before goesOn() raises it, so the first call gives start[0]. After the
    // nine bytes of the array come zeros.
    const int at = peer->calls;
    *buffer = at < static_cast<int>(sizeof start) ? start[at] : '\0';
    return peer->goesOn() ? 1 : -1;
}
int readNothing(int, char*, int, void*) {
    return peer->goesOn() ? ZVT_IO_WOULD_BLOCK : -1;
}
int tryAgain(void*, int, int, time_t, int, int) {
    return 0;
}
int readNoDatagram(void*, int, char*, int, void*) {
    return peer->goesOn() ? ZVT_IO_WOULD_BLOCK : -1;
}
int loseDatagram(void*, int, char*, int length, void*) {
    return length;
}

struct Wait {
    const char* name;
    int sessionType, version;
    // Stays null for DTLS, where the datagram callbacks do the reading.
    zvt_ioRead read = nullptr;
};
void PrintTo(const Wait& wait, std::ostream* out) {
    *out << wait.name;
}

class AWaitingHandshake : public ::testing::TestWithParam<Wait> {};
INSTANTIATE_TEST_SUITE_P(Of, AWaitingHandshake,
                         ::testing::Values(Wait{"ADrippedHello", ZVT_SERVER_SESSION, ZVT_PROTOCOL_TLSV12, dripHello},
                                           Wait{"ADrippedHelloOfTLS13", ZVT_SERVER_SESSION, ZVT_PROTOCOL_TLSV13, dripHello},
                                           Wait{"ASilentServer", ZVT_CLIENT_SESSION, ZVT_PROTOCOL_TLSV12, readNothing},
                                           Wait{"ASilentDTLSServer", ZVT_CLIENT_SESSION, ZVT_PROTOCOL_DTLSV12}),
                         ::testing::PrintToStringParamName());

TEST_P(AWaitingHandshake, EndsWithTheConnection) {
    Peer present;
    peer = &present;
    const Environment environment(GetParam().sessionType, keyringOfBothEnds(), speaking(GetParam().version));
    // There is no descriptor, because all data pass through the callbacks.
    Connection connection(environment, -1);
    IoCallbackRecord callbacks{GetParam().read, writeNothing, nullptr, nullptr, tryAgain};
    DtlsIoCallbackRecord datagrams{ZVT_DTLS_IO_VERSION, readNoDatagram, loseDatagram};
    ASSERT_OK(zvt_attribute_set_callback(connection.handle, ZVT_IO_CALLBACK, &callbacks));
    ASSERT_OK(zvt_attribute_set_callback(connection.handle, ZVT_DTLS_IO_CALLBACK, &datagrams));
    int code = 0;
    // The thread gets its own copy of the handle, because the close works on connection.handle at
    // the same time.
    std::thread inside([&, handle = connection.handle] { code = zvt_secure_soc_init(handle); });
    // Without this wait, the close could come before the handshake has begun, and the test would
    // show nothing about waking it.
    EXPECT_TRUE(present.hasBegun.try_acquire_for(std::chrono::seconds(patience())));
    EXPECT_OK(zvt_secure_soc_close(&connection.handle));
    inside.join();
    EXPECT_EQ(code, ZVT_INVALID_HANDLE);
    // The wait ended because of the close, and not because the reads gave up.
    EXPECT_LT(present.calls, Peer::mostCalls);
}

TEST(AWaitForTheDescriptor, EndsWithTheConnection) {
    constexpr int twentySeconds = 20000;
    const Environment environment(ZVT_CLIENT_SESSION, keyringOfBothEnds(), speaking(ZVT_PROTOCOL_TLSV12));
    const auto [near, far] = socketPair();
    // The descriptor does not block, so the library itself must wait for it, here for up to 20
    // seconds. The close has to end that wait.
    ASSERT_EQ(fcntl(near, F_SETFL, O_NONBLOCK), 0);
    Connection connection(environment, near, {{ZVT_SKIO_TIMEOUT, twentySeconds}});
    int code = 0;
    std::thread inside([&, handle = connection.handle] { code = zvt_secure_soc_init(handle); });
    char first;
    EXPECT_EQ(read(far, &first, 1), 1);  // the hello has been sent, and its answer is awaited
    EXPECT_OK(zvt_secure_soc_close(&connection.handle));
    // `code` may be read only after the join, which makes the thread's result visible here.
    inside.join();
    EXPECT_EQ(code, ZVT_INVALID_HANDLE);
    close(far);
}

}  // namespace
