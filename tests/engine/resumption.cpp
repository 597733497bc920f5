// A resumption gives only what was proved, for as long as that is valid. In these tests, peers return with sessions that have ended, or that belong
// to someone else.

#include <condition_variable>
#include <future>
#include <list>
#include <map>
#include <mutex>

#include "cms/base/clock.h"
#include "codec/tls13/messages.h"
#include "engine/formersessions.h"
#include "engine/line.h"
#include "session/sessioncache.h"
#include "session/sessionrecord.h"
#include "session/ticket.h"
#include "session/tls13ticket.h"
#include "state/context.h"
#include "state/environment/chains.h"
#include "state/environment/hellos.h"
#include "state/environment/sessions.h"
#include "support/clock.h"
#include "support/endpoint.h"
#include "support/memoryend.h"
#include "support/process.h"

namespace resumption {
namespace {

// Makes a certificate at the first use of a name and returns the same one from then on, so that
// tests can compare it with what a peer has seen. The certificate ends after one day. References
// stay valid when more names are added, because a map does not move its elements.
const pki::Identity& person(const std::string& name) {
    static std::map<std::string, pki::Identity> known;
    if (!known.contains(name))
        known.emplace(name, pki::makeLeaf(name, root(), {.toDays = 1}));
    return known.at(name);
}
std::string keysOf(const std::string& name) {
    return pki::keyring({{person(name), "own"}}, {root()});
}

const Settings common{{ZVT_PROTOCOL_TLSV12, 1}, {ZVT_CLIENT_DEFAULT_CERT_ENABLE, 1}};
// The ways differ in where the session is kept between two visits. Here TLS 1.3 is off and no
// ticket is enabled, so the server looks up an ID in its cache. The sealed tickets of TLS 1.2 and
// TLS 1.3 bring the session along, while a naming ticket again leads to the server's cache.
const Settings byId = common + Settings{{ZVT_PROTOCOL_TLSV13, 0}};
const Settings byTicket = byId + Settings{{ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, 1}};
const Settings bySealedTicket = common + Settings{{ZVT_PROTOCOL_TLSV13, 1}, {ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE, 1}};
const Settings byNamingTicket = bySealedTicket + Settings{{ZVT_SSL_EXTN_SESSIONTICKET_FORWARDSECRECY, 1}};
const Settings byOneTimeTicket = bySealedTicket + Settings{{ZVT_SSL_EXTN_SESSIONTICKET_NOREUSE, 1}};

// The tests reach through the handle into the library's own structures, to read the end of a
// session or to alter timeouts, keys and caches. The reference does not keep the environment open.
EnvironmentHandle& inside(const Environment& environment) {
    return *HandleRegistry::instance().environment(environment.handle);
}
SSLHandle& engineOf(const Connection& connection) {
    return *HandleRegistry::instance().connection(connection.handle)->sslHandle;
}

// Both ends after their handshake.
struct Visit {
    // Must stay before the two connections, which take their descriptors from it: members are
    // initialised in the order of their declaration.
    std::pair<int, int> sockets = socketPair();
    Connection server, client;
    int serverCode = -1, clientCode = -1;

    // The client names its peer, because without a name it keeps no session for later connections.
    // The settings in ofClient follow the name, so a test can put another in its place, as
    // OutlivesNoTicketKey does.
    Visit(const Environment& serverSide, const Environment& clientSide, const Settings& ofServer = {}, const Settings& ofClient = {})
        : server(serverSide, sockets.first, ofServer), client(clientSide, sockets.second, Settings{{ZVT_PEER_ID, std::string("server")}} + ofClient) {
        std::thread other([&] { serverCode = shakeHands(server); });
        clientCode = shakeHands(client);
        other.join();
    }
    // The shutdown after a failure releases the other end from its wait, so that the join in the
    // constructor returns.
    static int shakeHands(Connection& end) {
        const int code = end.handshake();
        if (code != 0)
            ::shutdown(end.fd, SHUT_RDWR);
        return code;
    }

    // Transfers data in both directions, so that tickets arrive and unfinished operations are completed. The client may begin with an operation.
    void talk(int operation = 0) {
        // Both ends take two turns. The server meets the client's operation in its first read, and
        // the client meets the server's tickets, requests and handshake messages in its own reads.
        // The second turn leaves room for an answer to those.
        std::thread other([&] {
            EXPECT_EQ(server.read(1), "a");
            EXPECT_OK(server.write("b"));
            EXPECT_EQ(server.read(1), "c");
            EXPECT_OK(server.write("d"));
        });
        if (operation != 0) {
            EXPECT_OK(zvt_secure_soc_misc(client.handle, operation));
        }
        EXPECT_OK(client.write("a"));
        EXPECT_EQ(client.read(1), "b");
        EXPECT_OK(client.write("c"));
        EXPECT_EQ(client.read(1), "d");
        other.join();
    }
    // Asks the server's connection about its latest handshake, so after a renegotiation the answer
    // is about that one and no longer about the first.
    std::string kind() const { return getEnum(server.handle, ZVT_SID_FIRST) == ZVT_SID_NOT_FIRST ? "resumed" : "full"; }
    // A failure returns both codes as text, so a comparison with "full" or "resumed" fails and
    // shows them. After a success, talk comes first: in TLS 1.3 the tickets follow the handshake,
    // and the client has to read them before it can resume.
    std::string finish() {
        if (serverCode != 0 || clientCode != 0)
            return "server " + std::to_string(serverCode) + ", client " + std::to_string(clientCode);
        talk();
        return kind();
    }
};

// The client's certificate, as the server knows it.
ZVTString peerOf(const Visit& visit) {
    // Empty if the client has shown no certificate. Several tests rely on this.
    return ZVTString(ZVTASNCBuffer(engineOf(visit.server).session->peerCertificate));
}

// The environments stay open between visits, and with them the caches and ticket keys, so one
// visit can resume what another has left. Unless told otherwise, the server asks clients for a
// certificate.
struct World {
    Environment server, client;
    explicit World(const Settings& settings, int serverType = ZVT_SERVER_SESSION_WITH_CL_AUTH)
        : server(serverType, keysOf("one.example"), settings), client(ZVT_CLIENT_SESSION, keysOf("alice"), settings) {}

