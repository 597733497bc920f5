#include "record/keptinput.h"

#include <algorithm>

#include "codec/numbers.h"
#include "record/socketio.h"

bool hasRoomForInput(const SSLHandle& shp) {
    // A server sends on until it has read this side's hello: all that the sockets hold can stand before its answer. A client that does so holds up no
    // write for long, and a server has many of them.
    const std::uint32_t most = shp.isServer ? 256 * 1024 : 16 * 1024 * 1024;
    return shp.keptInput.getRemaining() < most;
}

std::uint32_t countDataAtHand(const SSLHandle& shp) {
    const bool isData = shp.recordHeader[0] == ContentType::applicationData;
    return isData && !shp.recordHeaderPresent ? shp.recordLength : 0;
}

void keepInput(SSLHandle& shp) {
    const std::uint32_t count = countDataAtHand(shp);
    if (count == 0)
        return;
    shp.keptInput.setSensitiveData();
    // Else a peer that never ends its handshake fills the memory with what has been read. Not for each record: all that remains moves up.
    if (shp.keptInput.getPosition() > shp.keptInput.getRemaining())
        shp.keptInput.crop(shp.keptInput.getPosition());
    shp.keptInput.append(count, shp.recordData);
    shp.recordLength = 0;
}

int takeKeptInput(SSLHandle& shp, std::span<std::uint8_t> buffer, bool peek) {
    const unsigned count = std::min(shp.keptInput.getRemaining(), static_cast<unsigned>(buffer.size()));
    std::copy_n(shp.keptInput.getBoundsCheckedPointer(count), count, buffer.begin());
    if (peek)
        return static_cast<int>(count);
    shp.keptInput.advance(count);
    if (shp.keptInput.getRemaining() == 0)
        shp.keptInput = {};
    noteChange(*shp.connection);  // a write may wait for the room
    return static_cast<int>(count);
}
