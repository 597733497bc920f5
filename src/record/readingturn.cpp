#include "record/readingturn.h"

#include "codec/exceptions.h"
#include "record/socketio.h"

ReadingTurn::ReadingTurn(SSLHandle& shp) : d_shp(shp) {
    while (shp.readerInside) {
        shp.isReadAwaitingTurn = true;
        const bool mayGoOn = !isOfThisThread(shp) && awaitOthers(*shp.connection);
        shp.isReadAwaitingTurn = false;
        if (!mayGoOn)
            throwError<ZVTSSLException>(ZVT_INVALID_HANDLE, "handle busy");
    }
    shp.readerThread = std::this_thread::get_id();
    shp.readerInside = true;
}

ReadingTurn::~ReadingTurn() {
    d_shp.readerInside = false;
    noteChange(*d_shp.connection);
}
