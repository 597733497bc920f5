// pre_shared_key on both sides: when a ticket resumes a session, and that nothing else does.

#include "session/sessioncache.h"
#include "state/environment/sessions.h"
#include "tls13/extensions/side.h"

namespace {

// Every test starts where SetUp ends: one full handshake is done, the client holds a ticket from
// it, and both sides are connected anew. The next hello of the client is therefore the first one
// that can offer the ticket.
class Tickets : public Hellos {
protected:
    void SetUp() override {
        // Without this handshake there is no session to issue a ticket for. A fatal failure in
        // SetUp makes the framework skip the body of the test.
        ASSERT_EQ(exchange(), accepted);
        issueTicket();
        reconnect();
    }
    // Changes the stored ticket that the next connection will offer.
    template <class Change>
    void changeKeptTicket(Change change) {
        ZvtSSLSession& session = *client.shp().session;
        // Peek is given nothing but the session, so the version must be set before the lookup.
        // What it finds, including the ticket, lands in the same object.
        session.majorVersion = 3;
        // A failure here ends this helper but not the calling test, which goes on with the ticket
        // unchanged.
        ASSERT_TRUE(client.context->sidCacheManager->Peek(session));
        TLSV13ClientSideNewSessionTicket store;
        // The ticket is wrapped twice: session.ticket encodes a store, and an entry of the store
        // holds the raw message of the server next to the client's own notes, such as the time of
        // receipt. The parsed ticket is a copy. A change to it is lost unless the callback writes
        // it back into the entry, while changes to the entry itself are kept by encode().
        store.decode(session.ticket);
        TLSV13NewSessionTicket ticket;
        readBody(store.entries.at(0).newSessionTicket, ticket);
        change(store.entries.at(0), ticket);
        session.ticket = store.encode();
        // The steps must stay in this order: encode the store, put the session back into the
        // cache, then reconnect, so that the next hello is built from the changed entry.
        client.context->sidCacheManager->Replace(session);
        reconnect();
    }
    // Both ends must agree that the session is an old one. A false result means that at least one
    // of them started a new session.
    bool isResumed() { return !client.shp().session->newSession && !server.shp().session->newSession; }
};

using Offer = TLSV13Extension_PreSharedKey_ClientHello;

// Changes the ticket in a hello. The binder does not fit the changed hello.
template <class Change>
TLSV13Handshake changeOffer(const TLSV13Handshake& message, Change change) {
    return changeHello(message, [&](TLSV13ExtensionList& list) {
        Offer offer;
        offer.assign(*list.find(ExtensionType::preSharedKey));
        change(offer);
        // This removes whatever stands last, which is the old offer only because TLS 1.3 requires
        // pre_shared_key to be the last extension of a ClientHello. The changed offer goes back to
        // the same place.
        list.erase(list.count() - 1);
        list.addChild(std::move(offer));
    });
}

}  // namespace

TEST_F(Tickets, bringTheSessionBack) {
    // A leftover that must be gone after the handshake: the resumed session has to replace what
    // stood in the new one, or a server would report a peer that this session never had.
    server.shp().session->peerCertificate = ZVTBuffer(text("nobody yet"));
    ASSERT_EQ(exchange(), accepted);
    EXPECT_TRUE(isResumed());
    EXPECT_TRUE(server.shp().session->peerCertificate.empty());
    // The key share (51) next to the chosen ticket (41) shows that a resumption still makes a
    // fresh key exchange.
    EXPECT_EQ(typesOf(server.processor->getHellos().serverHello.extensions.list), (std::vector<unsigned>{43, 41, 51}));
    // The binders cover the hello up to the place where they start, so the offer (41) has to come
    // last.
    EXPECT_EQ(typesOf(client.processor->getHellos().clientHello.extensions.list).back(), 41U);
}

// Some clients accept only short nonces, so the server sends one of 8 bytes. But clients may still have tickets from older servers with the same key,
// and these used the whole IV as the nonce.
TEST_F(Tickets, comeWithAShortNonceAndTakeALongOne) {
    changeKeptTicket([](auto& entry, TLSV13NewSessionTicket& ticket) {
        EXPECT_EQ(ticket.ticket_nonce.length, 8U);
        // Imitates an older server: the first 12 bytes of the ticket become its nonce. The
        // resumption key is derived from the nonce, so this resumes only if the server accepts the
        // long form besides its own 8 bytes.
        ticket.ticket_nonce.setValue(ZVTBuffer(ZVTASNCBuffer(ticket.ticket.getValue()).sub(0, 12)));
        writeBody(entry.newSessionTicket, HandshakeType::newSessionTicket, ticket);
    });
    ASSERT_EQ(exchange(), accepted);
    EXPECT_TRUE(isResumed());
}

