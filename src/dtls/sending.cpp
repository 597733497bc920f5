// How the writer's datagrams are sent, and what the application is told about it.

#include <algorithm>

#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "dtls/recordwriter.h"
#include "dtls/transport.h"
#include "record/codes.h"
#include "record/sending.h"
#include "record/writerinside.h"

namespace {

// Tried one after another when a datagram is too large for the path. These are the smallest packets that IPv6, IPv4 hosts and IPv4 links must
// support, without the headers of IP and UDP.
constexpr unsigned commonPMTUs[] = {1232, 548, 40};

}  // namespace

bool DTLSRecordWriter::isQueued(Datagram::Kind kind) const {
    return (!d_leaving.bytes.empty() && d_leaving.kind == kind) || std::ranges::find(d_queue, kind, &Datagram::kind) != d_queue.end();
}

// A datagram cannot be withdrawn if a part of it has been sent, or if a thread is just sending it.
void DTLSRecordWriter::withdraw(Datagram::Kind kind) {
    std::erase_if(d_queue, [kind](const Datagram& datagram) { return datagram.kind == kind; });
    if (!d_leaving.bytes.empty() && d_leaving.kind == kind && d_leftCount == 0 && !d_shp.output.writerInside)
        dropLeaving();
}

void DTLSRecordWriter::dropLeaving() {
    OutputQueue::giveSpare(std::move(d_leaving.bytes));
    d_leftCount = 0;
}

// The path has refused the current datagram.
int DTLSRecordWriter::lowerPMTU() {
    const bool isOfWiderPath = d_leaving.kind == Datagram::data && d_leaving.bytes.getLength() > d_pmtu;
    if (isOfWiderPath) {  // it was queued before the limit was lowered, and says nothing about the new one
        dropLeaving();
        d_wasDataRefused = true;
        return 0;
    }
    const auto* const lower = std::ranges::find_if(commonPMTUs, [this](unsigned pmtu) { return pmtu < d_pmtu; });
    if (d_isStream || lower == std::end(commonPMTUs)) {
        dropLeaving();
        return Code::Engine::ioFailed;
    }
    setPMTU(*lower);
    traceMessage([&](std::ostream& out) { out << "New path MTU: " << d_pmtu; });
    if (d_leaving.kind == Datagram::alert)
        return 0;  // it cannot be split, so it is tried again as it is
    dropLeaving();
    if (d_leaving.kind == Datagram::flight)
        queueFlight();
    else
        d_wasDataRefused = true;
    return 0;
}

int DTLSRecordWriter::sendLeaving() {
    const Transported written = callDatagramWrite(d_shp, d_leaving.bytes.span().subspan(d_leftCount));
    if (written.outcome == Transported::tooLarge)
        return lowerPMTU();
    if (written.outcome == Transported::blocked) {
        if (d_isStream)
            traceMessage("partial write", ZVTTraceMask::failure);
        return written.getCode();
    }
    if (d_leaving.kind != Datagram::data && written.count != 0) {
        const ZVTASNCBuffer bytes = ZVTASNCBuffer(d_leaving.bytes).sub(d_leftCount, written.count);
        traceMessage([&](std::ostream& out) { out << "DTLSRecord::Write() " << written.count << " bytes: " << ZVTUtility::hexdump(bytes); },
                     ZVTTraceMask::dump);
    }
    d_leftCount += written.count;
    const bool isCutShort = written.outcome == Transported::moved && d_leftCount < d_leaving.bytes.getLength();
    if (isCutShort && d_isStream)
        return 0;
    if (d_leaving.kind == Datagram::data)
        d_wasDataRefused = false;  // an earlier datagram that was too large counts as lost on the way
    dropLeaving();
    return isCutShort ? Code::Engine::ioFailed : written.getCode();
}

int DTLSRecordWriter::flush() {
    if (d_shp.output.writerInside)  // at the end of the process, the thread that is sending never comes back
        return ZVTPresence::isEndedHere() ? Code::Engine::ioFailed : Code::wouldBlock;
    const WriterInside inside(d_shp.output, *d_shp.connection);
    while (!d_leaving.bytes.empty() || !d_queue.empty()) {
        if (d_leaving.bytes.empty()) {
            d_leaving = std::move(d_queue.front());
            d_queue.pop_front();
        }
        if (const int code = sendLeaving(); code != 0)
            return code;
    }
    return 0;
}

int DTLSRecordWriter::finishSending() {
    if (!isUsingIoEvents(*d_shp.connection))
        waitForWriter(d_shp);
    const int code = flush();
    return code == Code::wouldBlock ? blockedWriteCode(*d_shp.connection) : code;
}

int DTLSRecordWriter::sendAlone(std::uint8_t type, ZVTASNCBuffer text) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "DTLSHandle::SendHandshakeItem");
    queueAlone(Datagram::alert, type, text);
    const int code = flush();
    return code != 0 ? code : static_cast<int>(text.getLength());
}

int DTLSRecordWriter::finishData() {
    if (const int code = finishSending(); code != 0)
        return code;
    const auto length = static_cast<int>(std::exchange(d_shp.pendingWriteLength, 0));
    return std::exchange(d_wasDataRefused, false) || length == 0 ? Code::badBufferSize : length;
}

// Without events, a write that blocks has sent nothing, and the application may write other data next. The exception is a stream, which may have
// taken a part of the record: then the application has to repeat the same write.
int DTLSRecordWriter::sendDataOrWithdraw(ZVTASNCBuffer data) {
    SealedWrite& begun = d_shp.sealedWrite;
    if (begun.length != 0 && !(describeSealed(data) == begun))
        return Code::badParameter;
    if (begun.length == 0)
        queueAlone(Datagram::data, ContentType::applicationData, data);
    const int code = finishSending();
    const bool isGone = !isQueued(Datagram::data);
    withdraw(Datagram::data);
    begun = isQueued(Datagram::data) ? describeSealed(data) : SealedWrite();
    return isGone && code == Code::wouldBlock ? 0 : code;  // only a reader's answer, queued after the data, is still blocked
}

int DTLSRecordWriter::sendData(ZVTASNCBuffer data) {
    if (data.getLength() > d_shp.maxRecordPlaintext)
        return Code::badBufferSize;
    int code;
    if (isUsingIoEvents(*d_shp.connection)) {
        queueAlone(Datagram::data, ContentType::applicationData, data);
        oweWriteLength(d_shp, data.getLength());
        if ((code = finishSending()) == 0)
            d_shp.pendingWriteLength = 0;
    } else {
        code = sendDataOrWithdraw(data);
    }
    if (code == 0 && std::exchange(d_wasDataRefused, false))
        return Code::wouldBlock;  // repeating the write shows whether it fits the new limit
    return code != 0 ? code : static_cast<int>(data.getLength());
}
