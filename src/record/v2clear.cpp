/*
 * Frames messages as unprotected SSL 2.0 records and queues them for sending; an error is also
 * sent at once.
 */
#include "record/v2clear.h"

#include "codec/tls/sslv2.h"
#include "record/sending.h"

ZVTFastBuffer makeClearV2Record(ZVTASNCBuffer message) {
    const unsigned length = message.getLength();
    // The two bytes share the length: 300 gives 1 beside the header bit, then 44. It must stay
    // below 32768 to leave that bit alone.
    const std::uint8_t header[] = {static_cast<std::uint8_t>(SSLV2Number::shortHeaderBit | length >> 8), static_cast<std::uint8_t>(length)};
    ZVTFastBuffer record(sizeof header, header);
    record.append(message);
    return record;
}

void queueClearV2Message(SSLHandle& shp, ZVTASNCBuffer message) {
    shp.output.append(makeClearV2Record(message));
    ++shp.write.sequence;
}

int sendV2Error(SSLHandle& shp, SSLV2ErrorCode::Value code) {
    SSLV2Error error;
    error.code.set(code);
    zvtsslData message;
    error.encode(message);
    queueClearV2Message(shp, message.getBuffer());
    return sendQueued(shp, Waiting::asSet);
}
