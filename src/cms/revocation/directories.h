#pragma once

#include <chrono>
#include <mutex>

#include "cms/revocation/ldap.h"

// Directories that stand in for each other. Questions go to the first that is alive; those before it are left alone for the reconnection period.
// When all have failed, there is nobody to go on with: they are left alone for as long as that took, and no longer than the period.
// One that answers "nothing here" is alive, and the next one is asked too. So it is after a failure that is about nobody.
class LDAPDataSource {
public:
    using Clock = std::chrono::steady_clock;
    static constexpr int usualPeriod = -1;  // five minutes, or none for a single server

    LDAPDataSource(std::vector<ZVTDIRManager> servers, int reconnectionPeriod);  // one at least; s

    // None: nobody has one. Throws directoriesFailed when nobody is alive. A question that is stopped says nothing about anybody.
    std::vector<ZVTEncodedList> getLists(const ZVTString& entry, const std::stop_token& stop = {}, Clock::time_point now = Clock::now());
    std::optional<ZVTDirectoryAddress> parseAddress(const ZVTString& url) const { return d_servers.front().parseAddress(url); }

private:
    const std::vector<ZVTDIRManager> d_servers;
    const std::chrono::seconds d_period;
    std::mutex d_mutex;          // for the rest; free during a question
    std::size_t d_position = 0;  // the first that was alive; their number when none was
    Clock::time_point d_retryTime;
    Clock::time_point d_lastSign;  // of life, from any of them

    std::size_t getStart(Clock::time_point now);
    void noteAlive(std::size_t start, std::size_t alive, Clock::time_point now);
    void noteAllDead(std::size_t start, Clock::time_point begin, Clock::time_point now);
};
