#pragma once

#include "session/tls13ticket.h"
#include "tls13/extensions/processor.h"

class StapleCheck;

// One class for each extension and kind of message. `encode` runs on the side that sends the message, `decode` on the other one.

// ---- Versions ----

std::vector<TLSV13Version> getEnabledVersions(const SSLHandle& connection);  // TLS 1.3 to 1.0, as far as they are switched on

class tls13ClientHelloSupportedVersions : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloSupportedVersions)
    void decode(TLSV13SingleExtension& extension) override;  // the client's order decides
    void encode(TLSV13SingleExtension& extension) override;

    TLSV13Version selected;
};

class tls13ServerHelloSupportedVersions : public tls13ExtnProcessor {  // HelloRetryRequest too
public:
    TLS13_EXTENSION_PROCESSOR(tls13ServerHelloSupportedVersions)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;
};

// ---- Groups and key shares ----

using tls13NamedGroups = std::vector<TLSV13Extension_Supported_Groups_Named_Group>;

class tls13ClientHelloSupportedGroups : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloSupportedGroups)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;

    tls13NamedGroups groups;  // server: as received, each one once
};

class tls13EncryptedExtensionsSupportedGroups : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13EncryptedExtensionsSupportedGroups)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;  // only when the group in use is not the server's first choice
};

class tls13ClientHelloKeyShare : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloKeyShare)
    void decode(TLSV13SingleExtension& extension) override;  // may find that only a retry helps
    void encode(TLSV13SingleExtension& extension) override;

    tls13NamedGroups peerGroups;  // server: those of supported_groups, due before a decode
    bool retryNeeded = false;     // server: it has to ask for another share

protected:
    using Shares = std::vector<TLSV13Extension_KeyShare_Entry>;

    void checkShares(const Shares& shares) const;
    void offerShare(TLSV13SingleExtension& extension, std::uint32_t group, bool isSealed);
    void acceptShare(const TLSV13Extension_KeyShare_Entry& share, bool isSealed);  // makes the shared secret

private:
};

class tls13ClientHelloRetryKeyShare : public tls13ClientHelloKeyShare {  // one share, for the group that the server has asked for
public:
    using tls13ClientHelloKeyShare::tls13ClientHelloKeyShare;
    TraceNames getTraceNames() const override { return {"tls13ClientHelloRetryKeyShare::decode", "tls13ClientHelloRetryKeyShare::encode"}; }
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;
};

class tls13HelloRetryRequestKeyShare : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13HelloRetryRequestKeyShare)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;
};

class tls13ServerHelloKeyShare : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ServerHelloKeyShare)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;
};

// ---- Signatures and authorities ----

using tls13SignatureSchemes = std::vector<TLSV13Extension_Signature_Schemes::Signature_Scheme>;

class tls13ClientHelloSignatureSchemes : public tls13ExtnProcessor {  // CertificateRequest too
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloSignatureSchemes)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;

    tls13SignatureSchemes schemes;          // the peer's that this side accepts, in the peer's order
    tls13SignatureSchemes forCertificates;  // the peer's that either list of this side accepts
};

class tls13ClientHelloSignatureSchemesCert : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloSignatureSchemesCert)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;

    tls13SignatureSchemes schemes;
};

// Keeps both lists of the peer for the messages that follow. Without the second extension, the first one speaks for certificates too, and
// they may be signed as either list of this side has it.
void notePeerSchemes(tls13ProtocolProcessor& owner, const tls13ClientHelloSignatureSchemes& signatures,
                     const tls13ClientHelloSignatureSchemesCert& certificates);

using tls13CertificateRequestSignatureSchemes = tls13ClientHelloSignatureSchemes;
using tls13CertificateRequestSignatureSchemesCert = tls13ClientHelloSignatureSchemesCert;

