#include "session/sessioncache.h"

#include "cms/base/clock.h"
#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "cms/crypto/utility.h"
#include "session/sessionrecord.h"

namespace {

constexpr std::uint32_t promotionThreshold = 2;

// Part of the key that encrypts master secrets for the application's cache. If this text changed, the library could not read the sessions of other
// processes that share the cache.
constexpr std::string_view recordKeyText = "zvtsids";

// The kind of a session, as reported to the application.
int sessionTypeCode(const ZvtSSLSession& session) {
    return session.majorVersion == 2 ? ZVT_SID_TYPE_SSLV2 : session.majorVersion == 3 ? ZVT_SID_TYPE_SSLV3 : 0;
}

// A new session gets its expiry when it is stored. A session with tickets already has the expiry of its ticket, unless the server promised none.
void stampExpiry(ZvtSSLSession& session, std::uint32_t timeout) {
    if (session.newSession && (!session.ticketSession || session.expiryTime == 0))
        session.expireBy(ZVTClock::getSteadyTime() + timeout);
}

// Most of a session comes from the peer. If it is far larger than any honest one, it is not stored, and the peer needs another full handshake.
bool isTooLarge(const ZvtSSLSession& session) {
    constexpr std::uint64_t mostBytes = 64 * 1024;
    std::uint64_t bytes = 0;
    for (const ZVTBuffer* field : {&session.peerCertificate, &session.peerHostConstraints, &session.requestedServerName,
                                   &session.serverNameAcknowledged, &session.signatureAlgorithms, &session.ticket, &session.masterSecret})
        bytes += field->getLength();
    return bytes > mostBytes;
}

// Whether the master secret is unencrypted, judged by its length: an environment with a password encrypts it, which makes it longer. TLS 1.3 stores a
// list of secrets there, whose length tells nothing. If the list is encrypted, it passes here, but no secret is found in it later.
bool hasClearSecret(const ZvtSSLSession& session) {
    constexpr unsigned masterSecretLength = 48, longestKeyOfSSLv2 = 24, minorOfTLS12 = 3;
    const unsigned length = session.masterSecret.getLength();
    return session.majorVersion == 2 ? length <= longestKeyOfSSLv2 : session.minorVersion > minorOfTLS12 || length == masterSecretLength;
}

void traceSessionId(const ZvtSSLSession& session) {
    traceMessage([&](std::ostream& out) { out << ZVTUtility::hexdump(session.sessionId, "SID"); }, ZVTTraceMask::dump);
}

// Calls the extended function if it is set, otherwise the plain one. Returns its result, or true if it has none. Catches all exceptions of the
// application, and returns null or false for them.
template <class Extended, class Plain, class... Arguments>
auto callApplication(const char* name, Extended extended, void* context, Plain plain, Arguments... arguments) {
    using Result = std::invoke_result_t<Plain, Arguments...>;
    using Answer = std::conditional_t<std::is_void_v<Result>, bool, Result>;
    const auto answer = [](auto call) -> Answer {
        if constexpr (std::is_void_v<Result>) {
            call();
            return true;
        } else {
            return call();
        }
    };
    try {
        if (extended != nullptr)
            return ZVTPresence::callApplication([&] { return answer([&] { return extended(arguments..., context); }); });
        if (plain != nullptr)
            return ZVTPresence::callApplication([&] { return answer([&] { return plain(arguments...); }); });
    } catch (...) {
        traceMessage(
            [&](std::ostream& out) { out << "Caught exception from SID cache " << (extended != nullptr ? "ex " : "") << name << " callback"; });
    }
    return Answer{};
}

}  // namespace

bool SSLNULLSidCache::use(ZvtSSLSession&, ZVTCacheUse) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "SSLNULLSidCache<T>::Find");
    return false;
}

bool SSLNULLSidCache::Insert(ZvtSSLSession&) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "SSLNULLSidCache<T>::Insert");
    return false;
}

void SSLNULLSidCache::Delete(ZvtSSLSession&) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "SSLNULLSidCache<T>::Delete");
}

