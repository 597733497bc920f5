// A server may hold many thousands of connections that say nothing. What their handshakes and their traffic needed must be gone by then.

#include <vector>

#include "process/ends.h"
#include "process/failingmemory.h"
#include "support/memoryend.h"

namespace {

struct IdleLink {
    MemoryEnd client = {}, server = {};
};

void carryTraffic(MemoryEnd& from, MemoryEnd& to) {
    const std::string sent(9000, 'x');
    ASSERT_OK(from.write(sent));
    from.deliverTo(to);
    for (std::string received; received != sent;)
        ASSERT_OK(to.read(received));
}

class AnIdleEnd : public ::testing::TestWithParam<int> {};

TEST_P(AnIdleEnd, keepsLittle) {
    constexpr long mostBytes = 10 * 1024;  // 12 KiB with the two cipher states of libcrypto
    constexpr long linkCount = 8;
    const Settings settings = speaking(GetParam(), {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}, {ZVT_CERTIFICATEMESSAGE_NOROOT, 1}});
    const Environment clientSide(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings), serverSide(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    std::vector<IdleLink> links(linkCount + 1);
    long before = 0;
    for (IdleLink& link : links) {
        ASSERT_OK(link.client.open(clientSide.handle));
        ASSERT_OK(link.server.open(serverSide.handle));
        ASSERT_OK(shakeHandsInMemory(link.client, link.server));
        carryTraffic(link.client, link.server);
        carryTraffic(link.server, link.client);
        for (std::string* wire : {&link.client.input, &link.client.output, &link.server.input, &link.server.output})
            wire->shrink_to_fit();
        if (&link == &links.front())  // it has filled what the thread and the environments keep
            before = getBytesInUse();
    }
    EXPECT_LE((getBytesInUse() - before) / (2 * linkCount), mostBytes);
}

INSTANTIATE_TEST_SUITE_P(Versions, AnIdleEnd, ::testing::Values(ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13));

}  // namespace
