#pragma once

#include "codec/display/names.h"
#include "codec/numbers.h"
#include "codec/stream/fields.h"

// The extensions of the hellos up to TLS 1.2: the block that contains them, and one codec for each that has an inner structure.
//
// A block holds generic entries in wire order, including unknown and repeated types. A typed codec reads an entry through `assign`, or directly from
// a stream positioned at the extension's type.

class SSLV3SingleExtension : public Message<SSLV3SingleExtension> {
public:
    ZVT_KINDS("SSLV3SingleExtension", "zvtsslDissector_Composite")
    SSLV3SingleExtension() = default;
    SSLV3SingleExtension(unsigned type, ZVTASNCBuffer body) : extension_type(type) { extension_data.setValue(body); }

    zvtsslDissector_16Bits extension_type;
    zvtsslDissector_Length2ByteVector extension_data;
    static constexpr auto fields = list(&SSLV3SingleExtension::extension_type, &SSLV3SingleExtension::extension_data);

    virtual ZVTString getTypeString() const { return nameOf(NameTable::extensionTypes, extension_type.get()); }
};

class SSLV3ExtensionList : public OwnedList<SSLV3SingleExtension> {
public:
    ZVT_KINDS("SSLV3ExtensionList", "zvtsslDissector_Composite")
};

// The block at the end of a hello. `list` is the relevant member: decode fills it, and encode writes it, or nothing if it is empty.
class SSLV3HelloExtensions : public zvtsslDissector_Length2ByteVector {
public:
    ZVT_KINDS("SSLV3HelloExtensions", "zvtsslDissector_Length2ByteVector")

    SSLV3ExtensionList list;

    void decode(zvtsslData& data) override;  // a hello may end without a block
    void encode(zvtsslData& data) override;
};

// An extension of one type. T provides `decodeBody` and `encodeBody`, which process only the extension's data.
template <class T, unsigned Type, class Base = SSLV3SingleExtension>
class TypedExtension : public Base {
public:
    static constexpr unsigned type = Type;

    void decode(zvtsslData& data) override {
        Base::decode(data);
        if (this->extension_type.get() != Type)
            throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "wrong extension_type");
        zvtsslInnerData body(this->extension_data.value);
        static_cast<T&>(*this).decodeBody(body);
    }
    void encode(zvtsslData& data) override {
        zvtsslData body;
        static_cast<T&>(*this).encodeBody(body);
        this->extension_data.setValue(body.takeBuffer());
        this->extension_type.set(Type);
        Base::encode(data);
    }
};

// An extension whose data is a single list with a length prefix. T's `elements()` returns the vector of elements.
template <class T, unsigned Type, unsigned LengthBytes, class Base = SSLV3SingleExtension>
class ListExtension : public TypedExtension<T, Type, Base> {
public:
    void decodeBody(zvtsslData& body) { decodeList<LengthBytes>(body, static_cast<T&>(*this).elements()); }
    void encodeBody(zvtsslData& body) { encodeList<LengthBytes>(body, static_cast<T&>(*this).elements()); }
};

class SSLV3Extension_SNI : public TypedExtension<SSLV3Extension_SNI, ExtensionType::serverName> {
public:
    ZVT_KINDS("SSLV3Extension_SNI", "SSLV3SingleExtension", "zvtsslDissector_Composite")

    class ServerName : public Message<ServerName> {
    public:
        ZVT_KINDS("zvtsslDissector_Composite")
        zvtsslDissector_8Bits name_type;
        zvtsslDissector_Length2ByteVector host_name;
        static constexpr auto fields = list(&ServerName::name_type, &ServerName::host_name);
    };
    // encode writes the host names; the entries show what was received.
    class ServerNameList : public OwnedList<ServerName> {
    public:
        ZVT_KINDS("ServerName", "zvtsslDissector_Composite")
        std::vector<ZVTString> hostNames;

        void decode(zvtsslData& data) override;
        void encode(zvtsslData& data) override;
    };
    ServerNameList serverNameList;

    void decodeBody(zvtsslData& body) { serverNameList.decode(body); }
    void encodeBody(zvtsslData& body) { serverNameList.encode(body); }
};

class SSLV3Extension_ALPN : public TypedExtension<SSLV3Extension_ALPN, ExtensionType::alpn> {
public:
    ZVT_KINDS("SSLV3Extension_ALPN", "SSLV3SingleExtension", "zvtsslDissector_Composite")

    std::vector<ZVTString> protocolNames;

    void decodeBody(zvtsslData& body);
    void encodeBody(zvtsslData& body);
};

class SSLV3Extension_ECURVES : public ListExtension<SSLV3Extension_ECURVES, ExtensionType::supportedGroups, 2> {
public:
    ZVT_KINDS("SSLV3Extension_ECURVES", "SSLV3SingleExtension", "zvtsslDissector_Composite")