class tls13CertificateRequestCertificateAuthorities : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13CertificateRequestCertificateAuthorities)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;

    void chooseCertificate(ZVTASNCBuffer names);  // client: the application may have a say, also when the server names nobody
};

// ---- Server name and application protocol ----

class tls13ClientHelloServerNameIndicator : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloServerNameIndicator)
    void decode(TLSV13SingleExtension& extension) override;  // a known name brings the keys of that host
    void encode(TLSV13SingleExtension& extension) override;

private:
    void useKeysOf(const ZVTString& name, const std::vector<ZVTConstString>& labels);
};

class tls13EncryptedExtensionsServerNameIndicator : public tls13ExtnProcessor {
public:
    using tls13ExtnProcessor::tls13ExtnProcessor;
    TraceNames getTraceNames() const override {
        return {"tls13EncryptedExtensionsNameIndicator::decode", "tls13EncryptedExtensionsServerNameIndicator::encode"};
    }
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;
};

class tls13ClientHelloALPN : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloALPN)
    void decode(TLSV13SingleExtension& extension) override;  // the server's order decides
    void encode(TLSV13SingleExtension& extension) override;
};

class tls13EncryptedExtensionsALPN : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13EncryptedExtensionsALPN)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;
};

// ---- Pre-shared keys: tickets of earlier connections ----

class tls13ClientHelloPSKKeyExchangeMode : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloPSKKeyExchangeMode)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;

    bool hasKeyExchange = false;  // server: the client offers psk_dhe_ke
};

class tls13ClientHelloPreSharedKey : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloPreSharedKey)
    // Resumes with the first identity that passes every test. When none does, the handshake goes on in full, and the connection is as it was.
    void decode(TLSV13SingleExtension& extension) override;
    // Offers the first ticket, and installs its secrets in a new crypto processor. The binder follows when the hello is complete.
    void encode(TLSV13SingleExtension& extension) override;

    void forgetFirstHello();  // server: a second hello starts from where the first one did

private:
    bool isSuiteSettled = false;  // the HelloRetryRequest has named it

    bool findSession(TLSV13ServerSideNewSessionTicket& ticket, ZvtSSLSession& found) const;
    bool isSuiteOffered(const ZvtSSLSession& found) const;
    bool tryIdentity(ZVTASNCBuffer identity, unsigned index);
};

class tls13ServerHelloPreSharedKey : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ServerHelloPreSharedKey)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;

    void noteDeclinedTicket();  // client: the server did not resume
};

// ---- Cookie, padding, authentication after the handshake ----

class tls13Cookie : public tls13ExtnProcessor {  // HelloRetryRequest and second ClientHello
public:
    TLS13_EXTENSION_PROCESSOR(tls13Cookie)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;
};

class tls13Padding : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13Padding)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;  // by the handle's `paddingLength`
};

class tls13ClientHelloPostHandshakeAuth : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloPostHandshakeAuth)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;
};

// ---- Post-quantum key share ----

class tls13ClientHelloPQCKeyShare : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloPQCKeyShare)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;
};

class tls13HelloRetryPQCKeyShare : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13HelloRetryPQCKeyShare)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;
};

// ---- Certificate status ----

class tls13ClientHelloStatusRequest : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloStatusRequest)
    void decode(TLSV13SingleExtension& extension) override;  // of a CertificateRequest too
    void encode(TLSV13SingleExtension& extension) override;
};

class tls13CertificateRequestStatusRequest : public tls13ClientHelloStatusRequest {
public:
    using tls13ClientHelloStatusRequest::tls13ClientHelloStatusRequest;
    void encode(TLSV13SingleExtension& extension) override;
};

class tls13CertificateEntryStatusRequest : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13CertificateEntryStatusRequest)
    void decode(TLSV13SingleExtension& extension) override;
    void encode(TLSV13SingleExtension& extension) override;

    StapleCheck* staples = nullptr;  // decode needs it
    unsigned entry = 0;              // which certificate of the peer's chain the answer speaks about
};
