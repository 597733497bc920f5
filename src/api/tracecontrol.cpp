#include <atomic>

#include "api/environmentcalls.h"
#include "state/frame.h"

namespace {

// Set while a trace file is written on request. Changing the masks alone does not count, nor does a trace hook.
std::atomic<bool> traceStarted{false};

constexpr unsigned everything = 0xFFFFFFFF;

// These functions write no entry and exit records, which would be the first and last records of every trace.
template <class Work>
int guardedTraceControl(Work work) {
    const CancellationDeferred deferred;
    try {
        return work();
    } catch (...) {
        return old2newerr(caughtToInternalCode());
    }
}

}  // namespace

void startTraceFromVariable() noexcept {
    if (traceStarted)
        return;
    const CancellationDeferred deferred;
    try {
        if (ZVTTrace::s_defaultTracePtr->turnOnEnv("ZVT_TRACE_FILE", 0, everything, everything))
            traceStarted = true;
    } catch (...) {
        // An environment opens even if its trace cannot start.
    }
}

int zvt_start_trace_ext(const char* fileName, unsigned option, unsigned components, unsigned levels, unsigned fileSize, unsigned fileCount) {
    return guardedTraceControl([&]() -> int {
        ZVTTrace& tracer = *ZVTTrace::s_defaultTracePtr;
        if (fileName == nullptr) {
            tracer.setFilter(components, levels);
            return ZVT_OK;
        }
        if (traceStarted.exchange(true))
            return ZVT_TRACE_ALREADY_STARTED;
        try {
            tracer.turnOff();
            if (tracer.turnOn(option, components, levels, fileName, fileSize, fileCount))
                return ZVT_TRACE_STARTED;
        } catch (...) {
            traceStarted = false;
            throw;
        }
        traceStarted = false;
        return ZVT_TRACE_OPEN_FAILED;
    });
}

int zvt_start_trace(const char* fileName, unsigned components, unsigned levels) {
    constexpr unsigned fileSize = 25 << 20, fileCount = 2;
    return zvt_start_trace_ext(fileName, 0, components, levels, fileSize, fileCount);
}

int zvt_stop_trace(void) {
    return guardedTraceControl([&]() -> int {
        if (!traceStarted)
            return ZVT_TRACE_NOT_STARTED;
        ZVTTrace::s_defaultTracePtr->turnOff();
        traceStarted = false;
        return ZVT_TRACE_STOPPED;
    });
}
