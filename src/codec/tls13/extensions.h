#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "cms/base/trace.h"
#include "codec/numbers.h"
#include "codec/tls/extensions.h"
#include "codec/tls/handshake.h"
#include "codec/tls/records.h"

// The hello extensions of TLS 1.3: the block that contains them, and one typed codec for each.
//
// A decoded block holds generic entries in wire order, including unknown and repeated types. `assign` converts an entry to its typed codec, which
// checks the type, and a typed codec to an entry.

// ---- Versions ----

class TLSV13Version : public SSLVersion {
public:
    ZVT_KINDS("TLSV13Version", "SSLVersion")
    using SSLVersion::SSLVersion;
    static ZVTString getTypeString(unsigned version);
    ZVTString getTypeString() const override { return getTypeString(getValue()); }
};

// Always encoded as TLS 1.2, whatever its value.
class TLSV13LegacyProtocolVersion : public TLSV13Version {
public:
    ZVT_KINDS("TLSV13LegacyProtocolVersion", "TLSV13Version", "SSLVersion")
    TLSV13LegacyProtocolVersion() : TLSV13Version(3, 3) {}
    void encode(zvtsslData& data) override {
        set(3, 3);
        TLSV13Version::encode(data);
    }
};

// ---- The block of a message ----

// One extension of any type, and the base class of the typed ones. The type is 65535 until it is known.
class TLSV13SingleExtension : public SSLV3SingleExtension {
public:
    ZVT_KINDS("TLSV13SingleExtension", "SSLV3SingleExtension", "zvtsslDissector_Composite")
    using SSLV3SingleExtension::SSLV3SingleExtension;
    TLSV13SingleExtension() { extension_type.set(0xFFFF); }
    static ZVTString getTypeString(unsigned type);
    ZVTString getTypeString() const override { return getTypeString(extension_type.get()); }
};

class TLSV13ExtensionList : public OwnedList<TLSV13SingleExtension> {
public:
    ZVT_KINDS("TLSV13ExtensionList", "SSLV3ExtensionList", "zvtsslDissector_Composite")
    void addEncoded(ZVTASNCBuffer extensions);   // complete extensions in wire format
    TLSV13SingleExtension* find(unsigned type);  // the first one of this type, or null
};

// Use `list` to read and write. `length` and `value` are its bytes as last decoded or encoded.
//
// If a message ends before the block, decode does not change the object. encode always writes the length, 00 00 for an empty list.
class TLSV13HelloExtensions : public zvtsslDissector_Length2ByteVector {
public:
    ZVT_KINDS("TLSV13HelloExtensions", "zvtsslDissector_Length2ByteVector")
    TLSV13ExtensionList list;

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
};

// ---- The frame of the typed extensions ----

// Elements after one length prefix, stored by value.
template <unsigned PrefixBytes, class Element>
class PrefixedList : public std::vector<Element> {
public:
    using std::vector<Element>::vector;
    using std::vector<Element>::operator=;
    void decode(zvtsslData& data) { decodeList<PrefixBytes>(data, *this); }
    void encode(zvtsslData& data) { encodeList<PrefixBytes>(data, *this); }
};

// A structure inside an extension: it has fields, but no name and no text form of its own.
template <class T>
class TLSV13Element : public Message<T> {
public:
    std::span<const std::string_view> kinds() const override { return {}; }
    std::ostream& display(std::ostream& out, int, const ZVTString&) const override { return this->printIndent(out); }
};

// Entry and exit trace records for an operation that many classes share, with the name of the object's class.
class CodecTrace {
public:
    CodecTrace(const zvtsslDissector& object, const char* operation, const char* file = __builtin_FILE(), int line = __builtin_LINE());

private:
    ZVTString d_name;
    std::optional<TraceFunctionGuard> d_guard;
};

