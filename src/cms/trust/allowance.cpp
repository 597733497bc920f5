/*
 * Refuses a request once the judgement is stopped, its places are used up or its time is over.
 */
#include "cms/trust/allowance.h"

#include "cms/base/exception.h"

void ZVTAllowance::takeQuestion() {
    const char* const reason = isStopped()             ? "Nobody waits for the answer any more"
                               : d_taken >= d_places   ? "No further place may be asked about the certificate"
                               : Clock::now() >= d_end ? "The time for questions about this chain is over"
                                                       : nullptr;
    if (reason != nullptr) {
        ++d_refusals;
        throwError(ZVTError::Chain::revocationUndetermined, reason);
    }
    // Refused calls do not get here. With 8 places, the ninth call for a certificate fails.
    ++d_taken;
}
