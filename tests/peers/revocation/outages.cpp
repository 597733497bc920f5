// Responders and lists that do not answer: the time that one chain may cost, and which others have to wait.

#include <openssl/x509.h>

#include <atomic>
#include <future>
#include <semaphore>

#include "cms/base/exception.h"
#include "cms/revocation/http.h"
#include "cms/revocation/ldap.h"
#include "cms/revocation/ocsprequest.h"
#include "cms/revocation/responders.h"
#include "peers/revocation/judge.h"
#include "peers/revocation/systemcalls.h"
#include "support/bytes.h"
#include "support/clock.h"

namespace {

using pki::Identity;

// A certificate that names `count` different addresses on the server.
Identity namingMany(const WebServer& web, const std::string& extension, const std::string& kind, int count) {
    // With the kind "OCSP;" and a count of 2, this becomes "OCSP;URI:" and the address of /0, a
    // comma, and the same for /1. The paths differ so that no two entries are the same address.
    std::string places;
    for (int i = 0; i < count; ++i)
        places += (i != 0 ? "," : "") + kind + "URI:" + web.url("/" + std::to_string(i));
    return pki::makeLeaf("greedy", testRoot(), {.extensions = {{extension, places}}});
}

// One kind of revocation source for the tests below. `timeout` is the attribute that limits a
// single question, not a duration, and `refusal` is the reason expected when no address gives a
// usable answer.
struct Source {
    const char *name, *extension, *kind;
    int timeout;
    Settings settings;
    int refusal;
};
// GoogleTest finds this overload by the type of its argument, and PrintToStringParamName makes the
// test's name from the output. So a name may hold only letters, digits and underscores.
void PrintTo(const Source& source, std::ostream* out) {
    *out << source.name;
}

class AGreedyChain : public ::testing::TestWithParam<Source> {
protected:
    WebServer web;
    // Twelve addresses are more than the library is willing to try. The member follows `web`
    // because it needs the server's address.
    const Identity greedy = namingMany(web, GetParam().extension, GetParam().kind, 12);
};
INSTANTIATE_TEST_SUITE_P(
    Of, AGreedyChain,
    ::testing::Values(Source{"Responders", "authorityInfoAccess", "OCSP;", ZVT_OCSP_TIMEOUT, {{ZVT_OCSP_ENABLE, 1}}, undeterminedCode},
                      Source{"Lists", "crlDistributionPoints", "", ZVT_HTTP_CDP_TIMEOUT, followingPoints, noListCode}),
    ::testing::PrintToStringParamName());

TEST_P(AGreedyChain, MayNameEightPlaces) {
    EXPECT_EQ(Judge(GetParam().settings).reasonFor(greedy), GetParam().refusal);
    // Of the addresses /0 to /11, four are left alone.
    EXPECT_EQ(web.takeRequests().size(), 8u);
}

TEST_P(AGreedyChain, HasTwiceTheTimeOfOneQuestion) {
    // The server takes each request and stays silent until the client gives up, so a question ends
    // only by its time-out.
    web.setHandler([](const WebServer::Request& request) { request.waitForClose(); });
    EXPECT_EQ(Judge(GetParam().settings + Settings{{GetParam().timeout, 1}}).reasonFor(greedy), GetParam().refusal);
    // With one second for a question, the chain has two seconds. That is enough for two questions
    // that run their full time, and a third may just begin before the limit is noticed. Hence an
    // upper bound and not an exact count.
    EXPECT_LE(web.takeRequests().size(), 3u);
}

const Settings asking = {{ZVT_OCSP_ENABLE, 1}};

// A responder that stays silent until the test releases it.
struct HeldResponder {
    // Each request takes one off, so with 1 only the first request is delayed. The count is
    // atomic: of two requests that arrive together, just one can see the 1.
    std::atomic<int> held = 1;  // how many answers are delayed
    // To be set before the first request. It cannot be set earlier than the certificate, which in
    // turn needs the server's address.
    std::string content;
    // `hasBegun` tells the test that a delayed request has arrived, and `mayAnswer` lets that
    // request go on.
    std::counting_semaphore<> hasBegun{0}, mayAnswer{0};
    // The server is the last member. Its handler uses the others, so they have to exist before it
    // starts and must still be there while it ends.
    WebServer web{[this](const WebServer::Request& request) {
        if (held-- > 0) {
            hasBegun.release();
            // The wait has a limit, so a test that fails before the release does not hang. The
            // answer is sent in either case.
            mayAnswer.try_acquire_for(std::chrono::seconds(patience()));
        }
        request.answer(content);
    }};
};

// One handshake waits for the responder of the server's certificate. The others finish without a staple, or with the last one.
TEST(OwnStaples, HoldUpOneHandshake) {
    HeldResponder responder;
    const Identity own = pki::makeLeaf("localhost", testRoot(), namingResponder(responder.web.url()));
    responder.content = pki::ocspResponse(own, testRoot());
    const Settings stapling = {{ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, 1}};
    const Environment server(ZVT_SERVER_SESSION, pki::keyring({{own, "own"}}, {testRoot()}),
                             speak(TLS13) + asking + stapling + Settings{{ZVT_OCSP_TIMEOUT, 0}});
    // `indifferent` accepts a server without a staple. `strict` looks for a responder at a port
    // where none is expected, so its success proves that a staple came.
    const Judge indifferent(stapling), strict(stapling + Settings{{ZVT_OCSP_URL, "http://127.0.0.1:1"}});  // this one needs a staple
    const auto meet = [&](const Judge& judge) {
        const auto [near, far] = socketPair();
        Connection client(judge, near), connection(server, far);
        return shakeHands(client, connection).first;
    };
    // This handshake runs beside the test because the server, in the middle of it, waits for the
    // held answer.
    auto first = std::async(std::launch::async, [&] { return meet(strict); });
    // Only now is the question under way. Without this wait, one of the next handshakes could be
    // the one that asks and is held up.
    ASSERT_TRUE(responder.hasBegun.try_acquire_for(std::chrono::seconds(patience())));
    // While the answer is held, the server goes on without a staple: good enough for
    // `indifferent`, too little for `strict`.
    EXPECT_OK(meet(indifferent));
    EXPECT_NE(meet(strict), 0);
    responder.mayAnswer.release();
    EXPECT_OK(first.get());

    const auto failing = [](const WebServer::Request& request) { request.answer("", "500 Sorry"); };
    responder.web.setHandler(failing);
    EXPECT_OK(meet(strict)) << "the last staple is still used";
    // This answer takes the place of the last good staple. When the responder fails again, there
    // is nothing good left to fall back on.
    responder.web.serve(pki::ocspResponse(own, testRoot(), {.status = pki::Revocation::revoked}));
    EXPECT_NE(meet(strict), 0);
    responder.web.setHandler(failing);
    EXPECT_NE(meet(strict), 0) << "a revoked certificate has no last staple";
}

// One question never ends. The responder answers all the others, so they must still be asked.
TEST(OwnStaples, ComeAgainBesideALostQuestion) {
    // An allowance whose patience the test chooses. With 0 hours the caller does not wait for an
    // answer that is under way, and with 1 hour it waits longer than the test lasts.
    struct Client final : ZVTAllowance {
        explicit Client(std::chrono::hours time) : patience(time) {}
        Clock::duration getPatience() const override { return patience; }
        const std::chrono::hours patience;
    };
    HeldResponder responder;
    const Identity own = pki::makeLeaf("localhost", testRoot(), namingResponder(responder.web.url()));
    responder.content = pki::ocspResponse(own, testRoot());
    ZVTHttpSettings transfers;
    // The limit is exactly the size of the answer, which still passes.
    transfers.maxResponseSize = static_cast<int>(responder.content.size());
    ZVTOcspSettings settings;
    settings.useAIA = settings.generateNonce = true;
    // The client is used without a handshake, so that each question can have its own patience.
    ZVTOcspClient responders(settings, transfers);
    const ZVTASNx509Certificate certificate(text(own.der())), issuer(text(testRoot().der()));
    // The parameter hides the function patience() inside this lambda, as the member does inside
    // Client.
    const auto askFor = [&](int patience) {
        Client client{std::chrono::hours(patience)};
        return responders.getStaple(certificate, issuer, zvtGetOcspExtensions(settings), client).status;
    };
    // This is the question that gets stuck. The thread is declared after all that it uses, since
    // its destructor joins it, and the join needs the release at the end of the test.
    const std::jthread lost([&] { askFor(1); });
    ASSERT_TRUE(responder.hasBegun.try_acquire_for(std::chrono::seconds(patience())));
    // Someone without patience gets nothing while the first question is open. The next caller has
    // patience and is served by a question of its own, although the first is still open. After
    // that a staple is there, even for a caller who does not wait.
    EXPECT_EQ(askFor(0), ZVTError::Chain::revocationUndetermined);
    EXPECT_EQ(askFor(1), 0);
    EXPECT_EQ(askFor(0), 0);
    responder.mayAnswer.release();
}

// The responder answers another question meanwhile, so only a single answer is lost. A pause would leave all peers with a nonce without a staple.
TEST(OwnStaples, AreAskedForAfterASingleLostAnswer) {
    struct Transfers final : ZVTCURLAgent {
        std::string content;
        mutable std::atomic<bool> isFirst = true;
        mutable std::binary_semaphore hasBegun{0}, isLost{0};
        int operator()(Transfer& transfer) const override {
            // `exchange` lets exactly one call through, even if two arrive together. That call
            // waits and then reports a failure with 1; the others deliver the answer with status
            // 200.
            if (isFirst.exchange(false)) {
                hasBegun.release();
                isLost.try_acquire_for(std::chrono::seconds(patience()));
                return 1;
            }
            transfer.response = ZVTBuffer(text(content));
            transfer.resultCode = 200;
            return 0;
        }
    };
    const Identity own = pki::makeLeaf("localhost", testRoot(), namingResponder("http://responder"));
    const auto transfers = std::make_shared<Transfers>();
    transfers->content = pki::ocspResponse(own, testRoot());
    constexpr int timeout = 1;
    ZVTOcspSettings settings;
    settings.useAIA = settings.generateNonce = true;
    ZVTHttpSettings http;
    // The test keeps its own pointer to the agent, because it needs the semaphores while the
    // client is using it.
    http.agent = transfers;
    http.timeout = timeout;
    ZVTOcspClient responders(settings, http);
    const ZVTASNx509Certificate certificate(text(own.der())), issuer(text(testRoot().der()));
    const auto ask = [&] {
        ZVTAllowance allowance;
        return responders.getStaple(certificate, issuer, zvtGetOcspExtensions(settings), allowance).status;
    };
    std::thread first([&] { EXPECT_NE(ask(), 0); });
    // EXPECT and not ASSERT: an ASSERT would leave the function with `first` still running, and
    // the destructor of a std::thread that was not joined ends the program.
    EXPECT_TRUE(transfers->hasBegun.try_acquire_for(std::chrono::seconds(patience())));
    // This question is answered while the first is still open. It is the proof that the responder
    // is alive.
    EXPECT_EQ(ask(), 0);
    // The first question has now lasted for at least its whole time-out, so its failure looks like
    // silence and not like a quick error.
    std::this_thread::sleep_for(std::chrono::seconds(timeout));
    transfers->isLost.release();
    first.join();
    // Had the loss started a pause, there would be no staple here.
    EXPECT_EQ(ask(), 0);
}

// After half of a staple's lifetime, the server looks for a new one. If the responder is silent then, the old staple is still valid.
TEST(OwnStaples, CountWhileNoneComesInTheirPlace) {
    constexpr int timeout = 30, hour = 60 * 60;
    const ClockStandIn clock;
    WebServer web;
    const Identity own = pki::makeLeaf("localhost", testRoot(), namingResponder(web.url()));
    // The answer ends after 48 hours. The handshake at hour 25 lies beyond half of that time, and
    // the one at hour 26 is still well before the end.
    web.serve(pki::ocspResponse(own, testRoot(), {.toDays = 2}));
    const Settings stapling = {{ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, 1}};
    const Environment server(ZVT_SERVER_SESSION, pki::keyring({{own, "own"}}, {testRoot()}),
                             speak(TLS13) + asking + stapling + Settings{{ZVT_OCSP_CLIENT_CACHE_SIZE, 4}, {ZVT_OCSP_TIMEOUT, timeout}});
    const Judge livingByStaples(stapling + Settings{{ZVT_OCSP_URL, "http://127.0.0.1:1"}});
    const auto meet = [&] {
        const auto [near, far] = socketPair();
        Connection client(livingByStaples, near), connection(server, far);
        EXPECT_OK(shakeHands(client, connection).first);
    };
    meet();
    web.setHandler([](const WebServer::Request& request) { request.waitForClose(); });
    // This measures the time that really passes, which the shifted clock of the test does not
    // change.
    const auto start = std::chrono::steady_clock::now();
    // The first staple cost one request. At hour 25 the server looks for a new one and meets
    // silence; at hour 26 it does not ask. That makes the two requests expected below.
    for (const int hours : {25, 1}) {
        ClockStandIn::pass(hours * hour);
        meet();
    }
    // No handshake may have waited for the full 30 seconds of the question.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(timeout));
    EXPECT_EQ(web.takeRequests().size(), 2u) << "the silent responder is left alone for a while";
}

// If an event loop fetches its own staple, all its clients have to wait.
class OwnStaplesInALoop : public ::testing::Test {
protected:
    WebServer web;
    const Identity own = pki::makeLeaf("localhost", testRoot(), namingResponder(web.url()));
    const Settings stapling = {{ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, 1}}, makingNonces = {{ZVT_OCSP_NONCE_GENERATION_ENABLE, 1}};