// An extension whose body consists of the members in T::body. Any bytes after them are ignored.
template <class T, unsigned Type>
class TLSV13Extension : public TypedExtension<T, Type, TLSV13SingleExtension> {
public:
    void decode(zvtsslData& data) override {
        const CodecTrace trace(*this, "decode");
        TypedExtension<T, Type, TLSV13SingleExtension>::decode(data);
    }
    void encode(zvtsslData& data) override {
        const CodecTrace trace(*this, "encode");
        TypedExtension<T, Type, TLSV13SingleExtension>::encode(data);
    }
    void decodeBody(zvtsslData& data) {
        std::apply([&](auto... members) { ((static_cast<T&>(*this).*members).decode(data), ...); }, T::body);
    }
    void encodeBody(zvtsslData& data) {
        std::apply([&](auto... members) { ((static_cast<T&>(*this).*members).encode(data), ...); }, T::body);
    }
};

#define ZVT_TLSV13_EXTENSION_KINDS(Name) ZVT_KINDS(Name, "TLSV13SingleExtension", "SSLV3SingleExtension", "zvtsslDissector_Composite")

// ---- Versions and cookie ----

class TLSV13Extension_SupportedVersions_ClientHello
    : public TLSV13Extension<TLSV13Extension_SupportedVersions_ClientHello, ExtensionType::supportedVersions> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_SupportedVersions_ClientHello")
    PrefixedList<1, TLSV13Version> versions;
    static constexpr auto body = list(&TLSV13Extension_SupportedVersions_ClientHello::versions);
};

class TLSV13Extension_SupportedVersions_ServerHello
    : public TLSV13Extension<TLSV13Extension_SupportedVersions_ServerHello, ExtensionType::supportedVersions> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_SupportedVersions_ServerHello")
    TLSV13Version selected_version;
    static constexpr auto body = list(&TLSV13Extension_SupportedVersions_ServerHello::selected_version);
};

class TLSV13Extension_Cookie : public TLSV13Extension<TLSV13Extension_Cookie, ExtensionType::cookie> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_Cookie")
    zvtsslDissector_Length2ByteVector cookie;
    static constexpr auto body = list(&TLSV13Extension_Cookie::cookie);
};

// ---- Signature schemes and groups ----

class TLSV13Extension_Signature_Schemes : public TLSV13Extension<TLSV13Extension_Signature_Schemes, ExtensionType::signatureAlgorithms> {
public:
    class Signature_Scheme : public zvtsslDissector_16Bits {
    public:
        using zvtsslDissector_16Bits::zvtsslDissector_16Bits;
        static ZVTString getTypeString(unsigned code);
        ZVTString getTypeString() const { return getTypeString(get()); }
    };

    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_Signature_Schemes")
    PrefixedList<2, Signature_Scheme> schemes;
    static constexpr auto body = list(&TLSV13Extension_Signature_Schemes::schemes);
};

class TLSV13Extension_Signature_Schemes_Certificate
    : public TLSV13Extension<TLSV13Extension_Signature_Schemes_Certificate, ExtensionType::signatureAlgorithmsCert> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_Signature_Schemes_Certificate")
    PrefixedList<2, TLSV13Extension_Signature_Schemes::Signature_Scheme> schemes;
    static constexpr auto body = list(&TLSV13Extension_Signature_Schemes_Certificate::schemes);
};

class TLSV13Extension_Supported_Groups_Named_Group : public zvtsslDissector_16Bits {
public:
    using zvtsslDissector_16Bits::zvtsslDissector_16Bits;
    static ZVTString getTypeString(unsigned code);
    ZVTString getTypeString() const { return getTypeString(get()); }
};

class TLSV13Extension_Supported_Groups : public TLSV13Extension<TLSV13Extension_Supported_Groups, ExtensionType::supportedGroups> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_Supported_Groups")
    PrefixedList<2, TLSV13Extension_Supported_Groups_Named_Group> groups;
    static constexpr auto body = list(&TLSV13Extension_Supported_Groups::groups);
};

// ---- Key shares ----

