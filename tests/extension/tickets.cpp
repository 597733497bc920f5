/*
 * Passes session tickets between a server and a client to check that a session survives in the
 * ticket alone. The fixture gives the server a finished session and lets both sides agree on
 * tickets. Most tests then issue one, replace the server's session with an empty one and send the
 * client's new hello, so whatever the server knows afterwards comes from the ticket. Others look
 * at the ticket message itself: when it is empty, too large, malformed or not promised.
 */
#include "cms/base/clock.h"
#include "cms/crypto/utility.h"
#include "end.h"
#include "state/environment/sessions.h"

namespace {

constexpr int newSessionTicket = 4;

// Both ends live through a whole test, and a test may only issue a ticket after the exchange of
// hellos in SetUp.
class Tickets : public testing::Test {
protected:
    End server{true}, client{false};

    void SetUp() override {
        server.environment->sessions->sessionTicketEnable = client.environment->sessions->sessionTicketEnable = true;
        // Keeps groups and point formats out of the hellos, so that answers can be compared as a
        // whole.
        client.shp().eccSuitesAllowed = false;
        ZvtSSLSession& session = server.session();
        // 96 digits make the 48 bytes of a TLS master secret.
        session.masterSecret = hex(std::string(96, '7'));
        session.cipherSpec = hex("00009C");
        session.majorVersion = session.minorVersion = 3;
        session.peerCertificate = hex("3000");
        session.serverNameAcknowledged = ZVTBuffer(text("a.b.c"));
        // Binds the session to the server's present certificate. A ticket does not count once the
        // server uses another one.
        session.localCertificateDigest = getDigest();
        // Without this exchange neither side has promised a ticket, and the client would refuse
        // it.
        client.accept(server.answer(client.request()));
    }
    ZVTBuffer getDigest();
    // The server sends a ticket, and the client stores it.
    void issue() {
        ASSERT_GT(server.protocol->SendNewSessionTicket(), 0);
        const std::string message = server.takeSentMessage();
        ASSERT_EQ(message.substr(0, 2), "04");
        // Drops the type and the three-byte length, eight digits in all, because the client is
        // given only the body.
        client.giveMessage(newSessionTicket, hex(message.substr(8)));
        ASSERT_EQ(client.protocol->RcvNewSessionTicket(), 0);
    }
    // Begins a later connection to the same server. Returns the client's extensions.
    std::string comeBack() {
        client.session().newSession = false;
        // The old session is gone, so the server can restore its secret and names only from the
        // ticket.
        server.engine->session = std::make_unique<ZvtSSLSession>(true);
        server.startHandshake();
        return client.request();
    }
};

ZVTBuffer Tickets::getDigest() {
    const ZVTASNCBuffer octets = server.shp().localKeyRecord->certificate.getContentOctets();
    return ZVTKRYUtility::digestData_SHA256(octets);
}

TEST_F(Tickets, BringTheSessionBack) {
    issue();
    EXPECT_FALSE(client.session().sessionId.empty()) << "the client needs an ID, whose echo shows that the server has accepted the ticket";
    // The ticket lasts 300 from now. The margin of 2 allows for the clock moving on between the
    // two readings.
    EXPECT_NEAR(static_cast<double>(client.session().expiryTime), static_cast<double>(ZVTClock::getSteadyTime() + 300), 2);
    EXPECT_EQ(server.answer(comeBack()).find("00230000"), 4u);
    EXPECT_FALSE(server.session().newSession);
    EXPECT_TRUE(server.session().masterSecret == hex(std::string(96, '7')));
    EXPECT_TRUE(server.shp().resumedServerName == text("a.b.c"));
    // The server still owes the client a fresh ticket after the resumption.
    EXPECT_TRUE(server.shp().isServerTicketRequested());
}

// The session in the ticket must not undo what the extensions before the ticket have set.
TEST_F(Tickets, AreOpenedBeforeOtherExtensions) {
    issue();
    const std::string hello = comeBack();
    // The ticket is the last extension of the hello, so the rest of the string is the ticket. The
    // test can then put other extensions in front of it.
    const std::string ticket = hello.substr(hello.find("0023"));
    server.settings().serverNameKeyMap.add("b", "two");
    // The ticket's session holds the name "a.b.c". If it were opened in its turn, it would
    // overwrite "b" and the encrypt-then-MAC choice, which stand before it.
    EXPECT_EQ(server.answer(block("00000006000400000162"
                                  "00160000" +
                                  ticket)),
              block("00000000"
                    "00160000"
                    "00230000"));
    EXPECT_TRUE(server.session().serverNameAcknowledged == text("b"));
    EXPECT_TRUE(server.session().encryptThenMac);
}

TEST_F(Tickets, ThoseThatDoNotCountLeaveNothingBehind) {
    issue();
    const std::string hello = comeBack();
    std::string damaged = hello;
    damaged.back() ^= 1;
    EXPECT_EQ(server.answer(damaged), "") << "no ticket is promised";
    EXPECT_TRUE(server.session().newSession && server.session().peerCertificate.empty());

    // The ticket is intact this time, but its digest belongs to the certificate of the former key.
    server.shp().localKeyRecord = server.shp().context->GetKeyByLabel("two", true);
    EXPECT_NE(server.answer(hello), "");
    EXPECT_TRUE(server.session().newSession) << "the own certificate has changed";
    EXPECT_TRUE(server.session().peerCertificate.empty() && server.session().masterSecret.empty());
}

TEST_F(Tickets, ServerWithoutOneSaysSo) {
    server.shp().write.cipherSpec.Kea = CipherSpec::ECDHE_RSA;  // the handshake before this one; after ephemeral keys, there is no ticket
    ASSERT_GT(server.protocol->SendNewSessionTicket(), 0);
    // Six bytes of body: four for the lifetime and two for a ticket length of zero. The message
    // has to come because the server promised one.
    EXPECT_EQ(server.takeSentMessage(), "04000006000000000000");
    client.giveMessage(newSessionTicket, hex("000000000000"));
    EXPECT_EQ(client.protocol->RcvNewSessionTicket(), 0);
    EXPECT_TRUE(client.session().ticket.empty());
    EXPECT_FALSE(client.session().ticketSession);
}

TEST_F(Tickets, KeyExchangesThatGetOne) {
    using enum CipherSpec::KeaKind;
    // The first flag applies while tickets after ephemeral key exchanges are switched off, the
    // second while they are allowed. ECDHE_PSK gets an empty ticket in both cases.
    const struct {
        std::uint32_t kea;
        bool plainly, withEphemeralAllowed;
    } tests[] = {{RSA, true, true},        {PSK, true, true},          {DHE_RSA, false, true},   {DHE_PSK, false, true},
                 {ECDHE_RSA, false, true}, {ECDHE_ECDSA, false, true}, {ECDHE_PSK, false, false}};
    for (const auto& test : tests) {
        for (const bool allowed : {false, true}) {
            server.shp().write.cipherSpec.Kea = test.kea;
            server.environment->sessions->sessionTicketEphemeral = allowed;
            ASSERT_GT(server.protocol->SendNewSessionTicket(), 0);
            EXPECT_EQ(server.takeSentMessage() != "04000006000000000000", allowed ? test.withEphemeralAllowed : test.plainly) << test.kea;
        }
    }
}

TEST_F(Tickets, ClientKeepsWhatFitsAndWasPromised) {
    // The limit covers the whole body and not just the ticket: 4 + 2 + 4 = 10 bytes fit, 4 + 2 + 5
    // = 11 do not. A ticket that is too large is dropped without an error.
    client.environment->sessions->sessionTicketMaxSize = 10;
    for (const bool fits : {true, false}) {
        client.session().ticket.clear();
        client.giveMessage(newSessionTicket, hex(fits ? "00000064000401020304" : "0000006400050102030405"));
        EXPECT_EQ(client.protocol->RcvNewSessionTicket(), 0);
        EXPECT_EQ(client.session().ticket.empty(), !fits);
    }
    // Claims 255 bytes of ticket, but none follow.
    client.giveMessage(newSessionTicket, hex("0000006400FF"));
    EXPECT_EQ(client.refused([&] { client.protocol->RcvNewSessionTicket(); }), "50 -10011");
    // A new handshake forgets the promise, so a ticket that was fine before is now refused.
    client.startHandshake();
    client.giveMessage(newSessionTicket, hex("00000064000401020304"));
    EXPECT_EQ(client.refused([&] { client.protocol->RcvNewSessionTicket(); }), "40 -10011");
}

}  // namespace
