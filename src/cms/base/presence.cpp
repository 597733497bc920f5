#include "cms/base/presence.h"

#include <pthread.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <new>
#include <thread>

namespace {

using Place = ZVTPresence::Place;

constinit std::atomic<Place*> places{nullptr};  // they are used again, and never freed
constinit std::atomic<const Place*> placeOfEnder{nullptr};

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

Place& ZVTPresence::takePlace() {
    // The objects of a thread may call the library while they are destroyed. Keys are cleared after them, and again when they have been set anew.
    static const pthread_key_t atEndOfThread = [] {
        pthread_key_t key{};
        if (pthread_key_create(&key, [](void* place) {
                t_place = nullptr;
                leavePlace(*static_cast<Place*>(place));
            }) != 0)
            throw std::bad_alloc();
        // A child has none of the other threads.
        pthread_atfork(nullptr, nullptr, [] {
            for (Place* place = places.load(); place != nullptr; place = place->next) {
                if (place != t_place)
                    leavePlace(*place);
            }
        });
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
    using namespace std::chrono;
    constexpr auto patience = seconds(2);
    const Place* const own = t_place;
    if (findPlace([&](const Place& each) { return &each != own && each.isTaken; }) == nullptr)
        return;
    placeOfEnder = own != nullptr ? own : &takePlace();
    s_isEnding = true;
    const auto deadline = steady_clock::now() + patience;
    do {
        // A thread that came in just before may not be seen at once.
        std::this_thread::sleep_for(milliseconds(1));
    } while (findPlace([&](const Place& each) { return &each != placeOfEnder && each.kind == working; }) != nullptr &&
             steady_clock::now() < deadline);
}

void ZVTPresence::stop() {
    if (&d_place == placeOfEnder)
        return;
    d_place.kind = waiting;
    for (;;)
        pause();
}
