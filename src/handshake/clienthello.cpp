/*
 * Decodes a client's hello into a ClientHelloOffer for the later steps of the server, and stores
 * the version, the random and the compression method in the SSLHandle on the way. The content type
 * of the record selects one of two decoders, for the V3 format or the SSLv2 format. Both leave
 * two-byte suites in the offer, so the checks of the signalling suites that follow need not know
 * the format. Those checks also read helloVersion, so they must run after a decoder has succeeded.
 * The decoders report a bad hello through the result of refuseHello, the checks through
 * failWithAlert.
 */
#include "handshake/clienthello.h"

#include <algorithm>

#include "codec/codes.h"
#include "codec/numbers.h"
#include "handshake/messages.h"
#include "handshake/suites.h"
#include "state/connection.h"
#include "state/environment/hellos.h"

namespace {

constexpr const char* malformed = "Client hello badly formated";

ProtocolVersion getVersion(const SSLVersion& field) {
    return {static_cast<std::uint8_t>(field.major.get()), static_cast<std::uint8_t>(field.minor.get())};
}

// Chooses the first of the client's methods that this side knows. If that is deflate, but it is not allowed here, nothing is compressed.
int chooseCompression(SSLV3Protocol& protocol, ZVTASNCBuffer methods) {
    SSLHandle& shp = *protocol.shp;
    enum Method : std::uint8_t { none, deflate };
    // Set before anything else, so that an empty list and a deflate that is not allowed both end
    // without compression, and no value of an earlier hello survives.
    shp.pendingCompression = none;
    if (methods.empty())
        return 0;
    // The client's order decides. For the bytes 64, 1, 0 the search passes over 64, which is
    // greater than deflate, and stops at 1. A list with neither 0 nor 1 is refused below.
    const auto* chosen = std::find_if(methods.begin(), methods.end(), [](std::uint8_t method) { return method <= deflate; });
    if (chosen == methods.end())
        return refuseHello(protocol, Alert::handshakeFailure, Code::Engine::badPeer, "client hello badly formated,- no usable compression spec");
    if (*chosen == deflate && shp.connection->environment->hellos->serverDeflateEnable && !shp.session->longTermSupport)
        shp.pendingCompression = deflate;
    return 0;
}

int readV3Hello(SSLV3Protocol& protocol, ClientHelloOffer& offer) {
    SSLHandle& shp = *protocol.shp;
    traceHello<SSLV3ClientHello>("V3 Client Hello: ", {shp.recordData, shp.recordLength});
    SSLV3Handshake message;
    protocol.GetHandshakeFromSHP(message);

    SSLVersion version;
    // The random has no length of its own in the message, so the dissector must be told how many
    // bytes to take. The same size makes the copy into clientRandom fit.
    zvtsslDissector_Opaque random(static_cast<unsigned>(shp.clientRandom.size()));
    SSLV3SessionID sessionId;
    zvtsslDissector_Length2ByteVector cipherSuites;
    SSLV3CompressionMethods compressionMethods;
    zvtsslData body(message.hs_body.getValue());
    try {
        // The order of this list is the order of the fields in the message. Each decode continues
        // where the last one stopped, so swapping two entries would misread everything after them.
        for (zvtsslDissector* field : std::initializer_list<zvtsslDissector*>{&version, &random, &sessionId, &cipherSuites, &compressionMethods})
            field->decode(body);
    } catch (const zvtsslDissectorException&) {
        return refuseHello(protocol, Alert::decodeError, Code::Engine::badPeer, malformed);
    }
    shp.helloVersion = getVersion(version);
    std::copy_n(random.value.getValue(), shp.clientRandom.size(), shp.clientRandom.begin());
    offer.sessionId = sessionId.value;
    offer.cipherSuites = cipherSuites.value;
    // Whatever follows the compression methods is taken as the extensions block, still with its
    // two length bytes. Nothing left means that the client sent no extensions.
    offer.extensions = body.readRest();
    if (!offer.extensions.empty()) {
        constexpr unsigned lengthSize = 2;
        const ZVTASNCBuffer block = offer.extensions;
        // The total size that the block claims, including its length bytes. The bytes 00 05
        // announce 7: a block of 6 is refused as malformed, one of 8 for its extra data. A block
        // of one byte must not reach block[1], so its own length is used here and the next
        // condition refuses it.
        const unsigned announced = block.getLength() < lengthSize ? block.getLength() : lengthSize + (block[0] << 8 | block[1]);
        if (block.getLength() < lengthSize || announced > block.getLength())
            return refuseHello(protocol, Alert::decodeError, Code::Engine::badPeer, malformed);
        if (announced < block.getLength())
            return refuseHello(protocol, Alert::decodeError, Code::Engine::badPeer, "Client hello has extra data following extensions");
        if (announced == lengthSize)
            offer.extensions.clear();  // an empty block means the same as none
    }
    // Comes last, so a hello with a broken extensions block is refused before its compression
    // methods are judged.
    return chooseCompression(protocol, compressionMethods.value);
}

// Reads the hello of a client that also supports SSLv2 servers. It has no compression methods and no extensions, and cannot resume sessions.
int readV2Hello(SSLV3Protocol& protocol, ClientHelloOffer& offer) {
    SSLHandle& shp = *protocol.shp;
    // Must be built before recordLength is set to 0 below, because it takes its length from there.
    const ZVTBuffer message(shp.recordLength, shp.recordData);
    // This path does not go through GetHandshakeFromSHP, so it saves the message and notes its
    // type itself. The whole record is the message, without a handshake header.
    protocol.SaveV3Msg(false, message.getValue(), static_cast<int>(message.getLength()));
    shp.receivedTypes.set(HandshakeType::clientHello);
    shp.lastReceivedType = HandshakeType::clientHello;
    shp.recordLength = 0;
    traceBytes("V2 Client Hello: ", message);

    constexpr unsigned longestField = 32;
    SSLV2ClientHello hello;
    zvtsslData data{ZVTASNCBuffer(message)};
    try {
        hello.decode(data);
    } catch (const zvtsslDissectorException&) {
        return refuseHello(protocol, Alert::decodeError, Code::Engine::badPeer, "Client hello msg too short");
    }
    const ZVTASNCBuffer specs = hello.cipher_specs.value, challenge = hello.challenge.value;
    // Nothing may be left over, and there must be at least one cipher spec and a challenge of 1 to
    // 32 bytes. The upper limit matters for the copy into clientRandom below, which counts back
    // from the end by the length of the challenge.
    const bool isWellFormed = data.getRemaining() == 0 && !specs.empty() && !challenge.empty() && challenge.getLength() <= longestField &&
                              hello.session_ID_length.get() <= longestField;
    if (!isWellFormed)
        return refuseHello(protocol, Alert::decodeError, Code::Engine::badPeer, malformed);

    shp.helloVersion = getVersion(hello.client_version);
    offer.isV2Format = true;
    offer.v2CipherSpecs = ZVTBuffer(specs);
    constexpr unsigned entrySize = 3;
    // For the entries 00 00 2F and 01 00 80, the first starts with 0 and adds the suite 00 2F, and
    // the second is skipped. The complete list remains in v2CipherSpecs.
    for (unsigned i = 0; i + entrySize <= specs.getLength(); i += entrySize) {
        if (specs[i] == 0)  // the others are SSLv2 cipher kinds
            offer.cipherSuites.append(specs.sub(i + 1, 2));
    }
    // A short challenge is aligned to the right with zeros in front: 16 bytes fill the second half
    // of a 32-byte random. Without the fill, bytes of an earlier random would remain in the first
    // half.
    shp.clientRandom.fill(0);
    std::copy(challenge.begin(), challenge.end(), shp.clientRandom.end() - challenge.getLength());
    shp.pendingCompression = 0;
    // The session ID is not copied to the offer, so its sessionId stays empty and the handshake
    // goes on as a full one.
    if (hello.session_ID_length.get() != 0)
        traceMessage("Client trying to Resume with V2 is rejected silently", ZVTTraceMask::failure);
    return 0;
}

// A client marks a second attempt with a lower version (RFC 7507). If this side supports a higher one, an attacker may have made the first attempt
// fail.
void checkFallback(SSLV3Protocol& protocol, const ClientHelloOffer& offer) {
    const SSLHandle& shp = *protocol.shp;
    if (!shp.connection->environment->hellos->fallbackScsvServer || !GetIsV3CipherIncluded(SignallingSuite::fallback, offer.cipherSuites))
        return;
    traceMessage("fallback_SCSV_indication_detected");
    ProtocolVersion highest;
    protocol.GetHighestEnabledVersion(highest);
    // With 3.3 as the highest enabled version, a hello for 3.2 that contains the fallback suite is
    // refused, while one for 3.3 continues.
    if (protocol.IsBelowHighestVersion(shp.helloVersion, highest))
        failWithAlert(protocol, Alert::inappropriateFallback, Code::Engine::badMessage, "inappropriate_fallback");
}

// A client may send the signalling suite for renegotiation only in its first handshake (RFC 5746, 3.7 and 4.4).
void checkRenegotiationSignal(SSLV3Protocol& protocol, const ClientHelloOffer& offer) {
    SSLHandle& shp = *protocol.shp;
    if (shp.connection->environment->hellos->renegotiationIndicationEnable &&
        GetIsV3CipherIncluded(SignallingSuite::renegotiation, offer.cipherSuites))
        shp.renegotiationScsvReceived = true;
    if (!shp.renegotiationScsvReceived)
        return;
    // The signal passes only while both flags are false. This check comes first, so a protected
    // connection gets its own message even while it is renegotiating.
    if (shp.renegotiation_protected)
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badMessage,
                      "TLS_RENEGO_PROTECTION_REQUEST_CipherSpec is illegal as we are in RI protected mode");
    if (shp.renegotiating)
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badMessage,
                      "TLS_RENEGO_PROTECTION_REQUEST_CipherSpec is illegal during unprotected renegotiation");
}

}  // namespace

int readClientHello(SSLV3Protocol& protocol, ClientHelloOffer& offer) {
    // An SSLv2-format hello has no SSL 3.0 record header, so its first byte is not the handshake
    // content type.
    const bool isV3Format = protocol.shp->recordHeader[0] == ContentType::handshake;
    if (const int result = isV3Format ? readV3Hello(protocol, offer) : readV2Hello(protocol, offer); result < 0)
        return result;
    checkFallback(protocol, offer);
    checkRenegotiationSignal(protocol, offer);
    return 0;
}
