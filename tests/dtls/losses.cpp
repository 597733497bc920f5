// A network that loses, repeats and reorders.

#include <algorithm>
#include <random>
#include <set>

#include "dtls/link.h"

namespace {

// Loses three datagrams in ten. Of the others, some overtake the rest, some come twice, and some come again after later ones.
class BadNetwork {
public:
    explicit BadNetwork(unsigned seed) : d_random(seed) {}

    Datagrams operator()(Side& from, const Datagrams& sent) {
        // An end that sent nothing draws no fate, and its late datagrams stay back until it sends
        // again.
        if (sent.empty())
            return {};
        // Takes the copies that an earlier call held back, before this call holds back its own.
        Datagrams late = std::exchange(d_late[&from], {}), arriving;
        for (const std::string& datagram : sent) {
            const unsigned fate = drawFate(d_fates[&from]);
            // Fates 0 to 2 lose the datagram, 3 puts it before the others, 4 doubles it at once, 5
            // keeps a copy for the next call, and 6 to 9 deliver it once.
            if (fate >= 3)
                arriving.insert(fate == 3 ? arriving.begin() : arriving.end(), datagram);
            if (fate == 4)
                arriving.push_back(datagram);
            if (fate == 5)
                d_late[&from].push_back(datagram);
        }
        arriving.insert(arriving.end(), late.begin(), late.end());
        return arriving;
    }

private:
    std::mt19937 d_random;
    // Keyed by the sender, so the two directions do not use up each other's fates.
    std::map<Side*, Datagrams> d_late;
    std::map<Side*, std::vector<unsigned>> d_fates;