class TLSV13Extension_KeyShare_Entry : public TLSV13Element<TLSV13Extension_KeyShare_Entry> {
public:
    TLSV13Extension_Supported_Groups_Named_Group group;
    zvtsslDissector_Length2ByteVector key_exchange;
    static constexpr auto fields = list(&TLSV13Extension_KeyShare_Entry::group, &TLSV13Extension_KeyShare_Entry::key_exchange);
};

class TLSV13Extension_KeyShare_ClientHello : public TLSV13Extension<TLSV13Extension_KeyShare_ClientHello, ExtensionType::keyShare> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_KeyShare_ClientHello")
    PrefixedList<2, TLSV13Extension_KeyShare_Entry> client_shares;
    static constexpr auto body = list(&TLSV13Extension_KeyShare_ClientHello::client_shares);
};

class TLSV13Extension_KeyShare_ServerHello : public TLSV13Extension<TLSV13Extension_KeyShare_ServerHello, ExtensionType::keyShare> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_KeyShare_ServerHello")
    TLSV13Extension_KeyShare_Entry server_share;
    static constexpr auto body = list(&TLSV13Extension_KeyShare_ServerHello::server_share);
};

class TLSV13Extension_KeyShare_HelloRetryRequest : public TLSV13Extension<TLSV13Extension_KeyShare_HelloRetryRequest, ExtensionType::keyShare> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_KeyShare_HelloRetryRequest")
    TLSV13Extension_Supported_Groups_Named_Group selected_group;
    static constexpr auto body = list(&TLSV13Extension_KeyShare_HelloRetryRequest::selected_group);
};

// Our own extension between two libraries in the post-quantum mode: a public key in the ClientHello, a ciphertext in the HelloRetryRequest. For all
// other peers, the type is one of the reserved values that must be ignored.
class TLSV13Extension_PQCKeyShare : public TLSV13Extension<TLSV13Extension_PQCKeyShare, ExtensionType::pqcKeyShare> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_PQCKeyShare")
    zvtsslDissector_Length2ByteVector key_exchange;
    static constexpr auto body = list(&TLSV13Extension_PQCKeyShare::key_exchange);
};

// ---- Pre-shared keys ----

class TLSV13Extension_PSKKeyExchangeMode : public TLSV13Extension<TLSV13Extension_PSKKeyExchangeMode, ExtensionType::pskKeyExchangeModes> {
public:
    class PskKeyExchangeModes : public zvtsslDissector_8Bits {  // 0 the key alone, 1 with a key exchange
    public:
        using zvtsslDissector_8Bits::zvtsslDissector_8Bits;
        static ZVTString getTypeString(unsigned mode);
        ZVTString getTypeString() const { return getTypeString(get()); }
    };

    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_PSKKeyExchangeMode")
    PrefixedList<1, PskKeyExchangeModes> modes;
    static constexpr auto body = list(&TLSV13Extension_PSKKeyExchangeMode::modes);
};

// Binder k belongs to identity k. The codec does not check that their numbers match.
class TLSV13Extension_PreSharedKey_ClientHello : public TLSV13Extension<TLSV13Extension_PreSharedKey_ClientHello, ExtensionType::preSharedKey> {
public:
    class PskIdentity : public TLSV13Element<PskIdentity> {
    public:
        zvtsslDissector_Length2ByteVector identity;
        zvtsslDissector_32Bits obfuscated_ticket_age;
        static constexpr auto fields = list(&PskIdentity::identity, &PskIdentity::obfuscated_ticket_age);
    };
    class PskBinderEntry : public TLSV13Element<PskBinderEntry> {
    public:
        zvtsslDissector_Length1ByteVector binder;
        static constexpr auto fields = list(&PskBinderEntry::binder);
    };

    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_PreSharedKey_ClientHello")
    PrefixedList<2, PskIdentity> identities;
    PrefixedList<2, PskBinderEntry> binders;
    static constexpr auto body = list(&TLSV13Extension_PreSharedKey_ClientHello::identities, &TLSV13Extension_PreSharedKey_ClientHello::binders);
};

