#pragma once

#include "state/handle.h"

// The right to take records from the peer. Reads need it, and so does a write or an operation while it continues a handshake: the connection lock is
// free during socket calls, and two threads would fill the same buffers.
//
// Only a read waits for its turn. Writes and operations check first, and leave the handshake to a read that is inside or waiting.
class ReadingTurn {
public:
    static bool isFree(const SSLHandle& shp) { return !shp.readerInside && !shp.readAwaitingTurn; }
    // True in a callback of the thread that has the turn, which would wait for itself.
    static bool isOfThisThread(const SSLHandle& shp) { return shp.readerInside == zvtThread::current(); }

    explicit ReadingTurn(SSLHandle& shp);  // throws ZVT_INVALID_HANDLE if the wait would never end, or if the connection is being closed
    ~ReadingTurn();
    ReadingTurn(const ReadingTurn&) = delete;
    ReadingTurn& operator=(const ReadingTurn&) = delete;

private:
    SSLHandle& d_shp;
};
