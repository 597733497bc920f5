/*
 * Supplies the handshake steps that the client and the server side of SSL 2.0 share. A message
 * goes out through send, which encodes it, protects it once there are write keys, and flushes the
 * queue. receive makes the next record the current message in the handle, and decode or readError
 * parses it from there, so this has to happen before the next receive. Failures leave as
 * exceptions, with or without an error message to the peer. complete comes last and opens the
 * connection for application data.
 */
#include "sslv2/handshake.h"

#include <algorithm>

#include "certificate/keys.h"
#include "certificate/peerchain.h"
#include "engine/idle.h"
#include "handshake/certificatemessage.h"
#include "handshake/hello.h"
#include "record/codes.h"
#include "record/sending.h"
#include "record/v2clear.h"
#include "session/sessioncache.h"
#include "sslv2/keys.h"
#include "state/context.h"
#include "state/frame.h"
#include "state/peer.h"

namespace {

// The peer's number is never used as a code directly: some would mean success, or an event.
constexpr std::pair<std::uint32_t, int> codesOfErrors[] = {
    {SSLV2ErrorCode::noCipher, Code::noCiphers},
    {SSLV2ErrorCode::noCertificate, Code::noCertificate},
    {SSLV2ErrorCode::badCertificate, Code::badCertificate},
    {SSLV2ErrorCode::unsupportedCertificate, Code::unsupportedCertificate},
};

// Wraps the lone certificate as a list of one entry, the form in which readPeerChain takes it.
ZVTFastBuffer inChainForm(ZVTASNCBuffer certificate) {
    zvtsslDissector_Length3ByteVector entry;
    entry.setValue(certificate);
    zvtsslData chain;
    entry.encode(chain);
    return chain.takeBuffer();
}

}  // namespace

bool SSLV2Handshake::isNonce(ZVTASNCBuffer bytes) {
    constexpr unsigned shortest = 16, longest = 32;
    return bytes.getLength() >= shortest && bytes.getLength() <= longest;
}

// The length is the shortest that isNonce accepts. The bytes need not be secret: the connection ID
// goes out in the clear.
ZVTBuffer SSLV2Handshake::makeNonce() const {
    constexpr unsigned length = 16;
    ZVTBuffer bytes;
    bytes.resize(length);
    fillPublicRandom(shp, bytes.span());
    return bytes;
}

void SSLV2Handshake::fail(const char* reason, int code) {
    traceMessage(reason);
    throwRecord(code, reason);
}

// The peer has to be told first, because fail throws and nothing after it would run.
void SSLV2Handshake::refuse(SSLV2ErrorCode::Value error, const char* reason, int code) {
    sendV2Error(shp, error);
    shp.forgetOfferedSession();
    fail(reason, code);
}

void SSLV2Handshake::failAsPeerSays(std::uint32_t error, const char* reason) {
    shp.forgetOfferedSession();
    const auto row = std::ranges::find(codesOfErrors, error, &std::pair<std::uint32_t, int>::first);
    fail(reason, row != std::end(codesOfErrors) ? row->second : Code::badPeer);
}

void SSLV2Handshake::send(zvtsslDissector& message, const char* failure) {
    zvtsslData encoded;
    message.encode(encoded);
    // sealV2Record takes no more than 16359 bytes, so a longer message has to stop here instead of
    // going out cut short.
    if (encoded.getLength() > largestV2Data)  // only a certificate can make it so long
        fail(failure, Code::unusableCertificate);
    if (shp.write.protection)
        sealV2Record(shp, encoded.getBuffer());
    else
        queueClearV2Message(shp, encoded.getBuffer());
    if (sendQueued(shp, Waiting::asSet) != 0)
        fail(failure, Code::Engine::ioFailed);
}

std::uint8_t SSLV2Handshake::receive(const char* failure, int code) {
    // A closed peer (0) and a socket that would block fail the handshake just like a real error,
    // because a half-finished handshake cannot be resumed.
    if (exceptionFrame("SSLV2_ReadMessage", [this] { return d_reader.readMessage(); }) <= 0)
        fail(failure, code);
    return shp.recordData[0];
}

bool SSLV2Handshake::decode(zvtsslDissector& message) const {
    zvtsslData data(ZVTASNCBuffer(shp.recordData, shp.recordLength));
    try {
        message.decode(data);
    } catch (const zvtsslDissectorException&) {
        return false;
    }
    return data.getRemaining() == 0;
}

std::uint32_t SSLV2Handshake::readError() const {
    SSLV2Error error;
    if (!decode(error))
        fail("error msg len fault");
    return error.code.get();
}

// Needs challenge, connectionId and the session's master key. Afterwards send seals its messages,
// and receive expects protected records.
void SSLV2Handshake::makeKeys(const char* failure) {
    const int code = exceptionFrame("ProduceKeys", [this] {
        ProduceKeys(shp, challenge, connectionId);
        return 0;
    });
    if (code != 0)
        fail(failure, code);
}

ZVTBuffer SSLV2Handshake::getOwnCertificate() {
    ZVTASNCBuffer own;
    if (cms_getMyCertChain(shp, own) != 0 || own.empty() || getLocalKey(shp).type != SignatureCode::RSA)
        return {};
    const SSLCertificateList chain(own);
    if (!hasLongRSAKeys(*shp.connection, chain))
        refuse(SSLV2ErrorCode::noCertificate, "own RSA key too short", Code::unusableCertificate);
    return ZVTBuffer(chain.getDER(0));
}

SSLCertificateList SSLV2Handshake::checkCertificate(ZVTASNCBuffer certificate) {
    SSLCertificateList chain;
    const int keyResult = cms_getCertPublicKey(certificate, shp.peerPublicKey.emplace());
    // With pass-through, the chain check is skipped for a certificate whose key cannot be used. The certificate is refused below, with the code that
    // tells what is wrong with its key.
    const bool isJudged = keyResult == 0 || !shp.clientAuthPassThrough;
    const int verdict = exceptionFrame("checkLoneCertificate", [&] {
        if (!isJudged)
            return 0;
        beginPeerChain(*shp.connection);
        chain = readPeerChain(shp, inChainForm(certificate));
        return chain.empty() ? Code::badCertificate : checkLoneCertificate(d_protocol, chain);
    });
    if (verdict != 0)
        refuse(SSLV2ErrorCode::badCertificate, shp.isServer ? "Server--cms_validateCert error" : "Client--cms_validateCert error",
               Code::Engine::certificateRefused);
    // The key's own error is reported only now, so that a certificate that also fails the chain
    // check is refused for that reason first.
    if (keyResult != 0)
        refuse(SSLV2ErrorCode::badCertificate, shp.isServer ? "Server--cms_GetCertPublicKey error" : "Client--cms_GetCertPublicKey error", keyResult);
    return chain;
}

// The server calls this only after the signature has verified, so an unproven certificate does not
// get into the session.
void SSLV2Handshake::keepCertificate(const SSLCertificateList& certificate) {
    shp.session->peerCertificate = ZVTBuffer(certificate.getDER(0));
    shp.session->peerHostConstraints = findHostConstraints(shp, certificate);
    shp.peerCertificateChain = certificate.getChain();
}

// Only a full handshake puts a session into the cache: a resumption must not bring back one that has been removed meanwhile.
void SSLV2Handshake::complete() {
    // Receive hands out whatever recordLength still covers, so without this the application would
    // get the last handshake message as data.
    shp.recordLength = 0;
    shp.state = state_Connect;
    provePeer(shp);
    if (shp.session->newSession)
        shp.context->sidCacheManager->Insert(*shp.session);
    releaseHandshakeMemory(shp);
}