SSLCallbackSidCache::SSLCallbackSidCache(const SidCacheCallbackRecord& callbacks, const SidCacheCallbackRecordEx& callbacksEx,
                                         const ZVTPasswordEncryptor& keyringPassword)
    : d_callbacks(callbacks), d_callbacksEx(callbacksEx), d_encryptRecords(keyringPassword.hasPassword()) {
    if (d_encryptRecords)
        d_recordEncryptor = ZVTMemoryEncryptor(ZVTKRYUtility::hmacData_SHA1(keyringPassword.getPassword(), ZVTASNCBuffer(recordKeyText)));
}

bool SSLCallbackSidCache::use(ZvtSSLSession& session, ZVTCacheUse) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "SSLCallbackSidCache<T>::Find");
    traceSessionId(session);
    const ZVTBuffer& key = session.key();
    sessionRecordBuffer* stored = callApplication("get", d_callbacksEx.getSession, d_callbacksEx.sidCacheContext, d_callbacks.getSession,
                                                  key.getValue(), static_cast<int>(key.getLength()), sessionTypeCode(session));
    if (stored == nullptr)
        return false;
    const auto release = [this](sessionRecordBuffer* record) {
        callApplication("free", d_callbacksEx.freeSession, d_callbacksEx.sidCacheContext, d_callbacks.freeSession, record);
    };
    const std::unique_ptr<sessionRecordBuffer, decltype(release)> owner(stored, release);

    ZvtSSLSession found(session.isServerSession);
    if (!decodeSessionRecord({stored->data, stored->length}, found))
        return false;
    // The application may return a session of the other role, of another peer or of the other kind for this key. That counts as a miss.
    if (!session.Compare(found) || (found.majorVersion == 2) != (session.majorVersion == 2))
        return false;
    if (found.expiryTime < ZVTClock::getSteadyTime()) {
        Delete(found);
        return false;
    }
    if (d_encryptRecords) {
        try {
            found.masterSecret = d_recordEncryptor.decrypt(found.masterSecret);
        } catch (const ZVTException&) {
            return false;  // encrypted with another password
        }
    } else if (!hasClearSecret(found)) {
        return false;
    }
    found.majorVersion = session.majorVersion;
    session = std::move(found);
    traceSessionId(session);
    return true;
}

bool SSLCallbackSidCache::Insert(ZvtSSLSession& session) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "SSLCallbackSidCache<T>::Insert");
    ZVTBuffer record;
    try {
        if (d_encryptRecords) {
            ZvtSSLSession sealed = session;
            sealed.masterSecret = d_recordEncryptor.encrypt(session.masterSecret);
            record = encodeSessionRecord(sealed);
        } else {
            record = encodeSessionRecord(session);
        }
    } catch (const ZVTException&) {
        return false;
    }
    traceSessionId(session);
    sessionRecordBuffer view{record.getLength(), record.getValue()};
    const ZVTBuffer& key = session.key();
    return callApplication("put", d_callbacksEx.putSession, d_callbacksEx.sidCacheContext, d_callbacks.putSession, &view, key.getValue(),
                           static_cast<int>(key.getLength()), sessionTypeCode(session));
}

void SSLCallbackSidCache::Delete(ZvtSSLSession& session) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "SSLCallbackSidCache<T>::Delete");
    const ZVTBuffer& key = session.key();
    if (!key.empty())
        callApplication("delete", d_callbacksEx.deleteSession, d_callbacksEx.sidCacheContext, d_callbacks.deleteSession, key.getValue(),
                        static_cast<int>(key.getLength()), sessionTypeCode(session));
}

ZVTSessionLocks::Hold::Hold(ZVTSessionLocks& locks, const ZvtSSLSession& session) : d_table(locks.d_table.get()) {
    if (session.key().empty())
        return;
    std::string name = ZVTString(ZVTASNCBuffer(session.key())) + (session.isServerSession ? 's' : 'c');
    {
        const std::scoped_lock guard(d_table.mutex);
        d_lock = d_table.locks.try_emplace(std::move(name)).first;
        ++(*d_lock)->second.users;
    }
    ZVTMutex& mutex = (*d_lock)->second.mutex;
    if (!ZVTPresence::isEndedHere())
        mutex.lock();
    else if (!mutex.try_lock())  // its holder was stopped before a callback, and never comes back
        d_lock.reset();
}

ZVTSessionLocks::Hold::~Hold() {
    if (!d_lock)
        return;
    (*d_lock)->second.mutex.unlock();
    const std::scoped_lock guard(d_table.mutex);
    if (--(*d_lock)->second.users == 0)
        d_table.locks.erase(*d_lock);
}

