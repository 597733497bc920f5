#include "record/sending.h"

#include <algorithm>
#include <limits>

#include "codec/codes.h"

namespace {

int writeInSteps(SSLHandle& shp, ZVTASNCBuffer data, Waiting waiting, const RecordSealer& seal) {
    if (const int code = sendQueued(shp, waiting); code != 0)
        return code;
    const std::uint32_t length = data.getLength();
    std::uint32_t position = std::min(shp.sealedWriteLength, length);
    shp.sealedWriteLength -= position;
    while (position < length) {
        position += seal(data.sub(position, length - position), position == 0);
        if (const int code = sendQueued(shp, waiting); code != 0) {
            shp.sealedWriteLength = position;
            return code;
        }
    }
    return static_cast<int>(length);
}

}  // namespace

int blockedWriteCode(const SecureSocHandle& connection) {
    return isUsingIoEvents(connection) ? Code::wantWrite : Code::wouldBlock;
}

int sendQueued(SSLHandle& shp, Waiting waiting) {
    SecureSocHandle& connection = *shp.connection;
    if (!isUsingIoEvents(connection))
        waitForWriter(shp);
    if (shp.output.writerInside)  // a reader sends its answer, and nobody knows yet how far it will come
        return blockedWriteCode(connection);
    if (!shp.output.writeBlocked())
        return 0;
    const int result = drainQueue(shp.output, connection, waiting);
    if (result == Code::wouldBlock)
        return blockedWriteCode(connection);
    return result > 0 ? 0 : result == 0 ? Code::Engine::peerClosed : result;
}

void sealAll(ZVTASNCBuffer data, const RecordSealer& seal) {
    for (std::uint32_t position = 0; position < data.getLength();)
        position += seal(data.sub(position, data.getLength() - position), position == 0);
}

void oweWriteLength(SSLHandle& shp, std::uint32_t length) {
    constexpr std::uint32_t largestCount = std::numeric_limits<int>::max();
    shp.pendingWriteLength = std::min(shp.pendingWriteLength + length, largestCount);
}

int finishWrite(SSLHandle& shp, Waiting waiting) {
    const int code = sendQueued(shp, waiting);
    return code != 0 ? code : static_cast<int>(std::exchange(shp.pendingWriteLength, 0));
}

int writeData(SSLHandle& shp, ZVTASNCBuffer data, Waiting waiting, const RecordSealer& seal) {
    if (!isUsingIoEvents(*shp.connection))
        return writeInSteps(shp, data, waiting, seal);
    sealAll(data, seal);
    oweWriteLength(shp, data.getLength());
    const int result = finishWrite(shp, waiting);
    return result < 0 ? result : static_cast<int>(data.getLength());
}

int preferWriteEvent(const SSLHandle& shp, int code) {
    if (code != Code::wantRead && code != Code::wouldBlock)
        return code;
    const bool isFlightStuck = shp.output.isAwaited && !shp.output.writerInside;
    const bool areKeptDataDue = shp.state == state_Connect && !shp.pendingData.empty();
    return isFlightStuck || areKeptDataDue ? blockedWriteCode(*shp.connection) : code;
}
