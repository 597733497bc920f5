// Peers that do more than lie in one message: they start over, repeat what they have seen on the wire, or answer what was not offered.

#include "certificate/agents.h"
#include "engine/duel.h"
#include "handshake/messages.h"
#include "session/sessioncache.h"
#include "state/environment/chains.h"
#include "state/environment/hellos.h"
#include "state/environment/sessions.h"
#include "state/validation.h"

namespace {

std::vector<pki::Entry> keyOf(const std::string& name) {
    return {{rsaIdentity(name), "own"}};
}

// ---- Names that were not proved ----

// Shows a certificate, starts over, and finishes without one.
class Restarter : public SSLV3Protocol {
public:
    using SSLV3Protocol::SSLV3Protocol;
    int RcvServerDone() override {
        if (std::exchange(d_hasRestarted, true)) {
            shp->localKeyRecord = nullptr;
            return SSLV3Protocol::RcvServerDone();
        }
        takeMessage(*this);
        SendCertificate();
        shp->Reset();
        ChangeState(state_Initial);
        return SendClientHello(false);
    }

private:
    bool d_hasRestarted = false;
};

TEST(Tricks, ACertificateBeforeASecondHelloIsForgotten) {
    const Site server(ZVT_SERVER_SESSION_WITH_CL_AUTH, ProtocolMask::SSLV3, keyOf("server")),
        client(ZVT_CLIENT_SESSION, ProtocolMask::SSLV3, keyOf("victim"));
    client.get().hellos->renegotiationIndicationEnable = false;
    Duel duel(server, client);
    duel.honest.connection().settings.hostUriRefIds.change() = {"victim"};
    duel.beforeFirstRead = [&] { duel.speakAs<Restarter>(); };
    ASSERT_EQ(duel.shakeHands(), 0);
    const Answers told(duel.honest.handle);
    EXPECT_EQ(told.certificate + told.chain + told.matchedName, "");
}

TEST(Tricks, AHelloRequestBringsNoOtherServer) {
    const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    const Site liar(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("liar")), victim(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("victim"));
    Duel duel(client, liar);
    duel.honest.connection().peerId = ZVTBuffer(text("shared"));
    ASSERT_EQ(duel.shakeHands(), 0);
    const Answers before(duel.honest.handle);
    Duel elsewhere(client, victim);
    elsewhere.honest.connection().peerId = ZVTBuffer(text("shared"));
    ASSERT_EQ(elsewhere.shakeHands(), 0);

    client.get().useIoEventsHandshake = false;  // otherwise the request is ignored
    duel.say(ContentType::handshake, hex("00000000"));
    duel.say(ContentType::applicationData, text("words"));
    EXPECT_EQ(duel.honest.receive(), "words");
    EXPECT_EQ(Answers(duel.honest.handle), before);
}

TEST(Tricks, DataInARenegotiationKeepTheirSession) {
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server")), client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    Duel victim(server, client);
    ASSERT_EQ(victim.shakeHands(), 0);
    Duel duel(server, client);
    ASSERT_EQ(duel.shakeHands(), 0);
    const Answers before(duel.honest.handle);
    {
        const ZVTSSLSOCLocker lock(&duel.other.connection());
        duel.other.engine().session->sessionId = victim.other.engine().session->sessionId;
        duel.other.engine().session->newSession = false;
        ASSERT_GT(duel.protocol().SendClientHello(false), 0);
    }
    duel.say(ContentType::applicationData, text("words"));
    duel.takeTurn();
    EXPECT_EQ(duel.heard, "words");
    EXPECT_EQ(Answers(duel.honest.handle), before);
}

TEST(Tricks, ADeclinedTicketLendsNothing) {
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server")), client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, keyOf("thief"));
    server.get().sessions->sessionTicketEnable = client.get().sessions->sessionTicketEnable = true;
    server.get().connectionSettings.serverNameKeyMap.add("secret.example", "own");
    client.get().hellos->maxFragmentSize = 512;
    Duel victim(server, client);
    victim.other.connection().settings.serverNameRequest = ZVTBuffer(text("secret.example"));
    ASSERT_EQ(victim.shakeHands(), 0);
    const Answers owner(victim.honest.handle);
    ASSERT_EQ(owner.serverName, "secret.example");

    Duel duel(server, client);
    duel.other.connection().peerId = ZVTBuffer(text("the sixteen byte"));
    ZvtSSLSession stolen = *victim.other.engine().session;
    stolen.peerId = duel.other.connection().peerId;
    stolen.rehash();
    stolen.isPrivate = false;
    stolen.requestedServerName = stolen.serverNameAcknowledged = {};
    stolen.maxFragmentLength = 16384;
    ASSERT_TRUE(client.get().securityContext->sidCacheManager->Insert(stolen));
    duel.honest.connection().settings.sessionType = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL;  // which the ticket cannot satisfy
    ASSERT_EQ(duel.shakeHands(), 0);
    const Answers thief(duel.honest.handle);
    EXPECT_FALSE(thief.isResumed);
    EXPECT_NE(thief.ticketId, owner.ticketId);
    EXPECT_EQ(thief.serverName, "");
    EXPECT_EQ(duel.honest.engine().session->maxFragmentLength, 16384u);
}

TEST(Tricks, ANameIsToldOnlyWhereThisHandshakeAgreedIt) {
    for (const std::uint32_t protocol : {ProtocolMask::TLSV12, ProtocolMask::TLSV13}) {
        const Site server(ZVT_SERVER_SESSION, protocol, keyOf("server")), client(ZVT_CLIENT_SESSION, protocol, {});
        server.get().sessions->newSessionTicketEnable = client.get().sessions->newSessionTicketEnable = true;
        server.get().connectionSettings.serverNameKeyMap.add("a.example", "own");
        for (const auto& [asked, told] : {std::pair("a.example", "a.example"), {"b.example", ""}}) {
            Duel duel(server, client);
            duel.other.connection().peerId = ZVTBuffer(text("shared"));
            duel.other.connection().settings.serverNameRequest = ZVTBuffer(text(asked));
            ASSERT_EQ(duel.shakeHands(), 0);
            EXPECT_EQ(Answers(duel.honest.handle).serverName, told) << protocol;
            EXPECT_EQ(Answers(duel.other.handle).serverName, told) << protocol;
            duel.other.receive();  // the tickets
        }
    }
}

// Answers a request for its certificate with an empty list.
class Keyless : public TLSV12Protocol {
public:
    using TLSV12Protocol::TLSV12Protocol;
    int RcvServerDone() override {
        shp->localKeyRecord = nullptr;
        return TLSV12Protocol::RcvServerDone();
    }
};

// A client that asks for a new session must show its certificate again. Otherwise anyone with the old session could renew it for ever without the
// key, even after a logout.
TEST(Tricks, ANewSessionInheritsNoCertificate) {
    const Site server(ZVT_SERVER_SESSION_WITH_CL_AUTH, ProtocolMask::TLSV12, keyOf("server")),
        client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, keyOf("victim"));
    for (const bool isPeerFixed : {false, true}) {
        server.get().hellos->renegotiationPeerIdentityCheck = isPeerFixed;
        Duel duel(server, client);
        ASSERT_EQ(duel.shakeHands(), 0);
        duel.speakAs<Keyless>();
        EXPECT_EQ(zvt_secure_soc_misc(duel.other.handle, ZVT_SOC_RENEGOTIATE_NEW) == 0, !isPeerFixed);
        EXPECT_EQ(duel.honestCode, isPeerFixed ? ZVT_ERROR_BAD_MESSAGE : ZVT_EVENT_IO_WANT_READ);
        const Answers told(duel.honest.handle);
        EXPECT_EQ(told.certificate.size() + told.chain.size(), 0u);
    }
}

