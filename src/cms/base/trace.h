#pragma once

#include <atomic>
#include <concepts>
#include <memory>
#include <string_view>

#include "cms/base/text.h"

class ZVTAgent;
class ZVTInertYCAPCallBackAgent;

// Component bits: 0x40 the library, 0x10 the validation service.
// Level bits: 1 information, 2 failures, 0x10 dumps, 0x80000000 entry, 0x40000000 exit (no file, line 0).
namespace ZVTTraceMask {
constexpr unsigned library = 0x40, validationService = 0x10;
constexpr unsigned information = 1, failure = 2, dump = 0x10, entry = 0x80000000, exit = 0x40000000;
}  // namespace ZVTTraceMask

// Writes the trace file and feeds the trace hook. Call `wants` before building a text.
class ZVTTrace {
public:
    static ZVTTrace* s_defaultTracePtr;  // never null, ready before any static initialiser runs

    constexpr ZVTTrace() = default;
    ZVTTrace(const ZVTTrace&) = delete;
    ZVTTrace& operator=(const ZVTTrace&) = delete;

    bool isOn() const { return d_on.load(std::memory_order_relaxed); }
    bool wants(unsigned component, unsigned level) const {  // true if such records are written
        return isOn() && (d_components.load(std::memory_order_relaxed) & component) != 0 && (d_levels.load(std::memory_order_relaxed) & level) != 0;
    }
    // Returns false if the record is not wanted, or could not be made. Most callers test isOn() first, so this code is rarely reached.
    [[gnu::cold]] bool write(const char* file, unsigned line, unsigned component, unsigned level, std::string_view text);
    // Reports an unexpected failure: keeps the text and calls the failure agent, even with tracing off. Then it writes an ordinary record. Never
    // throws.
    bool writeYCAP(const char* file, unsigned line, unsigned component, unsigned level, std::string_view text);
    ZVTString getYCAPText() const;

    // Returns whether tracing is on afterwards. The file name is null if only an agent listens. A file that reaches fileSize (0: no limit) is
    // rotated; the newest fileCount files are kept.
    bool turnOn(unsigned option, unsigned component, unsigned level, const char* fileName, unsigned fileSize, unsigned fileCount);
    bool turnOnEnv(const char* variable, unsigned option, unsigned component, unsigned level);
    void turnOff();
    void setFilter(unsigned component, unsigned level);

    // These two functions replace an agent, or remove it if `agent` is null. They return only when no other thread is inside the old agent, or when
    // the process is ending.
    void setAgent(ZVTAgent* agent);
    void setYCAPAgent(ZVTInertYCAPCallBackAgent* agent);
    // Call these before an agent is destroyed. They also return only when no other thread is inside it, or when the process is ending. If another
    // agent has replaced it, that one stays.
    void removeAgent(const ZVTAgent* agent);
    void removeYCAPAgent(const ZVTInertYCAPCallBackAgent* agent);

private:
    std::atomic<bool> d_on{false};
    std::atomic<unsigned> d_components{0};
    std::atomic<unsigned> d_levels{0};
};

// Writes the entry record now, and the exit record however the scope is left.
class TraceFunctionGuard {
public:
    TraceFunctionGuard(unsigned component, const char* name, const char* file = __builtin_FILE(), int line = __builtin_LINE())
        : d_component(component), d_name(name) {
        if (ZVTTrace::s_defaultTracePtr->isOn()) [[unlikely]]
            ZVTTrace::s_defaultTracePtr->write(file, static_cast<unsigned>(line), component, ZVTTraceMask::entry, name);
    }
    ~TraceFunctionGuard() {
        if (ZVTTrace::s_defaultTracePtr->isOn()) [[unlikely]]
            ZVTTrace::s_defaultTracePtr->write(nullptr, 0, d_component, ZVTTraceMask::exit, d_name);
    }
    TraceFunctionGuard(const TraceFunctionGuard&) = delete;
    TraceFunctionGuard& operator=(const TraceFunctionGuard&) = delete;

private:
    unsigned d_component;
    const char* d_name;
};

// Trace messages of the library: a ready text, or a function that builds one. The function runs only if the record is wanted, so a quiet library
// formats nothing.
inline void traceMessage(const char* text, unsigned level = ZVTTraceMask::information, const char* file = __builtin_FILE(),
                         int line = __builtin_LINE()) {
    ZVTTrace& tracer = *ZVTTrace::s_defaultTracePtr;
    if (tracer.isOn()) [[unlikely]]
        tracer.write(file, static_cast<unsigned>(line), ZVTTraceMask::library, level, text);
}

// Kept out of line, so that callers pay only for the first test.
template <class Build>
[[gnu::cold, gnu::noinline]] void writeBuiltMessage(Build& build, unsigned level, const char* file, int line) {
    if (!ZVTTrace::s_defaultTracePtr->wants(ZVTTraceMask::library, level))
        return;
    try {
        ZVTTextStream text;
        build(text);
        ZVTTrace::s_defaultTracePtr->write(file, static_cast<unsigned>(line), ZVTTraceMask::library, level, text.str());
    } catch (const std::bad_alloc&) {  // the record is lost, but the work goes on
    }
}

template <std::invocable<std::ostream&> Build>
void traceMessage(Build&& build, unsigned level = ZVTTraceMask::information, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    if (ZVTTrace::s_defaultTracePtr->isOn()) [[unlikely]]
        writeBuiltMessage(build, level, file, line);
}
