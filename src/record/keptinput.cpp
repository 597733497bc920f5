#include "record/keptinput.h"

#include <algorithm>

#include "codec/numbers.h"
#include "record/socketio.h"

bool hasRoomForInput(const SSLHandle& shp) {
    // A client needs much room: the server goes on sending until it has read the client's hello, so all that the sockets can hold may come before its
    // answer. A server needs little, because it may write again as soon as a client sends on (see areDataHeldBack), and it has many clients.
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
    // Removes data that has been read; otherwise a peer that never ends its handshake could fill the memory. Not done for each record, because it
    // moves all remaining data.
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
    noteChange(*shp.connection);  // a write may be waiting for this room
    return static_cast<int>(count);
}
