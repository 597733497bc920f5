#pragma once

#include <cstdint>
#include <memory>

#include "cms/crypto/secrets.h"
#include "session/cache.h"
#include "session/session.h"
#include "zvtssl.h"

// Keeps nothing and finds nothing: a cache without room or life time.
class SSLNULLSidCache final : public ZVTCache<ZvtSSLSession> {
public:
    bool Find(ZvtSSLSession&, bool, bool) override;
    bool Insert(ZvtSSLSession&) override;
    void Delete(ZvtSSLSession&) override;
};

// Keeps the sessions in the application's own cache, which several processes may share. A session leaves as its DER record. When there is
// a key store password, the master secret in it is enciphered, and every process with the same password can open it.
class SSLCallbackSidCache final : public ZVTCache<ZvtSSLSession> {
public:
    SSLCallbackSidCache(const SidCacheCallbackRecord& callbacks, const SidCacheCallbackRecordEx& callbacksEx,
                        const ZVTPasswordEncryptor& keyringPassword);

    bool Find(ZvtSSLSession& session, bool countHit, bool replace) override;  // looks up only
    bool Insert(ZvtSSLSession& session) override;
    void Delete(ZvtSSLSession& session) override;

private:
    SidCacheCallbackRecord d_callbacks;
    SidCacheCallbackRecordEx d_callbacksEx;
    ZVTMemoryEncryptor d_recordEncryptor;
    bool d_encryptRecords;
};

// The session caches of an environment. Any number of threads may use it.
class ZVTSIDCacheManager {
public:
    // Time-outs in seconds; a size or time-out of 0 switches that cache off; 0 buckets make one plain cache. With callbacks set, the
    // application's cache takes the place of all others.
    ZVTSIDCacheManager(std::uint32_t sslv2Timeout, std::uint32_t sslv3Timeout, std::uint32_t sslv2CacheSize, std::uint32_t sslv3CacheSize,
                       std::uint32_t sidCacheBuckets, const SidCacheCallbackRecord& callbacks = {}, const SidCacheCallbackRecordEx& callbacksEx = {},
                       const ZVTPasswordEncryptor& keyringPassword = {});

    // A hit overwrites `session`; the caller sets `newSession`. After a miss a server session has a new ID, unless it had none. With
    // `replace` the session is stored, over an entry with its key; one of more than 64 KiB is not, and the entry goes.
    bool Find(ZvtSSLSession& session, bool countHit, bool replace);
    bool Replace(ZvtSSLSession& session, bool countHit) { return Find(session, countHit, true); }
    bool Insert(ZvtSSLSession& session);  // stamps the expiry of a new session; false: not stored, or its key is there already
    void Delete(ZvtSSLSession& session);
    ZVTString getStatistics() const;  // of the cache for SSLv3 and later; empty when the application keeps the sessions

private:
    std::uint32_t d_sslv2Timeout, d_sslv3Timeout;
    // Either the third one stands, or the first two.
    std::unique_ptr<ZVTCache<ZvtSSLSession>> d_sslv2Cache, d_sslv3Cache;
    std::unique_ptr<SSLCallbackSidCache> d_callbackCache;

    ZVTCache<ZvtSSLSession>* cacheFor(const ZvtSSLSession& session) const;  // null when the version names none
};
