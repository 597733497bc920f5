// Processes the records that arrive. Unprotected records can only affect the handshake. When the peer's ChangeCipherSpec has taken effect, they can
// only cause a few repetitions of this side's last flight.

#include <algorithm>

#include "cms/base/trace.h"
#include "dtls/handle.h"
#include "record/codes.h"
#include "record/idlerun.h"

namespace {

constexpr std::uint8_t changeCipherSpecText[] = {1};

zvtsslData streamOf(const ArrivedRecord& record) {
    return zvtsslData(ZVTASNCBuffer(record.text.data(), static_cast<unsigned>(record.text.size())));
}

// Application data is not traced.
void traceContentType(std::uint8_t type) {
    switch (type) {
        case ContentType::changeCipherSpec:
            return traceMessage("case SSLV3Record::change_cipher_spec");
        case ContentType::alert:
            return traceMessage("case SSLV3Record::alert");
        case ContentType::handshake:
            return traceMessage("case SSLV3Record::handshake");
        case ContentType::heartbeat:
            return traceMessage("case SSLV3Record::heartbeat");
        default:
            return;
    }
}

template <class Codec>
bool decodesAs(Codec& codec, const ArrivedRecord& record) {
    zvtsslData text = streamOf(record);
    try {
        codec.decode(text);
        return text.getRemaining() == 0;
    } catch (const zvtsslDissectorException&) {
        traceMessage("A record that does not decode is ignored");
        return false;
    }
}

}  // namespace

int DTLSHandle::ReadMsg() {
    int result = recordLength != 0 ? static_cast<int>(recordLength) : useArrivedRecords();
    for (IdleRun idle; result == 0;) {
        const int code = d_reader.readDatagram();
        if (code != 0 && code != Code::wouldBlock) {
            traceMessage("ReadMsg bad rc", ZVTTraceMask::failure);
            return code;
        }
        if ((result = useArrivedRecords()) != 0)
            return result;

        const bool isPauseDue = code == Code::wouldBlock || idle.growsTooLong();
        if (state == state_Connect) {
            if (isPauseDue || d_reader.hasMetForgery())
                return Code::wouldBlock;
            continue;
        }
        runTimer();
        result = sendQueuedFlight();
        if (result == 0 && isPauseDue && isUsingNonBlockingHandshakes()) {
            traceMessage("ZVTSUITE_EVENT_IO_WANT_READ");
            return Code::wantRead;
        }
    }
    return result;
}

// Returns the length of the current content, 0 if there is none and all records are used up, or a negative code.
int DTLSHandle::useArrivedRecords() {
    for (;;) {
        if (const int code = sendQueuedFlight(); code != 0)
            return code;
        if (const int length = presentHandshakeInput(); length != 0)
            return length;
        const std::optional<ArrivedRecord> record = d_reader.nextRecord();
        if (!record)
            return sendQueuedFlight();
        traceContentType(record->type);
        if (const int result = record->isAuthentic ? takeAuthenticRecord(*record) : takeRecord(*record); result != 0)
            return result;
    }
}

int DTLSHandle::takeRecord(const ArrivedRecord& record) {
    if (record.type == ContentType::handshake && state != state_Connect)
        takeFragments(record);
    if (d_reader.isKeyed())
        return 0;
    if (record.type == ContentType::changeCipherSpec && std::ranges::equal(record.text, changeCipherSpecText)) {
        // A ChangeCipherSpec can overtake the rest of its flight, so it is remembered. But the peer sends it only after it has received a flight of
        // this side, so an earlier one is ignored.
        d_hasChangeCipherSpecCome |= isServer ? !isAwaitingCookie() : state == state_ChangeCipherSpecPending;
        if (!isServer && state != state_ChangeCipherSpecPending)
            traceMessage("GetState() != state_ChangeCipherSpecPending", ZVTTraceMask::failure);
    }
    SSLV3Alert alert;
    return record.type == ContentType::alert && decodesAs(alert, record) ? present(record.type, record.text) : 0;
}

int DTLSHandle::takeAuthenticRecord(const ArrivedRecord& record) {
    switch (record.type) {
        case ContentType::applicationData:
        case ContentType::alert:
            return present(record.type, record.text);  // 0 for an empty one, which is skipped
        case ContentType::handshake:
            takeFragments(record);
            return 0;
        case ContentType::changeCipherSpec:
            return 0;
        default:
            traceMessage(record.type == ContentType::heartbeat ? "heartbeat not enabled" : "unknown record type", ZVTTraceMask::failure);
            return Code::Engine::ioFailed;
    }
}

// Never called: takeAuthenticRecord refuses heartbeats unread.
int DTLSHandle::ProcessHeartBeatMsg() {
    traceMessage("Type:  0");
    return 0;
}

void DTLSHandle::takeFragments(const ArrivedRecord& record) {
    DTLSV10HandshakeDissector fragments;
    if (!decodesAs(fragments, record))
        return;
    for (unsigned i = 0; i < fragments.count(); ++i)
        takeFragment(fragments.at(i), record);
}

void DTLSHandle::takeFragment(const DTLSV10HandshakeFragment& fragment, const ArrivedRecord& record) {
    const unsigned type = fragment.msg_type.get();
    if (state == state_Connect && type != HandshakeType::finished) {
        getProtocol().SendAlert(Alert::warning, Alert::noRenegotiation);
        throwRecord(Code::Engine::wrongState, "DTLS connections are not renegotiated");
    }
    answerRepeat(fragment, record);
    if (state == state_Connect || record.isAuthentic != d_reader.isKeyed())
        return;
    // Until a cookie has been verified, each hello may come from another client, or continue the numbers of another connection. So any number is
    // accepted.
    if (isAwaitingCookie() && type == HandshakeType::clientHello)
        d_inbox.expect(fragment.message_seq.get());
    d_inbox.add(fragment, record.number);
}

// A ChangeCipherSpec has no message number that would show its place. So it is held back until the state machine has verified everything that must
// come before it.
int DTLSHandle::presentHandshakeInput() {
    if (state == state_ChangeCipherSpecPending && std::exchange(d_hasChangeCipherSpecCome, false))
        return presentCopy(ContentType::changeCipherSpec, {changeCipherSpecText, sizeof changeCipherSpecText});
    while (std::optional<ArrivedMessage> arrived = d_inbox.take()) {
        d_received = std::move(*arrived);
        if (std::optional<ZVTBuffer> body = ConvertHandshakeMessageToTLS()) {
            zvtsslData encoded;
            SSLV3Handshake(d_received.message.msg_type.get(), std::move(*body)).encode(encoded);
            return presentCopy(ContentType::handshake, encoded.getBuffer());
        }
    }
    return 0;
}

int DTLSHandle::present(std::uint8_t type, std::span<std::uint8_t> text) {
    recordHeader[0] = type;
    recordData = text.data();
    recordLength = static_cast<std::uint32_t>(text.size());
    return static_cast<int>(recordLength);
}

int DTLSHandle::presentCopy(std::uint8_t type, ZVTASNCBuffer text) {
    d_presented = ZVTBuffer(text);  // not in readBuffer, which still holds the rest of the datagram
    return present(type, d_presented.span());
}

void DTLSHandle::IncrementReadEpoch() {
    d_inbox.clear();  // unprotected messages must not be mistaken for the Finished
    d_reader.IncrementReadEpoch();
    traceMessage("switching to handshake");
}

void DTLSHandle::noteFinished() {
    d_inbox.clear();
    d_reader.releaseHeldRecords();
    if (!isServer) {
        d_writer.forgetFlight();
        d_answered.reset();
    }
}
