#include "cms/base/presence.h"

#include <pthread.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <new>
#include <thread>
#include <utility>

namespace {

using Place = ZVTPresence::Place;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constinit std::atomic<Place*> places{nullptr};  // they are used again, and never freed
constinit std::atomic<Clock::duration> endOfHalt{Clock::duration::max()};
constinit thread_local bool isEnder = false, isForker = false;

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

// Until no other thread is at work, but no longer than that. `isHeld` tells of one that is.
template <class Test>
void awaitOthers(const Place* own, Clock::duration step, Clock::duration patience, Test isHeld) {
    const auto isOther = [&](const Place& each) { return &each != own && each.isTaken; };
    const auto deadline = Clock::now() + patience;
    if (findPlace(isOther) == nullptr)
        return;
    do {
        // A thread that came in just before may not be seen at once.
        std::this_thread::sleep_for(step);
    } while (findPlace([&](Place& each) { return isOther(each) && isHeld(each); }) != nullptr && Clock::now() < deadline);
}

bool isWorking(const Place& place) {
    return place.kind == ZVTPresence::working;
}

}  // namespace

constinit thread_local Place* ZVTPresence::t_place = nullptr;
constinit thread_local ZVTPresence::WayOut* ZVTPresence::t_wayOut = nullptr;

Place& ZVTPresence::takePlace() {
    // The objects of a thread may call the library while they are destroyed. Keys are cleared after them, and again when they have been set anew.
    static const pthread_key_t atEndOfThread = [] {
        pthread_key_t key{};
        if (pthread_key_create(&key, [](void* place) {
                t_place = nullptr;
                leavePlace(*static_cast<Place*>(place));
            }) != 0)
            throw std::bad_alloc();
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
    t_place = place;
    return *place;
}

// As early as possible: then the handlers of the application run before ours, and take its locks while no thread that holds one is stopped.
const int ZVTPresence::s_registered = pthread_atfork(beforeFork, afterFork, beginChild);

void ZVTPresence::registerExitHandler() {
    std::atexit(beforeExit);
}

void ZVTPresence::beforeExit() {
    constexpr auto endOfLibcrypto = 2s;  // ample: it takes some milliseconds, but other exit handlers may come first
    isEnder = true;
    endOfHalt = Clock::duration::max();
    ++s_halts;
    s_isEnding = true;  // also for threads that have yet to come
    awaitOthers(t_place, 1ms, 2s, isWorking);
    endOfHalt = (Clock::now() + endOfLibcrypto).time_since_epoch();
}

// Many programs fork often, and only to start another one, so this must not take long. A thread may be at work for as long as a callback likes, or a
// responder: it holds up one fork, and no other before it has been seen waiting.
void ZVTPresence::beforeFork() {
    constexpr auto patience = 250ms;
    constexpr auto longestHalt = 2s;  // a handler that runs behind this one may want a lock that a stopped thread holds
    if (isProcessEnding())
        return;
    isForker = true;
    endOfHalt = (Clock::now() + longestHalt).time_since_epoch();
    ++s_halts;
    awaitOthers(t_place, 50us, patience, [](Place& each) {
        if (!isWorking(each))
            each.wasTooSlow = false;
        return isWorking(each) && !each.wasTooSlow;
    });
    findPlace([](Place& each) {
        each.wasTooSlow = isWorking(each) && &each != t_place;
        return false;
    });
}

void ZVTPresence::afterFork() {
    if (std::exchange(isForker, false))
        --s_halts;
}

// A child has none of the other threads, and its own end.
void ZVTPresence::beginChild() {
    isEnder = isForker = false;
    s_isEnding = false;
    s_halts = 0;
    findPlace([](Place& each) {
        if (&each != t_place)
            leavePlace(each);
        return false;
    });
}

void ZVTPresence::stop() {
    if (isEnder || isForker)
        return;
    const auto isHalted = [] { return s_halts != 0 && Clock::now().time_since_epoch() < endOfHalt.load(); };
    do {
        d_place.kind = waiting;
        while (isHalted())
            std::this_thread::sleep_for(isProcessEnding() ? 10ms : 50us);
        d_place.kind = working;
    } while (isHalted());  // somebody else has begun just then
    if (!isProcessEnding())
        return;
    d_place.kind = waiting;
    if (t_wayOut != nullptr)
        longjmp(t_wayOut->place, 1);
    for (;;)  // a worker, whom nobody waits for
        pause();
}
