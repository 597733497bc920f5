#pragma once

#include <algorithm>
#include <chrono>
#include <ctime>
#include <functional>
#include <future>
#include <limits>
#include <vector>

// Processor time of this thread, which other programs hardly affect.
inline double processorSeconds() {
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

using Work = std::function<void()>;

// Returns the seconds that one call of each work takes: the best of several rounds, in which the works take turns.
inline std::vector<double> measure(const std::vector<Work>& works) {
    constexpr int rounds = 15;
    constexpr double slice = 0.03;
    std::vector<double> best(works.size(), std::numeric_limits<double>::infinity());
    for (int round = 0; round < rounds; ++round) {
        for (std::size_t i = 0; i < works.size(); ++i) {
            int calls = 0;
            const double start = processorSeconds();
            double now = start;
            for (int batch = 1; now - start < slice; batch *= 2) {  // ever longer batches, because reading the clock takes time too
                for (int call = 0; call < batch; ++call)
                    works[i]();
                calls += batch;
                now = processorSeconds();
            }
            best[i] = std::min(best[i], (now - start) / calls);
        }
    }
    return best;
}

// Returns the calls per second of real time, for all threads together: the best of several rounds. Other programs do affect this figure.
inline double measureRate(unsigned threads, const std::function<Work()>& makeWork) {
    using Clock = std::chrono::steady_clock;
    constexpr int rounds = 3;
    constexpr std::chrono::milliseconds slice(400);
    double best = 0;
    for (int round = 0; round < rounds; ++round) {
        const Clock::time_point start = Clock::now();
        std::vector<std::future<int>> counts;
        for (unsigned i = 0; i < threads; ++i) {
            counts.push_back(std::async(std::launch::async, [&] {
                int calls = 0;
                for (const Work work = makeWork(); Clock::now() < start + slice; ++calls)
                    work();
                return calls;
            }));
        }
        int calls = 0;
        for (std::future<int>& count : counts)
            calls += count.get();
        best = std::max(best, calls / std::chrono::duration<double>(Clock::now() - start).count());
    }
    return best;
}
