/*
 * Adapts the TLS 1.1 and 1.2 engines to datagrams by overriding the points where they differ, and
 * leaves the rest of the handshake to the base class. Input comes from ReadMsg of the handle, and
 * output goes to its writer or its current flight, so these classes add no state but a reference
 * to the handle. When a hello settles the version, StateMachine passes control to a second object
 * on the same handle. Write keys change in a fixed order: ChangeCipherSpec is queued, the key is
 * replaced, the writer changes its epoch, and Finished follows.
 */
#include "dtls/protocol.h"

#include <algorithm>

#include "dtls/handle.h"
#include "dtls/versions.h"
#include "engine/alerts.h"
#include "record/codes.h"
#include "state/connection.h"

namespace {

// The differences between a version of DTLS and the corresponding version of TLS.
template <class TLS>
class DatagramProtocol : public TLS {
public:
    explicit DatagramProtocol(DTLSHandle& handle) : TLS(&handle, handle.protocolManager.get()), d_dtls(handle) {}

    // ---- The application's calls ----

    int Handshake(int how) override { return endHandshake(TLS::Handshake(how == HandshakeMode::clientWithV2Hello ? HandshakeMode::client : how)); }
    int Handshake() override { return endHandshake(TLS::Handshake()); }
    int ReHandshake() override { return Code::unsupported; }

    int Send(const std::uint8_t* data, int length) override {
        if (d_dtls.hasFailed || d_dtls.state != state_Connect)
            return Code::wrongState;
        DTLSRecordWriter& writer = d_dtls.getWriter();
        try {
            // A length of 0 sends no data of its own, but lets the writer finish what it has
            // begun.
            return length != 0 ? writer.sendData({data, static_cast<unsigned>(length)}) : writer.finishData();
        } catch (const ZVTException&) {
            // After an exception, later calls of Send return wrongState and no longer reach the
            // writer.
            d_dtls.hasFailed = true;
            throw;
        }
    }

    int Close() override {
        const int result = d_dtls.closedForSending ? 0 : this->SendAlert(Alert::warning, Alert::closeNotify);
        // A closing alert that would block is no reason to stop, because finishSending still has
        // to run. Other negative codes are returned at once.
        return result < 0 && result != Code::wouldBlock ? result : d_dtls.getWriter().finishSending();
    }

    // ---- Input and output ----

    int GetV3Header() override { return d_dtls.ReadMsg(); }

    int SSL_Write(const std::uint8_t* text, int length, std::uint8_t type) override {  // an alert or a heartbeat
        return d_dtls.getWriter().sendAlone(type, {text, static_cast<unsigned>(length)});
    }

    // Sends only responses, and returns 0 instead of a length.
    int SendHeartBeat(SSLV3HeartBeat& message) override {
        // The minimum turns a length such as 40 into 0, and lets a negative code through.
        return message.type.get() == HeartbeatType::response ? std::min(TLS::SendHeartBeat(message), 0) : 0;
    }

    int WriteHskMsg(const std::uint8_t* message, int length) override {
        d_dtls.WriteHskMsg({message, static_cast<unsigned>(length)});
        return length;
    }

    // The text passed in has the TLS format, so it is ignored. The transcript takes the stored
    // DTLS message from the handle instead.
    int SaveV3Msg(bool sent, const std::uint8_t*, int length) override {
        if (!sent)  // sent messages enter the transcript when they get their numbers
            d_dtls.RecordReceivedHandshake();
        return length;
    }

    int ProcessAlertMsg() override {
        const int result = TLS::ProcessAlertMsg();
        return result == Code::noApplicationProtocol ? Code::otherFatalAlert : result;  // over DTLS, this alert has no code of its own
    }

    // ---- Hellos ----

    int SendClientHello(bool) override { return TLS::SendClientHello(false); }

    int SendServerHello(std::uint32_t suite, ZVTASNCBuffer, ZVTASNCBuffer extensions) override {
        return TLS::SendServerHello(suite, {}, extensions);  // without a session that could be resumed
    }

