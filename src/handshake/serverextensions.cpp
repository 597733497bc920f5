// How a server reads the extensions of a ClientHello and answers them.

#include "certificate/keys.h"
#include "codec/codes.h"
#include "extension/block.h"
#include "extension/table.h"
#include "handshake/versions.h"
#include "state/connection.h"
#include "state/environment/hellos.h"
#include "state/states.h"

namespace {

using namespace TLSExtnMethod;

// Pairs the extensions of one ClientHello with the methods that handle them and with the answers
// these give. The three vectors run in parallel: index i means the same extension in `hello`,
// `methods` and `answers`. Reading and answering are separate passes, so a caller can read an
// extension early and still put its answer later in the reply.
class RequestWalk {
public:
    RequestWalk(SSLProtocol& version, ProtocolLevel level, ZVTASNCBuffer block)
        : protocol(version), shp(*version.shp), hello(splitExtensionBlock(version, block)), answers(hello.size()) {
        for (const HelloExtension& extension : hello) {
            traceMessage([&](std::ostream& out) {
                out << "extType: " << std::hex << extension.type << "(hex) " << std::dec << extension.type << "(dec)  extTypeLen: " << std::hex
                    << extension.bytes.getLength();
            });
            const MethodRow* const method = findMethod(protocol, extension.type);
            // A method above the level of the calling version becomes null, so a TLS 1.2 method is
            // skipped when the walk runs at TLSV10. The slot is still pushed, to keep the indexes
            // aligned.
            methods.push_back(method != nullptr && method->level <= level ? method : nullptr);
            if (method == nullptr)
                traceMessage("An Unknown Extension was requested and ignored.", ZVTTraceMask::failure);
        }
    }

    // Looks at what the client sent, so it is also true for extensions that have no method here or
    // are passed over.
    bool has(std::uint32_t type) const { return findExtension(hello, type) != nullptr; }

    // `read` and `answer` process the extensions for which `isDue` returns true, in the order of the hello.
    template <class Due>
    void read(Due isDue) {
        forEach(isDue, [this](std::size_t i) {
            // An extension passed over keeps the empty answer it got at construction, so `answer`
            // adds nothing for it.
            if (!isPassedOver(hello[i].type))
                answers[i] = methods[i]->parseExtensionRequest(protocol, hello[i].bytes);
        });
    }
    template <class Due>
    void answer(ZVTBuffer& reply, Due isDue) {
        // Needs `read` first for the same extensions. A second call for them would put their
        // answers into the reply twice.
        forEach(isDue, [&](std::size_t i) { reply.append(answers[i]); });
    }

private:
    SSLProtocol& protocol;
    SSLHandle& shp;
    std::vector<HelloExtension> hello;
    std::vector<const MethodRow*> methods;  // for each extension; null: ignored
    // Declared after `hello`, because members are initialised in this order and its size comes
    // from `hello.size()`.
    std::vector<ZVTBuffer> answers;

    template <class Due, class Act>
    void forEach(Due isDue, Act act) {
        for (std::size_t i = 0; i < hello.size(); ++i) {
            if (methods[i] != nullptr && isDue(*methods[i]))
                act(i);
        }
    }

    // Asked during `read` and not in the constructor, because reading the long-term support
    // extension can change the result for the ones read after it.
    bool isPassedOver(std::uint32_t type) const {
        switch (type) {
            case SA::type:
                return shp.ltsNegotiated || (shp.enabledProtocols & (ProtocolMask::TLSV12 | ProtocolMask::DTLSV12)) == 0;
            case EC_NC::type:
            case EC_PF::type:
            case ETM::type:
            case EMS::type:
                return shp.ltsNegotiated;  // long-term support implies all of this
            case NPN::type:
                return has(ALPN::type);
            default:
                return false;
        }
    }
};

// A server with keys for host names uses its default key for clients that name none of its hosts.
void selectKeyWithoutName(SSLProtocol& protocol) {
    SSLHandle& shp = *protocol.shp;
    const SecureSocSettings& settings = shp.connection->settings;
    if (settings.serverNameKeyMap.isEmpty() || !shp.session->serverNameAcknowledged.empty())
        return;
    if (const int result = cms_setSSLKey(settings.keyLabel, KeyRole::server, shp); result != 0)
        failWithAlert(protocol, Alert::handshakeFailure, result, "");
}

// The signalling suite is equivalent to an empty renegotiation_info. Whether a client may renegotiate without either has been decided before.
ZVTBuffer answerMissingRenegotiationInfo(SSLProtocol& protocol) {
    SSLHandle& shp = *protocol.shp;
    if (shp.renegotiation_protected)
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badMessage, "No RI Extension received when in RI protected mode");
    if (shp.renegotiating || !shp.renegotiationScsvReceived)
        return {};
    // Handled like an extension with an empty body, so the client gets the answer that an empty
    // renegotiation_info would get.
    return RI(&shp, &protocol).parseExtensionRequest({});
}

