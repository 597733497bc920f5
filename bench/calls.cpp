#include <benchmark/benchmark.h>

#include "zvtssl.h"

// Measures what every call of the interface costs before it does anything: the look-up of the handle and the frame around the call.

namespace {

// Requests an operation that does not exist, so that only the frame runs.
void emptyCall(benchmark::State& state) {
    void* environment = nullptr;
    zvt_environment_open(&environment);
    for (auto _ : state)
        benchmark::DoNotOptimize(zvt_environment_misc(&environment, 0));
    zvt_environment_close(&environment);
}
BENCHMARK(emptyCall)->Threads(1)->Threads(2)->Threads(4)->Threads(8)->UseRealTime();

// All threads use one handle.
void emptyCallOnOneHandle(benchmark::State& state) {
    static void* const environment = [] {
        void* handle = nullptr;
        zvt_environment_open(&handle);
        return handle;
    }();
    void* handle = environment;
    for (auto _ : state)
        benchmark::DoNotOptimize(zvt_environment_misc(&handle, 0));
}
BENCHMARK(emptyCallOnOneHandle)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