    class namedCurve : public zvtsslDissector_16Bits {
    public:
        using zvtsslDissector_16Bits::zvtsslDissector_16Bits;
        static ZVTString getTypeString(unsigned id) { return nameOf(NameTable::namedCurves, id); }
        ZVTString getTypeString() const { return getTypeString(get()); }
    };
    std::vector<namedCurve> namedCurves;

    auto& elements() { return namedCurves; }
};

class SSLV3Extension_EPOINTS : public ListExtension<SSLV3Extension_EPOINTS, ExtensionType::ecPointFormats, 1> {
public:
    ZVT_KINDS("SSLV3Extension_EPOINTS", "SSLV3SingleExtension", "zvtsslDissector_Composite")

    class ecPointFormat : public zvtsslDissector_8Bits {
    public:
        using zvtsslDissector_8Bits::zvtsslDissector_8Bits;
        ZVTString getTypeString() const { return nameOf(NameTable::pointFormats, get()); }
    };
    std::vector<ecPointFormat> ecPointFormats;

    auto& elements() { return ecPointFormats; }
};

class SSLV3Extension_SA : public ListExtension<SSLV3Extension_SA, ExtensionType::signatureAlgorithms, 2> {
public:
    ZVT_KINDS("SSLV3Extension_SA", "SSLV3SingleExtension", "zvtsslDissector_Composite")

    class SignatureAndHashAlgorithm : public zvtsslDissector {
    public:
        SignatureAndHashAlgorithm() = default;
        SignatureAndHashAlgorithm(unsigned hashCode, unsigned signatureCode) : hash(hashCode), signature(signatureCode) {}

        zvtsslDissector_8Bits hash;
        zvtsslDissector_8Bits signature;

        void decode(zvtsslData& data) override;
        void encode(zvtsslData& data) override;
        unsigned size() const override { return 2; }
        ZVTString getHashTypeString() const { return nameOf(NameTable::hashes, hash.get()); }
        ZVTString getSignatureTypeString() const { return nameOf(NameTable::signatures, signature.get()); }
    };
    std::vector<SignatureAndHashAlgorithm> signatureAndHashAlgorithms;

    auto& elements() { return signatureAndHashAlgorithms; }
};

// ---- Certificate status ----

class CSR_CertificateStatusRequest : public Message<CSR_CertificateStatusRequest> {
public:
    ZVT_KINDS("CSR_CertificateStatusRequest", "zvtsslDissector_Composite")
    zvtsslDissector_8Bits status_type;  // 1, ocsp
    zvtsslDissector_Length2ByteVector responder_id_list;
    zvtsslDissector_Length2ByteVector request_extensions;
    static constexpr auto fields = list(&CSR_CertificateStatusRequest::status_type, &CSR_CertificateStatusRequest::responder_id_list,
                                        &CSR_CertificateStatusRequest::request_extensions);

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
};

class SSLV3Extension_CSR : public TypedExtension<SSLV3Extension_CSR, ExtensionType::statusRequest> {
public:
    ZVT_KINDS("SSLV3Extension_CSR", "SSLV3SingleExtension", "zvtsslDissector_Composite")

    CSR_CertificateStatusRequest request;

    void decodeBody(zvtsslData& body);  // an empty body is an acknowledgement
    void encodeBody(zvtsslData& body) { request.encode(body); }
};

class CertificateStatusRequestItemV2 : public Message<CertificateStatusRequestItemV2> {
public:
    ZVT_KINDS("CertificateStatusRequestItemV2", "zvtsslDissector_Composite")
    zvtsslDissector_8Bits status_type;      // 1 ocsp, 2 ocsp_multi; always encoded as 2
    zvtsslDissector_16Bits request_length;  // encoded unchanged: set it to 4 plus the bytes of both vectors
    zvtsslDissector_Length2ByteVector responder_id_list;
    zvtsslDissector_Length2ByteVector request_extensions;
    static constexpr auto fields = list(&CertificateStatusRequestItemV2::status_type, &CertificateStatusRequestItemV2::request_length,
                                        &CertificateStatusRequestItemV2::responder_id_list, &CertificateStatusRequestItemV2::request_extensions);

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
};

class SSLV3Extension_CSRV2 : public TypedExtension<SSLV3Extension_CSRV2, ExtensionType::statusRequestV2> {
public:
    ZVT_KINDS("SSLV3Extension_CSRV2", "SSLV3SingleExtension", "zvtsslDissector_Composite")

    class CertificateStatusRequestListV2 : public OwnedList<CertificateStatusRequestItemV2> {
    public:
        ZVT_KINDS("CertificateStatusRequestListV2", "zvtsslDissector_Composite")
    };
    CertificateStatusRequestListV2 list;

