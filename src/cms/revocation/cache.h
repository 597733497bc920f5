#pragma once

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

// Keeps what was fetched until its member `until` (a date), and drops what was not used for longest when it is full.
// Threads that want the same thing at once share one fetch and its failure, even at a capacity of 0. The lock is free during a fetch.
//
// A fetch that was cut short, because its thread was stopped or had spent its allowance, is no failure for the others: one of them begins anew.
template <class Value>
class ZVTFetchCache {
public:
    using Shared = std::shared_ptr<const Value>;

    explicit ZVTFetchCache(std::size_t capacity) : d_capacity(capacity) {}

    // Null when somebody else is fetching, and this thread may not wait for it, or no longer. `fetch` takes its own questions from the allowance.
    Shared get(const std::string& key, const std::function<Value()>& fetch, ZVTAllowance& allowance) {
        std::unique_lock lock(d_mutex);
        for (;;) {
            if (Shared kept = find(key)) {
                ++d_hits;
                return kept;
            }
            const auto running = d_fetches.find(key);
            if (running == d_fetches.end())
                break;
            const std::shared_ptr<const Fetch> others = running->second;
            if (!await(*others, lock, allowance))
                return nullptr;
            if (others->failure)
                std::rethrow_exception(others->failure);
            if (others->value) {
                ++d_hits;
                return others->value;
            }
            allowance.returnQuestion();
        }
        ++d_misses;
        const auto own = std::make_shared<Fetch>();
        d_fetches.emplace(key, own);
        lock.unlock();
        return fetchForAll(key, fetch, *own, allowance);
    }

    // Puts something better in the place of what is kept.
    void replace(const std::string& key, const Shared& value) {
        const std::lock_guard lock(d_mutex);
        keep({key, value, ZVTKeepingTime(value->until)});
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
        ZVTKeepingTime keepingTime;
    };
    struct Fetch {  // when it is over with neither, it was cut short
        bool isOver = false;
        Shared value;
        std::exception_ptr failure;
    };
    const std::size_t d_capacity;
    mutable std::mutex d_mutex;
    std::list<Entry> d_entries;  // the last one used comes first
    std::map<std::string, typename std::list<Entry>::iterator> d_index;
    std::map<std::string, std::shared_ptr<Fetch>> d_fetches;
    std::condition_variable_any d_fetchEnded;
    std::uint64_t d_hits = 0, d_misses = 0, d_expired = 0;

    bool await(const Fetch& fetch, std::unique_lock<std::mutex>& lock, ZVTAllowance& allowance) {
        try {
            allowance.takeQuestion();
        } catch (const ZVTException&) {
            return false;
        }
        return d_fetchEnded.wait_for(lock, allowance.getStop().get_token(), allowance.getPatience(), [&] { return fetch.isOver; });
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
        const ZVTKeepingTime keepingTime(value ? value->until : 0);
        const bool isUseful = !keepingTime.isOver(), isCutShort = allowance.isStopped() || allowance.getRefusals() != refusals;
        if (isUseful || !isCutShort) {
            own.value = value;
            own.failure = failure;
        }
        own.isOver = true;
        d_fetches.erase(key);
        d_fetchEnded.notify_all();
        if (failure)
            std::rethrow_exception(failure);
        keep({key, value, keepingTime});
        return value;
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

    void keep(Entry entry) {
        if (!isOn() || entry.keepingTime.isOver())
            return;
        erase(entry.key);  // another thread may have brought the same
        if (d_entries.size() == d_capacity)
            erase(d_entries.back().key);
        std::list<Entry> fresh = {std::move(entry)};  // joins the others when nothing can fail any more
        d_index.emplace(fresh.front().key, fresh.begin());
        d_entries.splice(d_entries.begin(), fresh);
    }

    void erase(const std::string& key) {
        if (const auto found = d_index.extract(key))
            d_entries.erase(found.mapped());
    }
};
