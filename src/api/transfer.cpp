#include <algorithm>
#include <cstring>
#include <optional>
#include <type_traits>
#include <utility>

#include "api/connectioncalls.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/protocolmanager.h"
#include "record/keptinput.h"
#include "record/readingturn.h"
#include "record/recordread.h"
#include "record/sending.h"
#include "state/environment/keys.h"
#include "state/loan.h"
#include "state/registry.h"
#include "state/states.h"

namespace {

std::uint8_t* bytes(char* buffer) {
    return reinterpret_cast<std::uint8_t*>(buffer);
}

// Handles a failure that ends the connection: its keys and data go at once. But the peer's closing alert is a regular end: the engine stays until the
// data that the library has accepted is sent, and the application may begin a new handshake on the stream. If a write has failed, nothing may follow
// it, because the peer would not notice the gap.
void dropEngine(SecureSocHandle& connection, SSLHandle& engine, bool isWrite) {
    engine.hasFailed |= isWrite;
    const bool isClosedWell = engine.isClosedByPeer() && !engine.hasFailed;
    const bool isOwingBytes = isClosedWell && (engine.holdsOutput() || !engine.closedForSending);  // the peer may still be reading
    if (connection.sslHandle.get() != &engine || isOwingBytes)
        return;
    if (!isClosedWell)
        endConnection(connection);
    connection.setEngine(nullptr);
}

// A reader may have sent the rest of a write, and then ended the connection. The write of length 0 still reports that everything was sent.
bool takeLengthOfFinishedWrite(SecureSocHandle& connection, int& count) {
    Ending& ending = connection.getEnding();
    const bool hasAllLeft = !connection.sslHandle && !ending.hasFailed && ending.closedForSending;
    if (!hasAllLeft || ending.pendingWriteLength == 0)
        return false;
    count = static_cast<int>(std::exchange(ending.pendingWriteLength, 0));
    return true;
}

// The result of the engine's work.
struct Transfer {
    int moved = 0;               // > 0 bytes, 0 none, negative an internal code
    int whenNone = 0;            // public code for 0
    int refused = 0;             // if not 0, the public code to return; the other members are ignored
    bool isLeftToReads = false;  // a write has met the peer's end: reads deliver the data before it, and then report the end
};

int settleTransfer(SecureSocHandle& connection, SSLHandle& engine, const Transfer& transfer, bool isWrite, int& count) {
    count = std::max(transfer.moved, 0);
    if (transfer.refused != 0)
        return transfer.refused;
    if (transfer.moved >= 0)
        return transfer.moved > 0 ? ZVT_OK : transfer.whenNone;

    const int code = old2newerr(preferWriteEvent(engine, transfer.moved));
    const bool isWrongCall = !engine.hasFailed && (transfer.moved == Code::badBufferSize || transfer.moved == Code::badParameter);
    const bool mayGoOn = (code == ZVT_ERROR_IO || transfer.isLeftToReads) && !connection.environment->keys->ccEnforceRip;
    if (!isInterruption(transfer.moved) && !isWrongCall && !mayGoOn)
        dropEngine(connection, engine, isWrite);
    return code;
}

// The common part of read, peek and write. `work` gets the connection's engine and returns a Transfer. `badBuffer` is the public code for an unusable
// buffer, or 0. `isQuestion`: the call only asks how many bytes are waiting.
template <class Locker, class Work>
int transferData(const char* name, void* soc, int length, int badBuffer, int* count, bool isQuestion, Work work) {
    return guardedCall(name, Failures::silent, [&]() -> int {
        traceHandle(soc);
        const auto connection = HandleRegistry::instance().connection(soc);
        const int result = [&]() -> int {
            if (!connection)
                return ZVT_INVALID_HANDLE;
            if (length < 0)
                return ZVT_INVALID_BUFFER_SIZE;
            if (count == nullptr)
                return ZVT_INVALID_PARAMETER;
            if (badBuffer != 0)
                return badBuffer;
            Locker locker(connection.get());
            if (connection->isToBeLeft())  // a thread that reads in a loop would block the close
                return ZVT_INVALID_HANDLE;
            // While this thread waits for the socket, a failure on another thread can remove the engine from the connection. The loan keeps it alive.
            constexpr bool reads = std::is_same_v<Locker, ZVTSSLSOCReadLocker>;
            const Loan<SSLHandle> loan(connection->sslHandle, (reads ? connection->forReading : connection->forWriting).engine);
            SSLHandle* const engine = loan.get();
            std::optional<ReadingTurn> turn;
            if (engine && reads && engine->keptInput.getRemaining() == 0) {
                if (isQuestion && !ReadingTurn::isFree(*engine)) {  // another thread is waiting for the peer in a handshake, so there is no data
                    *count = 0;
                    return ZVT_OK;
                }
                turn.emplace(*engine);
            }
            if (!reads && length == 0 && takeLengthOfFinishedWrite(*connection, *count))
                return ZVT_OK;
            const bool hasKeptData = reads && engine && engine->keptInput.getRemaining() != 0;  // received before any failure
            if (!engine || connection->sslHandle.get() != engine || (engine->hasFailed && !hasKeptData))
                return ZVT_INVALID_STATE;
            try {
                return settleTransfer(*connection, *engine, work(*engine), !reads, *count);
            } catch (const ZVTSSLIOEventException& event) {
                event.trace(__FILE__, __LINE__, ZVTTraceMask::library);
                return preferWriteEvent(*engine, event.getCode()) == Code::wantWrite ? ZVT_EVENT_IO_WANT_WRITE : event.getPublicCode();
            } catch (...) {
                dropEngine(*connection, *engine, !reads);
                return old2newerr(caughtToInternalCode());
            }
        }();
        const int code = answerBesideClose(connection.get(), result);
        traceNewError(code);
        return code;
    });
}

// Takes the data that was kept during a handshake. Calls `work` only if there is none.
template <class Work>
Transfer readData(SSLHandle& engine, std::uint8_t* buffer, int size, bool peek, Work work) {
    engine.lastReadThread = zvtThread::current();
    engine.readDueSince.reset();
    const unsigned kept = engine.keptInput.getRemaining();
    if (kept == 0)
        return work();
    const bool isQuestion = buffer == nullptr;
    return {.moved = isQuestion ? static_cast<int>(kept) : takeKeptInput(engine, {buffer, static_cast<std::size_t>(size)}, peek)};
}

Transfer queryWaiting(SSLHandle& engine, int (SSLProtocolManager::*take)(std::uint8_t*, int)) {
    if (isTLS13(engine))
        return {.moved = (engine.protocolManager.get()->*take)(nullptr, 0)};
    if (isSSLv2(engine))
        return {.refused = ZVT_INVALID_PARAMETER};
    return {.moved = static_cast<int>(countDataAtHand(engine))};
}

// Waits for application data, but takes none of it. The end of a renegotiation returns 0, and the data comes after it.
int awaitData(SSLHandle& engine, std::uint8_t* buffer) {
    int received = 0;
    do {
        received = engine.protocolManager->Receive(buffer, 0);
    } while (received == 0 && engine.recordLength == 0 && engine.hasRenegotiated);
    return received;
}

Transfer peekData(SSLHandle& engine, std::uint8_t* buffer, int size) {
    if (isTLS13(engine)) {
        const int waiting = engine.protocolManager->Peek(buffer, 0);
        return {.moved = engine.protocolManager->Peek(buffer, waiting > 0 ? std::min(waiting, size) : size), .whenNone = ZVT_ERROR_IO};
    }
    if (isSSLv2(engine))
        return {.refused = ZVT_INVALID_PARAMETER};

    if (countDataAtHand(engine) == 0) {
        const int received = awaitData(engine, buffer);
        if (received < 0 || engine.recordLength == 0) {
            releaseReadBuffer(engine);
            return {.moved = received, .whenNone = ZVT_ERROR_IO};
        }
    }
    const std::uint32_t copied = std::min(engine.recordLength, static_cast<std::uint32_t>(size));
    std::memcpy(buffer, engine.recordData, copied);
    return {.moved = static_cast<int>(copied)};
}

// Answers the peer's closing alert if a read has met it in the middle of a write, and that write is now complete.
void answerCloseBehindWrite(SSLHandle& engine) {
    const bool isWhole = engine.sealedWrite.length == 0 && engine.pendingData.empty() && !engine.hasWriteFailed;
    if (isEndedByPeer(engine) && !engine.closedForSending && !engine.hasFailed && isWhole)
        runEngine([&] { return engine.protocolManager->Close(); });
}

}  // namespace