    void decodeBody(zvtsslData& body);
    void encodeBody(zvtsslData& body);
};

// ---- One undivided body, or none ----

template <class T, unsigned Type>
class BodyExtension : public TypedExtension<T, Type> {
public:
    zvtsslDissector_Opaque body;

    void decodeBody(zvtsslData& data) { body.decode(data); }
    void encodeBody(zvtsslData& data) { body.encode(data); }
};

class SSLV3Extension_ETM : public BodyExtension<SSLV3Extension_ETM, ExtensionType::encryptThenMac> {
public:
    ZVT_KINDS("SSLV3Extension_ETM", "SSLV3SingleExtension", "zvtsslDissector_Composite")
};

class SSLV3Extension_EMS : public BodyExtension<SSLV3Extension_EMS, ExtensionType::extendedMasterSecret> {
public:
    ZVT_KINDS("SSLV3Extension_EMS", "SSLV3SingleExtension", "zvtsslDissector_Composite")
};

class SSLV3Extension_ST : public BodyExtension<SSLV3Extension_ST, ExtensionType::sessionTicket> {
public:
    ZVT_KINDS("SSLV3Extension_ST", "SSLV3SingleExtension", "zvtsslDissector_Composite")
};

class SSLV3Extension_PADDING : public BodyExtension<SSLV3Extension_PADDING, ExtensionType::padding> {
public:
    ZVT_KINDS("SSLV3Extension_PADDING", "SSLV3SingleExtension", "zvtsslDissector_Composite")
    SSLV3Extension_PADDING() = default;                     // for decoding
    explicit SSLV3Extension_PADDING(unsigned helloLength);  // pads to 512 bytes plus its own header; throws ERROR_VALUE outside 256 to 512

    void decodeBody(zvtsslData& data);
};

class SSLV3Extension_LTS : public TypedExtension<SSLV3Extension_LTS, ExtensionType::longTermSupport> {
public:
    ZVT_KINDS("SSLV3Extension_LTS", "SSLV3SingleExtension", "zvtsslDissector_Composite")

    void decodeBody(zvtsslData& body);
    void encodeBody(zvtsslData&) {}
};

// ---- Trusted CAs ----

// Peers use two forms. That of this library has no total length, and a 2-byte length before each hash. Other clients send the standard form, with a
// total length and bare hashes. decode accepts both forms; encode writes the one of this library.
class SSLV3Extension_TCA : public TypedExtension<SSLV3Extension_TCA, ExtensionType::trustedCaKeys> {
public:
    ZVT_KINDS("SSLV3Extension_TCA", "SSLV3SingleExtension", "zvtsslDissector_Composite")

    // One CA, identified by the field for its kind: 0 none, 1 hash of its key, 2 its name in DER, 3 hash of its certificate.
    class TrustedAuthority : public zvtsslDissector_Composite {
    public:
        TrustedAuthority() = default;
        explicit TrustedAuthority(unsigned kind);  // throws ERROR_VALUE above 3

        std::uint32_t identifierKind = 0;
        zvtsslDissector_8Bits identifier_type;
        zvtsslDissector_Length2ByteVector x509_name;
        zvtsslDissector_Length2ByteVector key_sha1_hash;
        zvtsslDissector_Length2ByteVector cert_sha1_hash;

        void decode(zvtsslData& data) override;
        void decodePublished(zvtsslData& data);
        void encode(zvtsslData& data) override;
        unsigned count() const override { return identifier() != nullptr ? 2 : 1; }
        using zvtsslDissector_Composite::at;
        const zvtsslDissector& at(unsigned index) const override;

    private:
        const zvtsslDissector_Length2ByteVector* identifier() const;
        zvtsslDissector_Length2ByteVector* identifier();
        void decodeKind(zvtsslData& data);
    };
    class TrustedAuthorities : public OwnedList<TrustedAuthority> {};
    TrustedAuthorities authorities;

    void decodeBody(zvtsslData& body);
    void encodeBody(zvtsslData& body) { authorities.encode(body); }

private:
    bool decodePublishedList(zvtsslData& body);
};

// ---- Next protocol ----

class SSLV3Extension_NPN : public TypedExtension<SSLV3Extension_NPN, ExtensionType::nextProtocolNegotiation> {
public:
    ZVT_KINDS("SSLV3Extension_NPN", "SSLV3SingleExtension", "zvtsslDissector_Composite")

    class Next_protocol_negotiation : public OwnedList<zvtsslDissector_Length1ByteVector> {
    public:
        ZVT_KINDS("Next_protocol_negotiation", "zvtsslDissector_Composite")
    };
    Next_protocol_negotiation protocols;

    void decodeBody(zvtsslData& body) { protocols.decode(body); }
    void encodeBody(zvtsslData& body) { protocols.encode(body); }
};