    std::string visit(const Settings& ofServer = {}, const Settings& ofClient = {}) const {
        return Visit(server, client, ofServer, ofClient).finish();
    }
    ZVTSIDCacheManager& clientCache() const { return *inside(client).securityContext->sidCacheManager; }
    // The client will offer this session next time, whatever has happened to it since.
    void offer(ZvtSSLSession session) const {
        // The session was passed by value, so the caller's copy keeps its flag.
        session.newSession = false;
        clientCache().Replace(session);
    }
};

// The flag needsServerCache is true if the server must find the session in its own cache. Where it
// is false, the ticket brings the whole session along, and tests expect a different result once
// the cache or the ticket key has changed.
struct Way {
    const char* name;
    const Settings* settings;
    bool needsServerCache;
};
// Each test runs once for each way in the list below, with a World of its own. Tickets for one use
// are left to the tests for TLS 1.3 further down.
class EveryResumption : public testing::TestWithParam<Way> {
protected:
    World world{*GetParam().settings};
};
INSTANTIATE_TEST_SUITE_P(, EveryResumption,
                         testing::Values(Way{"Id", &byId, true}, Way{"Ticket", &byTicket, false}, Way{"SealedTicket", &bySealedTicket, false},
                                         Way{"NamingTicket", &byNamingTicket, true}),
                         [](const auto& test) { return test.param.name; });

TEST_P(EveryResumption, TellsWhichNameThePeerBears) {
    // A resumed handshake brings no certificate, so the client must match the name it expects now
    // with the certificate from the full handshake. With one.example it finds the name, with
    // two.example it finds none although the visit resumes, and with the pinned chain it reports
    // the name of the pin.
    Visit first(world.server, world.client);
    ASSERT_EQ(first.finish(), "full");
    const Settings pin{{ZVT_HOST_PIN_URI_REFID, std::string("pinned")}, {ZVT_HOST_PIN_CERT_CHAIN, getText(first.client.handle, ZVT_PEER_CERT_CHAIN)}};
    const std::pair<Settings, std::string> cases[] = {{{{ZVT_HOST_URI_REFID, std::string("one.example")}}, "one.example"},
                                                      {{{ZVT_HOST_URI_REFID, std::string("two.example")}}, ""},
                                                      {pin, "pinned"}};
    for (const auto& [expectation, answer] : cases) {
        Visit visit(world.server, world.client, {}, expectation);
        ASSERT_EQ(visit.finish(), "resumed");
        EXPECT_EQ(getText(visit.client.handle, ZVT_HOST_MATCHED_ID), answer);
    }
}

TEST_P(EveryResumption, NeedsItsSuiteInTheOwnList) {
    // Names one suite for TLS 1.2 and one for TLS 1.3, so that the same lists serve every way.
    const auto only = [](const char* older, const char* newer) {
        return Settings{{ZVT_TLSV12_CIPHER_SPECS_EX, older}, {ZVT_TLSV13_CIPHER_SPECS_EX, newer}};
    };
    const Settings weak = only("TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256", "TLS_AES_128_GCM_SHA256");
    const Settings strong = only("TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384", "TLS_AES_256_GCM_SHA384");
    ASSERT_EQ(world.visit(weak, weak), "full");
    // The cache holds a session with AES-128, which a server with only AES-256 must not resume.
    // This visit leaves a session with AES-256, which the client with the weak list cannot use in
    // the next visit. That one leaves a session with AES-128 again, so the last visit resumes.
    EXPECT_EQ(world.visit(strong, {}), "full");
    EXPECT_EQ(world.visit({}, weak), "full");
    EXPECT_EQ(world.visit({}, weak), "resumed");
}

TEST_P(EveryResumption, KeepsTheEndThatTheFullHandshakeSet) {
    constexpr int timeout = 250;  // less than the life of a ticket
    World brief(*GetParam().settings + Settings{{ZVT_V3_SESSION_TIMEOUT, timeout}});
    Visit first(brief.server, brief.client);
    ASSERT_EQ(first.finish(), "full");
    const std::int64_t ends[] = {engineOf(first.server).session->expiryTime, engineOf(first.client).session->expiryTime};
    // If a resumption counted its time afresh, the second visit would set an end 500 seconds
    // ahead, and the comparisons below would fail.
    inside(brief.server).sessions->sslv3SessionTimeout = inside(brief.client).sessions->sslv3SessionTimeout =
        2 * timeout;  // same effect as a later clock
    Visit second(brief.server, brief.client);
    ASSERT_EQ(second.finish(), "resumed");
    EXPECT_EQ(engineOf(second.server).session->expiryTime, ends[0]);
    EXPECT_EQ(engineOf(second.client).session->expiryTime, ends[1]);
    // Shows that the ends come from the timeout of 250 seconds and not from the certificates,
    // which are valid for a day.
    for (const std::int64_t end : ends)
        EXPECT_LE(end, ZVTClock::getSteadyTime() + timeout);
}

TEST_P(EveryResumption, EndsWithItsTime) {
    inside(world.server).sessions->sslv3SessionTimeout = -1;  // sessions expire at once
    ASSERT_EQ(world.visit(), "full");
    EXPECT_EQ(world.visit(), "full");
}

// A ticket contains the date of its end. After the clock has been set back, this date would prolong the session, so the ticket is refused.
TEST_P(EveryResumption, EndsWithItsAgeThoughTheClockWasSetBack) {
    const ClockStandIn clock;
    World brief(*GetParam().settings + Settings{{ZVT_V3_SESSION_TIMEOUT, 250}});
    ASSERT_EQ(brief.visit(), "full");
    // The clock goes back by 5000 seconds. A server that uses its own cache still resumes. A
    // ticket with a date is refused, but this full handshake brings a new one, so the third visit
    // resumes in every way. Then 251 seconds pass, one more than the timeout, and every session
    // has ended.
    clock.set(-5000);
    EXPECT_EQ(brief.visit(), GetParam().needsServerCache ? "resumed" : "full");
    EXPECT_EQ(brief.visit(), "resumed");
    clock.pass(251);
    EXPECT_EQ(brief.visit(), "full");
}

TEST_P(EveryResumption, EndsWithThePeersCertificate) {
    Visit first(world.server, world.client);
    ASSERT_EQ(first.finish(), "full");
    ZvtSSLSession session = *engineOf(first.client).session;
    // The client's record now holds a certificate that was valid from nine days ago until
    // yesterday. The session itself still has time left, so only the certificate can be the reason
    // for the full handshake.
    session.peerCertificate = ZVTBuffer(text(pki::makeLeaf("one.example", root(), {.fromDays = -9, .toDays = -1}).der()));
    world.offer(session);
    EXPECT_EQ(world.visit(), "full");

    World patient(*GetParam().settings);
    // Ten days are longer than the single day for which alice's certificate is valid. The server
    // must therefore shorten the session to the end of the certificate, which the last line
    // checks.
    inside(patient.server).sessions->sslv3SessionTimeout = 10 * 86400;
    Visit visit(patient.server, patient.client);
    ASSERT_EQ(visit.finish(), "full");
    const ZvtSSLSession& ofServer = *engineOf(visit.server).session;
    EXPECT_EQ(ofServer.expiryTime, ZVTASNx509Certificate(ofServer.peerCertificate).notAfter().getSeconds());
}

TEST_P(EveryResumption, StaysEndedOnAClient) {
    for (const int operation : {ZVT_SOC_INVALIDATE_SESSION, ZVT_SOC_FORGET_SESSION}) {
        // Without the first talk, the client has read nothing since its handshake, and the tickets
        // of TLS 1.3 reach it only after the session was ended. They must not bring it back. All
        // rounds share one World, so "full" at the start of a round also shows that the round
        // before left nothing.
        for (const bool hasTickets : {false, true}) {
            Visit visit(world.server, world.client);
            EXPECT_EQ(visit.kind(), "full") << operation;
            if (hasTickets)
                visit.talk();
            visit.talk(operation);
            // A renegotiation must not put the ended session back into the cache either.
            visit.talk(ZVT_SOC_RENEGOTIATE);
            EXPECT_EQ(zvt_secure_soc_misc(visit.client.handle, ZVT_SOC_IS_SESSION_CACHED), ZVT_INVALID_SESSION) << operation;
        }
    }
    EXPECT_EQ(world.visit(), "full");
}

TEST_P(EveryResumption, StaysEndedInAServersCache) {
    for (const int operation : {ZVT_SOC_INVALIDATE_SESSION, ZVT_SOC_FORGET_SESSION}) {
        Visit visit(world.server, world.client);
        visit.talk();
        // Copied before the server ends the session, so that the client can offer it later
        // whatever happens to its own cache.
        const ZvtSSLSession kept = *engineOf(visit.client).session;
        EXPECT_OK(zvt_secure_soc_misc(visit.server.handle, operation));
        visit.talk(ZVT_SOC_RENEGOTIATE);  // the client tries to undo its logout
        // A new ticket would give the client another way back into the ended session, so the
        // server must decline to send one.
        EXPECT_NE(zvt_secure_soc_misc(visit.server.handle, ZVT_SOC_SEND_TICKET), 0);
        world.offer(kept);
        // The server can only remove what it keeps itself. With an ID or a naming ticket, nothing
        // is found and the handshake is full. A ticket that contains the session does not depend
        // on the cache and still resumes.
        EXPECT_EQ(world.visit(), GetParam().needsServerCache ? "full" : "resumed") << operation;
    }
}

TEST_P(EveryResumption, OutlivesNoTicketKey) {
    Visit first(world.server, world.client);
    ASSERT_EQ(first.finish(), "full");
    TicketKeys& keys = inside(world.server).sessions->ticketKeys;
    // Three lifetimes past its end, the key must no longer open tickets. One second past the end
    // would not be enough: KeepsTheRenewedTicket expects the server to resume then.
    keys.keyExpiry = ZVTClock::getSteadyTime() - 3 * keys.keyLifetime;
    // This visit uses another peer ID, so the client's session for "server" stays as it is and is
    // offered in the next visit. Ways that use the server's cache do not need the lost key.
    EXPECT_EQ(world.visit({}, {{ZVT_PEER_ID, std::string("other")}}), "full");  // its ticket is sealed with a new key
    EXPECT_EQ(world.visit(), GetParam().needsServerCache ? "resumed" : "full");
}

// Answers the client's hello in place of its server, and then cuts the connection.
void answerHello(
    const Environment& client, std::string_view answer, const std::function<void()>& meanwhile = [] {}) {
    const auto [near, far] = socketPair();
    Connection connection(client, near, {{ZVT_PEER_ID, std::string("server")}});
    std::thread other([&, far = far] {
        char hello[20000];
        EXPECT_GT(::read(far, hello, sizeof hello), 0);
        // At this point the client has sent its hello, with the session it offers, and has not yet
        // got an answer.
        meanwhile();
        EXPECT_EQ(::write(far, answer.data(), answer.size()), static_cast<ssize_t>(answer.size()));
        ::shutdown(far, SHUT_RDWR);
    });
    EXPECT_NE(connection.handshake(), 0);
    other.join();
    ::close(far);
}
// An alert record with the version 3.3 and a length of 2: fatal, internal_error (80). The size of
// 7 is given because the text contains a zero byte, at which the string would otherwise end.
constexpr std::string_view internalError("\x15\x03\x03\0\2\2\x50", 7);

TEST_P(EveryResumption, EndsWithARefusalAndWithNothingLess) {
    ASSERT_EQ(world.visit(), "full");
    // A cut without an answer may have nothing to do with the session, so one of them does not
    // cost the client its session.
    answerHello(world.client, "");
    EXPECT_EQ(world.visit(), "resumed");
    // An alert in reply to the offer does. The next visit is full and leaves a new session, which
    // the visit after it resumes.
    answerHello(world.client, internalError);
    EXPECT_EQ(world.visit(), "full");
    EXPECT_EQ(world.visit(), "resumed");
}

// A server or a middlebox that cannot cope with resumptions may just stay silent. If the client offered its session for ever, it would never get
// through.
TEST_P(EveryResumption, EndsWhenTwoOffersInARowGetNoAnswer) {
    // With this setting, a handshake returns ZVT_EVENT_IO_WANT_READ instead of waiting for input.
    // So a test can give up an attempt to which no answer has come.
    const World patient(*GetParam().settings + Settings{{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const auto cutOff = [](const World& at) { answerHello(at.client, ""); };
    const ClockStandIn clock;
    // Starts a handshake whose hello nobody answers, lets the given number of seconds pass on the
    // replaced clock, and closes the connection.
    const auto wait = [](const World& at, int seconds) {
        MemoryEnd end;
        ASSERT_OK(end.open(at.client.handle));
        ASSERT_OK((Setting{ZVT_PEER_ID, std::string("server")}.apply(end.handle)));
        EXPECT_EQ(end.handshake(), ZVT_EVENT_IO_WANT_READ);
        ClockStandIn::pass(seconds);
        EXPECT_OK(end.close());
    };
    // Two seconds without an answer count as a failure. The loop at the end of the test waits for
    // zero seconds, and those attempts do not count, even three in a row.
    const auto waitInVain = [&](const World& at) { wait(at, 2); };
    const std::pair<const World&, std::function<void(const World&)>> cases[] = {{world, cutOff}, {patient, waitInVain}};
    for (const auto& [at, fail] : cases) {
        ASSERT_EQ(at.visit(), "full");
        for (int i = 0; i < 2; ++i) {  // not two in a row
            fail(at);
            EXPECT_EQ(at.visit(), "resumed");
        }
        // In the loop above, a resumption after each failure starts the count again. Here two
        // failures follow each other directly, so the client drops its session. The next visit is
        // full, and the new session can be resumed.
        fail(at);
        fail(at);
        EXPECT_EQ(at.visit(), "full");
        EXPECT_EQ(at.visit(), "resumed");
    }
    for (int i = 0; i < 3; ++i)  // no failures: the application may begin several connections and keep only one
        wait(patient, 0);
    EXPECT_EQ(patient.visit(), "resumed");
}

TEST_P(EveryResumption, OfANewerSessionOutlivesTheRefusalOfTheOlder) {
    Visit first(world.server, world.client);
    ASSERT_EQ(first.finish(), "full");
    ZvtSSLSession newer = *engineOf(first.client).session;
    // With its own ID this is another session, stored while the offer of the older one is still
    // open. The refusal must remove just the session that was offered, not whatever the client
    // holds for this peer by then.
    newer.sessionId = ZVTBuffer(text("newer"));
    answerHello(world.client, internalError, [&] { world.offer(newer); });
    ZvtSSLSession found = newer;
    EXPECT_TRUE(world.clientCache().Peek(found));
}

// A client that serves several users, each with a key of the same store.
std::string user;
// The library calls this when a server asks for a certificate. An empty user means that the client
// goes on without one. The client's side runs in the thread of the test, so user needs no lock.
int chooseUsersKey(void* soc) {
    return user.empty() ? ZVT_ERROR_NO_CERTIFICATE : zvt_attribute_set_buffer(soc, ZVT_KEYRING_LABEL, user.data(), static_cast<int>(user.size()));
}

TEST_P(EveryResumption, BringsNoUserBackAsAnother) {
    const Environment client(ZVT_CLIENT_SESSION, pki::keyring({{person("alice"), "alice"}, {person("bob"), "bob"}}, {root()}), *GetParam().settings);
    inside(client).chains->clientCertCallback = chooseUsersKey;
    // The order matters, because a row finds the session that the row before has left. Without a
    // label from the start, the client does not know its user when it sends the hello, so the
    // third visit is full although bob has a session. With the label, bob resumes in the fourth.
    // After alice's resumption, bob's first visit is full, since the session at hand is hers.
    const struct {
        std::string user, labelFromTheStart, kind;
    } visits[] = {
        {"alice", "", "full"}, {"bob", "", "full"},   {"bob", "", "full"},           {"bob", "bob", "resumed"}, {"", "", "full"},
        {"", "", "full"},      {"alice", "", "full"}, {"alice", "alice", "resumed"}, {"bob", "bob", "full"},    {"bob", "bob", "resumed"},
    };
    for (const auto& row : visits) {
        SCOPED_TRACE(row.user + " with '" + row.labelFromTheStart + "'");
        user = row.user;
        const Settings label = row.labelFromTheStart.empty() ? Settings{} : Settings{{ZVT_KEYRING_LABEL, row.labelFromTheStart}};
        Visit visit(world.server, client, {}, label);
        EXPECT_EQ(visit.finish(), row.kind);
        // Whatever the kind of handshake, the server must know the user of this visit and no
        // other.
        EXPECT_EQ(peerOf(visit), user.empty() ? "" : person(user).der());
    }
    // If the server asks for no certificate, the application chooses no user, and the session can be resumed.
    const Environment undemanding(ZVT_SERVER_SESSION, keysOf("two.example"), *GetParam().settings);
    for (const char* const kind : {"full", "resumed"})
        EXPECT_EQ(Visit(undemanding, client).finish(), kind);
}

// A connection may change its user. A ticket belongs to the user at the time when it was issued.
TEST_P(EveryResumption, BringsNobodyBackAsTheLaterUserOfItsConnection) {
    if (GetParam().settings != &bySealedTicket && GetParam().settings != &byNamingTicket)
        return;  // only in TLS 1.3 can a server ask for a certificate after the handshake
    const Settings settings = *GetParam().settings + Settings{{ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}};
    const Environment server(ZVT_SERVER_SESSION_WITH_CL_AUTH, keysOf("one.example"), settings);
    const struct {
        const char* name;
        bool isIssuedBeforeTheAnswer, isRead;
        std::string next, kind;
    } rows[] = {
        {"a ticket for bob that nobody has read", false, false, "alice", "resumed"},
        {"a ticket for bob", false, true, "bob", "full"},  // the client cannot tell it from the ticket in the next row
        {"a ticket for alice that comes behind bob's answer", true, true, "bob", "full"},
        {"the same, and alice returns", true, true, "alice", "resumed"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const Environment client(ZVT_CLIENT_SESSION, pki::keyring({{person("alice"), "alice"}, {person("bob"), "bob"}}, {root()}), settings);
        inside(client).chains->clientCertCallback = chooseUsersKey;
        user = "alice";
        Visit first(server, client, {}, {{ZVT_KEYRING_LABEL, user}});
        first.talk();
        user = "bob";
        EXPECT_OK(zvt_secure_soc_misc(first.server.handle, ZVT_SOC_REQUEST_CERTIFICATE));
        // The server issues this ticket while the connection still belongs to alice. The client
        // reads the request first, answers as bob, and only then comes to the ticket.
        if (row.isIssuedBeforeTheAnswer) {
            EXPECT_OK(zvt_secure_soc_misc(first.server.handle, ZVT_SOC_SEND_TICKET));
        }
        first.talk();
        ASSERT_EQ(peerOf(first), person("bob").der());
        if (!row.isIssuedBeforeTheAnswer) {
            EXPECT_OK(zvt_secure_soc_misc(first.server.handle, ZVT_SOC_SEND_TICKET));
        }
        // In the first row, this step is left out, so the client still holds the ticket from the
        // time of alice, and she can resume with it.
        if (row.isRead)
            first.talk();
        user = row.next;
        Visit second(server, client, {}, {{ZVT_KEYRING_LABEL, user}});
        EXPECT_EQ(second.finish(), row.kind);
        // Even where a full handshake replaces the resumption, the server must end up with the
        // certificate of the user who has returned.
        EXPECT_EQ(peerOf(second), person(user).der()) << user;
    }
}

TEST_P(EveryResumption, NeedsAPeerWithAName) {
    // Neither client sets ZVT_PEER_ID. The server writes first, so that the client has read its
    // tickets before it is asked about the cache. The second round shows that the first has left
    // no session behind.
    for (int round = 0; round < 2; ++round) {
        const auto [first, second] = socketPair();
        Connection server(world.server, first), client(world.client, second);
        std::thread other([&server = server] {
            EXPECT_OK(server.handshake());
            EXPECT_OK(server.write("a"));
            EXPECT_EQ(server.read(1), "b");
        });
        EXPECT_OK(client.handshake());
        EXPECT_EQ(getEnum(client.handle, ZVT_SID_FIRST), ZVT_SID_IS_FIRST);
        EXPECT_EQ(client.read(1), "a");
        EXPECT_EQ(zvt_secure_soc_misc(client.handle, ZVT_SOC_IS_SESSION_CACHED), ZVT_INVALID_SESSION);
        EXPECT_OK(client.write("b"));
        other.join();
    }
}

// ---- Sessions of a former version of the library ----

const formerSessions::Former& formerOf(const Way& way) {
    // Finds the row by the address of the settings. Each way in the list of the test suite needs a
    // row here, because the result of the search is used directly.
    const std::pair<const Settings*, const formerSessions::Former*> all[] = {{&byId, &formerSessions::byId},
                                                                             {&byTicket, &formerSessions::byTicket},
                                                                             {&bySealedTicket, &formerSessions::bySealedTicket},
                                                                             {&byNamingTicket, &formerSessions::byNamingTicket}};
    return *std::ranges::find_if(all, [&](const auto& row) { return row.first == way.settings; })->second;
}
ZvtSSLSession readFormer(const char* record) {
    ZvtSSLSession session(false);
    EXPECT_TRUE(decodeSessionRecord(hex(record), session));
    return session;
}
std::int64_t soon() {
    return ZVTClock::getSteadyTime() + 200;
}

// The tickets of the former version have expired since. These functions return them with a later end.
ZVTBuffer prolongOlder(TicketKeys& keys, const ZVTBuffer& body) {
    ZvtSSLSession session(true);
    zvtsslData in{ZVTASNCBuffer(body)}, out;
    // Opens the ticket with the server's keys and fills session from it. This works only if keys
    // holds the key with which the ticket was sealed, which is why the test sets key and name
    // itself.
    sslNewSessionTicket(keys, session).decode(in);
    session.expiryTime = soon();
    sslNewSessionTicket(keys, session).encode(out);
    return out.getBuffer();
}
// The end of the session lies several layers deep: the client's store holds messages, a message
// holds a sealed ticket, and the ticket holds the session record. Each entry is opened down to
// that record, gets a later end, and is put together again from the inside out.
ZVTBuffer prolongSealed(TicketKeys& keys, const ZVTBuffer& stored) {
    TLSV13ClientSideNewSessionTicket store;
    store.decode(stored);
    for (hsSessionTicket& entry : store.entries) {
        TLSV13NewSessionTicket message;
        zvtsslData body{ZVTASNCBuffer(entry.newSessionTicket.hs_body.getValue())}, changed, sealed;
        message.decode(body);
        TLSV13ServerSideNewSessionTicket ticket(keys, false);
        zvtsslData in{ZVTASNCBuffer(message.ticket.getValue())};
        ticket.decode(in);
        ZvtSSLSession session(true);
        EXPECT_TRUE(decodeSessionRecord(ticket.sessionData.getValue(), session));
        session.expiryTime = soon();
        ticket.sessionData.setValue(encodeSessionRecord(session));
        ticket.encode(sealed);
        message.ticket.setValue(sealed.takeBuffer());
        message.encode(changed);
        entry.newSessionTicket.hs_body.setValue(changed.takeBuffer());
        // The header repeats the size of the body, which may have changed when the ticket was
        // sealed again.
        entry.newSessionTicket.length.set(entry.newSessionTicket.hs_body.getValue().getLength());
    }
    return store.encode();
}

TEST_P(EveryResumption, TakesUpSessionsOfAFormerVersion) {
    const formerSessions::Former& former = formerOf(GetParam());
    Settings settings = *GetParam().settings;
    // Where the ticket brings the session along, the server must have the key and the key name
    // under which the recorded ticket was sealed. The other ways find the session in the server's
    // cache, where offer puts it.
    if (!GetParam().needsServerCache)
        settings =
            settings + Settings{{ZVT_SSL_EXTN_SESSIONTICKET_KEY, std::string(64, 'k')}, {ZVT_SSL_EXTN_SESSIONTICKET_NAME, std::string(16, 'n')}};
    const Environment server(ZVT_SERVER_SESSION_WITH_CL_AUTH, formerSessions::serverKeys, settings),
        client(ZVT_CLIENT_SESSION, formerSessions::clientKeys, settings);
    ZvtSSLSession ofServer = readFormer(former.ofServer), ofClient = readFormer(former.ofClient);
    ofServer.newSession = ofClient.newSession = false;
    ofServer.expiryTime = ofClient.expiryTime = soon();
    const auto offer = [&](ZVTBuffer ticket) {
        ofClient.ticket = std::move(ticket);
        // Both records are stored again for each visit, because a visit may replace them.
        inside(server).securityContext->sidCacheManager->Replace(ofServer);
        inside(client).securityContext->sidCacheManager->Replace(ofClient);
        return Visit(server, client).finish();
    };
    const std::string untouched = offer(hex(former.ticket));
    // The end inside the recorded ticket has not been changed, so a full handshake is allowed
    // here. What must not happen is a failed visit, for which finish would return the codes.
    EXPECT_TRUE(untouched == "resumed" || untouched == "full") << untouched;
    TicketKeys& keys = inside(server).sessions->ticketKeys;
    if (GetParam().settings == &byTicket)
        EXPECT_EQ(offer(prolongOlder(keys, hex(former.ticket))), "resumed");
    else if (GetParam().settings == &bySealedTicket)
        EXPECT_EQ(offer(prolongSealed(keys, hex(former.ticket))), "resumed");
    else
        EXPECT_EQ(offer(hex(former.ticket)), "resumed");
}

// The demands of a connection only decide whether it resumes a session: no visit fails.
TEST_P(EveryResumption, IsWhatBothSidesDemand) {
    const Settings cbc{{ZVT_TLSV12_CIPHER_SPECS_EX, "TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA256"}}, none;
    const Settings gcm{{ZVT_TLSV12_CIPHER_SPECS_EX, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256"}};
    const Settings offersEtm{{ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE, 1}}, offersEms{{ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE, 1}};
    const Settings etm = offersEtm + Settings{{ZVT_SSL_EXTN_ENCRYPTTHENMAC_CRITICAL, 1}};
    const Settings ems = offersEms + Settings{{ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CRITICAL, 1}};
    // The server name is passed with a zero byte at its end, which counts as part of the value.
    const Settings otherKey{{ZVT_KEYRING_LABEL, "other"}}, host{{ZVT_SSL_EXTN_SERVERNAME_REQUEST, std::string("one.example") + '\0'}};
    // The two rows that depend on this demand something that a session of TLS 1.2 was made
    // without. In TLS 1.3, neither encrypt-then-MAC nor the extended master secret has a part in
    // the handshake, so there the demand does not stand in the way. GCM has no separate MAC, so
    // its row resumes in both versions.
    const bool isTLS13 = GetParam().settings != &byId && GetParam().settings != &byTicket;
    // Each row makes three visits: one with the first settings, one that shows whether the later
    // settings accept that session, and one more with the later settings. The third must always
    // resume, either the old session or the one that the second visit has just made.
    const struct {
        const char* name;
        Settings firstServer, firstClient, laterServer, laterClient;
        bool isResumed;
    } rows[] = {
        {"the same", none, none, none, none, true},
        {"the same host", none, host, none, host, true},
        {"another host", none, none, none, host, false},
        {"another key of the client", none, none, none, otherKey, false},
        {"another key of the server", none, none, otherKey, none, false},
        {"encrypt-then-MAC, GCM", gcm + etm, gcm + etm, gcm + etm, gcm + etm, true},
        {"encrypt-then-MAC, CBC", cbc + etm, cbc + etm, cbc + etm, cbc + etm, true},
        {"encrypt-then-MAC from now on, GCM", gcm, gcm, gcm + etm, gcm + etm, true},
        {"encrypt-then-MAC from now on, CBC", cbc, cbc, cbc + etm, cbc + etm, isTLS13},
        {"encrypt-then-MAC no more, CBC", cbc + etm, cbc + etm, cbc, cbc, true},
        {"encrypt-then-MAC left out by an older client, GCM", gcm + etm, gcm + etm, gcm + etm, gcm, true},
        {"the extended master secret", ems, ems, ems, ems, true},
        {"the extended master secret from now on", none, none, ems, ems, isTLS13},
        {"the extended master secret no more", ems, ems, none, none, true},
    };
    const auto twoKeys = [](const std::string& name) { return pki::keyring({{person(name), "own"}, {person("other." + name), "other"}}, {root()}); };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        // New environments for each row, so that no row can resume a session of another.
        const Environment server(ZVT_SERVER_SESSION, twoKeys("one.example"), *GetParam().settings),
            client(ZVT_CLIENT_SESSION, twoKeys("alice"), *GetParam().settings);
        EXPECT_EQ(Visit(server, client, row.firstServer, row.firstClient).finish(), "full");
        EXPECT_EQ(Visit(server, client, row.laterServer, row.laterClient).finish(), row.isResumed ? "resumed" : "full");
        EXPECT_EQ(Visit(server, client, row.laterServer, row.laterClient).finish(), "resumed");
    }
}

// ---- Up to TLS 1.2 ----

TEST(OlderResumption, StaysWithAConnectionThatNamesNoPeer) {
    World world(byId);
    const auto [first, second] = socketPair();
    Connection server(world.server, first), client(world.client, second);
    std::thread other([&server = server] {
        EXPECT_OK(server.handshake());
        // The server asks for a renegotiation. The client has named no peer and so cannot share
        // its session with other connections, but this connection still has it and resumes it.
        EXPECT_OK(zvt_secure_soc_misc(server.handle, ZVT_SOC_RENEGOTIATE));
        EXPECT_EQ(server.read(1), "a");
        EXPECT_OK(server.write("b"));
        EXPECT_EQ(server.read(1), "c");
        EXPECT_OK(server.write("d"));
    });
    EXPECT_OK(client.handshake());
    EXPECT_OK(client.write("a"));
    EXPECT_EQ(client.read(1), "b");
    EXPECT_OK(client.write("c"));
    EXPECT_EQ(client.read(1), "d");
    other.join();
    EXPECT_EQ(getEnum(client.handle, ZVT_SID_FIRST), ZVT_SID_NOT_FIRST);
}

TEST(OlderResumption, PutsNoOtherPeerIntoARenegotiation) {
    for (const Settings* way : {&byId, &byTicket}) {
        for (const int isChecked : {0, 1}) {
            World world(*way);
            // With the check, the server must not let the peer change through a resumption, so it
            // makes a full handshake and keeps bob as its peer. Without the check, it resumes, and
            // the session of alice takes the place of his.
            inside(world.server).hellos->renegotiationPeerIdentityCheck = isChecked;
            Visit ofAlice(world.server, world.client);
            ASSERT_EQ(ofAlice.finish(), "full");
            const Environment bob(ZVT_CLIENT_SESSION, keysOf("bob"), *way);
            Visit visit(world.server, bob);
            ASSERT_EQ(visit.finish(), "full");
            ZvtSSLSession& session = *engineOf(visit.client).session;
            // The client compares this digest with its own certificate before it offers a session.
            // So bob's digest goes into the copy of alice's session, or he would not offer it and
            // the server would have nothing to decide.
            const ZVTBuffer ownDigest = session.localCertificateDigest;
            session = *engineOf(ofAlice.client).session;
            session.localCertificateDigest = ownDigest;
            visit.talk(ZVT_SOC_RENEGOTIATE);
            EXPECT_EQ(visit.kind(), isChecked ? "full" : "resumed");
            EXPECT_TRUE(engineOf(visit.server).session->peerCertificate == text(person(isChecked ? "bob" : "alice").der()));
            EXPECT_EQ(getText(visit.server.handle, ZVT_PEER_CERT_CHAIN).find(person("bob").der()) != std::string::npos, isChecked == 1);
        }
    }
}

TEST(OlderResumption, DoesNotAnswerTheDemandForANewSession) {
    World world(byTicket);
    Visit visit(world.server, world.client);
    ASSERT_EQ(visit.finish(), "full");
    // A resumption keeps the master secret, so a different one afterwards proves that the
    // handshake was full.
    const ZVTBuffer secret = engineOf(visit.server).session->masterSecret;
    EXPECT_OK(zvt_secure_soc_misc(visit.server.handle, ZVT_SOC_RENEGOTIATE_NEW));
    std::thread other([&] {
        EXPECT_EQ(visit.server.read(1), "a");
        EXPECT_OK(visit.server.write("b"));
    });
    // The client starts a renegotiation of its own before it has read the server's demand, and so
    // it still offers its ticket. The server must not accept that as the answer. Once a new
    // session has been made, the demand is settled and its flag is cleared.
    EXPECT_OK(zvt_secure_soc_misc(visit.client.handle, ZVT_SOC_RENEGOTIATE));
    EXPECT_OK(visit.client.write("a"));
    EXPECT_EQ(visit.client.read(1), "b");
    other.join();
    EXPECT_FALSE(engineOf(visit.server).session->masterSecret == secret);
    EXPECT_FALSE(engineOf(visit.server).newSessionDemanded);
}

TEST(OlderResumption, KeepsTheRenewedTicket) {
    World world(byTicket);
    ASSERT_EQ(world.visit(), "full");
    for (int rotation = 0; rotation < 3; ++rotation) {
        // The key is just past its end: it no longer serves for new tickets, but the server still
        // opens old ones with it. Each visit thus brings a ticket under a newer key, which the
        // client must keep in place of its old one, or that would fall further behind with each
        // rotation.
        inside(world.server).sessions->ticketKeys.keyExpiry = ZVTClock::getSteadyTime() - 1;
        EXPECT_EQ(world.visit(), "resumed") << rotation;
    }
}

// With default settings, a client begins in SSLv2 format. Even so, it must note its own certificate in the session, or it would not offer the session
// again.
TEST(OlderResumption, FollowsAHelloInSSLv2Format) {
    const Environment server(ZVT_SERVER_SESSION, pki::keyring({{pki::makeLeaf("one.example", root(), {.key = pki::KeyKind::RSA}), "own"}}, {root()})),
        client(ZVT_CLIENT_SESSION, keysOf("alice"));
    for (const char* const kind : {"full", "resumed"})
        EXPECT_EQ(Visit(server, client).finish(), kind);
}

TEST(OlderResumption, CountsInTheFiguresOfBothCaches) {
    for (const Settings& buckets : {Settings{}, Settings{{ZVT_SIDCACHE_BUCKETS, 4}}}) {
        World world(byId + buckets);
        // One full handshake and three resumptions make 3 of 4, hence the ratio of 75 on both
        // sides. The second round checks that the figures still add up when the cache is divided
        // into buckets.
        for (const char* const kind : {"full", "resumed", "resumed", "resumed"})
            ASSERT_EQ(world.visit(), kind);
        for (const Environment* side : {&world.server, &world.client}) {
            const std::string figures = getText(side->handle, ZVT_SIDCACHE_STATS);
            EXPECT_NE(figures.find(", resume ratio: 75, "), std::string::npos) << figures;
        }
    }
}

// The test changes the client's record of the session. To the client, the server seems to resume it on other terms.
TEST(OlderResumption, IsRefusedOnOtherTerms) {
    const Settings withEms{{ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE, 1}, {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_SERVER_ENABLE, 1}};
    const std::pair<void (*)(ZvtSSLSession&), int> cases[] = {
        {[](ZvtSSLSession& session) { session.minorVersion = 2; }, ZVT_ERROR_BAD_PEER},
        {[](ZvtSSLSession& session) { session.extendedMasterSecret = false; }, ZVT_ERROR_BAD_MESSAGE},
    };
    // TLS 1.1 is enabled so that the client may still offer a record changed to minor version 2.
    // The suite exists in both versions, so the version alone is what does not match.
    const Settings settings = byId + withEms + Settings{{ZVT_PROTOCOL_TLSV11, 1}, {ZVT_TLSV12_CIPHER_SPECS_EX, "TLS_RSA_WITH_AES_128_CBC_SHA"}};
    const Environment server(ZVT_SERVER_SESSION, pki::keyring({{pki::makeLeaf("one.example", root(), {.key = pki::KeyKind::RSA}), "own"}}, {root()}),
                             settings);
    for (const auto& [change, code] : cases) {
        World world(settings);
        Visit first(server, world.client);
        ASSERT_EQ(first.finish(), "full");
        ZvtSSLSession session = *engineOf(first.client).session;
        change(session);
        world.offer(session);
        EXPECT_EQ(Visit(server, world.client).clientCode, code);
        // The failed visit must also have removed the changed session from the client's cache, or
        // every later visit would fail in the same way.
        EXPECT_EQ(Visit(server, world.client).finish(), "full");
    }
}

// ---- TLS 1.3 ----

TEST(TicketResumption, LeavesTheExtendedMasterSecretOn) {
    World world(bySealedTicket +
                Settings{{ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE, 1}, {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_SERVER_ENABLE, 1}});
    ASSERT_EQ(world.visit(), "full");
    // The client offers its TLS 1.3 session, but this server speaks only TLS 1.2. The hello must
    // still contain the extension for the extended master secret, although a resumption in TLS 1.3
    // would not need it.
    Visit older(world.server, world.client, {{ZVT_PROTOCOL_TLSV13, 0}});
    ASSERT_EQ(older.finish(), "full");
    EXPECT_TRUE(engineOf(older.client).session->extendedMasterSecret);
}

TEST(TicketResumption, LetsNoFormerServerPassAsTheNewOne) {
    for (const Settings* way : {&bySealedTicket, &byOneTimeTicket}) {
        // This server gives two tickets and the other one gives one. If the client only overwrote
        // entries one by one, a ticket of the first server would remain among those of the second.
        World world(*way + Settings{{ZVT_SSL_EXTN_SESSIONTICKET_NUMBER, 2}});
        const Environment another(ZVT_SERVER_SESSION, keysOf("two.example"), *way + Settings{{ZVT_SSL_EXTN_SESSIONTICKET_NUMBER, 1}});
        ASSERT_EQ(world.visit(), "full");
        ASSERT_EQ(Visit(another, world.client).finish(), "full");
        // The client now expects two.example but reaches the first server again. With a leftover
        // ticket, the visit would resume, and the client would report the name from the other
        // server's certificate.
        Visit visit(world.server, world.client, {}, {{ZVT_HOST_URI_REFID, std::string("two.example")}});
        EXPECT_EQ(visit.finish(), "full");
        EXPECT_EQ(getText(visit.client.handle, ZVT_HOST_MATCHED_ID), "");
    }
}

TEST(TicketResumption, LendsNoLaterCertificateToAnEarlierTicket) {
    World world(byNamingTicket + Settings{{ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}}, ZVT_SERVER_SESSION);
    Visit visit(world.server, world.client);
    ASSERT_EQ(visit.finish(), "full");
    // Kept from the time before the client has shown a certificate. Its ticket names a record in
    // the server's cache. The ticket sent later must get a record of its own, or the earlier one
    // would lead to a session with the certificate.
    const ZvtSSLSession anonymous = *engineOf(visit.client).session;
    EXPECT_OK(zvt_secure_soc_misc(visit.server.handle, ZVT_SOC_REQUEST_CERTIFICATE));
    visit.talk();
    ASSERT_FALSE(engineOf(visit.server).session->peerCertificate.empty());
    EXPECT_OK(zvt_secure_soc_misc(visit.server.handle, ZVT_SOC_SEND_TICKET));
    visit.talk();

    world.offer(anonymous);
    Visit again(world.server, world.client);
    ASSERT_EQ(again.finish(), "resumed");
    EXPECT_TRUE(engineOf(again.server).session->peerCertificate.empty());
}

TEST(TicketResumption, ALateTicketBringsBackNoForgottenSession) {
    World world(bySealedTicket);
    Visit open(world.server, world.client);
    ASSERT_EQ(open.finish(), "full");
    void* clients = world.client.handle;
    const std::string peerId = "server";
    ASSERT_OK(zvt_environment_misc_ex(&clients, ZVT_ENV_FORGET_CLIENT_SESSION, peerId.data(), static_cast<unsigned>(peerId.size())));
    // The first connection is still open and gets this ticket after its environment was told to
    // forget the peer. Storing it would undo that.
    EXPECT_OK(zvt_secure_soc_misc(open.server.handle, ZVT_SOC_SEND_TICKET));
    open.talk();
    EXPECT_EQ(world.visit(), "full");
}

// Two users share an environment and the ID of their peer, so one user's session replaces the other's.
TEST(TicketResumption, ALateTicketBringsNoUserBackAsTheNext) {
    for (const Settings* way : {&bySealedTicket, &byNamingTicket}) {
        const Environment server(ZVT_SERVER_SESSION_WITH_CL_AUTH, keysOf("one.example"), *way);
        const Environment client(ZVT_CLIENT_SESSION, pki::keyring({{person("alice"), "alice"}, {person("bob"), "bob"}}, {root()}), *way);
        const Settings alice{{ZVT_KEYRING_LABEL, std::string("alice")}}, bob{{ZVT_KEYRING_LABEL, std::string("bob")}};
        Visit ofAlice(server, client, {}, alice);
        ASSERT_EQ(ofAlice.finish(), "full");
        Visit ofBob(server, client, {}, bob);
        ASSERT_EQ(ofBob.finish(), "full");
        // This ticket reaches alice's open connection when the cache already holds bob's session.
        // If it were added there, one user's ticket would go with the other's certificate.
        EXPECT_OK(zvt_secure_soc_misc(ofAlice.server.handle, ZVT_SOC_SEND_TICKET));
        ofAlice.talk();
        Visit aliceAgain(server, client, {}, alice);
        aliceAgain.finish();
        // The kind of handshake is left open, because either user may have lost the place in the
        // cache. What counts is whom the server sees.
        EXPECT_EQ(peerOf(aliceAgain), person("alice").der());
        Visit bobAgain(server, client, {}, bob);
        bobAgain.finish();
        EXPECT_EQ(peerOf(bobAgain), person("bob").der());
    }
}

TEST(TicketResumption, ALateTicketLetsNoServerPassForAnother) {
    const auto ask = [](const std::string& host) { return Settings{{ZVT_SSL_EXTN_SERVERNAME_REQUEST, host + '\0'}, {ZVT_HOST_URI_REFID, host}}; };
    for (const Settings* way : {&bySealedTicket, &byNamingTicket}) {
        World world(*way);
        const Environment another(ZVT_SERVER_SESSION_WITH_CL_AUTH, keysOf("two.example"), *way);
        Visit ofOne(world.server, world.client, {}, ask("one.example"));
        ASSERT_EQ(ofOne.finish(), "full");
        Visit ofTwo(another, world.client, {}, ask("two.example"));
        ASSERT_EQ(ofTwo.finish(), "full");
        // The late ticket comes from the first server, while the client's cache already holds the
        // session with the second under the same peer ID.
        EXPECT_OK(zvt_secure_soc_misc(ofOne.server.handle, ZVT_SOC_SEND_TICKET));
        ofOne.talk();
        // This client asks for one.example and reaches the server for two.example. The visit must
        // neither resume nor report a matching name.
        Visit misled(another, world.client, {}, ask("one.example"));
        EXPECT_EQ(misled.finish(), "full");
        EXPECT_EQ(getText(misled.client.handle, ZVT_HOST_MATCHED_ID), "");
    }
}

TEST(TicketResumption, ALateTicketMakesNoClientOfferAUsedOne) {
    World world(byOneTimeTicket + Settings{{ZVT_SSL_EXTN_SESSIONTICKET_NUMBER, 1}});
    Visit open(world.server, world.client);
    ASSERT_EQ(open.finish(), "full");
    // This visit uses up the only ticket and leaves a new one in the cache. If the late ticket
    // below made the open connection store its old session again, the client would offer the used
    // ticket, and the last visit would be full.
    ASSERT_EQ(world.visit(), "resumed");
    EXPECT_OK(zvt_secure_soc_misc(open.server.handle, ZVT_SOC_SEND_TICKET));
    open.talk();
    EXPECT_EQ(world.visit(), "resumed");
}

TEST(TicketResumption, RevivesNoUsedTicket) {
    World world(byOneTimeTicket);
    Visit first(world.server, world.client);
    ASSERT_EQ(first.finish(), "full");
    const ZvtSSLSession unused = *engineOf(first.client).session;
    ASSERT_EQ(world.visit(), "resumed");
    // The first connection still has the session to which the used ticket belongs. Issuing another
    // ticket for it must not make the used one valid again, which the client then tries with its
    // copy from before the second visit.
    EXPECT_OK(zvt_secure_soc_misc(first.server.handle, ZVT_SOC_SEND_TICKET));
    world.offer(unused);
    EXPECT_EQ(world.visit(), "full");
}

// The cache of a server's application. If two look-ups are due, each waits for the other, and for another thread that sets a ticket key. They wait in
// vain if the library holds a lock meanwhile.
class SharedStore {
public:
    void* environment = nullptr;
    // How many look-ups still have to arrive at the meeting. With zero, get goes straight to the
    // records, so the first visits and the other test that uses this store do not wait.
    std::atomic<int> due = 0;
    std::atomic<bool> hasWaitedInVain = false;

    // The record points to this object, so the store must stay in place and outlive the
    // environments that use it.
    SidCacheCallbackRecordEx callbacks() { return {get, put, remove, release, this}; }

private:
    std::mutex d_mutex;
    std::condition_variable d_arrival;
    std::map<std::string, std::string> d_records;
    // A list, because meet still uses its reference to a future after it has released the lock,
    // and the other look-up may add another meanwhile. In a vector, that could move the elements.
    std::list<std::future<int>> d_setters;

    // With two look-ups due, the first lowers the count to 1 and waits, which releases the mutex.
    // The second lowers it to 0 and wakes the first. Then each starts a setter and waits for it,
    // too. The limit of 20 seconds turns a deadlock into a failed test.
    void meet() {
        constexpr auto patience = std::chrono::seconds(20);
        std::unique_lock lock(d_mutex);
        if (due == 0)
            return;
        --due;
        d_arrival.notify_all();
        if (!d_arrival.wait_for(lock, patience, [&] { return due == 0; }))
            hasWaitedInVain = true;
        // If the library holds a lock, the setter ends only after this look-up. So its future must outlive the look-up, because the destructor waits
        // for it.
        const std::future<int>& setter = d_setters.emplace_back(std::async(std::launch::async, [this] {
            return Setting{ZVT_SSL_EXTN_SESSIONTICKET_KEY_LIFETIME, 200}.apply(environment) +
                   Setting{ZVT_SSL_EXTN_SESSIONTICKET_KEY, std::string(64, 'k')}.apply(environment);
        }));
        // Released before the next wait, so that the other look-up can go on to start its own
        // setter.
        lock.unlock();
        if (setter.wait_for(patience) != std::future_status::ready)
            hasWaitedInVain = true;
    }

    static SharedStore& of(void* context) { return *static_cast<SharedStore*>(context); }
    static std::string keyOf(const unsigned char* key, int length) { return {reinterpret_cast<const char*>(key), static_cast<std::size_t>(length)}; }
    static sessionRecordBuffer* get(const unsigned char* key, int length, int, void* context) {
        SharedStore& store = of(context);
        store.meet();
        // Locked only after meet, which takes the same mutex itself.
        const std::scoped_lock lock(store.d_mutex);
        const auto found = store.d_records.find(keyOf(key, length));
        if (found == store.d_records.end())
            return nullptr;
        // The caller gets a copy of its own, so the record may be replaced or removed while the
        // copy is in use. It comes back through release, which deletes both allocations made here.
        auto* const copy = new unsigned char[found->second.size()];
        std::ranges::copy(found->second, copy);
        return new sessionRecordBuffer{static_cast<std::uint32_t>(found->second.size()), copy};
    }
    static void put(sessionRecordBuffer* session, const unsigned char* key, int length, int, void* context) {
        const std::scoped_lock lock(of(context).d_mutex);
        of(context).d_records[keyOf(key, length)] = std::string(reinterpret_cast<char*>(session->data), session->length);
    }
    static void remove(const unsigned char* key, int length, int, void* context) {
        const std::scoped_lock lock(of(context).d_mutex);
        of(context).d_records.erase(keyOf(key, length));
    }
    static void release(sessionRecordBuffer* session, void*) {
        delete[] session->data;
        delete session;
    }
};

// Several processes may share the cache of an application, and each of them may see only one cut. So the first cut must end the session.
TEST(OlderResumption, FromTheApplicationsCacheEndsWithTheFirstCut) {
    SharedStore store;
    SidCacheCallbackRecordEx callbacks = store.callbacks();
    const World world(byId);
    const Environment client(ZVT_CLIENT_SESSION, keysOf("alice"), byId,
                             [&](void* handle) { EXPECT_OK(zvt_attribute_set_callback(handle, ZVT_SID_CACHE_CALLBACK_EX, &callbacks)); });
    for (const char* const kind : {"full", "resumed"})
        EXPECT_EQ(Visit(world.server, client).finish(), kind);
    // A single cut is enough here. With the library's own cache,
    // EndsWithARefusalAndWithNothingLess expects the session to survive one.
    answerHello(client, "");
    EXPECT_EQ(Visit(world.server, client).finish(), "full");
}

TEST(TicketResumption, WaitsForNoOtherSessionInTheApplicationsCache) {
    SharedStore store;
    SidCacheCallbackRecordEx callbacks = store.callbacks();
    const Environment server(ZVT_SERVER_SESSION, keysOf("one.example"), byNamingTicket,
                             [&](void* handle) { EXPECT_OK(zvt_attribute_set_callback(handle, ZVT_SID_CACHE_CALLBACK_EX, &callbacks)); });
    // Known only after the environment has been opened, and needed by the setters in meet. No
    // look-up waits before due is set below.
    store.environment = server.handle;
    const Environment alice(ZVT_CLIENT_SESSION, keysOf("alice"), byNamingTicket), bob(ZVT_CLIENT_SESSION, keysOf("bob"), byNamingTicket);
    for (const Environment* client : {&alice, &bob})
        ASSERT_EQ(Visit(server, *client).finish(), "full");
    // Set after both clients have got their tickets, so that just the two resumptions meet. One
    // runs here and one in the other thread, since each of them waits for the other inside its
    // look-up.
    store.due = 2;
    std::string ofBob;
    std::thread other([&] { ofBob = Visit(server, bob).finish(); });
    EXPECT_EQ(Visit(server, alice).finish(), "resumed");
    other.join();
    // Read only after the join, because the other thread writes it.
    EXPECT_EQ(ofBob, "resumed");
    EXPECT_FALSE(store.hasWaitedInVain);
}

}  // namespace
}  // namespace resumption
