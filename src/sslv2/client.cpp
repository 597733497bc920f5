// The client's side of the handshake shown in handshake.h.

#include "certificate/rsa.h"
#include "cms/crypto/utility.h"
#include "engine/resumable.h"
#include "handshake/hello.h"
#include "handshake/suites.h"
#include "handshake/v2hello.h"
#include "record/v2clear.h"
#include "session/sessioncache.h"
#include "sslv2/handshake.h"
#include "sslv2/keys.h"
#include "state/context.h"

namespace {

// Runs one handshake from the server's hello to the finished messages; the client's hello has
// already been sent. All steps work on the shared state `shp`: the hello decides whether its
// session is the offered one or a new one, the keys are derived from that session's master secret,
// and each side then proves that it has them. The checks rely on `fail` and `refuse` not
// returning, since the code after them uses the values just checked.
class ClientSide : SSLV2Handshake {
public:
    ClientSide(SSLV3Protocol& protocol, SSLV2RecordReader& reader) : SSLV2Handshake(protocol, reader) {
        // The server must return exactly these bytes in its verify message, so they have to be the
        // ones that the hello carried as its challenge.
        challenge.assign(v2ChallengeLength, std::span(shp.clientRandom).last(v2ChallengeLength).data());
    }

    void run(std::optional<ZvtSSLSession> offered) {
        const SSLV2ServerHello hello = readHello();
        // On a hit, the server's certificate and cipher list are not looked at and no master key
        // is sent: both sides take the key from the earlier session.
        if (hello.session_ID_hit.get() != 0) {
            resume(offered);
        } else {
            beginNewSession(hello);
            GenerateMasterKey();
            SendClientMasterKey();
        }
        // Needs `connectionId` from readHello and the master secret from either branch. It must
        // come before the next step, because the server's verify message is already encrypted.
        makeKeys("Client--Could not produce keys");
        receiveServerVerify();
        sendClientFinished();
        std::uint8_t type = receiveNext();
        if (type == SSLV2MessageType::requestCertificate) {
            SendClientCertificate();
            type = receiveNext();
        }
        takeServerFinished(type);
        // resume clears `newSession`, so an offered session that the server accepted stays in the
        // cache, and only one that it did not accept is deleted.
        if (offered && shp.session->newSession)
            shp.context->sidCacheManager->Delete(*offered);  // makes room for the new session
        complete();
    }

private:
    SSLV2ServerHello readHello() {
        SSLV2ServerHello hello;
        if (!decode(hello) || !isNonce(hello.connection_ID.value))
            fail("Client--Unknown hp msg from server");
        if (hello.server_version.get() != SSLV2Number::version)
            fail("Client--Received mis-matched version");
        connectionId = hello.connection_ID.value;
        return hello;
    }

    void resume(const std::optional<ZvtSSLSession>& offered) {
        // A server can claim a hit although nothing was offered; without this check, the next line
        // would read an empty optional.
        if (!offered)
            fail("Client--Expected SID and none found");
        *shp.session = *offered;
        // The copy may still be marked as new from its first handshake. If it stayed so, run would
        // delete the session that was just resumed.
        shp.session->newSession = false;
        // The suite is the one stored with the session, because the master secret was made for its
        // key length.
        SelectV2CipherSpec(shp, getSessionSuite(*offered));
    }

    void beginNewSession(const SSLV2ServerHello& hello) {
        if (hello.certificate_type.get() != SSLV2Number::x509Certificate)
            fail("Client--Cert type is not X509", Code::Engine::unsupported);
        if (hello.cipher_specs.value.empty())
            fail("Client--Cipher spec length = 0");
        keepCertificate(checkCertificate(hello.certificate.value));
        const int kind = ssl_SelectV2Cipher(shp, hello.cipher_specs.value);
        // Must precede the cast below, which would turn -1 into the cipher kind ffffffff.
        if (kind < 0)
            refuse(SSLV2ErrorCode::noCipher, "Client--no common cipher kind", Code::Engine::noCiphers);
        beginSession(shp);
        SelectV2CipherSpec(shp, static_cast<std::uint32_t>(kind));
        bindToOwnKey(shp);
    }

    // Takes both lengths from the pending cipher spec, so SelectV2CipherSpec must have run, and
    // the session must already be the new one. The master secret stays confidential, while
    // `keyArg` is sent in clear as the IV.
    void GenerateMasterKey() {
        const TraceFunctionGuard trace(ZVTTraceMask::library, "GenerateMasterKey");
        const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(shp);
        shp.session->masterSecret = ZVTKRYUtility::generateRandomData(shp.pendingCipherSpec.Key_Size, &factory);
        shp.session->keyArg = ZVTKRYUtility::generateRandomData(shp.pendingCipherSpec.IV_Size, &factory);
    }

