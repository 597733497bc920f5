// Handshakes whose chains are checked by workers, by the application's own thread, or with an earlier verdict.

#include <netinet/in.h>

#include <csignal>
#include <map>
#include <semaphore>

#include "state/context.h"
#include "state/environment.h"
#include "state/registry.h"
#include "state/validation.h"
#include "support/bytes.h"
#include "support/clock.h"
#include "support/questions.h"
#include "validation/loop.h"

namespace {

// The first code stops a handshake until there is a verdict on the peer's chain. The second says
// that the verdict has been collected and that the same call must be repeated to go on.
constexpr int wantValidate = ZVT_EVENT_WANT_VALIDATE, wantHandshake = ZVT_EVENT_WANT_HANDSHAKE;
constexpr int noChain = ZVTVAL_ERROR_NO_CHAIN_BUILT;

pki::Identity leaf(const pki::Options& options = {}) {
    return pki::makeLeaf("localhost", trustedRoot(), options);
}
// Reads the number behind a name in the statistics text. For "read_hit" it skips eight characters
// and then the colon and the space, and stoi stops at the first character that is no digit. The
// counter must occur in the text.
int countOf(const Party& party, const std::string& counter) {
    const std::string text = getText(party.handle, ZVT_VALSTATUSCACHE_STATS);
    return std::stoi(text.substr(text.find(counter + ": ") + counter.size() + 2));
}

// The parameters are the protocol version and the role of the judging side; the peers take the
// opposite role. Each test makes its own judge with the settings it needs, so no verdict is left
// over from another test. The version and the role come first because the parties below are
// initialised from them.
class Service : public ::testing::TestWithParam<std::tuple<int, bool>> {
protected:
    const int version = std::get<0>(GetParam());
    const bool isServer = std::get<1>(GetParam());
    Mailbox mailbox;
    // It bears the same name as the trusted root but is a separate authority that the judge's
    // keyring lacks. A chain from it must therefore be refused, although the issuer's name looks
    // familiar.
    const pki::Identity otherRoot = pki::makeAuthority("Test Root");
    const Party friendly{!isServer, leaf(), speaking(version)};
    const Party stranger{!isServer, pki::makeLeaf("stranger", otherRoot), speaking(version), otherRoot};

