#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

#include "cms/asn1/time.h"
#include "cms/base/agent.h"
#include "cms/base/buffer.h"
#include "cms/base/text.h"
#include "state/forward.h"
#include "zvtssl.h"

// One peer chain that waits to be checked.
struct ZVTValQueueEntry {
    std::shared_ptr<SecureSocHandle> connection;
    ZVTBuffer chain;

    bool isEmpty() const { return connection == nullptr; }
};

// Chains that wait to be checked away from the thread of their handshake. Defined in src/validation/.
class ZVTValQueue {
public:
    void push(ZVTValQueueEntry entry);
    ZVTValQueueEntry pop();  // the oldest; an empty entry when there is none
    ZVTValQueueEntry pop(const SecureSocHandle* connection);

private:
    std::mutex d_mutex;
    std::deque<ZVTValQueueEntry> d_entries;
};

// Remembers the results of chain checks. Defined in src/validation/.
class ZVTValStatusCache {
public:
    virtual ~ZVTValStatusCache() = default;
    virtual int getValidationStatus(ZVTASNCBuffer chain) = 0;  // -1 not known, 0 valid, else the code
    virtual void cacheValidationStatus(int status, ZVTASNCBuffer chain, int maxAge) = 0;
    virtual ZVTString GetStats() = 0;
};

// The agents below carry callbacks of an application; whatever these throw is traced and goes no further. They are defined in
// src/certificate/.

class ZVTValidationDoneCallbackAgent {  // (816)
public:
    explicit ZVTValidationDoneCallbackAgent(zvt_validationDoneCallback callback) : d_callback(callback) {}
    void notify(void* connection, void* userData) const;

private:
    zvt_validationDoneCallback d_callback;
};

class ZVTPeerCertReadyCallbackAgent {  // (817)
public:
    explicit ZVTPeerCertReadyCallbackAgent(zvt_peerCertReadyCallback callback) : d_callback(callback) {}
    void notify(void* connection, void* userData) const;

private:
    zvt_peerCertReadyCallback d_callback;
};

class ZVTCertificateExpiryCallbackAgent : public ZVTAgent {  // (812)
public:
    ZVTCertificateExpiryCallbackAgent(void* owner, zvt_certExpiryCallback callback, const ZVTString& label)
        : d_owner(owner), d_callback(callback), d_label(label) {}
    using ZVTAgent::operator();
    int operator()() override;

private:
    void* d_owner;
    zvt_certExpiryCallback d_callback;
    ZVTString d_label;
};

class ZVTCertificatePendingExpiryCallbackAgent : public ZVTAgent {  // (813)
public:
    ZVTCertificatePendingExpiryCallbackAgent(void* owner, zvt_certPendingExpiryCallback callback, const ZVTString& label, int days)
        : d_owner(owner), d_callback(callback), d_label(label), d_days(days) {}
    using ZVTAgent::operator();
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
    int getDaysLeft() const { return static_cast<int>(d_daysLeft); }

private:
    int d_pendingDays;
    ZVTVariantTime d_notAfter;
    double d_daysLeft = 0;
};
