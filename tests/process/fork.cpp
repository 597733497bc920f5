// A process that forks while its threads are in the library. The child has none of these threads, and continues alone.

#include <sys/wait.h>

#include <atomic>
#include <filesystem>
#include <semaphore>
#include <thread>

#include "process/ends.h"
#include "support/memoryend.h"
#include "support/process.h"

namespace {

enum class Held { nobody, reader, judge };
std::atomic<Held> held{Held::nobody};
std::counting_semaphore<> hasEntered(0), mayLeave(0);
void stay(Held who) {
    if (held != who)
        return;
    hasEntered.release();
    mayLeave.acquire();
}
int readLate(int fd, char* buffer, int length, void*) {
    stay(Held::reader);
    return static_cast<int>(::read(fd, buffer, static_cast<std::size_t>(length)));
}
int judgeLate(unsigned char*, int) {
    stay(Held::judge);
    return 0;
}

TEST(Fork, givesTheChildWhatOthersWereIn) {
    const Settings settings = speaking(ZVT_PROTOCOL_TLSV12);
    Environment serving(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    Environment calling(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings, [](void* environment) {
        IoCallbackRecord transport{readLate, nullptr, nullptr, nullptr, nullptr};
        CertValidationCallbackRecord judge{judgeLate, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_VALIDATION_CHAIN_RECEIVED};
        EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_IO_CALLBACK, &transport));
        EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_CERT_VALIDATION_CALLBACK, &judge));
    });
    const auto sockets = socketPair(), otherSockets = socketPair();
    Connection server(serving, sockets.first), client(calling, sockets.second);
    Connection otherServer(serving, otherSockets.first), otherClient(calling, otherSockets.second);
    std::thread peer([&] { EXPECT_OK(server.handshake()); });
    EXPECT_OK(client.handshake());
    peer.join();

    held = Held::reader;  // a thread that reads leaves the connection unlocked
    std::thread reader([&] { client.readCode(); });
    hasEntered.acquire();
    held = Held::judge;  // a thread in the validation callback keeps it locked
    std::thread otherPeer([&] { otherServer.handshake(); });
    std::thread judge([&] { otherClient.handshake(); });
    hasEntered.acquire();
    held = Held::nobody;
    EXPECT_OK(server.write("x"));
    EXPECT_EQ(answerOfChild([&] {
                  std::string answer = client.read(1);
                  for (void** connection : {&client.handle, &otherClient.handle, &otherServer.handle})
                      answer += ' ' + std::to_string(zvt_secure_soc_close(connection));
                  for (void** environment : {&calling.handle, &serving.handle})
                      answer += ' ' + std::to_string(zvt_environment_close(environment));
                  return answer;
              }),
              "x 0 0 0 0 0");
    for (const int fd : {sockets.first, otherSockets.first})
        ::shutdown(fd, SHUT_RDWR);
    mayLeave.release(2);
    for (std::thread* thread : {&reader, &otherPeer, &judge})
        thread->join();
}

pid_t child = -1;
int forkAndAccept(unsigned char*, int) {
    child = fork();
    if (child == 0)
        alarm(patienceSeconds);
    return 0;
}

