#pragma once

#include "state/handle.h"

// The right to take records from the peer. Reads have it, and so has a write or an operation while it drives a handshake on: the connection
// lock is free during socket calls, and two of them would fill the same buffers.
//
// Only a read waits for its turn. The others ask first, and leave the handshake to a read that is inside or wants to be.
class ReadingTurn {
public:
    static bool isFree(const SSLHandle& shp) { return !shp.readerInside && !shp.readAwaitingTurn; }
    // In a callback of the thread whose turn it is, which would wait for itself.
    static bool isOfThisThread(const SSLHandle& shp) { return shp.readerInside == zvtThread::current(); }

    explicit ReadingTurn(SSLHandle& shp);  // throws ZVT_INVALID_HANDLE in such a callback
    ~ReadingTurn();
    ReadingTurn(const ReadingTurn&) = delete;
    ReadingTurn& operator=(const ReadingTurn&) = delete;

private:
    SSLHandle& d_shp;
};
