// Sends heartbeats. Nothing in the library calls this, because no hello agrees to heartbeats. Received ones are refused.

#include "certificate/random.h"
#include "cms/base/trace.h"
#include "codec/numbers.h"
#include "handshake/versions.h"
#include "record/keys.h"

int TLSV10Protocol::SendHeartBeat(SSLV3HeartBeat& message) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV10Protocol::SendHeartBeat");
    // A response gets fresh random padding here, whatever the caller has set. Other types go out
    // with the padding they came with, so a request must already have its own.
    if (message.type.get() == HeartbeatType::response)
        message.padding.setValue(RNG_GenRanBytes(SSLV3HeartBeat::leastPadding, &getAlgorithmFactory(*shp)));
    zvtsslData encoded;
    message.encode(encoded);
    return SSL_Write(encoded.getBuffer().getValue(), static_cast<int>(encoded.getLength()), ContentType::heartbeat);
}

int TLSV10Protocol::SendHeartBeat() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV10Protocol::SendHeartBeat");
    SSLV3HeartBeat request;
    request.type.set(HeartbeatType::request);
    // The string_view leaves the terminating zero of the literal out of the payload.
    request.payload.setValue(ZVTASNCBuffer(std::string_view("aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa")));
    request.padding.setValue(RNG_GenRanBytes(SSLV3HeartBeat::leastPadding, &getAlgorithmFactory(*shp)));
    // The type is request, so the other overload keeps the padding set above and only encodes and
    // writes.
    return SendHeartBeat(request);
}
