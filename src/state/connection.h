#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>
#include <vector>

#include "cms/base/process.h"
#include "cms/trust/validation.h"
#include "state/ending.h"
#include "state/forward.h"
#include "state/keyrecord.h"
#include "state/lock.h"
#include "state/settings.h"
#include "state/states.h"

// The C lists of texts that callbacks see.
ssl_strList* ssl_strListAppend(ssl_strList* list, const ZVTString& text);  // returns the head
void ssl_strListFree(ssl_strList* list);
struct StrListOwner {
    void operator()(ssl_strList* list) const { ssl_strListFree(list); }
};
using StrListPtr = std::unique_ptr<ssl_strList, StrListOwner>;

// A connection: what an application's secure-socket handle points to. Never copied, because other objects point to it too. Numbers in brackets are
// attribute ids.
class SecureSocHandle {
public:
    SecureSocHandle(std::shared_ptr<EnvironmentHandle> owner, std::shared_ptr<ZVTContext> securityContext);
    SecureSocHandle(const SecureSocHandle&) = delete;
    SecureSocHandle& operator=(const SecureSocHandle&) = delete;
    ~SecureSocHandle();

    // Turns a new connection into a scratch copy, for checking the peer chain of `source` on another thread.
    void initForValidation(const SecureSocHandle& source);

    // Replaces the engine; null removes it. The old engine is destroyed at once, or when the last call that uses it returns.
    void setEngine(std::shared_ptr<SSLHandle> engine);
    Ending& getEnding();  // of the current engine or, if there is none, of the last one
    const Ending& getEnding() const { return const_cast<SecureSocHandle*>(this)->getEnding(); }

    char tag[6] = {'Z', 'V', 'T', 'S', 'O', 'C'};  // six 'x' after close
    std::int32_t state = ConnectionState::opened;
    std::shared_ptr<EnvironmentHandle> environment;
    std::shared_ptr<ZVTContext> context;
    SecureSocSettings settings;
    std::shared_ptr<SSLHandle> sslHandle;  // set from init on; can become null while the lock is free, so test it after every relock
    Ending lastEnding;                     // see getEnding

    std::unique_ptr<ZVTSSLSOCMutex> lock, retiredLock;  // a close moves the lock to `retiredLock`, because other threads may still use it
    std::atomic<ZVTSSLSOCMutex*> liveLock{nullptr};     // address of `lock`, for threads that do not hold it yet; null after the close
    std::atomic<zvtThread> activeReader{}, activeWriter{};
    zvtThread handshaker;  // the thread that holds the HandshakePlace
    // True once a close is certain to come. A thread inside the connection checks this when it returns from a callback or a wait, and then leaves.
    // Only a write continues, for as long as the transport takes its bytes.
    bool isToBeLeft() const { return d_isToBeLeft; }
    void askToLeave() noexcept;
    std::stop_source leaving;  // ends the connection's requests about revocation

    struct Spares {  // see Loan
        std::shared_ptr<SSLHandle> engine;
        std::shared_ptr<ZVTBuffer> userData;
    } forReading, forWriting;

    std::int32_t fd = 0;                  // (300)
    bool isDescriptorSet = false;         // by the application; needed because 0 is a valid descriptor
    std::shared_ptr<ZVTBuffer> userData;  // (200); its data pointer, or null, is the last argument of the I/O callbacks
    ZVTBuffer peerId;                     // at most 16 bytes (217)
    bool isPeerIdDrawn = false;           // peerId is random: the application has named no peer, so no later connection finds a client's session

    const PeerRecord* peerInQuestion = nullptr;  // the peer that a running certificate callback has to judge, otherwise null

    std::unique_ptr<ZVTVALManager> d_valManagerPtr;    // the validators of this connection and their findings
    std::vector<ZVTString> validationLog;              // (346, 248)
    std::atomic<std::int32_t> lastValidationError{0};  // (311); read without the lock
    std::shared_ptr<AwaitedChain> awaitedChain;        // with validation events: set from want-validate until the handshake continues

    StrListPtr acceptableKeyLabels, acceptableCaNames;  // (720, 721); made for the client certificate callback (802)
    bool inClientCertCallback = false;
    std::unique_ptr<ZVTKeyVector> tokenKeys;  // client: own keys that this connection has found on tokens

    zvt_certExpiryCallback certExpiryCallback = nullptr;                // (812)
    zvt_certPendingExpiryCallback certPendingExpiryCallback = nullptr;  // (813)
    std::int32_t certPendingExpiryDays = 0;                             // (338)

    ZVTBuffer certRequestContext;                       // of the latest certificate request in TLS 1.3; empty if that came in the handshake
    std::vector<ZVTBuffer> pendingCertRequestContexts;  // server: of the requests after the handshake that the client has not answered yet
    std::uint32_t maxPendingCertRequests = 4;
    bool postHandshakeCertRequestActive = false;

    std::shared_ptr<GetterStorage> getterStorage;

private:
    std::atomic<bool> d_isToBeLeft{false};
    const std::uint32_t d_forkCount = zvt_getForkCount();  // of the process that opened the connection
};
