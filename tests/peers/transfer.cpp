// Large amounts of data, odd sizes, and descriptors that give little at a time.

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <memory>
#include <random>
#include <thread>

#include "peers/programs.h"

namespace {

const Authority& authority() {
    return Authority::get();
}

// A stream of bytes that both ends can generate: each value depends only on its position.
class Stream {
public:
    Stream() {
        // The fixed seed gives the same bytes in every run, so a failure can be repeated.
        std::mt19937 random(7);
        for (char& byte : d_bytes)
            byte = static_cast<char>(random());
    }
    // At least `longest` bytes can be read from any position: the last start is 1000002, and the
    // array has 1100003 bytes. Position 1000005 gives the same address as position 2.
    const char* at(std::size_t position) const { return d_bytes.data() + position % period; }
    // The period is odd, so data displaced by a power of two, such as a full record of 16384
    // bytes, do not land on equal bytes by a whole number of periods.
    static constexpr std::size_t period = 1000003, longest = 100000;

private:
    std::vector<char> d_bytes = std::vector<char>(period + longest);
};
const Stream& stream() {
    // Several threads may come here first at once; the language lets one of them build the object
    // while the others wait. After that it is only read.
    static const Stream instance;
    return instance;
}
// Returns the length of the next piece. No piece crosses the end of a period: the stream starts again there, but the bytes stored behind it are
// others.
std::size_t pieceAt(std::size_t position, std::size_t wanted, std::size_t total) {
    // At position 999993, for example, a wish for 5000 bytes gives 10, and the next piece starts
    // at 1000003, where the stream begins again. The result is at least 1 as long as `wanted` is
    // not 0 and `position` is below `total`.
    return std::min({wanted, total - position, Stream::period - position % Stream::period});
}

void sendAll(Connection& connection, std::size_t total, unsigned seed, std::size_t largest, bool renewsKeys) {
    std::mt19937 random(seed);
    for (std::size_t done = 0; done < total;) {
        // The sizes run from 1 to `largest`. The reader draws its own from another seed, so the
        // pieces of the two ends do not line up.
        const std::size_t piece = pieceAt(done, 1 + random() % largest, total);
        int written = 0;
        const int code = zvt_secure_soc_write(connection.handle, stream().at(done), static_cast<int>(piece), &written);
        ASSERT_EQ(code, 0) << "write at " << done;
        // The descriptors block, so one call must take the whole piece.
        ASSERT_EQ(written, static_cast<int>(piece));
        done += piece;
        if (renewsKeys) {
            EXPECT_OK(zvt_secure_soc_misc(connection.handle, ZVT_SOC_RENEGOTIATE));
        }
    }
}

void receiveAll(Connection& connection, std::size_t total, unsigned seed, std::size_t largest) {
    std::mt19937 random(seed);
    std::vector<char> buffer(largest);
    for (std::size_t done = 0; done < total;) {
        int count = 0;
        // A read may return less than it asked for, so the position advances by `count` and not by
        // the piece. The limit of the piece keeps the bytes within one period, where a single
        // memcmp can check them.
        const int code =
            zvt_secure_soc_read(connection.handle, buffer.data(), static_cast<int>(pieceAt(done, 1 + random() % largest, total)), &count);
        ASSERT_EQ(code, 0) << "read at " << done;
        ASSERT_EQ(std::memcmp(buffer.data(), stream().at(done), static_cast<std::size_t>(count)), 0) << "after " << done;
        done += static_cast<std::size_t>(count);
    }
}

// Transfers in both directions at once. Each end has one thread for each direction.
void exchange(Connection& client, Connection& server, std::size_t total, std::size_t largest, bool renewsKeys = false) {
    // Three new threads and the calling one make the four directions of work. They hold references
    // to the parameters, so they must be joined before this function returns.
    std::thread threads[] = {
        std::thread([&] { sendAll(client, total, 1, largest, renewsKeys); }),
        std::thread([&] { receiveAll(server, total, 2, largest); }),
        std::thread([&] { sendAll(server, total, 3, largest, renewsKeys); }),
    };
    receiveAll(client, total, 4, largest);
    for (std::thread& thread : threads)
        thread.join();
}

TEST(Transfer, arrivesWhole) {
    const struct {
        const Version& version;
        const char* suite;
        std::size_t megabytes;
    } cases[] = {
        {TLS12, "TLS_RSA_WITH_AES_128_GCM_SHA256", 256}, {TLS13, "TLS_AES_128_GCM_SHA256", 256},         {TLS13, "TLS_CHACHA20_POLY1305_SHA256", 16},
        {TLS10, "TLS_RSA_WITH_AES_128_CBC_SHA", 16},     {TLS12, "TLS_RSA_WITH_AES_128_CBC_SHA256", 16},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.suite);
        // The suite is set under the identifier that belongs to the version. Encrypt-then-MAC can
        // only matter to the CBC suites; the others have no separate MAC.
        const Settings settings =
            speak(row.version) + Settings{{row.version.suites, std::string(row.suite)}, {ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE, 1}};
        const Environment clients(ZVT_CLIENT_SESSION, authority().trust, settings), servers(ZVT_SERVER_SESSION, authority().rsaServer, settings);
        const auto [one, other] = socketPair();
        Connection client(clients, one), server(servers, other);
        ASSERT_EQ(shakeHands(client, server), std::pair(0, 0));
        exchange(client, server, row.megabytes << 20, Stream::longest);
    }
}

