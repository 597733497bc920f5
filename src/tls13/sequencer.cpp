/*
 * Runs the TLS 1.3 handshake and the later client certificate exchange as straight scripts of send
 * and receive steps, replayed from the top by each call. Bits kept between calls in a Progress
 * make completed steps do nothing, and the first missing message turns the remaining steps of that
 * call into no-ops. A receive step takes a message from the flight processor and decodes it with a
 * processor from factory; a send step encodes one and queues it there. Both work inside guarded,
 * which turns exceptions into alerts, a quiet end of the call, or an error for the caller.
 */
#include "tls13/sequencer.h"

#include <algorithm>
#include <span>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment/sessions.h"
#include "tls13/flightprocessor.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/messages/certificates.h"
#include "tls13/messages/hellos.h"
#include "tls13/records/alertprocessor.h"
#include "tls13/records/recordprocessor.h"

namespace {

using namespace HandshakeType;

// Ends a call of the sequencer: another hello is expected, or an alert has ended the handshake.
struct Pause {};

// The texts for failures that have no code of their own.
struct FailureText {
    bool server, sending;
    int type;
    const char* text;
};
// The view covers a whole literal, so data() ends in a zero and can stand in the table as a C
// string. guarded compares with the view itself, and therefore by content, not by address.
constexpr std::string_view signingText = "Encoding certificate verify failed";
constexpr bool client = false, server = true, receiving = false, sending = true;
constexpr FailureText failureTexts[] = {
    {client, sending, clientHello, "Encoding client_hello"},
    {client, receiving, serverHello, "Decoding server hello"},
    {client, receiving, encryptedExtensions, "Decoding encrypted extn"},
    {client, receiving, certificateRequest, "Decoding certificate"},
    {client, receiving, certificate, "Decoding certificate"},
    {client, receiving, certificateVerify, "Decoding certificate verify"},
    {client, receiving, finished, "Decoding finished"},
    {client, sending, certificate, "Encoding certificate failed"},
    {client, sending, certificateVerify, signingText.data()},
    {client, sending, finished, "Encoding finished failed"},
    {server, receiving, clientHello, "Decoding client hello"},
    {server, sending, serverHello, "Encoding server hello failed"},
    {server, sending, encryptedExtensions, "Encoding encrypted extns failed"},
    {server, sending, certificateRequest, "Encoding certificate request failed"},
    {server, sending, certificate, "Encoding certificate failed"},
    {server, sending, certificateVerify, signingText.data()},
    {server, sending, finished, "Encoding finished failed"},
    {server, receiving, certificate, "Decoding client certificate failed"},
    {server, receiving, certificateVerify, "Decoding certificate verfiy failed"},
    {server, receiving, finished, "Encoding new session ticket failed"},
    {server, sending, newSessionTicket, "Encoding new session ticket failed"},
};
// Received messages have other texts after the handshake.
constexpr FailureText laterTexts[] = {
    {client, receiving, certificateRequest, "Decoding certificate request failed"},
    {server, receiving, certificate, "Decoding certificate failed"},
    {server, receiving, certificateVerify, "Decoding certificate verify failed"},
    {server, receiving, finished, "Decoding finished failed"},
};
constexpr const char* retryText = "Encoding client hello retry failed";

// Takes the first row that fits. Without one, the result is an empty text and not null, because
// guarded compares it with a string_view, which must not be built from null.
const char* findFailureText(std::span<const FailureText> rows, bool isServer, bool isSending, int type) {
    const auto row =
        std::ranges::find_if(rows, [&](const FailureText& one) { return one.server == isServer && one.sending == isSending && one.type == type; });
    return row != rows.end() ? row->text : "";
}

}  // namespace

// One call of the sequencer.
class tls13SequencerProcessor::Run {
public:
    // The engine must already have a session and the processor a flight processor: both are
    // dereferenced here and used for the whole run.
    Run(tls13SequencerProcessor& sequencer, Progress& progress, tls13ProtocolProcessor& processor)
        : d_sequencer(sequencer),
          d_progress(progress),
          owner(processor),
          engine(*sequencer.d_engine),
          session(*engine.session),
          d_flight(*processor.getFlightProcessor()) {}

    bool isWaiting() const { return d_isWaiting; }

    // Every line runs once. If the next message has not arrived yet, the run waits, and the following lines do nothing.
    void runClient() {
        send(clientHello);
        receive(serverHello);  // again after a HelloRetryRequest
        receive(encryptedExtensions);
        if (session.newSession) {
            // The request is optional, so the queue is inspected before a step is chosen. Once the
            // certificate has been received, the next message belongs to a later step and must not
            // be taken for a request here.
            if (!isReceived(certificate) && d_flight.getNextType() == certificateRequest)
                receive(certificateRequest);
            receive(certificate);
            receive(certificateVerify);
        }
        receive(finished);
        // The answer follows the server's Finished, although the request came before the
        // certificate. If that Finished is still missing, the run is waiting, and neither the
        // answer nor the client's Finished is sent.
        answerCertificateRequest();
        send(finished);
    }

