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

// One address may answer for several issuers, and be silent about one of them alone. So it has a name for each.
ZVTString zvtSpokesmanOf(const ZVTASNx509Certificate& issuer, const ZVTString& address);

// Knows the addresses that were silent. Each is left alone for as long as its silence took; then one caller tries it again, and the others go on
// without it until that one knows more. All threads may use it at once.
class ZVTSilentAddresses {
public:
    using Clock = std::chrono::steady_clock;

    explicit ZVTSilentAddresses(Clock::time_point (*now)() = &Clock::now) : d_now(now) {}

    void demandHope(const ZVTString& address);  // throws Chain::revocationUndetermined when it would be left alone

    // Runs a question to the address. Only silence counts against it, unless somebody else has had an answer meanwhile. A question that was stopped
    // says nothing.
    template <class Question>
    auto ask(const ZVTString& address, const std::stop_token& stop, Question&& question) {
        Attempt attempt(*this, address);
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
        bool isSilent = false;          // it goes on to be so until somebody gets an answer
        Clock::time_point end = {};     // of the time in which a silent one is left alone
        Clock::time_point answer = {};  // the last one
    };
    using Entries = std::map<ZVTString, Entry>;
    class Attempt {
    public:
        Attempt(ZVTSilentAddresses& addresses, const ZVTString& address);  // throws as demandHope does
        ~Attempt();
        Attempt(const Attempt&) = delete;
        Attempt& operator=(const Attempt&) = delete;
        Outcome outcome = Outcome::unknown;

    private:
        ZVTSilentAddresses& d_addresses;
        const Clock::time_point d_start;
        Entries::iterator d_entry;
    };

    Clock::time_point (*const d_now)();
    std::mutex d_mutex;
    Entries d_entries;  // those that are silent or being asked; by digest, since peers choose addresses of any length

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
