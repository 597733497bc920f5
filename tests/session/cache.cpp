/*
 * Tests a cache with two lists by driving it into known states and looking at which keys survive
 * and what the counters say. A new entry starts on probation, and enough hits move it to the
 * protected list, where a flood of new entries does not reach it. The helpers separate a look that
 * leaves the order alone from a hit that changes it, so a test can build an exact order of age.
 * The last test lets threads share the variant that is split into buckets.
 */
#include "session/cache.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

struct Item {
    std::uint32_t key;
    int value = 0;
    // Lets a test store an entry that is expired from the start, without waiting for a clock.
    bool fresh = true;

    std::uint32_t Hash() const { return key % 1000; }  // 1 and 1001 collide
    bool Compare(const Item& other) const { return key == other.key; }
    bool Valid() const { return fresh; }
};

using Cache = ZVTTLRUCache<Item>;

bool insert(Cache& cache, std::uint32_t key, int value = 0, bool fresh = true) {
    Item item{key, value, fresh};
    return cache.Insert(item);
}

// Returns the value stored under the key, or -1. Does not count as a hit.
int stored(Cache& cache, std::uint32_t key) {
    Item item{key};
    // Peek overwrites the item with the entry it finds, so the value is the stored one and not the
    // 0 the item began with.
    return cache.Peek(item) ? item.value : -1;
}

void hit(Cache& cache, std::uint32_t key, int times) {
    for (Item item{key}; times > 0; --times)
        ASSERT_TRUE(cache.Find(item));
}

std::uint32_t counter(const Cache& cache, ZVTCacheCounters::Name name) {
    return cache.getCounters().values[name];
}

}  // namespace

TEST(LRUCache, SizesFollowTheCapacity) {
    // In these rows the size is half the capacity, rounded down to a power of two, but at least
    // 16: 100 gives 50 and so 32, and 31 gives 16.
    const std::pair<std::uint32_t, std::uint32_t> lists[] = {{0, 16}, {31, 16}, {32, 16}, {64, 32}, {100, 32}, {512, 256}, {700000, 262144}};
    for (auto [capacity, size] : lists)
        EXPECT_EQ(ZVTCacheSizes::listSize(capacity), size) << capacity;

    struct {
        std::uint32_t capacity, wish, count, each, divisor;
    } const buckets[] = {{512, 16, 16, 32, 1}, {512, 3, 2, 340, 5}, {512, 0, 2, 256, 8}, {63, 100, 2, 32, 1}, {512, 1000, 128, 4, 1}};
    // The count is a power of two, whatever the wish: 3 becomes 2. With a capacity of 512, a wish
    // of 1000 is cut to 128 buckets, which leaves 4 entries for each.
    for (const auto& row : buckets) {
        const ZVTCacheSizes::Buckets sizes = ZVTCacheSizes::buckets(row.capacity, row.wish);
        EXPECT_EQ(sizes.count, row.count) << row.wish;
        EXPECT_EQ(sizes.capacity, row.each) << row.wish;
        EXPECT_EQ(sizes.divisor, row.divisor) << row.wish;
    }
}

TEST(LRUCache, InsertKeepsAndReplaceOverwrites) {
    Cache cache(16, 2);
    EXPECT_TRUE(insert(cache, 1, 10));
    EXPECT_TRUE(insert(cache, 1001, 20));  // same hash, another key
    EXPECT_FALSE(insert(cache, 1, 11));
    EXPECT_EQ(stored(cache, 1), 10);
    Item changed{1, 12}, added{2, 30};
    EXPECT_TRUE(cache.Renew(changed));
    EXPECT_TRUE(cache.Renew(added));
    EXPECT_EQ(stored(cache, 1), 12);
    EXPECT_EQ(stored(cache, 2), 30);
    cache.Delete(changed);
    EXPECT_EQ(stored(cache, 1), -1);
    // Keys 1 and 1001 share the hash 1, so this shows that Delete compares the key too.
    EXPECT_EQ(stored(cache, 1001), 20);
}

TEST(LRUCache, AFloodEvictsTheOldestButNotWhatWasHit) {
    Cache cache(16, 0);  // has the same effect as 2
    for (std::uint32_t key = 0; key < 16; ++key)
        insert(cache, key);
    hit(cache, 3, 2);  // moves to the protected list and leaves a place free
    EXPECT_EQ(counter(cache, ZVTCacheCounters::promoted_event), 1u);
    hit(cache, 3, 1);
    EXPECT_EQ(counter(cache, ZVTCacheCounters::promoted_hit), 1u);
    hit(cache, 0, 1);  // younger now than all others

    // Key 3 has left probation, so 15 entries remain there and 100 takes the last place. 101 is
    // one too many and pushes out 1, which became the oldest when the hit made 0 the youngest.
    insert(cache, 100);
    EXPECT_EQ(counter(cache, ZVTCacheCounters::lost), 0u);
    insert(cache, 101);
    EXPECT_EQ(counter(cache, ZVTCacheCounters::lost), 1u);
    EXPECT_EQ(stored(cache, 1), -1);
    EXPECT_EQ(stored(cache, 0), 0);
    // A hundred new keys pass through the sixteen places on probation. One hit does not save 0
    // from them, but 3 is on the other list.
    for (std::uint32_t key = 200; key < 300; ++key)
        insert(cache, key);
    EXPECT_EQ(stored(cache, 0), -1);
    EXPECT_EQ(stored(cache, 3), 0);
}