// The settings of the second connection ask for no certificate. But the resumed session has one, so the server must ask for it before a new session
// replaces that one.
TEST(Tricks, AKnownClientIsAskedForItsCertificateAgain) {
    const Site server(ZVT_SERVER_SESSION_WITH_CL_AUTH, ProtocolMask::TLSV12, keyOf("server")),
        client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, keyOf("known"));
    const auto visit = [](Duel& duel) {
        duel.other.connection().peerId = ZVTBuffer(text("server"));
        return duel.shakeHands();
    };
    Duel first(server, client);
    ASSERT_EQ(visit(first), 0);
    server.get().connectionSettings.sessionType = ZVT_SERVER_SESSION;
    Duel duel(server, client);
    ASSERT_EQ(visit(duel), 0);
    ASSERT_TRUE(Answers(duel.honest.handle).isResumed);
    ASSERT_EQ(zvt_secure_soc_misc(duel.other.handle, ZVT_SOC_RENEGOTIATE_NEW), 0);
    const Answers told(duel.honest.handle);
    EXPECT_FALSE(told.isResumed);
    EXPECT_EQ(told.certificate, rsaIdentity("known").der());
}

TEST(Tricks, AClientThatInsistsKeepsItsServer) {
    const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, {{rsaIdentity("server"), "own"}, {rsaIdentity("liar"), "second"}});
    client.get().hellos->renegotiationPeerIdentityCheck = true;
    server.get().connectionSettings.keyLabel = "own";
    Duel duel(client, server);
    ASSERT_EQ(duel.shakeHands(), 0);
    ASSERT_EQ(zvt_secure_soc_misc(duel.other.handle, ZVT_SOC_USE_SECOND_KEY), 0);
    ASSERT_EQ(zvt_secure_soc_misc(duel.honest.handle, ZVT_SOC_RENEGOTIATE), ZVT_EVENT_IO_WANT_READ);
    duel.other.receive();
    EXPECT_EQ(duel.honestCode, ZVT_ERROR_BAD_MESSAGE);
}

