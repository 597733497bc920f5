#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "cms/asn1/certificate.h"
#include "cms/base/errors.h"
#include "cms/trust/allowance.h"

// What a source knows about one certificate.
struct ZVTRevocationAnswer {
    static constexpr std::int64_t noEnd = std::numeric_limits<std::int64_t>::max();

    int status = ZVTError::Chain::revocationUndetermined;  // good, revoked, or the code that tells why it is unknown
    std::int64_t until = noEnd;  // of good and revoked: seconds since the epoch; no verdict may be based on the answer for longer
    bool hasNextUpdate = true;   // otherwise newer information may be available at any time (RFC 6960, 4.2.2.1)
    std::int64_t from = 0;       // the time to which an OCSP answer refers

    bool isKnown() const { return status == ZVTError::Chain::good || status == ZVTError::Chain::revoked; }
};

// A source of revocation information. All threads may ask at the same time, and a request may wait for the network.
class ZVTRevocationSource {
public:
    virtual ~ZVTRevocationSource() = default;
    virtual bool isNamedFor(const ZVTASNx509Certificate& certificate) const = 0;  // in the certificate or in the settings
    // The caller must have verified the issuer's signature on the certificate.
    virtual ZVTRevocationAnswer ask(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) = 0;
};

// The revocation requests of one validation. None is sent twice, even if several validators need it.
class ZVTRevocationQuestions {
public:
    explicit ZVTRevocationQuestions(ZVTAllowance& allowance) : d_allowance(allowance) {}
    int ask(ZVTRevocationSource& source, const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer);  // returns the status

    std::int64_t getUntil() const;  // the earliest end of all answers
    bool areAllAnswered() const;

private:
    struct Question {
        const ZVTRevocationSource* source;
        ZVTASNx509Certificate certificate, issuer;
        ZVTRevocationAnswer answer;
    };
    ZVTAllowance& d_allowance;
    std::vector<Question> d_questions;
};
