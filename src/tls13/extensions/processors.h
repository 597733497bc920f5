#pragma once

#include "session/tls13ticket.h"
#include "tls13/extensions/shared.h"

class StapleCheck;

// Who serves the extensions: one class for each of them and kind of message.

// ---- Versions ----

std::vector<TLSV13Version> getEnabledVersions(const SSLHandle& engine);  // TLS 1.3 to 1.0, as far as they are switched on

class tls13ClientHelloSupportedVersions : public tls13ExtnProcessor {
public:
    // `decode` throws Code::fallbackSignal when the client speaks an older version only.
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloSupportedVersions, clientHello)
};

class tls13ServerHelloSupportedVersions : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ServerHelloSupportedVersions, helloRetryRequest, serverHello)
};

// ---- Groups and key shares ----

class tls13ClientHelloSupportedGroups : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloSupportedGroups, clientHello)
};

class tls13EncryptedExtensionsSupportedGroups : public tls13ExtnProcessor {
public:
    // Sent only when the group in use is not the server's first choice.
    TLS13_EXTENSION_PROCESSOR(tls13EncryptedExtensionsSupportedGroups, encryptedExtensions)
};

class tls13ClientHelloKeyShare : public tls13ExtnProcessor {
public:
    // `decode` comes after that of supported_groups. It takes no share when only a retry helps.
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloKeyShare, clientHello)

protected:
    using Shares = std::vector<TLSV13Extension_KeyShare_Entry>;

    void checkShares(const Shares& shares) const;
    void offerShare(TLSV13SingleExtension& extension, std::uint32_t group, bool isSealed);
    void acceptShare(const TLSV13Extension_KeyShare_Entry& share, bool isSealed);  // makes the shared secret
};

class tls13ClientHelloRetryKeyShare : public tls13ClientHelloKeyShare {  // one share, for the group that the server has asked for
public:
    using tls13ClientHelloKeyShare::tls13ClientHelloKeyShare;
    static constexpr ExtnPlace places[] = {secondClientHello};
    static constexpr TraceNames traceNames = {"tls13ClientHelloRetryKeyShare::decode", "tls13ClientHelloRetryKeyShare::encode"};
    void decode(TLSV13SingleExtension& extension);
    void encode(TLSV13SingleExtension& extension);
};

class tls13HelloRetryRequestKeyShare : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13HelloRetryRequestKeyShare, helloRetryRequest)
};

class tls13ServerHelloKeyShare : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ServerHelloKeyShare, serverHello)
};

// ---- Signatures and authorities ----

class tls13ClientHelloSignatureSchemes : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloSignatureSchemes, clientHello, certificateRequest)
};

class tls13ClientHelloSignatureSchemesCert : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloSignatureSchemesCert, clientHello, certificateRequest)
};

class tls13CertificateRequestCertificateAuthorities : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PLACES(tls13CertificateRequestCertificateAuthorities, certificateRequest)
    void encode(TLSV13SingleExtension& extension);

    // Client: the application may have a say, also when the server names nobody. It is asked once, however often the extension comes.
    void chooseCertificate(TLSV13ExtensionList& request);
};

// ---- Server name and application protocol ----

class tls13ClientHelloServerNameIndicator : public tls13ExtnProcessor {
public:
    // A known name brings the keys of that host.
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloServerNameIndicator, clientHello)

private:
    void useKeysOf(const ZVTString& name, const std::vector<ZVTConstString>& labels);
};

class tls13EncryptedExtensionsServerNameIndicator : public tls13ExtnProcessor {
public:
    using tls13ExtnProcessor::tls13ExtnProcessor;
    static constexpr ExtnPlace places[] = {encryptedExtensions};
    static constexpr TraceNames traceNames = {"tls13EncryptedExtensionsNameIndicator::decode", "tls13EncryptedExtensionsServerNameIndicator::encode"};
    void decode(TLSV13SingleExtension& extension);
    void encode(TLSV13SingleExtension& extension);
};

class tls13EncryptedExtensionsALPN : public tls13SharedAnswer<TLSExtnMethod::ALPN> {  // in the ClientHello it is as ever
public:
    using tls13SharedAnswer::tls13SharedAnswer;
    static constexpr TraceNames traceNames = {"tls13EncryptedExtensionsALPN::decode", "tls13EncryptedExtensionsALPN::encode"};
    void decode(TLSV13SingleExtension& extension);
};

// ---- Pre-shared keys: tickets of earlier connections ----

class tls13ClientHelloPSKKeyExchangeMode : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloPSKKeyExchangeMode, clientHello)
};

class tls13ClientHelloPreSharedKey : public tls13ExtnProcessor {
public:
    // `encode` offers the first ticket, and installs its secrets in a new crypto processor. The binder follows when the hello is complete.
    // `decode` resumes with the first identity that passes every test. When none does, the handshake goes on in full, and the connection is as it
    // was.
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloPreSharedKey, clientHello)

    void forgetFirstHello();  // server: a second hello starts from where the first one did

private:
    bool findSession(TLSV13ServerSideNewSessionTicket& ticket, ZvtSSLSession& found) const;
    bool isSuiteOffered(const ZvtSSLSession& found) const;
    bool tryIdentity(ZVTASNCBuffer identity, unsigned index);
};

class tls13ServerHelloPreSharedKey : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ServerHelloPreSharedKey, serverHello)

    void noteDeclinedTicket();  // client: the server did not resume
};

// ---- Cookie, padding, authentication after the handshake ----

class tls13Cookie : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13Cookie, helloRetryRequest)
};

class tls13CookieEcho : public tls13ExtnProcessor {  // which the server does not look at
public:
    TLS13_EXTENSION_PLACES(tls13CookieEcho, secondClientHello)
    void encode(TLSV13SingleExtension& extension);
};

class tls13Padding : public tls13ExtnProcessor {
public:
    // As long as the handle's `paddingLength` demands.
    TLS13_EXTENSION_PROCESSOR(tls13Padding, clientHello)
};

class tls13ClientHelloPostHandshakeAuth : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloPostHandshakeAuth, clientHello)
};

// ---- Post-quantum key share ----

class tls13ClientHelloPQCKeyShare : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloPQCKeyShare, clientHello)
};

class tls13HelloRetryPQCKeyShare : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13HelloRetryPQCKeyShare, helloRetryRequest)
};

// ---- Certificate status ----

class tls13ClientHelloStatusRequest : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloStatusRequest, clientHello)
};

class tls13CertificateRequestStatusRequest : public tls13ClientHelloStatusRequest {
public:
    using tls13ClientHelloStatusRequest::tls13ClientHelloStatusRequest;
    static constexpr ExtnPlace places[] = {certificateRequest};
    void encode(TLSV13SingleExtension& extension);
};

class tls13CertificateEntryStatusRequest : public tls13ExtnProcessor {
public:
    using tls13ExtnProcessor::tls13ExtnProcessor;
    void decode(TLSV13SingleExtension& extension);
    void encode(TLSV13SingleExtension& extension);

    StapleCheck* staples = nullptr;  // decode needs it
    unsigned entry = 0;              // which certificate of the peer's chain the answer speaks about
};