// The age of a ticket from the future would be negative, so the client must send 0.
TEST_F(Tickets, fromALaterDateAreNew) {
    unsigned mask = 0;
    changeKeptTicket([&](auto& entry, TLSV13NewSessionTicket& ticket) {
        // With a receipt time 5000 seconds ahead, the computed age would be about -5000 seconds.
        // The client sends age plus ticket_age_add, so an age of 0 must show up as exactly the
        // mask.
        entry.receivedSeconds.set(entry.receivedSeconds.get() + 5000);
        mask = ticket.ticket_age_add.get();
    });
    ASSERT_EQ(exchange(), accepted);
    Offer offer;
    offer.assign(*client.processor->getHellos().clientHello.extensions.list.find(ExtensionType::preSharedKey));
    EXPECT_EQ(offer.identities.at(0).obfuscated_ticket_age.get(), mask);
}

TEST_F(Tickets, surviveARetry) {
    // An empty key share forces the server to ask for a second hello. The ticket must survive
    // that, with a binder that also covers the retry.
    client.settings().sendEmptyKeyShare = true;
    ASSERT_EQ(exchange(), accepted);
    EXPECT_TRUE(isResumed());
}

TEST_F(Tickets, withForwardSecrecyNameASessionInTheCache) {
    server.environment->sessions->ticketForwardSecrecy = true;
    ASSERT_EQ(exchange(), accepted);
    EXPECT_FALSE(isResumed());  // the ticket was issued in the other form
    // Two tickets come from one connection, and another follows after each resumption. So tickets
    // that were issued by resumed sessions are in play as well.
    issueTicket();
    issueTicket();
    for (int i = 0; i < 3; ++i) {
        reconnect();
        ASSERT_EQ(exchange(), accepted);
        EXPECT_TRUE(isResumed()) << i;
        issueTicket();
    }
}

TEST_F(Tickets, thatAreForOneUseResumeOnce) {
    server.environment->sessions->ticketForwardSecrecy = server.environment->sessions->ticketNoReuse = true;
    // This handshake is a full one, because the ticket from SetUp has the other form. It is needed
    // to get a ticket that was issued under both settings.
    ASSERT_EQ(exchange(), accepted);
    issueTicket();
    reconnect();
    ASSERT_EQ(exchange(), accepted);
    EXPECT_TRUE(isResumed());
    reconnect();  // the client has no newer ticket, and offers the same one again
    ASSERT_EQ(exchange(), accepted);
    EXPECT_FALSE(isResumed());
}

TEST_F(Tickets, thatAClientOffersOnceLeaveItsStore) {
    client.environment->sessions->ticketNoReuse = true;
    ASSERT_EQ(exchange(), accepted);
    EXPECT_TRUE(isResumed());
    reconnect();
    ASSERT_EQ(exchange(), accepted);
    EXPECT_FALSE(isResumed());
    // The missing extension proves that the client made no offer. Without this check, a server
    // that declined the ticket would look the same.
    EXPECT_EQ(client.processor->getHellos().clientHello.extensions.list.find(ExtensionType::preSharedKey), nullptr);
}

// Any fault of a resumption leads to a full handshake.
TEST_F(Tickets, thatDoNotFitMeanAFullHandshake) {
    // Each row spoils one thing on the server. The row "nothing" is the control: the same steps
    // without a fault must resume. The two rows about a required certificate differ only in
    // allowUnauthenticatedResume, which alone decides between a full handshake and a resumption.
    const struct {
        const char* name;
        bool isResumed;
        void (*prepare)(Side& server);
    } cases[] = {
        {"key gone", false, [](Side& side) { side.environment->sessions->ticketKeys.key = side.environment->sessions->ticketKeys.previousKey = {}; }},
        {"another certificate", false, [](Side& side) { side.shp().localKeyRecord = side.context->GetKeyByLabel("rsa", true); }},
        {"a certificate is required", false, [](Side& side) { side.shp().clientAuthRequired = true; }},
        {"or not quite", true, [](Side& side) { side.shp().clientAuthRequired = side.settings().allowUnauthenticatedResume = true; }},
        {"nothing", true, [](Side&) {}},
        {"the other kind of tickets", false, [](Side& side) { side.environment->sessions->ticketForwardSecrecy = true; }},
    };
    for (const auto& [name, expected, prepare] : cases) {
        SCOPED_TRACE(name);
        // Drops what the previous row left in the client's cache, so that this row begins with a
        // new session and its own ticket.
        client.context->sidCacheManager->Delete(*client.shp().session);
        reconnect();
        ASSERT_EQ(exchange(), accepted);
        issueTicket();
        reconnect();
        // The fault comes after the ticket was issued and the connection renewed, so it meets a
        // ticket that would otherwise resume.
        prepare(server);
        EXPECT_EQ(exchange(), accepted);
        EXPECT_EQ(isResumed(), expected);
    }
}

