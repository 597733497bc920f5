// A peer must not use up our time or memory, but an unusual honest peer must be served. The tests make the bytes on the wire themselves.

#include "engine/line.h"
#include "handshake/versions.h"
#include "support/endpoint.h"
#include "support/memoryend.h"

namespace {

using namespace ContentType;
constexpr bool asServer = true, asClient = false;
constexpr int flood = 20000;

std::string fromHex(std::string_view digits) {
    const ZVTBuffer bytes = hex(digits);
    return {reinterpret_cast<const char*>(bytes.getValue()), bytes.getLength()};
}
std::string withLength(int size, const std::string& content) {
    std::string field;
    while (size-- > 0)
        field += static_cast<char>(content.size() >> (8 * size));
    return field + content;
}
std::string inRecords(std::uint8_t type, const std::string& content) {
    constexpr std::size_t most = 16384;
    std::string records;
    for (std::size_t done = 0; done == 0 || done < content.size(); done += most)
        records += static_cast<char>(type) + fromHex("0303") + withLength(2, content.substr(done, most));
    return records;
}
std::string repeated(const std::string& piece, int count) {
    std::string all;
    while (count-- > 0)
        all += piece;
    return all;
}
std::string makeHello(const std::string& suites, const std::string& block, const std::string& sessionId = {}) {
    const std::string body =
        fromHex("0303") + std::string(32, 'r') + withLength(1, sessionId) + withLength(2, fromHex(suites)) + fromHex("0100") + withLength(2, block);
    return inRecords(handshake, '\1' + withLength(3, body));
}
std::vector<std::string> cutIntoRecords(std::string stream) {
    std::vector<std::string> records;
    while (!stream.empty()) {
        records.push_back(stream.substr(0, 5 + (std::uint8_t(stream[3]) << 8 | std::uint8_t(stream[4]))));
        stream.erase(0, records.back().size());
    }
    return records;
}

const std::vector<pki::Entry>& rsaKeys() {
    static const std::vector<pki::Entry> keys = {{pki::makeLeaf("localhost", root(), {.key = pki::KeyKind::RSA}), "web"}};
    return keys;
}

struct Side : Environment, MemoryEnd {
    Side(bool isServer, bool hasTLS13, Settings more = {})
        : Environment(isServer ? ZVT_SERVER_SESSION : ZVT_CLIENT_SESSION, pki::keyring(rsaKeys(), {root()}), withVersions(hasTLS13, more)) {
        EXPECT_OK(open(Environment::handle));
    }
    static Settings withVersions(bool hasTLS13, Settings more) {
        more.insert(more.end(), {{ZVT_PROTOCOL_TLSV12, 1}, {ZVT_PROTOCOL_TLSV13, hasTLS13}, {ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
        return more;
    }
    SecureSocHandle& connection() const { return *HandleRegistry::instance().connection(MemoryEnd::handle); }
    int sentAlert() const { return connection().getEnding().sentAlert ? static_cast<int>(connection().getEnding().sentAlert->description) : -1; }
    int shakeHandsWith(const std::string& bytes) {
        input += bytes;
        return handshake();
    }
};

TEST(Floods, EndTheHandshake) {
    const std::string endsMidMessage = inRecords(handshake, fromHex("0000") + repeated(fromHex("0E000000"), 100) + fromHex("0E00"));
    const std::string longMessage = fromHex("00FFFF") + std::string(0xFFFF, 'x') + '\x0B';
    const struct {
        const char* name;
        bool hasTLS13;
        std::string bytes;
    } cases[] = {
        {"warnings", false, repeated(inRecords(alert, fromHex("015A")), flood)},
        {"ChangeCipherSpec", true, repeated(inRecords(changeCipherSpec, "\1"), flood)},
        {"empty handshake records", true, repeated(inRecords(handshake, ""), flood)},
        {"many messages", true, inRecords(handshake, fromHex("0E00")) + repeated(endsMidMessage, 10)},
        {"long messages", true, inRecords(handshake, '\x0B' + repeated(longMessage, 20))},
    };
    for (const auto& row : cases) {
        for (const bool isServer : {asServer, asClient}) {
            SCOPED_TRACE(std::string(row.name) + (isServer ? " to a server" : " to a client"));
            Side side(isServer, row.hasTLS13);
            EXPECT_EQ(side.shakeHandsWith(row.bytes), ZVT_ERROR_BAD_MESSAGE);
            EXPECT_EQ(side.sentAlert(), Alert::unexpectedMessage);
            EXPECT_FALSE(side.input.empty());
        }
    }
}

TEST(Floods, EndARead) {
    const std::pair<std::uint8_t, std::string> cases[] = {{alert, fromHex("015A")}, {handshake, fromHex("00000000")}};
    for (const auto& [type, content] : cases) {
        for (const int count : {100, flood}) {
            Side server(asServer, false), client(asClient, false);
            ASSERT_OK(shakeHandsInMemory(client, server));
            auto& liar = dynamic_cast<SSLV3Protocol&>(*server.connection().sslHandle->protocolManager->getProtocol());
            {
                const ZVTSSLSOCLocker locker(&server.connection());
                for (int i = 0; i < count; ++i)
                    liar.SSL_Write(reinterpret_cast<const std::uint8_t*>(content.data()), static_cast<int>(content.size()), type);
            }
            ASSERT_OK(server.write("data"));
            server.deliverTo(client);
            EXPECT_EQ(client.read(), count == flood ? ZVT_ERROR_BAD_MESSAGE : 0) << int{type};
            EXPECT_EQ(client.sentAlert(), count == flood ? Alert::unexpectedMessage : -1);
        }
    }
}

TEST(Floods, AChangeCipherSpecMayComeLateOrNever) {
    for (const bool isCutOff : {true, false}) {
        Side server(asServer, false), client(asClient, false);
        client.handshake();
        server.shakeHandsWith(std::exchange(client.output, {}));
        client.shakeHandsWith(server.output);
        const std::size_t body = client.output.find(fromHex("1403030001")) + 5;
        server.isInputOver = isCutOff;
        EXPECT_EQ(server.shakeHandsWith(client.output.substr(0, body)), isCutOff ? ZVT_ERROR_SOCKET_CLOSED : ZVT_EVENT_IO_WANT_READ);
        if (!isCutOff) {
            EXPECT_OK(server.shakeHandsWith(client.output.substr(body)));
        }
    }
}

std::vector<std::uintptr_t> stackDepths;
int readAndNoteDepth(int fd, char* buffer, int length, void*) {
    stackDepths.push_back(reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)));
    return static_cast<int>(::read(fd, buffer, static_cast<std::size_t>(length)));
}

TEST(Floods, RenegotiationsDoNotDeepenTheStack) {
    const Site serverSite(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, rsaKeys()), clientSite(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    const auto measure = [&](int renegotiations) {
        Pair pair(serverSite, clientSite);
        stackDepths.clear();
        pair.client.connection().settings.ioCallbacks.ioRead = readAndNoteDepth;
        std::thread reader([&] { EXPECT_EQ(pair.client.receive(), "x"); });
        for (int i = 0; i < renegotiations; ++i) {
            const ZVTSSLSOCLocker locker(&pair.server.connection());
            auto& protocol = dynamic_cast<SSLV3Protocol&>(*pair.server.engine().protocolManager->getProtocol());
            EXPECT_EQ(protocol.SendHelloRequest(), 0);
            EXPECT_GE(protocol.Receive(), 0);
        }
        int written = 0;
        EXPECT_OK(zvt_secure_soc_write(pair.server.handle, "x", 1, &written));
        reader.join();
        return std::ranges::max(stackDepths) - std::ranges::min(stackDepths);
    };
    EXPECT_EQ(measure(2), measure(6));
}

// Extensions that make a server ask for another hello in TLS 1.3: the group P-256 without a share, and RSA-PSS.
const std::string askingForRetry = fromHex("000A000400020017003300020000000D000400020804");

TEST(Hellos, FaultsDrawTheRightAlert) {
    const std::string dheHello = makeHello("009E", fromHex("000D0006000404010403"));
    const struct {
        const char* name;
        bool hasTLS13;
        std::string bytes;
        int alert;
    } cases[] = {
        {"known type twice", false, makeHello("009C", fromHex("0017000000170000")), Alert::illegalParameter},
        {"unknown type twice", false, makeHello("009C", fromHex("777700000017000077770000")), Alert::illegalParameter},
        {"other version inside a message", false, dheHello + inRecords(handshake, fromHex("1000")) + fromHex("16030100020000"),
         Alert::protocolVersion},
        {"DHE value cut short", false, dheHello + inRecords(handshake, fromHex("100000030100AA")), Alert::decodeError},
        {"DHE value empty", false, dheHello + inRecords(handshake, fromHex("100000020000")), Alert::decodeError},
        {"empty alert", true, inRecords(alert, ""), Alert::unexpectedMessage},
    };
    for (const auto& row : cases) {
        Side server(
            asServer, row.hasTLS13,
            {{ZVT_TLSV12_CIPHER_SPECS_EX, "TLS_DHE_RSA_WITH_AES_128_GCM_SHA256,TLS_RSA_WITH_AES_128_GCM_SHA256"}, {ZVT_SSL_DH_PARAMS_EPHEMERAL, 1}});
        EXPECT_NE(server.shakeHandsWith(row.bytes), ZVT_EVENT_IO_WANT_READ) << row.name;
        EXPECT_EQ(server.sentAlert(), row.alert) << row.name;
    }
}

TEST(Hellos, AnEmptyProtectedRecordIsAForgery) {
    Side server(asServer, false), client(asClient, false);
    ASSERT_OK(shakeHandsInMemory(client, server));
    server.input = inRecords(applicationData, "");
    EXPECT_EQ(server.read(), ZVT_ERROR_BAD_MESSAGE);
    EXPECT_EQ(server.sentAlert(), Alert::badRecordMac);
}

TEST(Hellos, AnEmptyExtensionBlockIsNoBlock) {
    const Settings suite = {{ZVT_TLSV12_CIPHER_SPECS_EX, "TLS_RSA_WITH_AES_128_GCM_SHA256"}};
    for (const bool hasTLS13 : {false, true}) {
        Side server(asServer, hasTLS13, suite), client(asClient, hasTLS13, suite);
        EXPECT_EQ(server.shakeHandsWith(makeHello("009C00FF", "")), ZVT_EVENT_IO_WANT_READ);
        EXPECT_NE(server.output.find(fromHex("FF01000100")), std::string::npos) << "the signalling suite is answered";

        const std::string hello = fromHex("0303") + std::string(32, 'r') + fromHex("00009C000000");
        EXPECT_EQ(client.shakeHandsWith(inRecords(handshake, '\2' + withLength(3, hello))), ZVT_EVENT_IO_WANT_READ);
    }
}

TEST(Hellos, TLS13IsChosenWhereverTheClientListsIt) {
    Side server(asServer, true);
    EXPECT_EQ(server.shakeHandsWith(makeHello("1301009C", fromHex("002B00050403030304") + askingForRetry)), ZVT_EVENT_IO_WANT_READ);
    EXPECT_NE(server.output.find(fromHex("002B00020304")), std::string::npos);
}

TEST(Hellos, OneCompatibilityRecordFollowsARetry) {
    Side server(asServer, true, {{ZVT_TLSV13_MIDDLEBOXMODE, 1}});
    Side client(asClient, true, {{ZVT_TLSV13_MIDDLEBOXMODE, 1}, {ZVT_TLS_EXTN_SEND_EMPTY_KEY_SHARE, 1}});
    std::string types;
    for (int flight = 0; flight < 2; ++flight) {
        client.handshake();
        server.shakeHandsWith(std::exchange(client.output, {}));
        for (const std::string& record : cutIntoRecords(server.output))
            types += std::to_string(record[0]) + " ";
        server.deliverTo(client);
    }
    EXPECT_EQ(types.substr(0, 12), "22 20 22 23 ");
    EXPECT_OK(shakeHandsInMemory(client, server));
}

}  // namespace
