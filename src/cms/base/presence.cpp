#include "cms/base/presence.h"

#include <pthread.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <new>
#include <thread>

namespace {

using Place = ZVTPresence::Place;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constinit std::atomic<Place*> places{nullptr};  // they are used again, and never freed
constinit std::atomic<Clock::duration> endOfStop{Clock::duration::max()};
constinit thread_local bool isEnder = false;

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
    t_place = place;
    return *place;
}

void ZVTPresence::registerExitHandler() {
    std::atexit(stopOthers);
}

void ZVTPresence::stopOthers() {
    constexpr auto patience = 2s;
    constexpr auto endOfLibcrypto = 2s;  // ample: it takes some milliseconds, but other exit handlers may come first
    isEnder = true;
    endOfStop = Clock::duration::max();  // a parent may have come this far before its fork
    s_isEnding = true;                   // also for threads that have yet to come
    const auto isOther = [](const Place& each) { return &each != t_place && each.isTaken; };
    const auto deadline = Clock::now() + patience;
    if (findPlace(isOther) != nullptr) {
        do {
            // A thread that came in just before may not be seen at once.
            std::this_thread::sleep_for(1ms);
        } while (findPlace([&](const Place& each) { return isOther(each) && each.kind == working; }) != nullptr && Clock::now() < deadline);
    }
    endOfStop = (Clock::now() + endOfLibcrypto).time_since_epoch();
}

// A child has none of the other threads, and its own end.
void ZVTPresence::beginChild() {
    isEnder = s_isEnding = false;
    for (Place* place = places.load(); place != nullptr; place = place->next) {
        if (place != t_place)
            leavePlace(*place);
    }
}

void ZVTPresence::stop() {
    if (isEnder)
        return;
    d_place.kind = waiting;
    while (Clock::now().time_since_epoch() < endOfStop.load())
        std::this_thread::sleep_for(10ms);
    if (t_wayOut != nullptr)
        longjmp(t_wayOut->place, 1);
    for (;;)  // a worker, whom nobody waits for
        pause();
}
