// Revocation lists at the http addresses in certificates.

#include <map>

#include "peers/revocation/judge.h"
#include "support/clock.h"

namespace {

// Family hands each issuer's name to the naming function, which yields the targets /root, /middle
// and /fallen. Every list is signed by the issuer it is named after, so the root's list reports
// `fallen` and the middle's reports `revoked`.
TEST(WebLists, EveryMemberOfAPathIsLookedUp) {
    WebServer web;
    // The server comes first because the certificates carry its address. The lists come after the
    // family because they name its certificates.
    const Family family([&](const std::string& issuer) { return namingList(web.url("/" + issuer)); });
    const std::map<std::string, std::string> lists = {{"/root", pki::revocationList(testRoot(), {.revoked = {family.fallen}})},
                                                      {"/middle", pki::revocationList(family.middle, {.revoked = {family.revoked}})},
                                                      {"/fallen", pki::revocationList(family.fallen)}};
    // `at` throws for a target that is not in the map, so a request for an unexpected path gets
    // none of these lists.
    web.setHandler([lists](const WebServer::Request& request) { request.answer(lists.at(request.target)); });
    family.expectVerdicts(followingPoints);
}

class Lists : public testing::Test {
protected:
    // It has to stay above `peer`, whose initializer already needs the server's address.
    WebServer web;
    const pki::Identity peer = pki::makeLeaf("peer", testRoot(), namingList(web.url()));

