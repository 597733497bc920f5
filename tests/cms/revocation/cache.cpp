#include "cms/revocation/cache.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

struct Fetched {
    std::int64_t until;
};

class FetchCache : public testing::Test {
protected:
    ZVTFetchCache<Fetched> cache{2};

    bool fetches(const std::string& key, std::int64_t now = 0, std::int64_t until = 100) {
        bool fetched = false;
        const auto fetch = [&] {
            fetched = true;
            return Fetched{until};
        };
        cache.get(key, fetch, now);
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
    EXPECT_THROW(cache.get("a", []() -> Fetched { throw std::runtime_error("no"); }), std::runtime_error);
    EXPECT_TRUE(fetches("a"));
}

}  // namespace