    void runServer() {
        receive(clientHello);  // again after a HelloRetryRequest
        send(serverHello);
        send(encryptedExtensions);
        // Without a new session, both certificate exchanges drop out, and the server sends only
        // its hello, the encrypted extensions and Finished before it waits for the client's
        // Finished.
        if (session.newSession) {
            if (engine.certificateRequested)
                send(certificateRequest);
            send(certificate);
            send(certificateVerify);
        }
        send(finished);
        if (session.newSession && engine.certificateRequested)
            receiveClientCertificate();
        receive(finished);
    }

    // The server requests a client certificate after the handshake. If the client now shows another certificate than before, it stores no more
    // tickets. Tickets that the server has created before it processed this answer belong to the previous user, and look the same as later ones.
    void runClientLater() {
        receive(certificateRequest);
        // Must be read before the answer is encoded. If there was no certificate before, the
        // digest is empty, and a first certificate does not stop the storing of tickets. On a
        // replayed call both digests are equal, and nothing changes.
        const ZVTBuffer former = session.localCertificateDigest;
        answerCertificateRequest();
        if (!former.empty() && !(former == session.localCertificateDigest))
            engine.keepsNoSession = true;
        send(finished);
    }
    void runServerLater() {
        receiveClientCertificate();
        receive(finished);
    }

private:
    tls13SequencerProcessor& d_sequencer;
    Progress& d_progress;
    tls13ProtocolProcessor& owner;
    SSLHandle& engine;
    ZvtSSLSession& session;
    tls13FlightProcessor& d_flight;
    bool d_isWaiting = false;

    // The two exchanges are told apart by the address of their progress. Only the handshake moves
    // keys and issues tickets.
    bool isHandshake() const { return &d_progress == &d_sequencer.d_handshake; }
    const char* getFailureText(bool isSending, int type) const {
        if (isHandshake() || isSending)
            return findFailureText(failureTexts, engine.isServer, isSending, type);
        return findFailureText(laterTexts, engine.isServer, isSending, type);
    }
    bool isReceived(int type) const { return d_progress.received.test(type); }

    void answerCertificateRequest() {
        // The bit was set by the receive step, possibly in an earlier call, so the answer is still
        // sent if the run had to wait in between.
        if (!isReceived(certificateRequest))
            return;
        send(certificate);
        // Read only after the certificate step, so that a value set while the certificate is
        // encoded counts.
        if (engine.certificateOwed)
            send(certificateVerify);
    }
    void receiveClientCertificate() {
        receive(certificate);
        // Without a client certificate there is no signature to wait for. Waiting for one would
        // hold up the script before Finished.
        if (engine.clientCertificateReceived)
            receive(certificateVerify);
    }

    void receive(int type) {
        if (d_isWaiting || isReceived(type))
            return;
        tls13FlightProcessor::Message message = d_flight.pop_front();
        // An empty message means that nothing has arrived. The flag lasts only for this run; the
        // next call starts with a new one and tries the same step again.
        d_isWaiting = !message;
        if (d_isWaiting)
            return;
        guarded(getFailureText(receiving, type), message, [&] {
            if (type == clientHello || type == serverHello)
                takeHello(type, *message);
            else
                d_sequencer.factory(type, owner)->decode(*message);
            // The keys move inside the guarded work, so a failure here is reported with the text
            // of this message. A Finished of the later exchange must leave the keys alone.
            if (isHandshake())
                moveKeys(type);
        });
        // Reached only if guarded returns normally. After a retry of the hello or a postponed
        // chain check the bit stays clear, and the next call repeats this step.
        d_progress.received.set(type);
        if (type == finished && engine.isServer && isHandshake())
            issueTickets();
    }

    void send(int type) {
        if (d_isWaiting || d_progress.sent.test(type))
            return;
        // Set before encoding, so that a message whose encoding fails is not built again by a
        // later call.
        d_progress.sent.set(type);
        // The mask is 0 until a retry, and then selects the second form of the server hello. The
        // bit above uses the plain type, because secondHello is 0x100 and the bitset ends at 63.
        // The client's second hello does not come this way; takeHello sends it.
        sendWith(*d_sequencer.factory(type == serverHello ? type | d_sequencer.d_helloRetryMask : type, owner), getFailureText(sending, type));
    }

