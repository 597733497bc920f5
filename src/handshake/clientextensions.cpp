// The extensions of a client's hello, and the processing of the server's answers.

#include <algorithm>

#include "codec/codes.h"
#include "extension/block.h"
#include "extension/table.h"
#include "handshake/versions.h"
#include "state/connection.h"
#include "state/environment/hellos.h"
#include "zvtssl.h"

namespace {

ZVTBuffer buildRequest(SSLProtocol& protocol, ProtocolLevel level) {
    SSLHandle& shp = *protocol.shp;
    constexpr unsigned lengthSize = 2;
    // The two length bytes of the block are counted first. The sum then grows after each
    // extension, so a method that is called later sees the size of all those before it, but not
    // its own.
    shp.paddingLength += lengthSize;
    ZVTBuffer extensions;
    for (const MethodRow& method : getMethodTable()) {
        // Leaves out extensions that need a higher version and those for which findMethod has
        // nothing to offer on this connection.
        if (method.level > level || findMethod(protocol, method.type) == nullptr)
            continue;
        const ZVTBuffer extension = method.getExtensionRequest(protocol);
        shp.paddingLength += extension.getLength();
        extensions.append(extension);
    }
    return makeExtensionBlock(extensions);
}

// Checks for required replies that are missing. Requirements of the settings also apply to an SSLv3 server.
void checkMissingReplies(SSLProtocol& protocol, ProtocolLevel version, ProtocolLevel level, const std::vector<HelloExtension>& replies) {
    using namespace TLSExtnMethod;
    const SSLHandle& shp = *protocol.shp;
    const EnvironmentHandle& environment = *shp.connection->environment;
    const SecureSocSettings& settings = shp.connection->settings;
    const ZvtSSLSession& session = *shp.session;
    const struct {
        // The lowest level at which the rule normally applies. The loop lowers it to the
        // connection's version if that is older.
        ProtocolLevel level;
        std::uint32_t type;
        // Computed anew on each call, after the replies of the current level have been parsed. ETM
        // is due only with a block cipher, because other ciphers have no use for it.
        bool isDue;
        int code;
        const char* text;
    } rules[] = {
        {ProtocolLevel::TLSV10, ER::type, environment.hellos->extendedRandomCritical, Code::Engine::badMessage, "Did not get ER Reply from Server"},
        // A server does not repeat the name when it resumes a session.
        {ProtocolLevel::TLSV10, SNI::type, settings.serverNameRequestCritical && session.newSession, Code::Engine::badMessage,
         "Did not get SN Reply from Server"},
        // A resumption must keep the extended master secret (RFC 7627, 5.3).
        {ProtocolLevel::TLSV10, EMS::type, (settings.emsClientEnable && settings.emsCritical) || session.extendedMasterSecret,
         ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION, "Did not get EMS Extension Reply from Server"},
        {ProtocolLevel::TLSV10, ETM::type,
         ((settings.etmClientEnable && settings.etmCritical) || session.encryptThenMac) && shp.pendingCipherSpec.Cipher_Type == CipherSpec::block,
         ZVT_ERROR_NO_ENCRYPTTHENMAC_EXTENSION, "Did not get ETM Extension Reply from Server"},
        // On a protected connection, a ServerHello without renegotiation_info could come from another handshake, inserted by an attacker.
        {ProtocolLevel::SSLV3, RI::type, environment.hellos->renegotiationCriticalClient || shp.renegotiation_protected, Code::noRenegotiationInfo,
         "Did not get RI Reply from Server"},
    };
    for (const auto& rule : rules) {
        // Each rule is checked at exactly one level. On a TLS 1.2 connection, the ER rule is
        // checked at TLSV10 and the RI rule at SSLV3. On an SSLv3 connection, the minimum brings
        // all rules down to the only level there is. This needs the levels to be numbered in
        // ascending order.
        if (std::min(rule.level, version) == level && rule.isDue && findExtension(replies, rule.type) == nullptr)
            failWithAlert(protocol, Alert::handshakeFailure, rule.code, rule.text);
    }
}

void preferALPN(SSLHandle& shp) {
    // All four flags are needed: NPN is dropped only if the server has answered both extensions.
    // If just one was answered, its result stands.
    if (!shp.npnExtensionSent || !shp.npnReplyReceived || !shp.alpnRequested || !shp.alpnNegotiated)
        return;
    traceMessage("NPN & ALPN extensions have both been processed, disabling NPN and using ALPN");
    // The flags and the chosen protocol are cleared together. Otherwise, NPN would still look
    // negotiated or leave its protocol behind.
    shp.npnExtensionSent = shp.npnReplyReceived = false;
    shp.selectedNextProtocol.reset();
}

void demandOffer(SSLProtocol& protocol, const MethodRow& method) {
    // A server may only answer what the client has offered, so a known extension that was not sent
    // ends the handshake.
    if (std::ranges::find(protocol.shp->offeredExtensions, method.type) == protocol.shp->offeredExtensions.end())
        failWithAlert(protocol, Alert::unsupportedExtension, Code::Engine::badMessage, ZVTString(method.name) + " Extension not requested");
}

// Each level processes the whole block, starting with the connection's own version. Only this first level refuses unknown extensions; in DTLS, none
// does.
int checkReply(SSLProtocol& protocol, ProtocolLevel version, ZVTASNCBuffer block) {
    // An empty block does not end the work: the levels are still processed, so that required
    // replies are found missing.
    const std::vector<HelloExtension> replies = block.empty() ? std::vector<HelloExtension>() : splitExtensionBlock(protocol, block);
    // A level above the connection's version is skipped. An SSLv3 connection therefore has one
    // pass, a TLS 1.2 connection three.
    for (const ProtocolLevel level : {ProtocolLevel::TLSV12, ProtocolLevel::TLSV10, ProtocolLevel::SSLV3}) {
        if (level > version)
            continue;
        for (const HelloExtension& reply : replies) {
            const MethodRow* const method = findMethod(protocol, reply.type);
            // Known means usable at this level or below. On TLS 1.2, a reply for a TLSV10 method
            // is known in the first pass but left for the second, which parses it. The SSLV3 pass
            // no longer knows it, but that is not the connection's version, so nothing is refused.
            // SV is the exception and counts as unknown in the TLSV12 pass.
            const bool isKnown =
                method != nullptr && method->level <= level && !(reply.type == TLSExtnMethod::SV::type && level == ProtocolLevel::TLSV12);
            if (isKnown && method->level == level) {
                // The offer is checked before the reply is parsed, so an answer nobody asked for
                // cannot change the state of the connection.
                demandOffer(protocol, *method);
                method->parseExtensionReply(protocol, reply.bytes);
            } else if (!isKnown && level == version && !isDatagram(protocol)) {
                failWithAlert(protocol, Alert::illegalParameter, Code::Engine::badMessage, "Unknown Extension in Reply from Server");
            }
        }
        // Must follow the loop, since a rule may depend on what the replies of this level have
        // just set.
        checkMissingReplies(protocol, version, level, replies);
        // Runs once this level's replies have been parsed and the missing ones looked for, so the
        // flags of both extensions are up to date. An SSLv3 connection never gets here, as it has
        // no TLSV10 pass.
        if (level == ProtocolLevel::TLSV10)
            preferALPN(*protocol.shp);
    }
    return 0;
}

}  // namespace

// The three versions differ only in the highest level of the extensions they may send, so a TLS
// 1.2 client also offers those of the lower levels.
ZVTBuffer SSLV3Protocol::getRequestExtensions() {
    return buildRequest(*this, ProtocolLevel::SSLV3);
}
ZVTBuffer TLSV10Protocol::getRequestExtensions() {
    return buildRequest(*this, ProtocolLevel::TLSV10);
}
ZVTBuffer TLSV12Protocol::getRequestExtensions() {
    return buildRequest(*this, ProtocolLevel::TLSV12);
}

// The level passed on is where the passes start, and thus also the one at which unknown extensions
// are refused.
int SSLV3Protocol::parseReplyExtensions(ZVTASNCBuffer block) {
    return checkReply(*this, ProtocolLevel::SSLV3, block);
}
int TLSV10Protocol::parseReplyExtensions(ZVTASNCBuffer block) {
    return checkReply(*this, ProtocolLevel::TLSV10, block);
}
int TLSV12Protocol::parseReplyExtensions(ZVTASNCBuffer block) {
    return checkReply(*this, ProtocolLevel::TLSV12, block);
}
