// The server's side of the handshake shown in handshake.h.

#include "certificate/rsa.h"
#include "engine/resumable.h"
#include "handshake/clienthello.h"
#include "handshake/hello.h"
#include "handshake/premaster.h"
#include "handshake/suites.h"
#include "sslv2/handshake.h"
#include "sslv2/keys.h"
#include "state/keyrecord.h"

namespace {

// Plays the server's role from start to end in run. The base class holds what both roles need, and
// the fields here carry the certificate request from one step to the next.
class ServerSide : SSLV2Handshake {
public:
    ServerSide(SSLV3Protocol& protocol, SSLV2RecordReader& reader) : SSLV2Handshake(protocol, reader), d_engine(protocol) {}

    void run() {
        const ClientHelloOffer offer = readHello();
        findOfferedSession(d_engine, offer);
        // This has to be settled before the hello, whose contents depend on whether the session is
        // new.
        settleResumption(d_engine);
        sendServerHello(offer);
        const bool isNew = shp.session->newSession;
        // A resumed session already has its master key, so the client sends none, and no
        // certificate is requested either.
        if (isNew)
            receiveMasterKey();
        // From here on everything is sent under the keys, so SERVER-VERIFY is the first protected
        // message.
        makeKeys("Server--Unable to generate keys");
        sendServerVerify();
        if (isNew && shp.certificateRequested)
            sendRequestCertificate();
        receiveProofs();
        // The session is in the cache before SERVER-FINISHED tells the client its ID, so the
        // client cannot offer it too early.
        complete();
        sendServerFinished();
    }

private:
    // The base class keeps its own reference private, so the calls that settle the resumption need
    // this one.
    SSLV3Protocol& d_engine;
    ZVTBuffer d_ownCertificate, d_certificateChallenge;
    // True from the request until the client has answered it, with a certificate or with the error
    // that it has none.
    bool d_isCertificateDue = false;

    ClientHelloOffer readHello() {
        // The type takes one byte, the version two, and the three length fields two each.
        constexpr unsigned fixedLength = 9;
        SSLV2ClientHello hello;
        // The result is kept for later, so that the checks below can first name the exact fault.
        const bool isWhole = decode(hello);
        const unsigned specs = hello.cipher_specs_length.get(), id = hello.session_ID_length.get(), nonce = hello.challenge_length.get();
        if (shp.recordLength < fixedLength)
            refuse(SSLV2ErrorCode::badMessage, "Server--client-hello msg too short");
        if (specs == 0 || nonce == 0)
            refuse(SSLV2ErrorCode::badMessage, "Server--cipher spec length = zero");
        // The three parts have to fill the message exactly: 6 bytes of kinds, no session ID and a
        // challenge of 16 make 9 + 6 + 0 + 16 = 31.
        if (fixedLength + specs + id + nonce != shp.recordLength || id > longestSessionId)
            refuse(SSLV2ErrorCode::badMessage, "Server--client-hello msg len fault");
        if (!isWhole)  // the only remaining error: the list ends in the middle of a kind
            refuse(SSLV2ErrorCode::noCipher, "Server--cipher spec length fault", Code::Engine::noCiphers);
        if (!isNonce(hello.challenge.value))
            refuse(SSLV2ErrorCode::badMessage, "Server--challenge len fault");
        challenge = hello.challenge.value;

        ClientHelloOffer offer;
        offer.sessionId = hello.session_ID.value;
        offer.v2CipherSpecs = hello.cipher_specs.value;
        return offer;
    }

    void sendServerHello(const ClientHelloOffer& offer) {
        // Kept beyond this message, because the client's certificate proof also covers the
        // server's certificate.
        d_ownCertificate = getOwnCertificate();
        if (d_ownCertificate.empty())
            refuse(SSLV2ErrorCode::noCertificate, "Server--no certificate with an RSA key", Code::noCertificate);
        // A fresh ID also for a resumed session, so that the same master key still results in
        // different keys.
        connectionId = makeNonce();

        SSLV2ServerHello hello;
        hello.connection_ID.setValue(connectionId);
        if (shp.session->newSession) {
            const int kind = ssl_SelectV2Cipher(shp, offer.v2CipherSpecs);
            if (kind < 0)
                refuse(SSLV2ErrorCode::noCipher, "Server--no common cipher kind", Code::Engine::noCiphers);
            // SelectV2CipherSpec stores the kind in the session, so the new session has to be
            // started before.
            beginSession(shp);
            SelectV2CipherSpec(shp, static_cast<std::uint32_t>(kind));
            hello.certificate.setValue(d_ownCertificate);
            hello.cipher_specs.setValue(shp.session->cipherSpec);
        } else {
            // A resumed session keeps its kind, and the client's list is not consulted.
            SelectV2CipherSpec(shp, getSessionSuite(*shp.session));
            hello.session_ID_hit.set(1);
        }
        send(hello, "Server--Sending Server Hello failed");
    }

