/*
 * Checks how the record layer deals with an awkward socket: callbacks of the application that
 * misbehave, a wait that is given up, and a header that arrives in two parts. The callbacks are
 * not told which connection they serve, so the test leaves it in `current` before the call. In the
 * same way, `answers` tells the waiting callback how often it may agree to go on.
 */
#include <cstring>

#include "record/codes.h"
#include "record/connectionpair.h"
#include "record/recordread.h"
#include "record/recordwrite.h"
#include "record/socketio.h"

namespace {

SecureSocHandle* current = nullptr;
int answers = 0;

// Examples of what the application's functions may do during a call.
int closeConnection(int, char*, int length, void*) {
    // Drops the connection's handle in the middle of its own call, so the caller must not rely on
    // it afterwards.
    current->sslHandle.reset();
    return length;
}
// The connection lets go of the old buffer while `userData` still points to it. The caller must
// hold a reference of its own during the call, or the copy would read freed memory.
int replaceUserData(int, char* buffer, int length, void* userData) {
    current->userData = std::make_shared<ZVTBuffer>(3, "new");
    std::memcpy(buffer, userData, 3);
    return length;
}
int throwSomething(int, char*, int, void*) {
    throw 5;
}
int answerTooMuch(int, char*, int length, void*) {
    // Claims 6 bytes where 5 were asked for. Believing it would move the count past the end of the
    // buffer.
    return length + 1;
}

TEST(Sockets, CallbacksMayDoWhatTheyLike) {
    struct Case {
        int (*callback)(int, char*, int, void*);
        int expected;
    };
    const Case cases[] = {
        {closeConnection, 5}, {replaceUserData, 5}, {throwSomething, Code::Engine::ioFailed}, {answerTooMuch, Code::Engine::ioFailed}};
    for (const Case& test : cases) {
        for (const SocketDirection direction : {SocketDirection::read, SocketDirection::write}) {
            ConnectionPair pair;
            SecureSocHandle& connection = *pair.client.connection;
            current = &connection;
            pair.client.engine.reset();  // now only the connection keeps the engine alive
            connection.userData = std::make_shared<ZVTBuffer>(3, "old");
            connection.settings.ioCallbacks.ioRead = connection.settings.ioCallbacks.ioWrite = test.callback;
            std::uint8_t bytes[5] = {};
            std::uint32_t done = 0;
            int result;
            try {
                result = moveSocketBytes(connection, direction, bytes, 5, done);
            } catch (const ZVTSSLException& exception) {
                result = exception.getError();
            }
            EXPECT_EQ(result, test.expected);
            if (test.callback == replaceUserData) {
                EXPECT_EQ(std::memcmp(bytes, "old", 3), 0);
            }
        }
    }
}

TEST(Sockets, TheApplicationDecidesHowLongToWait) {
    ConnectionPair pair;
    pair.client.connection->settings.ioCallbacks.ioWouldBlock = [](void*, int, int, long, int length, int done) {
        EXPECT_LT(done, length);
        return --answers < 0 ? -1 : 0;
    };
    ConnectionPair::throttle(1, 1);
    const std::uint8_t data[20] = {};
    // Three questions are answered with 0 and the fourth with -1, which ends the write while part
    // of the record still waits in the output.
    answers = 3;
    EXPECT_EQ(SSL_Write(pair.client.shp(), data, 20, 23), Code::Engine::ioFailed);
    EXPECT_TRUE(pair.client.shp().output.writeBlocked());
    answers = 100;
    EXPECT_EQ(SSL_Write(pair.client.shp(), data, 20, 23), 20);  // the same data: nothing is sealed twice
    ConnectionPair::throttle(0, 0);
    EXPECT_EQ(GetV3Header(pair.server.shp()), 20);
    EXPECT_EQ(ReadMsg(pair.server.shp()), 20);
    pair.server.shp().recordLength = 0;
    EXPECT_EQ(GetV3Header(pair.server.shp()), Code::wouldBlock);
}

// A peer stops in the middle of a header. The bytes that have come must outlast the time-out.
TEST(Sockets, ATimeOutLosesNothing) {
    ConnectionPair pair;
    pair.server.useEvents();
    pair.server.connection->settings.skioTimeout = 100;
    std::uint8_t record[] = {21, 3, 3, 0, 2, 1, 0};
    std::uint32_t done = 0;
    ASSERT_EQ(moveSocketBytes(*pair.client.connection, SocketDirection::write, record, 3, done), 3);
    EXPECT_EQ(GetV3Header(pair.server.shp()), Code::wantRead);
    // The count is where the transfer starts: bytes 3 to 6 are sent, and the result is the total
    // of 7, not the 4 that were added.
    done = 3;
    ASSERT_EQ(moveSocketBytes(*pair.client.connection, SocketDirection::write, record, 7, done), 7);
    EXPECT_EQ(GetV3Header(pair.server.shp()), 2);
    EXPECT_EQ(ReadMsg(pair.server.shp()), 2);
}

}  // namespace