// Both ends ask for new keys after every write, while the other direction is busy.
TEST(Transfer, survivesNewKeys) {
    const Environment clients(ZVT_CLIENT_SESSION, authority().trust, speak(TLS13)), servers(ZVT_SERVER_SESSION, authority().rsaServer, speak(TLS13));
    const auto [one, other] = socketPair();
    Connection client(clients, one), server(servers, other);
    ASSERT_EQ(shakeHands(client, server), std::pair(0, 0));
    // Pieces of 50000 bytes on average make about 670 renewals in each direction.
    exchange(client, server, 32 << 20, Stream::longest, true);
}

class Transfers : public ::testing::TestWithParam<const Version*> {};

TEST_P(Transfers, withOpenssl) {
    const Version& version = *GetParam();
    const Environment environment(ZVT_SERVER_SESSION, authority().rsaServer, speak(version));
    const Listener listener;
    std::string text;
    // The shift binds more tightly than the comparison, so the text grows to 8 MiB. Its lines are
    // numbered, so a lost, repeated or swapped part changes it.
    for (int i = 0; text.size() < 8 << 20; ++i)
        text += std::to_string(i) + "\n";
    const std::string file = authority().folder.write("input.txt", text);
    // With -quiet alone, the client would stay after the end of its input; -no_ign_eof takes that
    // back, so it ends once the file is sent.
    Process client(
        {"sh", "-c",
         "openssl s_client -quiet -no_ign_eof " + version.openssl[0] + " -connect 127.0.0.1:" + std::to_string(listener.port()) + " <" + file});
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    // EXPECT_EQ would print both texts, which are megabytes long, if they differed.
    EXPECT_TRUE(connection.read(text.size()) == text);
}

// ---- Descriptors that move one byte at a time ----

struct Trickle {
    // Each direction of each descriptor blocks every other time, independently of the others.
    static bool mayMove(int fd, bool forWrite) {
        // A new entry is false, so the first call for it answers true, the second false, the third
        // true. The map belongs to the thread and needs no lock. It outlives a connection: a
        // descriptor number that is used again goes on from its old state.
        static thread_local std::map<std::pair<int, bool>, bool> moved;
        bool& last = moved[{fd, forWrite}];
        return last = !last;
    }
    // Moves one byte whatever the length, so the library must call again for the rest of each
    // record. A length of 0 stays 0.
    static int read(int fd, char* buffer, int length, void*) { return static_cast<int>(::recv(fd, buffer, length > 0 ? 1 : 0, 0)); }
    // If the peer has gone, MSG_NOSIGNAL gives an error instead of a signal that would end the
    // test program.
    static int write(int fd, char* buffer, int length, void*) { return static_cast<int>(::send(fd, buffer, length > 0 ? 1 : 0, MSG_NOSIGNAL)); }
    static int readOrBlock(int fd, char* buffer, int length, void* data) {
        return mayMove(fd, false) ? read(fd, buffer, length, data) : ZVT_IO_WOULD_BLOCK;
    }
    static int writeOrBlock(int fd, char* buffer, int length, void* data) {
        return mayMove(fd, true) ? write(fd, buffer, length, data) : ZVT_IO_WOULD_BLOCK;
    }
};

void useCallbacks(Connection& connection, IoCallbackRecord callbacks) {
    EXPECT_OK(zvt_attribute_set_callback(connection.handle, ZVT_IO_CALLBACK, &callbacks));
}

