/*
 * Moves handshake messages between whole form and fragments, and sorts them into flights. On
 * receipt, store() cuts each fragment down to the bytes that are still missing, storePiece() keeps
 * them by offset, and reassemble() joins them once their number equals the message's length. For
 * sending, decode() loads a message and nextFragment() advances through it. The flight class finds
 * a message's flight from the side and the type, and collects copies until the last message of the
 * flight is present.
 */
#include "codec/dtls/flight.h"

#include <algorithm>

#include "cms/base/trace.h"
#include "codec/numbers.h"

// Before the first accepted fragment there is nothing to contradict, so any type and length agree.
bool DTLSV10HandshakeReadProcessor::agreesWith(const DTLSV10HandshakeFragment& fragment) const {
    return !d_started || (d_type == fragment.msg_type.get() && d_length == fragment.length.get());
}

// Even a piece of one byte takes much memory, so the number of pieces is limited. Bytes that begin the message or continue a piece are always stored,
// so a message always arrives if its fragments come in order.
void DTLSV10HandshakeReadProcessor::storePiece(unsigned offset, ZVTASNCBuffer bytes) {
    constexpr std::size_t mostPieces = 256;
    const auto behind = d_pieces.upper_bound(offset);
    const auto before = behind != d_pieces.begin() ? std::prev(behind) : d_pieces.end();
    if (before != d_pieces.end() && before->first + before->second.getLength() == offset)
        before->second.append(bytes);
    else if (offset == 0 || d_pieces.size() < mostPieces)
        d_pieces.emplace_hint(behind, offset, ZVTFastBuffer(bytes));
    else
        return;
    d_stored += bytes.getLength();
}

void DTLSV10HandshakeReadProcessor::store(const DTLSV10HandshakeFragment& fragment) {
    const ZVTASNCBuffer bytes = fragment.body.value;
    const unsigned total = fragment.length.get();
    const unsigned begin = fragment.fragment_offset.get();
    const unsigned end = begin + bytes.getLength();  // cannot overflow: both have 24 bits
    // An empty fragment is accepted only for an empty message. It stores no bytes but sets
    // d_started, which is enough for reassemble() to succeed with length 0.
    if (end > total || (bytes.empty() && total != 0) || !agreesWith(fragment))
        return;
    d_started = true;
    d_type = fragment.msg_type.get();
    d_length = total;

    // Keep only the parts that fill gaps.
    auto next = d_pieces.upper_bound(begin);
    unsigned from = begin;
    if (next != d_pieces.begin()) {
        const auto before = std::prev(next);
        from = std::max(from, before->first + before->second.getLength());
    }
    // Walks over the gaps between begin and end; bytes stored earlier win over repeated ones.
    // Example: 0 to 9 and 20 to 29 are stored and a fragment brings 5 to 24. Then from starts at
    // 10, to is 20, ten bytes are taken from position 5 of the fragment, and from jumps to 30,
    // which ends the loop. Inserting into the map leaves the iterator next valid.
    while (from < end) {
        const unsigned to = next != d_pieces.end() ? std::min(end, next->first) : end;
        if (from < to)
            storePiece(from, bytes.sub(from - begin, to - from));
        if (next == d_pieces.end())
            break;
        from = next->first + next->second.getLength();
        ++next;
    }
}

bool DTLSV10HandshakeReadProcessor::reassemble() {
    // The pieces do not overlap and lie within the message, so equal counts mean that no gap is
    // left.
    if (!d_started || d_stored != d_length)
        return false;
    ZVTFastBuffer whole;
    whole.reserve(d_length);
    for (const auto& [offset, bytes] : d_pieces)
        whole.append(bytes);
    // The result gets the header of an unfragmented message; setBody() supplies both lengths. The
    // sequence number is the expected one, as store() does not look at that of the fragments.
    msg_type.set(d_type);
    message_seq.set(d_expectedMessageSeq);
    fragment_offset.set(0);
    setBody(std::move(whole));
    return true;
}

void DTLSV10HandshakeWriteProcessor::setRecordFragmentSize(unsigned recordPayload) {
    // Room is left for the 12 header bytes: 1400 gives 1388. With 12 or less the size is 1, so
    // that nextFragment() still advances.
    d_maxFragmentBody = recordPayload > headerSize ? recordPayload - headerSize : 1;
}

void DTLSV10HandshakeWriteProcessor::decode(zvtsslData& data) {
    DTLSV10Handshake::decode(data);
    d_offset = 0;
    // Also false for an empty message, which must still be sent as one fragment without content.
    d_isDone = false;
}

