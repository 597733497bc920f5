#include <dlfcn.h>

#include <filesystem>

#include "api/environmentcalls.h"
#include "state/context.h"
#include "state/frame.h"
#include "state/registry.h"
#include "state/states.h"

// For programs that read these variables. The library itself must not: it would see the program's copy, with the length from the version that the
// program was built with.
#define ZVTSSL_INFO "Name: libzvt8ssl.so\nDescription: TLS library\nFileVersion: " ZVTSSL_FILE_VERSION "\n"
const char zvtssl_SCCSInfo[] = ZVTSSL_INFO;
const char zvtssl_Copyright[] = "Copyright (c) the authors of zvtssl";

namespace {

std::atomic<int> environmentCount{0};

void traceEnvironmentHandleCount(int count) {
    traceMessage([&](std::ostream& out) { out << "Environment Handle Count: " << count; });
}

// The file from which this code was loaded; empty if unknown.
ZVTString getLibraryPath() {
    Dl_info info{};
    if (dladdr(reinterpret_cast<const void*>(&getLibraryPath), &info) == 0 || info.dli_fname == nullptr)
        return {};
    std::error_code failure;
    return ZVTString(std::filesystem::canonical(info.dli_fname, failure).string());
}

}  // namespace

ZVTString findFileVersion(std::string_view info) {
    constexpr std::string_view key = "FileVersion:", blanks = " \t\n\v\f\r", unknown = "0.0.0.0";
    const std::size_t found = info.find(key);
    if (found == info.npos)
        return ZVTString(unknown);
    const std::size_t start = info.find_first_not_of(blanks, found + key.size());
    if (start == info.npos || info[start] < '0' || info[start] > '9')
        return ZVTString(unknown);
    return ZVTString(info.substr(start, info.find_first_of(blanks, start) - start));
}

int ZvtEnvironmentOpen(void** handle, bool applyVariables) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "ZvtEnvironmentOpen");
    const auto environment = std::make_shared<EnvironmentHandle>();
    environment->libraryPath = getLibraryPath();
    traceMessage(environment->libraryPath.empty() ? "Could not determine where SSL was loaded from" : environment->libraryPath.c_str());
    environment->versionText = findFileVersion(ZVTSSL_INFO);

    // Register the environment now, because the setters look it up like any other. No other thread knows its address yet.
    HandleRegistry::instance().add(environment);
    try {
        if (applyVariables)
            zvt_envvar(*environment);
    } catch (...) {
        HandleRegistry::instance().remove(environment.get());
        throw;
    }

    *handle = environment.get();
    traceHandle(*handle);
    traceEnvironmentHandleCount(environmentCount.fetch_add(1));
    return ZVT_OK;
}

int zvt_environment_open(void** env) {
    startTraceFromVariable();
    return guardedCall("zvt_environment_open", Failures::silent, [&] { return env != nullptr ? ZvtEnvironmentOpen(env, true) : ZVT_INVALID_HANDLE; });
}

int closeEnvironmentNow(const std::shared_ptr<EnvironmentHandle>& environment) {
    if (environment->closing.exchange(true))
        return ZVT_OK;  // another thread is closing it
    HandleRegistry& registry = HandleRegistry::instance();
    environment->state = EnvironmentState::closePending;
    traceMessage([&](std::ostream& out) { out << "Number of secure_soc still open: " << environment->openConnections; });
    registry.removeConnectionsOf(environment.get());
    environment->agedHandles.finish();

    const int contextCode = exceptionFrame("ZVTContext::close", [&] {
        std::unique_lock life(environment->lifeLock, std::defer_lock);
        if (ZVTPresence::isEndedHere() && !life.try_lock())
            return 0;  // the thread inside init will not come back
        if (!life.owns_lock())
            life.lock();
        const std::shared_ptr<ZVTContext> context = environment->securityContext;
        life.unlock();
        if (context)
            context->close();
        return 0;
    });

    if (environment->environmentCloseCallback != nullptr) {
        try {
            ZVTPresence::callApplication([&] { environment->environmentCloseCallback(environment.get()); });
        } catch (...) {
            traceMessage("Caught exception from environment close callback");
        }
    }

    traceHandle(environment.get(), "Closing environment handle: ");
    registry.remove(environment.get());
    // Other threads may be inside the hooks. This waits for them, even if something else still holds the environment.
    environment->traceAgent.reset();
    environment->ycapAgent.reset();
    traceEnvironmentHandleCount(environmentCount.fetch_sub(1));
    if (contextCode == 0)
        return ZVT_OK;
    traceMessage([&](std::ostream& out) { out << "Return value: " << contextCode << " from delete ZVTContext"; }, ZVTTraceMask::failure);
    return ZVT_CLOSE_FAILED;
}

namespace {

// A delayed close is left to the last connection, if any are open.
bool isLeftToConnections(EnvironmentHandle& environment) {
    using namespace EnvironmentState;
    if (environment.closeOption != CloseOption::delayed)
        return false;
    traceMessage("DELAYED_CLOSE_MASK is set");
    if (environment.state == closePending)
        return true;
    if (environment.state != initialised || environment.openConnections <= 0)
        return false;
    environment.state = closePending;
    // The last connection may have gone just before the new state became visible to it. Then this call has to close the environment.
    return environment.openConnections > 0;
}

}  // namespace

int zvt_environment_close(void** env) {
    return guardedCall("zvt_environment_close", Failures::silent, [&]() -> int {
        if (env == nullptr)
            return ZVT_INVALID_HANDLE;
        const auto environment = HandleRegistry::instance().environment(*env);
        if (!environment) {
            traceInvalidHandle(*env);
            return ZVT_INVALID_HANDLE;
        }
        traceHandle(*env);
        if (isLeftToConnections(*environment))
            return ZVT_OK;
        const int code = closeEnvironmentNow(environment);
        *env = nullptr;
        return code;
    });
}
