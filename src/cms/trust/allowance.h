#pragma once

#include <chrono>
#include <functional>
#include <stop_token>

// The time and the requests to responders, lists and directories that may still be spent on judging one chain. Created at the start of the judgement,
// and passed down to the code that sends the requests.
//
// The time is checked before each request. A request that has started keeps its own time-out, because other judgements may wait for its answer.
class ZVTAllowance {
public:
    using Clock = std::chrono::steady_clock;
    static constexpr unsigned mostPlaces = 8;  // for each certificate

    explicit ZVTAllowance(Clock::duration time = {}, unsigned places = mostPlaces)  // a time of 0 means no limit
        : d_places(places), d_end(time == Clock::duration() ? Clock::time_point::max() : Clock::now() + time) {}
    ZVTAllowance(const ZVTAllowance&) = delete;
    ZVTAllowance& operator=(const ZVTAllowance&) = delete;
    virtual ~ZVTAllowance() = default;

    void beginCertificate() { d_taken = 0; }
    // Call this before each request. Throws Chain::revocationUndetermined if the request is not allowed, which counts as no answer.
    void takeQuestion();
    // Call this if another thread was to send the request, but has not, or has lost its answer. A lost answer is nobody's fault, so the lost time is
    // returned as well.
    void returnQuestion(Clock::duration lostTime = {}) {
        --d_taken;
        if (d_end != Clock::time_point::max())
            d_end += lostTime;
    }
    unsigned getRefusals() const { return d_refusals; }  // a request that was refused says nothing about the server

    // Ends the current request, and refuses all later ones. Any thread may do that.
    std::stop_source& getStop() { return d_stop; }
    bool isStopped() const { return d_stop.stop_requested(); }

    // How long to wait for the answer to another thread's request.
    virtual Clock::duration getPatience() const { return std::chrono::hours(24); }
    // Runs code that may have to wait. Derived classes can release a lock meanwhile.
    virtual void run(const std::function<void()>& questions) { questions(); }

private:
    const unsigned d_places;
    Clock::time_point d_end;
    unsigned d_taken = 0, d_refusals = 0;
    std::stop_source d_stop;
};
