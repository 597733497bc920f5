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
    std::int64_t getFrom() const { return d_from; }  // seconds since the epoch, as the next
    std::int64_t getUntil() const { return d_until; }

private:
    std::int64_t d_from = 0, d_until = 0;
};

// When an answer or a list that counts and has just been fetched is to be fetched again. No verdict rests on it for longer. That is the end of its
// freshness; or a moment away, where that has come, or where its signer names no next update, since newer information may be there at any time.
std::int64_t zvtGetRenewal(std::int64_t end, bool isNextUpdate);
