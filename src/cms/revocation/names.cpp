/*
 * Resolves a host name without letting the caller wait past its deadline or a stop. Numeric
 * addresses are converted at once; for names, a detached thread calls getaddrinfo and hands over
 * the result through a shared Resolution. Caller and thread both own that object, so either may
 * finish first. All failures carry the code noDirectory, and the exception type tells them apart:
 * ZVTAboutNobody for trouble in this process, ZVTSilent for lookups that took too long, and the
 * plain type for the rest.
 */
#include "cms/revocation/names.h"

#include <netdb.h>
#include <sys/socket.h>

#include <atomic>
#include <condition_variable>
#include <limits>
#include <mutex>
#include <system_error>
#include <thread>

#include "cms/base/process.h"
#include "cms/base/signals.h"
#include "cms/revocation/silence.h"

namespace {

using Addresses = std::shared_ptr<const addrinfo>;

template <class Exception = ZVTDIRException>
[[noreturn]] void failToLookUp(const char* reason) {
    throwError<Exception>(ZVTError::noDirectory, reason);
}

[[noreturn]] void failOnThisSide(const char* reason) {
    failToLookUp<ZVTAboutNobody<ZVTDIRException>>(reason);
}

struct Resolution {
    // Constant, so the lookup thread reads them without the mutex.
    const ZVTString host, port;
    std::mutex mutex = {};  // guards the members below
    std::condition_variable_any ended = {};
    bool isOver = false;
    int error = 0;
    Addresses addresses = {};
};

int resolve(const Resolution& resolution, int flags, Addresses& addresses) {
    addrinfo wanted{}, *found = nullptr;
    // Without a socket type, getaddrinfo would return each address several times, once per type.
    wanted.ai_socktype = SOCK_STREAM;
    wanted.ai_flags = flags;
    const int error = getaddrinfo(resolution.host.c_str(), resolution.port.c_str(), &wanted, &found);
    if (error == 0)
        addresses.reset(found, freeaddrinfo);
    return error;
}

// Limits the number of lookup threads: peers choose the names, and a silent name server holds a thread for ten seconds or more.
class LeftBehind {
public:
    LeftBehind() {
        constexpr int most = 64;
        // Counting first and testing afterwards keeps two threads from both taking the last place.
        // The 65th raises the count to 65, puts it back to 64 and throws; the destructor does not
        // run for an object whose constructor threw.
        if (++d_count > most) {
            --d_count;
            failOnThisSide("Too many names are being looked up");
        }
    }
    LeftBehind(const LeftBehind&) = delete;
    LeftBehind& operator=(const LeftBehind&) = delete;
    ~LeftBehind() { --d_count; }

private:
    std::atomic<int>& d_count = getCount();

    static std::atomic<int>& getCount() {
        // Never destroyed: the threads may outlive the statics.
        static auto& counts = *new zvtPerProcess<std::atomic<int>>([] { return std::atomic<int>(0); });
        return counts.get();
    }
};

void startThread(const std::shared_ptr<Resolution>& resolution) {
    // The thread's function owns the place, so it stays taken until the lookup ends, even if the
    // caller has long given up. If no thread can be started, the place is released as well.
    auto place = std::make_shared<LeftBehind>();
    // A new thread inherits the signal mask of its creator, so this must be in effect when the
    // thread starts.
    const BlockedSignals blocked;
    try {
        std::thread([resolution, place = std::move(place)] {
            Addresses addresses;
            // Runs without the lock; otherwise the caller could not wake up at its deadline.
            const int error = resolve(*resolution, 0, addresses);
            const std::lock_guard lock(resolution->mutex);
            resolution->error = error;
            resolution->addresses = std::move(addresses);
            resolution->isOver = true;
            resolution->ended.notify_all();
        }).detach();
    } catch (const std::system_error&) {
        failOnThisSide("No thread for the look-up of a name");
    }
}

}  // namespace

std::shared_ptr<const addrinfo> zvtLookUp(const ZVTString& host, int port, const ZVTDeadline& deadline, const std::stop_token& stop) {
    if (port <= 0 || port > std::numeric_limits<std::uint16_t>::max())
        failToLookUp("No such port");
    const std::shared_ptr<Resolution> resolution(new Resolution{.host = host, .port = ZVTString(std::to_string(port))});
    Addresses addresses;
    if (resolve(*resolution, AI_NUMERICHOST, addresses) == 0)
        return addresses;
    const auto start = std::chrono::steady_clock::now();
    startThread(resolution);

    std::unique_lock lock(resolution->mutex);
    const auto isOver = [&] { return resolution->isOver; };
    const int left = deadline.getMillisecondsLeft();
    // A negative number means no deadline, so only the result or a stop ends the wait.
    if (left < 0)
        resolution->ended.wait(lock, stop, isOver);
    else if (!resolution->ended.wait_for(lock, stop, std::chrono::milliseconds(left), isOver) && !stop.stop_requested())
        throwError<ZVTSilent<ZVTDIRException>>(ZVTError::noDirectory, "The name was not found in time");
    // Only a stop leads here without a result, since a missed deadline has thrown above.
    if (!resolution->isOver)
        failToLookUp("The look-up of a name was stopped");
    if (resolution->error == EAI_MEMORY || resolution->error == EAI_SYSTEM)
        failOnThisSide(gai_strerror(resolution->error));
    // An error that arrives after more than zvtLongestLookUp is treated like a time-out, not as a
    // proper answer about the name.
    if (resolution->error != 0 && std::chrono::steady_clock::now() - start > zvtLongestLookUp)
        throwError<ZVTSilent<ZVTDIRException>>(ZVTError::noDirectory, gai_strerror(resolution->error));
    if (resolution->error != 0)
        failToLookUp(gai_strerror(resolution->error));
    // The caller shares ownership, so the addresses outlive the thread and the Resolution.
    return resolution->addresses;
}