// Tickets come first, because the session in a ticket replaces everything that the other extensions store. Long-term support comes next, because it
// makes some others void.
ZVTBuffer answerRequest(SSLProtocol& protocol, ProtocolLevel version, ZVTASNCBuffer block) {
    SSLHandle& shp = *protocol.shp;
    RequestWalk walk(protocol, version, block);
    ZVTBuffer reply;

    const auto isTicket = [](const MethodRow& method) { return method.type == ST::type; };
    const auto isLongTermSupport = [](const MethodRow& method) { return method.type == LTS::type; };
    walk.read(isTicket);
    walk.read(isLongTermSupport);
    walk.answer(reply, isLongTermSupport);

    const auto isForTLS12 = [&](const MethodRow& method) { return method.level == ProtocolLevel::TLSV12 && !isLongTermSupport(method); };
    walk.read(isForTLS12);
    walk.answer(reply, isForTLS12);

    // SSLv3 skips this block, so there a missing curve extension does not switch off the EC
    // suites, and the default key is not selected.
    if (version >= ProtocolLevel::TLSV10) {
        const auto isForTLS10 = [](const MethodRow& method) { return method.level == ProtocolLevel::TLSV10; };
        // The ticket was already read at the start, and reading it again would process it twice.
        // Its answer has not been written yet, so the next line does include it.
        walk.read([&](const MethodRow& method) { return isForTLS10(method) && !isTicket(method); });
        walk.answer(reply, isForTLS10);
        selectKeyWithoutName(protocol);
        if (!walk.has(EC_NC::type)) {
            traceMessage("No elliptic named curve extension found. Disabling EC ciphers.");
            shp.eccSuitesAllowed = false;
        }
    }

    const auto isForAll = [](const MethodRow& method) { return method.level == ProtocolLevel::SSLV3; };
    walk.read(isForAll);
    walk.answer(reply, isForAll);
    if (!walk.has(RI::type))
        reply.append(answerMissingRenegotiationInfo(protocol));
    // Checked last, when the extension or its substitute has been handled and could have turned
    // protection on.
    if (shp.connection->environment->hellos->renegotiationCriticalClient && !shp.renegotiation_protected)
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badMessage,
                      "we did not get into  RI protected mode and renegotiation_indication_critical_client is set");
    return makeExtensionBlock(reply);
}

}  // namespace

// The three versions share one routine; the level passed decides which methods the walk may use.
ZVTBuffer SSLV3Protocol::parseRequestExtensions(ZVTASNCBuffer block) {
    return answerRequest(*this, ProtocolLevel::SSLV3, block);
}
ZVTBuffer TLSV10Protocol::parseRequestExtensions(ZVTASNCBuffer block) {
    return answerRequest(*this, ProtocolLevel::TLSV10, block);
}
ZVTBuffer TLSV12Protocol::parseRequestExtensions(ZVTASNCBuffer block) {
    return answerRequest(*this, ProtocolLevel::TLSV12, block);
}

ZVTBuffer SSLV3Protocol::pruneReplyExtensions(ZVTASNCBuffer block, std::uint32_t) {
    return ZVTBuffer(block);
}

// Rebuilds the block without the extensions of the given type and keeps the order of the rest. The
// SSLv3 version ignores the type and returns the block as it is.
ZVTBuffer TLSV10Protocol::pruneReplyExtensions(ZVTASNCBuffer block, std::uint32_t type) {
    ZVTBuffer kept;
    if (!block.empty()) {
        for (const HelloExtension& extension : splitExtensionBlock(*this, block)) {
            if (extension.type != type)
                kept.append(extension.bytes);
        }
    }
    return makeExtensionBlock(kept);
}
