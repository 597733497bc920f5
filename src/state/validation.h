#pragma once

#include <array>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <optional>

#include "cms/asn1/time.h"
#include "cms/base/buffer.h"
#include "cms/base/clock.h"
#include "cms/base/process.h"
#include "cms/base/text.h"
#include "cms/base/trace.h"
#include "cms/trust/validation.h"
#include "session/cache.h"
#include "state/forward.h"
#include "zvtssl.h"

// The result of checking a chain, with everything that the connection reports about it afterwards.
struct ChainVerdict {
    int code = 0;    // the result of the check: 0 accepts
    int reason = 0;  // the last validation error
    bool stepUpApproved = false;
    ZVTString logEntry;
    std::shared_ptr<const ZVTKeptValidation> findings;  // the path and the offending subjects; null if the check did not get that far
};

// A chain for whose verdict a handshake is waiting. Guarded by the lock of the connection.
struct AwaitedChain {
    ZVTBuffer chain;
    std::shared_ptr<const ZVTVALManager> validators;  // including the results of this chain's staples; null if no other thread will judge it
    std::optional<ChainVerdict> verdict;
    bool isAnnounced = false;                            // the application has been told of a good verdict
    const std::uint64_t process = zvt_getProcessMark();  // the process whose queue has it
};

struct ZVTValQueueEntry {
    std::shared_ptr<SecureSocHandle> connection;
    std::shared_ptr<AwaitedChain> request;

    bool isEmpty() const { return connection == nullptr; }
};

// Chains to be checked outside the thread of their handshake. All of them start in the quick lane. Its threads send no requests to other servers, and
// move a chain that needs one to the patient lane. So a silent responder delays no chain that can do without it.
enum class ZVTValLane { quick, patient };

class ZVTValQueue {
public:
    void push(ZVTValQueueEntry entry, ZVTValLane lane = ZVTValLane::quick);  // dropped if the queue is closed
    ZVTValQueueEntry pop(ZVTValLane lane);                                   // the oldest; an empty entry when there is none
    ZVTValQueueEntry pop(const SecureSocHandle* connection);
    // Waits until there is an entry. Returns false when the queue is closed.
    bool waitForEntry(ZVTValLane lane);
    // Drops all entries, and takes no more. Each entry holds a connection, and through it the context that owns this queue, so otherwise none of them
    // would ever be freed.
    void close();

private:
    struct Lane {
        std::condition_variable changed;
        std::list<ZVTValQueueEntry> entries;
    };
    std::mutex d_mutex;
    std::array<Lane, 2> d_lanes;
    bool d_isClosed = false;

    Lane& get(ZVTValLane lane) { return d_lanes[static_cast<std::size_t>(lane)]; }
};

// Keeps verdicts for a while. The key includes the role of the peer: a chain that is good for a server need not be good for a client.
class ZVTValStatusCache {
public:
    explicit ZVTValStatusCache(std::uint32_t capacity, const ZVTKRYAlgorithmFactory* factory = nullptr);
    std::optional<ChainVerdict> getValidationStatus(ZVTASNCBuffer chain, bool peerIsClient);
    // Keeps the verdict for maxAge seconds. Ignores a maxAge of 0 or less, empty chains, very large paths, and chains that still have a valid
    // verdict.
    void cacheValidationStatus(const ChainVerdict& verdict, ZVTASNCBuffer chain, bool peerIsClient, std::int64_t maxAge);
    ZVTString GetStats() const { return d_store.getStatistics(); }

private:
    struct ZVTValStatusCacheEntry {
        ZVTBuffer digest;
        ChainVerdict verdict = {};
        ZVTKeepingTime keepingTime = {};

        std::uint32_t Hash() const;
        bool Compare(const ZVTValStatusCacheEntry& other) const { return digest == other.digest; }
        bool Valid() const;
    };
    ZVTBuffer getDigest(ZVTASNCBuffer chain, bool peerIsClient) const;

    ZVTTLRUCache<ZVTValStatusCacheEntry> d_store;
    const ZVTKRYAlgorithmFactory* d_factory;
    ZVTBuffer d_salt;  // prevents peers from aiming their chains at one place of the store
};

// Writes an information record.
template <class... Parts>
void traceUnder(unsigned component, const Parts&... parts) {
    ZVTTrace& trace = *ZVTTrace::s_defaultTracePtr;
    if (!trace.wants(component, ZVTTraceMask::information))
        return;
    ZVTTextStream text;
    (text << ... << parts);
    trace.write(__FILE__, __LINE__, component, ZVTTraceMask::information, text.str().c_str());
}

// For the queue, the cache and the workers: they share one component of the trace.
template <class... Parts>
void traceValidationService(const Parts&... parts) {
    traceUnder(ZVTTraceMask::validationService, parts...);
}
