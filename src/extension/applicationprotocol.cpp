// The application protocol inside the connection. ALPN: the client offers, and the server chooses. NPN, its predecessor: the server offers, the
// client chooses, and sends its choice in a separate message.

#include <algorithm>

#include "extension/methods.h"
#include "state/connection.h"

namespace TLSExtnMethod {

namespace {
// The view borrows the bytes of the buffer, so it may be used only as long as that buffer lives.
std::string_view textOf(const ZVTBuffer& bytes) {
    return {reinterpret_cast<const char*>(bytes.getValue()), bytes.getLength()};
}
ZVTBuffer bytesOf(std::string_view text) {
    return ZVTBuffer(ZVTASNCBuffer(text));
}
}  // namespace

ZVTBuffer ALPN::getExtensionRequest() {
    SSLV3Extension_ALPN offer;
    for (const ZVTConstString& name : settings().alpnList.getAPIList())
        offer.protocolNames.emplace_back(std::string_view(name));
    if (offer.protocolNames.empty())
        return {};
    shp.alpnRequested = true;
    return encodeExtension(offer);
}

void ALPN::parseExtensionReply(ZVTASNCBuffer extension) {
    const auto choice = decode<SSLV3Extension_ALPN>(extension, "ALPN Not valid");
    if (choice.protocolNames.empty())
        refuse(Alert::decodeError, "ALPN Not valid");
    const std::string_view name = choice.protocolNames.front();
    // The offer is built from this same list, so a name missing from it counts as never offered.
    if (std::ranges::none_of(settings().alpnList.getAPIList(), [name](std::string_view offered) { return offered == name; }))
        refuse(Alert::illegalParameter, "ALPN Reply not offered");
    shp.selectedALPNProtocol = bytesOf(name);
    shp.alpnNegotiated = true;
}

ZVTBuffer ALPN::parseExtensionRequest(ZVTASNCBuffer extension) {
    const NameList& own = settings().alpnList.getAPIList();
    // A server without names of its own leaves the extension unanswered and does not even decode
    // it.
    if (own.empty())
        return {};
    const auto offer = decode<SSLV3Extension_ALPN>(extension, "ALPN Length Not valid");
    const auto isOffered = [&](std::string_view name) { return std::ranges::find(offer.protocolNames, name) != offer.protocolNames.end(); };
    // The search walks the server's own list, so its order decides, not the client's: with own
    // names a, b and an offer of b, a, the choice is a.
    const auto choice = std::ranges::find_if(own, isOffered);
    // The iterator is dereferenced further down, so refuse must not return here.
    if (choice == own.end())
        refuse(Alert::noApplicationProtocol, "ALPN Request not matched.");
    shp.selectedALPNProtocol = bytesOf(*choice);
    SSLV3Extension_ALPN reply;
    reply.protocolNames.emplace_back(std::string_view(*choice));
    shp.alpnNegotiated = true;
    return encodeExtension(reply);
}

ZVTBuffer NPN::getExtensionRequest() {
    // A client offers NPN only outside a renegotiation, and only if it has names to choose from
    // when the reply comes.
    if (shp.isServer || shp.renegotiating || settings().npnList.getAPIList().empty())
        return {};
    shp.npnExtensionSent = true;
    return encodeExtension(type);
}

// The server's order decides. If there is no common name, the client uses its own first choice.
void NPN::parseExtensionReply(ZVTASNCBuffer extension) {
    const auto offer = decode<SSLV3Extension_NPN>(extension, "NPN Length Not valid");
    const NameList& own = settings().npnList.getAPIList();
    if (own.empty())
        refuse(Alert::decodeError, "NPN Length Not valid");
    shp.npnReplyReceived = true;
    std::string_view choice = own.front();
    // The first offered name that the client also has wins: own names a, b and an offer of c, b, a
    // give b. With an offer of c alone, the choice stays a.
    for (unsigned i = 0; i < offer.protocols.count(); ++i) {
        const std::string_view name = textOf(offer.protocols.at(i).value);
        if (std::ranges::any_of(own, [name](std::string_view mine) { return mine == name; })) {
            choice = name;
            break;
        }
    }
    shp.selectedNextProtocol = bytesOf(choice);
}

ZVTBuffer NPN::parseExtensionRequest(ZVTASNCBuffer extension) {
    const NameList& own = settings().npnList.getAPIList();
    if (own.empty())
        return {};
    // The request must carry no data, because in NPN the names travel from the server to the
    // client.
    if (!readBody(extension, "NPN Length Not valid").empty())
        refuse(Alert::decodeError, "NPN Length Not valid");
    SSLV3Extension_NPN reply;
    // The names go out in their configured order, which matters: parseExtensionReply takes the
    // first one it knows.
    for (const ZVTConstString& name : own)
        reply.protocols.addChild(zvtsslDissector_Length1ByteVector()).setValue(bytesOf(name));
    shp.npnExtensionSent = true;
    return encodeExtension(reply);
}

}  // namespace TLSExtnMethod