    void sendWith(tls13HandshakeMessageProcessor& processor, const char* failure) {
        // Stays null, which tells guarded that there is no received message to put back into the
        // queue.
        tls13FlightProcessor::Message none;
        guarded(failure, none, [&] {
            TLSV13Handshake message;
            processor.encode(message);
            d_flight.push_back(std::move(message));
        });
    }

    // A received ServerHello changes the keys of both directions, a received Finished only those for reading. The flight processor changes the
    // others, after the records that it sends.
    void moveKeys(int type) {
        tls13CryptoProcessor& crypto = *owner.d_cryptoProcessor;
        if (type == serverHello) {
            crypto.advanceReadKeys(engine.isServer, tls13CryptoProcessor::handshake);
            crypto.advanceWriteKeys(engine.isServer, tls13CryptoProcessor::handshake);
        } else if (type == finished) {
            // On the client this happens on the server's Finished, while its own Finished still
            // has to go out under the handshake write keys. That is why the write keys are not
            // touched here.
            crypto.advanceReadKeys(engine.isServer, tls13CryptoProcessor::application);
            if (engine.isServer)
                crypto.keySchedule.makeMasterSecretsPhase2();
        }
    }

    // ---- Hellos ----

    void takeHello(int type, TLSV13Handshake& message) {
        try {
            d_sequencer.factory(type | d_sequencer.d_helloRetryMask, owner)->decode(message);
            return;
        } catch (const ZVTSSLException& signal) {
            if (signal.getError() == Code::fallbackSignal) {
                signal.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
                d_flight.setLastFlight();
                owner.fallback(message);
            }
            // On a server, only retrySignal gets past this line. On a client, other errors are
            // traced and replaced by the error below.
            if (signal.getError() == Code::alertQueued || (signal.getError() != Code::retrySignal && engine.isServer))
                throw;
            signal.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
            if (signal.getError() != Code::retrySignal)
                throwError<ZVTSSLException>(Code::wrongState, "Did not send a client hello");
        } catch (const zvtsslDissectorException& malformed) {
            malformed.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
            // encode leaves by an exception, so a malformed hello never reaches the retry below.
            owner.getAlertProcessor()->encode(Alert::decodeError, Code::badMessage);
        }
        tls13HelloRetryRequest request(&owner, &engine);
        // From now on, the hello steps use the second form: clientHello, for example, becomes
        // clientHello | 0x100 in factory.
        d_sequencer.d_helloRetryMask = secondHello;
        if (engine.isServer) {
            sendWith(request, retryText);
        } else {
            // A HelloRetryRequest arrives with the type of a server hello, so the message that was
            // just tried as one is decoded again in its real form. Sending enters guarded a second
            // time within the one from receive. After a failure both call tellPeer, and
            // isSendAllowed holds back a second alert.
            request.decode(message);
            sendWith(tls13ClientHelloRetry(&owner, &engine), retryText);
        }
        // Skips moveKeys and the received bit, so the keys stay as they are and the next call
        // waits for this hello again.
        throw Pause();  // the same hello is expected again
    }
    // Lets a temporary be passed, which lives until the call returns. Inside, the named parameter
    // is an lvalue, so this calls the other overload and not itself.
    void sendWith(tls13HandshakeMessageProcessor&& processor, const char* failure) { sendWith(processor, failure); }

    // ---- Tickets ----

    void issueTickets() {
        const EnvironmentHandle& environment = *engine.connection->environment;
        if (!environment.sessions->newSessionTicketEnable)
            return;
        // With a new session and a sessionTicketNumber of 2, two tickets are queued; a resumed
        // session gets one. A number of 0 gives none.
        const int count = session.newSession ? environment.sessions->sessionTicketNumber : 1;
        tls13FlightProcessor::Message none;
        guarded(getFailureText(sending, newSessionTicket), none, [&] {
            for (int i = 0; i < count; ++i) {
                TLSV13Handshake ticket;
                // Caught inside the loop, so that one ticket that cannot be encoded does not end
                // the handshake. Other exceptions go to guarded.
                try {
                    d_sequencer.factory(newSessionTicket, owner)->encode(ticket);
                } catch (const zvtsslDissectorException& tooLarge) {
                    tooLarge.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
                }
                if (!ticket.hs_body.getValue().empty())  // otherwise the client gets none
                    d_flight.push_back(std::move(ticket));
            }
        });
    }

    // ---- Failures ----

    // Sends this alert, unless another alert has already ended the handshake.
    void tellPeer(unsigned description) {
        try {
            if (owner.getAlertProcessor()->isSendAllowed())
                owner.getAlertProcessor()->encode(description, Code::unknown);
        } catch (const ZVTSSLException&) {  // every alert ends this way
        }
        // A block of its own, because encode leaves the first one by an exception even after it
        // has queued the alert. What the socket does not accept now stays queued.
        try {
            owner.getRecordProcessor()->tryFlush();
        } catch (const ZVTException&) {
        }
    }

