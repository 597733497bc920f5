// Numbered bytes go both ways over a transport that blocks and cuts short at random, while both ends renegotiate, update keys, send tickets,
// ask for certificates and shut down. The seeds are fixed.

#include "api/wire.h"

namespace {

std::string numberedBytes(std::size_t from, std::size_t count) {
    std::string bytes(count, '\0');
    for (std::size_t i = 0; i < count; ++i)
        bytes[i] = static_cast<char>(static_cast<std::uint32_t>(from + i) * 2654435761U >> 24);
    return bytes;
}

// An application that relies only on what the header says. Its reading half and its writing half may run on two threads.
class Application {
public:
    std::size_t offered = 0, reported = 0;  // bytes passed to writes, and bytes that these have reported as written
    int operationsDone = 0;
    int readEnd = 0, writeEnd = 0;  // the codes that ended the halves
    bool hasShutDown = false;

    Application(WireEnd& end, const WireKind& kind, bool isServer, unsigned seed) : d_end(end), d_kind(kind), d_chance(seed) {
        d_quota = 20000 + d_chance() % 150000;
        if (isServer && kind.isTLS13)
            d_operations.insert(d_operations.end(), {ZVT_SOC_SEND_TICKET, ZVT_SOC_REQUEST_CERTIFICATE, ZVT_SOC_REQUEST_CERTIFICATE});
    }

    // Both functions return whether there is more to do.
    bool readOn() {
        if (readEnd != 0)
            return false;
        if (const int code = d_end.read(); !isWait(code)) {
            readEnd = code;
            d_end.out.cut();
        }
        return readEnd == 0;
    }
    bool writeOn() {
        if (writeEnd != 0 || hasShutDown)
            return false;
        if (d_operation == 0 && reported >= d_quota && d_unfinished.empty())
            d_operation = ZVT_SOC_SHUTDOWN;
        else if (d_operation == 0 && reported < d_quota && d_chance() % 12 == 0)
            d_operation = d_operations[d_chance() % d_operations.size()];
        const bool mayWrite = reported < d_quota || !d_unfinished.empty();
        const int code = d_operation != 0 && (!mayWrite || d_chance() % 2 == 0) ? operate() : write();
        writeEnd = isWait(code) ? 0 : code;
        return true;
    }

private:
    WireEnd& d_end;
    WireKind d_kind;
    std::mt19937 d_chance;
    std::size_t d_quota;
    std::vector<int> d_operations{ZVT_SOC_RENEGOTIATE, ZVT_SOC_RENEGOTIATE_NEW};
    int d_operation = 0;       // an operation that has not returned 0 yet; 0: none
    std::string d_unfinished;  // the bytes of a write that has not returned 0 yet

    int operate() {
        const int code = d_end.run(d_operation);
        if (code != 0 && code != ZVT_ERROR_TOO_MANY_CERT_REQUESTS)
            return code;
        hasShutDown = d_operation == ZVT_SOC_SHUTDOWN;
        operationsDone += code == 0;
        d_operation = 0;
        return 0;
    }
    int write() {
        const bool isNew = d_unfinished.empty(), hasEvents = d_kind.events != Events::off;
        if (isNew) {
            const std::size_t longest = d_chance() % 8 != 0 ? 3000 : hasEvents ? 15000 : 40000;
            d_unfinished = numberedBytes(offered, 1 + d_chance() % longest);
            offered += d_unfinished.size();
        }
        const int code = d_end.write(isNew || !hasEvents ? std::string_view(d_unfinished) : "");
        EXPECT_FALSE(isNew && code == ZVT_EVENT_IO_WANT_READ);
        if (code == 0) {
            EXPECT_EQ(static_cast<std::size_t>(d_end.written), d_unfinished.size());
            reported += std::exchange(d_unfinished, {}).size();
        }
        return code;
    }
};

struct Shuffle : ::testing::TestWithParam<WireKind> {
    using Half = std::function<bool()>;

    template <class Schedule>
    void play(unsigned seed, Schedule schedule) {
        SCOPED_TRACE(seed);
        Wire wire(GetParam());
        wire.up.chance.emplace(seed * 4);
        wire.down.chance.emplace(seed * 4 + 1);
        Application server(wire.server, GetParam(), true, seed * 4 + 2), client(wire.client, GetParam(), false, seed * 4 + 3);
        schedule(std::vector<Half>{[&] { return server.readOn(); }, [&] { return server.writeOn(); }, [&] { return client.readOn(); },
                                   [&] { return client.writeOn(); }});

        // If a client's hello crosses the server's closing alert, the server stops reading, and loses what the client has sent after the hello.
        const bool isCrossed = !GetParam().isTLS13 && server.readEnd == ZVT_ERROR_BAD_MESSAGE && server.reported == server.offered;
        expectArrival(server, client, wire.client.received, true);
        expectArrival(client, server, wire.server.received, !isCrossed);
        operationsDone += server.operationsDone + client.operationsDone;
    }

    static constexpr int rounds = 8;
    int operationsDone = 0;

private:
    // Whatever a write has reported must have arrived, if the receiver has read to the end. More may have arrived, because a closing alert can
    // interrupt a write before it reports its bytes.
    static void expectArrival(const Application& sender, const Application& receiver, const std::string& received, bool isReadToTheEnd) {
        EXPECT_TRUE(received == numberedBytes(0, received.size()));
        EXPECT_LE(received.size(), sender.offered);
        if (isReadToTheEnd) {
            // The writing half may have received the closing alert first, in a handshake that it was running.
            EXPECT_EQ(receiver.readEnd == ZVT_INVALID_STATE ? receiver.writeEnd : receiver.readEnd, ZVT_ERROR_SOCKET_CLOSED);
            EXPECT_GE(received.size(), sender.reported);
        }
        constexpr int afterTheClose[] = {0, ZVT_INVALID_STATE, ZVT_ERROR_SSL_CLOSED, ZVT_ERROR_SOCKET_CLOSED, ZVT_ERROR_IO};
        EXPECT_EQ(std::ranges::count(afterTheClose, sender.writeEnd), 1) << sender.writeEnd;
    }
};
INSTANTIATE_TEST_SUITE_P(Older, Shuffle, ::testing::ValuesIn(olderKinds), ::testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(Newest, Shuffle, ::testing::ValuesIn(tls13Kinds), ::testing::PrintToStringParamName());

TEST_P(Shuffle, OnOneThread) {
    for (unsigned seed = 0; seed < rounds; ++seed) {
        play(seed, [&](std::vector<Half> halves) {
            std::mt19937 chance(seed);
            for (int step = 0; !halves.empty(); ++step) {
                ASSERT_LT(step, 100000) << "both ends wait";
                const auto half = halves.begin() + static_cast<std::ptrdiff_t>(chance() % halves.size());
                if (!(*half)())
                    halves.erase(half);
            }
        });
    }
    // Not checked with threads, because there the scheduler decides how much one end does before the other shuts down.
    EXPECT_GT(operationsDone, 2 * rounds);
}

TEST_P(Shuffle, OnTwoThreadsForEachEnd) {
    for (unsigned seed = 0; seed < rounds; ++seed) {
        play(seed, [](const std::vector<Half>& halves) {
            std::vector<std::jthread> threads;
            for (const Half& half : halves) {
                threads.emplace_back([&half] {
                    while (half())
                        std::this_thread::yield();
                });
            }
        });
    }
}

}  // namespace