ZVTFastBuffer DTLSV10HandshakeWriteProcessor::nextFragment() {
    const ZVTASNCBuffer whole = body.value;
    // A body of 3000 bytes with a limit of 1388 gives 1388, 1388 and 224. The length field keeps
    // the total in each fragment, while encode() computes the fragment's own length.
    const unsigned size = std::min(d_maxFragmentBody, whole.getLength() - d_offset);
    DTLSV10HandshakeFragment fragment;
    fragment.msg_type = msg_type;
    fragment.length = length;
    fragment.message_seq = message_seq;
    fragment.fragment_offset.set(d_offset);
    fragment.body.setValue(whole.sub(d_offset, size));

    zvtsslData encoded;
    fragment.encode(encoded);
    d_offset += size;
    d_isDone = d_offset == whole.getLength();
    return encoded.takeBuffer();
}

namespace {
using namespace HandshakeType;

// Which messages belong to which flight. A ClientHello with a cookie belongs to flight 3, a ChangeCipherSpec to the flight of the Finished.
struct FlightRow {
    bool fromServer;
    unsigned flight;
    std::initializer_list<unsigned> types;
};
const FlightRow flightTable[] = {
    {false, 1, {clientHello}},
    {true, 2, {helloVerifyRequest}},
    {true, 4, {serverHello, certificate, serverKeyExchange, certificateRequest, serverHelloDone}},
    {false, 5, {certificate, certificateVerify, clientKeyExchange, finished}},
    {true, 6, {finished}},
};

// Decodes the whole hello, so an invalid one throws.
bool hasCookie(const DTLSV10Handshake& message) {
    zvtsslData body(message.body.value);
    DTLSV10ClientHello hello;
    hello.decode(body);
    return !hello.cookie.value.empty();
}

bool isHandshakeOf(const zvtsslDissector& message, unsigned type) {
    const auto* handshake = dynamic_cast<const DTLSV10Handshake*>(&message);
    return handshake != nullptr && handshake->msg_type.get() == type;
}
}  // namespace

unsigned DTLSV10HandshakeFlight::flightOfMessage(const zvtsslDissector& message) const {
    const auto* handshake = dynamic_cast<const DTLSV10Handshake*>(&message);
    // Anything that is not a handshake message counts as Finished, which puts a ChangeCipherSpec
    // into that flight. It also means that handshake is not null where the type is clientHello
    // below.
    const unsigned type = handshake != nullptr ? handshake->msg_type.get() : unsigned{finished};
    for (const FlightRow& row : flightTable) {
        if (row.fromServer == d_isServer && std::ranges::count(row.types, type) != 0)
            return type == clientHello && hasCookie(*handshake) ? 3 : row.flight;
    }
    throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_NO_FLIGHT, "not a flight message - internal error");
}

// A message of another flight of this side is only traced; one without a flight makes
// flightOfMessage() throw.
void DTLSV10HandshakeFlight::addMessage(const zvtsslDissector& message) {
    if (flightOfMessage(message) != d_flight)
        traceMessage("Not this flight ... previous?", ZVTTraceMask::failure);
    else if (const auto* handshake = dynamic_cast<const DTLSV10Handshake*>(&message))
        d_current.push_back(std::make_unique<DTLSV10Handshake>(*handshake));
    else if (const auto* change = dynamic_cast<const DTLSV10ChangeCipherSpec*>(&message))
        d_current.push_back(std::make_unique<DTLSV10ChangeCipherSpec>(*change));
}

bool DTLSV10HandshakeFlight::isReadyToSend() const {
    constexpr unsigned lastOfFlights[] = {clientHello, helloVerifyRequest, serverHelloDone, finished};
    // Only the last message is examined, so messages must be added in sending order. A
    // ChangeCipherSpec at the end means that Finished is still to come.
    return !d_current.empty() && std::ranges::any_of(lastOfFlights, [this](unsigned type) { return isHandshakeOf(*d_current.back(), type); });
}

void DTLSV10HandshakeFlight::setFlight(unsigned flight) {
    // Even flights belong to the server, odd ones to the client.
    if (flight < 1 || flight > 6 || (flight % 2 == 0) != d_isServer)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "bad setting");
    d_flight = flight;
}

void DTLSV10HandshakeFlight::nextFlight() {
    // The flight kept until now is destroyed, and with it the objects that previousAt() referred
    // to.
    d_previous = std::exchange(d_current, {});
    d_flight += 2;
}
