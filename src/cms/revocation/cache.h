#pragma once

#include <cstdint>
#include <functional>
#include <future>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "cms/asn1/time.h"
#include "cms/base/text.h"

// Keeps what was fetched until its member `until` (seconds since the epoch), and drops what was not used for longest when it is full.
// Threads that want the same thing at once share one fetch and its failure, even at a capacity of 0. The lock is free during a fetch.
template <class Value>
class ZVTFetchCache {
public:
    using Shared = std::shared_ptr<const Value>;

    explicit ZVTFetchCache(std::size_t capacity) : d_capacity(capacity) {}

    Shared get(const std::string& key, const std::function<Value()>& fetch, std::int64_t now = ZVTVariantTime::now().getSeconds()) {
        std::unique_lock lock(d_mutex);
        if (Shared kept = find(key, now)) {
            ++d_hits;
            return kept;
        }
        if (const auto running = d_fetches.find(key); running != d_fetches.end()) {
            ++d_hits;
            const std::shared_future<Shared> result = running->second;
            lock.unlock();
            return result.get();
        }
        ++d_misses;
        std::promise<Shared> promise;
        d_fetches.emplace(key, promise.get_future());
        lock.unlock();
        return fetchForAll(key, fetch, promise, now);
    }

    void forget(const std::string& key) {
        const std::lock_guard lock(d_mutex);
        erase(key);
    }

    bool isOn() const { return d_capacity != 0; }

    ZVTString getStatistics() const {
        const std::lock_guard lock(d_mutex);
        return "size=" + std::to_string(d_capacity) + " entries=" + std::to_string(d_entries.size()) + " hits=" + std::to_string(d_hits) +
               " misses=" + std::to_string(d_misses) + " expired=" + std::to_string(d_expired) + "\n";
    }

private:
    struct Entry {
        std::string key;
        Shared value;
    };
    const std::size_t d_capacity;
    mutable std::mutex d_mutex;
    std::list<Entry> d_entries;  // the last one used comes first
    std::map<std::string, typename std::list<Entry>::iterator> d_index;
    std::map<std::string, std::shared_future<Shared>> d_fetches;
    std::uint64_t d_hits = 0, d_misses = 0, d_expired = 0;

    Shared fetchForAll(const std::string& key, const std::function<Value()>& fetch, std::promise<Shared>& promise, std::int64_t now) {
        try {
            const Shared value = std::make_shared<const Value>(fetch());
            const std::lock_guard lock(d_mutex);
            if (isOn() && now < value->until)
                keep(key, value);
            d_fetches.erase(key);
            promise.set_value(value);
            return value;
        } catch (...) {
            const std::lock_guard lock(d_mutex);
            d_fetches.erase(key);
            promise.set_exception(std::current_exception());
            throw;
        }
    }

    Shared find(const std::string& key, std::int64_t now) {
        const auto found = d_index.find(key);
        if (found == d_index.end())
            return nullptr;
        if (now >= found->second->value->until) {
            ++d_expired;
            erase(key);
            return nullptr;
        }
        d_entries.splice(d_entries.begin(), d_entries, found->second);
        return d_entries.front().value;
    }

    void keep(const std::string& key, const Shared& value) {
        if (d_entries.size() == d_capacity)
            erase(d_entries.back().key);
        std::list<Entry> fresh = {{key, value}};  // joins the others when nothing can fail any more
        d_index.emplace(key, fresh.begin());
        d_entries.splice(d_entries.begin(), fresh);
    }

    void erase(const std::string& key) {
        if (const auto found = d_index.extract(key))
            d_entries.erase(found.mapped());
    }
};