// ---- Operations in the middle of a renegotiation ----

TEST(Tricks, AHelloDoesNotShieldASessionFromItsEnd) {
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server")), client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    for (const int operation : {ZVT_SOC_INVALIDATE_SESSION, ZVT_SOC_FORGET_SESSION, ZVT_SOC_RENEGOTIATE_NEW}) {
        Duel duel(server, client);
        ASSERT_EQ(duel.shakeHands(), 0);
        ZvtSSLSession running = *duel.honest.engine().session;
        {
            const ZVTSSLSOCLocker lock(&duel.other.connection());
            duel.other.engine().session->newSession = true;
            ASSERT_GT(duel.protocol().SendClientHello(false), 0);
        }
        duel.takeTurn();
        EXPECT_EQ(zvt_secure_soc_misc(duel.honest.handle, ZVT_SOC_IS_SESSION_CACHED), 0);
        EXPECT_EQ(zvt_secure_soc_misc(duel.honest.handle, operation), 0);
        EXPECT_FALSE(server.get().securityContext->sidCacheManager->Peek(running)) << operation;
    }
}

TEST(Tricks, ARunningResumptionIsNoNewSessionToAServer) {
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server")), client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    Duel duel(server, client);
    ASSERT_EQ(duel.shakeHands(), 0);
    const Answers before(duel.honest.handle);
    duel.afterTurn = [&] { EXPECT_EQ(zvt_secure_soc_misc(duel.honest.handle, ZVT_SOC_RENEGOTIATE_NEW), 0); };
    ASSERT_EQ(zvt_secure_soc_misc(duel.other.handle, ZVT_SOC_RENEGOTIATE), 0);
    duel.afterTurn = [] {};
    duel.other.receive();
    const Answers after(duel.honest.handle);
    EXPECT_EQ(duel.honestCode, ZVT_EVENT_IO_WANT_READ);
    EXPECT_FALSE(after.isResumed);
    EXPECT_NE(after.sessionId, before.sessionId);
}

