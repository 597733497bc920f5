/*
 * Tells the application about finished validation, a ready peer certificate, and expired or soon
 * expiring certificates. The agents hold a callback with its arguments and make the guarded call,
 * while the testers compare a given time with the end of a certificate's validity. reportExpiry
 * joins the two: it asks a tester first and builds an agent on the spot only if the answer is yes.
 * The number of days left passes from the pending tester to its agent, so the tester has to run
 * before it is read.
 */
#pragma once

#include "cms/asn1/time.h"
#include "cms/base/agent.h"
#include "cms/base/text.h"
#include "zvtssl.h"

// Agents that call the application's callbacks. What a callback throws is traced, and goes no further.

class ZVTValidationDoneCallbackAgent {  // ZVT_VALIDATION_DONE_CALLBACK
public:
    explicit ZVTValidationDoneCallbackAgent(zvt_validationDoneCallback callback) : d_callback(callback) {}
    void notify(void* connection, void* userData) const;

private:
    zvt_validationDoneCallback d_callback;
};

class ZVTPeerCertReadyCallbackAgent {  // ZVT_PEER_CERT_READY_CALLBACK
public:
    explicit ZVTPeerCertReadyCallbackAgent(zvt_peerCertReadyCallback callback) : d_callback(callback) {}
    void notify(void* connection, void* userData) const;

private:
    zvt_peerCertReadyCallback d_callback;
};

class ZVTCertificateExpiryCallbackAgent : public ZVTAgent {  // ZVT_CERT_EXPIRY_CALLBACK
public:
    ZVTCertificateExpiryCallbackAgent(void* owner, zvt_certExpiryCallback callback, const ZVTString& label)
        : d_owner(owner), d_callback(callback), d_label(label) {}
    int operator()() override;

private:
    // Passed back to the callback as it is. The agent does not own it, so the owner has to outlive
    // the agent.
    void* d_owner;
    zvt_certExpiryCallback d_callback;
    // A copy, whose characters the callback receives by pointer. The agents in reportExpiry are
    // temporaries, so that pointer ends with the call.
    ZVTString d_label;
};

class ZVTCertificatePendingExpiryCallbackAgent : public ZVTAgent {  // ZVT_CERT_PENDING_EXPIRY_CALLBACK
public:
    ZVTCertificatePendingExpiryCallbackAgent(void* owner, zvt_certPendingExpiryCallback callback, const ZVTString& label, int days)
        : d_owner(owner), d_callback(callback), d_label(label), d_days(days) {}
    int operator()() override;

private:
    void* d_owner;
    zvt_certPendingExpiryCallback d_callback;
    ZVTString d_label;
    int d_days;
};

class ZVTCertificateExpiryTester {
public:
    explicit ZVTCertificateExpiryTester(const ZVTVariantTime& notAfter) : d_notAfter(notAfter) {}
    bool operator()(const ZVTVariantTime& now) const;

private:
    ZVTVariantTime d_notAfter;
};

class ZVTCertificatePendingExpiryTester {
public:
    ZVTCertificatePendingExpiryTester(int pendingDays, const ZVTVariantTime& notAfter) : d_pendingDays(pendingDays), d_notAfter(notAfter) {}
    bool operator()(const ZVTVariantTime& now);
    // Cuts off the fraction: 2.9 days are reported as 2, and less than one day as 0.
    int getDaysLeft() const { return static_cast<int>(d_daysLeft); }

private:
    int d_pendingDays;
    ZVTVariantTime d_notAfter;
    // Stays 0 until operator() has run.
    double d_daysLeft = 0;
};

// Informs the callbacks of an environment or a connection about a certificate that has expired, or soon will.
template <class Handle>
void reportExpiry(Handle& owner, const ZVTString& label, const ZVTVariantTime& notAfter, const ZVTVariantTime& now) {
    if (owner.certExpiryCallback != nullptr && ZVTCertificateExpiryTester(notAfter)(now))
        ZVTCertificateExpiryCallbackAgent(&owner, owner.certExpiryCallback, label)();
    ZVTCertificatePendingExpiryTester pending(owner.certPendingExpiryDays, notAfter);
    // The test fills in the days that the agent is then given. An expired certificate fails it, so
    // one call never makes both reports.
    if (owner.certPendingExpiryCallback != nullptr && pending(now))
        ZVTCertificatePendingExpiryCallbackAgent(&owner, owner.certPendingExpiryCallback, label, pending.getDaysLeft())();
}
