#pragma once

class SSLHandle;

// Which handshake message may come when, up to TLS 1.2. The answers do not depend on earlier handshakes: SSLHandle::Reset clears what these have
// left. The state machine ensures that no message comes twice.
namespace MessageOrder {

bool isHelloSent(const SSLHandle& shp);
bool isFirstMessage(const SSLHandle& shp);
bool isEstablished(const SSLHandle& shp);  // a handshake is complete, and no other has started

// From a server
bool isServerHelloDue(const SSLHandle& shp);
bool isServerCertificateDue(const SSLHandle& shp);
bool isCertificateStatusDue(const SSLHandle& shp);
bool isServerIntroduced(const SSLHandle& shp);  // the place of ServerKeyExchange, and after it of CertificateRequest
bool isServerHelloDoneDue(const SSLHandle& shp);
bool isServerFlightOver(const SSLHandle& shp);  // the place of NewSessionTicket
bool isServerFinishedDue(const SSLHandle& shp);

// From a client
bool mayStartOver(const SSLHandle& shp);
bool isClientCertificateDue(const SSLHandle& shp);
bool isClientKeyExchangeDue(const SSLHandle& shp);
bool isCertificateVerifyDue(const SSLHandle& shp);
bool isNextProtocolDue(const SSLHandle& shp);
bool isClientFinishedDue(const SSLHandle& shp);

}  // namespace MessageOrder