TEST(Tricks, ARunningResumptionIsNoNewSessionToAClient) {
    const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {}), server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server"));
    Duel duel(client, server);
    ASSERT_EQ(duel.shakeHands(), 0);
    const Answers before(duel.honest.handle);
    ASSERT_EQ(zvt_secure_soc_misc(duel.honest.handle, ZVT_SOC_RENEGOTIATE), ZVT_EVENT_IO_WANT_READ);
    ASSERT_EQ(zvt_secure_soc_misc(duel.honest.handle, ZVT_SOC_RENEGOTIATE_NEW), ZVT_EVENT_IO_WANT_READ);
    duel.isEstablished = false;  // init continues the operation
    duel.other.receive();
    EXPECT_TRUE(duel.isEstablished);
    EXPECT_NE(Answers(duel.honest.handle).sessionId, before.sessionId);
}

// ---- What honest ends report ----

void* asking = nullptr;
Answers inCallback;

TEST(Reports, CallbacksSeeTheCertificateInQuestion) {
    for (const std::uint32_t protocol : {ProtocolMask::TLSV12, ProtocolMask::TLSV13}) {
        const Site client(ZVT_CLIENT_SESSION, protocol, {}), server(ZVT_SERVER_SESSION, protocol, keyOf("server"));
        client.get().chains->certValidationCallback.invocationMode = ZVT_VALIDATION_CHAIN_RECEIVED;
        client.get().chains->certValidationCallback.validateCertificate = [](auto*, auto) {
            inCallback = Answers(asking);
            return 1;
        };
        Duel duel(client, server);
        duel.honest.connection().settings.hostUriRefIds.change() = {"server"};
        asking = duel.honest.handle;
        inCallback = {};
        EXPECT_NE(duel.shakeHands(), 0);
        EXPECT_EQ(inCallback.matchedName, "server");
        EXPECT_TRUE(inCallback.certificate == rsaIdentity("server").der());
        EXPECT_EQ(Answers(asking), Answers());
    }
}

TEST(Reports, TheReadyCallbackSeesTheCertificateWithoutBlocking) {
    const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV13, {}), server(ZVT_SERVER_SESSION, ProtocolMask::TLSV13, keyOf("server"));
    client.get().chains->peerCertReadyCallbackSet = true;
    client.get().chains->peerCertReadyAgent = std::make_shared<ZVTPeerCertReadyCallbackAgent>([](void* soc, void*) { inCallback = Answers(soc); });
    Duel duel(client, server);
    inCallback = {};
    ASSERT_EQ(duel.shakeHands(), 0);
    EXPECT_TRUE(inCallback.certificate == rsaIdentity("server").der());
}

TEST(Reports, ARenegotiationRenewsTheSessionId) {
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server")), client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    Duel duel(server, client);
    ASSERT_EQ(duel.shakeHands(), 0);
    const Answers before(duel.honest.handle);
    ASSERT_EQ(zvt_secure_soc_misc(duel.other.handle, ZVT_SOC_RENEGOTIATE_NEW), 0);
    const Answers after(duel.honest.handle);
    EXPECT_NE(after.sessionId, before.sessionId);
    EXPECT_EQ(after.sessionId, Answers(duel.other.handle).sessionId);
    ASSERT_EQ(zvt_secure_soc_misc(duel.honest.handle, ZVT_SOC_RENEGOTIATE), 0);  // a server only asks its client to renegotiate
    EXPECT_EQ(Answers(duel.honest.handle), after);
}

// Sends data in place of its ChangeCipherSpec.
class Talker : public TLSV12Protocol {
public:
    using TLSV12Protocol::TLSV12Protocol;
    int SendChangeCipherSpec() override {
        sealRecord(*shp, text("words"), ContentType::applicationData);
        return writeBlockedFragments(*shp);
    }
};

TEST(Reports, ARenegotiationIsNotDoneWithoutTheFinished) {
    const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {}), server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server"));
    Duel duel(client, server);
    ASSERT_EQ(duel.shakeHands(), 0);
    duel.speakAs<Talker>();
    ASSERT_EQ(zvt_secure_soc_misc(duel.honest.handle, ZVT_SOC_RENEGOTIATE_NEW), ZVT_EVENT_IO_WANT_READ);
    duel.isEstablished = false;  // init continues the handshake
    duel.other.receive();
    duel.takeTurn();
    EXPECT_FALSE(duel.isEstablished);
    EXPECT_EQ(duel.honest.receive(), "words");
}

