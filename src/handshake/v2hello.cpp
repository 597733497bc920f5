// The ClientHello in SSLv2 format, with which old clients reach servers of every version.

#include "handshake/v2hello.h"

#include <algorithm>

#include "codec/codes.h"
#include "codec/numbers.h"
#include "codec/tls/sslv2.h"
#include "engine/protocolmanager.h"
#include "engine/resumable.h"
#include "handshake/hello.h"
#include "handshake/suites.h"
#include "record/codes.h"
#include "record/socketio.h"
#include "record/v2clear.h"
#include "session/sessioncache.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/states.h"

namespace {

constexpr unsigned recordHeaderLength = 2;
// TLS 1.3 is not among them: it is negotiated through an extension, and a hello in this format has
// none.
constexpr std::uint32_t anyV3 = ProtocolMask::SSLV3 | ProtocolMask::TLSV10 | ProtocolMask::TLSV11 | ProtocolMask::TLSV12;

// Only checks the cache, and leaves the session there: the code that sends the hello takes it.
bool isCached(const SSLHandle& shp, std::uint32_t majorVersion) {
    // Works on a copy, so the changed majorVersion does not reach the handle's own session.
    ZvtSSLSession probe = *shp.session;
    probe.majorVersion = majorVersion;
    return shp.context->sidCacheManager->Peek(probe);
}

// Major number 0 marks the case that only SSL 2.0 is left; SendV2ClientHello tests for it.
ProtocolVersion getHighestVersion(std::uint32_t enabled) {
    return (enabled & anyV3) != 0 ? getHighestV3Version(enabled) : ProtocolVersion{0, SSLV2Number::version};
}

ZVTBuffer makeCipherSpecs(SSLHandle& shp) {
    ZVTBuffer specs;
    const ZVTBuffer signals = getSignallingSuites(shp);
    // Entries have three bytes in this format, so each two-byte value gets a leading zero: 00 FF
    // becomes 00 00 FF.
    for (unsigned i = 0; i < signals.getLength(); i += 2) {
        specs.append(static_cast<unsigned char>(0));
        specs.append(ZVTASNCBuffer(signals).sub(i, 2));
    }
    specs.append(ssl_GetV3CipherSuiteInV2(shp));
    return specs;
}

// The five bytes that were read as a record header are a two-byte header and the start of the message. Returns the message's length, or a code.
int readMessage(SSLHandle& shp) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "ReadV2Msg");
    // These three bytes are the message type and the two version bytes.
    constexpr unsigned present = 5 - recordHeaderLength;
    const auto& header = shp.recordHeader;
    // The top bit marks a two-byte header and is no part of the length: 80 2E gives 46, of which
    // 43 bytes are still to be read.
    const unsigned length = static_cast<unsigned>((header[0] & ~SSLV2Number::shortHeaderBit) << 8 | header[1]);
    // A clear bit means the three-byte header with padding, which is not accepted here. A length
    // of 3 or less would leave nothing to read after the bytes already present.
    if ((header[0] & SSLV2Number::shortHeaderBit) == 0 || length <= present) {
        traceMessage("v2 length too short");
        return Code::Engine::badMessage;
    }
    // The buffer must have room for the whole message before the first three bytes are copied into
    // it.
    GetReadBuf(shp, length);
    std::copy_n(header.begin() + recordHeaderLength, present, shp.recordData);
    const int rest = static_cast<int>(length - present);
    const int count = S_Read(shp, shp.recordData + present, rest);
    if (count == Code::wantRead && shp.isUsingNonBlockingHandshakes())
        throw ZVTSSLIOWantReadEventException();
    // Returns while recordHeaderPresent is still set, and the header is unchanged, so a repeated
    // call can work out the same length and copy the same three bytes again.
    if (count == Code::wantRead || count == Code::wouldBlock)
        return count;
    if (count != rest) {
        traceMessage("Read length was not as expected");
        return count == 0 ? Code::Engine::peerClosed : Code::Engine::badMessage;
    }
    // Only now is the header used up, and recordLength describes a complete message.
    shp.recordHeaderPresent = false;
    shp.recordLength = length;
    return static_cast<int>(length);
}

// Only the first message of a connection, and the answer to it, can have this format.
bool isMessageAwaited(const SSLV3Protocol& protocol) {
    const SSLHandle& shp = *protocol.shp;
    if (shp.isServer)
        return shp.state == state_Initial;
    // A client without an SSL 2.0 engine cannot continue in that protocol, so it awaits no answer
    // in this format.
    return shp.state == state_Negotiate && shp.protocolManager->getSSLV2Engine() != nullptr;
}

// If SSL 2.0 is possible, the peer gets an error message of that protocol, otherwise an alert.
int refuseMessage(SSLV3Protocol& protocol) {
    // Discards the message on both paths.
    protocol.shp->recordLength = 0;
    if (protocol.shp->protocolManager->getSSLV2Engine() == nullptr)
        return refuseHello(protocol, Alert::unexpectedMessage, Code::Engine::badMessage, "Unexpected V2 Msg");
    traceMessage("Unexpected message");
    sendV2Error(*protocol.shp, SSLV2ErrorCode::noCipher);
    protocol.shp->hasFailed = true;
    return Code::Engine::badMessage;
}

// For clients that support only SSL 2.0, or no later version that this side supports too.
bool isServedBySSLV2(const SSLProtocolManager& manager, ProtocolVersion offered) {
    // SSL 2.0 itself, sent as 0.2, passes by its minor number and 3.1 by its major number, while
    // 2.0 passes neither test.
    const bool knowsSSLV2 = offered.major >= 3 || offered.minor == SSLV2Number::version;
    return manager.getSSLV2Engine() != nullptr && knowsSSLV2 && !manager.knowsLaterVersion(offered);
}

