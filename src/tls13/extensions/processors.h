#pragma once

#include "session/tls13ticket.h"
#include "tls13/extensions/shared.h"

class StapleCheck;

// The processors of the extensions: usually one class for each extension and kind of message.

// ---- Versions ----

std::vector<TLSV13Version> getEnabledVersions(const SSLHandle& engine);  // the enabled ones from TLS 1.3 to 1.0

class tls13ClientHelloSupportedVersions : public tls13ExtnProcessor {
public:
    // `decode` throws Code::fallbackSignal if the client supports only older versions.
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
    // Sent only if the current group is not the server's first choice.
    TLS13_EXTENSION_PROCESSOR(tls13EncryptedExtensionsSupportedGroups, encryptedExtensions)
};

class tls13ClientHelloKeyShare : public tls13ExtnProcessor {
public:
    // `decode` runs after that of supported_groups. It accepts no share if a retry is necessary.
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloKeyShare, clientHello)

protected:
    using Shares = std::vector<TLSV13Extension_KeyShare_Entry>;

    void checkShares(const Shares& shares) const;
    void offerShare(TLSV13SingleExtension& extension, std::uint32_t group, bool isSealed);
    void acceptShare(const TLSV13Extension_KeyShare_Entry& share, bool isSealed);  // computes the shared secret
};

class tls13ClientHelloRetryKeyShare : public tls13ClientHelloKeyShare {  // one share, for the group that the server has requested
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

    // Client: lets the application choose a certificate, even if the server names no authorities. It is asked only once, however often the extension
    // occurs.
    void chooseCertificate(TLSV13ExtensionList& request);
};

// ---- Server name and application protocol ----

class tls13ClientHelloServerNameIndicator : public tls13ExtnProcessor {
public:
    // If the name is known, loads the keys of that host.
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

class tls13EncryptedExtensionsALPN : public tls13SharedAnswer<TLSExtnMethod::ALPN> {  // the ClientHello uses the older versions' extension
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
    // `encode` offers the first ticket, and installs its secrets in a new crypto processor. The binder is added when the hello is complete. `decode`
    // resumes with the first identity that passes all tests. If there is none, the handshake continues as a full one, and the connection is
    // unchanged.
    TLS13_EXTENSION_PROCESSOR(tls13ClientHelloPreSharedKey, clientHello)

    void forgetFirstHello();  // server: call this before a second hello, so that it starts from the same state as the first

private:
    bool findSession(TLSV13ServerSideNewSessionTicket& ticket, ZvtSSLSession& found) const;
    bool isSuiteOffered(const ZvtSSLSession& found) const;
    bool tryIdentity(ZVTASNCBuffer identity, unsigned index);
};

class tls13ServerHelloPreSharedKey : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13ServerHelloPreSharedKey, serverHello)

    void noteDeclinedTicket();  // client: call this if the server has not resumed the session
};

// ---- Cookie, padding, authentication after the handshake ----

class tls13Cookie : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PROCESSOR(tls13Cookie, helloRetryRequest)
};

class tls13CookieEcho : public tls13ExtnProcessor {  // sent by a client; this library's server does not check it
public:
    TLS13_EXTENSION_PLACES(tls13CookieEcho, secondClientHello)
    void encode(TLSV13SingleExtension& extension);
};

class tls13Padding : public tls13ExtnProcessor {
public:
    // `paddingLength` in the handle determines its size.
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

    StapleCheck* staples = nullptr;  // required by decode
    unsigned entry = 0;              // the certificate of the peer's chain to which the answer refers
};
