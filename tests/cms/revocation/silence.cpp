#include "cms/revocation/silence.h"

#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;

class Silence : public testing::Test {
protected:
    static inline ZVTSilentAddresses::Clock::time_point time;
    ZVTSilentAddresses addresses{[] { return time; }};
    std::stop_source stop;

    enum Reply { good, useless, none };
    // Returns whether the question was asked at all. A question takes 30 seconds.
    bool asks(
        const ZVTString& address, Reply reply, const std::function<void()>& meanwhile = [] {}) {
        bool isPut = false;
        try {
            addresses.ask(address, 30s, stop.get_token(), [&] {
                isPut = true;
                time += 30s;
                meanwhile();
                if (reply == none)
                    throwError<ZVTSilent<ZVTException>>(ZVTError::Chain::revocationUndetermined);
                if (reply == useless)
                    throwError(ZVTError::Chain::revocationUndetermined);
                return 0;
            });
        } catch (const ZVTException&) {
        }
        return isPut;
    }
};

// A single answer can get lost, so one caller asks again at once. If there is no answer again, the address is avoided for as long as that question
// has waited.
TEST_F(Silence, IsAnsweredWithAsMuchOfItWhenItGoesOn) {
    EXPECT_TRUE(asks("a", none));
    EXPECT_TRUE(asks("a", none, [&] { EXPECT_FALSE(asks("a", good)) << "only one caller asks again"; }));
    EXPECT_FALSE(asks("a", good));
    EXPECT_THROW(addresses.demandHope("a"), ZVTException);
    EXPECT_TRUE(asks("b", good));
    EXPECT_TRUE(asks("a", good));
    EXPECT_TRUE(asks("a", good));
}

TEST_F(Silence, IsBrokenByOneCaller) {
    asks("a", none);
    asks("a", none);
    time += 31s;
    EXPECT_TRUE(asks("a", none, [&] { EXPECT_FALSE(asks("a", good)); }));
    EXPECT_FALSE(asks("a", good)) << "the address was silent again, so it is avoided again";
}

// An older question may still be waiting for its answer. It must not keep others from trying the silent address again.
TEST_F(Silence, IsBrokenBesideOlderQuestions) {
    asks("a", none, [&] {
        asks("a", none);
        EXPECT_TRUE(asks("a", good));
    });
    EXPECT_TRUE(asks("a", good));
}

// A silent name server or a busy machine may delay a question beyond its time-out. Even then, it counts only for the length of the time-out.
TEST_F(Silence, CountsNoLongerThanTheTimeOut) {
    asks("a", none);
    EXPECT_TRUE(asks("a", none, [] { time += 1h; }));
    EXPECT_FALSE(asks("a", good));
    time += 31s;
    EXPECT_TRUE(asks("a", good));
}

TEST_F(Silence, IsForgottenWhenNobodyHasAskedForLong) {
    asks("a", none);
    time += 1h;
    EXPECT_TRUE(asks("a", none, [&] { EXPECT_TRUE(asks("b", good)); }));
    EXPECT_TRUE(asks("a", good));
}

TEST_F(Silence, TowardsOneIsNoneWhereOthersAreAnswered) {
    EXPECT_TRUE(asks("a", none, [&] { EXPECT_TRUE(asks("a", good)); }));
    EXPECT_TRUE(asks("a", good));
}

TEST_F(Silence, IsNoRefusalAndNoQuestionThatWasStopped) {
    EXPECT_TRUE(asks("a", useless));
    EXPECT_TRUE(asks("a", useless));
    asks("b", none);
    asks("b", none);
    time += 31s;
    EXPECT_TRUE(asks("b", useless, [&] { stop.request_stop(); }));
    EXPECT_TRUE(asks("b", none)) << "the stopped question has told nothing, so the next caller may ask";
    EXPECT_FALSE(asks("b", good));
}

}  // namespace