int continueInSSLV2(SSLProtocolManager& manager, std::uint8_t* buffer, int length) {
    // The engine must take over before Receive is called, because the message has already been
    // read from the socket.
    manager.changeToSSLV2().takeOver();
    return manager.Receive(buffer, length);
}

}  // namespace

int SSLV3Protocol::SendV2ClientHello() {
    ZvtSSLSession& session = *shp->session;
    SSLV2Engine* const sslv2 = shp->protocolManager->getSSLV2Engine();
    const ZVTBuffer sessionId = sslv2 != nullptr ? sslv2->offerSession() : ZVTBuffer();
    // A session that SSL 2.0 can resume goes first. Otherwise a cached session of a later version
    // leads to an ordinary hello, and SSL 2.0 is switched off for this handle.
    if (sessionId.empty() && (shp->enabledProtocols & anyV3) && isCached(*shp, 3)) {
        shp->enabledProtocols &= ~ProtocolMask::SSLV2;
        return SendClientHello(true);  // a hello in SSLv2 format cannot request the session
    }
    // Runs before the lines that note what this hello offers, so that they are not undone.
    clearHelloResults(*shp);
    shp->offeredSessionId = sessionId;
    session.newSession = true;
    session.majorVersion = 3;
    bindToOwnKey(*shp);

    SSLV2ClientHello hello;
    const ZVTBuffer specs = makeCipherSpecs(*shp);
    noteOffers(*shp, getSignallingSuites(*shp), {});
    const ProtocolVersion version = getHighestVersion(shp->enabledProtocols);
    // With SSL 2.0 alone the version is 0.2, and helloVersion keeps its value.
    if (version.major != 0)
        shp->helloVersion = version;
    // Later versions use the challenge as the client random, aligned to the right with zeros in
    // front. With a 16-byte challenge, the first 16 of the 32 bytes stay zero.
    shp->clientRandom.fill(0);
    const std::span<std::uint8_t> challenge = std::span(shp->clientRandom).last(v2ChallengeLength);
    fillPublicRandom(*shp, challenge);

    hello.msg_type.set(HandshakeType::clientHello);
    hello.client_version.set(version.major, version.minor);
    // Counts bytes, not entries: five entries give 15.
    hello.cipher_specs_length.set(specs.getLength());
    hello.cipher_specs.setValue(specs);
    hello.session_ID_length.set(sessionId.getLength());
    hello.session_ID.setValue(sessionId);
    hello.challenge_length.set(v2ChallengeLength);
    hello.challenge.setValue(ZVTASNCBuffer(challenge.data(), v2ChallengeLength));
    zvtsslData message;
    hello.encode(message);
    const unsigned length = message.getLength();
    // Takes the message without its two-byte record header, which is not part of the handshake
    // messages that both sides hash.
    SaveV3Msg(true, message.getBuffer().getValue(), static_cast<int>(length));
    shp->lastSentType = HandshakeType::clientHello;
    // isMessageAwaited accepts the server's answer only in this state.
    ChangeState(state_Negotiate);

    traceMessage([&](std::ostream& out) { out << "V2 Client Hello Sent: " << ZVTUtility::hexdump(makeClearV2Record(message.getBuffer())); },
                 ZVTTraceMask::dump);
    queueClearV2Message(*shp, message.getBuffer());
    const int result = shp->isQueueingHandshakeFlight() ? sendFlight(*shp) : writeBlockedFragments(*shp);
    return result == 0 ? Code::Engine::peerClosed : result;
}

// Once SSLv3 or a TLS version is agreed, both sides continue with records of that version.
int SSLV3Protocol::ReceiveV2(std::uint8_t* buffer, int length) {
    // If no such message is due, nothing is read and the refusal below follows.
    const int count = isMessageAwaited(*this) ? readMessage(*shp) : Code::Engine::badMessage;
    // Codes such as wouldBlock go back to the caller unchanged; only badMessage goes on to be
    // answered with a refusal.
    if (count < 0 && count != Code::Engine::badMessage)
        return count;
    // The type is looked at only after a successful read, since recordData holds no message
    // otherwise.
    if (count < 0 || shp->recordData[0] != (shp->isServer ? SSLV2MessageType::clientHello : SSLV2MessageType::serverHello))
        return refuseMessage(*this);
    // A server that answers in this format has chosen SSL 2.0.
    if (!shp->isServer)
        return continueInSSLV2(*shp->protocolManager, buffer, length);
    // readMessage has refused anything shorter than four bytes, so both version bytes are there;
    // 03 01 offers TLS 1.0.
    const ProtocolVersion offered{shp->recordData[1], shp->recordData[2]};
    if (isServedBySSLV2(*shp->protocolManager, offered))
        return continueInSSLV2(*shp->protocolManager, buffer, length);
    shp->protocolManager->setProtocol(offered);

    // Fetched after setProtocol, as the protocol object in charge may now be another than this
    // one. The shared pointer keeps it alive through both calls.
    const std::shared_ptr<SSLProtocol> agreed = shp->protocolManager->getProtocol();
    if (const int result = agreed->RcvClientHello(); result < 0) {
        // Sends the alert only if the failure was not already dealt with, so the peer does not get
        // a second one.
        if (!shp->hasFailed)
            SendAlert(Alert::fatal, Alert::handshakeFailure);
        return result;
    }
    return agreed->Receive(buffer, length);
}
