#pragma once

#include "cms/asn1/templates.h"
#include "cms/asn1/values.h"
#include "session/session.h"

// The only form in which a session leaves the process: in tickets, and in the application's session cache. `hash`, `serialNumber`, `valid`,
// `newSession`, `isPrivate` and `ticket` are not included: a decoded session has those of a new one. Its `latestExpiry` is its `expiryTime`.
class ZVTASNSSLSessionData : public ZVTASNSequence {
    template <class T, unsigned long tag>
    using Field = ZVTASNImplicit<T, 2, tag>;

public:
    Field<ZVTASNInteger, 0> version = DEFAULT(0);
    Field<ZVTASNOctetString, 1> sessionId;
    Field<ZVTASNOctetString, 2> peerId;
    Field<ZVTASNInteger, 3> expiryTime;  // a date
    Field<ZVTASNOctetString, 4> masterSecret;
    Field<ZVTASNOctetString, 5> keyArg = OPTIONAL;
    Field<ZVTASNOctetString, 6> peerCertificate = OPTIONAL;
    Field<ZVTASNOctetString, 7> cipherSpec;
    Field<ZVTASNBoolean, 8> isServerSession;
    Field<ZVTASNInteger, 9> majorVersion;
    Field<ZVTASNInteger, 10> minorVersion;
    Field<ZVTASNInteger, 11> maxFragmentLength;
    Field<ZVTASNOctetString, 12> serverNameAcknowledged = OPTIONAL;
    Field<ZVTASNBoolean, 13> serverNameCritical;
    Field<ZVTASNInteger, 14> extendedRandomSize;
    Field<ZVTASNBoolean, 15> extendedRandomCritical;
    Field<ZVTASNBoolean, 16> statusRequestOffered;
    Field<ZVTASNOctetString, 17> signatureAlgorithms = OPTIONAL;
    Field<ZVTASNInteger, 18> compressionMethod;
    Field<ZVTASNBoolean, 19> ticketSession;
    Field<ZVTASNBoolean, 20> encryptThenMac;
    Field<ZVTASNBoolean, 21> extendedMasterSecret;
    Field<ZVTASNBoolean, 22> longTermSupport;
    Field<ZVTASNOctetString, 23> requestedServerName = OPTIONAL;
    Field<ZVTASNBoolean, 24> tls13TicketSession;
    Field<ZVTASNOctetString, 25> localCertificateDigest = OPTIONAL;
    Field<ZVTASNOctetString, 26> peerHostConstraints = OPTIONAL;

    ZVTASNSSLSessionData();

    bool setSession(const ZvtSSLSession& session);
    bool getSession(ZvtSSLSession& session) const;  // for a decoded record; if false, the session is unchanged

protected:
    Fields fields() const override;
};

ZVTBuffer encodeSessionRecord(const ZvtSSLSession& session);             // DER, marked sensitive; throws a zvtsslDissectorException
bool decodeSessionRecord(ZVTASNCBuffer record, ZvtSSLSession& session);  // false unless it is a record of this library
