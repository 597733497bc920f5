#include "state/lock.h"

#include <algorithm>
#include <thread>

#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "codec/exceptions.h"
#include "state/connection.h"
#include "state/tag.h"

namespace {

// Admits one reader, or one writer, at a time. The connection lock alone does not ensure that, because it is free while the socket is used. But the
// lock is held whenever `place` changes, so relaxed ordering is enough.
void enterAlone(std::atomic<zvtThread>& place) {
    if (place.load(std::memory_order_relaxed))
        throwError<ZVTSSLException>(ZVT_INVALID_HANDLE, "handle busy");
    place.store(zvtThread::current(), std::memory_order_relaxed);
}
void leave(std::atomic<zvtThread>& place) {
    place.store({}, std::memory_order_relaxed);
}

// At the end of the process, the thread that holds a connection may never come back: Java, for one, freezes its threads. Or it may be just about to
// release the lock. So late calls wait a little, but together no longer than `patience`.
bool takeAtTheEnd(ZVTSSLSOCMutex& lock) {
    using namespace std::chrono;
    static milliseconds patience{100};  // only the thread that ends the process comes here
    const auto start = steady_clock::now();
    const bool isTaken = lock.try_lock_for(patience);
    patience = std::max(patience - duration_cast<milliseconds>(steady_clock::now() - start), milliseconds(0));
    return isTaken;
}

// Without session protection, the thread that holds the lock may be waiting for the peer. So a thread that wants the lock counts as waiting too.
bool take(ZVTSSLSOCMutex& lock, std::optional<std::chrono::milliseconds> limit) {
    if (lock.try_lock())
        return true;
    if (ZVTPresence::isEndedHere())
        return takeAtTheEnd(lock);
    if (limit)
        return lock.try_lock_for(*limit);
    const ZVTPresence presence(ZVTPresence::waiting, &lock);
    lock.lock();
    return true;
}

// At the end of the process, the thread that should wake the waiting ones may never come back. So they wake up regularly and look.
constexpr std::chrono::milliseconds longestSleep{1000};

}  // namespace