// The callback forks while its thread has the connection locked. Both ends are in memory, so each process has a whole copy and must be able to
// complete the handshake.
TEST(Fork, inACallbackGivesTwoWholeHandshakes) {
    const Settings settings = speaking(ZVT_PROTOCOL_TLSV13, {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const Environment serving(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    const Environment calling(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings, [](void* environment) {
        CertValidationCallbackRecord judge{forkAndAccept, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_VALIDATION_CHAIN_RECEIVED};
        EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_CERT_VALIDATION_CALLBACK, &judge));
    });
    MemoryEnd client, server;
    EXPECT_OK(client.open(calling.handle));
    EXPECT_OK(server.open(serving.handle));
    const int code = shakeHandsInMemory(client, server);
    if (child == 0)
        _exit(code == 0 && client.write("x") == 0 && client.close() == 0 ? 0 : 1);
    EXPECT_OK(code);
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

std::binary_semaphore isJudged(0);
void noteVerdict(void*, void*) {
    isJudged.release();
}

// A server that forks for each client closes the other clients' connections in the child. These closes must not start threads there.
TEST(Fork, startsNoWorkersForAClose) {
    const Settings settings = speaking(ZVT_PROTOCOL_TLSV13, {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const Environment serving(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    const Environment calling(
        ZVT_CLIENT_SESSION, keyringOfBothEnds(),
        settings + Settings{{ZVT_USE_VALIDATION_EVENTS, 1}, {ZVT_VALIDATION_STATUS_CACHE_SIZE, 1}, {ZVT_VALIDATION_SERVICE_ENABLE, 1}},
        [](void* environment) {
            EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_VALIDATION_DONE_CALLBACK, reinterpret_cast<void*>(noteVerdict)));
        });
    MemoryEnd client, server;
    EXPECT_OK(client.open(calling.handle));
    EXPECT_OK(server.open(serving.handle));
    EXPECT_EQ(shakeHandsInMemory(client, server), ZVT_EVENT_WANT_VALIDATE);
    // The worker must have left the connection before the fork: the thread sanitizer delays locking, so the child could find a lock without a holder.
    EXPECT_TRUE(isJudged.try_acquire_for(std::chrono::seconds(patience())));
    int alert = 0;
    EXPECT_OK(zvt_attribute_get_numeric_value(client.handle, ZVT_TLS_ALERT_VALUE_SENT, &alert));  // waits for the connection's lock

    const auto countThreads = [] {  // an emulator has some threads of its own
        const std::filesystem::directory_iterator threads("/proc/self/task");
        return std::distance(begin(threads), end(threads));
    };
    EXPECT_EQ(answerOfChild([&] {
                  const auto before = countThreads();
                  const int code = client.close();
                  return std::to_string(code) + ' ' + std::to_string(countThreads() - before);
              }),
              "0 0");
}

// The client has sent its closing alert. After the fork, both processes close their copies of the server's end. Only a process that has written since
// the fork sends a closing alert too. If both did, two different records could be sealed with the same key and number, which breaks AES-GCM.
TEST(Fork, leavesTheGoodbyeToWhoGoesOn) {
    enum Writer { nobody, parent, child };
    for (const Writer writer : {nobody, parent, child}) {
        const Settings settings = speaking(ZVT_PROTOCOL_TLSV13, {{ZVT_PROTOCOL_TLSV12, 0}});
        const Environment serving(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings), calling(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings);
        const auto sockets = socketPair();
        Connection server(serving, sockets.first), client(calling, sockets.second);
        std::thread peer([&] { EXPECT_OK(server.handshake()); });
        EXPECT_OK(client.handshake());
        peer.join();
        EXPECT_OK(client.shutdown());
        EXPECT_EQ(server.readCode(), ZVT_ERROR_SOCKET_CLOSED);

        const auto end = [&](Writer self) {
            const int written = writer == self ? server.write("answer") : 0;
            const int closed = zvt_secure_soc_close(&server.handle);
            return std::to_string(written) + ' ' + std::to_string(closed);
        };
        EXPECT_EQ(answerOfChild([&] { return end(child); }), "0 0");
        EXPECT_EQ(end(parent), "0 0");
        ::close(std::exchange(server.fd, -1));

        if (writer != nobody) {
            EXPECT_EQ(client.read(6), "answer");
        }
        EXPECT_EQ(client.readCode(), ZVT_ERROR_SOCKET_CLOSED);
        int alert = 0;
        const bool isClean = zvt_attribute_get_numeric_value(client.handle, ZVT_TLS_ALERT_VALUE_RECEIVED, &alert) == 0 && alert == 1;
        EXPECT_EQ(isClean, writer != nobody) << writer;
    }
}

}  // namespace