TEST_F(Tickets, thatAreDeclinedTakeTheirHostAlong) {
    ZvtSSLSession& session = *client.shp().session;
    session.majorVersion = 3;
    ASSERT_TRUE(client.context->sidCacheManager->Peek(session));
    // Plants a host name in the stored session. Once the server has lost its keys and declines the
    // ticket, the client must not carry this name over into the new session.
    session.serverNameAcknowledged = ZVTBuffer(text("localhost"));
    client.context->sidCacheManager->Replace(session);
    reconnect();
    server.environment->sessions->ticketKeys.key = server.environment->sessions->ticketKeys.previousKey = {};
    ASSERT_EQ(exchange(), accepted);
    EXPECT_FALSE(isResumed());
    EXPECT_TRUE(client.shp().session->serverNameAcknowledged.empty());
}

TEST_F(Tickets, countOnlyWithTheirBinder) {
    const TLSV13Handshake hello = client.send<tls13ClientHello>();
    const TLSV13Handshake replayed = changeOffer(hello, [](Offer& offer) {
        auto& binder = offer.binders[0].binder.value;
        // Flipping one bit keeps all lengths as they were, so nothing but the value of the binder
        // is wrong.
        binder.assignAt(0, static_cast<unsigned char>(binder[0] ^ 1));
    });
    EXPECT_EQ(server.receive<tls13ClientHello>(replayed), accepted);
    EXPECT_TRUE(server.shp().session->newSession);

    // Only the server starts over, and it gets the untouched hello. That this one resumes shows
    // that the flipped bit alone made the difference.
    server.connect();
    EXPECT_EQ(server.receive<tls13ClientHello>(hello), accepted);
    EXPECT_FALSE(server.shp().session->newSession);
}

TEST_F(Tickets, areTriedInTheClientsOrder) {
    const auto offerBehind = [&](unsigned strangers) {
        reconnect();
        TLSV13Handshake hello;
        tls13ClientHello(client.processor.get(), &client.shp()).encode(hello);
        hello = changeOffer(hello, [&](Offer& offer) {
            Offer::PskIdentity stranger = offer.identities[0];
            stranger.identity.setValue(text("no ticket of this server"));
            offer.identities.insert(offer.identities.begin(), strangers, stranger);
            // A hello needs as many binders as identities. The copies are placeholders, and
            // bindersEncode below replaces them once the list of identities is final, since the
            // binders cover that list.
            offer.binders.resize(strangers + 1, offer.binders[0]);
        });
        client.processor->d_cryptoProcessor->bindersEncode(hello);
        EXPECT_EQ(server.receive<tls13ClientHello>(hello), accepted);
    };
    offerBehind(1);
    EXPECT_FALSE(server.shp().session->newSession);
    EXPECT_EQ(server.processor->d_selectedIdentity, 1);
    // Identities are counted from 0. Behind one stranger the real ticket has index 1 and is found;
    // behind eight it has index 8, is the ninth, and is no longer tried.
    offerBehind(8);
    EXPECT_TRUE(server.shp().session->newSession) << "a server tries only the first eight tickets";
}

TEST_F(Tickets, vanishWhenTheRetryNeedsAnotherHash) {
    client.settings().sendEmptyKeyShare = true;
    ASSERT_EQ(server.receive<tls13ClientHello>(client.send<tls13ClientHello>()), asksForRetry);
    EXPECT_FALSE(server.shp().session->newSession);
    ASSERT_EQ(client.receive<tls13HelloRetryRequest>(server.send<tls13HelloRetryRequest>()), accepted);
    const TLSV13Handshake second = changeHello(client.send<tls13ClientHelloRetry>(), [](TLSV13ExtensionList& list) {
        // Removes the offer, which stands last, and the extension in front of it. This is the
        // hello of a client whose ticket does not fit the hash that the server chose.
        list.erase(list.count() - 1);
        list.erase(list.count() - 1);
    });
    EXPECT_EQ(server.receive<tls13ClientHelloRetry>(second), accepted);
    EXPECT_TRUE(server.shp().session->newSession);
    // The server had already accepted the ticket from the first hello. Nothing of it may stay
    // behind in the key schedule of what is now a full handshake.
    EXPECT_TRUE(server.processor->d_cryptoProcessor->keySchedule.resumptionBinderKey.empty());
}

TEST_F(Tickets, leaveTheirModesInTheSecondHello) {
    client.settings().sendEmptyKeyShare = client.environment->sessions->ticketNoReuse = true;  // the first hello uses up the only ticket
    ASSERT_EQ(exchange(), accepted);
    TLSV13ExtensionList& second = client.processor->getHellos().clientHello.extensions.list;
    EXPECT_EQ(second.find(ExtensionType::preSharedKey), nullptr);
    EXPECT_NE(second.find(ExtensionType::pskKeyExchangeModes), nullptr);
}

TEST_F(Tickets, needAKeyExchange) {
    const TLSV13Handshake hello = changeHello(client.send<tls13ClientHello>(), [](TLSV13ExtensionList& list) {
        // One byte of length and the mode 0, which stands for a resumption by the ticket alone,
        // without a key exchange. The server must refuse the hello, not resume from it.
        list.find(ExtensionType::pskKeyExchangeModes)->extension_data.setValue(hex("0100"));
    });
    EXPECT_EQ(server.receive<tls13ClientHello>(hello), 109);
}
