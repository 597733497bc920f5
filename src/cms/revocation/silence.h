#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <stop_token>

#include "cms/asn1/certificate.h"
#include "cms/base/exception.h"
#include "cms/base/process.h"

// Marks an exception: there was no answer during a whole time-out, or no address for a name during zvtLongestLookUp.
struct ZVTSilence {
    virtual ~ZVTSilence() = default;
};
template <class Exception>
struct ZVTSilent final : Exception, ZVTSilence {
    using Exception::Exception;
};

// Marks an exception whose failure does not tell whether the server is alive: it concerns only one request, or the cause is on our side.
struct ZVTInconclusive {
    virtual ~ZVTInconclusive() = default;
};
template <class Exception>
struct ZVTAboutNobody : Exception, ZVTInconclusive {
    using Exception::Exception;
};

// The longest time that a request can go without an answer. Anything beyond that was a pause of this process. Without a time-out (0), the system
// detects the loss of the other machine (zvtNoticeLostMachine).
inline std::chrono::seconds zvtGetLongestSilence(std::chrono::seconds timeout) {
    return timeout.count() != 0 ? timeout : std::chrono::seconds(70);
}

// The system gives up on a silent name server by itself, usually after ten seconds. So a lookup that fails after this time counts as silence too.
constexpr std::chrono::seconds zvtLongestLookUp{4};

// Returns the name under which the silence of an address is remembered for one issuer. An address may answer for several issuers, and be silent about
// only one of them.
ZVTString zvtSpokesmanOf(const ZVTASNx509Certificate& issuer, const ZVTString& address);

// Remembers addresses that were silent. A single answer can get lost, so after the first silence, one caller asks again at once, and the others go on
// without the address until the result is known. If there is still no answer, the address is skipped for as long as that attempt took. Then the next
// caller tries. All threads may use one object at the same time.
class ZVTSilentAddresses {
public:
    using Clock = std::chrono::steady_clock;

    explicit ZVTSilentAddresses(Clock::time_point (*now)() = &Clock::now) : d_now(now) {}

    void demandHope(const ZVTString& address);  // throws Chain::revocationUndetermined if the address is being skipped

    // Sends a request to the address. Only silence counts against it, and only if no other caller has had an answer meanwhile. A request that was
    // stopped says nothing. The time-out is for the whole request; 0: none.
    template <class Question>
    auto ask(const ZVTString& address, std::chrono::seconds timeout, const std::stop_token& stop, Question&& question) {
        Attempt attempt(*this, address, timeout);
        try {
            auto answer = question();
            attempt.outcome = Outcome::answered;
            return answer;
        } catch (const ZVTSilence&) {
            attempt.outcome = Outcome::silent;
            throw;
        } catch (const ZVTException&) {
            attempt.outcome = stop.stop_requested() ? Outcome::unknown : Outcome::answered;
            throw;
        }
    }

private:
    enum class Outcome { unknown, answered, silent };
    struct Entry {
        unsigned questions = 0;         // under way
        bool isSilent = false;          // until there is an answer, or no request for a long time
        bool isTried = false;           // one request under way tries the silent address again; others are refused
        Clock::time_point end = {};     // a silent address is skipped until then
        Clock::time_point answer = {};  // time of the last one
    };
    using Entries = std::map<ZVTString, Entry>;
    class Attempt {
    public:
        Attempt(ZVTSilentAddresses& addresses, const ZVTString& address, std::chrono::seconds timeout);  // throws like demandHope
        ~Attempt();
        Attempt(const Attempt&) = delete;
        Attempt& operator=(const Attempt&) = delete;
        Outcome outcome = Outcome::unknown;

    private:
        ZVTSilentAddresses& d_addresses;
        const Clock::duration d_longest;
        const Clock::time_point d_start;
        Entries::iterator d_entry;
        bool d_isTrial = false;

        void noteSilence(Entry& entry, Clock::time_point now) const;
    };

    Clock::time_point (*const d_now)();
    std::mutex d_mutex;
    Entries d_entries;  // silent addresses, and those being asked; by digest, since peers choose addresses of any length

    bool isSilent(const Entry& entry) const;
    void demandHope(const Entry& entry) const;
    void forgetSomebody();
};

// A fork does not copy the threads that are asking, so the child starts with an empty list.
class ZVTSilentAddressesOfProcess {
public:
    ZVTSilentAddresses& get() { return d_addresses.get(); }

private:
    zvtPerProcess<ZVTSilentAddresses> d_addresses{[] { return ZVTSilentAddresses(); }};
};
