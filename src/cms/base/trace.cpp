#include "cms/base/trace.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <utility>
#include <vector>

#include <unistd.h>

#include "cms/base/agent.h"
#include "cms/base/clock.h"
#include "cms/base/presence.h"
#include "cms/base/process.h"
#include "cms/base/tracefile.h"

namespace {

// Guards the calls to an agent. Removing the agent waits until no other thread is inside it.
template <class Agent>
class AgentGate {
public:
    void set(Agent* agent) {
        const ZVTPresence presence(ZVTPresence::waiting);  // its destructor may stop this thread, so it runs after the lock is released
        std::unique_lock lock(d_mutex);
        awaitLeaving(std::exchange(d_current, agent), lock);
    }
    void remove(const Agent* agent) {
        const ZVTPresence presence(ZVTPresence::waiting);
        std::unique_lock lock(d_mutex);
        if (d_current == agent)
            d_current = nullptr;
        awaitLeaving(agent, lock);  // waits even if another agent has replaced this one meanwhile
    }

    // Events that the agent itself causes on this thread are not reported to it.
    template <class Call>
    void visit(Call&& call) {
        if (t_isInside)
            return;
        {
            const std::scoped_lock lock(d_mutex);
            if (d_current == nullptr)
                return;
            d_visitors.push_back({d_current, zvtThread::current()});
            t_visited = d_current;
        }
        t_isInside = true;
        try {
            call(*t_visited);
        } catch (...) {  // a failing listener must not disturb what it listens to
        }
        t_isInside = false;
        const std::scoped_lock lock(d_mutex);
        leave();
    }

private:
    std::mutex d_mutex;
    zvtPerProcess<std::condition_variable> d_left{[] { return std::condition_variable(); }};
    Agent* d_current = nullptr;
    struct Visitor {
        const Agent* agent;
        zvtThread thread;
    };
    std::vector<Visitor> d_visitors;
    static thread_local bool t_isInside;
    static thread_local Agent* t_visited;  // the agent that this thread is inside; null again once the thread itself has removed it

    void leave() {
        if (std::exchange(t_visited, nullptr) == nullptr)
            return;
        std::erase_if(d_visitors, [](const Visitor& each) { return each.thread == zvtThread::current(); });
        if (std::condition_variable* const left = d_left.find())
            left->notify_all();
    }
    // Does not wait while the process is ending: a thread inside the agent may have been stopped there for good.
    void awaitLeaving(const Agent* agent, std::unique_lock<std::mutex>& lock) {
        constexpr std::chrono::seconds longestSleep{1};
        if (t_visited == agent)
            leave();
        const auto isInside = [&](const Visitor& each) { return each.agent == agent && each.thread; };
        while (!ZVTPresence::isProcessEnding() && std::ranges::any_of(d_visitors, isInside))
            d_left.get().wait_for(lock, longestSleep);
    }
};
template <class Agent>
thread_local bool AgentGate<Agent>::t_isInside = false;
template <class Agent>
thread_local Agent* AgentGate<Agent>::t_visited = nullptr;

struct Output {
    std::mutex mutex;  // guards the next two members
    ZVTTraceFile file;
    ZVTString failureText;
    AgentGate<ZVTAgent> agent;
    AgentGate<ZVTInertYCAPCallBackAgent> failureAgent;
};

Output& output() {
    static Output& lasting = *new Output;  // never destroyed: threads may still trace when the process ends
    return lasting;
}

struct MaskName {
    unsigned bits;
    const char* name;
};
constexpr MaskName components[] = {{ZVTTraceMask::library, "library"}, {ZVTTraceMask::validationService, "validation"}};
constexpr MaskName levels[] = {{ZVTTraceMask::entry, "entry"},
                               {ZVTTraceMask::exit, "exit"},
                               {ZVTTraceMask::failure, "failure"},
                               {ZVTTraceMask::dump, "dump"},
                               {ZVTTraceMask::information, "info"}};

template <std::size_t N>
std::string nameOf(const MaskName (&names)[N], unsigned bits) {
    for (const auto& row : names) {
        if ((bits & row.bits) != 0)
            return row.name;
    }
    return std::to_string(bits);
}

// Strips the source folder and everything before it, so that paths do not depend on where the library was built.
std::string_view shortPath(const char* file) {
    const std::string_view path = file != nullptr ? file : "";
    const std::size_t root = path.rfind("src/");
    return root != std::string_view::npos ? path.substr(root + 4) : path;
}

// 2031-05-04 12:00:00.123Z 4711 library info engine/alerts.cpp:120 text
std::string makeRecord(const char* file, unsigned line, unsigned component, unsigned level, std::string_view text) {
    const std::int64_t now = ZVTClock::getDateInMilliseconds();
    char milliseconds[8];
    std::snprintf(milliseconds, sizeof milliseconds, ".%03dZ ", static_cast<int>(now % 1000));

    std::string record = ZVTClock::print(now / 1000, "%04d-%02u-%02u %02u:%02u:%02u") + milliseconds;
    record += std::to_string(::gettid()) + ' ' + nameOf(components, component) + ' ' + nameOf(levels, level) + ' ';
    if (file != nullptr)
        record.append(shortPath(file)).append(":").append(std::to_string(line)).append(" ");
    for (const char c : text) {  // further lines are indented, so that no text can pass for another record
        record += c;
        if (c == '\n')
            record += "    ";
    }
    return record += '\n';
}

}  // namespace

