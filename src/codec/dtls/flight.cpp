#include "codec/dtls/flight.h"

#include <algorithm>

#include "cms/base/trace.h"
#include "codec/numbers.h"

void DTLSV10HandshakeReadProcessor::clear() {
    d_pieces.clear();
    d_stored = 0;
    d_started = false;
    d_isComplete = false;
}

void DTLSV10HandshakeReadProcessor::encode(zvtsslData& data) {
    clear();
    DTLSV10Handshake::encode(data);
}

bool DTLSV10HandshakeReadProcessor::agreesWith(const DTLSV10HandshakeFragment& fragment) const {
    return !d_started || (d_type == fragment.msg_type.get() && d_length == fragment.length.get());
}

// A piece costs far more memory than one byte, so there are only so many. What continues the start always finds room.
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
    const unsigned end = begin + bytes.getLength();  // both have 24 bits
    if (end > total || (bytes.empty() && total != 0) || !agreesWith(fragment))
        return;
    d_started = true;
    d_type = fragment.msg_type.get();
    d_length = total;

    // Keep only what fills a gap.
    auto next = d_pieces.upper_bound(begin);
    unsigned from = begin;
    if (next != d_pieces.begin()) {
        const auto before = std::prev(next);
        from = std::max(from, before->first + before->second.getLength());
    }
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
    if (d_isComplete)
        return true;
    if (!d_started || d_stored != d_length)
        return false;
    d_isComplete = true;
    ZVTFastBuffer whole;
    whole.reserve(d_length);
    for (const auto& [offset, bytes] : d_pieces)
        whole.append(bytes);
    msg_type.set(d_type);
    message_seq.set(d_expectedMessageSeq);
    fragment_offset.set(0);
    setBody(std::move(whole));
    return true;
}

bool DTLSV10HandshakeReadProcessor::addRecord(const DTLSV10Record& record) {
    DTLSV10HandshakeDissector fragments;
    fragments.decode(record);
    bool later = false;
    for (unsigned i = 0; i < fragments.count(); ++i) {
        const unsigned sequence = fragments.at(i).message_seq.get();
        if (sequence == d_expectedMessageSeq)
            store(fragments.at(i));
        else if (sequence > d_expectedMessageSeq)
            later = true;
    }
    const bool complete = reassemble();
    if (later)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_PUSHBACK, "Push back");
    return complete;
}

void DTLSV10HandshakeWriteProcessor::setRecordFragmentSize(unsigned recordPayload) {
    d_maxFragmentBody = recordPayload > headerSize ? recordPayload - headerSize : 1;
}

void DTLSV10HandshakeWriteProcessor::decode(zvtsslData& data) {
    DTLSV10Handshake::decode(data);
    d_offset = 0;
    d_isDone = false;
}

void DTLSV10HandshakeWriteProcessor::nextFragment(DTLSV10Record& record) {
    if (d_isDone)
        return;
    const ZVTASNCBuffer whole = body.value;
    const unsigned size = std::min(d_maxFragmentBody, whole.getLength() - d_offset);
    DTLSV10HandshakeFragment fragment;
    fragment.msg_type = msg_type;
    fragment.length = length;
    fragment.message_seq = message_seq;
    fragment.fragment_offset.set(d_offset);
    fragment.body.setValue(whole.sub(d_offset, size));

    zvtsslData encoded;
    fragment.encode(encoded);
    record.contentType.set(ContentType::handshake);
    record.length.set(encoded.getLength());
    record.fragment.setValue(encoded.takeBuffer());
    d_offset += size;
    d_isDone = d_offset == whole.getLength();
}

namespace {
using namespace HandshakeType;

// Which messages make up which flight. Rows are tried in order, so a ClientHello is of flight 1 or 3 by its cookie.
struct FlightRow {
    bool abbreviated, fromServer;
    unsigned flight;
    std::initializer_list<unsigned> types;
};
const FlightRow flightTable[] = {
    {false, true, 2, {helloVerifyRequest}},
    {false, true, 4, {serverHello, certificate, serverKeyExchange, certificateRequest, serverHelloDone}},
    {false, true, 6, {finished}},
    {false, false, 1, {clientHello}},
    {false, false, 5, {certificate, certificateVerify, clientKeyExchange, finished}},
    {true, true, 102, {serverHello, finished}},
    {true, false, 101, {clientHello}},
    {true, false, 103, {finished}},
};

unsigned changeCipherSpecFlight(bool abbreviated, bool fromServer) {
    if (abbreviated)
        return fromServer ? 102 : 103;
    return fromServer ? 6 : 5;
}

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

DTLSV10HandshakeFlight::DTLSV10HandshakeFlight(bool isServer, bool isWrite, bool abbreviated)
    : d_isServer(isServer), d_isWrite(isWrite), d_abbreviated(abbreviated), d_serverFlights(isServer == isWrite), d_flight(d_serverFlights ? 2 : 1) {}

unsigned DTLSV10HandshakeFlight::flightOfMessage(const zvtsslDissector& message) const {
    const auto* handshake = dynamic_cast<const DTLSV10Handshake*>(&message);
    if (handshake == nullptr)
        return changeCipherSpecFlight(d_abbreviated, d_serverFlights);
    for (const FlightRow& row : flightTable) {
        if (row.abbreviated != d_abbreviated || row.fromServer != d_serverFlights || std::ranges::count(row.types, handshake->msg_type.get()) == 0)
            continue;
        return row.flight == 1 && hasCookie(*handshake) ? 3 : row.flight;
    }
    throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_NO_FLIGHT, "not a flight message - internal error");
}

bool DTLSV10HandshakeFlight::addMessage(const zvtsslDissector& message) {
    if (flightOfMessage(message) != d_flight) {
        traceMessage("Not this flight ... previous?", ZVTTraceMask::failure);
        return true;
    }
    if (const auto* handshake = dynamic_cast<const DTLSV10Handshake*>(&message))
        d_current.push_back(std::make_unique<DTLSV10Handshake>(*handshake));
    else if (const auto* change = dynamic_cast<const DTLSV10ChangeCipherSpec*>(&message))
        d_current.push_back(std::make_unique<DTLSV10ChangeCipherSpec>(*change));
    return true;
}

bool DTLSV10HandshakeFlight::isReadyToSend() const {
    if (d_current.empty())
        return false;
    switch (d_flight) {
        case 1:
        case 2:
        case 3:
        case 101:
            return count() == 1;
        case 4:
            return d_isWrite && isHandshakeOf(*d_current.back(), serverHelloDone);
        case 5:
            return d_isWrite && isHandshakeOf(*d_current.back(), finished);
        case 6:
        case 103:
            return count() == 2;
        case 102:
            return count() == 3;
        default:
            return false;
    }
}

void DTLSV10HandshakeFlight::setFlight(unsigned flight) {
    if (d_abbreviated)
        return;
    if (flight < 1 || flight > 6 || (flight % 2 == 0) != d_isServer)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "bad setting");
    d_flight = flight;
}

void DTLSV10HandshakeFlight::nextFlight() {
    saveCurrentAsPrevious();
    d_flight += 2;
}

void DTLSV10HandshakeFlight::reset() {
    clearPrevious();
    clearCurrent();
}

void DTLSV10HandshakeFlight::saveCurrentAsPrevious() {
    d_previous = std::move(d_current);
    d_current.clear();
}

void DTLSV10HandshakeFlight::restorePrevious() {
    d_current = std::move(d_previous);
    d_previous.clear();
}
