#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "cms/base/mutex.h"
#include "cms/base/text.h"

enum class ZVTCacheUse { find, peek, replace, renew };  // which of the four functions below has called ZVTCache::use
constexpr bool storesItem(ZVTCacheUse how) {
    return how == ZVTCacheUse::replace || how == ZVTCacheUse::renew;
}

// Caches for items of any type T that offers
//   std::uint32_t Hash() const      of the key; must not change while the item is stored
//   bool Compare(const T&) const    equal keys
//   bool Valid()                    not yet expired
// and can be copied. Callers never hold references into a cache: items are copied in and out under its lock.
template <class T>
class ZVTCache {
public:
    virtual ~ZVTCache() = default;

    // Returns true on a hit, and overwrites `item` with the stored one. Find also makes the entry younger, and counts as a hit in the statistics.
    bool Find(T& item) { return use(item, ZVTCacheUse::find); }
    bool Peek(T& item) { return use(item, ZVTCacheUse::peek); }
    // Stores `item`, in place of an entry with the same key or as a new one. Renew also makes a replaced entry younger.
    bool Replace(T& item) { return use(item, ZVTCacheUse::replace); }
    bool Renew(T& item) { return use(item, ZVTCacheUse::renew); }
    virtual bool use(T& item, ZVTCacheUse how) = 0;

    virtual bool Insert(T& item) = 0;  // false if the key is there already; then the entry is not changed
    virtual void Delete(T& item) = 0;
    virtual void countReturn(const T&) {}  // for an item that need not be stored again: counts as a write if its entry is still there
    virtual void dropExpired() {}          // checks every entry
    virtual ZVTString getStatistics() const { return {}; }
};

struct ZVTCacheCounters {
    enum Name {
        read_hit,
        read_miss,
        write_hit,
        write_miss,
        lost,            // evicted while still valid
        promoted_hit,    // hits on the youngest protected entry
        promoted_event,  // moves into the protected list
        nameCount
    };
    std::array<std::uint32_t, nameCount> values{};

    ZVTCacheCounters& operator+=(const ZVTCacheCounters& other);
    ZVTString text() const;
};

// Sizes that the two caches derive from the capacity that a user asked for.
namespace ZVTCacheSizes {
std::uint32_t listSize(std::uint32_t capacity);  // entries in each of the two lists: a power of two, 16 to 262144
// The number of sub-caches (a power of two), the capacity of each, and the number by which a hash is divided before it selects a sub-cache.
struct Buckets {
    std::uint32_t count, capacity, divisor;
};
Buckets buckets(std::uint32_t capacity, std::uint32_t wishedCount);
}  // namespace ZVTCacheSizes

// Two lists, with the youngest entry first. New entries are on probation, where the oldest one makes room for the next. Entries that were hit
// `promotionThreshold` times move to the protected list, so that a flood of one-time visitors cannot push them out.
template <class T>
class ZVTTLRUCache final : public ZVTCache<T> {
public:
    ZVTTLRUCache(std::uint32_t capacity, std::uint32_t promotionThreshold)
        : d_listSize(ZVTCacheSizes::listSize(capacity)), d_promotionThreshold(promotionThreshold < 2 ? 2 : promotionThreshold) {}

    bool use(T& item, ZVTCacheUse how) override {
        const bool stores = storesItem(how), isHit = how == ZVTCacheUse::find || how == ZVTCacheUse::renew;
        std::scoped_lock guard(d_mutex);
        bool expired = false;
        Position found = lookUp(item, expired);
        if (found == d_index.end()) {
            if (!expired)
                count(ZVTCacheCounters::read_miss);
            return stores && Insert(item);
        }
        // A promotion moves the list node, so its position in the index stays valid.
        Entry& entry = *found->second;
        if (isHit) {
            if (entry.isProtected && found->second == d_protected.begin())
                count(ZVTCacheCounters::promoted_hit);
            if (!stores)
                count(ZVTCacheCounters::read_hit);
            touch(found->second);
        }
        if (stores) {
            entry.item = item;
            count(ZVTCacheCounters::write_hit);
        } else {
            item = entry.item;
        }
        return true;
    }

    bool Insert(T& item) override {
        std::scoped_lock guard(d_mutex);
        bool expired = false;
        if (lookUp(item, expired) != d_index.end()) {
            count(ZVTCacheCounters::write_hit);
            return false;
        }
        count(ZVTCacheCounters::write_miss);
        if (d_probation.size() == d_listSize)
            evict(std::prev(d_probation.end()));
        d_probation.emplace_front(item);
        try {
            d_index.emplace(item.Hash(), d_probation.begin());
        } catch (...) {
            d_probation.pop_front();
            throw;
        }
        return true;
    }

    void Delete(T& item) override {
        std::scoped_lock guard(d_mutex);
        bool expired = false;
        Position found = lookUp(item, expired);
        if (found != d_index.end())
            remove(found);
    }

