/*
 * Asks a list of LDAP directories in order and remembers which of them to skip. A request picks
 * its starting index under the lock, asks without it, and records what it found under the lock
 * again. If it started further on and found no list, it may also ask the skipped directories
 * before recording. Because requests overlap, note weighs its findings against those that other
 * threads recorded meanwhile.
 */
#include "cms/revocation/directories.h"

#include <algorithm>
#include <utility>

#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "cms/revocation/silence.h"

namespace {

std::chrono::seconds choosePeriod(int period, std::size_t servers) {
    if (period != LDAPDataSource::usualPeriod)
        return std::chrono::seconds(period);
    return std::chrono::minutes(servers > 1 ? 5 : 0);
}

}  // namespace

// The period is chosen from the size of d_servers, not of the parameter, which is empty after the
// move. This needs d_servers to be declared before d_period.
LDAPDataSource::LDAPDataSource(std::vector<ZVTDIRManager> servers, int reconnectionPeriod)
    : d_servers(std::move(servers)), d_period(choosePeriod(reconnectionPeriod, d_servers.size())) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "LDAPDataSource::ctor");
}

// A caller that tries directories which the others skip. There is only one at a time. If it takes very long, its answer may be lost, and another one
// may start.
class LDAPDataSource::Trial {
public:
    explicit Trial(LDAPDataSource& source) : d_source(source) {}
    ~Trial() {
        const std::lock_guard lock(d_source.d_mutex);
        // After five minutes another trial may have taken over; its entry must then stay.
        if (d_source.d_trial == this)
            d_source.d_trial = nullptr;
    }
    Trial(const Trial&) = delete;
    Trial& operator=(const Trial&) = delete;

    // Call this under the lock. Returns false if another caller is already trying.
    bool begin(Clock::time_point now) {
        constexpr std::chrono::minutes longest{5};
        if (d_source.d_trial != nullptr && now < d_source.d_trialTime + longest)
            return false;
        d_source.d_trial = this;
        d_source.d_trialTime = now;
        return true;
    }
    bool beginAfterPause(Clock::time_point now) {
        const std::lock_guard lock(d_source.d_mutex);
        return now >= d_source.d_hope && begin(now);
    }

private:
    LDAPDataSource& d_source;
};

std::vector<ZVTEncodedList> LDAPDataSource::getLists(const ZVTString& entry, const std::stop_token& stop, Clock::time_point now) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "getCRLs");
    // The caller's clock may differ from the real one. Adding this offset to Clock::now() gives
    // the caller's time after the requests.
    const Clock::duration ahead = now - Clock::now();
    const std::size_t none = d_servers.size();
    Trial trial(*this);
    std::size_t start = getStart(now, trial);
    if (start == none)
        throwError<ZVTDIRException>(ZVTError::directoriesFailed, "Ran out of LDAP servers to query.");
    Findings findings{.alive = none};
    ask(start, none, entry, stop, findings);
    // With start at 2, this asks directories 0 and 1 and sets start to 0, so that note treats both
    // rounds as one pass from the beginning.
    if (findings.lists.empty() && start != 0 && trial.beginAfterPause(Clock::now() + ahead))
        ask(0, std::exchange(start, 0), entry, stop, findings);
    // Comes before the throw, so that a complete failure is remembered too.
    note(start, findings, now, Clock::now() + ahead);
    if (!findings.isAnswered)
        throwError<ZVTDIRException>(ZVTError::directoriesFailed, "Ran out of LDAPservers to query.");
    return std::move(findings.lists);
}

std::size_t LDAPDataSource::getStart(Clock::time_point now, Trial& trial) {
    const std::lock_guard lock(d_mutex);
    if (d_period.count() == 0)
        return 0;
    const bool hasOthers = d_position != d_servers.size();
    // Take three directories, position 1 and an expired period: the caller that gets the trial
    // starts at 0, the others at 1. At position 3 all have failed, so after the retry time
    // everyone starts at 0 without a trial.
    return now < d_retryTime || (hasOthers && d_position != 0 && !trial.begin(now)) ? d_position : 0;
}

void LDAPDataSource::ask(std::size_t first, std::size_t end, const ZVTString& entry, const std::stop_token& stop, Findings& findings) const {
    for (std::size_t i = first; i < end && findings.lists.empty(); ++i) {
        const Clock::time_point begin = Clock::now();
        try {
            findings.lists = d_servers[i].getLists(entry, stop);
            findings.alive = std::min(findings.alive, i);
            findings.isAnswered = true;
        } catch (const ZVTException& failure) {
            // Leaves before anything is recorded, as the failure may come from the stop.
            if (stop.stop_requested())
                throw;
            failure.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
            // Such a directory is not skipped later, but isAnswered stays false: if no other one
            // answers, getLists throws.
            if (dynamic_cast<const ZVTInconclusive*>(&failure) != nullptr)
                findings.alive = std::min(findings.alive, i);
            else
                findings.lost += std::min<Clock::duration>(Clock::now() - begin, zvtGetLongestSilence(d_servers[i].getTimeout()));
        }
    }
}

// The period starts when the first server fails; later failures do not extend it.
void LDAPDataSource::note(std::size_t start, const Findings& findings, Clock::time_point begin, Clock::time_point now) {
    const std::lock_guard lock(d_mutex);
    // If another thread found a directory alive after this request began, that outweighs failures
    // seen here.
    const std::size_t none = d_servers.size(), alive = d_lastSign > begin ? std::min(findings.alive, d_lastAlive) : findings.alive;
    if (findings.alive != none) {
        d_lastAlive = findings.alive;
        d_lastSign = now;
    }
    constexpr int restForWork = 10;  // a caller may be an event loop, which holds up all its connections
    // Failures that took 2 s give a pause of 20 s; a pause that already ends later is kept.
    d_hope = std::max(d_hope, now + restForWork * findings.lost);
    if (start != 0 && start != d_position)  // another thread has newer information
        return;
    d_position = alive;
    if (alive == none)
        d_retryTime = now + std::min<Clock::duration>(findings.lost, d_period);
    else if (start == 0)
        d_retryTime = now + d_period;
}
