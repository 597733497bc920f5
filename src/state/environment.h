#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>

#include "cms/base/agent.h"
#include "cms/base/mutex.h"
#include "cms/base/text.h"
#include "state/forward.h"
#include "state/settings.h"
#include "state/states.h"
#include "zvtssl.h"

// Closed connections on their way out. Their engines have gone with the close, keys and data included; what it takes to destroy the rest is left to a
// later call. Entries are destroyed after the queue's lock is free again.
class AgedHandleQueue {
public:
    static double now();  // ms, on a clock that never steps back

    void push(std::shared_ptr<SecureSocHandle> connection, double expiry = now());
    void deleteAgedHandles();  // those whose time has come
    void finish();             // all of them, and from now on each one at once

private:
    struct Entry {
        std::shared_ptr<SecureSocHandle> connection;
        double expiry = 0;
    };
    mutable std::mutex d_mutex;
    std::list<Entry> d_entries;  // taking entries out needs no memory: a close must work without any
    bool d_finished = false;
};

namespace CloseOption {
constexpr std::uint32_t delayed = 1, normal = 2;
}

// An environment: the settings from which its connections are made and, once it is initialised, the security context.
//
// Settings change between open and init only (the ticket key lifetime at any time), so after init everybody reads them without a lock,
// except where a lock is named. Numbers in brackets are attribute ids. Never copied: others point to it.
class EnvironmentHandle {
public:
    EnvironmentHandle();
    EnvironmentHandle(const EnvironmentHandle&) = delete;
    EnvironmentHandle& operator=(const EnvironmentHandle&) = delete;
    ~EnvironmentHandle();

    // Life
    char tag[6] = {'Z', 'V', 'T', 'E', 'N', 'V'};
    std::atomic<std::int32_t> state{EnvironmentState::opened};
    std::atomic<int> openConnections{0};
    std::uint32_t closeOption = CloseOption::normal;  // (411)
    std::atomic<bool> closing{false};                 // a thread has taken it on itself to close the environment
    ZVTMutex lifeLock;                                // init and the end of the context exclude each other
    std::shared_ptr<ZVTContext> securityContext;
    AgedHandleQueue agedHandles;
    std::shared_ptr<GetterStorage> getterStorage;
    void* userEnvPointer = nullptr;  // the application's own (246)
    ZVTString libraryPath;           // (254)
    ZVTString versionText;           // (220)

    // Waiting, locks and codes
    bool useIoEvents = false;           // (473)
    bool useIoEventsHandshake = false;  // (494, sets both)
    bool useSocMutex = true;            // (424)
    std::int32_t closeLockTimeout = 0;  // ms (331); -1 does not wait, 0 waits without limit
    bool alertSpecificError = false;    // (467)
    std::atomic<int> certRequestContextCounter{0};

    // Callbacks
    zvt_environmentCloseCallback environmentCloseCallback = nullptr;    // (804)
    zvt_certExpiryCallback certExpiryCallback = nullptr;                // (812)
    zvt_certPendingExpiryCallback certPendingExpiryCallback = nullptr;  // (813)
    std::int32_t certPendingExpiryDays = 30;                            // (338)
    zvt_traceHookCallback traceHookCallback = nullptr;                  // (809)
    std::shared_ptr<ZVTAgent> traceAgent;
    zvt_ycapCallback ycapCallback = nullptr;  // (819)
    std::shared_ptr<ZVTInertYCAPCallBackAgent> ycapAgent;

    // The other settings, by who uses them. Each group has its header in state/environment/, and a new setting compiles only who includes that.
    const std::unique_ptr<KeySettings> keys;
    const std::unique_ptr<AlgorithmSettings> algorithms;
    const std::unique_ptr<HelloSettings> hellos;
    const std::unique_ptr<ChainSettings> chains;
    const std::unique_ptr<RevocationSettings> revocation;
    const std::unique_ptr<SessionSettings> sessions;
    const std::unique_ptr<RecordSettings> records;

    SecureSocSettings connectionSettings;  // the template that each new connection copies
};
