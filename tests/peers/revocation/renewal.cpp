// How soon the library asks again for an answer or a list that is in a cache, or on which a cached verdict depends.

#include "peers/revocation/judge.h"
#include "support/clock.h"

namespace {

// Whether the time at which the next answer or list is due lies in the future, has come already,
// or is not given.
enum class NextUpdate { ahead, late, none };

// The address and the peer exist only inside the test, so `naming` and `publish` are functions
// that it calls when it has them.
struct Kind {
    const char* name;
    Settings settings;
    std::function<pki::Options(const std::string& url)> naming;
    std::function<std::string(const pki::Identity& peer, NextUpdate next, bool isRevoked)> publish;
};
void PrintTo(const Kind& kind, std::ostream* out) {
    *out << kind.name;
}

std::string makeAnswer(const pki::Identity& peer, NextUpdate next, bool isRevoked) {
    // For `none`, the 7 days have no effect, because the answer does not name its end.
    return pki::ocspResponse(peer, testRoot(),
                             {.status = isRevoked ? pki::Revocation::revoked : pki::Revocation::good,
                              .toDays = next == NextUpdate::late ? 0 : 7,
                              .namesEnd = next != NextUpdate::none});
}
std::string makeList(const pki::Identity& peer, NextUpdate next, bool isRevoked) {
    // `late` means one minute ago. The test expects such a list to count still, whereas lists.cpp
    // has one refused that ended ten minutes ago.
    return pki::revocationList(testRoot(), {.revoked = isRevoked ? std::vector{peer} : std::vector<pki::Identity>(),
                                            .toMinutes = next == NextUpdate::late ? -1 : 600,
                                            .namesEnd = next != NextUpdate::none});
}

const Settings askingResponders = {{ZVT_OCSP_ENABLE, 1}, {ZVT_OCSP_CLIENT_CACHE_SIZE, 4}},
               askingForLists = followingPoints + Settings{{ZVT_HTTP_CRL_CACHE_SIZE, 4}}, keepingVerdicts = {{ZVT_VALIDATION_STATUS_CACHE_SIZE, 8}};

class Renewal : public ::testing::TestWithParam<Kind> {};
INSTANTIATE_TEST_SUITE_P(Of, Renewal,
                         ::testing::Values(Kind{"Answers", askingResponders, namingResponder, makeAnswer},
                                           Kind{"Lists", askingForLists, namingList, makeList},
                                           Kind{"VerdictsOnAnswers", askingResponders + keepingVerdicts, namingResponder, makeAnswer},
                                           Kind{"VerdictsOnLists", askingForLists + keepingVerdicts, namingList, makeList}),
                         ::testing::PrintToStringParamName());

TEST_P(Renewal, ComesWithTheNextUpdateOrAfterAMoment) {
    for (const NextUpdate next : {NextUpdate::ahead, NextUpdate::late, NextUpdate::none}) {
        SCOPED_TRACE(static_cast<int>(next));
        WebServer web;
        const ClockStandIn clock;
        const pki::Identity peer = pki::makeLeaf("peer", testRoot(), GetParam().naming(web.url()));
        // A new judge for each round begins with empty caches, so the first verdict always costs a
        // request.
        const Judge judge(GetParam().settings);
        web.serve(GetParam().publish(peer, next, false));
        EXPECT_EQ(judge.reasonFor(peer), 0);
        // From here on, the source says "revoked". A verdict of 0 therefore comes from something
        // that was kept.
        web.serve(GetParam().publish(peer, next, true));
        clock.pass(15);
        EXPECT_EQ(judge.reasonFor(peer), 0);
        EXPECT_EQ(web.takeRequests().size(), 1u);
        // Together 31 seconds. If the next update is ahead, the kept result still counts. For
        // `late` and `none` it is used for a moment only: still at 15 seconds, no longer at 31.
        clock.pass(16);
        EXPECT_EQ(judge.reasonFor(peer), next == NextUpdate::ahead ? 0 : revokedCode);
    }
}

}  // namespace
