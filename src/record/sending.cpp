/*
 * Brings application data into the output queue and from there to the socket. With I/O events,
 * writeData seals everything at once and notes the length in pendingWriteLength, which finishWrite
 * reports after sending. Without events, writeInSteps alternates between sealing a record and
 * sending it, and sealedWrite remembers what a repeated call must skip. Both ways use sendQueued,
 * which succeeds when the queue has been sent up to a fixed position, even if later bytes still
 * wait.
 */
#include "record/sending.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <string_view>

#include "cms/base/presence.h"
#include "codec/codes.h"

namespace {

// A hash to recognise sealed bytes. It covers only both ends of very long writes, because these are repeated many times.
std::size_t markOf(ZVTASNCBuffer sealed) {
    constexpr std::uint32_t most = 1 << 20;
    // Up to 2 MiB, front and back together cover everything. Of 3 MiB, the middle one is left out.
    const std::uint32_t length = sealed.getLength(), front = std::min(length, most), back = std::min(length - front, most);
    const auto hash = [&](std::uint32_t position, std::uint32_t count) {
        return std::hash<std::string_view>()({reinterpret_cast<const char*>(sealed.getValue()) + position, count});
    };
    return hash(0, front) * 31 + hash(length - back, back);
}

// The length is compared first, so that sub stays inside the data. If nothing was sealed before,
// any data match, and a new write begins.
bool beginsWith(ZVTASNCBuffer data, const SealedWrite& before) {
    return before.length <= data.getLength() && describeSealed(data.sub(0, before.length)) == before;
}

// While a write waits for the socket, the connection can end, or a handshake can start.
int findObstacle(const SSLHandle& shp, bool hasBegun) {
    // Once a part is sealed, the peer may see a truncated write, so this is a failure of the
    // connection. Before that, the call merely came in the wrong state.
    if (shp.hasFailed || shp.closedForSending || shp.connection->sslHandle.get() != &shp)
        return hasBegun ? Code::Engine::ioFailed : Code::wrongState;
    return areDataHeldBack(shp) ? Code::wantRead : 0;
}

int writeInSteps(SSLHandle& shp, ZVTASNCBuffer data, Waiting waiting, const RecordSealer& seal) {
    if (!beginsWith(data, shp.sealedWrite))
        return Code::badParameter;
    const std::uint32_t length = data.getLength();
    std::uint32_t position = shp.sealedWrite.length;
    // What is already queued goes out before more is sealed, which keeps the queue short during a
    // long write.
    int code = sendQueued(shp, waiting);
    while (code == 0 && position < length) {
        code = findObstacle(shp, position != 0);
        if (code != 0)
            break;
        // Position 0 occurs only at the true start of a write, so a resumed call does not ask for
        // the first-record treatment again.
        position += seal(data.sub(position, length - position), position == 0);
        code = sendQueued(shp, waiting);
    }
    // If 32768 of 40000 bytes are sealed when the socket blocks, these are described here, and the
    // repeated call starts at 32768.
    shp.sealedWrite = code != 0 ? describeSealed(data.sub(0, position)) : SealedWrite();
    shp.isWriteCut = position < length;
    return code != 0 ? code : static_cast<int>(length);
}

}  // namespace

bool areDataHeldBack(const SSLHandle& shp) {
    const bool hasPeerSentOn = shp.readDueSince || shp.keptInput.getRemaining() != 0;
    // From state_ConnectedFinishedPending on, a server holds its data back too, whatever the peer
    // has sent.
    return shp.state > state_Connect && !(shp.isServer && shp.state < state_ConnectedFinishedPending && hasPeerSentOn);
}

bool isInsideWrite(const SSLHandle& shp) {
    // Loaded once, so that both tests below see the same thread even if the writer changes.
    const zvtThread writer = shp.connection->activeWriter.load();
    return !isUsingIoEvents(*shp.connection) && (shp.sealedWrite.length != 0 || (writer && writer != zvtThread::current()));
}

SealedWrite describeSealed(ZVTASNCBuffer sealed) {
    return sealed.empty() ? SealedWrite() : SealedWrite{sealed.getLength(), markOf(sealed)};
}

int blockedWriteCode(const SecureSocHandle& connection) {
    return isUsingIoEvents(connection) ? Code::wantWrite : Code::wouldBlock;
}

int sendQueued(SSLHandle& shp, Waiting waiting) {
    // Taken before the wait, so that bytes queued by others in the meantime do not prolong this
    // call.
    const std::uint64_t end = shp.output.appendedBytes;
    if (!isUsingIoEvents(*shp.connection))
        waitForWriter(shp);
    return sendUpTo(shp, end, waiting);
}

int sendUpTo(SSLHandle& shp, std::uint64_t end, Waiting waiting) {
    SecureSocHandle& connection = *shp.connection;
    if (shp.output.hasSent(end))
        return 0;
    if (shp.output.writerInside)  // it is not known how far that thread will get; at the end of the process, it never comes back
        return ZVTPresence::isEndedHere() ? Code::Engine::ioFailed : blockedWriteCode(connection);
    const int result = drainQueue(shp.output, connection, waiting);
    // Tested before the result: if `end` is 5000 and the socket blocks at 6000 of 9000, this
    // caller is done.
    if (shp.output.hasSent(end))  // data that others have queued since then does not matter here
        return 0;
    if (result == Code::wouldBlock)
        return blockedWriteCode(connection);
    // A 0 from drainQueue means that the peer has closed, but here 0 means success, so it must be
    // translated.
    return result == 0 ? Code::Engine::peerClosed : result;
}

void sealAll(ZVTASNCBuffer data, const RecordSealer& seal) {
    // Empty data seal nothing. Otherwise each call of `seal` must take at least one byte, or the
    // loop would not end.
    for (std::uint32_t position = 0; position < data.getLength();)
        position += seal(data.sub(position, data.getLength() - position), position == 0);
}

void oweWriteLength(SSLHandle& shp, std::uint32_t length) {
    constexpr std::uint32_t largestCount = std::numeric_limits<int>::max();
    // Capped because finishWrite returns the sum as an int.
    shp.pendingWriteLength = std::min(shp.pendingWriteLength + length, largestCount);
}

int finishWrite(SSLHandle& shp, Waiting waiting) {
    const int code = sendQueued(shp, waiting);
    // The debt is cleared only on success. After a blocked call it remains, and a later one
    // reports it.
    return code != 0 ? code : static_cast<int>(std::exchange(shp.pendingWriteLength, 0));
}

int writeData(SSLHandle& shp, ZVTASNCBuffer data, Waiting waiting, const RecordSealer& seal) {
    if (!isUsingIoEvents(*shp.connection))
        return writeInSteps(shp, data, waiting, seal);
    sealAll(data, seal);
    oweWriteLength(shp, data.getLength());
    const int result = finishWrite(shp, waiting);
    // finishWrite may also have settled earlier writes, but this call reports only its own length.
    return result < 0 ? result : static_cast<int>(data.getLength());
}

int preferWriteEvent(const SSLHandle& shp, int code) {
    if (code != Code::wantRead && code != Code::wouldBlock)
        return code;
    // If another thread is inside the writer, it is already sending, so the flight is not stuck.
    const bool isFlightStuck = shp.output.isAwaited && !shp.output.writerInside;
    const bool areKeptDataDue = shp.state == state_Connect && !shp.pendingData.empty();
    return isFlightStuck || areKeptDataDue ? blockedWriteCode(*shp.connection) : code;
}
