#pragma once

#include <chrono>
#include <mutex>

#include "cms/revocation/ldap.h"

// A list of directories that can stand in for each other. Requests go to the first one that is alive; the failed ones before it are skipped for the
// reconnection period. If all of them have failed, all are skipped for as long as those failures took, but no longer than the period. A directory
// counts as alive if it answers "nothing here", or if its failure does not tell. In both cases, the next one is asked too.
//
// Skipped directories may be back, and may have lists that the others lack. So a caller that has found no list asks them too, but only after a pause
// of ten times as long as the last failures took. While another directory is alive, only one caller at a time asks the skipped ones, both then and
// when the period is over. Other callers never wait for them.
class LDAPDataSource {
public:
    using Clock = std::chrono::steady_clock;
    static constexpr int usualPeriod = -1;  // five minutes, or none for a single server

    LDAPDataSource(std::vector<ZVTDIRManager> servers, int reconnectionPeriod);  // at least one server; the period is in seconds

    // Returns no lists if no directory has one. Throws directoriesFailed if none answers. A request that is stopped says nothing about any of them.
    std::vector<ZVTEncodedList> getLists(const ZVTString& entry, const std::stop_token& stop = {}, Clock::time_point now = Clock::now());
    std::optional<ZVTDirectoryAddress> parseAddress(const ZVTString& url) const { return d_servers.front().parseAddress(url); }

private:
    class Trial;
    struct Findings {
        std::vector<ZVTEncodedList> lists = {};
        std::size_t alive;  // index of the first one; their number if there is none
        bool isAnswered = false;
        Clock::duration lost = {};  // time spent on directories that have failed
    };

    const std::vector<ZVTDIRManager> d_servers;
    const std::chrono::seconds d_period;
    std::mutex d_mutex;          // guards the members below; free during a request
    std::size_t d_position = 0;  // index of the first one that was alive; their number if none was
    Clock::time_point d_retryTime;
    Clock::time_point d_hope;        // a caller that has found no list does not ask skipped directories before this time
    const Trial* d_trial = nullptr;  // the caller that is asking skipped directories; null: none
    Clock::time_point d_trialTime;   // when that trial started
    std::size_t d_lastAlive = 0;     // index of the first one alive, by the latest finding
    Clock::time_point d_lastSign;    // time of that finding

    std::size_t getStart(Clock::time_point now, Trial& trial);
    void ask(std::size_t first, std::size_t end, const ZVTString& entry, const std::stop_token& stop, Findings& findings) const;
    void note(std::size_t start, const Findings& findings, Clock::time_point begin, Clock::time_point now);
};
