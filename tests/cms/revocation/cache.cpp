#include "cms/revocation/cache.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <thread>

namespace {

struct Fetched {
    std::int64_t until;
};

class FetchCache : public testing::Test {
protected:
    ZVTFetchCache<Fetched> cache{2};
    ZVTAllowance allowance;

    bool fetches(const std::string& key, std::int64_t now = 0, std::int64_t until = 100) {
        bool fetched = false;
        const auto fetch = [&] {
            fetched = true;
            return Fetched{until};
        };
        cache.get(key, fetch, allowance, now);
        return fetched;
    }
};

TEST_F(FetchCache, EntriesEndWithTheirTime) {
    EXPECT_TRUE(fetches("a"));
    EXPECT_FALSE(fetches("a", 99));
    EXPECT_TRUE(fetches("a", 100));
    EXPECT_EQ(cache.getStatistics(), "size=2 entries=0 hits=1 misses=2 expired=1\n");
}

TEST_F(FetchCache, WhatWasNotUsedForLongestGivesWay) {
    fetches("a");
    fetches("b");
    fetches("a");
    fetches("c");
    fetches("failure", 0, 0);  // takes nobody's place
    EXPECT_FALSE(fetches("a"));
    EXPECT_FALSE(fetches("c"));
    EXPECT_TRUE(fetches("b"));
}

TEST_F(FetchCache, AnExceptionIsNotKept) {
    EXPECT_THROW(cache.get(
                     "a", []() -> Fetched { throw std::runtime_error("no"); }, allowance),
                 std::runtime_error);
    EXPECT_TRUE(fetches("a"));
}

struct PatientAllowance final : ZVTAllowance {
    mutable std::atomic<bool> isWaiting{false};
    Clock::duration getPatience() const override {
        isWaiting = true;
        return ZVTAllowance::getPatience();
    }
};

// Whoever was stopped, or may not ask any more, has learnt nothing for the others.
TEST_F(FetchCache, AFetchThatIsCutShortIsBegunAnewByAnother) {
    for (const bool isStopped : {true, false}) {
        ZVTAllowance spent({}, 0);
        PatientAllowance own;
        std::jthread other;
        std::atomic<int> fetches{0};
        const auto cutShort = [&] {
            ++fetches;
            other = std::jthread([&] {
                const auto found = cache.get(
                    isStopped ? "a" : "b", [&] { return Fetched{100 + ++fetches}; }, own, 0);
                EXPECT_EQ(found->until, 102);
            });
            while (!own.isWaiting)
                std::this_thread::yield();
            if (isStopped)
                spent.getStop().request_stop();
            EXPECT_THROW(spent.takeQuestion(), ZVTException);
            return Fetched{0};
        };
        EXPECT_EQ(cache.get(isStopped ? "a" : "b", cutShort, spent, 0)->until, 0);
    }
}

TEST_F(FetchCache, NobodyWaitsForOthersWithoutAnAllowance) {
    ZVTAllowance spent({}, 0);
    const auto fetch = [&] {
        EXPECT_EQ(cache.get(
                      "a", [] { return Fetched{100}; }, spent, 0),
                  nullptr);
        return Fetched{100};
    };
    EXPECT_NE(cache.get("a", fetch, allowance, 0), nullptr);
    EXPECT_NE(cache.get("a", fetch, spent, 0), nullptr) << "what is kept costs nothing";
}

}  // namespace