class TLSV13Extension_PreSharedKey_ServerHello : public TLSV13Extension<TLSV13Extension_PreSharedKey_ServerHello, ExtensionType::preSharedKey> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_PreSharedKey_ServerHello")
    zvtsslDissector_16Bits selected_identity;  // index into the client's identities
    static constexpr auto body = list(&TLSV13Extension_PreSharedKey_ServerHello::selected_identity);
};

// Only a NewSessionTicket gives a size. If it is 0, encode leaves the extension's data as they are.
class TLSV13Extension_EarlyDataIndication : public TLSV13Extension<TLSV13Extension_EarlyDataIndication, ExtensionType::earlyData> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_EarlyDataIndication")
    zvtsslDissector_32Bits max_early_data_size;
    void decodeBody(zvtsslData& data);
    void encodeBody(zvtsslData& data);
};

class TLSV13Extension_TicketRequest : public TLSV13Extension<TLSV13Extension_TicketRequest, ExtensionType::ticketRequest> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_TicketRequest")
    zvtsslDissector_8Bits request;
    static constexpr auto body = list(&TLSV13Extension_TicketRequest::request);
    void decodeBody(zvtsslData& data);
};

// ---- Certificates ----

class TLSV13Extension_PostHandshakeAuth : public TLSV13Extension<TLSV13Extension_PostHandshakeAuth, ExtensionType::postHandshakeAuth> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_PostHandshakeAuth")
    zvtsslDissector_Opaque content;  // empty, unless the peer has sent something
    static constexpr auto body = list(&TLSV13Extension_PostHandshakeAuth::content);
    void decodeBody(zvtsslData& data);
};

class TLSV13Extension_CertificateAuthorities : public TLSV13Extension<TLSV13Extension_CertificateAuthorities, ExtensionType::certificateAuthorities> {
public:
    class DistinguishedName : public TLSV13Element<DistinguishedName> {
    public:
        zvtsslDissector_Length2ByteVector name;  // DER
        static constexpr auto fields = list(&DistinguishedName::name);
    };

    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_CertificateAuthorities")
    PrefixedList<2, DistinguishedName> authorities;
    static constexpr auto body = list(&TLSV13Extension_CertificateAuthorities::authorities);
};

class TLSV13Extension_OIDFilters : public TLSV13Extension<TLSV13Extension_OIDFilters, ExtensionType::oidFilters> {
public:
    class OIDFilter : public TLSV13Element<OIDFilter> {
    public:
        zvtsslDissector_Length1ByteVector certificate_extension_oid;  // DER
        zvtsslDissector_Length2ByteVector certificate_extension_values;
        static constexpr auto fields = list(&OIDFilter::certificate_extension_oid, &OIDFilter::certificate_extension_values);
    };

    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_OIDFilters")
    PrefixedList<2, OIDFilter> filters;
    static constexpr auto body = list(&TLSV13Extension_OIDFilters::filters);
};

// The stapled answer for a certificate. An empty body does not change `status`.
class TLSV13Extension_StatusRequest_CertificateEntry
    : public TLSV13Extension<TLSV13Extension_StatusRequest_CertificateEntry, ExtensionType::statusRequest> {
public:
    ZVT_TLSV13_EXTENSION_KINDS("TLSV13Extension_StatusRequest_CertificateEntry")
    TLSV10CertificateStatus status;
    static constexpr auto body = list(&TLSV13Extension_StatusRequest_CertificateEntry::status);
    void decodeBody(zvtsslData& data);
};

// server_name uses the codec of the older versions, and its table of type names.
class TLSV13Extension_SNI : public SSLV3Extension_SNI {
public:
    ZVT_KINDS("TLSV13Extension_SNI", "SSLV3Extension_SNI", "SSLV3SingleExtension", "zvtsslDissector_Composite")
};