bool isTLS13(const SSLHandle& engine) {
    const std::shared_ptr<SSLProtocol> protocol = engine.protocolManager->getProtocol();
    if (!protocol)
        throwError(ZVTError::invalidPointer, "Attempting to use invalid object pointer");
    return protocol->isVersionId(VersionId::TLS13);
}

int zvt_secure_soc_read(void* soc, char* buffer, int size, int* count) {
    const int badBuffer = buffer != nullptr && size == 0 ? ZVT_INVALID_BUFFER_SIZE : ZVT_OK;
    return transferData<ZVTSSLSOCReadLocker>("zvt_secure_soc_read", soc, size, badBuffer, count, buffer == nullptr, [&](SSLHandle& engine) {
        return readData(engine, bytes(buffer), size, false, [&]() -> Transfer {
            if (buffer == nullptr)
                return queryWaiting(engine, &SSLProtocolManager::Receive);
            const int received = engine.protocolManager->Receive(bytes(buffer), size);
            releaseReadBuffer(engine);
            return {.moved = received, .whenNone = ZVT_ERROR_IO};
        });
    });
}

int zvt_secure_soc_peek(void* soc, char* buffer, int size, int* count) {
    const int badBuffer = buffer != nullptr && size == 0 ? ZVT_INVALID_BUFFER_SIZE : ZVT_OK;
    return transferData<ZVTSSLSOCReadLocker>("zvt_secure_soc_peek", soc, size, badBuffer, count, buffer == nullptr, [&](SSLHandle& engine) {
        return readData(engine, bytes(buffer), size, true,
                        [&] { return buffer == nullptr ? queryWaiting(engine, &SSLProtocolManager::Peek) : peekData(engine, bytes(buffer), size); });
    });
}

