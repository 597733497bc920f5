/*
 * Sends heartbeats over a stream and over datagrams and reads the records that leave, to check
 * their layout and which kinds each transport sends.
 */
#include "dtls/link.h"
#include "engine/protocolmanager.h"
#include "handshake/hellos/end.h"

TEST(Heartbeats, LeaveInRecordsOfTheirOwn) {
    HelloEnd stream(false);
    EXPECT_GT(stream.protocol->SendHeartBeat(), 0);
    const ZVTBuffer request = stream.takeSent();
    // Record header, type and length, payload, padding. The record's own length is therefore 0x33,
    // or 51.
    EXPECT_EQ(request.getLength(), 5 + 3 + 32 + 16U);
    EXPECT_EQ(ZVTASNCBuffer(request).sub(0, 9), hex("180303003301002061"));

    Link link;
    link.client.step();
    SSLV3HeartBeat response;
    response.type.set(HeartbeatType::response);
    response.payload.setValue(text("xy"));
    auto& datagrams = dynamic_cast<TLSV10Protocol&>(*link.client.engine().protocolManager->getProtocol());
    EXPECT_EQ(datagrams.SendHeartBeat(response), 0);
    EXPECT_EQ(datagrams.SendHeartBeat(), 0);  // over datagrams, only responses are sent
    // The unsent request added nothing, so the last record is the response.
    const WireRecord sent = recordsOf(link.client.output).back();
    EXPECT_EQ(sent.type, ContentType::heartbeat);
    EXPECT_EQ(sent.body.size(), 3 + 2 + 16U);
    EXPECT_EQ(sent.body.substr(0, 5), std::string("\x02\x00\x02xy", 5));
}