    int meet(const Judge& client, const Environment& loop) const {
        const auto [near, far] = socketPair();
        Connection first(client, near), second(loop, far);
        return shakeHands(first, second).first;
    }
    // The settings of a test are added last, to those that each loop needs: the event-driven mode,
    // questions to responders, and stapling.
    Environment makeLoop(const Version& version, const Settings& settings) const {
        return {ZVT_SERVER_SESSION, pki::keyring({{own, "own"}}, {testRoot()}), speak(version) + eventDriven + asking + stapling + settings};
    }
};

TEST_F(OwnStaplesInALoop, AreFetchedOnceForAll) {
    web.serve(pki::ocspResponse(own, testRoot()));
    for (const Version* version : {&TLS12, &TLS13}) {
        for (const Settings& settings : {Settings(), makingNonces}) {
            // A new environment for each combination has no staple yet, so each combination costs
            // one request.
            const Environment loop = makeLoop(*version, settings);
            const Settings livingByStaples = stapling + Settings{{ZVT_OCSP_URL, "http://127.0.0.1:1"}};
            // Neither judge can reach a responder of its own, so both depend on the staple. One of
            // them sends a nonce, and it must be content with a staple that was fetched for all.
            const Judge withNonce(livingByStaples + makingNonces, *version), without(livingByStaples, *version);
            // Six handshakes, and one request for all of them. The order of the two in a pair is
            // not fixed, so either judge may be the one that comes first.
            for (int i = 0; i < 3; ++i)
                EXPECT_EQ(std::pair(meet(withNonce, loop), meet(without, loop)), std::pair(0, 0));
            EXPECT_EQ(web.takeRequests().size(), 1u);
        }
    }
}

TEST_F(OwnStaplesInALoop, AreNotAskedForAgainSoonAfterSilence) {
    web.setHandler([](const WebServer::Request& request) { request.waitForClose(); });
    const Environment loop = makeLoop(TLS13, {{ZVT_OCSP_TIMEOUT, 1}});
    // This client asks for a staple but does without one, so its handshakes succeed while the
    // responder is silent.
    const Judge client(stapling);
    const auto start = std::chrono::steady_clock::now();
    // Four seconds are several times the time-out of one second. A server that asked again after
    // each time-out would send more than one request.
    while (std::chrono::steady_clock::now() < start + std::chrono::seconds(4))
        EXPECT_OK(meet(client, loop));
    EXPECT_EQ(web.takeRequests().size(), 1u);
}

// One address for all certificates. Behind it, one authority's responder is silent.
TEST(ARelay, ThatIsSilentAboutOneIssuerAnswersForTheOthers) {
    const Identity middle = pki::makeAuthority("middle", {}, &testRoot()), lost = pki::makeLeaf("lost", middle),
                   innocent = pki::makeLeaf("innocent", testRoot());
    WebServer relay([&](const WebServer::Request& request) {
        // A request for one certificate carries its serial number as raw bytes, so a search in the
        // body shows who is meant. The certificate `lost` is not in this list, and a question
        // about it ends in the silence below.
        for (const Identity* each : {&middle, &innocent}) {
            const ASN1_INTEGER* const serial = X509_get0_serialNumber(each->certificate.get());
            const unsigned char* const digits = ASN1_STRING_get0_data(serial);
            if (request.body.find(std::string(digits, digits + ASN1_STRING_length(serial))) != std::string::npos)
                return request.answer(pki::ocspResponse(*each, testRoot()));
        }
        request.waitForClose();
    });
    const Judge judge({{ZVT_OCSP_URL, relay.url()}, {ZVT_OCSP_TIMEOUT, 3}});
    // The silence concerns the issuer `middle`. The question about `innocent` goes to the same
    // address directly afterwards, and fails if the silence is held against the address as a
    // whole.
    EXPECT_EQ(judge.meet(lost, {middle}).reason, undeterminedCode);
    EXPECT_EQ(judge.reasonFor(innocent), 0);
}

TEST(AnAddress, ThatLosesOneAnswerIsAskedAgainAtOnce) {
    WebServer web;
    for (const auto& [naming, settings] : {std::pair(namingResponder(web.url()), asking + Settings{{ZVT_OCSP_TIMEOUT, 2}}),
                                           {namingList(web.url("/list")), followingPoints + Settings{{ZVT_HTTP_CDP_TIMEOUT, 2}}}}) {
        const Identity peer = pki::makeLeaf("peer", testRoot(), naming);
        const Judge judge(settings);
        web.setHandler([](const WebServer::Request& request) { request.waitForClose(); });
        EXPECT_NE(judge.reasonFor(peer), 0);
        // One handler does for both rounds: the target /list occurs only in the round that names a
        // list.
        web.setHandler([&](const WebServer::Request& request) {
            request.answer(request.target == "/list" ? pki::revocationList(testRoot()) : pki::ocspResponse(peer, testRoot()));
        });
        // The same judge asks again without a pause, since one lost answer says little about the
        // address.
        EXPECT_EQ(judge.reasonFor(peer), 0);
    }
}

// When the first connection is closed, its question ends. The second one has waited for the same answer, and now asks for itself.
TEST(AQuestion, EndsWithItsConnectionAndGoesOnForOthers) {
    HeldResponder responder;
    const Identity peer = pki::makeLeaf("peer", testRoot(), namingResponder(responder.web.url()));
    responder.content = pki::ocspResponse(peer, testRoot());
    const Judge judge(asking + Settings{{ZVT_OCSP_TIMEOUT, 0}, {ZVT_OCSP_CLIENT_CACHE_SIZE, 4}});
    const Environment server(ZVT_SERVER_SESSION, pki::keyring({{peer, "peer"}}, {testRoot()}), speak(TLS13));
    const auto begin = [&](Connection& own, int far) {
        // The handle is copied before the thread starts, because the test closes the connection
        // through the address of `first.handle` meanwhile. `far` is copied because the parameter
        // ends when `begin` returns.
        return std::async(std::launch::async, [&, far, handle = own.handle] {
            Connection theirs(server, far);
            std::thread other([&] { theirs.handshake(); });
            const int code = zvt_secure_soc_init(handle);
            // If the judge's side fails, the server's side would go on waiting for data. Shutting
            // its socket down ends that handshake, so that the join returns.
            if (code != 0)
                shutdown(far, SHUT_RDWR);
            other.join();
            return code;
        });
    };
    const auto [near, far] = socketPair();
    Connection first(judge, near);
    auto asked = begin(first, far);
    ASSERT_TRUE(responder.hasBegun.try_acquire_for(std::chrono::seconds(patience())));
    int state = 0;
    // An attribute can be read while the handshake waits, so the question does not lock the
    // connection against other calls. The value itself does not matter.
    EXPECT_OK(zvt_attribute_get_numeric_value(first.handle, ZVT_FD, &state));
    const auto [near2, far2] = socketPair();
    Connection second(judge, near2);
    auto waiting = begin(second, far2);
    EXPECT_OK(zvt_secure_soc_close(&first.handle));
    // The handshake of a connection that is closed under it ends with an error, although its
    // answer is still held.
    EXPECT_EQ(asked.get(), ZVT_INVALID_HANDLE);
    // The first request is still held here. So this success cannot come from its answer, but needs
    // a second request, which the responder answers at once.
    EXPECT_OK(waiting.get());
    responder.mayAnswer.release();
}

TEST(AQuestion, DoesNotHoldACloseWithALimit) {
    HeldResponder responder;
    const Identity peer = pki::makeLeaf("peer", testRoot(), namingResponder(responder.web.url()));
    responder.content = pki::ocspResponse(peer, testRoot());
    const Judge judge(asking + Settings{{ZVT_OCSP_TIMEOUT, 0}, {ZVT_CLOSELOCK_TIMEOUT, 1}});
    const Environment server(ZVT_SERVER_SESSION, pki::keyring({{peer, "peer"}}, {testRoot()}), speak(TLS13));
    const auto [near, far] = socketPair();
    Connection own(judge, near), theirs(server, far);
    auto handshake = std::async(std::launch::async, [&] { return shakeHands(own, theirs); });
    ASSERT_TRUE(responder.hasBegun.try_acquire_for(std::chrono::seconds(patience())));
    // A copy of the handle is given to the close, so that `own` keeps its handle whatever the call
    // does to the variable.
    void* handle = own.handle;
    // The handshake holds the connection, and after its limit of one second the close gives up
    // instead of waiting on.
    EXPECT_EQ(zvt_secure_soc_close(&handle), ZVT_ERROR_TIMEOUT);
    responder.mayAnswer.release();
    EXPECT_EQ(handshake.get(), std::pair(0, 0)) << "the refused close has changed nothing";
}

TEST(AQuestion, IsNotWaitedForBehindAFork) {
    HeldResponder responder;
    const Identity peer = pki::makeLeaf("peer", testRoot(), namingResponder(responder.web.url()));
    responder.content = pki::ocspResponse(peer, testRoot());
    ZVTHttpSettings transfers;
    transfers.maxResponseSize = static_cast<int>(responder.content.size());
    ZVTOcspSettings settings;
    settings.useAIA = true;
    ZVTOcspClient responders(settings, transfers);
    const ZVTASNx509Certificate certificate(text(peer.der())), issuer(text(testRoot().der()));
    const auto ask = [&] {
        ZVTAllowance allowance;
        return responders.ask(certificate, issuer, allowance).status;
    };
    // The parent's question, which stays open while the child is asked. The thread is joined at
    // the end of the test, after the release.
    const std::jthread asking([&] { EXPECT_EQ(ask(), 0); });
    ASSERT_TRUE(responder.hasBegun.try_acquire_for(std::chrono::seconds(patience())));
    // A fork copies the memory but not the other threads. The child sees a question under way that
    // nobody in its process will finish, so it has to ask for itself. The responder delays only
    // the first request, so the child is answered at once.
    EXPECT_EQ(answerOfChild([&] { return std::to_string(ask()); }), "0");
    responder.mayAnswer.release();
}

// Each question leaves a look-up that has not returned.
TEST(ASilentNameServer, HoldsNoQuestionBeyondItsTimeOut) {
    const SilentNameServer names;
    const ZVTString url = "http://" + SilentNameServer::host;
    ZVTHttpSettings settings;
    settings.timeout = 1;
    EXPECT_THROW(ZVTHttpClient(settings).fetch({.server = url, .url = url}, {}), ZVTException);
    // The later counts build on this number, so they hold with either behaviour of libcurl.
    const int ofHttp = names.countOfWaiting();  // libcurl looks the name up once, or from 8.20 on once for each family of addresses
    EXPECT_GE(ofHttp, 1);

    ZVTDIRConnectInfo info;
    info.server = SilentNameServer::host;
    info.port = 389;
    info.connectTimeout = 1;
    EXPECT_THROW(ZVTDIRManager(info).checkConnection(), ZVTDIRException);
    EXPECT_EQ(names.countOfWaiting(), ofHttp + 1);

    // Now no time-out ends the look-up, only the stop token. The thread waits until the new
    // look-up is counted, so that the request to stop arrives in the middle of it.
    info.connectTimeout = 0;
    std::stop_source stop;
    const std::jthread closer([&] {
        while (names.countOfWaiting() < ofHttp + 2)
            std::this_thread::yield();
        stop.request_stop();
    });
    EXPECT_THROW(ZVTDIRManager(info).getLists("CN=any", stop.get_token()), ZVTDIRException);
    EXPECT_EQ(names.countOfWaiting(), ofHttp + 2);
}

// After a while, the system reports that the look-up has failed. If the library took that for an answer, each handshake would wait anew.
TEST(ASilentNameServer, CountsAsSilence) {
    // The look-up fails a tenth of a second after the longest time the library reckons with. A
    // failure that comes so late has to be reported as ZVTSilence.
    const SilentNameServer names(zvtLongestLookUp + std::chrono::milliseconds(100));
    // The silent name is either the host of the address or the proxy. Both have to end in the same
    // exception.
    const auto fetch = [](const std::string& host, const std::string& proxy) {
        const ZVTString url = "http://" + host;
        ZVTHttpSettings settings;
        settings.proxy = proxy;
        EXPECT_THROW(ZVTHttpClient(settings).fetch({.server = url, .url = url}, {}), ZVTSilence);
    };
    // The two transfers run beside the LDAP question below, so the test waits for the name server
    // about once and not three times.
    const std::jthread responder(fetch, SilentNameServer::host, ""), proxy(fetch, "127.0.0.1", SilentNameServer::host);
    ZVTDIRConnectInfo info;
    info.server = SilentNameServer::host;
    info.port = 389;
    EXPECT_THROW(ZVTDIRManager(info).getLists("CN=any"), ZVTSilence);
}

}  // namespace
