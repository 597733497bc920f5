#pragma once

#include <cstdint>
#include <optional>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "codec/tls/certificate.h"
#include "codec/tls/extensions.h"
#include "engine/alerts.h"
#include "engine/protocol.h"
#include "state/settings.h"

// The hello extensions of SSLv3 to TLS 1.2, one class each:
//
//     client  getExtensionRequest    ---->  parseExtensionRequest  server
//             parseExtensionReply    <----  its result
//
// Extensions are always passed as a whole, with type and length; an empty buffer means that none is sent. A method object lives for one call: offers
// and agreements are stored in the connection's handle and session. A refusal sends its alert and throws, usually Code::Engine::badMessage.
//
// The TLS 1.3 hello uses getExtensionRequest too. Set `eccSuitesAllowed` first, and call each method once per hello, because it records the offers
// against which an older ServerHello is checked after a fallback.
namespace TLSExtnMethod {

// Decodes all of the bytes, or returns nothing.
template <class Codec>
std::optional<Codec> tryDecode(ZVTASNCBuffer bytes) {
    try {
        zvtsslData data(bytes);
        std::optional<Codec> codec(std::in_place);
        codec->decode(data);
        if (data.getRemaining() == 0)
            return codec;
    } catch (const ZVTException& exception) {
        traceMessage(exception.what(), ZVTTraceMask::failure);
    }
    return std::nullopt;
}

// Whether a status request may pass these bytes to the responder: none, or a list of extensions in DER.
bool areOCSPRequestExtensions(ZVTASNCBuffer der);

class OBJECT {
public:
    OBJECT(SSLHandle* handle, SSLProtocol* version) : shp(*handle), protocol(*version) {}
    OBJECT(const OBJECT&) = delete;
    OBJECT& operator=(const OBJECT&) = delete;
    virtual ~OBJECT() = default;

    virtual ZVTBuffer getExtensionRequest() { return {}; }
    virtual void parseExtensionReply(ZVTASNCBuffer) {}
    virtual ZVTBuffer parseExtensionRequest(ZVTASNCBuffer) { return {}; }

protected:
    SSLHandle& shp;
    SSLProtocol& protocol;

    [[noreturn]] void refuse(Alert::Description description, const char* text, int code = Code::Engine::badMessage,
                             const char* file = __builtin_FILE(), int line = __builtin_LINE());
    virtual void tellPeer(Alert::Description description, const char* text, int code);  // sends the alert before refuse throws, or throws itself
    const EnvironmentHandle& environment() const;
    SecureSocSettings& settings() const;
    ZvtSSLSession& session() const { return *shp.session; }

    // Decodes bytes from the peer. If that fails, sends decode_error, and throws with this text.
    template <class Codec>
    Codec decode(ZVTASNCBuffer bytes, const char* refusal, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
        if (std::optional<Codec> codec = tryDecode<Codec>(bytes))
            return std::move(*codec);
        refuse(Alert::decodeError, refusal, Code::Engine::badMessage, file, line);
    }
    // Returns the data of an extension, which must have at least `minimum` bytes.
    ZVTBuffer readBody(ZVTASNCBuffer extension, const char* refusal, unsigned minimum = 0);
    // An acknowledgement has no data.
    template <class Codec>
    void checkEmptyReply(ZVTASNCBuffer extension, const char* notValid, const char* notEmpty) {
        if (decode<Codec>(extension, notValid).extension_data.length != 0)
            refuse(Alert::decodeError, notEmpty);
    }
};

template <class Codec>
ZVTBuffer encodeExtension(Codec&& codec) {
    zvtsslData out;
    codec.encode(out);
    return out.takeBuffer();
}
inline ZVTBuffer encodeExtension(unsigned type, ZVTASNCBuffer body = {}) {
    return encodeExtension(SSLV3SingleExtension(type, body));
}

// Common to all method classes.
template <std::uint32_t Type>
class Method : public OBJECT {
public:
    using OBJECT::OBJECT;
    static constexpr std::uint32_t type = Type;
};

class SNI : public Method<ExtensionType::serverName> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;

private:
    ZVTBuffer readHostName(ZVTASNCBuffer extension);
    ZVTBuffer selectKeys(const ZVTBuffer& name, const ZVTBuffer& previousName);
};

class MFL : public Method<ExtensionType::maxFragmentLength> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;

private:
    void takeSize(ZVTASNCBuffer extension, const char* badLength);
};

class TCA : public Method<ExtensionType::trustedCaKeys> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;
};

class CSR : public Method<ExtensionType::statusRequest> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;

    // Checks the answer for the peer's own certificate; session and handle must contain its chain. A refusal throws with the alert in getExtra(), and
    // does not send it, so that TLS 1.3 can use this function too. The chain itself has to be validated next.
    void verifyOCSPResponse(TLSV10CertificateStatus& status);
    // Writes an answer for the own certificate into the message, or does not change the message.
    void generateOCSPResponse(TLSV10CertificateStatus& status, const ZVTBuffer& requestExtensions);
};

class EC_NC : public Method<ExtensionType::supportedGroups> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;
};

class EC_PF : public Method<ExtensionType::ecPointFormats> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;

private:
    void checkFormats(ZVTASNCBuffer extension);
};

class SA : public Method<ExtensionType::signatureAlgorithms> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;
};

class ALPN : public Method<ExtensionType::alpn> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;
};

class MCSR : public Method<ExtensionType::statusRequestV2> {  // status_request_v2
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;

    // As in CSR, but with an answer for each certificate of the chain, starting with the leaf.
    void verifyOCSPResponse(TLSV10CertificateStatus& status);
    void generateOCSPResponse(TLSV10CertificateStatus& status);
};

class PADDING : public Method<ExtensionType::padding> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;  // needs `paddingLength`, the length of the hello without padding
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;
};

class ETM : public Method<ExtensionType::encryptThenMac> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;
};

class EMS : public Method<ExtensionType::extendedMasterSecret> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;
};

class LTS : public Method<ExtensionType::longTermSupport> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;

private:
    void restrictConnection();
};

class ST : public Method<ExtensionType::sessionTicket> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;

private:
    void openTicket(ZVTASNCBuffer ticket);
};

class SV : public Method<ExtensionType::supportedVersions> {  // supported_versions of a hello up to TLS 1.2
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
};

class ER : public Method<ExtensionType::extendedRandom> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;
};

class NPN : public Method<ExtensionType::nextProtocolNegotiation> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;
};

class RI : public Method<ExtensionType::renegotiationInfo> {
public:
    using Method::Method;
    ZVTBuffer getExtensionRequest() override;
    void parseExtensionReply(ZVTASNCBuffer extension) override;
    ZVTBuffer parseExtensionRequest(ZVTASNCBuffer extension) override;  // empty: the client has sent the signalling suite instead

private:
    ZVTBuffer readVerifyData(ZVTASNCBuffer extension);
};

}  // namespace TLSExtnMethod
