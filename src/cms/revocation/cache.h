#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <exception>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "cms/base/clock.h"
#include "cms/base/exception.h"
#include "cms/base/text.h"
#include "cms/trust/allowance.h"

// Keeps fetched values until their member `renewal` (a date). When the cache is full, it drops the least recently used one. Threads that want the
// same value at the same time share one fetch and its result, even if the result is useless or the capacity is 0. The lock is free during a fetch.
//
// A fetch can be cut short because its thread was stopped, had spent its allowance or ran out of memory. The other threads do not take that for a
// failure: one of them starts a new fetch.
//
// Some fetches wait without limit for an answer that may never come. So after a minute, one of the waiting threads starts a second fetch, and all of
// them wait for that one. The third comes after twice as long, because the answer may only be slow, and parallel downloads slow each other down. The
// first fetch with a useful result ends the wait. A result that arrives after the answer to a later request is out of date: it does not replace the
// newer one, and is not given to threads that came later.
template <class Value>
class ZVTFetchCache {
public:
    using Shared = std::shared_ptr<const Value>;

    explicit ZVTFetchCache(std::size_t capacity, ZVTAllowance::Clock::duration patience = std::chrono::minutes(1))
        : d_capacity(capacity), d_patience(patience) {}

    // Returns null if another thread is fetching, and this one may not wait for it, or has waited long enough. `fetch` takes its own questions from
    // the allowance.
    Shared get(const std::string& key, const std::function<Value()>& fetch, ZVTAllowance& allowance) {
        std::unique_lock lock(d_mutex);
        Clock::duration patience = d_patience;
        Clock::time_point oldest = Clock::now();
        for (;;) {
            if (Shared kept = find(key)) {
                ++d_hits;
                return kept;
            }
            const auto running = d_fetches.find(key);
            if (running == d_fetches.end())
                break;
            if (running->second->getTimeLeft().count() <= 0) {
                patience = 2 * running->second->patience;
                oldest = running->second->oldest;
                break;
            }
            const std::shared_ptr<const Fetch> others = running->second;
            const Clock::time_point start = Clock::now();
            if (!await(*others, lock, allowance))
                return nullptr;
            if (others->value) {
                ++d_hits;
                return others->value;
            }
            oldest = others->oldest;
            allowance.returnQuestion(others->isOver ? Clock::duration() : Clock::now() - start);
        }
        ++d_misses;
        const auto own = std::make_shared<Fetch>(patience, oldest);
        d_fetches.insert_or_assign(key, own);
        lock.unlock();
        return fetchForAll(key, fetch, *own, allowance);
    }

    // Replaces the kept value with a better one.
    void replace(const std::string& key, const Shared& value) {
        const std::lock_guard lock(d_mutex);
        keep({key, value, ZVTKeepingTime(value->renewal), Clock::now()});
    }

    // Returns the kept value, or null. Never fetches, and does not change the statistics.
    Shared peek(const std::string& key) const {
        const std::lock_guard lock(d_mutex);
        const auto found = d_index.find(key);
        return found != d_index.end() && !found->second->keepingTime.isOver() ? found->second->value : nullptr;
    }

    bool isOn() const { return d_capacity != 0; }

    ZVTString getStatistics() const {
        const std::lock_guard lock(d_mutex);
        return "size=" + std::to_string(d_capacity) + " entries=" + std::to_string(d_entries.size()) + " hits=" + std::to_string(d_hits) +
               " misses=" + std::to_string(d_misses) + " expired=" + std::to_string(d_expired) + "\n";
    }

private:
    using Clock = ZVTAllowance::Clock;
    struct Entry {
        std::string key;
        Shared value;
        ZVTKeepingTime keepingTime;
        Clock::time_point begin;  // of the fetch
    };
    struct Fetch {
        Fetch(Clock::duration time, Clock::time_point first) : patience(time), oldest(first) {}
        const Clock::duration patience;
        const Clock::time_point oldest;  // a fetch that began earlier does not end this one
        const Clock::time_point begin = Clock::now();
        bool isOver = false;  // if `value` is null then, the fetch was cut short
        Shared value = nullptr;

        Clock::duration getTimeLeft() const { return begin + patience - Clock::now(); }
    };
    const std::size_t d_capacity;
    const Clock::duration d_patience;  // of the first fetch for a key
    mutable std::mutex d_mutex;
    std::list<Entry> d_entries;  // most recently used first
    std::map<std::string, typename std::list<Entry>::iterator> d_index;
    std::map<std::string, std::shared_ptr<Fetch>> d_fetches;  // the latest one for each key
    std::condition_variable_any d_fetchEnded;
    std::uint64_t d_hits = 0, d_misses = 0, d_expired = 0;

    // Returns false if this thread may not wait, or has waited long enough. Returns true if the fetch is over, or if it is time for another one.
    bool await(const Fetch& fetch, std::unique_lock<std::mutex>& lock, ZVTAllowance& allowance) {
        try {
            allowance.takeQuestion();
        } catch (const ZVTException&) {
            return false;
        }
        const Clock::duration own = allowance.getPatience(), left = fetch.getTimeLeft();
        return d_fetchEnded.wait_for(lock, allowance.getStop().get_token(), std::min(own, left), [&] { return fetch.isOver; }) ||
               (left < own && !allowance.isStopped());
    }

    Shared fetchForAll(const std::string& key, const std::function<Value()>& fetch, Fetch& own, ZVTAllowance& allowance) {
        const unsigned refusals = allowance.getRefusals();
        Shared value;
        std::exception_ptr failure;
        try {
            value = std::make_shared<const Value>(fetch());
        } catch (...) {
            failure = std::current_exception();
        }
        const std::lock_guard lock(d_mutex);
        const ZVTKeepingTime keepingTime(value ? value->renewal : 0);
        const bool isUseful = !keepingTime.isOver(), isCutShort = failure || allowance.isStopped() || allowance.getRefusals() != refusals;
        const auto last = d_fetches.find(key);
        if (last != d_fetches.end() && (last->second.get() == &own || (isUseful && own.begin >= last->second->oldest))) {
            if (isUseful || !isCutShort)
                last->second->value = value;
            last->second->isOver = true;
            d_fetches.erase(last);
            d_fetchEnded.notify_all();
        }
        if (failure)
            std::rethrow_exception(failure);
        return keep({key, value, keepingTime, own.begin});
    }

    Shared find(const std::string& key) {
        const auto found = d_index.find(key);
        if (found == d_index.end())
            return nullptr;
        if (found->second->keepingTime.isOver()) {
            ++d_expired;
            erase(key);
            return nullptr;
        }
        d_entries.splice(d_entries.begin(), d_entries, found->second);
        return d_entries.front().value;
    }

    // Returns the newest value.
    Shared keep(Entry entry) {
        Shared value = entry.value;
        if (!isOn() || entry.keepingTime.isOver())
            return value;
        if (const Shared other = find(entry.key); other && d_entries.front().begin > entry.begin)
            return other;
        erase(entry.key);  // another thread may have fetched the same value
        if (d_entries.size() == d_capacity)
            erase(d_entries.back().key);
        std::list<Entry> fresh = {std::move(entry)};  // added to the others once nothing can fail any more
        d_index.emplace(fresh.front().key, fresh.begin());
        d_entries.splice(d_entries.begin(), fresh);
        return value;
    }

    void erase(const std::string& key) {
        if (const auto found = d_index.extract(key))
            d_entries.erase(found.mapped());
    }
};
