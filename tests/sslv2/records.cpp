// Records after the handshake.

#include "sslv2/ends.h"

namespace {

using namespace scripted;

struct Established : Scene {
    explicit Established(const Environment& server, const Kind& kind = tripleDes) : Scene(server, kind) {
        peer.greet();
        peer.sendMasterKey(identities().server);
        peer.finish();
        peer.receive();
        EXPECT_OK(handshake.get());
    }
};

TEST(SSLv2Records, HaveTheHeaderThatTheirPaddingNeeds) {
    const Environment server = makeServer();
    Established scene(server);
    const std::pair<std::size_t, std::string> rows[] = {{13, u16(32) + u8(3)}, {16, u16(0x8000 | 32)}, {0, u16(0x8000 | 16)}};
    for (const auto& [length, header] : rows) {
        EXPECT_OK(scene.ours.write(std::string(length, 'd')));
        EXPECT_EQ(scene.peer.receive(), std::string(length, 'd'));
        EXPECT_EQ(scene.peer.header, header);
    }
    std::future<int> writing = std::async(std::launch::async, [&] { return scene.ours.write(std::string(40000, 'd')); });
    for (const std::size_t length : {16359u, 16359u, 7282u})
        EXPECT_EQ(scene.peer.receive().size(), length);
    EXPECT_OK(writing.get());
}

TEST(SSLv2Records, WhatIsForgedEndsTheConnection) {
    const auto clear = [](const std::string& message) { return [message](Peer&) { return u16(0x8000 | message.size()) + message; }; };
    const auto changing = [](std::size_t position, char bits) {
        return [=](Peer& peer) {
            std::string record = peer.seal("thirteen byte");
            record[position] ^= bits;
            return record;
        };
    };
    const auto flood = [](Peer&) {
        std::string records;
        for (int i = 0; i < 5000; ++i)
            records += u16(0x8000);
        return records;
    };
    const struct {
        const char* name;
        std::function<std::string(Peer&)> forge;
        int code;
    } rows[] = {
        {"error message", clear(errorMessage(0x4142)), ZVT_ERROR_BAD_MESSAGE},
        {"hello", clear(clientHello(tripleDes.code, "", std::string(16, 'c'))), ZVT_ERROR_BAD_MESSAGE},
        {"hello of whole blocks", clear(clientHello(tripleDes.code, "", std::string(20, 'c'))), ZVT_ERROR_BAD_MAC},
        {"changed data", changing(30, 1), ZVT_ERROR_BAD_MAC},
        {"data passed off as padding", changing(2, 8), ZVT_ERROR_BAD_MESSAGE},
        {"escape", changing(0, 0x40), ZVT_ERROR_UNSUPPORTED},
        {"record left out", [](Peer& peer) { return peer.seal("one"), peer.seal("two"); }, ZVT_ERROR_BAD_MAC},
        {"empty records without end", flood, ZVT_ERROR_BAD_MESSAGE},
    };
    const Environment server = makeServer();
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        Established scene(server);
        scene.peer.sendBytes(row.forge(scene.peer));
        scene.peer.send("honest");
        EXPECT_EQ(scene.ours.readCode(), row.code);
        EXPECT_EQ(scene.ours.readCode(), ZVT_INVALID_STATE);
        EXPECT_EQ(scene.ours.write("x"), ZVT_INVALID_STATE);
        EXPECT_EQ(scene.ours.handshake(), ZVT_INVALID_STATE);
    }
}

TEST(SSLv2Records, ArriveByteByByteAndEmptyOnesArePassedOver) {
    for (const bool hasEvents : {false, true}) {
        const Environment server = makeServer(onlySSLv2() + Settings{{ZVT_USE_IO_EVENTS, hasEvents}});
        Established scene(server);
        setBlocking(scene.ours, false);
        std::string bytes = scene.peer.seal("") + u16(0x8000);
        bytes += scene.peer.seal("padded");
        for (const char byte : bytes) {
            ASSERT_EQ(scene.ours.readCode(), hasEvents ? ZVT_EVENT_IO_WANT_READ : ZVT_WOULD_BLOCK);
            scene.peer.sendBytes({byte});
        }
        EXPECT_EQ(scene.ours.read(4), "padd");
        EXPECT_EQ(scene.ours.read(2), "ed");
        scene.peer.hangUp();
        EXPECT_EQ(scene.ours.readCode(), ZVT_ERROR_IO);
    }
}

TEST(SSLv2Records, ABlockedWriteLeavesOnce) {
    const std::string data(1 << 20, 'd');
    for (const bool hasEvents : {false, true}) {
        const Environment server = makeServer(onlySSLv2("1") + Settings{{ZVT_USE_IO_EVENTS, hasEvents}});
        Established scene(server, rc4);
        setBlocking(scene.ours, false);
        ASSERT_EQ(scene.ours.write(data), hasEvents ? ZVT_EVENT_IO_WANT_WRITE : ZVT_WOULD_BLOCK);
        setBlocking(scene.ours, true);
        std::future<std::string> reading = std::async(std::launch::async, [&] {
            std::string all;
            for (std::string next; (next = scene.peer.receive()) != "closed";)
                all += next;
            return all;
        });
        int written = 0;
        EXPECT_OK(zvt_secure_soc_write(scene.ours.handle, data.data(), hasEvents ? 0 : static_cast<int>(data.size()), &written));
        EXPECT_EQ(written, static_cast<int>(data.size()));
        shutdown(scene.ours.fd, SHUT_WR);
        EXPECT_TRUE(reading.get() == data);
    }
}

}  // namespace
