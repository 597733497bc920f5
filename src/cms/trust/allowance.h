#pragma once

#include <chrono>
#include <functional>
#include <stop_token>

// What one judgement of a chain may still spend on others: time, and questions to responders, lists and directories. It is made where the
// judgement begins, and handed down to whoever asks.
//
// The time is looked at before each question. One that has begun keeps its own time-out, since other judgements may wait for its answer.
class ZVTAllowance {
public:
    using Clock = std::chrono::steady_clock;
    static constexpr unsigned mostPlaces = 8;  // for each certificate

    explicit ZVTAllowance(Clock::duration time = {}, unsigned places = mostPlaces)  // a time of 0 is no limit
        : d_places(places), d_end(time == Clock::duration() ? Clock::time_point::max() : Clock::now() + time) {}
    ZVTAllowance(const ZVTAllowance&) = delete;
    ZVTAllowance& operator=(const ZVTAllowance&) = delete;
    virtual ~ZVTAllowance() = default;

    void beginCertificate() { d_taken = 0; }
    // Due before each question. Throws Chain::revocationUndetermined when it may not be put, which counts as no answer.
    void takeQuestion();
    // Somebody else was to put it, and has not, or has lost its answer. The second is nobody's fault, and so the time is given back too.
    void returnQuestion(Clock::duration lostTime = {}) {
        --d_taken;
        if (d_end != Clock::time_point::max())
            d_end += lostTime;
    }
    unsigned getRefusals() const { return d_refusals; }  // a question that was not put says nothing about whom it was meant for

    // Ends the question that is under way, and refuses all later ones. Any thread may do that.
    std::stop_source& getStop() { return d_stop; }
    bool isStopped() const { return d_stop.stop_requested(); }

    // How long to wait for the answer to somebody else's question.
    virtual Clock::duration getPatience() const { return std::chrono::hours(24); }
    // Runs what may have to wait for others.
    virtual void run(const std::function<void()>& questions) { questions(); }

private:
    const unsigned d_places;
    Clock::time_point d_end;
    unsigned d_taken = 0, d_refusals = 0;
    std::stop_source d_stop;
};