    // If a client could learn anything here about a ciphertext of its choice, it could learn it about every ciphertext ever sent to this key. So the
    // client does not decide how much of the key is secret, and a bad ciphertext results in a random key.
    void receiveMasterKey() {
        constexpr unsigned fixedLength = 10;
        const std::uint8_t type = receive("Server--Receiving Client master key failed", Code::noCiphers);
        if (shp.recordLength < fixedLength)
            traceMessage("Server--Client master key record is too short");
        if (type != SSLV2MessageType::clientMasterKey)
            refuse(SSLV2ErrorCode::badMessage, "Server--Client master key record expected and not found");
        SSLV2ClientMasterKey message;
        if (!decode(message))
            refuse(SSLV2ErrorCode::badMessage, "Server--client master key record msg len fault");
        const CipherSpec& spec = shp.pendingCipherSpec;
        const unsigned clear = getClearKeyLength(spec);
        // Every length follows from the chosen kind. Export RC2 needs 11 clear bytes and a key
        // argument of 8, full RC4 needs none of either.
        if (message.cipher_kind.get() != shp.negotiatedCipher || message.clear_key_length.get() != clear ||
            message.key_arg_length.get() != spec.IV_Size)
            refuse(SSLV2ErrorCode::badMessage, "Server--client master key does not fit the cipher kind");

        ZvtSSLSession& session = *shp.session;
        // Both buffers are filled by appending, so anything left in them would end up in front of
        // the new values.
        session.keyArg.clear();
        session.keyArg.append(message.key_arg.value);
        session.masterSecret.clear();
        session.masterSecret.append(message.clear_key.value);
        // Clear and secret part together have exactly Key_Size bytes: 11 + 5 for an export kind, 0
        // + 16 for full RC4. makeKeyMaterial reads that many.
        session.masterSecret.append(decryptSecret(shp, shp.localKeyRecord->GetPrivateKey(), message.encrypted_key.value, spec.Key_Size - clear));
    }

    void sendServerVerify() {
        const TraceFunctionGuard trace(ZVTTraceMask::library, "SendServerVerify");
        SSLV2ServerVerify message;
        // Returning the client's challenge under the new keys shows that the server has derived
        // the same ones, for which it needed the master key.
        message.content.setValue(challenge);
        send(message, "Server--Send Server verify msg failed");
    }

    void sendRequestCertificate() {
        const TraceFunctionGuard trace(ZVTTraceMask::library, "SendRequestCertificate");
        d_certificateChallenge = makeNonce();
        // Makes receiveProofs wait for an answer and accept one. Without a request, a certificate
        // counts as an unexpected message.
        d_isCertificateDue = true;
        SSLV2RequestCertificate message;
        message.challenge.setValue(d_certificateChallenge);
        send(message, "Server--Send request certificate msg failed");
    }

    // Receives CLIENT-FINISHED and the answer to a certificate request, in either order, each of them once.
    void receiveProofs() {
        for (bool isFinishedDue = true; isFinishedDue || d_isCertificateDue;) {
            const std::uint8_t type = receive("Server--Error receiving Client finished");
            // The flag is cleared in the condition itself, and only when the type matches. A
            // second CLIENT-FINISHED therefore finds it false and falls through to the failure at
            // the end.
            if (type == SSLV2MessageType::clientFinished && std::exchange(isFinishedDue, false))
                checkClientFinished();
            else if (type == SSLV2MessageType::clientCertificate && std::exchange(d_isCertificateDue, false))
                CheckClientCertificate();
            else if (type == SSLV2MessageType::error)
                takeError();
            else
                fail("Server--Unexpected msg");
        }
    }

    // The client proves that it has the keys by returning the connection ID under them. The
    // lengths are compared first, so that a shorter value cannot match as a mere beginning.
    void checkClientFinished() const {
        SSLV2ClientFinished message;
        if (!decode(message) || message.content.value.getLength() != connectionId.getLength())
            fail("Server--Client finished has incorrect connectionIDLen");
        if (!equalInConstantTime(message.content.value, connectionId))
            fail("Server--Clientfinished connectionIDLen != server cached value");
    }

    void CheckClientCertificate() {
        SSLV2ClientCertificate message;
        if (!decode(message))
            fail("Server--client certificate msg len fault");
        const SSLCertificateList certificate = checkCertificate(message.certificate.value);
        // The proof contains this connection's keys and challenge, so a signature made for another
        // connection does not verify here.
        const ZVTBuffer proof = makeCertificateProof(shp, d_certificateChallenge, d_ownCertificate);
        bool verified = false;
        // The code tells whether the check could be carried out, and verified whether the
        // signature matched. Both are needed before the certificate is kept.
        const int code = cms_verifyData_MD5WithRSA(*shp.context, *shp.peerPublicKey, proof, message.response.value, verified);
        if (code != 0 || !verified)
            fail("Server--client certificate response does not verify", code != 0 ? code : Code::certificateRefused);
        keepCertificate(certificate);
    }

    void takeError() {
        if (const std::uint32_t error = readError(); error != SSLV2ErrorCode::noCertificate)
            failAsPeerSays(error, "Server--Client ABORTED handshake");
        // Having no certificate is an answer only while a request is open. It closes the request,
        // and the handshake goes on without a certificate unless the settings require one.
        if (!std::exchange(d_isCertificateDue, false))
            fail("Server--Unexpected msg");
        if (shp.clientAuthRequired)
            fail("Server--Client has no certificate", Code::Engine::certificateRefused);
    }

    void sendServerFinished() {
        const TraceFunctionGuard trace(ZVTTraceMask::library, "SendServerFinished");
        SSLV2ServerFinished message;
        // The client can offer this ID in a later hello to resume the session.
        message.content.setValue(shp.session->sessionId);
        send(message, "Server--Send server finished msg failed");
    }
};

}  // namespace

void V2ServerHandshake(SSLV3Protocol& protocol, SSLV2RecordReader& reader) {
    // The object lives only for this call. Whatever has to outlast the handshake is in the handle
    // or its session.
    ServerSide(protocol, reader).run();
}
