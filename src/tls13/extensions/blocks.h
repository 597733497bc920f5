#pragma once

#include "tls13/extensions/processors.h"

// The extension blocks of the messages. Each one decides the order on the wire, what may come in, and what has to fit together.

// What a ClientHello carries for older versions, beside the extensions of TLS 1.3.
class pre13ClientHelloExtns : public tls13HandshakeExtnProcessor {
public:
    using tls13HandshakeExtnProcessor::tls13HandshakeExtnProcessor;
    void encode(TLSV13ExtensionList& list) override;  // appends
};

class tls13ClientHelloExtns : public tls13HandshakeExtnProcessor {
public:
    using tls13HandshakeExtnProcessor::tls13HandshakeExtnProcessor;
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;
    // Before anything else of a received hello. Sets the version, or throws Code::fallbackSignal: the older engine is to take over.
    virtual void decodeSupportedVersions(TLSV13ExtensionList& list);

    bool isRetryNeeded() const { return d_keyShare.retryNeeded; }  // server: it has to ask for another share

protected:
    static constexpr const char* onlyClientsEncode = "Only clients can encode a client_hello extn.";
    static constexpr const char* onlyServersDecode = "Clients should not decode client_hellos.";

    tls13ClientHelloSupportedVersions d_supportedVersions{&owner, &connection};
    tls13ClientHelloSupportedGroups d_supportedGroups{&owner, &connection};
    tls13ClientHelloSignatureSchemes d_signatureSchemes{&owner, &connection};
    tls13ClientHelloSignatureSchemesCert d_signatureSchemesCert{&owner, &connection};
    tls13ClientHelloStatusRequest d_statusRequest{&owner, &connection};
    tls13ClientHelloServerNameIndicator d_serverName{&owner, &connection};
    tls13ClientHelloPostHandshakeAuth d_postHandshakeAuth{&owner, &connection};
    tls13Padding d_padding{&owner, &connection};
    tls13ClientHelloPSKKeyExchangeMode d_pskModes{&owner, &connection};
    tls13ClientHelloPreSharedKey d_preSharedKey{&owner, &connection};
    tls13ClientHelloALPN d_alpn{&owner, &connection};

    // Client
    void appendOlder(TLSV13ExtensionList& list);
    void appendEnding(TLSV13ExtensionList& list);  // padding and ticket
    // Server
    void chooseKey();  // one whose signatures the client accepts
    void decodeKeyShare(TLSV13ExtensionList& list, tls13ClientHelloKeyShare& processor);

private:
    tls13ClientHelloKeyShare d_keyShare{&owner, &connection};
    tls13ClientHelloPQCKeyShare d_pqcKeyShare{&owner, &connection};

    void appendPadding(TLSV13ExtensionList& list, unsigned following);
    bool isKeyAccepted() const;
};

class tls13ClientHelloRetryExtns : public tls13ClientHelloExtns {  // of the second ClientHello
public:
    using tls13ClientHelloExtns::tls13ClientHelloExtns;
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;
    void decodeSupportedVersions(TLSV13ExtensionList& list) override;

private:
    tls13ClientHelloRetryKeyShare d_retryKeyShare{&owner, &connection};
    tls13Cookie d_cookie{&owner, &connection};

    TLSV13SingleExtension& findInFirst(unsigned type);
    void demandSameTypes(TLSV13ExtensionList& list);
    void demandSame(TLSV13SingleExtension& extension);
};

class tls13HelloRetryRequestExtns : public tls13HandshakeExtnProcessor {
public:
    using tls13HandshakeExtnProcessor::tls13HandshakeExtnProcessor;
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;

private:
    tls13ServerHelloSupportedVersions d_supportedVersions{&owner, &connection};
    tls13HelloRetryRequestKeyShare d_keyShare{&owner, &connection};
    tls13Cookie d_cookie{&owner, &connection};
    tls13HelloRetryPQCKeyShare d_pqcKeyShare{&owner, &connection};
};

class tls13ServerHelloExtns : public tls13HandshakeExtnProcessor {
public:
    using tls13HandshakeExtnProcessor::tls13HandshakeExtnProcessor;
    void decode(TLSV13ExtensionList& list) override;  // throws Code::fallbackSignal when the server chose an older version
    void encode(TLSV13ExtensionList& list) override;

protected:
    tls13ServerHelloSupportedVersions d_supportedVersions{&owner, &connection};
    tls13ServerHelloKeyShare d_keyShare{&owner, &connection};
    tls13ServerHelloPreSharedKey d_preSharedKey{&owner, &connection};

    void decodeVersion(TLSV13ExtensionList& list, const char* notOffered, const char* duplicate);
    bool decodeAnswer(TLSV13SingleExtension& extension);  // false: not one that a ServerHello has
};

class tls13ServerHelloRetryExtns : public tls13ServerHelloExtns {  // of the ServerHello behind a HelloRetryRequest
public:
    using tls13ServerHelloExtns::tls13ServerHelloExtns;
    void decode(TLSV13ExtensionList& list) override;
};

class tls13EncryptedExtensionsExtns : public tls13HandshakeExtnProcessor {
public:
    using tls13HandshakeExtnProcessor::tls13HandshakeExtnProcessor;
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;

private:
    tls13EncryptedExtensionsSupportedGroups d_supportedGroups{&owner, &connection};
    tls13EncryptedExtensionsServerNameIndicator d_serverName{&owner, &connection};
    tls13EncryptedExtensionsALPN d_alpn{&owner, &connection};
};

class tls13CertificateRequestExtns : public tls13HandshakeExtnProcessor {
public:
    using tls13HandshakeExtnProcessor::tls13HandshakeExtnProcessor;
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;

private:
    tls13CertificateRequestSignatureSchemes d_signatureSchemes{&owner, &connection};
    tls13CertificateRequestSignatureSchemesCert d_signatureSchemesCert{&owner, &connection};
    tls13CertificateRequestCertificateAuthorities d_authorities{&owner, &connection};
    tls13CertificateRequestStatusRequest d_statusRequest{&owner, &connection};
};

class tls13CertificateEntryExtns : public tls13HandshakeExtnProcessor {  // one for each entry
public:
    using tls13HandshakeExtnProcessor::tls13HandshakeExtnProcessor;
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;

    void setStatusWanted() { d_isStatusWanted = true; }    // before encode: this entry may carry an OCSP answer
    void setEntry(StapleCheck& staples, unsigned index) {  // before decode: who judges the answers for this chain, and the entry's place in it
        d_statusRequest.staples = &staples;
        d_statusRequest.entry = index;
    }

private:
    bool d_isStatusWanted = false;
    tls13CertificateEntryStatusRequest d_statusRequest{&owner, &connection};
};