    // Each of ten fates occurs once before any of them repeats. With independent choices, a series of losses could outlast the handshake.
    unsigned drawFate(std::vector<unsigned>& left) {
        // At worst, one ten ends with its three losses and the next begins with its own, so no
        // more than six datagrams in a row are lost.
        if (left.empty()) {
            left = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
            std::ranges::shuffle(left, d_random);
        }
        const unsigned fate = left.back();
        left.pop_back();
        return fate;
    }
};

// Runs the whole handshake of one end in one call. Whenever this end finds nothing to read, time passes and the other end has its turn.
void shakeHandsBlocking(Link& link, Side& blocking) {
    // The end's own output must go out first, or the peer would have nothing to answer. If the
    // peer's turn brings nothing, time moves so that a timer can expire. The result sends the
    // handshake back to look at its input again.
    blocking.whenIdle = [&] {
        link.carry(blocking);
        link.turn(link.peerOf(blocking));
        if (blocking.input.empty())
            link.clock.advance(250ms);
        return ZVT_IO_WOULD_BLOCK;
    };
    blocking.code = blocking.handshake();
    // Later reads must find an empty input without running the peer from inside.
    blocking.whenIdle = [] { return ZVT_IO_WOULD_BLOCK; };
}

void expectEachOnce(Link& link, Side& from) {
    constexpr std::size_t count = 50;
    Side& to = link.peerOf(from);
    for (std::size_t i = 0; i < count; ++i) {
        ASSERT_OK(from.write(std::to_string(i)));
        // Carrying after each write lets a copy that was held back arrive behind a later datagram.
        link.carry(from);
    }
    to.step();
    EXPECT_OK(to.code);
    // Fifty draws hold at most 18 losses: 12 in four full tens and 3 at each edge. At least 32
    // datagrams get through, and 17 are asked for.
    EXPECT_GT(to.received.size(), count / 3);
    EXPECT_EQ(std::set(to.received.begin(), to.received.end()).size(), to.received.size());
}

TEST(Losses, EveryHandshakeEndsWellAndNothingComesTwice) {
    enum Blocking { neither, client, server };
    for (unsigned seed = 0; seed < 18; ++seed) {
        SCOPED_TRACE(seed);
        // Eighteen seeds take the three kinds of blocking and the two versions through their six
        // combinations, three times each.
        const auto blocking = static_cast<Blocking>(seed % 3);
        const Settings version = seed % 2 == 0 ? dtls12 + ephemeral : dtls10;
        Link link({.client = blocking == client ? version : version + withEvents,
                   .server = blocking == server ? version : version + withEvents,
                   .serverType = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL,
                   .serverKeys = Keyrings::get().large,
                   .clientKeys = Keyrings::get().small});
        link.network = BadNetwork(seed);
        if (blocking != neither)
            shakeHandsBlocking(link, blocking == client ? link.client : link.server);
        // The last flight of the end that blocked may still be in its output. This carries it and
        // finishes the other end.
        ASSERT_TRUE(link.connect());
        expectEachOnce(link, link.client);
        expectEachOnce(link, link.server);
    }
}

TEST(Losses, EachFlightIsSentAgain) {
    // The flights are the hello, the cookie request, the second hello, the server's flight, the
    // client's with its Finished, and the server's Finished.
    for (int lost = 1; lost <= 6; ++lost) {
        SCOPED_TRACE(lost);
        Link link;
        int flights = 0;
        link.network = [&](Side&, Datagrams sent) { return !sent.empty() && ++flights == lost ? Datagrams() : sent; };
        // No time passes, so no timer can make up for the loss, and the client still waits
        // whichever flight was lost.
        link.turns(12);
        EXPECT_TRUE(link.client.isWaiting());
        ASSERT_TRUE(link.connect());
        link.expectEcho();
    }
}

TEST(Losses, TheLastFlightIsRepeatedOnceForEachRepeat) {
    Link link;
    link.turns(5);
    // The client's last flight, kept so that it can come again with its old record numbers.
    const Datagrams first(link.server.input.begin(), link.server.input.end());
    link.server.step();
    ASSERT_OK(link.server.code);
    // The server's last flight is lost. The data written next reaches the client before the
    // Finished, so the client must keep it and not hand it out yet.
    link.server.output.clear();
    ASSERT_OK(link.server.write("early"));
    link.turn(link.server);
    link.clock.advance(1001ms);
    link.client.step();
    EXPECT_TRUE(link.client.received.empty());

    const Datagrams repeat = std::exchange(link.client.output, {});
    // Both copies of `first` and the second `repeat` have record numbers that the server has seen.
    // That leaves one new repeat, whose answer is one ChangeCipherSpec and one Finished.
    for (const Datagrams* copy : {&first, &repeat, &repeat, &first})
        link.server.input.insert(link.server.input.end(), copy->begin(), copy->end());
    link.server.step();
    EXPECT_EQ(recordsOf(link.server.output).size(), 2u);
    link.carry(link.server);
    link.client.step();
    EXPECT_OK(link.client.code);
    EXPECT_EQ(link.client.received, Datagrams{"early"});
}

TEST(Losses, RecordsMayComeBackwardsOrAllMessagesInOne) {
    for (const bool backwards : {true, false}) {
        Link link({.serverType = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, .clientKeys = Keyrings::get().small});
        link.network = [&](Side&, const Datagrams& sent) {
            std::vector<WireRecord> records;
            for (const WireRecord& record : recordsOf(sent)) {
                // Messages join the record before them, under its header. The encrypted Finished
                // stays alone, because a ChangeCipherSpec record stands before it.
                if (!backwards && !records.empty() && records.back().type == ContentType::handshake && record.type == ContentType::handshake)
                    records.back().body += record.body;
                else
                    records.insert(backwards ? records.begin() : records.end(), record);
            }
            std::string datagram;  // far beyond the receiver's own path MTU
            for (const WireRecord& record : records)
                datagram += record.encode();
            return sent.empty() ? Datagrams() : Datagrams{datagram};
        };
        link.turns(7);  // no time passes, so nothing is repeated
        EXPECT_OK(link.client.code);
        EXPECT_OK(link.server.code);
    }
}

TEST(Losses, WaitsGrowAndEnd) {
    Link link;
    std::vector<int> sentAt;
    // The client's output is thrown away, so no answer comes. The limit is 1000 s of test time.
    for (int tenths = 0; link.client.isWaiting() && tenths < 10000; ++tenths) {
        link.client.step();
        if (!std::exchange(link.client.output, {}).empty())
            sentAt.push_back(tenths);
        link.clock.advance(100ms);
    }
    EXPECT_EQ(link.client.code, ZVT_ERROR_IO);
    EXPECT_EQ(link.client.handshake(), ZVT_INVALID_STATE);
    ASSERT_GE(sentAt.size(), 7u);
    // The first wait is one second. At tenth 10 it is just reached, and at 11 it is past.
    EXPECT_EQ(sentAt[1], 11);
    for (std::size_t i = 2; i < sentAt.size(); ++i)
        EXPECT_GT(sentAt[i] - sentAt[i - 1], sentAt[i - 1] - sentAt[i - 2]);
}

}  // namespace