TEST(LRUCache, AFullProtectedListGivesItsOldestEntryASecondChance) {
    Cache cache(16, 2);
    for (std::uint32_t key = 0; key < 16; ++key) {
        insert(cache, key);
        hit(cache, key, 2);
    }
    // Now both lists are full: 0 to 15 are protected, 100 to 115 on probation.
    for (std::uint32_t key = 100; key < 116; ++key)
        insert(cache, key);
    // One hit each is one short of a promotion. Hitting them in the order of their insertion keeps
    // 100 the oldest.
    for (std::uint32_t key = 100; key < 116; ++key)
        hit(cache, key, 1);
    hit(cache, 100, 1);  // the oldest entry on probation moves up, so the next oldest one is removed
    // Sixteen promotions come from the first loop, and one from key 100. To make room for it, the
    // protected list sends its oldest entry, 0, back to probation and not out of the cache.
    EXPECT_EQ(counter(cache, ZVTCacheCounters::promoted_event), 17u);
    EXPECT_EQ(counter(cache, ZVTCacheCounters::lost), 1u);
    EXPECT_EQ(stored(cache, 100), 0);
    EXPECT_EQ(stored(cache, 101), -1);

    hit(cache, 0, 1);  // on probation again, where one hit is not enough
    EXPECT_EQ(counter(cache, ZVTCacheCounters::promoted_event), 17u);
    hit(cache, 0, 1);
    EXPECT_EQ(counter(cache, ZVTCacheCounters::promoted_event), 18u);
    for (std::uint32_t key = 200; key < 216; ++key)
        insert(cache, key);
    EXPECT_EQ(stored(cache, 0), 0);
    EXPECT_EQ(stored(cache, 1), -1);  // had to leave the protected list for 0, so the new entries pushed it out
    EXPECT_EQ(stored(cache, 2), 0);
}

TEST(LRUCache, ExpiredEntriesLeaveWhenTheyAreMet) {
    Cache cache(16, 2);
    insert(cache, 1, 10, false);
    // The first look meets the stale entry and removes it, which does not count as a miss. The
    // second finds nothing there and does.
    EXPECT_EQ(stored(cache, 1), -1);
    EXPECT_EQ(counter(cache, ZVTCacheCounters::read_miss), 0u);
    EXPECT_EQ(stored(cache, 1), -1);
    EXPECT_EQ(counter(cache, ZVTCacheCounters::read_miss), 1u);
    EXPECT_TRUE(insert(cache, 1, 11));
}

TEST(LRUCache, StatisticsText) {
    ZVTCacheCounters counters;
    // Without any events the ratios must come out as 0, although their divisors would be 0 too.
    EXPECT_EQ(counters.text(),
              "read_hit: 0, read_miss: 0, write_hit: 0, write_miss: 0, new: 0, lost: 0, promoted_hit: 0, promoted_event: 0, resume ratio: 0, "
              "hit ratio: 0, cache hit ratio: 0\n");
    // Three read hits out of four reads make the cache hit ratio of 75.
    counters.values = {3, 1, 2, 2, 0, 0, 1};
    EXPECT_EQ(counters.text(),
              "read_hit: 3, read_miss: 1, write_hit: 2, write_miss: 2, new: 1, lost: 0, promoted_hit: 0, promoted_event: 1, resume ratio: 50, "
              "hit ratio: 66.6667, cache hit ratio: 75\n");
}

TEST(LRUCache, ManyThreadsShareABucketedCache) {
    ZVTBucketTLRUCache<Item> cache(64, 4, 2);
    std::vector<std::thread> threads;
    std::atomic<int> wrong{0};
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&cache, &wrong, t] {
            for (std::uint32_t i = 0; i < 20000; ++i) {
                // 7 and 300 have no common factor, so 300 steps in a row take a thread through all
                // 300 keys. That is far more than the 64 the cache is made for, so entries are
                // evicted all the time.
                const std::uint32_t key = (i * 7 + static_cast<std::uint32_t>(t)) % 300;
                Item item{key, static_cast<int>(key)};
                if (cache.Find(item) && item.value != static_cast<int>(key))
                    ++wrong;
                if (i % 5 == 0)
                    cache.Delete(item);
                else
                    cache.Insert(item);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0);
    const ZVTCacheCounters sum = cache.getCounters();
    // Each Find must count as exactly one hit or one miss, even under contention: 4 threads with
    // 20000 calls make 80000. A lost update would show here.
    EXPECT_EQ(sum.values[ZVTCacheCounters::read_hit] + sum.values[ZVTCacheCounters::read_miss], 80000u);
}
