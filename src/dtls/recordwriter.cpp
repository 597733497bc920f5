// What the datagrams contain. For how they are sent, see sending.cpp.

#include "dtls/recordwriter.h"

#include <algorithm>

#include "cms/base/trace.h"
#include "dtls/recordheader.h"
#include "dtls/transport.h"
#include "dtls/versions.h"
#include "record/codes.h"
#include "record/keys.h"
#include "record/limits.h"
#include "record/protection.h"
#include "state/connection.h"
#include "state/environment/records.h"

namespace {

constexpr int leastPMTU = 17, defaultPMTU = 548, largestPMTU = 16356;

unsigned choosePMTU(const SSLHandle& shp) {
    const int wanted = isStreamMode(shp) ? largestPMTU : shp.connection->settings.dtlsPmtu;
    return static_cast<unsigned>(wanted >= leastPMTU && wanted <= largestPMTU ? wanted : defaultPMTU);
}

// Until the hellos have settled the version, records carry the oldest enabled one, because every peer knows it.
ProtocolVersion getWireVersion(const SSLHandle& shp) {
    return complementOf((shp.enabledProtocols & ProtocolMask::DTLSV10) != 0 ? versionDTLS10 : versionDTLS12);
}

PaddingMode getPaddingMode(const SSLHandle& shp) {
    return {.smart = shp.connection->environment->records->paddingSmart, .longest = shp.connection->environment->records->paddingMax};
}

// The largest number of bytes that the write keys add to a text.
unsigned getExpansion(const SSLHandle& shp) {
    constexpr unsigned longestPadding = 255;
    const PaddingMode padding = getPaddingMode(shp);
    const bool padsLong = shp.write.cipherSpec.Cipher_Type == CipherSpec::block && (padding.smart || padding.longest);
    return shp.session->maxFragmentLength - getRecordPlaintextLimit(shp) + (padsLong ? longestPadding : 0);
}

}  // namespace

DTLSRecordWriter::DTLSRecordWriter(SSLHandle& handle) : d_shp(handle), d_isStream(isStreamMode(handle)), d_flights(handle.isServer) {
    setPMTU(choosePMTU(handle));
}

unsigned DTLSRecordWriter::getEpoch() const {
    return d_plain ? Epoch::keyed : Epoch::plain;
}

Direction& DTLSRecordWriter::getDirection(unsigned epoch) {
    return epoch == getEpoch() ? d_shp.write : *d_plain;
}

void DTLSRecordWriter::IncrementEpochWriteState(Direction plain) {
    d_plain = std::move(plain);
    setPMTU(d_pmtu);
}

// The number comes from a hello that may be forged. It is limited, so that enough numbers remain.
void DTLSRecordWriter::skipToNumber(std::uint64_t number) {
    std::uint64_t& next = getDirection(Epoch::plain).sequence;
    next = std::max(next, std::min<std::uint64_t>(number, UINT32_MAX));
}

void DTLSRecordWriter::setPMTU(unsigned pmtu) {
    d_pmtu = pmtu;
    if (!d_isStream)
        d_shp.connection->settings.dtlsPmtu = static_cast<std::int32_t>(pmtu);
    d_shp.maxRecordPlaintext = getMaxPayload(getEpoch());
}

unsigned DTLSRecordWriter::getMaxPayload(unsigned epoch, unsigned taken) const {
    const unsigned overhead = taken + dtlsRecordHeaderSize + (epoch == Epoch::keyed ? getExpansion(d_shp) : 0);
    const unsigned room = d_pmtu > overhead ? d_pmtu - overhead : 0;
    return d_shp.session ? std::min(room, d_shp.session->maxFragmentLength) : room;
}

void DTLSRecordWriter::appendRecord(ZVTBuffer& datagram, unsigned epoch, std::uint8_t type, ZVTASNCBuffer text) {
    putRecord(datagram, datagram.getLength(), epoch, type, text);
}

// Replaces everything after `start`.
void DTLSRecordWriter::putRecord(ZVTBuffer& datagram, unsigned start, unsigned epoch, std::uint8_t type, ZVTASNCBuffer text) {
    Direction& direction = getDirection(epoch);
    if (direction.sequence > largestRecordNumber)
        throwRecord(Code::sequenceExhausted, "Sequence number exhaustion.");
    const RecordInfo info{joinEpochAndNumber(epoch, CipherHighwaterCallback(d_shp, direction)), type, getWireVersion(d_shp)};
    TDEAHighwaterCheck(d_shp, direction, text.getLength());
    sealFragment(direction, info, text, getPaddingMode(d_shp), start + dtlsRecordHeaderSize, datagram);
    writeRecordHeader(datagram.span().subspan(start), info);
}