TEST_P(Transfers, byteByByte) {
    const Settings settings = speak(*GetParam());
    const Environment clients(ZVT_CLIENT_SESSION, authority().trust, settings), servers(ZVT_SERVER_SESSION, authority().rsaServer, settings);
    const auto [one, other] = socketPair();
    Connection client(clients, one), server(servers, other);
    // This comes before the handshake, so its messages are split into single bytes too.
    for (Connection* end : {&client, &server})
        useCallbacks(*end, {Trickle::read, Trickle::write, nullptr, nullptr, nullptr});
    ASSERT_EQ(shakeHands(client, server), std::pair(0, 0));
    // Every byte costs a system call at each end, so the amount is far smaller than in the tests
    // above.
    exchange(client, server, 1 << 20, 5000);
}

const auto nameOf = [](const auto& test) { return std::string(test.param->name); };
INSTANTIATE_TEST_SUITE_P(Versions, Transfers, ::testing::Values(&TLS12, &TLS13), nameOf);

class Interrupted : public ::testing::TestWithParam<const Version*> {
protected:
    // Transfers a text while the descriptors of both ends block before every byte.
    static void transfer(Connection& from, Connection& to, const std::string& text) {
        constexpr int mostTurns = 10000;
        int count = 0;
        // Hands over the whole text, though the descriptor blocks after a byte or so. The repeated
        // calls below pass no data, because the library still holds what is left. The count of the
        // last call must cover the whole text.
        int code = zvt_secure_soc_write(from.handle, text.data(), static_cast<int>(text.size()), &count);
        for (int turn = 0; code == ZVT_EVENT_IO_WANT_WRITE && turn < mostTurns; ++turn)
            code = zvt_secure_soc_write(from.handle, nullptr, 0, &count);
        EXPECT_EQ(code, 0);
        EXPECT_EQ(count, static_cast<int>(text.size()));
        // Longer than both texts, so one successful read must deliver a text completely.
        char buffer[100];
        code = ZVT_EVENT_IO_WANT_READ;
        for (int turn = 0; code == ZVT_EVENT_IO_WANT_READ && turn < mostTurns; ++turn)
            code = zvt_secure_soc_read(to.handle, buffer, sizeof buffer, &count);
        EXPECT_EQ(code, 0);
        EXPECT_EQ(std::string(buffer, static_cast<std::size_t>(count)), text);
    }
};

// The descriptors block before every single byte of a full handshake, of a resumed one, and of the data that follow each.
TEST_P(Interrupted, atEveryByte) {
    const Version& version = *GetParam();
    const Settings settings = speak(version) + eventDriven + Settings{{ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE, 1}};
    const Environment clients(ZVT_CLIENT_SESSION, authority().clientKey, settings);
    const Environment servers(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, authority().rsaServer, settings);
    // The environments live across both rounds because they remember the session. The first round
    // makes a full handshake, and the second one resumes it, which the peer's name in the client's
    // settings makes possible.
    for (int round = 0; round < 2; ++round) {
        const auto [one, other] = socketPair();
        Connection client(clients, one, {{ZVT_PEER_ID, std::string("the peer")}}), server(servers, other);
        for (Connection* end : {&client, &server})
            useCallbacks(*end, {Trickle::readOrBlock, Trickle::writeOrBlock, nullptr, nullptr, nullptr});
        for (Connection* end : {&client, &server})
            makeNonBlocking(end->fd);
        int codes[2] = {-1, -1};
        // One thread drives both ends in turn, so neither may block. The limit turns a handshake
        // that makes no progress into a failure instead of a hang.
        for (int turn = 0; turn < 200000 && (codes[0] != 0 || codes[1] != 0); ++turn) {
            for (int i = 0; i < 2; ++i) {
                Connection& end = i == 0 ? client : server;
                if (codes[i] != 0)
                    codes[i] = end.handshake();
                else
                    EXPECT_EQ(end.readCode(), ZVT_EVENT_IO_WANT_READ);  // tickets may follow, and would fill the socket
                ASSERT_TRUE(codes[i] == 0 || codes[i] == ZVT_EVENT_IO_WANT_READ || codes[i] == ZVT_EVENT_IO_WANT_WRITE)
                    << codes[i] << " in turn " << turn;
            }
        }
        ASSERT_EQ(codes[0], 0);
        ASSERT_EQ(codes[1], 0);
        // Without this check, a second full handshake would pass unnoticed and resumption would go
        // untested.
        EXPECT_EQ(getEnum(client.handle, ZVT_SID_FIRST), round == 0 ? ZVT_SID_IS_FIRST : ZVT_SID_NOT_FIRST);

        transfer(client, server, "one byte after the other");
        transfer(server, client, "and back");
    }
}

INSTANTIATE_TEST_SUITE_P(Versions, Interrupted, ::testing::Values(&TLS10, &TLS11, &TLS12, &TLS13), nameOf);

}  // namespace