// ---- Answers to what was not offered ----

class BareHello : public TLSV12Protocol {
public:
    using TLSV12Protocol::TLSV12Protocol;
    ZVTBuffer getRequestExtensions() override { return {}; }
};

TEST(Offers, AProtectedConnectionTakesNoBareHello) {
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server")), client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    Duel duel(server, client);
    ASSERT_EQ(duel.shakeHands(), 0);
    duel.speakAs<BareHello>();
    duel.other.engine().renegotiation_protected = client.get().hellos->renegotiationIndicationEnable = false;
    EXPECT_NE(zvt_secure_soc_misc(duel.other.handle, ZVT_SOC_RENEGOTIATE_NEW), 0);
    EXPECT_EQ(duel.honestCode, ZVT_ERROR_BAD_MESSAGE);
    EXPECT_EQ(duel.getAlertSent(), Alert::handshakeFailure);
}

// An RSA premaster secret contains the version offered by the hello of the same handshake. A renegotiation may offer another version than the hello
// before it.
TEST(Offers, EveryHelloCountsForItsOwnSecret) {
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV11, keyOf("server")),
        client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV11 | ProtocolMask::TLSV12, {});
    server.get().hellos->strictClientVersionCheck = true;
    Duel duel(server, client);
    ASSERT_EQ(duel.shakeHands(), 0);
    EXPECT_EQ(zvt_secure_soc_misc(duel.other.handle, ZVT_SOC_RENEGOTIATE_NEW), 0);
}

// A server that changes its own state before it sends its certificate, and may reply with other extensions.
class Meddler : public TLSV12Protocol {
public:
    using Change = void (*)(SSLHandle&);
    Meddler(SSLHandle* handle, SSLProtocolManager* owner, Change change, ZVTBuffer reply)
        : TLSV12Protocol(handle, owner), d_change(change), d_reply(std::move(reply)) {}
    ZVTBuffer parseRequestExtensions(ZVTASNCBuffer block) override {
        const ZVTBuffer own = TLSV12Protocol::parseRequestExtensions(block);
        return d_reply.empty() ? own : d_reply;
    }
    int SendCertificate() override {
        d_change(*shp);
        return SSLV3Protocol::SendCertificate();
    }

private:
    Change d_change;
    ZVTBuffer d_reply;
};

TEST(Offers, AClientTakesOnlyWhatItHasOffered) {
    const struct {
        const char* name;
        Meddler::Change change;
        const char* extensions;
        int alert;
    } rows[] = {
        {"honest", [](SSLHandle&) {}, "", 0},
        {"protocol h3", [](SSLHandle&) {}, "0009001000050003026833", Alert::illegalParameter},
        {"SHA-1",
         [](SSLHandle& shp) {
             shp.peerSignatureAlgorithms = {{HashCode::SHA1, SignatureCode::RSA}};
         },
         "", Alert::handshakeFailure},
        {"ECDSA in an RSA suite",
         [](SSLHandle& shp) {
             shp.localKeyRecord = shp.context->GetKeyByLabel("curve", true);
             shp.pendingCipherSpec.Kea = CipherSpec::ECDHE_ECDSA;
         },
         "", Alert::illegalParameter},
    };
    const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12 | ProtocolMask::TLSV13, {});
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, {{rsaIdentity("server"), "own"}, {pki::makeLeaf("server", root()), "curve"}});
    client.get().connectionSettings.alpnList.setAPIList({"h2"});
    server.get().connectionSettings.keyLabel = "own";
    server.get().connectionSettings.cipherSuite[CipherProtocol::TLSV12] = {signedRsaSuite};
    for (const auto& row : rows) {
        Duel duel(client, server);
        duel.beforeFirstRead = [&] { duel.speakAs<Meddler>(row.change, hex(row.extensions)); };
        EXPECT_EQ(duel.shakeHands() == 0, row.alert == 0) << row.name;
        EXPECT_EQ(duel.getAlertSent(), row.alert) << row.name;
    }
}

