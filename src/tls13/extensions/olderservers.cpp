// What a ClientHello carries for servers that speak an older version only.

#include "engine/protocolmanager.h"
#include "extension/methods.h"
#include "tls13/extensions/blocks.h"

namespace {

using namespace TLSExtnMethod;

using Request = ZVTBuffer (*)(SSLHandle&, SSLProtocol&);

template <class Method>
ZVTBuffer request(SSLHandle& connection, SSLProtocol& protocol) {
    return Method(&connection, &protocol).getExtensionRequest();
}

// The tickets of TLS 1.3 say nothing to an older server, which is asked for one of its own.
ZVTBuffer requestTicket(SSLHandle& connection, SSLProtocol& protocol) {
    if (!connection.connection->environment->sessionTicketEnable)
        return {};
    if (!connection.session->tls13TicketSession)
        return request<ST>(connection, protocol);
    connection.session->ticketSession = true;
    return encodeExtension(ST::type);
}

constexpr Request requests[] = {request<RI>,  request<EC_PF>, request<ETM>,  request<EMS>, request<NPN>,
                                request<LTS>, request<TCA>,   requestTicket, request<MCSR>};

}  // namespace

void pre13ClientHelloExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "pre13ClientHelloExtns::encode");
    const std::shared_ptr<SSLProtocol> protocol = connection.protocolManager->getProtocol();
    for (const Request make : requests)
        list.addEncoded(make(connection, *protocol));
}
