#include "dtls/recordreader.h"

#include "cms/base/trace.h"
#include "dtls/numbers.h"
#include "dtls/transport.h"
#include "record/codes.h"
#include "record/limits.h"
#include "record/protection.h"
#include "state/connection.h"
#include "state/environment.h"

namespace {

constexpr unsigned largestPlaintext = 16384, largestExpansion = 2048;
constexpr unsigned largestRecord = DTLSV10Record::headerSize + largestPlaintext + largestExpansion;

// The whole size of the record that begins with these bytes, as far as they tell it.
unsigned getAnnouncedSize(ZVTASNCBuffer begun) {
    constexpr unsigned headerSize = DTLSV10Record::headerSize, lengthSize = 2;
    if (begun.getLength() < headerSize)
        return headerSize;
    return headerSize + (begun[headerSize - lengthSize] << 8 | begun[headerSize - 1]);
}

}  // namespace

DTLSRecordReader::DTLSRecordReader(SSLHandle& handle) : d_shp(handle), d_isStream(isStreamMode(handle)) {
    d_input.resize(largestRecord);  // the own path MTU says nothing about the peer's
}

int DTLSRecordReader::readDatagram() {
    d_hasMetForgery = false;
    if (d_isStream)
        return readFromStream();
    const Transported read = callDatagramRead(d_shp, d_input.span());
    d_datagram.assign(read.count, d_input.getValue());
    return read.getCode();
}

// One record counts as a datagram. Nothing beyond it is asked for.
int DTLSRecordReader::readFromStream() {
    for (unsigned size; d_inputLength < (size = getAnnouncedSize({d_input.getValue(), d_inputLength}));) {
        if (size > largestRecord)
            throwRecord(Code::Engine::badMessage, "record too long", Alert::recordOverflow);
        const Transported read = callDatagramRead(d_shp, d_input.span().subspan(d_inputLength, size - d_inputLength));
        if (read.outcome != Transported::moved)
            return read.getCode();
        d_inputLength += read.count;
    }
    d_datagram.assign(std::exchange(d_inputLength, 0), d_input.getValue());
    return 0;
}

void DTLSRecordReader::IncrementReadEpoch() {
    d_isKeyed = true;
    releaseHeldRecords();
}

bool DTLSRecordReader::loadRecord() {
    if (d_releasedCount != 0) {
        --d_releasedCount;
        d_record = std::move(d_held.front());
        d_held.pop_front();
        return true;
    }
    if (d_datagram.getRemaining() == 0)
        return false;
    try {
        d_record.decode(d_datagram);
        return true;
    } catch (const zvtsslDissectorException&) {
        traceMessage("The rest of the datagram is no record");
        d_datagram.clear();
        return false;
    }
}

std::optional<ArrivedRecord> DTLSRecordReader::nextRecord() {
    while (loadRecord()) {
        const auto type = static_cast<std::uint8_t>(d_record.contentType.get());
        if (d_record.version.dtlsMajor.get() != versionDTLS10.major || d_record.epoch.get() > Epoch::keyed)
            traceMessage("update miss - ignored");
        else if (d_record.epoch.get() == Epoch::plain)
            return ArrivedRecord{type, false, d_record.sequenceNumber.getNumber(), d_record.fragment.value.span()};
        else if (!d_isKeyed || (type == ContentType::applicationData && d_shp.state != state_Connect))
            holdRecord();
        else if (const std::optional<ArrivedRecord> opened = openRecord())
            return opened;
    }
    return std::nullopt;
}

// A record that finds no room is as good as lost on the way.
void DTLSRecordReader::holdRecord() {
    std::size_t size = d_record.length.get();
    for (const DTLSV10Record& held : d_held)
        size += held.length.get();
    if (d_held.size() < windowSize && size <= static_cast<std::size_t>(d_shp.connection->environment->maxSslMessageSize))
        d_held.push_back(d_record);
}

std::optional<ArrivedRecord> DTLSRecordReader::openRecord() {
    const std::uint64_t number = d_record.sequenceNumber.getNumber();
    const auto byteOf = [](const auto& field) { return static_cast<std::uint8_t>(field.get()); };
    const RecordInfo info{
        joinEpochAndNumber(Epoch::keyed, number), byteOf(d_record.contentType), {byteOf(d_record.version.major), byteOf(d_record.version.minor)}};
    ZVTBuffer& body = d_record.fragment.value;
    body.setSensitiveData();
    std::span<std::uint8_t> text;
    try {
        text = openFragment(d_shp.read, info, body.span(), isPaddingStrict(d_shp));
    } catch (const ZVTSSLException&) {  // for its length, its padding or its MAC: all alike
        d_hasMetForgery = true;
        return std::nullopt;
    }
    if (text.size() > largestPlaintext || !d_window.update(number)) {
        traceMessage("update miss - ignored");
        return std::nullopt;
    }
    // The limits on a key count what the peer has sealed, arrived or not. Forgeries must not use them up.
    d_shp.read.sequence = number;
    CipherHighwaterCallback(d_shp, d_shp.read);
    TDEAHighwaterCheck(d_shp, d_shp.read, body.getLength());
    return ArrivedRecord{info.type, true, number, text};
}
