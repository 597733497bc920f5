/*
 * Gives one thread at a time the reading side of a handle, from construction to destruction, by
 * way of readerInside.
 */
#include "record/readingturn.h"

#include "codec/exceptions.h"
#include "record/socketio.h"

ReadingTurn::ReadingTurn(SSLHandle& shp) : d_shp(shp) {
    // Tested again after each wait, since another thread may have taken the turn first.
    while (shp.readerInside) {
        shp.readAwaitingTurn = zvtThread::current();
        const bool mayGoOn = !isOfThisThread(shp) && awaitOthers(*shp.connection);
        shp.readAwaitingTurn = {};
        if (!mayGoOn)
            throwError<ZVTSSLException>(ZVT_INVALID_HANDLE, "handle busy");
    }
    shp.readerInside = zvtThread::current();
}

ReadingTurn::~ReadingTurn() {
    d_shp.readerInside = {};
    noteChange(*d_shp.connection);
}
