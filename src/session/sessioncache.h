#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "cms/base/process.h"
#include "cms/crypto/secrets.h"
#include "session/cache.h"
#include "session/session.h"
#include "session/unanswered.h"
#include "zvtssl.h"

// Keeps nothing and finds nothing: a cache without room or life time.
class SSLNULLSidCache final : public ZVTCache<ZvtSSLSession> {
public:
    bool use(ZvtSSLSession&, ZVTCacheUse) override;
    bool Insert(ZvtSSLSession&) override;
    void Delete(ZvtSSLSession&) override;
};

// Keeps the sessions in the application's own cache, which several processes may share. A session leaves as its DER record. When there is
// a key store password, the master secret in it is enciphered, and every process with the same password can open it.
class SSLCallbackSidCache final : public ZVTCache<ZvtSSLSession> {
public:
    SSLCallbackSidCache(const SidCacheCallbackRecord& callbacks, const SidCacheCallbackRecordEx& callbacksEx,
                        const ZVTPasswordEncryptor& keyringPassword);

    bool use(ZvtSSLSession& session, ZVTCacheUse) override;  // looks up only
    bool Insert(ZvtSSLSession& session) override;
    void Delete(ZvtSSLSession& session) override;

private:
    SidCacheCallbackRecord d_callbacks;
    SidCacheCallbackRecordEx d_callbacksEx;
    ZVTMemoryEncryptor d_recordEncryptor;
    bool d_encryptRecords;
};

// Whoever takes a session out of a cache, changes it and puts it back holds it for as long, so that no ticket is used twice or lost. Functions of the
// application may run meanwhile, so each session has a lock of its own.
class ZVTSessionLocks {
    struct Lock {
        ZVTMutex mutex;
        unsigned users = 0;
    };
    using Locks = std::map<std::string, Lock>;
    struct Table {
        std::mutex mutex;  // of the list alone
        Locks locks;       // those in use
    };

public:
    class Hold {
    public:
        Hold(ZVTSessionLocks& locks, const ZvtSSLSession& session);
        ~Hold();
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;

    private:
        Table& d_table;
        std::optional<Locks::iterator> d_lock;  // none for a session without a key, which nobody else can find
    };

private:
    zvtPerProcess<Table> d_table{[] { return Table(); }};
};

// The session caches of an environment. Any number of threads may use it.
class ZVTSIDCacheManager {
public:
    // Time-outs in seconds; a size or time-out of 0 switches that cache off; 0 buckets make one plain cache. With callbacks set, the
    // application's cache takes the place of all others.
    ZVTSIDCacheManager(std::uint32_t sslv2Timeout, std::uint32_t sslv3Timeout, std::uint32_t sslv2CacheSize, std::uint32_t sslv3CacheSize,
                       std::uint32_t sidCacheBuckets, const SidCacheCallbackRecord& callbacks = {}, const SidCacheCallbackRecordEx& callbacksEx = {},
                       const ZVTPasswordEncryptor& keyringPassword = {});

    // All as in ZVTCache. A hit overwrites `session`; the caller sets `newSession`. After a miss a server session has a new ID, unless it had none.
    bool Find(ZvtSSLSession& session) { return use(session, ZVTCacheUse::find); }
    bool Peek(ZvtSSLSession& session) { return use(session, ZVTCacheUse::peek); }
    // A session of more than 64 KiB is not stored, and the entry with its key goes.
    bool Replace(ZvtSSLSession& session) { return use(session, ZVTCacheUse::replace); }
    bool Renew(ZvtSSLSession& session) { return use(session, ZVTCacheUse::renew); }
    bool Insert(ZvtSSLSession& session);             // stamps the expiry of a new session; false: not stored, or its key is there already
    void Delete(ZvtSSLSession& session);             // waits for whoever holds it, who would put it back
    void countReturn(const ZvtSSLSession& session);  // the session has been resumed; the statistics alone want to know
    void dropExpired();                              // at most once a minute; the application looks after its own cache
    [[nodiscard]] ZVTSessionLocks::Hold hold(const ZvtSSLSession& session) { return {d_locks, session}; }
    ZVTString getStatistics() const;  // of the cache for SSLv3 and later; empty when the application keeps the sessions
    // Where no session is kept there is none, nor in the records of an application's cache.
    bool hasRoomForTickets() const { return d_hasRoomForTickets; }
    ZVTUnansweredOffers unansweredOffers;

private:
    std::uint32_t d_sslv2Timeout, d_sslv3Timeout;
    // Either the third one stands, or the first two.
    std::unique_ptr<ZVTCache<ZvtSSLSession>> d_sslv2Cache, d_sslv3Cache;
    std::unique_ptr<SSLCallbackSidCache> d_callbackCache;
    SSLNULLSidCache d_noCache;
    bool d_hasRoomForTickets = false;
    ZVTSessionLocks d_locks;
    std::atomic<std::int64_t> d_nextDrop{0};  // by the steady time

    ZVTCache<ZvtSSLSession>* cacheFor(const ZvtSSLSession& session);  // null when the version names none
    bool use(ZvtSSLSession& session, ZVTCacheUse how);
};
