/*
 * Puts handshake bodies into messages and takes them out again, so that callers handle just the
 * bytes. The two readers differ in one call, which either gets or peeks the message; both then go
 * through the same helper, which dumps the body to the trace and moves it out. A send that yields
 * 0 is turned into the code for a closed peer, so callers can test the sign.
 */
#include "handshake/messages.h"

#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "codec/codes.h"
#include "codec/tls/handshake.h"
#include "record/codes.h"

namespace {

zvtsslData getBody(SSLV3Handshake& message, const char* traceName) {
    traceMessage(
        [&](std::ostream& out) {
            out << traceName << ": ";
            zvtsslData::display(out, 0, "HEX", message.hs_body.value);
        },
        ZVTTraceMask::dump);
    // The move must follow the dump, which would otherwise print a moved-from value.
    return zvtsslData(std::move(message.hs_body.value));
}

}  // namespace

int sendMessage(SSLV3Protocol& protocol, std::uint8_t type, ZVTFastBuffer body) {
    SSLV3Handshake message(type, std::move(body));
    const int result = protocol.SendHandshake(message);
    return result != 0 ? result : Code::Engine::peerClosed;
}

zvtsslData takeBody(SSLV3Protocol& protocol, const char* traceName) {
    SSLV3Handshake message;
    protocol.GetHandshakeFromSHP(message);
    return getBody(message, traceName);
}

zvtsslData peekBody(SSLV3Protocol& protocol, const char* traceName) {
    SSLV3Handshake message;
    protocol.PeekHandshakeFromSHP(message);
    return getBody(message, traceName);
}

void takeMessage(SSLV3Protocol& protocol) {
    SSLV3Handshake message;
    protocol.GetHandshakeFromSHP(message);
}

void traceBytes(const char* title, ZVTASNCBuffer bytes) {
    traceMessage([&](std::ostream& out) { out << title << ZVTUtility::hexdump(bytes); }, ZVTTraceMask::dump);
}