    void countReturn(const T& item) override {
        std::scoped_lock guard(d_mutex);
        bool expired = false;
        if (lookUp(item, expired) != d_index.end())
            count(ZVTCacheCounters::write_hit);
    }

    void dropExpired() override {
        std::scoped_lock guard(d_mutex);
        for (List* list : {&d_probation, &d_protected}) {
            for (auto next = list->begin(); next != list->end();) {
                const auto node = next++;
                if (!node->item.Valid())
                    evict(node);
            }
        }
    }

    ZVTCacheCounters getCounters() const {
        ZVTCacheCounters copy;
        for (unsigned i = 0; i < ZVTCacheCounters::nameCount; ++i)
            copy.values[i] = d_counters[i].load(std::memory_order_relaxed);
        return copy;
    }
    ZVTString getStatistics() const override { return getCounters().text(); }

private:
    struct Entry {
        explicit Entry(const T& source) : item(source) {}
        T item;
        std::uint32_t hits = 1;
        bool isProtected = false;
    };
    using List = std::list<Entry>;
    using Index = std::unordered_multimap<std::uint32_t, typename List::iterator>;
    using Position = typename Index::iterator;

    const std::uint32_t d_listSize;
    const std::uint32_t d_promotionThreshold;
    List d_probation, d_protected;
    Index d_index;
    std::array<std::atomic<std::uint32_t>, ZVTCacheCounters::nameCount> d_counters{};
    ZVTMutex d_mutex;  // recursive: use calls Insert

    void count(ZVTCacheCounters::Name name) { d_counters[name].fetch_add(1, std::memory_order_relaxed); }

    // Finds the entry with the key of `item`. An expired one is removed, and counts neither as a hit nor as a miss.
    Position lookUp(const T& item, bool& expired) {
        auto [from, to] = d_index.equal_range(item.Hash());
        for (; from != to; ++from) {
            if (!item.Compare(from->second->item))
                continue;
            if (from->second->item.Valid())
                return from;
            remove(from);
            expired = true;
            break;
        }
        return d_index.end();
    }

    List& listOf(const Entry& entry) { return entry.isProtected ? d_protected : d_probation; }

    void remove(Position position) {
        auto node = position->second;
        d_index.erase(position);
        listOf(*node).erase(node);
    }

    void evict(typename List::iterator node) {
        if (node->item.Valid())
            count(ZVTCacheCounters::lost);
        auto [from, to] = d_index.equal_range(node->item.Hash());
        while (from != to && from->second != node)
            ++from;
        remove(from);
    }

    void touch(typename List::iterator node) {
        ++node->hits;
        if (!node->isProtected && node->hits > d_promotionThreshold)
            promote(node);
        else
            listOf(*node).splice(listOf(*node).begin(), listOf(*node), node);
    }

    void promote(typename List::iterator node) {
        if (d_protected.size() == d_listSize) {
            // The oldest protected entry gets a second chance, and displaces the oldest one on probation.
            if (d_probation.size() == d_listSize) {
                auto oldest = std::prev(d_probation.end());
                evict(oldest == node ? std::prev(oldest) : oldest);
            }
            auto demoted = std::prev(d_protected.end());
            demoted->hits = 1;
            demoted->isProtected = false;
            d_probation.splice(d_probation.begin(), d_protected, demoted);
        }
        d_protected.splice(d_protected.begin(), d_probation, node);
        node->isProtected = true;
        ++node->hits;
        count(ZVTCacheCounters::promoted_event);
    }
};

// Several caches, each with its own lock, for servers with many threads.
template <class T>
class ZVTBucketTLRUCache final : public ZVTCache<T> {
public:
    ZVTBucketTLRUCache(std::uint32_t capacity, std::uint32_t wishedCount, std::uint32_t promotionThreshold) {
        const ZVTCacheSizes::Buckets sizes = ZVTCacheSizes::buckets(capacity, wishedCount);
        d_divisor = sizes.divisor;
        for (std::uint32_t i = 0; i < sizes.count; ++i)
            d_subCaches.push_back(std::make_unique<ZVTTLRUCache<T>>(sizes.capacity, promotionThreshold));
    }

    bool use(T& item, ZVTCacheUse how) override { return subCache(item).use(item, how); }
    bool Insert(T& item) override { return subCache(item).Insert(item); }
    void Delete(T& item) override { subCache(item).Delete(item); }
    void countReturn(const T& item) override { subCache(item).countReturn(item); }
    void dropExpired() override {
        for (const auto& cache : d_subCaches)
            cache->dropExpired();
    }

    ZVTCacheCounters getCounters() const {
        ZVTCacheCounters sum;
        for (const auto& cache : d_subCaches)
            sum += cache->getCounters();
        return sum;
    }
    ZVTString getStatistics() const override { return getCounters().text(); }

private:
    std::vector<std::unique_ptr<ZVTTLRUCache<T>>> d_subCaches;
    std::uint32_t d_divisor;

    ZVTTLRUCache<T>& subCache(const T& item) { return *d_subCaches[item.Hash() / d_divisor & (d_subCaches.size() - 1)]; }
};