void DTLSRecordWriter::queueAlone(Datagram::Kind kind, std::uint8_t type, ZVTASNCBuffer text) {
    ZVTBuffer datagram = OutputQueue::takeSpare();
    putRecord(datagram, 0, getEpoch(), type, text);
    if (d_queue.empty() && d_leaving.bytes.empty()) {  // nearly always the case: it is the next to be sent
        d_leaving.kind = kind;
        d_leaving.bytes = std::move(datagram);
    } else {
        d_queue.push_back({kind, std::move(datagram)});
    }
    if (kind == Datagram::data)
        warnOfLimit(d_shp);
}

// ---- Flights: each datagram holds as many records as fit ----

bool DTLSRecordWriter::addToFlight(const zvtsslDissector& message) {
    d_flights.setFlight(d_flights.flightOfMessage(message));  // the cookie exchange can take more than one round
    d_flights.addMessage(message);
    if (!d_flights.isReadyToSend())
        return false;
    d_flights.nextFlight();
    queueFlight();
    return true;
}

void DTLSRecordWriter::ReSendPreviousHandshakeMessageFlight() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "DTLSV10Protocol::ReSendPreviousHandshakeMessageFlight");
    traceMessage([&](std::ostream& out) {
        out << "isServer: " << d_shp.isServer << "\nReSendPreviousHandshakeMessageFlight: " << d_flights.getFlight() - 2 << "\n"
            << (d_flights.previousCount() != 0 ? "Ready" : "Not Ready");
    });
    queueFlight();
}

void DTLSRecordWriter::forgetFlight() {
    d_flights.clearPrevious();
    withdraw(Datagram::flight);
}

// Returns how much text fits into the last datagram of the queue. Starts a new one if there is less than `least`.
unsigned DTLSRecordWriter::makeRoom(unsigned epoch, unsigned least) {
    if (getMaxPayload(epoch) < least)
        throwRecord(Code::Engine::ioFailed, "The path MTU leaves no room for the handshake");
    if (d_queue.empty() || d_queue.back().kind != Datagram::flight || getMaxPayload(epoch, d_queue.back().bytes.getLength()) < least)
        d_queue.emplace_back();
    return getMaxPayload(epoch, d_queue.back().bytes.getLength());
}

void DTLSRecordWriter::queueMessage(unsigned epoch, zvtsslDissector& message) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "DTLSHandle::SendHandshakeFlight");
    zvtsslData encoded;
    message.encode(encoded);
    encoded.rewind();
    if (dynamic_cast<const DTLSV10ChangeCipherSpec*>(&message) != nullptr) {
        makeRoom(epoch, encoded.getLength());
        appendRecord(d_queue.back().bytes, epoch, ContentType::changeCipherSpec, encoded.getBuffer());
        return;
    }
    // A message that fits into a datagram is not split: OpenSSL's DTLSv1_listen accepts hellos only in one piece.
    const bool fitsWhole = encoded.getLength() <= getMaxPayload(epoch);
    const unsigned least = fitsWhole ? encoded.getLength() : DTLSV10HandshakeFragment::headerSize + 1;
    DTLSV10HandshakeWriteProcessor cutter(least);
    cutter.decode(encoded);
    while (!cutter.isDone()) {
        cutter.setRecordFragmentSize(makeRoom(epoch, least));
        appendRecord(d_queue.back().bytes, epoch, ContentType::handshake, cutter.nextFragment());
    }
}

void DTLSRecordWriter::queueFlight() {
    withdraw(Datagram::flight);
    unsigned epoch = Epoch::plain;
    try {
        for (unsigned i = 0; i < d_flights.previousCount(); ++i) {
            zvtsslDissector& message = d_flights.previousAt(i);
            queueMessage(epoch, message);
            if (dynamic_cast<const DTLSV10ChangeCipherSpec*>(&message) != nullptr)
                epoch = Epoch::keyed;
        }
    } catch (...) {
        withdraw(Datagram::flight);  // an alert may follow, but no incomplete flight
        throw;
    }
}
