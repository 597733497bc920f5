#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "cms/base/buffer.h"
#include "cms/base/process.h"

// Client sessions, by their ID, whose handshakes ended without a word from the peer. A server, or a box before it, that cannot stand resumptions may
// cut off whoever offers one. The first time it may as well have been the network.
class ZVTUnansweredOffers {
public:
    void add(const ZVTBuffer& sessionId);
    void forget(const ZVTBuffer& sessionId);  // a handshake that offered the session is complete
    bool wereInARow(const ZVTBuffer& sessionId) const;

private:
    struct Table {
        std::mutex mutex;
        std::map<std::string, unsigned, std::less<>> counts;
    };
    std::atomic<bool> d_isUsed{false};  // mostly it is not, and no handshake needs to ask
    zvtPerProcess<Table> d_table{[] { return Table(); }};
};
