// A server's answer to a ClientHello, SSLv3 to TLS 1.2.
//
//   new       ServerHello, Certificate, ServerKeyExchange, CertificateRequest, ServerHelloDone
//   resumed   ServerHello, ChangeCipherSpec, Finished

#include "certificate/peerchain.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/resumable.h"
#include "handshake/clienthello.h"
#include "handshake/suites.h"
#include "state/connection.h"
#include "state/environment/hellos.h"
#include "state/states.h"

namespace {

// A hello can request secure renegotiation with a signalling suite alone, which is equivalent to an empty renegotiation_info.
constexpr std::uint8_t emptyRenegotiationInfo[] = {0x00, 0x05, 0xFF, 0x01, 0x00, 0x01, 0x00};

ZVTBuffer answerExtensions(SSLV3Protocol& protocol, const ClientHelloOffer& offer) {
    const SSLHandle& shp = *protocol.shp;
    if (!offer.extensions.empty())
        return protocol.parseRequestExtensions(offer.extensions);
    if (shp.renegotiation_protected)  // could be the first hello of another client, inserted by an attacker
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badMessage, "No RI Extension received when in RI protected mode");
    if (shp.renegotiationScsvReceived)
        return protocol.parseRequestExtensions({emptyRenegotiationInfo, sizeof emptyRenegotiationInfo});
    return {};
}

struct Policy {
    bool isBroken;
    int code;
    const char* text;
};

void checkPolicies(SSLV3Protocol& protocol) {
    const SSLHandle& shp = *protocol.shp;
    const SecureSocSettings& settings = shp.connection->settings;
    // Some clients omit encrypt-then-MAC with a session that cannot use it.
    const bool hasUseForEtm = shp.session->newSession || hasBlockCipher(*shp.session);
    const Policy policies[] = {
        {!shp.renegotiation_protected && shp.connection->environment->hellos->renegotiationCriticalServer, Code::noRenegotiationInfo,
         "Did not get RI or SCSV from Client and we are configured as a critical RI server"},
        {!shp.emsOffered && settings.emsCritical && settings.emsServerEnable, ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION,
         "Did not get EMS from Client and we are configured as a critical EMS server"},
        {!shp.etmOffered && settings.etmCritical && settings.etmServerEnable && hasUseForEtm, ZVT_ERROR_NO_ENCRYPTTHENMAC_EXTENSION,
         "Did not get ETM from Client and we are configured as a critical ETM server"},
        {!shp.session->longTermSupport && settings.ltsCritical, ZVT_ERROR_NO_LONG_TERM_SUPPORT_EXTENSION,
         "LTS not being negotiated and we are configured as a critical LTS server"},
    };
    for (const Policy& policy : policies) {
        if (policy.isBroken)
            failWithAlert(protocol, Alert::handshakeFailure, policy.code, policy.text);
    }
}

// Encrypt-then-MAC is only for CBC suites, and the suite is chosen after the extension has been answered.
void withdrawEncryptThenMac(SSLV3Protocol& protocol, ZVTBuffer& reply) {
    SSLHandle& shp = *protocol.shp;
    if (!shp.etmNegotiated || shp.pendingCipherSpec.Cipher_Type == CipherSpec::block)
        return;
    reply = protocol.pruneReplyExtensions(reply, ExtensionType::encryptThenMac);
    shp.etmNegotiated = shp.session->encryptThenMac = false;
}

int sendFirstFlight(SSLV3Protocol& protocol) {
    const SSLHandle& shp = *protocol.shp;
    const CipherSpec& spec = shp.pendingCipherSpec;
    // Up to TLS 1.1, all suites use RSA. The temporary keys of the export suites are sent with the certificate.
    const bool signsKeyExchange = spec.Kea != CipherSpec::RSA && spec.Kea != CipherSpec::RSA_PSK;
    const struct {
        bool isDue;
        int (SSLV3Protocol::*send)();
    } messages[] = {
        {!spec.withoutCertificate(), &SSLV3Protocol::SendCertificate},
        {signsKeyExchange, &SSLV3Protocol::SendServerKeyExchange},
        {shp.certificateRequested && !spec.withoutCertificate(), &SSLV3Protocol::SendCertificateRequest},
        {true, &SSLV3Protocol::SendServerDone},
    };
    int result = 0;
    for (const auto& message : messages) {
        if (message.isDue)
            result = (protocol.*message.send)();
        if (result < 0)
            return result;
    }
    return result;
}

}  // namespace

int SSLV3Protocol::RcvClientHello() {
    ZvtSSLSession& session = *shp->session;
    clearHelloResults(*shp);
    ClientHelloOffer offer;
    if (const int result = readClientHello(*this, offer); result < 0)
        return result;

    findOfferedSession(*this, offer);
    const bool wasResumed = !session.newSession;
    const bool hadLongTermSupport = std::exchange(session.longTermSupport, false);
    shp->eccSuitesAllowed = ssl_GetHaveECCCipherSuite(*shp);
    ZVTBuffer reply = answerExtensions(*this, offer);
    judgeResumption(*this, wasResumed, hadLongTermSupport);
    checkPolicies(*this);
    settleResumption(*this);

    if (const int result = chooseSuite(*this, offer); result < 0)
        return result;
    if (const int result = DecodeCipherSuite(shp->negotiatedCipher, shp->pendingCipherSpec); result < 0)
        return result;
    withdrawEncryptThenMac(*this, reply);

    // If a client has sent an ID with its ticket, the server repeats the ID to show that it has accepted the ticket.
    const bool echoesId = shp->isServerTicketRequested() && !session.newSession && !offer.sessionId.empty();
    if (const int result = SendServerHello(shp->negotiatedCipher, echoesId ? offer.sessionId : session.sessionId, reply); result < 0)
        return result;

    if (!session.newSession) {
        traceMessage("Resuming session");
        ChangeState(state_ChangeCipherSpecPending);
        return SendChangeCipherSpec();
    }
    traceMessage("New session");
    session.masterSecret.clear();
    beginPeerChain(*shp->connection);
    return sendFirstFlight(*this);
}
