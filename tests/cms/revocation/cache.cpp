/*
 * Tests a cache that gets missing values through a callback, keeps them until their renewal and
 * lets callers who ask for the same key wait for a fetch already under way. The simple tests move
 * a clock and watch whether the callback ran. The tests with several callers do their work inside
 * a callback, since the fetch for that key is then certain to be running. Flags and semaphores fix
 * the order of the threads there, and the values returned tell which fetch has served which
 * caller.
 */
#include "cms/revocation/cache.h"

#include <gtest/gtest.h>

#include <atomic>
#include <semaphore>
#include <stdexcept>
#include <thread>

#include "support/clock.h"

namespace {

struct Fetched {
    std::int64_t renewal;
};

class FetchCache : public testing::Test {
protected:
    // Must stand before start, which already reads the clock.
    const ClockStandIn clock;
    const std::int64_t start = ZVTClock::getDate();
    // Room for two entries, so a third one forces another out.
    ZVTFetchCache<Fetched> cache{2};
    ZVTAllowance allowance;

    // Tells whether the cache had to call back: on a hit the callback does not run and the flag
    // stays false. With a life of 0 the value has already ended when it arrives.
    bool fetches(const std::string& key, std::int64_t life = 100) {
        bool fetched = false;
        const auto fetch = [&] {
            fetched = true;
            return Fetched{ZVTClock::getDate() + life};
        };
        cache.get(key, fetch, allowance);
        return fetched;
    }
};

TEST_F(FetchCache, EntriesEndWithTheirTime) {
    EXPECT_TRUE(fetches("a"));
    EXPECT_FALSE(fetches("a"));
    clock.pass(101);
    EXPECT_TRUE(fetches("a"));
    // Of the three calls, the first and the last are misses and the middle one is a hit. The entry
    // that ended is counted as expired as well.
    EXPECT_EQ(cache.getStatistics(), "size=2 entries=1 hits=1 misses=2 expired=1\n");
}

TEST_F(FetchCache, EntriesEndThoughTheClockWasSet) {
    EXPECT_TRUE(fetches("a"));
    clock.set(-5000);
    EXPECT_FALSE(fetches("a"));
    // By date, the entry would last until start + 100, which is still far off after the clock was
    // set back. It must end nevertheless, because more than its life of 100 has passed.
    clock.pass(101);
    EXPECT_TRUE(fetches("a"));
    clock.set(5000);  // past the date on which the entry ends
    EXPECT_TRUE(fetches("a"));
}

TEST_F(FetchCache, WhatWasNotUsedForLongestGivesWay) {
    fetches("a");
    fetches("b");
    // Using "a" again makes "b" the oldest, so "c" displaces "b".
    fetches("a");
    fetches("c");
    fetches("failure", 0);  // displaces no other entry
    EXPECT_FALSE(fetches("a"));
    EXPECT_FALSE(fetches("c"));
    EXPECT_TRUE(fetches("b"));
}

TEST_F(FetchCache, AnExceptionIsNotKept) {
    EXPECT_THROW(cache.get(
                     "a", []() -> Fetched { throw std::runtime_error("no"); }, allowance),
                 std::runtime_error);
    // The failed fetch must not leave the key marked as busy, or this call would wait for a result
    // that does not come.
    EXPECT_TRUE(fetches("a"));
}

// Reveals when a caller is about to wait, because the cache then asks for its patience. The flag
// is atomic as another thread polls it, and mutable because the method is const.
struct PatientAllowance final : ZVTAllowance {
    mutable std::atomic<bool> isWaiting{false};
    Clock::duration getPatience() const override {
        isWaiting = true;
        return ZVTAllowance::getPatience();
    }
};

// A caller that was stopped, or may not ask any more, has no answer for the others. So one of them has to start a new fetch.
TEST_F(FetchCache, AFetchThatIsCutShortIsBegunAnewByAnother) {
    for (const bool isStopped : {true, false}) {
        // Has no question left from the start. In the first round it is stopped in addition.
        ZVTAllowance spent({}, 0);
        PatientAllowance own;
        std::jthread other;
        std::atomic<int> fetches{0};
        const auto cutShort = [&] {
            // The count becomes 1 here and 2 in the other thread's own fetch, which is why that
            // thread expects start + 102.
            ++fetches;
            other = std::jthread([&] {
                const auto found = cache.get(
                    isStopped ? "a" : "b", [&] { return Fetched{start + 100 + ++fetches}; }, own);
                EXPECT_EQ(found->renewal, start + 102);
            });
            // The fetch may not end before the other caller waits for it, or nothing would be
            // shared.
            while (!own.isWaiting)
                std::this_thread::yield();
            if (isStopped)
                spent.getStop().request_stop();
            // The exception is caught here and a value is returned all the same. The cache has to
            // see from the allowance that this value, 0, is meant for its own caller alone.
            EXPECT_THROW(spent.takeQuestion(), ZVTException);
            return Fetched{0};
        };
        EXPECT_EQ(cache.get(isStopped ? "a" : "b", cutShort, spent)->renewal, 0);
        // The other caller must be done before its remaining questions are counted.
        other.join();
        for (unsigned i = 0; i < ZVTAllowance::mostPlaces; ++i)
            EXPECT_NO_THROW(own.takeQuestion()) << "a wait in vain uses up no question";
    }
}

TEST_F(FetchCache, AFetchWithoutMemoryFailsForNobodyElse) {
    PatientAllowance own;
    std::jthread other;
    const auto fail = [&]() -> Fetched {
        other = std::jthread([&] {
            EXPECT_NO_THROW(cache.get(
                "a", [&] { return Fetched{start + 100}; }, own));
        });
        while (!own.isWaiting)
            std::this_thread::yield();
        // Thrown while the other caller waits. That one must not receive this exception, but get a
        // value by its own fetch.
        throw std::bad_alloc();
    };
    EXPECT_THROW(cache.get("a", fail, allowance), std::bad_alloc);
}

// While a thread fetches a value, another thread can store its own with `replace`. Only the newer of the two may stay.
TEST_F(FetchCache, WhatComesTwiceIsKeptOnce) {
    const auto bringTwice = [&] {
        // Stores a value for "a" while the fetch for "a" is still running, so two values arrive
        // for one key.
        cache.replace("a", std::make_shared<const Fetched>(start + 100));
        return Fetched{start + 100};
    };
    cache.get("a", bringTwice, allowance);
    for (const char* key : {"b", "c", "d", "e"})
        fetches(key);
    // Five keys were fetched, once each, and two have room. A second copy of "a" left behind would
    // upset the count or the displacement.
    EXPECT_EQ(cache.getStatistics(), "size=2 entries=2 hits=0 misses=5 expired=0\n");
}

TEST_F(FetchCache, NobodyWaitsForOthersWithoutAnAllowance) {
    ZVTAllowance spent({}, 0);
    const auto fetch = [&] {
        // Asks for the key that this same thread is fetching. Waiting would block it, so without
        // an allowance the answer must be null at once.
        EXPECT_EQ(cache.get(
                      "a", [&] { return Fetched{start + 100}; }, spent),
                  nullptr);
        return Fetched{start + 100};
    };
    EXPECT_NE(cache.get("a", fetch, allowance), nullptr);
    EXPECT_NE(cache.get("a", fetch, spent), nullptr) << "a cached answer uses up no question";
}

// If the first answer does not come in time, the waiting callers share one new fetch.
TEST_F(FetchCache, ALostAnswerHoldsTheOthersForAWhileOnly) {
    using namespace std::chrono_literals;
    ZVTFetchCache<Fetched> impatient(1, 2500ms);
    std::atomic<int> fetches{0}, passed{0};
    const auto lostAnswer = [&] {
        // The threads are joined when this vector is destroyed, thus before the first fetch ends.
        // All eight callers have to be served without its answer.
        std::vector<std::jthread> others;
        for (int i = 0; i < 8; ++i) {
            others.emplace_back([&] {
                // The 2 seconds are less than the 2.5 that the cache waits for a lost answer. If
                // waiting counted, nothing would be left for the question.
                ZVTAllowance own(2s);
                const auto fetch = [&] {
                    ++fetches;
                    EXPECT_NO_THROW(own.takeQuestion()) << "the time lost by waiting is given back";
                    return Fetched{start + 100};
                };
                passed += impatient.get("a", fetch, own) != nullptr;
            });
        }
        return Fetched{0};
    };
    impatient.get("a", lostAnswer, allowance);
    EXPECT_EQ(passed, 8);
    EXPECT_EQ(fetches, 1);
}

// A late answer also serves the callers that are already waiting for the second fetch.
TEST_F(FetchCache, ALateAnswerIsAnAnswer) {
    // With room for no entries, a value can reach another caller solely through a shared fetch.
    ZVTFetchCache<Fetched> impatient(0, std::chrono::seconds(1));
    std::binary_semaphore hasBegun{0}, mayEnd{0};
    std::jthread second, third;
    PatientAllowance own;
    const auto get = [&](ZVTAllowance& spender, std::int64_t life, const std::function<void()>& wait) {
        const auto fetch = [&] {
            wait();
            return Fetched{start + life};
        };
        return impatient.get("a", fetch, spender)->renewal - start;
    };
    const auto lateAnswer = [&] {
        second = std::jthread([&] {
            ZVTAllowance others;
            const auto wait = [&] {
                hasBegun.release();
                mayEnd.acquire();
            };
            EXPECT_EQ(get(others, 200, wait), 200);
        });
        // From here the second fetch is running, so the third caller will wait for that one and
        // not begin its own.
        hasBegun.acquire();
        third = std::jthread([&] { EXPECT_EQ(get(own, 300, [] {}), 100); });
        while (!own.isWaiting)
            std::this_thread::yield();
    };
    EXPECT_EQ(get(allowance, 100, lateAnswer), 100);
    // The third caller must have its 100 while the second fetch is still held. If mayEnd were
    // released earlier, 200 could reach it first.
    third.join();
    mayEnd.release();
}

// The answer to the second request comes before the answer to the first one. It is newer, so it must stay in the cache.
TEST_F(FetchCache, AnOvertakenAnswerIsNotKept) {
    ZVTFetchCache<Fetched> impatient(1, std::chrono::seconds(1));
    const auto get = [&](const std::function<Fetched()>& fetch) { return impatient.get("a", fetch, allowance)->renewal - start; };
    const auto overtaken = [&] {
        // The inner call waits a second for the outer fetch, gives up and stores 200 from its own.
        EXPECT_EQ(get([&] { return Fetched{start + 200}; }), 200);
        return Fetched{start + 300};
    };
    // The outer fetch brought 300 but was requested earlier, so its caller gets the stored 200
    // too. The next call finds 200 and does not fetch 400.
    EXPECT_EQ(get(overtaken), 200);
    EXPECT_EQ(get([&] { return Fetched{start + 400}; }), 200);
}

TEST_F(FetchCache, AnOvertakenAnswerServesNobodyWhoCameLater) {
    ZVTFetchCache<Fetched> impatient(0, std::chrono::seconds(1));
    std::binary_semaphore hasBegun{0}, mayEnd{0};
    std::jthread third, fourth;
    PatientAllowance own;
    const auto fetchThird = [&] {
        hasBegun.release();
        mayEnd.acquire();
        return Fetched{start + 300};
    };
    const auto fetchFourth = [&] {
        own.isWaiting = true;  // the third fetch has taken so long that the fourth has begun
        return Fetched{start + 400};
    };
    const auto overtaken = [&] {
        // This second fetch ends before the first one, so the first is overtaken from here on.
        impatient.get(
            "a", [&] { return Fetched{start + 200}; }, allowance);
        third = std::jthread([&] {
            ZVTAllowance others;
            impatient.get("a", fetchThird, others);
        });
        hasBegun.acquire();
        // The fourth caller came after the second answer. It may get 300 or 400, but not the 100
        // of the first request, which is older than that answer.
        fourth = std::jthread([&] { EXPECT_NE(impatient.get("a", fetchFourth, own)->renewal, start + 100); });
        while (!own.isWaiting)
            std::this_thread::yield();
        return Fetched{start + 100};
    };
    impatient.get("a", overtaken, allowance);
    // The third fetch is held until the overtaken answer has come in, so that this answer is the
    // first one the fourth caller could wrongly take.
    mayEnd.release();
}

}  // namespace
