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

// Closed connections that wait for their destruction. The close itself destroys the engine, with its keys and data; the rest takes time, and is left
// to a later call. Entries are destroyed after the queue's lock has been released.
class AgedHandleQueue {
public:
    static double now();  // ms, on a clock that never steps back

    void push(std::shared_ptr<SecureSocHandle> connection, double expiry = now());
    void deleteAgedHandles();  // destroys those whose expiry has passed
    void finish();             // destroys all; connections that are pushed later are destroyed at once

private:
    struct Entry {
        std::shared_ptr<SecureSocHandle> connection;
        double expiry = 0;
    };
    mutable std::mutex d_mutex;
    std::list<Entry> d_entries;  // removing an entry needs no memory: a close must work without any
    bool d_finished = false;
};

namespace CloseOption {
constexpr std::uint32_t delayed = 1, normal = 2;
}

// An environment: the settings from which its connections are made and, once it is initialised, the security context.
//
// Settings change only between open and the end of init. Only the ticket keys can change at any time; they have a lock. After init, all threads read
// the settings without a lock, except where a lock is named. Numbers in brackets are attribute ids. Never copied: other objects point to it.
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
    std::atomic<bool> closing{false};                 // a thread has started to close the environment
    ZVTMutex lifeLock;                                // init and the end of the context exclude each other
    std::shared_ptr<ZVTContext> securityContext;
    AgedHandleQueue agedHandles;
    std::shared_ptr<GetterStorage> getterStorage;
    void* userEnvPointer = nullptr;  // the application's own (246)
    ZVTString libraryPath;           // (254)
    ZVTString versionText;           // (220)

    // Waiting, locks and codes
    bool useIoEvents = false;           // (473)
    bool useIoEventsHandshake = false;  // (494, also sets useIoEvents)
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

    // The other settings, grouped by their users. Each group has its own header in state/environment/, so a new setting recompiles only the files
    // that include it.
    const std::unique_ptr<KeySettings> keys;
    const std::unique_ptr<AlgorithmSettings> algorithms;
    const std::unique_ptr<HelloSettings> hellos;
    const std::unique_ptr<ChainSettings> chains;
    const std::unique_ptr<RevocationSettings> revocation;
    const std::unique_ptr<SessionSettings> sessions;
    const std::unique_ptr<RecordSettings> records;

    SecureSocSettings connectionSettings;  // the template for each new connection
};