static constinit ZVTTrace defaultTrace;
constinit ZVTTrace* ZVTTrace::s_defaultTracePtr = &defaultTrace;

bool ZVTTrace::write(const char* file, unsigned line, unsigned component, unsigned level, std::string_view text) {
    if (!wants(component, level))
        return false;
    const int error = errno;  // callers may trace between a failed system call and reading its errno
    try {
        const std::string record = makeRecord(file, line, component, level, text);
        {
            const std::scoped_lock lock(output().mutex);
            output().file.write(record);
        }
        output().agent.visit([&](ZVTAgent& agent) { agent.filterBuffer(ZVTBuffer(static_cast<unsigned>(record.size()), record.data())); });
    } catch (...) {
        errno = error;
        return false;
    }
    errno = error;
    return true;
}

bool ZVTTrace::writeYCAP(const char* file, unsigned line, unsigned component, unsigned level, std::string_view text) {
    try {
        ZVTTextStream report;
        report << '<' << component << "><" << level << "> " << shortPath(file) << ':' << line << ' ' << text;
        {
            const std::scoped_lock lock(output().mutex);
            output().failureText = report.str().substr(0, 256);
        }
        output().failureAgent.visit([](ZVTInertYCAPCallBackAgent& agent) {
            if (!agent.inert)
                agent();
        });
    } catch (...) {  // a failure is already being reported
    }
    return write(file, line, component, level, text);
}

ZVTString ZVTTrace::getYCAPText() const {
    const std::scoped_lock lock(output().mutex);
    return output().failureText;
}

// This tracer ignores the option word.
bool ZVTTrace::turnOn(unsigned, unsigned component, unsigned level, const char* fileName, unsigned fileSize, unsigned fileCount) {
    const std::scoped_lock lock(output().mutex);
    output().file.close();
    setFilter(component, level);
    return d_on = fileName == nullptr || output().file.open(fileName, fileSize, fileCount);
}

bool ZVTTrace::turnOnEnv(const char* variable, unsigned option, unsigned component, unsigned level) {
    const char* fileName = secure_getenv(variable);  // a set-user-ID program must not write files chosen by its caller
    return fileName != nullptr && turnOn(option, component, level, fileName, 26214400, 2);
}

void ZVTTrace::turnOff() {
    const std::scoped_lock lock(output().mutex);
    d_on = false;
    output().file.close();
}

void ZVTTrace::setFilter(unsigned component, unsigned level) {
    d_components = component;
    d_levels = level;
}

void ZVTTrace::setAgent(ZVTAgent* agent) {
    output().agent.set(agent);
}

void ZVTTrace::removeAgent(const ZVTAgent* agent) {
    output().agent.remove(agent);
}

void ZVTTrace::removeYCAPAgent(const ZVTInertYCAPCallBackAgent* agent) {
    output().failureAgent.remove(agent);
}

void ZVTTrace::setYCAPAgent(ZVTInertYCAPCallBackAgent* agent) {
    output().failureAgent.set(agent);
}
