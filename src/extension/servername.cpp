// server_name: a client names the host that it wants, and a server with several hosts uses the key of that one.

#include "certificate/keys.h"
#include "extension/methods.h"
#include "state/connection.h"
#include "state/states.h"

namespace TLSExtnMethod {

ZVTBuffer SNI::getExtensionRequest() {
    ZvtSSLSession& offered = session();
    if (offered.newSession)
        offered.requestedServerName = settings().serverNameRequest;
    const bool repeats = offered.newSession || (settings().serverNameRequestOnResume && !offered.requestedServerName.empty());
    const ZVTBuffer name = repeats ? offered.requestedServerName : offered.serverNameAcknowledged;
    if (name.empty())
        return {};
    offered.requestedServerName = name;
    SSLV3Extension_SNI request;
    request.serverNameList.hostNames.emplace_back(ZVTASNCBuffer(name));
    return encodeExtension(request);
}

// The server acknowledges the name in the hello. If a session was offered, that name came from the session, even if the server does not resume it.
void SNI::parseExtensionReply(ZVTASNCBuffer extension) {
    ZvtSSLSession& offered = session();
    const ZVTBuffer& inHello = offered.requestedServerName.empty() ? settings().serverNameRequest : offered.requestedServerName;
    const ZVTBuffer name = offered.newSession ? inHello : offered.serverNameAcknowledged;
    if (name.empty())
        refuse(Alert::unsupportedExtension, "SN Extension not requested");
    if (!readBody(extension, "SN Length Not valid").empty())
        refuse(Alert::decodeError, "SN Length Not valid must be zero data");
    if (offered.newSession)
        offered.serverNameCritical = settings().serverNameRequestCritical;
    offered.serverNameAcknowledged = shp.agreedServerName = name;
}

// Returns the first name of the list, because clients send only one. Returns nothing for an empty list.
ZVTBuffer SNI::readHostName(ZVTASNCBuffer extension) {
    constexpr unsigned listLength = 2;
    const ZVTBuffer body = readBody(extension, "SN Length Not valid", listLength);
    zvtsslData data(body);
    const unsigned length = peekNumber(data, listLength);
    if (length == 0)
        return {};
    data.advance(listLength);
    if (data.getRemaining() == 0)
        refuse(Alert::decodeError, "SN Length Not valid");
    if (peekNumber(data, 1) != 0)
        refuse(Alert::decodeError, "SN Name Type Not valid");
    constexpr unsigned nameHeader = 3;
    if (length <= nameHeader || length > data.getRemaining())
        refuse(Alert::decodeError, "SN List Not valid");
    SSLV3Extension_SNI::ServerName name;
    try {
        zvtsslData list(ZVTASNCBuffer(body).sub(listLength, length));
        name.decode(list);
    } catch (const zvtsslDissectorException&) {
        refuse(Alert::decodeError, "SN Name Len Not valid..  nameSize > SNListLen");
    }
    return name.host_name.getValue();
}

ZVTBuffer SNI::parseExtensionRequest(ZVTASNCBuffer extension) {
    ZVTBuffer previousName;
    if (!session().newSession && !session().serverNameAcknowledged.empty()) {
        previousName = std::exchange(session().serverNameAcknowledged, {});
        settings().keyLabelList.clear();
    }
    const ZVTBuffer name = readHostName(extension);
    if (name.empty())
        return {};
    shp.serverName = ZVTString(ZVTASNCBuffer(name));
    shp.serverName.push_back('\0');
    return selectKeys(name, previousName);
}

// Loads every key of the host once, to check that it is usable. The suite determines later which one is used.
ZVTBuffer SNI::selectKeys(const ZVTBuffer& name, const ZVTBuffer& previousName) {
    if (settings().serverNameKeyMap.isEmpty()) {
        traceMessage("Server not enabled");
        return {};
    }
    const std::vector<ZVTConstString> labels = settings().serverNameKeyMap.getKeyLabels(ZVTString(ZVTASNCBuffer(name)));
    if (labels.empty()) {
        traceMessage("Server name not found");
        if (settings().serverNameListCritical)
            refuse(Alert::unrecognizedName, "SN Name not found when critical");
        return {};
    }
    session().serverNameAcknowledged = shp.agreedServerName = name;
    settings().keyLabelList.clear();
    for (const ZVTConstString& label : labels) {
        settings().keyLabelList.push_back(label);
        if (!session().newSession && ZVTASNCBuffer(name) == ZVTASNCBuffer(previousName)) {
            if (ZVTKeyRecord* const key = shp.context->GetKeyByLabel(ZVTString(label), true))
                shp.localKeyRecord = key;
            return {};  // a resumption does not repeat the name
        }
        if (const int result = cms_setSSLKey(ZVTString(label), KeyRole::server, shp); result != 0)
            refuse(Alert::handshakeFailure, "SN Name found but could not set key", result);
    }
    if (!session().newSession)
        traceMessage("Different SN Name found on Resume, include SN extension in server hello.");
    return encodeExtension(type);
}

}  // namespace TLSExtnMethod
