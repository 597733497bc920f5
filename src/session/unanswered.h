#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "cms/base/buffer.h"
#include "cms/base/process.h"

// Client sessions, by ID, whose handshakes broke off without a fatal alert from either side. A server that cannot cope with resumptions, or a device
// in front of it, may cut off clients that offer one. But the first time, the network may have been the reason, so a session is given up only after
// two such handshakes in a row.
class ZVTUnansweredOffers {
public:
    void add(const ZVTBuffer& sessionId);
    void forget(const ZVTBuffer& sessionId);  // call this when a handshake that offered the session is complete
    bool wereInARow(const ZVTBuffer& sessionId) const;

private:
    struct Table {
        std::mutex mutex;
        std::map<std::string, unsigned, std::less<>> counts;
    };
    std::atomic<bool> d_isUsed{false};  // usually false, so that handshakes need no lock
    zvtPerProcess<Table> d_table{[] { return Table(); }};
};
