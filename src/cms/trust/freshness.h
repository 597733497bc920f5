#pragma once

#include <cstdint>

typedef struct asn1_string_st ASN1_TIME;

// The time during which an OCSP answer or a revocation list is valid. Without a next update, it ends after seven days: otherwise a revoked peer could
// present its last good answer forever. The checks allow for clocks that differ by five minutes.
class ZVTFreshness {
public:
    ZVTFreshness(const ASN1_TIME* thisUpdate, const ASN1_TIME* nextUpdate);  // invalid dates count as expired

    bool hasBegun() const;
    bool hasEnded() const;
    std::int64_t getFrom() const { return d_from; }  // like getUntil, in seconds since the epoch
    std::int64_t getUntil() const { return d_until; }

private:
    std::int64_t d_from = 0, d_until = 0;
};

// Returns when a valid answer or list that has just been fetched must be fetched again. No verdict may be based on it for longer. Usually that is the
// end of its validity. But it is 30 seconds from now if that end has just passed, or if the signer names no next update, because newer information
// may be available at any time.
std::int64_t zvtGetRenewal(std::int64_t end, bool isNextUpdate);
