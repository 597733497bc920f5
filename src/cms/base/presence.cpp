#include "cms/base/presence.h"

#include <pthread.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <new>
#include <thread>
#include <utility>

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// Where a thread publishes its state. Only the thread itself writes here, so a call costs no more than a store.
struct Place {
    std::atomic<ZVTPresence::Kind> kind{ZVTPresence::waiting};
    std::atomic<bool> isTaken{true};
    jmp_buf* wayOut = nullptr;
    Place* next = nullptr;
};

constinit std::atomic<Place*> places{nullptr};  // reused, never freed
constinit std::atomic<bool> isEnding{false};
constinit std::atomic<Clock::duration> endOfStop{Clock::duration::max()};
constinit thread_local bool isEnder = false;
constinit thread_local Place* ownPlace = nullptr;

template <class Test>
Place* findPlace(Test test) {
    for (Place* place = places.load(); place != nullptr; place = place->next) {
        if (test(*place))
            return place;
    }
    return nullptr;
}

void leavePlace(Place& place) {
    place.kind = ZVTPresence::waiting;
    place.isTaken = false;
}

// A forked child has none of the other threads, and is not ending even if its parent is.
void beginChild() {
    isEnder = isEnding = false;
    for (Place* place = places.load(); place != nullptr; place = place->next) {
        if (place != ownPlace)
            leavePlace(*place);
    }
}

[[gnu::cold, gnu::noinline]] Place& takePlace() {
    // A pthread key gives the place back, because the destructors of thread-local objects may still call the library. Keys are cleared after those
    // destructors, and again if they have been set once more.
    static const pthread_key_t atEndOfThread = [] {
        pthread_key_t key{};
        if (pthread_key_create(&key, [](void* place) {
                ownPlace = nullptr;
                leavePlace(*static_cast<Place*>(place));
            }) != 0)
            throw std::bad_alloc();
        pthread_atfork(nullptr, nullptr, beginChild);
        return key;
    }();
    Place* place = findPlace([](Place& each) { return !each.isTaken.exchange(true); });
    if (place == nullptr) {
        place = new Place;
        place->next = places.load();
        while (!places.compare_exchange_weak(place->next, place)) {
        }
    }
    pthread_setspecific(atEndOfThread, place);
    ownPlace = place;
    return *place;
}

[[gnu::noinline]] Place& getPlace() {
    __asm__ __volatile__("");  // reads the thread-local variable anew, see zvt_errno
    Place* const place = ownPlace;
    return place != nullptr ? *place : takePlace();
}

// Returns only on the thread that ends the process.
[[gnu::cold, gnu::noinline]] void stop(Place& place, ZVTMutex* kept) {
    if (isEnder)
        return;
    if (kept != nullptr)
        kept->unlock();
    place.kind = ZVTPresence::waiting;
    while (Clock::now().time_since_epoch() < endOfStop.load())
        std::this_thread::sleep_for(10ms);
    if (jmp_buf* const wayOut = std::exchange(place.wayOut, nullptr))
        longjmp(*wayOut, 1);
    for (;;)  // a thread of the library, which nobody waits for
        pause();
}

void turnTo(Place& place, ZVTPresence::Kind kind, ZVTMutex* kept) {
    const ZVTPresence::Kind before = place.kind.load(std::memory_order_relaxed);
    place.kind.store(kind, std::memory_order_release);  // once a thread is seen waiting, what it has used may be freed
    std::atomic_signal_fence(std::memory_order_seq_cst);
    if (kind == ZVTPresence::working && before == ZVTPresence::waiting && isEnding.load(std::memory_order_relaxed)) [[unlikely]]
        stop(place, kept);
}

void stopOthers() {
    constexpr auto patience = 2s;
    constexpr auto endOfLibcrypto = 2s;  // ample: it takes some milliseconds, but other exit handlers may run first
    if (isEnder) {
        endOfStop = (Clock::now() + endOfLibcrypto).time_since_epoch();
        return;
    }
    isEnder = true;
    endOfStop = Clock::duration::max();  // the parent may have set it before the fork
    isEnding = true;                     // stops threads that enter later, too
    const auto isOther = [](const Place& each) { return &each != ownPlace && each.isTaken; };
    const auto deadline = Clock::now() + patience;
    if (findPlace(isOther) != nullptr) {
        do {
            // A thread that has just entered may not be visible yet.
            std::this_thread::sleep_for(1ms);
        } while (findPlace([&](const Place& each) { return isOther(each) && each.kind == ZVTPresence::working; }) != nullptr &&
                 Clock::now() < deadline);
    }
    endOfStop = (Clock::now() + endOfLibcrypto).time_since_epoch();
}

}  // namespace

// When the process ends, the thread that holds the lock may be stopped before a call of the application, and never release it. So a thread that waits
// for the lock has to stop too. It tries once more before that: usually the holder is just busy, and other threads may need what this thread holds.
void ZVTMutex::awaitHolder() {
#ifdef __SANITIZE_THREAD__  // the thread sanitizer of GCC 12 does not see locks that are awaited by the steady clock
    using Waiting = std::chrono::system_clock;
#else
    using Waiting = std::chrono::steady_clock;
#endif
    for (bool wasEnding = false; !d_mutex.try_lock_until(Waiting::now() + 500ms); wasEnding = ZVTPresence::isProcessEnding()) {
        if (wasEnding)
            ZVTPresence::stopWhenEnding();
    }
}

ZVTPresence::ZVTPresence(jmp_buf& wayOut) : d_kept(nullptr) {
    Place& place = getPlace();
    d_before = {place.kind.load(std::memory_order_relaxed), place.wayOut};
    place.wayOut = &wayOut;
    turnTo(place, working, nullptr);
}

ZVTPresence::ZVTPresence(Kind kind, ZVTMutex* kept) : d_kept(kept) {
    Place& place = getPlace();
    d_before = {place.kind.load(std::memory_order_relaxed), place.wayOut};
    turnTo(place, kind, kept);
}

// A callback may have called the library again, and that call may have ended with a jump to its `wayOut`. Then the presence around the callback stops
// the thread here, before the outer call resumes work.
ZVTPresence::~ZVTPresence() {
    Place& place = getPlace();  // a callback may return on another stack, and even on another thread
    place.wayOut = d_before.wayOut;
    turnTo(place, d_before.kind, d_kept);
}

void ZVTPresence::stay() {
    getPlace().kind = waiting;
    for (;;)
        pause();
}

void ZVTPresence::stopWhenEnding(ZVTMutex* kept) {
    if (isProcessEnding()) [[unlikely]]
        stop(getPlace(), kept);
}

void ZVTPresence::registerExitHandler() {
    std::atexit(stopOthers);
}

bool ZVTPresence::isProcessEnding() {
    return isEnding.load(std::memory_order_relaxed);
}

bool ZVTPresence::isEndedHere() {
    return isProcessEnding() && isEnder;
}