    void SendClientMasterKey() {
        constexpr const char* failure = "Client--SendClientMasterKey error";
        const CipherSpec& spec = shp.pendingCipherSpec;
        const ZvtSSLSession& session = *shp.session;

        const ZVTASNCBuffer key = session.masterSecret;
        // Export ciphers send part of the key in clear. If 11 of 16 bytes are clear, bytes 0 to 10
        // go into `clear_key`, and only bytes 11 to 15, or 40 bits, are encrypted with RSA. If
        // `clear` is 0, the whole key is encrypted.
        const unsigned clear = getClearKeyLength(spec);
        ZVTBuffer encrypted;
        if (const int code = cms_encryptData_RSAPKCS(*shp.context, *shp.peerPublicKey, key.sub(clear, spec.Key_Size - clear), encrypted); code != 0)
            fail(failure, code);
        SSLV2ClientMasterKey message;
        message.cipher_kind.set(shp.negotiatedCipher);
        message.clear_key.setValue(key.sub(0, clear));
        message.encrypted_key.setValue(std::move(encrypted));
        message.key_arg.setValue(session.keyArg);
        send(message, failure);
    }

    // The returned challenge shows that the server has the session's keys. In a new session, this
    // means that it could decrypt the master key, so it owns the private key of its certificate;
    // in a resumed one, that it still knows the old master secret.
    void receiveServerVerify() {
        const std::uint8_t type = receive("Client--Could not read Server Verify message");
        SSLV2ServerVerify message;
        if (!decode(message) || message.content.value.getLength() != challenge.getLength())
            fail("Client--Challenge data length: Server not equal Client");
        if (type != SSLV2MessageType::serverVerify)
            fail("Client--Expected Server Verify msg");
        if (!equalInConstantTime(message.content.value, challenge))
            fail("Client--Challenge data does not match Client--Server");
    }

    void sendClientFinished() {
        const TraceFunctionGuard trace(ZVTTraceMask::library, "SendClientFinished");
        SSLV2ClientFinished message;
        // Returning the connection ID under encryption is the client's counterpart to the server's
        // verify message.
        message.content.setValue(connectionId);
        send(message, "Client--Send Client Finished failed");
    }

    std::uint8_t receiveNext() { return receive("Client--Read Server finished msg failed"); }

    void SendClientCertificate() {
        constexpr const char* failure = "Client--Send Client Certificate failed";
        SSLV2RequestCertificate request;
        if (!decode(request) || !isNonce(request.challenge.value))
            fail("Client--request certificate msg len fault");
        ZVTBuffer own = getOwnCertificate();
        noteCertificateAnswer(shp);
        // Having no certificate does not end the handshake here: the client reports it as an error
        // message, and run reads the server's next message, which shows whether the server goes
        // on.
        if (own.empty()) {
            if (sendV2Error(shp, SSLV2ErrorCode::noCertificate) != 0)
                fail(failure, Code::Engine::ioFailed);
            return;
        }
        ZVTBuffer response;
        // The signature also covers the server's certificate, so a proof made for one server is of
        // no use with another.
        const ZVTBuffer proof = makeCertificateProof(shp, request.challenge.value, shp.session->peerCertificate);
        if (const int code = cms_signDataWithPrivate_MD5WithRSA(shp, proof, response); code != 0)
            fail(failure, code);
        SSLV2ClientCertificate message;
        message.certificate.setValue(std::move(own));
        message.response.setValue(std::move(response));
        send(message, failure);
    }

    void takeServerFinished(std::uint8_t type) {
        constexpr const char* somethingElse = "Client--Expected Server finished msg and got something else";
        // Handled before decoding, so that the failure can carry the server's own reason.
        if (type == SSLV2MessageType::error)
            failAsPeerSays(readError(), somethingElse);
        SSLV2ServerFinished message;
        if (type != SSLV2MessageType::serverFinished || !decode(message) || message.content.value.getLength() > longestSessionId)
            fail(somethingElse);
        // The server names a new session only in this last message, so the session must not be
        // stored under its ID before this point.
        shp.session->sessionId = message.content.value;
    }
};

}  // namespace

// `offered` is the session whose ID the client's hello contained, or empty. It is a copy of its
// own, so run can still use it to delete the cache entry after the connection has moved to a new
// session.
void V2ClientHandshake(SSLV3Protocol& protocol, SSLV2RecordReader& reader, std::optional<ZvtSSLSession> offered) {
    ClientSide(protocol, reader).run(std::move(offered));
}
