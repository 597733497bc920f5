#include "record/readingturn.h"

#include "codec/exceptions.h"
#include "record/socketio.h"
#include "record/turnwaiter.h"

ReadingTurn::ReadingTurn(SSLHandle& shp) : d_shp(shp) {
    while (!isFree(shp)) {
        if (shp.readerThread == std::this_thread::get_id())
            throwError<ZVTSSLException>(ZVT_INVALID_HANDLE, "handle busy");
        const TurnWaiter waiter;
        const ConnectionLockFreed freed(*shp.connection);
        shp.readerInside.wait(true);
    }
    shp.readerThread = std::this_thread::get_id();
    shp.readerInside.store(true, std::memory_order_release);
}

ReadingTurn::~ReadingTurn() {
    d_shp.readerInside.store(false, std::memory_order_release);
    if (TurnWaiter::isAny())
        d_shp.readerInside.notify_all();
}
