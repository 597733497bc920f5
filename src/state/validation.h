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

// The outcome of one check of a chain, with all that a connection tells about it afterwards.
struct ChainVerdict {
    int code = 0;    // what the check answers: 0 accepts
    int reason = 0;  // the last validation error
    bool stepUpApproved = false;
    ZVTString logEntry;
    std::shared_ptr<const ZVTKeptValidation> findings;  // the path and the subjects to blame; null when the check did not get that far
};

// A chain whose verdict a handshake waits for. It is read and written under the lock of that connection.
struct AwaitedChain {
    ZVTBuffer chain;
    std::shared_ptr<const ZVTVALManager> validators;  // with what the staples of this chain have said; null when nobody else will judge
    std::optional<ChainVerdict> verdict;
    bool isAnnounced = false;                            // the handshake has told the application of a good verdict
    const std::uint64_t process = zvt_getProcessMark();  // whose queue has it
};

struct ZVTValQueueEntry {
    std::shared_ptr<SecureSocHandle> connection;
    std::shared_ptr<AwaitedChain> request;

    bool isEmpty() const { return connection == nullptr; }
};

// Chains that wait to be checked away from the thread of their handshake. They begin in the quick lane. Whoever serves that one asks nobody outside,
// and moves a chain that needs it to the patient lane: so a responder that is silent holds up no chain that can do without.
enum class ZVTValLane { quick, patient };

class ZVTValQueue {
public:
    void push(ZVTValQueueEntry entry, ZVTValLane lane = ZVTValLane::quick);  // a closed queue drops it
    ZVTValQueueEntry pop(ZVTValLane lane);                                   // the oldest; an empty entry when there is none
    ZVTValQueueEntry pop(const SecureSocHandle* connection);
    // Waits until an entry is there. False: the queue is closed.
    bool waitForEntry(ZVTValLane lane);
    // Drops all entries: each holds a connection, and that one the context whose queue this is.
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

// Remembers verdicts for a while. A chain that is good for a server need not be good for a client, so the role belongs to the key.
class ZVTValStatusCache {
public:
    explicit ZVTValStatusCache(std::uint32_t capacity, const ZVTKRYAlgorithmFactory* factory = nullptr);
    std::optional<ChainVerdict> getValidationStatus(ZVTASNCBuffer chain, bool peerIsClient);
    // For maxAge seconds; nothing is stored for 0 or less, for an empty chain, with a path of monstrous size, or over a verdict that still holds.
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
    ZVTBuffer d_salt;  // a peer cannot aim its chains at one place of the store
};

// An information record.
template <class... Parts>
void traceUnder(unsigned component, const Parts&... parts) {
    ZVTTrace& trace = *ZVTTrace::s_defaultTracePtr;
    if (!trace.wants(component, ZVTTraceMask::information))
        return;
    ZVTTextStream text;
    (text << ... << parts);
    trace.write(__FILE__, __LINE__, component, ZVTTraceMask::information, text.str().c_str());
}

// The queue, the cache and the workers share a component.
template <class... Parts>
void traceValidationService(const Parts&... parts) {
    traceUnder(ZVTTraceMask::validationService, parts...);
}
