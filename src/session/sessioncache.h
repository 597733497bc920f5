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

// A cache without capacity or lifetime: it stores nothing, and finds nothing.
class SSLNULLSidCache final : public ZVTCache<ZvtSSLSession> {
public:
    bool use(ZvtSSLSession&, ZVTCacheUse) override;
    bool Insert(ZvtSSLSession&) override;
    void Delete(ZvtSSLSession&) override;
};

// Keeps the sessions in the application's own cache, which several processes may share. Sessions are passed as DER records. If the key store has a
// password, the master secret is encrypted, and every process with the same password can decrypt it.
class SSLCallbackSidCache final : public ZVTCache<ZvtSSLSession> {
public:
    SSLCallbackSidCache(const SidCacheCallbackRecord& callbacks, const SidCacheCallbackRecordEx& callbacksEx,
                        const ZVTPasswordEncryptor& keyringPassword);

    bool use(ZvtSSLSession& session, ZVTCacheUse) override;  // only looks up, whatever the use
    bool Insert(ZvtSSLSession& session) override;
    void Delete(ZvtSSLSession& session) override;

private:
    SidCacheCallbackRecord d_callbacks;
    SidCacheCallbackRecordEx d_callbacksEx;
    ZVTMemoryEncryptor d_recordEncryptor;
    bool d_encryptRecords;
};

// Locks single sessions. A thread that takes a session out of a cache, changes it and puts it back must hold its lock meanwhile, so that no ticket is
// used twice or lost. Each session has its own lock, because functions of the application may run during that time.
class ZVTSessionLocks {
    struct Lock {
        ZVTMutex mutex;
        unsigned users = 0;
    };
    using Locks = std::map<std::string, Lock>;
    struct Table {
        std::mutex mutex;  // guards only the list
        Locks locks;       // the locks in use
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
        std::optional<Locks::iterator> d_lock;  // none for a session without a key, which no other thread can find
    };

private:
    zvtPerProcess<Table> d_table{[] { return Table(); }};
};

// The session caches of an environment. All threads may use them at the same time.
class ZVTSIDCacheManager {
public:
    // Time-outs are in seconds. A size or time-out of 0 switches that cache off; 0 buckets mean one plain cache. If callbacks are set, the
    // application's cache replaces all others.
    ZVTSIDCacheManager(std::uint32_t sslv2Timeout, std::uint32_t sslv3Timeout, std::uint32_t sslv2CacheSize, std::uint32_t sslv3CacheSize,
                       std::uint32_t sidCacheBuckets, const SidCacheCallbackRecord& callbacks = {}, const SidCacheCallbackRecordEx& callbacksEx = {},
                       const ZVTPasswordEncryptor& keyringPassword = {});

    // As in ZVTCache. A hit overwrites `session`; the caller sets `newSession`. After a miss, a server session has a new ID, unless it had none.
    bool Find(ZvtSSLSession& session) { return use(session, ZVTCacheUse::find); }
    bool Peek(ZvtSSLSession& session) { return use(session, ZVTCacheUse::peek); }
    // A session of more than 64 KiB is not stored, and the entry with its key is removed.
    bool Replace(ZvtSSLSession& session) { return use(session, ZVTCacheUse::replace); }
    bool Renew(ZvtSSLSession& session) { return use(session, ZVTCacheUse::renew); }
    bool Insert(ZvtSSLSession& session);             // sets the expiry of a new session; false: not stored, or its key is there already
    void Delete(ZvtSSLSession& session);             // waits for a thread that holds the session and would put it back
    void countReturn(const ZvtSSLSession& session);  // the session has been resumed; only the statistics need this
    void dropExpired();                              // at most once a minute; the application maintains its own cache
    [[nodiscard]] ZVTSessionLocks::Hold hold(const ZvtSSLSession& session) { return {d_locks, session}; }
    ZVTString getStatistics() const;  // of the cache for SSLv3 and later; empty if the application keeps the sessions
    // False if no sessions are kept, and for an application's cache: its records have no room for tickets.
    bool hasRoomForTickets() const { return d_hasRoomForTickets; }
    ZVTUnansweredOffers unansweredOffers;

private:
    std::uint32_t d_sslv2Timeout, d_sslv3Timeout;
    // Either d_callbackCache exists, or the other two.
    std::unique_ptr<ZVTCache<ZvtSSLSession>> d_sslv2Cache, d_sslv3Cache;
    std::unique_ptr<SSLCallbackSidCache> d_callbackCache;
    SSLNULLSidCache d_noCache;
    bool d_hasRoomForTickets = false;
    ZVTSessionLocks d_locks;
    std::atomic<std::int64_t> d_nextDrop{0};  // by the steady time

    ZVTCache<ZvtSSLSession>* cacheFor(const ZvtSSLSession& session);  // null if the version has no cache
    bool use(ZvtSSLSession& session, ZVTCacheUse how);
};
