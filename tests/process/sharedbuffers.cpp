// The connections of one thread share one buffer for the records that they read. None of them may lose data that it has not delivered yet.

#include <array>

#include "process/ends.h"
#include "support/memoryend.h"

namespace {

class OneThreadReads : public ::testing::TestWithParam<int> {};

TEST_P(OneThreadReads, fromSeveralConnectionsInTurns) {
    const Settings settings = speaking(GetParam(), {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}, {ZVT_USE_IO_EVENTS, 1}});
    const Environment clientSide(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings), serverSide(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    struct Link {
        std::size_t step;  // bytes that arrive in one turn
        MemoryEnd client = {}, server = {};
        std::string sent = {}, received = {};
    };
    std::array<Link, 3> links{{{5}, {700}, {9000}}};
    char letter = 'a';
    for (Link& link : links) {
        ASSERT_OK(link.client.open(clientSide.handle));
        ASSERT_OK(link.server.open(serverSide.handle));
        ASSERT_OK(shakeHandsInMemory(link.client, link.server));
        for (const std::size_t length : {3000, 1, 5000, 20}) {  // the long ones take several reads
            const std::string data(length, letter++);
            ASSERT_OK(link.client.write(data));
            link.sent += data;
        }
    }
    while (!links.front().client.output.empty()) {
        for (Link& link : links) {
            link.server.input += link.client.output.substr(0, link.step);
            link.client.output.erase(0, link.step);
            const int code = link.server.read(link.received);
            ASSERT_TRUE(code == ZVT_OK || code == ZVT_EVENT_IO_WANT_READ) << code;
        }
    }
    for (const Link& link : links)
        EXPECT_EQ(link.received, link.sent) << link.step;
}

INSTANTIATE_TEST_SUITE_P(Versions, OneThreadReads, ::testing::Values(ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13));

}  // namespace
