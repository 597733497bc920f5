#pragma once

#include <chrono>
#include <mutex>

#include "cms/revocation/ldap.h"

// Directories that stand in for each other. Questions go to the first that is alive; those before it are left alone for the reconnection period.
// When all have failed, there is nobody to go on with: they are left alone for as long as that took, and no longer than the period.
// One that answers "nothing here" is alive, and the next one is asked too. So it is after a failure that is about nobody.
//
// Those that are left alone may be back, and have what the others lack. So one caller who has got no list asks them too, but not before ten times
// as much time has gone by as the last failure took. It is one caller, too, who tries them behind the period. The others never wait for them.
class LDAPDataSource {
public:
    using Clock = std::chrono::steady_clock;
    static constexpr int usualPeriod = -1;  // five minutes, or none for a single server

    LDAPDataSource(std::vector<ZVTDIRManager> servers, int reconnectionPeriod);  // one at least; s

    // None: nobody has one. Throws directoriesFailed when nobody is alive. A question that is stopped says nothing about anybody.
    std::vector<ZVTEncodedList> getLists(const ZVTString& entry, const std::stop_token& stop = {}, Clock::time_point now = Clock::now());
    std::optional<ZVTDirectoryAddress> parseAddress(const ZVTString& url) const { return d_servers.front().parseAddress(url); }

private:
    class Trial;
    struct Findings {
        std::vector<ZVTEncodedList> lists = {};
        std::size_t alive;  // the first of them; their number when there is none
        bool isAnswered = false;
        Clock::duration lost = {};  // to those that have failed
    };

    const std::vector<ZVTDIRManager> d_servers;
    const std::chrono::seconds d_period;
    std::mutex d_mutex;          // for the rest; free during a question
    std::size_t d_position = 0;  // the first that was alive; their number when none was
    Clock::time_point d_retryTime;
    Clock::time_point d_hope;        // those that are left alone are not asked before
    const Trial* d_trial = nullptr;  // of whoever asks them nevertheless
    Clock::time_point d_trialTime;   // its beginning
    std::size_t d_lastAlive = 0;     // the first one that somebody has found alive
    Clock::time_point d_lastSign;    // and when

    std::size_t getStart(Clock::time_point now, Trial& trial);
    void ask(std::size_t first, std::size_t end, const ZVTString& entry, const std::stop_token& stop, Findings& findings) const;
    void note(std::size_t start, const Findings& findings, Clock::time_point begin, Clock::time_point now);
};