// ---- Failures ----

TEST(Failures, AnInitWithoutAKeyLeavesNoWayIn) {
    const Site server(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, ProtocolMask::TLSV12, keyOf("server")),
        client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    Duel duel(server, client);
    duel.honest.connection().settings.keyLabel = "missing";
    EXPECT_NE(duel.shakeHands(), 0);
    expectEnded(duel.honest.handle);
}

TEST(Failures, AKeyThatCannotSignIsNoSecret) {
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, {{rsaIdentity("server"), "own"}, {rsaIdentity("other"), "other"}}),
        client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    server.get().connectionSettings.keyLabel = "own";
    server.get().connectionSettings.cipherSuite[CipherProtocol::TLSV12] = {signedRsaSuite};
    ZVTContext& keys = *server.get().securityContext;
    keys.GetKeyByLabel("own", true)->privateKey = keys.GetKeyByLabel("other", true)->privateKey;
    Duel duel(server, client);
    EXPECT_EQ(duel.shakeHands(), ZVT_ERROR_CRYPTO);
    EXPECT_EQ(duel.getAlertSent(), Alert::handshakeFailure);
}

TEST(Failures, AFatalAlertOfThePeerIsFinal) {
    const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {}), server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server"));
    Duel duel(client, server);
    ASSERT_EQ(duel.shakeHands(), 0);
    duel.say(ContentType::alert, hex("0228"));
    duel.say(ContentType::applicationData, text("words"));
    EXPECT_EQ(zvt_secure_soc_misc(duel.honest.handle, ZVT_SOC_RENEGOTIATE), ZVT_ERROR_SOCKET_CLOSED);
    expectEnded(duel.honest.handle);
}

TEST(Failures, ARefusedRenegotiationEndsTheCall) {
    const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {}), server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server"));
    Duel duel(client, server);
    ASSERT_EQ(duel.shakeHands(), 0);
    duel.say(ContentType::alert, hex("0164"));
    EXPECT_EQ(zvt_secure_soc_misc(duel.honest.handle, ZVT_SOC_RENEGOTIATE), ZVT_ERROR_BAD_PEER);
    EXPECT_EQ(duel.getAlertSent(), Alert::handshakeFailure);
    expectEnded(duel.honest.handle);
}

TEST(Failures, ARefusalStandsWhenItsAlertBlocks) {
    const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server")), client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
    Duel duel(server, client);
    ASSERT_EQ(duel.shakeHands(), 0);
    server.get().hellos->allowRenegotiation = server.get().hellos->allowAbbreviatedRenegotiation =
        server.get().hellos->allowOnlyExtendedRenegotiation = false;
    duel.honest.connection().settings.ioCallbacks.ioWrite = [](int, char*, int, void*) {
        errno = EWOULDBLOCK;
        return -1;
    };
    zvt_secure_soc_misc(duel.other.handle, ZVT_SOC_RENEGOTIATE);
    EXPECT_EQ(duel.honestCode, ZVT_ERROR_BAD_MESSAGE);
    expectEnded(duel.honest.handle);
}

TEST(Failures, ACutStreamIsNoCleanClose) {
    const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {}), server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, keyOf("server"));
    Duel duel(client, server);
    ASSERT_EQ(duel.shakeHands(), 0);
    duel.say(ContentType::alert, hex("0170"));
    duel.takeTurn();
    ASSERT_EQ(zvt_secure_soc_misc(duel.honest.handle, ZVT_SOC_SHUTDOWN), 0);
    duel.cut();
    duel.takeTurn();
    int received = 0;
    EXPECT_EQ(zvt_attribute_get_numeric_value(duel.honest.handle, ZVT_TLS_ALERT_VALUE_RECEIVED, &received), 0);
    EXPECT_EQ(received, 0x7001);
}

}  // namespace