    // `failure` is the text for failures without a code of their own. `message` is the one being decoded, or null. If its chain check has to wait,
    // the message returns to the queue, and its step runs again.
    template <class Work>
    void guarded(const char* failure, tls13FlightProcessor::Message& message, Work&& work) {
        try {
            work();
        } catch (const Pause&) {
            throw;
        } catch (const ZVTSSLException& exception) {
            exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
            d_flight.setLastFlight();
            // The alert is already on its way, so the call ends quietly: execute swallows Pause,
            // and the handshake never counts as over.
            if (exception.getError() == Code::alertQueued)
                throw Pause();
            // A fallback gets no alert, because the connection continues with the older engine.
            if (exception.getError() != Code::fallbackSignal)
                tellPeer(Alert::handshakeFailure);
            throw;
        } catch (const ZVTSSLIOEventException& event) {
            event.trace(__FILE__, __LINE__, ZVTTraceMask::library);
            // Only a received message can be put back and decoded again. The same event while a
            // message is being encoded becomes an ordinary error with the failure text.
            const bool canResume = message && (event.getCode() == Code::wantValidate || event.getCode() == Code::wantHandshake);
            if (!canResume)
                throwError<ZVTSSLException>(Code::unknown, failure);
            d_flight.push_front(std::move(message));
            throw;
        } catch (const std::exception& exception) {
            traceMessage(exception.what(), ZVTTraceMask::failure);
            d_flight.setLastFlight();
            tellPeer(dynamic_cast<const zvtsslDissectorException*>(&exception) != nullptr ? Alert::decodeError : Alert::handshakeFailure);
            if (failure == signingText) {  // keeps its own code: a token may be temporarily unavailable
                traceMessage(failure, ZVTTraceMask::failure);
                throw;
            }
            throwError<ZVTSSLException>(Code::unknown, failure);
        }
    }
};

void tls13SequencerProcessor::execute(tls13ProtocolProcessor& owner) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13Sequencer::execute");
    try {
        // A Run lives for one call, while the progress it works on belongs to the sequencer.
        // Exceptions other than Pause reach the caller.
        Run run(*this, d_handshake, owner);
        d_engine->isServer ? run.runServer() : run.runClient();
        // Stays true once set. A Pause jumps over this line, so a retry or an alert does not count
        // as completion.
        d_isHandshakeOver = d_isHandshakeOver || !run.isWaiting();
    } catch (const Pause&) {
    }
}

void tls13SequencerProcessor::executePostHandshake(tls13ProtocolProcessor& owner) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13Sequencer::executePostHandshake");
    try {
        // armPostHandshake must clear d_later before each new exchange; otherwise its steps all
        // look done and are skipped.
        Run run(*this, d_later, owner);
        d_engine->isServer ? run.runServerLater() : run.runClientLater();
    } catch (const Pause&) {
    }
}

std::unique_ptr<tls13HandshakeMessageProcessor> tls13SequencerProcessor::factory(int type, tls13ProtocolProcessor& owner) const {
    const bool isPostQuantum = d_engine->connection->settings.pqcDemoNegotiated;
    // The class is passed as an argument, because a lambda's template parameter is awkward to name
    // in a call.
    const auto make = [&]<class Processor>(std::type_identity<Processor>) -> std::unique_ptr<tls13HandshakeMessageProcessor> {
        return std::make_unique<Processor>(&owner, d_engine);
    };
    switch (type) {
        case clientHello:
            return make(std::type_identity<tls13ClientHello>());
        case clientHello | secondHello:
            return make(std::type_identity<tls13ClientHelloRetry>());
        case serverHello:
            return make(std::type_identity<tls13ServerHello>());
        case serverHello | secondHello:
            return make(std::type_identity<tls13ServerHelloRetry>());
        case newSessionTicket:
            return make(std::type_identity<tls13NewSessionTicket>());
        case encryptedExtensions:
            return make(std::type_identity<tls13EncryptedExtensions>());
        case certificate:
            // The same setting selects the certificate and its verify message, so a connection
            // never mixes the two kinds.
            return isPostQuantum ? make(std::type_identity<tls13PQCCertificate>()) : make(std::type_identity<tls13Certificate>());
        case certificateRequest:
            return make(std::type_identity<tls13CertificateRequest>());
        case certificateVerify:
            return isPostQuantum ? make(std::type_identity<tls13PQCCertificateVerify>()) : make(std::type_identity<tls13CertificateVerify>());
        case finished:
            return make(std::type_identity<tls13Finished>());
        default:
            return make(std::type_identity<tls13BadMessage>());
    }
}
