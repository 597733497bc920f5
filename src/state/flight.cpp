/*
 * Decides when the handshake messages collected for one flight are complete and can be sent.
 * examineMessage notes the type of the last handshake message, isReadyToSend compares it with the
 * type that ends the current flight, and nextFlight then moves on by two, because clients count
 * odd flights and servers even ones. A resumed session adds 100 to the number.
 */
#include "state/flight.h"

#include <algorithm>
#include <iterator>

#include "codec/numbers.h"
#include "state/handle.h"
#include "state/states.h"

namespace {

// The message that completes a flight.
struct LastMessage {
    std::uint32_t flight;
    std::uint32_t type;
};
constexpr LastMessage lastMessages[] = {{1, HandshakeType::clientHello}, {2, HandshakeType::serverHelloDone}, {3, HandshakeType::finished},
                                        {4, HandshakeType::finished},    {101, HandshakeType::clientHello},   {102, HandshakeType::finished},
                                        {103, HandshakeType::finished}};

// After the last flight of each side, there is nothing left to wait for.
struct End {
    bool server;
    bool resumed;
    std::uint32_t reached, flight;
};
constexpr End ends[] = {{true, false, 6, 6}, {true, true, 104, 104}, {false, false, 6, 5}, {false, true, 105, 105}};

}  // namespace

TLSV10HandshakeFlight::TLSV10HandshakeFlight(SSLHandle* handle) : d_handle(handle) {
    reset();
}

void TLSV10HandshakeFlight::reset() {
    d_flight = d_handle->isServer ? 2 : 1;
    d_state = d_handle->isServer ? state_Collecting : state_FirstFlight;
    d_lastMessageType = 0;
    d_collected.clear();
}

void TLSV10HandshakeFlight::nextFlight() {
    d_flight += 2;
    d_lastMessageType = 0;
    d_state = state_Collecting;
    // The four rows cover both sides with new and resumed sessions, so the search always finds one
    // and the dereference needs no check. A resumed client goes through 101 and 103 and is done at
    // 105.
    const End& end = *std::find_if(std::begin(ends), std::end(ends),
                                   [this](const End& row) { return row.server == d_handle->isServer && row.resumed == (d_flight > 100); });
    if (d_flight >= end.reached) {
        d_flight = end.flight;
        d_state = state_Done;
    }
}

bool TLSV10HandshakeFlight::isReadyToSend() {
    if (d_state == state_Ready || d_state == state_Done)
        return true;
    // Whether a session is resumed becomes known only while the first flights are created.
    if (d_flight % 100 <= 2)
        d_flight = d_flight % 100 + (d_handle->session->newSession ? 0 : 100);
    const auto last =
        std::find_if(std::begin(lastMessages), std::end(lastMessages), [this](const LastMessage& row) { return row.flight == d_flight; });
    if (last == std::end(lastMessages) || last->type != d_lastMessageType)
        return false;
    d_state = state_Ready;
    return true;
}

void TLSV10HandshakeFlight::examineMessage(ZVTASNCBuffer bytes, std::uint8_t type) {
    // An alert makes the flight ready at once, even if messages are still lacking. The warning
    // that there is no certificate is the exception and leaves the state alone.
    if (type == ContentType::alert && bytes.getLength() >= 2 && !(bytes[0] == Alert::warning && bytes[1] == Alert::noCertificate))
        d_state = state_Ready;
    if (type != ContentType::handshake)
        return;
    // A message starts with a type byte and a three-byte length: length bytes 0, 1, 4 mean 260 and
    // move the position by 264. The condition keeps the four header bytes within the buffer.
    for (unsigned position = 0; position + 4 <= bytes.getLength();) {
        d_lastMessageType = bytes[position];
        position += 4 + (bytes[position + 1] << 16 | bytes[position + 2] << 8 | bytes[position + 3]);
    }
}
