#include "dtls/recordreader.h"

#include <algorithm>

#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "dtls/recordheader.h"
#include "dtls/versions.h"
#include "record/codes.h"
#include "record/limits.h"
#include "record/protection.h"
#include "record/recordread.h"
#include "state/connection.h"
#include "state/environment/records.h"

namespace {

constexpr unsigned largestPlaintext = 16384, largestExpansion = 2048;
constexpr unsigned largestRecord = dtlsRecordHeaderSize + largestPlaintext + largestExpansion;

ZVTASNCBuffer viewOf(std::span<const std::uint8_t> bytes) {
    return {bytes.data(), static_cast<unsigned>(bytes.size())};
}

}  // namespace

DTLSRecordReader::DTLSRecordReader(SSLHandle& handle) : d_shp(handle), d_isStream(isStreamMode(handle)) {}

// The lock is free during the callback, but no other thread reads or runs a handshake meanwhile, so the buffer stays where it is.
Transported DTLSRecordReader::fillInput(unsigned from, unsigned to) {
    const std::uint32_t used = d_shp.readBufferUsed;
    GetReadBuf(d_shp, largestRecord);  // this side's path MTU says nothing about the peer's
    const Transported read = callDatagramRead(d_shp, d_shp.readBuffer.span().subspan(from, to - from));
    d_shp.readBufferUsed = std::max(used, from + read.count);
    return read;
}

int DTLSRecordReader::readDatagram() {
    d_hasMetForgery = false;
    if (d_isStream)
        return readFromStream();
    const Transported read = fillInput(0, largestRecord);
    d_rest = d_shp.readBuffer.span().first(read.count);
    return read.getCode();
}

// Treats one record as a datagram, and reads nothing beyond it.
int DTLSRecordReader::readFromStream() {
    for (unsigned size; d_inputLength < (size = getAnnouncedSize({d_shp.readBuffer.getValue(), d_inputLength}));) {
        if (size > largestRecord)
            throwRecord(Code::Engine::badMessage, "record too long", Alert::recordOverflow);
        const Transported read = fillInput(d_inputLength, size);
        if (read.outcome != Transported::moved)
            return read.getCode();
        d_inputLength += read.count;
    }
    d_rest = d_shp.readBuffer.span().first(std::exchange(d_inputLength, 0));
    return 0;
}

void DTLSRecordReader::IncrementReadEpoch() {
    d_isKeyed = true;
    releaseHeldRecords();
}

void DTLSRecordReader::takeHeldRecords() {
    ZVTFastBuffer input;
    input.setSensitiveData();
    for (const ZVTBuffer& record : std::exchange(d_held, {}))
        input.append(record);
    input.append(viewOf(d_rest));
    d_shp.readBuffer = std::move(input);
    d_shp.readBufferUsed = d_shp.readBuffer.getLength();
    d_rest = d_shp.readBuffer.span();
}

std::span<std::uint8_t> DTLSRecordReader::cutRecord() {
    if (std::exchange(d_isHoldOver, false) && !d_held.empty())
        takeHeldRecords();
    if (d_rest.empty())
        return {};
    const std::span<std::uint8_t> rest = std::exchange(d_rest, {});
    const unsigned size = getAnnouncedSize(viewOf(rest));
    if (size > rest.size()) {
        traceMessage("Error == ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE - MTU too small?");
        return {};
    }
    if (rest.front() != ContentType::applicationData)
        traceMessage([&](std::ostream& out) { out << "Data Read: " << size << " bytes\n"
                                                  << ZVTUtility::hexdump(viewOf(rest.first(size))); },
                     ZVTTraceMask::dump);
    d_rest = rest.subspan(size);
    return rest.first(size);
}

std::optional<ArrivedRecord> DTLSRecordReader::nextRecord() {
    for (std::span<std::uint8_t> record; !(record = cutRecord()).empty();) {
        const RecordInfo info = readRecordHeader(viewOf(record));
        const std::span<std::uint8_t> body = record.subspan(dtlsRecordHeaderSize);
        if (complementOf(info.version).major != versionDTLS10.major || getRecordEpoch(info) > Epoch::keyed)
            traceMessage("update miss - ignored");
        else if (getRecordEpoch(info) == Epoch::plain)
            return ArrivedRecord{info.type, false, getRecordNumber(info), body};
        else if (!d_isKeyed || (info.type == ContentType::applicationData && d_shp.state != state_Connect))
            holdRecord(viewOf(record));
        else if (const std::optional<ArrivedRecord> opened = openRecord(info, body))
            return opened;
    }
    return std::nullopt;
}

// If there is no room, the record counts as lost on the way. A server holds none for a client whose address may be forged: at that point, an honest
// client has no keys yet.
void DTLSRecordReader::holdRecord(ZVTASNCBuffer record) {
    if (d_shp.isServer && d_shp.state == state_Initial)
        return;
    std::size_t size = record.getLength();
    for (const ZVTBuffer& held : d_held)
        size += held.getLength();
    if (d_held.size() < zvtsslSlidingWindow::size && size <= static_cast<std::size_t>(d_shp.connection->environment->records->maxSslMessageSize))
        d_held.emplace_back(record);
}

std::optional<ArrivedRecord> DTLSRecordReader::openRecord(const RecordInfo& info, std::span<std::uint8_t> body) {
    const std::uint64_t number = getRecordNumber(info);
    std::span<std::uint8_t> text;
    try {
        constexpr bool strictPadding = true;  // all versions of DTLS prescribe the bytes of the padding
        text = openFragment(d_shp.read, info, body, strictPadding);
    } catch (const ZVTSSLException&) {  // an attacker must not learn whether length, padding or MAC was wrong
        d_hasMetForgery = true;
        return std::nullopt;
    }
    if (text.size() > largestPlaintext || !d_window.update(number)) {
        traceMessage("zvtDTLSSlidingWindow:update miss?", ZVTTraceMask::failure);
        traceMessage("update miss - ignored");
        return std::nullopt;
    }
    // The limits on a key apply to all records that the peer has sealed, even lost ones, so the record's own number is used. Only now is it certain
    // that the number is not forged.
    d_shp.read.sequence = number;
    CipherHighwaterCallback(d_shp, d_shp.read);
    TDEAHighwaterCheck(d_shp, d_shp.read, static_cast<std::uint32_t>(body.size()));
    return ArrivedRecord{info.type, true, number, text};
}
