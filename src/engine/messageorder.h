#pragma once

class SSLHandle;

// When each handshake message is due, up to TLS 1.2. The answers depend on this handshake alone: all that they read of the one before is made anew
// by SSLHandle::Reset. That no message comes twice is the state machine's rule for all of them.
namespace MessageOrder {

bool isHelloSent(const SSLHandle& shp);
bool isFirstMessage(const SSLHandle& shp);
bool isEstablished(const SSLHandle& shp);  // a handshake is complete, and no other has begun

// From a server
bool isServerHelloDue(const SSLHandle& shp);
bool isServerCertificateDue(const SSLHandle& shp);
bool isCertificateStatusDue(const SSLHandle& shp);
bool isServerIntroduced(const SSLHandle& shp);  // the place of ServerKeyExchange, and behind it of CertificateRequest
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
