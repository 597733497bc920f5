// Handshakes with a scripted peer, honest and not.

#include "cms/base/memoryprobe.h"
#include "sslv2/ends.h"

namespace {

using namespace scripted;

const std::string certificateRequest = u8(7) + u8(1) + std::string(16, 'r');

void exchangeData(Scene& scene) {
    ASSERT_OK(scene.handshake.get());
    scene.peer.send("from the script");
    EXPECT_EQ(scene.ours.read(15), "from the script");
    EXPECT_OK(scene.ours.write("from the library"));
    EXPECT_EQ(scene.peer.receive(), "from the library");
}

TEST(SSLv2Server, ServesAScriptedClient) {
    const Identities& all = identities();
    const Environment server = makeServer(onlySSLv2("123467"), ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL);
    for (const Kind& kind : allKinds) {
        SCOPED_TRACE(kind.digit);
        Scene first(server, kind);
        ASSERT_FALSE(first.peer.greet());
        EXPECT_EQ(first.peer.serverCertificate, all.server.der());
        first.peer.sendMasterKey(all.server);
        EXPECT_EQ(first.peer.receive(), u8(5) + first.peer.challenge);
        first.peer.send(first.peer.certificateMessage(all.client, all.client, first.peer.receive()));
        first.peer.send(u8(3) + first.peer.connectionId);  // the order differs from our client's
        const std::string finished = first.peer.receive();
        exchangeData(first);
        EXPECT_EQ(Answers(first.ours.handle).certificate, all.client.der());

        Scene second(server, kind);
        second.peer.sessionId = finished.substr(1);
        ASSERT_TRUE(second.peer.greet());
        second.peer.makeKeys();
        second.peer.finish();
        EXPECT_EQ(second.peer.receive(), u8(6) + second.peer.sessionId);
        exchangeData(second);
    }
}

TEST(SSLv2Client, MeetsAScriptedServer) {
    const Identities& all = identities();
    for (const Kind& kind : allKinds) {
        SCOPED_TRACE(kind.digit);
        const Environment client = makeClient(onlySSLv2(kind.digit), &all.client);
        Scene scene(client, kind);
        scene.peer.takeHello();
        scene.peer.sendHelloAndTakeKey(all.server);
        scene.peer.verify();
        scene.peer.send(certificateRequest);
        EXPECT_TRUE(scene.peer.isProvenBy(scene.peer.receive(), all.client, certificateRequest));
        scene.peer.send(u8(6) + std::string(16, 's'));
        exchangeData(scene);
    }
}

TEST(SSLv2Client, LeavesNoCopyOfItsMasterKey) {
    const MemoryProbe probe;
    std::string masterKey;
    {
        const Environment client = makeClient();
        Scene scene(client);
        scene.peer.takeHello();
        scene.peer.sendHelloAndTakeKey(identities().server);
        scene.peer.verify();
        scene.peer.send(u8(6) + std::string(16, 's'));
        exchangeData(scene);
        masterKey = scene.peer.masterKey;
    }
    EXPECT_FALSE(probe.hasSeen(masterKey));
}

// A lie, the code that it causes, and the last error message that the liar receives; 0 if there is none.
struct Lie {
    const char* name;
    std::function<void(Peer&)> tell;
    int code = ZVT_ERROR_BAD_PEER;
    unsigned error = 0;
};

void expectRefusal(const Environment& environment, const Lie& lie, const Kind& kind = tripleDes) {
    SCOPED_TRACE(lie.name);
    Scene scene(environment, kind);
    lie.tell(scene.peer);
    scene.peer.hangUp();
    EXPECT_EQ(scene.handshake.get(), lie.code);
    shutdown(scene.ours.fd, SHUT_WR);
    EXPECT_EQ(scene.peer.receive(), lie.error != 0 ? errorMessage(lie.error) : "closed");
    EXPECT_EQ(Answers(scene.ours.handle), Answers());
    EXPECT_EQ(scene.ours.readCode(), ZVT_INVALID_STATE);
    EXPECT_EQ(scene.ours.write("x"), ZVT_INVALID_STATE);
    EXPECT_EQ(scene.ours.handshake(), ZVT_INVALID_STATE);
}

TEST(SSLv2Server, RefusesBadHellos) {
    const std::string nonce(16, 'c'), good = clientHello(tripleDes.code, "", nonce);
    const auto row = [](const char* name, const std::string& hello, int code = ZVT_ERROR_BAD_PEER, unsigned error = 16) {
        return Lie{name, [hello](Peer& peer) { peer.sendClear(hello); }, code, error};
    };
    const Environment server = makeServer();
    for (const Lie& lie : {
             row("cut in the lengths", good.substr(0, 8)),
             row("a byte missing", good.substr(0, good.size() - 1)),
             row("a byte more", good + "x"),
             row("no kinds", clientHello("", "", nonce)),
             row("short challenge", clientHello(tripleDes.code, "", std::string(15, 'c'))),
             row("long challenge", clientHello(tripleDes.code, "", std::string(33, 'c'))),
             row("long session ID", clientHello(tripleDes.code, std::string(33, 's'), nonce)),
             row("half a kind", clientHello(tripleDes.code + "x", "", nonce), ZVT_ERROR_NO_CIPHERS, 1),
             row("another kind", clientHello(rc4.code, "", nonce), ZVT_ERROR_NO_CIPHERS, 1),
             row("version 2.0 the wrong way round", clientHello(tripleDes.code, "", nonce, 0x0200), ZVT_ERROR_NO_CIPHERS, 1),
             row("no hello", u8(2) + good.substr(1), ZVT_ERROR_BAD_MESSAGE, 1),
         })
        expectRefusal(server, lie);
}

TEST(SSLv2Server, LetsNoClientShapeTheMasterKey) {
    const std::string encrypted = encrypt(identities().server, "12345"), clear(11, 'k'), argument(8, 'v');
    const auto row = [](const char* name, const std::string& message) {
        const auto tell = [message](Peer& peer) {
            peer.greet();
            peer.sendClear(message);
        };
        return Lie{name, tell, ZVT_ERROR_BAD_PEER, 16};
    };
    const Environment server = makeServer(onlySSLv2("42"));
    for (const Lie& lie : {
             row("another kind", masterKeyMessage(rc4Export.code, clear, encrypted, argument)),
             row("more in the clear", masterKeyMessage(rc2Export.code, clear + "kkkk", encrypted, argument)),
             row("less in the clear", masterKeyMessage(rc2Export.code, "", encrypted, argument)),
             row("short argument", masterKeyMessage(rc2Export.code, clear, encrypted, "v")),
             row("a byte more", masterKeyMessage(rc2Export.code, clear, encrypted, argument) + "x"),
             row("cut", u8(2) + rc2Export.code),
         })
        expectRefusal(server, lie, rc2Export);
}

TEST(SSLv2Server, DoesNotTellABadCiphertext) {
    const pki::Identity& own = identities().server;
    const std::string secret = "12345";
    std::string damaged = encrypt(own, secret);
    damaged.back() ^= 1;
    const Environment server = makeServer(onlySSLv2("2"));
    for (const std::string& encrypted : {damaged, encrypt(own, "0" + secret), encrypt(own, secret + "6"), encrypt(own, "1234"), std::string("x")}) {
        Scene scene(server, rc4Export);
        Peer& peer = scene.peer;
        peer.greet();
        peer.masterKey = std::string(11, 'k') + secret;
        peer.sendClear(masterKeyMessage(peer.kind.code, std::string(11, 'k'), encrypted, ""));
        peer.makeKeys();
        EXPECT_EQ(peer.receive(), "bad MAC");
        EXPECT_EQ(peer.header, u16(0x8000 | (16 + 1 + 16))) << "a client must not learn whether its ciphertext was good";
        peer.send(u8(3) + peer.connectionId);
        EXPECT_EQ(scene.handshake.get(), ZVT_ERROR_IO);
    }
}

// Makes an honest handshake up to SERVER-VERIFY, and then tells the lie.
std::function<void(Peer&)> onceVerified(std::function<void(Peer&)> tell) {
    return [tell](Peer& peer) {
        peer.greet();
        peer.sendMasterKey(identities().server);
        peer.receive();
        tell(peer);
    };
}

TEST(SSLv2Server, TakesNothingThatItHasNotAskedFor) {
    const pki::Identity& client = identities().client;
    const Environment server = makeServer();
    for (const Lie& lie : std::vector<Lie>{
             {"certificate", onceVerified([&](Peer& peer) { peer.send(peer.certificateMessage(client, client, u8(7) + u8(1))); })},
             {"no certificate", onceVerified([](Peer& peer) { peer.sendClear(errorMessage(2)); })},
             {"unknown message", onceVerified([](Peer& peer) { peer.send(u8(9)); })},
             {"other connection ID", onceVerified([](Peer& peer) { peer.send(u8(3) + std::string(16, 'x')); })},
             {"short error", onceVerified([](Peer& peer) { peer.send(u8(0)); })},
             {"error 0", onceVerified([](Peer& peer) { peer.sendClear(errorMessage(0)); })},
             {"error 150", onceVerified([](Peer& peer) { peer.sendClear(errorMessage(150)); })},
             {"error 4", onceVerified([](Peer& peer) { peer.sendClear(errorMessage(4)); }), ZVT_ERROR_BAD_CERTIFICATE},
             {"silence", onceVerified([](Peer&) {}), ZVT_ERROR_IO},
         })
        expectRefusal(server, lie);
}

TEST(SSLv2Server, TakesOneProvenCertificate) {
    const Identities& all = identities();
    const auto showing = [](const pki::Identity& shown, const pki::Identity& signer, int times = 1, const char* more = "") {
        return onceVerified([=](Peer& peer) {
            const std::string message = peer.certificateMessage(shown, signer, peer.receive()) + more;
            for (int i = 0; i < times; ++i)
                peer.send(message);
            peer.send(u8(3) + peer.connectionId);
        });
    };
    const auto finishingTwice = [](Peer& peer) {
        peer.receive();
        peer.send(u8(3) + peer.connectionId);
        peer.send(u8(3) + peer.connectionId);
    };
    const Environment server = makeServer(onlySSLv2(), ZVT_SERVER_SESSION_WITH_CL_AUTH);
    for (const Lie& lie : std::vector<Lie>{
             {"another's certificate", showing(all.client, all.server), ZVT_ERROR_BAD_CERT},
             {"unknown authority", showing(all.stranger, all.stranger), ZVT_ERROR_BAD_CERT, 4},
             {"twice", showing(all.client, all.client, 2)},
             {"a byte more", showing(all.client, all.client, 1, "x")},
             {"no answer", showing(all.client, all.client, 0), ZVT_ERROR_IO},
             {"finished twice", onceVerified(finishingTwice)},
         })
        expectRefusal(server, lie);
}

TEST(SSLv2Client, RefusesBadHellos) {
    const std::string id(16, 'i'), certificate = identities().server.der(), good = serverHello(false, certificate, tripleDes.code, id);
    const auto row = [](const char* name, const std::string& hello, int code = ZVT_ERROR_BAD_PEER, unsigned error = 0) {
        const auto tell = [hello](Peer& peer) {
            peer.takeHello();
            peer.sendClear(hello);
        };
        return Lie{name, tell, code, error};
    };
    const Environment client = makeClient();
    for (const Lie& lie : {
             row("a byte missing", good.substr(0, good.size() - 1)),
             row("a byte more", good + "x"),
             row("certificate beyond the end", std::string(good).replace(5, 2, u16(0xFFFF))),
             row("other version", std::string(good).replace(3, 2, u16(3))),
             row("short connection ID", serverHello(false, certificate, tripleDes.code, id.substr(1))),
             row("long connection ID", serverHello(false, certificate, tripleDes.code, id + id + "i")),
             row("no kinds", serverHello(false, certificate, "", id)),
             row("a session that was not offered", serverHello(true, "", "", id)),
             row("no X.509", std::string(good).replace(2, 1, u8(2)), ZVT_ERROR_UNSUPPORTED),
             row("a kind that was not offered", serverHello(false, certificate, rc4Export.code, id), ZVT_ERROR_NO_CIPHERS, 1),
             row("unknown authority", serverHello(false, identities().stranger.der(), tripleDes.code, id), ZVT_ERROR_BAD_CERT, 4),
             row("no certificate", serverHello(false, "", tripleDes.code, id), ZVT_ERROR_BAD_CERT, 4),
             row("an error", errorMessage(1), ZVT_ERROR_BAD_MESSAGE, 1),
         })
        expectRefusal(client, lie);
}

// A client that accepts every server still needs the key in the certificate. Without one, the handshake fails, but not because of a verdict on the
// chain.
TEST(SSLv2Client, PassesNoVerdictWhereItIsToPassEveryServer) {
    const std::string hello = serverHello(false, "no certificate", tripleDes.code, std::string(16, 'i'));
    for (const bool judges : {true, false}) {
        const Environment client =
            makeClient(onlySSLv2() + Settings{{ZVT_SERVER_AUTH_TYPE, judges ? ZVT_SERVER_AUTH_FULL : ZVT_SERVER_AUTH_PASSTHRU}});
        Scene scene(client);
        scene.peer.takeHello();
        scene.peer.sendClear(hello);
        EXPECT_EQ(scene.handshake.get(), judges ? ZVT_ERROR_BAD_CERT : ZVT_ERROR_ASN);
        EXPECT_EQ(zvt_get_last_validation_error(scene.ours.handle), judges ? ZVTVAL_ERROR_ASN_ERROR : 0);
    }
}

TEST(SSLv2Client, SignsOnceAndWaitsForNoStrangeMessage) {
    const auto onceKeyed = [](std::function<void(Peer&)> tell) {
        return [tell](Peer& peer) {
            peer.takeHello();
            peer.sendHelloAndTakeKey(identities().server);
            tell(peer);
        };
    };
    const auto saying = [&](const std::string& message) {
        return onceKeyed([message](Peer& peer) {
            peer.verify();
            peer.send(message);
        });
    };
    const auto askingTwice = [](Peer& peer) {
        peer.verify();
        peer.send(certificateRequest);
        peer.receive();
        peer.send(certificateRequest);
    };
    const Environment client = makeClient(onlySSLv2(), &identities().client);
    for (const Lie& lie : std::vector<Lie>{
             {"other challenge", onceKeyed([](Peer& peer) { peer.send(u8(5) + peer.challenge.substr(0, 15) + u8(~peer.challenge[15] & 0xFF)); })},
             {"finished without verify", onceKeyed([](Peer& peer) { peer.send(u8(6) + peer.challenge); })},
             {"two requests", onceKeyed(askingTwice)},
             {"short request", saying(u8(7))},
             {"short challenge", saying(u8(7) + u8(1) + "r")},
             {"unknown message", saying(u8(9))},
             {"long session ID", saying(u8(6) + std::string(33, 's'))},
             {"error 0", saying(errorMessage(0))},
             {"error 6", saying(errorMessage(6)), ZVT_ERROR_UNSUPPORTED_CERTIFICATE_TYPE},
         })
        expectRefusal(client, lie);
}

TEST(SSLv2Client, SendsWhatWasWrittenBeforeTheServerSpoke) {
    const Environment client = makeClient(onlySSLv2() + Settings{{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const std::array<int, 2> fds = makeSocketPair();
    Connection ours(client, fds[0]);
    Peer peer(fds[1], true, tripleDes);
    setBlocking(ours, false);
    ASSERT_EQ(ours.handshake(), ZVT_EVENT_IO_WANT_READ);
    ASSERT_EQ(ours.write("early"), ZVT_EVENT_IO_WANT_WRITE);
    setBlocking(ours, true);
    std::future<std::string> reading = std::async(std::launch::async, [&] { return ours.read(5); });
    peer.takeHello();
    peer.sendHelloAndTakeKey(identities().server);
    peer.verify();
    peer.send(u8(6) + std::string(16, 's'));
    peer.send("reply");
    EXPECT_EQ(reading.get(), "reply");
    EXPECT_EQ(peer.receive(), "early");
}

}  // namespace
