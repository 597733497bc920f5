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

    int status = ZVTError::Chain::revocationUndetermined;  // good, revoked, or the number that tells why it is unknown
    std::int64_t until = noEnd;                            // of good and revoked: seconds since the epoch; no verdict rests on it for longer
    bool hasNextUpdate = true;                             // else newer information is there at any time (RFC 6960, 4.2.2.1)
    std::int64_t from = 0;                                 // the moment that an OCSP answer is about

    bool isKnown() const { return status == ZVTError::Chain::good || status == ZVTError::Chain::revoked; }
};

// Somebody to ask whether a certificate has been revoked. All threads may ask at once, and a question may wait for the network.
class ZVTRevocationSource {
public:
    virtual ~ZVTRevocationSource() = default;
    virtual bool isNamedFor(const ZVTASNx509Certificate& certificate) const = 0;  // by the certificate or by the settings
    // The issuer's signature on the certificate has been verified.
    virtual ZVTRevocationAnswer ask(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) = 0;
};

// The questions of one validation. None is put twice, however many validators have it.
class ZVTRevocationQuestions {
public:
    explicit ZVTRevocationQuestions(ZVTAllowance& allowance) : d_allowance(allowance) {}
    int ask(ZVTRevocationSource& source, const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer);  // the status

    std::int64_t getUntil() const;  // the end of the answer that ends first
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
