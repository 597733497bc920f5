/*
 * Converts ASN.1 dates to seconds since 1970 and compares them with the current time. The
 * constructor stores a period only if it can be read and does not end before it begins; otherwise
 * both ends stay 0, long past.
 */
#include "cms/trust/freshness.h"

#include <openssl/asn1.h>
#include <openssl/crypto.h>

#include <algorithm>
#include <ctime>
#include <optional>

#include "cms/asn1/time.h"

namespace {

constexpr std::int64_t secondsOfADay = 86400, lifeWithoutNextUpdate = 7 * secondsOfADay, allowedSkew = 5 * 60;

// Avoids time_t, which may end in 2038.
std::optional<std::int64_t> secondsOf(const ASN1_TIME* time) {
    std::tm epoch{}, date{};
    epoch.tm_year = 70;  // counted from 1900
    epoch.tm_mday = 1;
    int days = 0, seconds = 0;
    if (time == nullptr || ASN1_TIME_to_tm(time, &date) != 1 || OPENSSL_gmtime_diff(&days, &seconds, &epoch, &date) != 1)
        return std::nullopt;
    return days * secondsOfADay + seconds;
}

}  // namespace

ZVTFreshness::ZVTFreshness(const ASN1_TIME* thisUpdate, const ASN1_TIME* nextUpdate) {
    const std::optional<std::int64_t> from = secondsOf(thisUpdate);
    if (!from)
        return;
    // A next update that is present but unreadable becomes 0, not the seven-day default, so the
    // period is rejected below.
    const std::int64_t until = nextUpdate != nullptr ? secondsOf(nextUpdate).value_or(0) : *from + lifeWithoutNextUpdate;
    if (until >= *from) {
        d_from = *from;
        d_until = until;
    }
}

bool ZVTFreshness::hasBegun() const {
    return d_from <= ZVTVariantTime::now().getSeconds() + allowedSkew;
}

bool ZVTFreshness::hasEnded() const {
    return d_until < ZVTVariantTime::now().getSeconds() - allowedSkew;
}

std::int64_t zvtGetRenewal(std::int64_t end, bool isNextUpdate) {
    constexpr std::int64_t aMoment = 30;
    const std::int64_t now = ZVTVariantTime::now().getSeconds(), soon = now + aMoment;
    // hasEnded still accepts an end up to five minutes ago. Returning such an end would make the
    // next fetch due at once.
    if (end <= now)
        return soon;
    return isNextUpdate ? end : std::min(end, soon);
}
