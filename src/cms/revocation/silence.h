#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <stop_token>

#include "cms/asn1/certificate.h"
#include "cms/base/exception.h"
#include "cms/base/process.h"

// Thrown beside the usual classes when nobody has answered for a whole time-out.
struct ZVTSilence {
    virtual ~ZVTSilence() = default;
};
template <class Exception>
struct ZVTSilent final : Exception, ZVTSilence {
    using Exception::Exception;
};

// Thrown beside them when the failure does not tell whether whoever was asked is alive: it is about one question, or was on our side.
struct ZVTInconclusive {
    virtual ~ZVTInconclusive() = default;
};
template <class Exception>
struct ZVTAboutNobody : Exception, ZVTInconclusive {
    using Exception::Exception;
};

// For how long a question can go without an answer: whatever lies beyond that was a pause of this process. Without a time-out (0), the system gives a
// lost machine up (zvtNoticeLostMachine).
inline std::chrono::seconds zvtGetLongestSilence(std::chrono::seconds timeout) {
    return timeout.count() != 0 ? timeout : std::chrono::seconds(70);
}

// The system gives a silent name server up by itself, usually after ten seconds. So this long without a name is a silence too.
constexpr std::chrono::seconds zvtLongestLookUp{4};

// One address may answer for several issuers, and be silent about one of them alone. So it has a name for each.
ZVTString zvtSpokesmanOf(const ZVTASNx509Certificate& issuer, const ZVTString& address);

// Knows the addresses that were silent. One answer can get lost, so one caller asks again at once, and the others go on without the address until
// that one knows more. If it hears nothing either, the address is left alone for as long as that took, and then the next one tries. All threads may
// use it at once.
class ZVTSilentAddresses {
public:
    using Clock = std::chrono::steady_clock;

    explicit ZVTSilentAddresses(Clock::time_point (*now)() = &Clock::now) : d_now(now) {}

    void demandHope(const ZVTString& address);  // throws Chain::revocationUndetermined when it would be left alone

    // Runs a question to the address. Only silence counts against it, unless somebody else has had an answer meanwhile. A question that was stopped
    // says nothing. The time-out is that of the whole question, or 0.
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
        bool isSilent = false;          // it goes on to be so until somebody gets an answer, or nobody has asked for long
        bool isTried = false;           // one of the questions was put although it is silent
        Clock::time_point end = {};     // of the time in which a silent one is left alone
        Clock::time_point answer = {};  // the last one
    };
    using Entries = std::map<ZVTString, Entry>;
    class Attempt {
    public:
        Attempt(ZVTSilentAddresses& addresses, const ZVTString& address, std::chrono::seconds timeout);  // throws as demandHope does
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
    Entries d_entries;  // those that are silent or being asked; by digest, since peers choose addresses of any length

    bool isSilent(const Entry& entry) const;
    void demandHope(const Entry& entry) const;
    void forgetSomebody();
};

// A fork copies no thread that asks, and so the child knows nobody.
class ZVTSilentAddressesOfProcess {
public:
    ZVTSilentAddresses& get() { return d_addresses.get(); }

private:
    zvtPerProcess<ZVTSilentAddresses> d_addresses{[] { return ZVTSilentAddresses(); }};
};
