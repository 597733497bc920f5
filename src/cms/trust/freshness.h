#pragma once

#include <cstdint>

typedef struct asn1_string_st ASN1_TIME;

// The time in which an OCSP answer or a revocation list counts. Without a next update that is seven days: a revoked peer would else show the
// last good one for ever. The clocks of two machines may differ by five minutes.
class ZVTFreshness {
public:
    ZVTFreshness(const ASN1_TIME* thisUpdate, const ASN1_TIME* nextUpdate);  // dates that make no sense have ended

    bool hasBegun() const;
    bool hasEnded() const;
    std::int64_t getUntil() const { return d_until; }  // seconds since the epoch

private:
    std::int64_t d_from = 0, d_until = 0;
};

// Two dates of an answer or a list that counts and has just been fetched.
struct ZVTFetchDates {
    std::int64_t until = 0;    // for how long a verdict may rest on it
    std::int64_t renewal = 0;  // nobody needs to fetch it again before; a moment away where newer information may be there at any time

    ZVTFetchDates() = default;
    ZVTFetchDates(std::int64_t end, bool isNextUpdate);  // the end of its freshness, which its signer has named or we have
};
