#pragma once

#include <cstdint>

typedef struct asn1_string_st ASN1_TIME;

// The time during which an OCSP answer or a revocation list is valid. If it names no next update, that is seven days: otherwise a revoked peer could
// present its last good answer forever. The clocks of two machines may differ by five minutes.
class ZVTFreshness {
public:
    ZVTFreshness(const ASN1_TIME* thisUpdate, const ASN1_TIME* nextUpdate);  // invalid dates count as expired

    bool hasBegun() const;
    bool hasEnded() const;
    std::int64_t getFrom() const { return d_from; }  // seconds since the epoch, like the next
    std::int64_t getUntil() const { return d_until; }

private:
    std::int64_t d_from = 0, d_until = 0;
};

// When to renew a valid answer or list that has just been fetched. No verdict may be based on it for longer. That is the end of its validity; or
// soon, if that time has come, or if its signer names no next update, because newer information may be available at any time.
std::int64_t zvtGetRenewal(std::int64_t end, bool isNextUpdate);
