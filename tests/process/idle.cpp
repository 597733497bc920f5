// A server may have many thousands of silent connections. The memory for their handshakes and their traffic must have been freed.

#include <vector>

#include "process/ends.h"
#include "process/failingmemory.h"
#include "support/datagramend.h"
#include "support/memoryend.h"

namespace {

constexpr long mostBytes = 10 * 1024;  // about 2 KiB more are in libcrypto, for two cipher states

void carryTraffic(MemoryEnd& from, MemoryEnd& to) {
    const std::string sent(9000, 'x');
    ASSERT_OK(from.write(sent));
    from.deliverTo(to);
    for (std::string received; received != sent;)
        ASSERT_OK(to.read(received));
    for (std::string* wire : {&from.output, &to.input})
        wire->shrink_to_fit();
}
void carryTraffic(DatagramEnd& from, DatagramEnd& to) {
    const std::string sent(400, 'x');
    std::vector<std::string> received;
    ASSERT_OK(from.write(sent));
    from.deliverTo(to);
    ASSERT_OK(to.readAll(received));
    ASSERT_EQ(received, std::vector{sent});
    from.output.shrink_to_fit();
    to.input.shrink_to_fit();
}

template <class End>
long countBytesOfAnEnd(const Settings& settings) {
    struct Link {
        End client = {}, server = {};
    };
    constexpr long linkCount = 8;
    const Environment clientSide(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings), serverSide(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    std::vector<Link> links(linkCount + 1);
    long before = 0;
    for (Link& link : links) {
        EXPECT_OK(link.client.open(clientSide.handle));
        EXPECT_OK(link.server.open(serverSide.handle));
        EXPECT_OK(shakeHandsInMemory(link.client, link.server));
        carryTraffic(link.client, link.server);
        carryTraffic(link.server, link.client);
        if (&link == &links.front())  // the first link fills what the thread and the environments keep
            before = getBytesInUse();
    }
    return (getBytesInUse() - before) / (2 * linkCount);
}

const Settings inMemory = {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}, {ZVT_CERTIFICATEMESSAGE_NOROOT, 1}};

class AnIdleEnd : public ::testing::TestWithParam<int> {};

TEST_P(AnIdleEnd, keepsLittle) {
    EXPECT_LE(countBytesOfAnEnd<MemoryEnd>(speaking(GetParam(), inMemory)), mostBytes);
}

INSTANTIATE_TEST_SUITE_P(Versions, AnIdleEnd, ::testing::Values(ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13));

TEST(AnIdleEndOfDTLS, keepsLittle) {
    constexpr long lastFlight = 1024;  // the server keeps it, because it may have to repeat it
    EXPECT_LE(countBytesOfAnEnd<DatagramEnd>(inMemory + Settings{{ZVT_PROTOCOL_DTLSV12, 1}, {ZVT_KEYRING_LABEL, "own"}}), mostBytes + lastFlight);
}

// The environment stores the names that its ends have or accept. A connection must not copy them.
TEST(AnEndWithManyNames, keepsLittle) {
    Settings names;
    for (int i = 0; i < 1000; ++i) {
        const std::string host = "host" + std::to_string(i) + ".example";
        names.insert(names.end(), {{ZVT_SSL_EXTN_SERVERNAME_LIST, host + std::string("\0own\0", 5)}, {ZVT_HOST_URI_REFID, host}});
        names.insert(names.end(), {{ZVT_HOST_PIN_URI_REFID, host}, {ZVT_HOST_PIN_CERT_CHAIN, host}});
    }
    const Environment side(ZVT_SERVER_SESSION, keyringOfBothEnds(), speaking(ZVT_PROTOCOL_TLSV12, inMemory) + names);
    MemoryEnd first, second;
    long before = 0;
    for (MemoryEnd* end : {&first, &second}) {
        before = getBytesInUse();
        ASSERT_OK(end->open(side.handle));
        ASSERT_EQ(end->handshake(), ZVT_EVENT_IO_WANT_READ);
    }
    EXPECT_LE(getBytesInUse() - before, 32 * 1024);
}

// Until a client has returned its cookie, its address may be forged. So anybody could use up the memory of a server that spends much on a first
// hello.
TEST(AStrangerToDTLS, costsLittleBeforeItsCookieIsBack) {
    const Settings settings = inMemory + Settings{{ZVT_PROTOCOL_DTLSV12, 1}, {ZVT_KEYRING_LABEL, "own"}};
    const Environment clientSide(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings), serverSide(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    DatagramEnd client, first, server;
    ASSERT_OK(client.open(clientSide.handle));
    ASSERT_EQ(client.handshake(), ZVT_EVENT_IO_WANT_READ);
    const std::vector<std::string> hello = client.output;
    long before = 0;
    for (DatagramEnd* end : {&first, &server}) {
        before = getBytesInUse();
        ASSERT_OK(end->open(serverSide.handle));
        end->input.assign(hello.begin(), hello.end());
        ASSERT_EQ(end->handshake(), ZVT_EVENT_IO_WANT_READ);
        ASSERT_EQ(end->output.size(), 1U);
    }
    EXPECT_LE(getBytesInUse() - before, mostBytes);
}

}  // namespace
