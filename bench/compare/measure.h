#pragma once

#include <algorithm>
#include <ctime>
#include <functional>
#include <limits>
#include <vector>

// Processor time of this thread, so that other programs disturb little.
inline double processorSeconds() {
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

using Work = std::function<void()>;

// Seconds that one call of each work takes: the best of several rounds, in which they take turns.
inline std::vector<double> measure(const std::vector<Work>& works) {
    constexpr int rounds = 15;
    constexpr double slice = 0.03;
    std::vector<double> best(works.size(), std::numeric_limits<double>::infinity());
    for (int round = 0; round < rounds; ++round) {
        for (std::size_t i = 0; i < works.size(); ++i) {
            int calls = 0;
            const double start = processorSeconds();
            double now = start;
            for (int batch = 1; now - start < slice; batch *= 2) {  // asking for the time is not free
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