ZVTSIDCacheManager::ZVTSIDCacheManager(std::uint32_t sslv2Timeout, std::uint32_t sslv3Timeout, std::uint32_t sslv2CacheSize,
                                       std::uint32_t sslv3CacheSize, std::uint32_t sidCacheBuckets, const SidCacheCallbackRecord& callbacks,
                                       const SidCacheCallbackRecordEx& callbacksEx, const ZVTPasswordEncryptor& keyringPassword)
    : d_sslv2Timeout(sslv2Timeout), d_sslv3Timeout(sslv3Timeout) {
    if (callbacks.getSession != nullptr || callbacksEx.getSession != nullptr) {
        d_callbackCache = std::make_unique<SSLCallbackSidCache>(callbacks, callbacksEx, keyringPassword);
        return;
    }
    const auto makeCache = [](std::uint32_t size, std::uint32_t timeout, std::uint32_t buckets) -> std::unique_ptr<ZVTCache<ZvtSSLSession>> {
        if (size == 0 || timeout == 0)
            return std::make_unique<SSLNULLSidCache>();
        if (buckets != 0)
            return std::make_unique<ZVTBucketTLRUCache<ZvtSSLSession>>(size, buckets, promotionThreshold);
        return std::make_unique<ZVTTLRUCache<ZvtSSLSession>>(size, promotionThreshold);
    };
    d_sslv2Cache = makeCache(sslv2CacheSize, sslv2Timeout, 0);
    d_sslv3Cache = makeCache(sslv3CacheSize, sslv3Timeout, sidCacheBuckets);
    d_hasRoomForTickets = sslv3CacheSize != 0 && sslv3Timeout != 0;
}

ZVTCache<ZvtSSLSession>* ZVTSIDCacheManager::cacheFor(const ZvtSSLSession& session) {
    if (session.majorVersion != 2 && session.majorVersion != 3)
        return nullptr;
    if (session.isPrivate)
        return &d_noCache;
    if (d_callbackCache)
        return d_callbackCache.get();
    return session.majorVersion == 2 ? d_sslv2Cache.get() : d_sslv3Cache.get();
}

bool ZVTSIDCacheManager::use(ZvtSSLSession& session, ZVTCacheUse how) {
    ZVTCache<ZvtSSLSession>* cache = cacheFor(session);
    if (cache == nullptr || (session.isServerSession && session.sessionId.empty()))
        return false;
    if (storesItem(how)) {
        if (isTooLarge(session)) {
            Delete(session);
            return false;
        }
        stampExpiry(session, d_sslv3Timeout);
        if (cache == d_callbackCache.get()) {
            ZvtSSLSession stored = session;
            if (cache->Find(stored))
                cache->Delete(stored);
            cache->Insert(session);
            return true;
        }
    }
    if (cache->use(session, how))
        return true;
    if (session.isServerSession)
        session.generateSessionID();
    return false;
}

bool ZVTSIDCacheManager::Insert(ZvtSSLSession& session) {
    ZVTCache<ZvtSSLSession>* cache = cacheFor(session);
    if (cache == nullptr || (session.sessionId.empty() && session.ticket.empty()) || isTooLarge(session))
        return false;
    stampExpiry(session, session.majorVersion == 2 ? d_sslv2Timeout : d_sslv3Timeout);
    return cache->Insert(session);
}

void ZVTSIDCacheManager::Delete(ZvtSSLSession& session) {
    const auto held = hold(session);
    if (ZVTCache<ZvtSSLSession>* cache = cacheFor(session))
        cache->Delete(session);
}

void ZVTSIDCacheManager::countReturn(const ZvtSSLSession& session) {
    if (ZVTCache<ZvtSSLSession>* cache = cacheFor(session))
        cache->countReturn(session);
}

void ZVTSIDCacheManager::dropExpired() {
    constexpr std::int64_t pause = 60;
    const std::int64_t now = ZVTClock::getSteadyTime();
    if (d_callbackCache || now < d_nextDrop)
        return;
    d_nextDrop = now + pause;
    d_sslv2Cache->dropExpired();
    d_sslv3Cache->dropExpired();
}

ZVTString ZVTSIDCacheManager::getStatistics() const {
    return d_sslv3Cache ? d_sslv3Cache->getStatistics() : ZVTString();
}