    Party makeJudge(const Settings& settings) const { return Party(isServer, leaf(), speaking(version, settings)); }
};

// The first round checks the chain, and the second finds it in the cache. An accepted chain goes
// through the event and the callback both times, whereas a refusal from the cache ends the
// handshake at once and without a callback.
TEST_P(Service, tellsOfEachVerdictOnce) {
    const Party judge = makeJudge(withService(2));
    mailbox.inCallback = [](void*) {
        sigset_t blocked;
        // With a null set, this call changes nothing and just reports the mask of the worker.
        // SIGTERM must be blocked there, so that the signal is delivered to one of the
        // application's own threads.
        pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
        EXPECT_TRUE(sigismember(&blocked, SIGTERM));
    };
    for (int hits = 0; hits < 2; ++hits) {
        Meeting meeting(judge, friendly);
        ASSERT_EQ(meeting.advance(), wantValidate);
        EXPECT_EQ(mailbox.take(), meeting.own.handle);
        EXPECT_EQ(meeting.advance(), wantHandshake);
        EXPECT_OK(meeting.advance());
        EXPECT_EQ(countOf(judge, "read_hit"), hits);
    }
    Meeting first(judge, stranger), second(judge, stranger);
    ASSERT_EQ(first.advance(), wantValidate);
    EXPECT_EQ(mailbox.take(), first.own.handle);
    EXPECT_EQ(first.advance(), ZVT_ERROR_BAD_CERT);
    EXPECT_EQ(second.advance(), ZVT_ERROR_BAD_CERT) << "from the cache";
    EXPECT_NE(first.reason(), 0);
    EXPECT_EQ(second.reason(), first.reason());
    // Five handshakes would have been too many callbacks: the three chains that stopped for a
    // verdict have been taken, and nothing may be left.
    EXPECT_EQ(mailbox.take(0), nullptr);
}

// Without the service, queued chains wait until the application asks for the work. The checks then
// run inside that call on this thread, so the callbacks have been made when it returns, and taking
// them needs no waiting time.
TEST_P(Service, theApplicationServesTheQueue) {
    Party judge = makeJudge({{ZVT_VALIDATION_STATUS_CACHE_SIZE, 100}, {ZVT_USE_VALIDATION_EVENTS, 1}});
    Meeting first(judge, friendly), closed(judge, friendly), bad(judge, stranger), same(judge, friendly);
    for (Meeting* meeting : {&first, &closed, &bad, &same})
        ASSERT_EQ(meeting->advance(), wantValidate);
    // Its entry is still in the queue when the connection is closed. The entry must be passed over
    // without a callback.
    EXPECT_OK(closed.own.close());
    EXPECT_OK(zvt_environment_misc(&judge.handle, ZVT_ENV_VALIDATE_QUEUED));
    for (Meeting* meeting : {&first, &bad, &same})
        EXPECT_EQ(mailbox.take(0), meeting->own.handle);
    EXPECT_EQ(mailbox.take(0), nullptr);
    // The chains of first and bad are new to the cache, and same shows the chain of first again,
    // which makes one hit. A lookup for the closed connection would have made it two.
    EXPECT_EQ(countOf(judge, "read_hit"), 1);

    // A verdict that is waiting must not change if the cache is lost, or if another chain is checked on request.
    HandleRegistry::instance().environment(judge.handle)->securityContext->valStatusCache = std::make_shared<ZVTValStatusCache>(100);
    const std::string good = leaf().der();
    EXPECT_OK(zvt_validate_certificate_chain(bad.own.handle, good.data(), static_cast<int>(good.size())));
    EXPECT_OK(first.finish());
    EXPECT_OK(same.finish());
    // The check on request has just accepted another chain on this very connection. The handshake
    // must still end with the refusal of the chain that the peer sent.
    EXPECT_EQ(bad.finish(), ZVT_ERROR_BAD_CERT);
    EXPECT_NE(bad.reason(), 0);
}

// Events are on in two of the rows, but there are no workers and the queue is not served. The
// repeated handshake call must then check the chain itself instead of waiting forever.
TEST_P(Service, theHandshakeJudgesWhenNobodyElseDoes) {
    const Setting cache = {ZVT_VALIDATION_STATUS_CACHE_SIZE, 100}, events = {ZVT_USE_VALIDATION_EVENTS, 1};
    const struct {
        Settings settings;
        // What successive calls of advance return for the good chain. With events, the first call
        // stops for validation; without them, the chain is judged on the spot and one call is
        // enough.
        std::vector<int> codes;
    } rows[] = {
        {{cache, events}, {wantValidate, version == ZVT_PROTOCOL_TLSV13 ? wantHandshake : wantValidate, 0}},
        {{events}, {wantValidate, wantHandshake, 0}},
        {{cache}, {0}},
    };
    for (const auto& row : rows) {
        const Party judge = makeJudge(row.settings);
        Meeting good(judge, friendly), bad(judge, stranger);
        for (const int code : row.codes)
            EXPECT_EQ(good.advance(), code);
        // A row with more than one code is a row with events, where the bad chain also stops once
        // before it is refused.
        if (row.codes.size() > 1) {
            EXPECT_EQ(bad.advance(), wantValidate);
        }
        EXPECT_EQ(bad.advance(), ZVT_ERROR_BAD_CERT);
    }
    // A check made by the handshake call itself reports its result through the return code, so the
    // callback must not have been called in any row.
    EXPECT_EQ(mailbox.take(0), nullptr);
}

// A program may read where it should continue the handshake. The read also takes the verdict, but the handshake is not over yet. So a client that
// is then asked for a renegotiation must go on with its first handshake.
TEST_P(Service, aReadBehindTheVerdictLeavesTheHandshakeToItsCall) {
    if (version == ZVT_PROTOCOL_TLSV13)
        return;  // in TLS 1.3, no read continues the first handshake
    const Party judge = makeJudge({{ZVT_VALIDATION_STATUS_CACHE_SIZE, 100}, {ZVT_USE_VALIDATION_EVENTS, 1}});
    // Zero stands for a plain handshake call. The other two ask for a renegotiation while the
    // first handshake is still open.
    for (const int operation : {0, ZVT_SOC_RENEGOTIATE, ZVT_SOC_RENEGOTIATE_NEW}) {
        Meeting meeting(judge, friendly);
        int code = meeting.advance();
        // Reads take the place of the handshake calls here. They collect the verdict and go on
        // until the connection needs bytes from the peer.
        while (code == wantValidate || code == wantHandshake)
            code = meeting.own.read();
        EXPECT_EQ(code, ZVT_EVENT_IO_WANT_READ);
        // The reads have left the own last messages in the output. If the next call were to begin
        // a new handshake, its first message would make the output grow.
        const std::size_t sent = meeting.own.output.size();
        const int expected = isServer ? ZVT_OK : ZVT_EVENT_IO_WANT_READ;  // a server has already received the client's last message
        EXPECT_EQ(operation == 0 ? meeting.own.handshake() : meeting.own.operate(operation), expected);
        // A server that is asked for a renegotiation is left out, because its first handshake is
        // complete by then and the request may really start a new one.
        if (operation == 0 || !isServer) {
            EXPECT_EQ(meeting.own.output.size(), sent) << "the call has begun another handshake";
            meeting.own.deliverTo(meeting.peer);
            EXPECT_OK(meeting.peer.handshake());
            meeting.peer.deliverTo(meeting.own);
        }
        // A client still lacks the server's last message. It has just been delivered, so this call
        // ends the first handshake.
        if (!isServer) {
            EXPECT_OK(meeting.own.handshake());
        }
    }
}

// Reads may even finish the handshake. After that, the connection is like any other.
TEST_P(Service, aHandshakeThatReadsHaveFinishedIsOver) {
    if (version == ZVT_PROTOCOL_TLSV13)
        return;
    const Party judge = makeJudge({{ZVT_VALIDATION_STATUS_CACHE_SIZE, 100}, {ZVT_USE_VALIDATION_EVENTS, 1}});
    Meeting meeting(judge, friendly);
    int code = meeting.advance();
    // From here on, the judging side makes no more handshake calls. Whatever is left of the
    // handshake must be done by reads.
    while (code == wantValidate || code == wantHandshake)
        code = meeting.own.read();
    meeting.own.deliverTo(meeting.peer);
    EXPECT_OK(meeting.peer.handshake());
    EXPECT_OK(meeting.peer.write("data"));
    meeting.peer.deliverTo(meeting.own);
    std::string received;
    // For a client, the server's last handshake message and the data arrive together, so this one
    // read has to finish the handshake and then return the data.
    EXPECT_OK(meeting.own.read(received));
    EXPECT_EQ(received, "data");

    int size = 0, count = 0;
    // These queries must work although no handshake call has ever returned ZVT_OK on this
    // connection.
    EXPECT_OK(zvt_attribute_get_numeric_value(meeting.own.handle, ZVT_MTU, &size));
    EXPECT_GT(size, 0);
    cms_cert_data_elem_t* elements = nullptr;
    EXPECT_OK(zvt_get_cert_by_label(meeting.own.handle, "own", &elements, &count));
}

// Without I/O events, a first handshake fails if it cannot go on. A renegotiation must not fail then: the next call continues it.
TEST_P(Service, aRenegotiationSurvivesAWaitBehindTheVerdict) {
    // TLS 1.3 has no renegotiation, and the case needs a client that must wait for the server
    // after its verdict.
    if (version == ZVT_PROTOCOL_TLSV13 || isServer)
        return;
    const Party judge = makeJudge({{ZVT_VALIDATION_STATUS_CACHE_SIZE, 100}, {ZVT_USE_VALIDATION_EVENTS, 1}});
    Meeting meeting(judge, friendly);
    int code = meeting.advance();
    while (code == wantValidate || code == wantHandshake)
        code = meeting.advance();
    ASSERT_OK(code);
    // Switched off only after the first handshake, because advance relies on the event for missing
    // bytes to know when to exchange output.
    HandleRegistry::instance().environment(judge.handle)->useIoEventsHandshake = false;

    EXPECT_OK(meeting.peer.operate(ZVT_SOC_RENEGOTIATE_NEW));
    // The read answers the server's request and carries the renegotiation up to the new
    // certificate. The loop also ends when neither side has output left, as nothing could change
    // any more and it would run forever.
    for (code = ZVT_EVENT_IO_WANT_READ; code == ZVT_EVENT_IO_WANT_READ && meeting.peer.output.size() + meeting.own.output.size() != 0;) {
        meeting.peer.deliverTo(meeting.own);
        code = meeting.own.read();
        meeting.own.deliverTo(meeting.peer);
        meeting.peer.read();
    }
    EXPECT_EQ(code, wantValidate);
    // The verdict is collected by repeating the operation. The client then sends its last messages
    // and has to wait for the server, which is the wait that must not count as a failure.
    while (code == wantValidate || code == wantHandshake)
        code = meeting.own.operate(ZVT_SOC_RENEGOTIATE);
    EXPECT_EQ(code, ZVT_EVENT_IO_WANT_READ);
    meeting.own.deliverTo(meeting.peer);
    meeting.peer.read();
    meeting.peer.deliverTo(meeting.own);
    // The server's answer has been delivered, so the same operation now finds what it waited for.
    // The write after it shows that the connection is still usable.
    EXPECT_OK(meeting.own.operate(ZVT_SOC_RENEGOTIATE));
    EXPECT_OK(meeting.own.write("data"));
}

// Accepts connections and sends nothing.
struct SilentResponder {
    // The port must be declared before the descriptor is bound in the constructor. The system
    // completes incoming connections up to the backlog even before accept is called, so a
    // questioner can connect and then waits for an answer.
    const int port = freePort(), fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    SilentResponder() {
        const int shared = 1;
        setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &shared, sizeof shared);
        const sockaddr_in address{AF_INET, htons(static_cast<std::uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
        EXPECT_EQ(bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(listen(fd, 4), 0);
    }
    ~SilentResponder() { close(fd); }
    // A leaf made with these options names this responder for questions about its revocation, so
    // whoever checks it with OCSP enabled ends up waiting here.
    pki::Options named() const { return {.extensions = {{"authorityInfoAccess", "OCSP;URI:http://127.0.0.1:" + std::to_string(port)}}}; }
};

// One worker is caught in a question without a time-out while the other connections must still get
// their verdicts. Afterwards, the question is first ended by the responder and then, with a second
// one, by closing the environment.
TEST_P(Service, aHeldCheckHoldsNobodyElse) {
    const SilentResponder responder;
    Party judge = makeJudge(withService(2) + Settings{{ZVT_OCSP_ENABLE, 1}, {ZVT_OCSP_TIMEOUT, 0}});
    const Party slow(!isServer, leaf(responder.named()), speaking(version));
    Meeting held(judge, slow);
    ASSERT_EQ(held.advance(), wantValidate);
    // Returns when the check has connected to the responder. Without this, the other connections
    // might be served before the held check has begun, and the test would prove nothing.
    const int question = accept(responder.fd, nullptr, nullptr);
    for (int i = 0; i < 3; ++i) {
        Meeting other(judge, friendly);
        ASSERT_EQ(other.advance(), wantValidate);
        EXPECT_EQ(mailbox.take(), other.own.handle);
        EXPECT_OK(other.finish());
        // Repeating the handshake during the check must neither wait for the responder nor take
        // the missing verdict for an answer.
        EXPECT_EQ(held.advance(), wantValidate);
    }
    const int cached = countOf(judge, "write_miss");
    // The questioner sees its connection end without an answer. The check then fails because the
    // revocation status stays unknown, which counts as a bad certificate.
    close(question);
    EXPECT_EQ(mailbox.take(), held.own.handle);
    EXPECT_EQ(held.advance(), ZVT_ERROR_BAD_CERT);
    EXPECT_EQ(held.reason(), ZVTVAL_ERROR_REVOCATIONSTATUS_UNDETERMINED);
    EXPECT_EQ(countOf(judge, "write_miss"), cached) << "a missing answer says nothing about the chain, and must not be cached";

    // A close ends a transfer that has no time-out.
    const SilentResponder second;
    const Party slower(!isServer, leaf(second.named()), speaking(version));
    Meeting last(judge, slower);
    ASSERT_EQ(last.advance(), wantValidate);
    const int lastQuestion = accept(second.fd, nullptr, nullptr);
    // The responder is still silent and there is no time-out, so this call must break off the
    // transfer itself. It would hang otherwise. No callback may follow for the connection.
    judge.close();
    EXPECT_EQ(mailbox.take(0), nullptr);
    close(lastQuestion);
}

// A client shows a certificate after the handshake. Other threads may use the connection while a responder is asked about that certificate. If they
// send a ticket, it must not contain the certificate.
TEST(ALateCertificate, isInNoTicketBeforeItIsProven) {
    const SilentResponder responder;
    // With a ticket number of 0, the handshake sends no tickets by itself. The resumption at the
    // end can then only come from the ticket that is sent by hand during the check.
    const Settings both = speaking(ZVT_PROTOCOL_TLSV13, {{ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1},
                                                         {ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE, 1},
                                                         {ZVT_SSL_EXTN_SESSIONTICKET_NUMBER, 0},
                                                         {ZVT_OCSP_ENABLE, 1},
                                                         {ZVT_OCSP_TIMEOUT, 0}});
    // This session type asks for no client certificate in the handshake, so the certificate
    // requested later is the first one that the connection sees.
    const Environment serving(ZVT_SERVER_SESSION, pki::keyring({{leaf(), "own"}}, {trustedRoot()}), both);
    const Environment calling(ZVT_CLIENT_SESSION, pki::keyring({{leaf(responder.named()), "own"}}, {trustedRoot()}), both);
    const auto meet = [&](MemoryEnd& client, MemoryEnd& server) {
        ASSERT_OK(client.open(calling.handle));
        ASSERT_OK(server.open(serving.handle));
        ASSERT_OK(zvt_attribute_set_buffer(client.handle, ZVT_PEER_ID, "server", 6));
        ASSERT_OK(shakeHandsInMemory(client, server));
    };
    MemoryEnd client, server;
    meet(client, server);
    ASSERT_OK(server.operate(ZVT_SOC_REQUEST_CERTIFICATE));
    server.deliverTo(client);
    client.read();
    client.deliverTo(server);
    // The read gets the client's certificate and stays in the question to the responder, so it
    // needs a thread of its own. Until the join, the test uses EXPECT, because an ASSERT would
    // leave the function with the thread running and end the program.
    std::thread reader([&] { EXPECT_EQ(server.read(), ZVT_ERROR_BAD_CERT); });
    // After this, the check is surely under way, and the ticket is sent while the certificate is
    // received but not yet proven.
    const int question = accept(responder.fd, nullptr, nullptr);
    EXPECT_OK(server.operate(ZVT_SOC_SEND_TICKET));
    server.deliverTo(client);
    client.read();
    // The unproven certificate must not be visible to a caller on another thread either.
    EXPECT_EQ(Answers(server.handle).certificate, "");
    // Ends the question without an answer, so the waiting read fails with ZVT_ERROR_BAD_CERT.
    close(question);
    reader.join();

    MemoryEnd again, serverAgain;
    meet(again, serverAgain);
    // The new connection resumes the session from the ticket. A certificate found here would have
    // come out of the ticket, and the server would trust a client whose check has failed.
    const Answers told(serverAgain.handle);
    EXPECT_TRUE(told.isResumed);
    EXPECT_EQ(told.certificate, "");
}

// More chains than there are workers wait for answers that never come. They must not hold up a chain that needs no answer.
TEST_P(Service, silentRespondersHoldNoChainThatNeedsNone) {
    constexpr int crowd = 12;
    Party judge = makeJudge(withService(1) + Settings{{ZVT_OCSP_ENABLE, 1}, {ZVT_OCSP_TIMEOUT, 0}});
    const SilentResponder responder;
    const Party slow(!isServer, leaf(responder.named()), speaking(version));
    // A list builds each Meeting in place and does not move it when more are added.
    std::list<Meeting> held;
    for (int i = 0; i < crowd; ++i)
        ASSERT_EQ(held.emplace_back(judge, slow).advance(), wantValidate);
    // Its chain is queued behind the twelve others, and there is one worker. The callback can come
    // only if that worker does not sit waiting for the responder's answers.
    Meeting other(judge, friendly);
    ASSERT_EQ(other.advance(), wantValidate);
    EXPECT_EQ(mailbox.take(), other.own.handle);
    EXPECT_OK(other.finish());
    // Must return although the questions of the held connections are still unanswered.
    judge.close();
}

TEST_P(Service, theLastConnectionTakesItsEnvironmentAlongOnAWorker) {
    Party judge = makeJudge(withService(2) + Settings{{ZVT_ENVIRONMENT_CLOSE_OPTIONS, ZVT_DELAYED_ENVIRONMENT_CLOSE}});
    Meeting meeting(judge, friendly);
    // The handle is taken out of the party, so that its destructor does not close the environment
    // a second time.
    void* environment = std::exchange(judge.handle, nullptr);
    void* const connection = meeting.own.handle;
    // With the delayed close, the environment lives until its last connection is closed. That
    // happens here inside the callback, so the environment is taken down on one of its own
    // workers.
    mailbox.inCallback = [](void* own) { EXPECT_OK(zvt_secure_soc_close(&own)); };
    EXPECT_OK(zvt_environment_close(&environment));
    ASSERT_EQ(meeting.advance(), wantValidate);
    // The mailbox gets its entry after the hook has returned, so the close on the worker is
    // complete when this call succeeds.
    EXPECT_EQ(mailbox.take(), connection);
    // The hook has closed this connection, and the Meeting must not close it again.
    meeting.own.handle = nullptr;
    EXPECT_FALSE(HandleRegistry::instance().environment(environment));
}

INSTANTIATE_TEST_SUITE_P(VersionsAndRoles, Service,
                         ::testing::Combine(::testing::Values(ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13), ::testing::Bool()), [](const auto& test) {
                             // Gives the four combinations readable names: version 1.3 with true
                             // becomes TLS13_server.
                             return std::string(std::get<0>(test.param) == ZVT_PROTOCOL_TLSV13 ? "TLS13" : "TLS12") +
                                    (std::get<1>(test.param) ? "_server" : "_client");
                         });

// A daemon forks when it goes into the background, and some servers fork for each client. The child has none of the workers, and must start its own.
// Here, the only worker is busy during the fork.
TEST(ForkedProcess, hasWorkersOfItsOwn) {
#if defined(__SANITIZE_THREAD__) || defined(ZVT_EMULATED)
    GTEST_SKIP() << "neither the thread sanitizer nor the emulator allows a forked process threads";
#endif
    Mailbox mailbox;
    // Each peer gets a leaf of its own, so that the second chain needs a check and is not simply
    // the first one again.
    const Party friendly(true, leaf(), speaking(ZVT_PROTOCOL_TLSV13)), another(true, leaf(), speaking(ZVT_PROTOCOL_TLSV13));
    Party judge(false, leaf(), speaking(ZVT_PROTOCOL_TLSV13, withService(1)));
    std::counting_semaphore<> isBusy(0), mayGoOn(0);
    // The hook reports that the worker has arrived and then holds it until the parent lets it go.
    mailbox.inCallback = [&](void*) {
        isBusy.release();
        mayGoOn.acquire();
    };
    Meeting first(judge, friendly), second(judge, another);
    // Failures are returned as text, because an assertion that fails in the child would not be
    // counted in the parent. A verdict for another connection counts as none.
    const auto finish = [&](Meeting& meeting) {
        const int code = meeting.advance();
        if (code != wantValidate || mailbox.take() != meeting.own.handle)
            return "no verdict after " + std::to_string(code);
        return std::string(zvt_strerror(meeting.finish()));
    };
    ASSERT_EQ(first.advance(), wantValidate);
    isBusy.acquire();
    // The only worker is held in its callback, so this chain is still in the queue at the moment
    // of the fork, and the child inherits it there.
    ASSERT_EQ(second.advance(), wantValidate);

    EXPECT_EQ(answerOfChild([&] {
                  // The child has its own copy of the semaphores, which nobody would release. With
                  // the hook in place, its new worker would wait forever.
                  mailbox.inCallback = nullptr;
                  Meeting third(judge, friendly);
                  const std::string answer = finish(second) + ", " + finish(third);
                  judge.close();
                  return answer + ", closed";
              }),
              "ZVT_OK, ZVT_OK, closed");
    // One release is for the callback that is being held and one for the callback of the second
    // connection, which the same worker makes next. Hence the order of the two calls below.
    mayGoOn.release(2);
    EXPECT_EQ(mailbox.take(), first.own.handle);
    EXPECT_EQ(mailbox.take(), second.own.handle);
    EXPECT_OK(first.finish());
    EXPECT_OK(second.finish());
}

// Here, each handshake call waits for its bytes on the socket, so only the verdict can interrupt
// it. There are no workers, and the second call makes the check itself.
TEST(BlockingHandshake, isTakenUpAgainAfterItsVerdict) {
    for (const int version : {ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13}) {
        const Settings blocking = {{ZVT_USE_IO_EVENTS_HANDSHAKE, 0}};
        const std::string keyring = pki::keyring({{leaf(), "own"}}, {trustedRoot()});
        const Environment server(ZVT_SERVER_SESSION, keyring, speaking(version, blocking));
        const Environment client(ZVT_CLIENT_SESSION, keyring, speaking(version, blocking + Settings{{ZVT_USE_VALIDATION_EVENTS, 1}}));
        const auto [one, other] = socketPair();
        Connection serving(server, one), judging(client, other);
        // Declared after the connections, so that it is joined before they are destroyed. The
        // shutdown at the end of the round gives the server an end of the stream, so the join does
        // not hang if the client has stopped early.
        const std::jthread peer([&] { EXPECT_OK(serving.handshake()); });
        for (const int code : {wantValidate, wantHandshake, 0})
            EXPECT_EQ(judging.handshake(), code) << version;
        ::shutdown(other, SHUT_WR);
    }
}

// A certificate that comes after the handshake is checked during a read: with events in a renegotiation, at once in TLS 1.3.
TEST(LateCertificate, isJudgedInsideARead) {
    for (const int version : {ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13}) {
        Mailbox mailbox;
        const Party judge(true, leaf(), speaking(version, withService(1)));
        const Party client(false, leaf(), speaking(version, {{ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}}));
        Meeting meeting(judge, client);
        ASSERT_EQ(meeting.advance(), wantValidate);
        mailbox.take();
        ASSERT_OK(meeting.finish());
        meeting.own.deliverTo(meeting.peer);
        // A client that was still waiting for the server's last messages completes its handshake
        // with the bytes just delivered. One that has already finished is left alone.
        ASSERT_OK(meeting.peerCode != 0 ? meeting.peer.handshake() : 0);

        // In TLS 1.3, the server asks for the certificate after the handshake. In TLS 1.2, the
        // client has to start a renegotiation to show it again.
        if (version == ZVT_PROTOCOL_TLSV13) {
            ASSERT_OK(meeting.own.operate(ZVT_SOC_REQUEST_CERTIFICATE));
        } else {
            ASSERT_EQ(meeting.peer.operate(ZVT_SOC_RENEGOTIATE_NEW), ZVT_EVENT_IO_WANT_READ);
        }
        std::string data;
        int waits = 0;
        // Twelve rounds are a bound and not an exact count. When the exchange is over, the
        // remaining reads just report that no bytes are there.
        for (int round = 0; round < 12; ++round) {
            meeting.own.deliverTo(meeting.peer);
            meeting.peer.read();
            meeting.peer.deliverTo(meeting.own);
            const int code = meeting.own.read(data);
            if (code == wantValidate) {
                ++waits;
                // Waits for the worker before the next read, which then collects the verdict. The
                // code that asks for another handshake step needs no wait, since the next round
                // reads again.
                ASSERT_EQ(mailbox.take(), meeting.own.handle);
            } else if (code != wantHandshake) {
                ASSERT_EQ(code, ZVT_EVENT_IO_WANT_READ) << version;
            }
        }
        EXPECT_EQ(waits, version == ZVT_PROTOCOL_TLSV13 ? 0 : 1);
        EXPECT_OK(meeting.peer.write("known"));
        meeting.peer.deliverTo(meeting.own);
        EXPECT_OK(meeting.own.read(data));
        EXPECT_EQ(data, "known");
        EXPECT_OK(meeting.own.operate(ZVT_SOC_SHUTDOWN));
    }
}

TEST(LateCertificate, isJudgedInsideAClientsRenegotiation) {
    Mailbox mailbox;
    const Party judge(false, leaf(), speaking(ZVT_PROTOCOL_TLSV12, withService(1))), server(true, leaf(), speaking(ZVT_PROTOCOL_TLSV12));
    Meeting meeting(judge, server);
    ASSERT_EQ(meeting.advance(), wantValidate);
    mailbox.take();
    ASSERT_OK(meeting.finish());

    // Carries the output both ways and repeats the same operation. While a renegotiation is
    // running, the repeated call must continue it and not begin another.
    const auto answerAndRepeat = [&] {
        meeting.own.deliverTo(meeting.peer);
        meeting.peer.read();
        meeting.peer.deliverTo(meeting.own);
        return meeting.own.operate(ZVT_SOC_RENEGOTIATE_NEW);
    };
    ASSERT_EQ(answerAndRepeat(), ZVT_EVENT_IO_WANT_READ);
    ASSERT_EQ(answerAndRepeat(), wantValidate);
    EXPECT_EQ(mailbox.take(), meeting.own.handle);
    // The verdict is collected first, then the client sends its last messages and waits for the
    // server, and the fifth call of the operation ends the renegotiation.
    for (const int code : {wantHandshake, int{ZVT_EVENT_IO_WANT_READ}, 0})
        EXPECT_EQ(answerAndRepeat(), code);
    EXPECT_OK(meeting.own.operate(ZVT_SOC_SHUTDOWN));
}

// A verdict is kept for the chain together with the role flag, and the last argument is its
// lifetime in seconds. Neither a lifetime of zero nor an empty chain leaves an entry.
TEST(StatusCache, keepsAVerdictForItsRoleAndItsTime) {
    ZVTValStatusCache cache(100);
    ChainVerdict refusal;
    refusal.reason = noChain;
    cache.cacheValidationStatus(refusal, text("chain"), true, 60);
    cache.cacheValidationStatus({}, text("chain"), true, 60);
    EXPECT_EQ(cache.getValidationStatus(text("chain"), true).value().reason, noChain) << "the first verdict stays";
    EXPECT_FALSE(cache.getValidationStatus(text("chain"), false));
    cache.cacheValidationStatus({}, text("over"), true, 0);
    cache.cacheValidationStatus({}, {}, true, 60);
    EXPECT_FALSE(cache.getValidationStatus(text("over"), true));
    EXPECT_FALSE(cache.getValidationStatus({}, true));
}

// The age of an entry cannot come from the time of day alone. Set back by 5000 seconds, such a
// clock would keep an entry of 600 seconds for 5600, but it must be gone after 601. A jump forward
// beyond the lifetime ends an entry at once.
TEST(StatusCache, forgetsAVerdictHoweverTheClockIsSet) {
    const ClockStandIn clock;
    ZVTValStatusCache cache(100);
    const auto knows = [&](const char* chain) { return cache.getValidationStatus(text(chain), true).has_value(); };
    cache.cacheValidationStatus({}, text("set back"), true, 600);
    clock.set(-5000);
    EXPECT_TRUE(knows("set back"));
    clock.pass(601);
    EXPECT_FALSE(knows("set back"));
    cache.cacheValidationStatus({}, text("put right"), true, 600);
    clock.set(5000);
    EXPECT_FALSE(knows("put right"));
}

// The same chain is good for a server and bad for a client, since its leaf is limited to server
// authentication. The cached approval from one role must not answer for the other.
TEST(StatusCache, aServersCertificateIsNoClients) {
    const Party judge(true, leaf(),
                      speaking(ZVT_PROTOCOL_TLSV13, {{ZVT_VALIDATION_STATUS_CACHE_SIZE, 100}, {ZVT_VALIDATE_EXTENDEDKEYUSAGE_ENABLE, 1}}));
    const Party other(true, leaf({.extensions = {{"extendedKeyUsage", "serverAuth"}}}), speaking(ZVT_PROTOCOL_TLSV13));
    Meeting asClient(judge, other), asServer(judge, other);
    // The environment is a server, and so is the peer. This one connection is turned into a client
    // before its handshake, so that it can accept the peer's chain and put the verdict into the
    // cache.
    EXPECT_OK(zvt_attribute_set_enum(asClient.own.handle, ZVT_SESSION_TYPE, ZVT_CLIENT_SESSION));
    EXPECT_OK(asClient.advance());
    const std::string chain = getText(asClient.own.handle, ZVT_PEER_CERT_CHAIN);
    // The same chain in the same role is answered from the cache, which makes the one hit counted
    // below.
    EXPECT_OK(zvt_validate_certificate_chain(asClient.own.handle, chain.data(), static_cast<int>(chain.size())));
    EXPECT_EQ(countOf(judge, "read_hit"), 1);
    EXPECT_NE(zvt_validate_certificate_chain(asServer.own.handle, chain.data(), static_cast<int>(chain.size())), 0);
    EXPECT_EQ(asServer.reason(), ZVTVAL_ERROR_EXTKEYUSG_BADAUTH);
}

class Crowd : public ::testing::TestWithParam<int> {};

// Of every five connections, one has a bad chain, one is closed while it is queued or checked, and one is closed in its callback.
TEST_P(Crowd, eachConnectionGetsTheVerdictOnItsOwnChain) {
    constexpr int batches = 17, batchSize = 40;
    enum Fate { good, bad, closedEarly, closedInCallback, goodToo, fateCount };
    const Settings both = {{ZVT_PROTOCOL_TLSV12, 1}};
    const pki::Identity otherRoot = pki::makeAuthority("Test Root");
    const Party friends[] = {{false, leaf(), speaking(ZVT_PROTOCOL_TLSV13)}, {false, leaf(), speaking(ZVT_PROTOCOL_TLSV12)}};
    const Party stranger(false, pki::makeLeaf("stranger", otherRoot), speaking(ZVT_PROTOCOL_TLSV13), otherRoot);
    std::mutex mutex;
    std::map<void*, Fate> fates;
    Mailbox mailbox;
    mailbox.inCallback = [&](void* connection) {
        // The lock covers just the lookup, so that a close does not hold up the callbacks of other
        // workers.
        std::unique_lock lock(mutex);
        const bool closes = fates.at(connection) == closedInCallback;
        lock.unlock();
        if (closes)
            zvt_secure_soc_close(&connection);
    };
    // Nothing is cached, so that the workers have work.
    Party judge(true, leaf(),
                speaking(ZVT_PROTOCOL_TLSV13, withService(GetParam()) + both + Settings{{ZVT_VALIDATION_STATUS_CACHE_ENTRY_LIFETIME, 0}}));

    for (int batch = 0; batch < batches; ++batch) {
        std::map<void*, std::unique_ptr<Meeting>> meetings;
        for (int i = 0; i < batchSize; ++i) {
            const auto fate = static_cast<Fate>(i % fateCount);
            // Five fates and two versions have no common factor, so the connections of each fate
            // with a good chain are spread over both versions.
            auto meeting = std::make_unique<Meeting>(judge, fate == bad ? stranger : friends[i % 2]);
            const std::scoped_lock lock(mutex);
            // Callbacks of an earlier batch may still look into the map, so the insertion needs
            // the lock. Only this thread writes, so its own reads further down need none.
            // Assignment also replaces the fate of a closed connection whose handle value comes up
            // again.
            fates[meeting->own.handle] = fate;
            meetings[meeting->own.handle] = std::move(meeting);
        }
        int awaited = 0;
        for (const auto& [handle, meeting] : meetings) {
            EXPECT_EQ(meeting->advance(), wantValidate);
            if (fates.at(handle) == closedEarly)
                EXPECT_OK(meeting->own.close());
            else
                ++awaited;
            // The callback closes this connection, so the Meeting gives up its handle once the
            // handshake has stopped. Its destructor would close it a second time otherwise.
            if (fates.at(handle) == closedInCallback)
                meeting->own.handle = nullptr;
        }
        // The last batch is not awaited: the environment is closed with chains still queued or
        // being checked, and their callbacks may not come any more.
        if (batch == batches - 1) {
            judge.close();  // while the workers are busy
            break;
        }
        while (awaited > 0) {
            void* const handle = mailbox.take();
            ASSERT_NE(handle, nullptr);
            const Fate fate = fates.at(handle);
            // A connection that was closed early can still be posted if its check had already
            // begun. Such a post is passed over and does not reduce the number awaited.
            awaited -= fate != closedEarly;
            if (fate == closedEarly || fate == closedInCallback)
                continue;
            EXPECT_EQ(meetings.at(handle)->finish(), fate == bad ? ZVT_ERROR_BAD_CERT : 0);
            EXPECT_EQ(meetings.at(handle)->reason() != 0, fate == bad);
        }
        // The awaited posts have been taken, so whatever is left must belong to connections that
        // were closed early.
        while (void* const late = mailbox.take(0))
            EXPECT_EQ(fates.at(late), closedEarly);
    }
}
// From one worker for the forty chains of a batch to almost one worker for each chain.
INSTANTIATE_TEST_SUITE_P(Workers, Crowd, ::testing::Values(1, 2, 32));

}  // namespace