int zvt_secure_soc_write(void* soc, const char* buffer, int length, int* written) {
    const int badBuffer = buffer == nullptr && length > 0 ? ZVT_INVALID_PARAMETER : ZVT_OK;
    return transferData<ZVTSSLSOCWriteLocker>("zvt_secure_soc_write", soc, length, badBuffer, written, false, [&](SSLHandle& engine) -> Transfer {
        const bool isRepeated = isWriteOpen(engine) && !engine.closedForSending;  // the closing alert waits until the write is complete
        if (isClosing(engine) && length != 0 && !isRepeated)
            return {.refused = ZVT_ERROR_SSL_CLOSED};
        if (engine.hasWriteFailed)
            return {.refused = ZVT_INVALID_STATE};
        engine.lastWriteThread = zvtThread::current();
        engine.repetitionDueSince.reset();
        const int sent = engine.protocolManager->Send(reinterpret_cast<const std::uint8_t*>(buffer), length);
        if (sent > 0 && engine.isClosedByPeer())
            engine.knownSocket.takeOver();  // after a fork, the process that writes owns the connection
        engine.hasWriteFailed = sent < 0 && old2newerr(sent) == ZVT_ERROR_IO;
        answerCloseBehindWrite(engine);
        const bool hasEnded = sent < 0 && (old2newerr(sent) == ZVT_ERROR_SOCKET_CLOSED || old2newerr(sent) == ZVT_INVALID_STATE);
        const bool isLeftToReads = (hasEnded && !engine.hasFailed) || engine.keptInput.getRemaining() != 0;
        return {.moved = sent, .whenNone = length != 0 ? ZVT_ERROR_IO : ZVT_OK, .isLeftToReads = isLeftToReads};
    });
}
