#include "cms/revocation/directories.h"

#include <algorithm>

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

LDAPDataSource::LDAPDataSource(std::vector<ZVTDIRManager> servers, int reconnectionPeriod)
    : d_servers(std::move(servers)), d_period(choosePeriod(reconnectionPeriod, d_servers.size())) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "LDAPDataSource::ctor");
}

std::vector<ZVTEncodedList> LDAPDataSource::getLists(const ZVTString& entry, const std::stop_token& stop, Clock::time_point now) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "getCRLs");
    const std::size_t start = getStart(now), none = d_servers.size();
    if (start == none)
        throwError<ZVTDIRException>(ZVTError::directoriesFailed, "Ran out of LDAP servers to query.");
    std::size_t alive = none;
    bool isAnswered = false;
    std::vector<ZVTEncodedList> lists;
    for (std::size_t i = start; i < d_servers.size() && lists.empty(); ++i) {
        try {
            lists = d_servers[i].getLists(entry, stop);
            alive = std::min(alive, i);
            isAnswered = true;
        } catch (const ZVTException& failure) {
            if (stop.stop_requested())
                throw;
            failure.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
            if (dynamic_cast<const ZVTInconclusive*>(&failure) != nullptr)
                alive = std::min(alive, i);
        }
    }
    const Clock::time_point end = std::max(now, Clock::now());
    if (alive == none)
        noteAllDead(start, now, end);
    else
        noteAlive(start, alive, end);
    if (!isAnswered)
        throwError<ZVTDIRException>(ZVTError::directoriesFailed, "Ran out of LDAPservers to query.");
    return lists;
}

std::size_t LDAPDataSource::getStart(Clock::time_point now) {
    const std::lock_guard lock(d_mutex);
    return d_period.count() == 0 || now >= d_retryTime ? 0 : d_position;
}

// The period runs from the failure of the first server, and later failures do not make it longer.
void LDAPDataSource::noteAlive(std::size_t start, std::size_t alive, Clock::time_point now) {
    const std::lock_guard lock(d_mutex);
    d_lastSign = now;
    if (start == 0)
        d_retryTime = now + d_period;
    if (start == 0 || start == d_position)  // else another thread knows something newer
        d_position = alive;
}

void LDAPDataSource::noteAllDead(std::size_t start, Clock::time_point begin, Clock::time_point now) {
    const std::lock_guard lock(d_mutex);
    if (d_lastSign > begin || (start != 0 && start != d_position))  // another thread knows something newer
        return;
    d_position = d_servers.size();
    d_retryTime = now + std::min<Clock::duration>(now - begin, d_period);
}
