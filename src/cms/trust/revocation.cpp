/*
 * Remembers the answers of revocation sources, so that a repeated question gets the stored status,
 * and sums up how long and how fully these answers support a verdict.
 */
#include "cms/trust/revocation.h"

#include <algorithm>

int ZVTRevocationQuestions::ask(ZVTRevocationSource& source, const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer) {
    for (const Question& asked : d_questions) {
        if (asked.source == &source && asked.certificate == certificate && asked.issuer == issuer)
            return asked.answer.status;
    }
    // Only the latest question is compared, so a certificate's sources must be asked in succession
    // to share one beginCertificate().
    if (d_questions.empty() || !(d_questions.back().certificate == certificate))
        d_allowance.beginCertificate();
    ZVTRevocationAnswer answer;
    d_allowance.run([&] { answer = source.ask(certificate, issuer, d_allowance); });
    d_questions.push_back({&source, certificate, issuer, answer});
    return answer.status;
}

std::int64_t ZVTRevocationQuestions::getUntil() const {
    std::int64_t until = ZVTRevocationAnswer::noEnd;
    for (const Question& asked : d_questions)
        until = std::min(until, asked.answer.until);
    return until;
}

// Also true if nothing was asked; getUntil() is then noEnd.
bool ZVTRevocationQuestions::areAllAnswered() const {
    return std::ranges::all_of(d_questions, [](const Question& asked) { return asked.answer.isKnown(); });
}
