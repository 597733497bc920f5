/*
 * Puts its own `poll` and `getaddrinfo` in front of those of the C library and passes on the calls
 * that no fault applies to. The two classes switch the faults on and off through process-wide
 * atomics, so a fault reaches all threads. Of two overlapping objects of one class, the first to
 * be destroyed ends the fault for both.
 */
#include "peers/revocation/systemcalls.h"

#include <dlfcn.h>
#include <netdb.h>
#include <poll.h>

#include <atomic>
#include <cerrno>
#include <thread>

namespace {

std::atomic<bool> isPollInterrupted{false};
std::atomic<int> interruptedPolls{0}, waitingLookUps{0}, silence{0};  // `silence`: how long the name server is silent, in ms

void restBriefly() {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

template <class Function>
Function* findReal(Function*, const char* name) {
    // `RTLD_NEXT` skips the definition here; a plain look-up could find the replacement itself,
    // which would then call itself forever.
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

extern "C" __attribute__((visibility("default"))) int poll(pollfd* descriptors, nfds_t count, int timeout) {
    static auto* const real = findReal(&poll, "poll");
    thread_local bool wasInterrupted = false;
    // The flag flips only if the first two conditions hold. If it starts as false, calls 1, 3 and
    // 5 of a thread fail, and 2 and 4 get through, so one retry is enough.
    if (timeout == 0 && isPollInterrupted && (wasInterrupted = !wasInterrupted)) {
        ++interruptedPolls;
        errno = EINTR;
        return -1;
    }
    return real(descriptors, count, timeout);
}

extern "C" __attribute__((visibility("default"))) int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found) {
    static auto* const real = findReal(&getaddrinfo, "getaddrinfo");
    const bool isNumeric = hints != nullptr && (hints->ai_flags & AI_NUMERICHOST) != 0;
    if (host == nullptr || host != SilentNameServer::host || isNumeric)
        return real(host, service, hints, found);
    ++waitingLookUps;
    // Reads `silence` again on each turn, so that the destructor can end a wait early.
    for (const auto start = std::chrono::steady_clock::now(); std::chrono::steady_clock::now() < start + std::chrono::milliseconds(silence);)
        restBriefly();
    --waitingLookUps;
    return EAI_AGAIN;
}

InterruptedPolls::InterruptedPolls() {
    interruptedPolls = 0;
    isPollInterrupted = true;
}
InterruptedPolls::~InterruptedPolls() {
    isPollInterrupted = false;
}
int InterruptedPolls::count() const {
    return interruptedPolls;
}

SilentNameServer::SilentNameServer(std::chrono::milliseconds time) {
    silence = static_cast<int>(time.count());
}
SilentNameServer::~SilentNameServer() {
    // Must come before the loop: it releases the waiting threads at their next check.
    silence = 0;
    while (waitingLookUps != 0)
        restBriefly();
}
int SilentNameServer::countOfWaiting() const {
    return waitingLookUps;
}
