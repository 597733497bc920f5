//   from a server   ServerHello  [Certificate [CertificateStatus]]  [ServerKeyExchange]  [CertificateRequest]  ServerHelloDone
//                   [NewSessionTicket]  ChangeCipherSpec  Finished
//   from a client   ClientHello  [Certificate]  ClientKeyExchange  [CertificateVerify]  ChangeCipherSpec  [NextProtocol]  Finished
//
// A resumption continues after the hello with the ticket or the ChangeCipherSpec.

#include "engine/messageorder.h"

#include <algorithm>

#include "codec/numbers.h"
#include "state/handle.h"

namespace MessageOrder {

using namespace HandshakeType;

namespace {

bool follows(const SSLHandle& shp, std::initializer_list<std::uint8_t> types) {
    return std::ranges::find(types, shp.lastReceivedType) != types.end();
}

// Suites without certificates do not prove possession of one, so a certificate sent there could be anybody's. Nor do they allow a request for one,
// whatever the settings say.
bool usesCertificates(const SSLHandle& shp) {
    return !shp.pendingCipherSpec.withoutCertificate();
}

}  // namespace

bool isHelloSent(const SSLHandle& shp) {
    return shp.lastSentType == clientHello;
}

bool isFirstMessage(const SSLHandle& shp) {
    return shp.receivedTypes.none();
}

bool isEstablished(const SSLHandle& shp) {
    return shp.provenPeer && !shp.renegotiating;
}

// ---- From a server ----

bool isServerHelloDue(const SSLHandle& shp) {
    return isHelloSent(shp) && isFirstMessage(shp);
}

bool isServerCertificateDue(const SSLHandle& shp) {
    return follows(shp, {serverHello}) && usesCertificates(shp);
}

bool isCertificateStatusDue(const SSLHandle& shp) {
    return follows(shp, {certificate}) && !shp.receivedTypes[serverKeyExchange];
}

bool isServerIntroduced(const SSLHandle& shp) {
    return usesCertificates(shp) ? follows(shp, {certificate, certificateStatus}) : follows(shp, {serverHello});
}

bool isServerHelloDoneDue(const SSLHandle& shp) {
    return isServerIntroduced(shp) || follows(shp, {certificateRequest});
}

bool isServerFlightOver(const SSLHandle& shp) {
    return follows(shp, {shp.session->newSession ? serverHelloDone : serverHello});
}

bool isServerFinishedDue(const SSLHandle& shp) {
    return isServerFlightOver(shp) || follows(shp, {newSessionTicket});
}

// ---- From a client ----

// An SSLv3 client may send a second hello in the middle of a handshake to start over. On any other connection, this would let an attacker on the wire
// downgrade both sides to SSLv3. The hello must answer the server's flight: clients that do not wait for it would pile up flights.
bool mayStartOver(const SSLHandle& shp) {
    return shp.version == ProtocolVersion{3, 0} && !shp.output.writeBlocked();
}

bool isClientCertificateDue(const SSLHandle& shp) {
    return follows(shp, {clientHello}) && shp.lastSentType == serverHelloDone && shp.certificateRequested && usesCertificates(shp);
}

// A client that omits a required certificate passes here, because it gets an alert of its own later.
bool isClientKeyExchangeDue(const SSLHandle& shp) {
    if (isClientCertificateDue(shp) && !shp.clientAuthRequired)
        return false;
    return follows(shp, {clientHello, certificate}) && shp.lastSentType == serverHelloDone;
}

bool isCertificateVerifyDue(const SSLHandle& shp) {
    return follows(shp, {clientKeyExchange}) && shp.certificateRequested && shp.certificateOwed;
}

bool isNextProtocolDue(const SSLHandle& shp) {
    return shp.npnExtensionSent && !shp.renegotiating;
}

bool isClientFinishedDue(const SSLHandle& shp) {
    if (!shp.session->newSession)
        return shp.receivedTypes[clientHello];
    return shp.receivedTypes[shp.clientCertificateReceived ? certificateVerify : clientKeyExchange];
}

}  // namespace MessageOrder
