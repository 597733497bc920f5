// Calls the application's callbacks about certificates, and catches whatever they throw.

#include "certificate/agents.h"

#include "cms/base/presence.h"
#include "cms/base/trace.h"

namespace {

// The result is 0 on every path: a null callback is skipped, the callback's own return value is
// dropped, and an exception ends at the catch, where only the message is traced.
template <class Callback, class... Arguments>
int callApplication(const char* message, Callback callback, Arguments... arguments) {
    if (callback == nullptr)
        return 0;
    try {
        ZVTPresence::callApplication([&] { callback(arguments...); });
    } catch (...) {
        traceMessage(message);
    }
    return 0;
}

}  // namespace

void ZVTValidationDoneCallbackAgent::notify(void* connection, void* userData) const {
    callApplication("Caught exception from validation done callback", d_callback, connection, userData);
}

void ZVTPeerCertReadyCallbackAgent::notify(void* connection, void* userData) const {
    callApplication("Caught exception from peer certificate ready callback", d_callback, connection, userData);
}

int ZVTCertificateExpiryCallbackAgent::operator()() {
    return callApplication("Caught exception from expiry callback", d_callback, d_owner, d_label.c_str());
}

int ZVTCertificatePendingExpiryCallbackAgent::operator()() {
    return callApplication("Caught exception from pending expiry callback", d_callback, d_owner, d_label.c_str(), d_days);
}

// Strictly later, so at the exact moment of d_notAfter the certificate does not yet count as
// expired.
bool ZVTCertificateExpiryTester::operator()(const ZVTVariantTime& now) const {
    return ZVTVariantTime::compare(now, d_notAfter) > 0;
}

bool ZVTCertificatePendingExpiryTester::operator()(const ZVTVariantTime& now) {
    // Stored before the decision, because getDaysLeft hands this number to the application
    // afterwards.
    d_daysLeft = d_notAfter.getDays() - now.getDays();
    if (!(d_daysLeft > 0))
        return false;  // expired: ZVTCertificateExpiryTester reports that
    // With d_pendingDays 30 and 20 days left, the end lies past d_notAfter and the answer is true.
    // With 40 days left it is false.
    ZVTVariantTime end = now;
    end.add_days(d_pendingDays);
    return ZVTVariantTime::compare(end, d_notAfter) > 0;
}
