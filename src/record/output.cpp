#include <algorithm>

#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "record/codes.h"
#include "record/socketio.h"
#include "record/threadspares.h"
#include "record/writerinside.h"
#include "state/handle.h"

namespace {

constexpr unsigned largestWrite = 32768;

void traceRecord(ZVTASNCBuffer record) {
    traceMessage([&](std::ostream& out) {
        const unsigned shown = record[0] == ContentType::applicationData ? std::min(5U, record.getLength()) : record.getLength();
        out << "Data Write " << record.getLength() << " bytes: " << ZVTUtility::hexdump(record.sub(0, shown));
    });
}

// Records that wait together are sent in one socket call. Several short writes in a row would be slow: TCP holds the second back until the peer has
// confirmed the first, and the peer takes its time. Joining the records on arrival also keeps the queue short.
bool mayJoinLast(const OutputQueue& queue, const ZVTFastBuffer& record) {
    const std::vector<ZVTFastBuffer>& records = queue.blockedFragments;
    const std::size_t leaving = queue.writerInside ? 1 : 0;  // a socket call is reading the bytes of the first record
    return records.size() > leaving && records.back().getLength() + record.getLength() <= largestWrite;
}

}  // namespace

void OutputQueue::append(ZVTFastBuffer&& record) {
    if (record.empty())
        return;
    traceRecord(record);
    appendedBytes += record.getLength();
    if (mayJoinLast(*this, record)) {
        blockedFragments.back().append(record);
        giveSpare(std::move(record));
    } else {
        blockedFragments.push_back(std::move(record));
    }
}

std::uint64_t OutputQueue::countUnsentBytes() const {
    std::uint64_t bytes = 0;
    for (const ZVTFastBuffer& record : blockedFragments)
        bytes += record.getLength();
    return bytes;
}

ZVTFastBuffer OutputQueue::takeSpare() {
    ThreadSpares* const spares = threadSpares();
    return spares != nullptr ? std::move(spares->record) : ZVTFastBuffer();
}

void OutputQueue::giveSpare(ZVTFastBuffer record) {
    if (ThreadSpares* const spares = threadSpares())
        spares->record = std::move(record);
}

int OutputQueue::drain(SecureSocHandle& connection) {
    const int result = drainQueue(*this, connection, Waiting::asSet);
    if (result == Code::wouldBlock && isUsingIoEvents(connection))
        throw ZVTSSLIOWantWriteEventException();
    return result;
}

int drainQueue(OutputQueue& queue, SecureSocHandle& connection, Waiting waiting) {
    if (queue.writerInside)
        return 1;  // the thread inside also sends what is appended meanwhile
    const WriterInside inside(queue, connection);

    std::vector<ZVTFastBuffer>& records = queue.blockedFragments;
    while (!records.empty()) {
        const std::span<std::uint8_t> record = records.front().span();  // other threads may append meanwhile: that moves the buffers, not their bytes
        const int result = moveSocketBytes(connection, SocketDirection::write, record.data(), static_cast<std::uint32_t>(record.size()),
                                           queue.writeBufOffset, waiting);
        if (result == Code::wouldBlock)
            traceMessage([&](std::ostream& out) {
                out << "Fragment Write " << queue.writeBufOffset << " bytes: " << record.size() - queue.writeBufOffset << " left";
            });
        if (result <= 0)
            return result == socketTimeIsUp ? Code::Engine::ioFailed : result;
        queue.writeBufOffset = 0;
        OutputQueue::giveSpare(std::move(records.front()));
        records.erase(records.begin());
    }
    queue.isAwaited = false;
    return 1;
}

void waitForWriter(SSLHandle& shp) {
    SecureSocHandle& connection = *shp.connection;
    const ZVTSSLSOCMutex* const lock = connection.lock.get();
    if (!shp.output.writerInside || lock == nullptr || lock->isThisThreadInIO())
        return;  // a call from the writer's own callback would wait for itself
    while (shp.output.writerInside && awaitOthers(connection)) {
    }
}