bool ZVTSSLSOCMutex::try_lock_for(std::chrono::milliseconds limit) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!try_lock()) {
        if (std::chrono::steady_clock::now() >= end)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

bool ZVTSSLSOCMutex::isInIO() const {
    return std::ranges::any_of(d_inIO, [](zvtThread thread) { return bool(thread); });
}

zvtThread ZVTSSLSOCMutex::unlockForIO() {
    const zvtThread self = getHolder();
    d_inIO.push_back(self);
    ZVTSSLSOCMutex::unlock_nothrow();
    return self;
}

void ZVTSSLSOCMutex::relockAfterIO(zvtThread waiter) {
    ZVTSSLSOCMutex::lock();
    noteEndOfIO(waiter);
}

void ZVTSSLSOCMutex::noteEndOfIO(zvtThread waiter) {
    *std::ranges::find(d_inIO, waiter) = d_inIO.back();
    d_inIO.pop_back();
    if (Waits* const waits = d_waits.find(); waits != nullptr && waits->isEndAwaited && !isInIO())
        waits->endOfIO.notify_all();
}

void ZVTSSLSOCMutex::noteChange() {
    if (Waits* const waits = d_waits.find(); waits != nullptr && waits->waiterCount != 0)
        waits->change.notify_all();
}

bool ZVTSSLSOCMutex::isThisThreadInIO() const {
    return std::ranges::find(d_inIO, zvtThread::current()) != d_inIO.end();
}

bool ZVTSSLSOCMutex::awaitChange(std::optional<std::chrono::milliseconds> limit) {
    if (isHeldTwice())
        return false;
    Waits& waits = d_waits.get();
    const zvtThread self = getHolder();
    d_inIO.push_back(self);  // a close waits for this thread too
    ++waits.waiterCount;
    const bool isInTime = [&] {
        const ZVTPresence presence(ZVTPresence::waiting, this);
        return waits.change.wait_for(*this, limit.value_or(longestSleep)) == std::cv_status::no_timeout || !limit;
    }();
    --waits.waiterCount;
    noteEndOfIO(self);
    return isInTime;
}

bool ZVTSSLSOCMutex::awaitEndOfIO(std::optional<std::chrono::milliseconds> limit) {
    const auto isOver = [this] { return !isInIO() || ZVTPresence::isProcessEnding(); };
    Waits& waits = d_waits.get();
    waits.isEndAwaited = true;
    const ZVTPresence presence(ZVTPresence::waiting, this);
    while (!waits.endOfIO.wait_for(*this, limit.value_or(longestSleep), isOver)) {
        if (limit)
            return false;
    }
    return true;
}

ZVTSSLSOCLocker::ZVTSSLSOCLocker(SecureSocHandle* connection, std::optional<std::chrono::milliseconds> limit)
    : d_connection(connection), d_mutex(nullptr) {
    if (connection == nullptr)
        throwError<ZVTSSLException>(ZVT_INVALID_HANDLE, "handle was bad");
    d_mutex = connection->liveLock.load();
    if (d_mutex == nullptr)
        throwError<ZVTSSLException>(ZVT_INVALID_HANDLE, "mutex invalid");  // closed
    if (!isTagWhole(connection->tag))
        throwError<ZVTSSLException>(ZVT_INVALID_HANDLE, "handle was bad");
    if (!take(*d_mutex, limit))
        throwError<ZVTSSLException>(ZVT_ERROR_TIMEOUT, "timeout on wantCloseLock");
    if (!isTagWhole(connection->tag)) {  // closed while this thread waited
        d_mutex->unlock_nothrow();
        throwError<ZVTSSLException>(ZVT_INVALID_HANDLE, "handle went bad");
    }
}

ZVTSSLSOCLocker::~ZVTSSLSOCLocker() {
    if (d_closeLockWanted && d_handleInvalidated) {
        d_connection->liveLock = nullptr;
        d_connection->retiredLock = std::move(d_connection->lock);
    }
    // The last call to leave a closed connection destroys the engine, with its keys and all unread data.
    if (d_connection->liveLock == nullptr && !d_mutex->isHeldTwice())
        d_connection->setEngine(nullptr);
    d_mutex->unlock_nothrow();
}

bool ZVTSSLSOCLocker::wantCloseLock(int milliseconds) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTSSLSOCLocker::wantCloseLock");
    if (d_mutex->isThisThreadInIO())
        throwError<ZVTSSLException>(ZVT_INVALID_STATE, "close from the connection's own I/O callback");
    // At the end of the process, the threads in I/O may never come back.
    if (d_mutex->isInIO() && !ZVTPresence::isProcessEnding()) {
        if (d_mutex->isHeldTwice())  // the other thread cannot come back from its I/O before the callback has returned
            throwError<ZVTSSLException>(ZVT_INVALID_STATE, "close from a callback while another thread is in I/O");
        const bool withoutLimit = milliseconds == 0 || milliseconds < -1;
        traceMessage(milliseconds == -1 ? "msecTimeout == no wait" : withoutLimit ? "msecTimeout == wait infinite" : "msecTimeout == num millisec");
        if (withoutLimit) {
            d_connection->askToLeave();
            d_mutex->noteChange();
        }
        if (milliseconds == -1 || !d_mutex->awaitEndOfIO(withoutLimit ? std::nullopt : std::optional(std::chrono::milliseconds(milliseconds))))
            return false;
        if (!isTagWhole(d_connection->tag))  // another thread has closed the connection first
            throwError<ZVTSSLException>(ZVT_INVALID_HANDLE, "handle went bad");
    }
    d_closeLockWanted = true;
    return true;
}

void ZVTSSLSOCLocker::invalidateHandle() {
    if (!d_closeLockWanted)
        return;
    d_connection->askToLeave();
    for (char& letter : d_connection->tag) {
        std::atomic_ref<char>(letter).store(brokenTagLetter, std::memory_order_relaxed);
        // Threads that are waiting for the lock get it here, find the tag broken, and leave.
        d_mutex->unlock();
        d_mutex->lock();
    }
    d_handleInvalidated = true;
}

ZVTSSLSOCReadLocker::ZVTSSLSOCReadLocker(SecureSocHandle* connection) : ZVTSSLSOCLocker(connection) {
    enterAlone(connection->activeReader);
}
ZVTSSLSOCReadLocker::~ZVTSSLSOCReadLocker() {
    leave(d_connection->activeReader);
}

ZVTSSLSOCWriteLocker::ZVTSSLSOCWriteLocker(SecureSocHandle* connection) : ZVTSSLSOCLocker(connection) {
    enterAlone(connection->activeWriter);
}
ZVTSSLSOCWriteLocker::~ZVTSSLSOCWriteLocker() {
    leave(d_connection->activeWriter);
}