    static std::string list(const pki::List& content = {}) { return pki::revocationList(testRoot(), content); }
    // The scope goes into a critical extension: scoped("onlyCA:TRUE") makes the value
    // "critical,onlyCA:TRUE".
    static std::string scoped(const std::string& scope) { return list({.extensions = {{"issuingDistributionPoint", "critical," + scope}}}); }
};

TEST_F(Lists, BadTransfersRefuseTheChain) {
    for (const BadTransfer& row : badTransfers(list(), 204800)) {
        SCOPED_TRACE(row.what);
        web.setHandler(row.handler);
        // Each row gets a judge of its own, so nothing that one bad transfer leaves behind can
        // decide the next row.
        const Judge::Verdict verdict = Judge(followingPoints + Settings{{ZVT_HTTP_CDP_TIMEOUT, row.timeout}, {ZVT_OCSP_MAX_FOLLOWS, 3}}).meet(peer);
        EXPECT_EQ(verdict.reason, noListCode);
        EXPECT_TRUE(verdict.unknownSubject.starts_with("CN=peer"));
    }
}

TEST_F(Lists, OnlyACurrentListOfTheIssuerThatCoversTheCertificateCounts) {
    const pki::Identity stranger = pki::makeAuthority("Stranger");
    const struct {
        const char* what;
        std::string list;
        // A row that gives no code expects a refusal.
        int reason = noListCode;
    } rows[] = {
        {"good", list(), 0},
        {"a clock that is two minutes ahead", list({.fromMinutes = 2}), 0},
        {"for this point", scoped("fullname:URI:" + web.url()), 0},
        {"for end entities", scoped("onlyuser:TRUE"), 0},
        {"unknown extension", list({.extensions = {{"1.2.3.4", "DER:0500"}}}), 0},
        {"signed by another", list({.signer = &stranger})},
        {"of another issuer", pki::revocationList(stranger, {.signer = &testRoot()})},
        {"stale", list({.toMinutes = -10})},
        {"from the future", list({.fromMinutes = 60})},
        {"for another point", scoped("fullname:URI:" + web.url("/other"))},
        {"for authorities", scoped("onlyCA:TRUE")},
        {"for attribute certificates", scoped("onlyAA:TRUE")},
        {"for some reasons", scoped("onlysomereasons:superseded")},
        {"indirect", scoped("indirectCRL:TRUE")},
        {"delta", list({.extensions = {{"2.5.29.27", "DER:020101"}}})},
        {"unknown critical extension", list({.extensions = {{"1.2.3.4", "critical,DER:0500"}}})},
        {"the same in an entry", list({.entryExtensions = {{"1.2.3.4", "critical,DER:0500"}}, .strangers = 1})},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        // The judge lives for both halves of a row. The first list costs one request in any case.
        // If it counted, as for "good", the second verdict comes from the cache without a request.
        // If it did not, as for "stale", nothing may have been kept, and the good list that is
        // served next costs another request.
        const Judge judge(followingPoints + Settings{{ZVT_HTTP_CRL_CACHE_SIZE, 4}});
        web.serve(row.list);
        EXPECT_EQ(judge.reasonFor(peer), row.reason);
        EXPECT_EQ(web.takeRequests().size(), 1u);
        web.serve(list());
        EXPECT_EQ(judge.reasonFor(peer), 0);
        EXPECT_EQ(web.takeRequests().size(), row.reason == 0 ? 0u : 1u) << "only a list that counts is cached";
    }
}

TEST_F(Lists, ACertificateThatIsNotCoveredTakesTheListFromNobody) {
    // With room for one list, the peer and the authority `middle` compete for the same entry,
    // since both name the same address.
    const Judge judge(followingPoints + Settings{{ZVT_HTTP_CRL_CACHE_SIZE, 1}});
    const pki::Identity middle = pki::makeAuthority("middle", namingList(web.url()), &testRoot());
    web.serve(scoped("onlyuser:TRUE"));
    EXPECT_EQ(judge.reasonFor(peer), 0);
    // The list is for end entities, so it says nothing about `middle`. Refusing it here must not
    // push it out of the cache, where it still serves the peer.
    EXPECT_EQ(judge.meet(pki::makeLeaf("below", middle), {middle}).reason, noListCode);
    web.takeRequests();
    EXPECT_EQ(judge.reasonFor(peer), 0);
    EXPECT_TRUE(web.takeRequests().empty());

    web.serve(list());
    // The first round has to fetch, as the cached list does not cover `middle`. The second finds
    // the new list in the cache.
    for (const unsigned requests : {1u, 0u}) {
        EXPECT_EQ(judge.meet(pki::makeLeaf("below", middle), {middle}).reason, 0);
        EXPECT_EQ(web.takeRequests().size(), requests) << "a list that covers the certificate replaces the other one";
    }
}

TEST_F(Lists, AnIssuerMustBeAllowedToSignThem) {
    // This key usage permits signing certificates but not lists. So the list below comes from the
    // right issuer and is still refused.
    const pki::Identity middle = pki::makeAuthority("middle", {.extensions = {{"keyUsage", "critical,keyCertSign"}}}, &testRoot());
    web.serve(pki::revocationList(middle));
    EXPECT_EQ(Judge(followingPoints).meet(pki::makeLeaf("peer", middle, namingList(web.url())), {middle}).reason, noListCode);
}

TEST_F(Lists, ALargeListIsFetchedOnce) {
    const pki::Identity other = pki::makeLeaf("other", testRoot(), namingList(web.url()));
    web.serve(list({.revoked = {other}, .strangers = 100000}));
    EXPECT_EQ(Judge(followingPoints).reasonFor(peer), noListCode) << "beyond the usual size";
    // Drops the requests of the first judge; the count below is for the second one.
    web.takeRequests();
    // The size limit rises to 4 << 20, that is 4194304 bytes. In the statistics below, the look-up
    // for `peer` is the miss that fills the cache, and the one for `other` is the hit.
    const Judge judge(followingPoints + Settings{{ZVT_HTTP_CRL_CACHE_SIZE, 4}, {ZVT_HTTP_CDP_MAX_RESPONSE_SIZE, 4 << 20}, {ZVT_HTTP_CDP_TIMEOUT, 0}});
    EXPECT_EQ(judge.reasonFor(peer), 0);
    EXPECT_EQ(judge.reasonFor(other), revokedCode);
    EXPECT_EQ(web.takeRequests().size(), 1u);
    EXPECT_STREQ(getText(judge.handle, ZVT_CRLCACHE_SOURCES).c_str(), "CRL cache via CDP URI:     size=4 entries=1 hits=1 misses=1 expired=0\n");
}

TEST_F(Lists, TheCacheDoesNotOutlastTheNextUpdate) {
    const Judge judge(followingPoints + Settings{{ZVT_HTTP_CRL_CACHE_SIZE, 4}});
    const ClockStandIn clock;
    web.serve(list({.toMinutes = 1}));
    EXPECT_EQ(judge.reasonFor(peer), 0);
    web.serve(list({.revoked = {peer}}));
    // The list ends after 60 seconds, so at 61 the cached copy no longer counts and the list with
    // the revocation is fetched.
    clock.pass(61);
    EXPECT_EQ(judge.reasonFor(peer), revokedCode);
}

TEST_F(Lists, TheNextPointStandsInForOneThatFails) {
    // The comma and the second "URI:" turn one argument into two addresses, in OpenSSL's syntax
    // for extension values. The list revokes the certificate because this verdict, unlike a mere
    // refusal, shows that the second address was read.
    const pki::Identity twice = pki::makeLeaf("twice", testRoot(), namingList("http://127.0.0.1:1/,URI:" + web.url()));
    web.serve(list({.revoked = {twice}}));
    EXPECT_EQ(Judge(followingPoints).reasonFor(twice), revokedCode);
}

TEST_F(Lists, ProxyAndSwitch) {
    WebServer proxy;
    // Only the proxy is given a list, so the revocation shows that the request went through it.
    proxy.serve(list({.revoked = {peer}}));
    const Settings throughProxy = followingPoints + Settings{{ZVT_HTTP_PROXY_SERVER_NAME, "127.0.0.1"}, {ZVT_HTTP_PROXY_SERVER_PORT, proxy.port()}};
    EXPECT_EQ(Judge(throughProxy).reasonFor(peer), revokedCode);
    const Judge::Verdict unchecked = Judge(throughProxy + Settings{{ZVT_URI_CDP_DISABLE, 1}}).meet(peer);
    EXPECT_EQ(unchecked.code, 0);
    EXPECT_EQ(unchecked.warning, undeterminedCode);
}

TEST_F(Lists, RevokedFromAnySourceSettlesIt) {
    WebServer responder;
    const pki::Identity both =
        pki::makeLeaf("both", testRoot(), {.extensions = namingList(web.url()).extensions + namingResponder(responder.url()).extensions});
    const std::string good = pki::ocspResponse(both, testRoot()), revoked = pki::ocspResponse(both, testRoot(), {.status = pki::Revocation::revoked});
    const struct {
        std::string answer, list;
        int reason;
    } rows[] = {{good, list(), 0},
                {good, list({.revoked = {both}}), revokedCode},
                {"", list({.revoked = {both}}), revokedCode},
                {revoked, "", revokedCode},
                {"", list(), undeterminedCode},
                {good, "", noListCode},
                {"", "", undeterminedCode}};  // a code that an application's callback cannot accept
    // The rows share one judge and give different answers for the same certificate, so an answer
    // kept from one row would falsify the next. The judge is given no cache size.
    const Judge judge(followingPoints + Settings{{ZVT_OCSP_ENABLE, 1}});
    for (const auto& row : rows) {
        responder.serve(row.answer);
        web.serve(row.list);
        EXPECT_EQ(judge.reasonFor(both), row.reason) << &row - rows;
    }
}

}  // namespace