    void GetHighestEnabledVersion(ProtocolVersion& version) const override {
        // Uses the mask of the settings, because agreeOnVersion narrows enabledProtocols to a
        // single version.
        version = getHighestDTLSVersion(d_dtls.connection->settings.protocolMask);
    }

    int StateMachine(std::uint8_t* buffer, int capacity, bool& done) override {
        if (!d_dtls.isHelloAtHand())
            return TLS::StateMachine(buffer, capacity, done);
        // This object is still running while the handle switches to the agreed one. The hello is
        // therefore processed by the new object, and so is everything after it.
        const std::shared_ptr<SSLV3Protocol> agreed = d_dtls.agreeOnVersion();
        if (const int result = d_dtls.isServer ? agreed->RcvClientHello() : agreed->RcvServerHello(); result < 0)
            throwRecord(result, "The hello was refused", Alert::handshakeFailure);
        // The converted hellos offer only null compression, so any other choice by the peer is
        // refused.
        if (d_dtls.pendingCompression != 0)
            failWithAlert(*agreed, Alert::illegalParameter, Code::Engine::badPeer, "Bad compression method selected");
        done = true;
        return agreed->Receive(buffer, capacity);
    }

    // ---- The change of keys ----

    // A server changes its write keys only when it sends its Finished. Until then, the client could not read an alert under the new keys.
    int SendChangeCipherSpec() override {
        demandKeys(this->MakeReadWriteKeys());
        // The client's Finished follows at once, and SendFinished queues the ChangeCipherSpec
        // before it.
        return d_dtls.isServer ? 0 : SendFinished(true);
    }

    int SendFinished(bool record) override {
        d_dtls.getWriter().addToFlight(DTLSV10ChangeCipherSpec());
        Direction plain;
        // The number reached under the old keys is copied before UpdateWriteKey works on the write
        // state, and the writer receives it for the epoch that ends.
        plain.sequence = d_dtls.write.sequence;
        demandKeys(this->UpdateWriteKey());
        d_dtls.getWriter().IncrementEpochWriteState(std::move(plain));
        return TLS::SendFinished(record);
    }

    int RcvChangeCipherSpec() override {
        const int result = TLS::RcvChangeCipherSpec();
        // The read epoch advances only if the engine has accepted the ChangeCipherSpec. After a
        // failure, the inbox and the reader stay as they are.
        if (result == 0)
            d_dtls.IncrementReadEpoch();
        return result;
    }

    int RcvFinished() override {
        const int result = TLS::RcvFinished();
        if (result == 0)
            d_dtls.noteFinished();
        return result;
    }

private:
    DTLSHandle& d_dtls;

    static void demandKeys(int result) {
        // A positive result is not an error code that could be thrown, so it becomes unknown.
        if (result != 0)
            throwRecord(result > 0 ? Code::unknown : result, "keys could not be made", Alert::handshakeFailure);
    }

    int endHandshake(int result) {
        if (result < 0)
            return result;
        // A result that is not negative counts as success only in state_Connect. Even then, the
        // handle must first get the last flight out.
        return d_dtls.state == state_Connect ? d_dtls.endHandshake() : Code::wrongState;
    }
};

class DTLSV10Protocol final : public DatagramProtocol<TLSV11Protocol> {
public:
    using DatagramProtocol::DatagramProtocol;
    ZVTString getClassName() const override { return "DTLSV10Protocol"; }
    int getVersionId() const override { return VersionId::DTLS10; }
};

class DTLSV12Protocol final : public DatagramProtocol<TLSV12Protocol> {
public:
    using DatagramProtocol::DatagramProtocol;
    ZVTString getClassName() const override { return "DTLSV12Protocol"; }
    int getVersionId() const override { return VersionId::DTLS12; }
};

}  // namespace

// Every version but 1.2 yields the object for DTLS 1.0, so the caller must have settled on one of
// the two.
std::shared_ptr<SSLV3Protocol> makeDTLSProtocol(DTLSHandle& handle, ProtocolVersion version) {
    if (version == versionDTLS12)
        return std::make_shared<DTLSV12Protocol>(handle);
    return std::make_shared<DTLSV10Protocol>(handle);
}
