// Heartbeats (RFC 6520). No connection negotiates them; the messages serve tests.

#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/numbers.h"
#include "handshake/versions.h"

namespace {

enum HeartBeatType : std::uint32_t { request = 1, response = 2 };
constexpr unsigned payloadSize = 32, paddingSize = 16;

}  // namespace

int TLSV10Protocol::SendHeartBeat(SSLV3HeartBeat& message) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "TLSV10Protocol::SendHeartBeat");
    if (message.type.get() == response)
        message.padding.setValue(ZVTKRYUtility::generateRandomData(paddingSize));
    zvtsslData encoded;
    message.encode(encoded);
    return SSL_Write(encoded.getBuffer().getValue(), static_cast<int>(encoded.getLength()), ContentType::heartbeat);
}

int TLSV10Protocol::SendHeartBeat() {
    SSLV3HeartBeat message;
    message.type.set(request);
    message.payload.setValue(ZVTFastBuffer(payloadSize, ZVTString(payloadSize, 'a').data()));
    message.padding.setValue(ZVTKRYUtility::generateRandomData(paddingSize));
    return SendHeartBeat(message);
}
