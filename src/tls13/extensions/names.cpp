// server_name and application_layer_protocol_negotiation: the host that a client wants, and the protocol on top of TLS.

#include <algorithm>
#include <set>

#include "certificate/keys.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/states.h"
#include "tls13/extensions/processors.h"

// ---- server_name ----

void tls13ClientHelloServerNameIndicator::encode(TLSV13SingleExtension& extension) {
    // An empty setting means that no name is asked for: `present` stays false, and the ClientHello
    // goes out without the extension.
    const ZVTBuffer& name = settings().serverNameRequest;
    if (name.empty())
        return;
    // On the client, this records only what is asked for. serverNameAcknowledged follows when the
    // server's EncryptedExtensions confirm the name.
    engine.session->requestedServerName = name;
    TLSV13Extension_SNI offer;
    offer.serverNameList.hostNames.emplace_back(ZVTASNCBuffer(name));
    write(extension, offer);
}

// Loads every key once, to check that it is usable. The choice between the keys is made when the client's signature schemes are known.
void tls13ClientHelloServerNameIndicator::useKeysOf(const ZVTString& name, const std::vector<ZVTConstString>& labels) {
    // With this flag set, tls13EncryptedExtensionsServerNameIndicator::encode sends the
    // confirmation. Otherwise the client gets no answer to its server_name.
    owner.d_serverNameMatched = true;
    engine.session->serverNameAcknowledged = engine.agreedServerName = ZVTBuffer(ZVTASNCBuffer(std::string_view(name)));
    // The labels of this host replace those already in the settings. If two names of one offer
    // match, only the labels of the later one remain.
    settings().keyLabelList.clear();
    for (const ZVTConstString& label : labels) {
        traceMessage([&](std::ostream& out) { out << "Setting Label: " << std::string_view(label); });
        settings().keyLabelList.push_back(label);
        if (const int result = cms_setSSLKey(ZVTString(std::string_view(label)), KeyRole::server, engine); result != 0)
            refuse(Alert::handshakeFailure, result);
    }
}

// Looks up each name of the offer in the table of hosts. An unknown name is only traced at first;
// it becomes an error after the loop if the setting is critical and no other name has matched.
void tls13ClientHelloServerNameIndicator::decode(TLSV13SingleExtension& extension) {
    engine.serverName.clear();
    const auto offer = read<TLSV13Extension_SNI>(extension);
    const ZVTServerNameKeyMap& hosts = settings().serverNameKeyMap;
    std::set<ZVTString> seen;
    for (unsigned i = 0; i < offer.serverNameList.count(); ++i) {
        const SSLV3Extension_SNI::ServerName& entry = offer.serverNameList.at(i);
        // Type 0 is host_name, the only type that RFC 6066 defines.
        if (entry.name_type.get() != 0)
            refuse(Alert::decodeError, Code::badMessage);
        const ZVTString name(ZVTASNCBuffer(entry.host_name.getValue()));
        if (!seen.insert(name).second)
            refuse(Alert::illegalParameter, Code::badMessage);
        traceMessage([&](std::ostream& out) { out << "Looking for: " << name; });
        traceMessage([&](std::ostream& out) { hosts.display(out << "table size: " << hosts.size() << '\n'); });
        engine.serverName = name;
        // The stored name includes a terminating null, so a host name of 9 characters takes 10
        // bytes here.
        engine.serverName.push_back('\0');
        if (hosts.isEmpty()) {
            traceMessage("Server has not set a server name label map");
            // Without a table, the search ends at the first name and skips the test of
            // serverNameListCritical below. The name stays in engine.serverName, but no keys are
            // chosen by it.
            return;
        }
        if (const std::vector<ZVTConstString> labels = hosts.getKeyLabels(name); !labels.empty()) {
            present = true;
            useKeysOf(name, labels);
        } else {
            traceMessage("Server name not found");
        }
    }
    if (settings().serverNameListCritical && !present)
        refuse(Alert::unrecognizedName, Code::badMessage);
}

void tls13EncryptedExtensionsServerNameIndicator::encode(TLSV13SingleExtension& extension) {
    if (!owner.d_serverNameMatched)
        return;
    // The answer has a type but no data, because it only confirms the name that the client has
    // sent. The client's decode refuses anything longer.
    extension = TLSV13SingleExtension(ExtensionType::serverName, {});
    present = true;
}

void tls13EncryptedExtensionsServerNameIndicator::decode(TLSV13SingleExtension& extension) {
    const ZVTBuffer& name = settings().serverNameRequest;
    // A server may answer only what was asked, so a confirmation without a request is refused.
    if (name.empty())
        refuse(Alert::unsupportedExtension, Code::badMessage);
    if (!extension.extension_data.getValue().empty())
        refuse(Alert::decodeError, Code::badMessage);
    // The answer carries no name, so the agreed name is taken from the client's own request.
    engine.session->serverNameAcknowledged = engine.agreedServerName = name;
    engine.session->serverNameCritical = settings().serverNameRequestCritical;
    present = true;
}

// ---- application_layer_protocol_negotiation ----

// Only the first name of the answer is used.
void tls13EncryptedExtensionsALPN::decode(TLSV13SingleExtension& extension) {
    if (!engine.alpnRequested) {
        traceMessage("ALPN Extension not requested");
        refuse(Alert::unsupportedExtension, Code::Engine::badMessage);
    }
    // Cleared before the tests, so that an answer which fails them does not leave an earlier
    // result marked as negotiated.
    engine.alpnNegotiated = false;
    const auto answer = read<SSLV3Extension_ALPN>(extension);
    if (answer.protocolNames.empty())
        throwError<ZVTSSLException>(Code::Engine::badMessage, "ALPN Extn was empty");
    const std::string_view name = answer.protocolNames.front();
    // The server must pick from the client's own list: with "h2" and "http/1.1" configured, the
    // answer "h3" ends in the exception.
    if (std::ranges::none_of(settings().alpnList.getAPIList(), [name](std::string_view own) { return own == name; }))
        throwError<ZVTSSLException>(Code::Engine::badMessage, "ALPN Extn reply did not match any requested applicaitons");
    engine.selectedALPNProtocol = ZVTBuffer(ZVTASNCBuffer(name));
    engine.alpnNegotiated = true;
    present = true;
}
