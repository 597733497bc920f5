// A server with 8 threads and 1,000 open connections. Most of its peers misbehave, but the others must still get their answers.

#include <fcntl.h>
#include <poll.h>
#include <sys/resource.h>

#include <atomic>
#include <barrier>
#include <memory>
#include <thread>

#include "peers/programs.h"

namespace {

// 8 * 125 = 1,000 connections. As 125 is a multiple of the five manners, each thread has 25
// connections of each manner.
constexpr int threadCount = 8, perThread = 125;
const std::string question = "are you there?", answer = "still here.\n";

// The last name is no manner but their number. It must stay at the end, because mannerOf divides
// by it.
enum Manner { polite, vanishes, stalls, talksNonsense, breaksOff, mannerCount };
Manner mannerOf(int number) {
    return static_cast<Manner>(number % mannerCount);
}

// One thread of the server: it waits for all of its connections at once, and serves each one as far as the received bytes allow.
void serve(const Environment& environment, const std::vector<int>& descriptors, std::atomic<int>& answered) {
    // Until isIn is set, arriving bytes belong to the handshake; afterwards they are questions.
    struct Guest {
        std::unique_ptr<Connection> connection;
        bool isIn = false;
    };
    // Both vectors use the same index for a connection, and nothing is ever erased from them.
    std::vector<Guest> guests(descriptors.size());
    std::vector<pollfd> waiting;
    for (std::size_t i = 0; i < descriptors.size(); ++i) {
        guests[i].connection = std::make_unique<Connection>(environment, descriptors[i]);
        waiting.push_back({descriptors[i], POLLIN, 0});
    }
    const auto step = [&](Guest& guest) {  // false: this connection is over
        if (!guest.isIn) {
            const int code = guest.connection->handshake();
            guest.isIn = code == 0;
            if (code != 0)
                return code == ZVT_EVENT_IO_WANT_READ;
        }
        // Reads until the library asks for more bytes. It may already have taken data from the
        // socket that poll would not report again. For the same reason, a finished handshake leads
        // straight to this loop.
        for (;;) {
            char buffer[100];
            int count = 0;
            const int code = zvt_secure_soc_read(guest.connection->handle, buffer, sizeof buffer, &count);
            if (code != 0)
                return code == ZVT_EVENT_IO_WANT_READ;
            // A question has 14 bytes and must arrive in one read. Anything else, an empty read
            // included, ends the connection.
            if (std::string_view(buffer, static_cast<std::size_t>(count)) != question)
                return false;
            if (guest.connection->write(answer) != 0)
                return false;
            ++answered;
        }
    };
    // Ends when the last connection is over. Stalled peers stay open until their client thread
    // destroys its connections.
    for (std::size_t open = guests.size(); open > 0;) {
        if (poll(waiting.data(), waiting.size(), patience() * 1000) <= 0) {
            ADD_FAILURE() << open << " connections say nothing any more";
            return;
        }
        for (std::size_t i = 0; i < guests.size(); ++i) {
            // Hangups and errors also set revents, so step runs for them and learns of the end
            // from the library.
            if (waiting[i].revents == 0 || step(guests[i]))
                continue;
            // poll ignores negative descriptors and sets their revents to 0, so step is never
            // called for a guest that has been reset.
            waiting[i].fd = -1;
            guests[i].connection.reset();
            --open;
        }
    }
}

void misbehave(Connection& connection, Manner manner) {
    // The fifth byte, an 'x' (0x78), completes the length: 0x0178 = 376 bytes are announced, but
    // only 39 follow. The server has to wait for the rest.
    std::string record = "\x17\x03\x03\x01" + std::string(40, 'x');  // the beginning of a longer record
    switch (manner) {
        // No close message of TLS is sent first, so the server sees a bare end of the stream.
        case vanishes:
            ::shutdown(connection.fd, SHUT_RDWR);
            return;
        case talksNonsense:
            record = std::string(500, '?');
            break;
        // Both stalls and breaksOff send the unfinished record. The first then stays silent with
        // an open connection, the second closes its sending side.
        default:
            break;
    }
    ::send(connection.fd, record.data(), record.size(), MSG_NOSIGNAL);
    if (manner == breaksOff)
        ::shutdown(connection.fd, SHUT_WR);
}

class Crowd : public ::testing::TestWithParam<const Version*> {};

TEST_P(Crowd, isServed) {
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = std::min<rlim_t>(4096, limit.rlim_max);
    setrlimit(RLIMIT_NOFILE, &limit);
    // Both ends of the 1,000 connections are in this process, which takes 2,000 descriptors
    // besides the usual ones.
    ASSERT_GT(limit.rlim_cur, 2100U);

    const Environment servers(ZVT_SERVER_SESSION, Authority::get().rsaServer, speak(*GetParam()) + eventDriven);
    const Environment clients(ZVT_CLIENT_SESSION, Authority::get().trust, speak(*GetParam()));
    std::atomic<int> answered = 0, politeOnes = 0;
    // Counts the client threads only. Nobody asks or misbehaves before all 1,000 handshakes are
    // done.
    std::barrier allOpen(threadCount);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < threadCount; ++thread) {
        std::vector<int> ours, theirs;
        for (int i = 0; i < perThread; ++i) {
            const auto [one, other] = socketPair();
            makeNonBlocking(one);
            ours.push_back(one);
            theirs.push_back(other);
        }
        // The thread needs its own copy of the descriptors, since the vector ends with this turn
        // of the loop. What it takes by reference lives until the threads are joined.
        threads.emplace_back([&, ours] { serve(servers, ours, answered); });
        threads.emplace_back([&, theirs] {
            std::vector<std::unique_ptr<Connection>> connections;
            for (const int fd : theirs) {
                connections.push_back(std::make_unique<Connection>(clients, fd, Settings{{ZVT_PEER_ID, std::string("the server")}}));
                // A failed handshake must not end the thread here, or the others would wait at the
                // barrier for ever.
                EXPECT_OK(connections.back()->handshake());
            }
            allOpen.arrive_and_wait();
            for (int round = 0; round < 3; ++round) {
                for (int i = 0; i < perThread; ++i) {
                    Connection& connection = *connections[static_cast<std::size_t>(i)];
                    if (mannerOf(i) == polite) {
                        EXPECT_OK(connection.write(question));
                        EXPECT_EQ(connection.read(answer.size()), answer);
                        ++politeOnes;
                    } else if (round == 0) {
                        // Happens once, between the polite questions of the first round. The later
                        // rounds run while the stalled connections are still open.
                        misbehave(connection, mannerOf(i));
                    }
                }
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    // 3 rounds * 8 threads * 25 polite connections = 600 questions.
    EXPECT_EQ(politeOnes, 3 * threadCount * perThread / mannerCount);
    EXPECT_EQ(answered, politeOnes);
}

INSTANTIATE_TEST_SUITE_P(Versions, Crowd, ::testing::Values(&TLS12, &TLS13), [](const auto& test) { return std::string(test.param->name); });

}  // namespace
