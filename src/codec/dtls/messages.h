#pragma once

#include "codec/tls/handshake.h"

// Records and handshake messages of DTLS 1.0 and 1.2. Flights, reassembly and the cutting into fragments: dtlsflight.h.

// Holds the version as the engine counts it, (1,0) and (1,2), beside its complement on the wire, FE FF and FE FD. What SSLVersion compares
// and names is the wire form, so the newer version is the smaller one.
class DTLSVersion : public SSLVersion {
public:
    ZVT_KINDS("DTLSVersion", "SSLVersion")
    DTLSVersion() = default;
    DTLSVersion(unsigned majorNumber, unsigned minorNumber) : dtlsMajor(majorNumber), dtlsMinor(minorNumber) { syncWireVersion(); }

    zvtsslDissector_8Bits dtlsMajor;
    zvtsslDissector_8Bits dtlsMinor;

    void syncWireVersion() { set(~dtlsMajor.get(), ~dtlsMinor.get()); }
    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
};

class DTLSSequenceNumber : public Message<DTLSSequenceNumber> {  // 48 bits
public:
    ZVT_KINDS("DTLSSequenceNumber", "zvtsslDissector_Composite")
    zvtsslDissector_16Bits high;
    zvtsslDissector_32Bits low;
    static constexpr auto fields = list(&DTLSSequenceNumber::high, &DTLSSequenceNumber::low);

    void set(unsigned highPart, unsigned lowPart);
    void reset() { set(0, 0); }
    std::uint64_t getNumber() const { return std::uint64_t(high.get()) << 32 | low.get(); }
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

class DTLSV10Record : public Message<DTLSV10Record> {
public:
    ZVT_KINDS("DTLSV10Record", "zvtsslDissector_Composite")
    static constexpr unsigned headerSize = 13;

    SSLV3ContentType contentType;
    DTLSVersion version;
    zvtsslDissector_16Bits epoch;
    DTLSSequenceNumber sequenceNumber;
    zvtsslDissector_16Bits length;
    zvtsslDissector_Opaque fragment;
    static constexpr auto fields = list(&DTLSV10Record::contentType, &DTLSV10Record::version, &DTLSV10Record::epoch, &DTLSV10Record::sequenceNumber,
                                        &DTLSV10Record::length, &DTLSV10Record::fragment);

    void decode(zvtsslData& data) override;  // 300000 when it is short, with the position in front; 300002 for type 0, behind the record
    void encode(zvtsslData& data) override;
    void encodeMacHeader(zvtsslData& data) { encodeMacHeader(data, length.get()); }  // replaces the content of the stream, like the next one
    void encodeMacInput(zvtsslData& data, unsigned lengthOverride);                  // header and fragment; 0 keeps the length

private:
    void encodeMacHeader(zvtsslData& data, unsigned macLength);
};

class DTLSV10ChangeCipherSpec : public SSLV3ChangeCipherSpec {
public:
    ZVT_KINDS("DTLSV10ChangeCipherSpec", "SSLV3ChangeCipherSpec", "zvtsslDissector_Composite")
};

class DTLSV10HandshakeFragment : public Message<DTLSV10HandshakeFragment> {
public:
    ZVT_KINDS("DTLSV10HandshakeFragment", "zvtsslDissector_Composite")
    static constexpr unsigned headerSize = 12;

    class hs_msg_type : public zvtsslDissector_8Bits {
    public:
        ZVT_KINDS("hs_msg_type", "zvtsslDissector_8Bits")
        std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
    };
    class hs_body : public SSLV3Handshake::hs_body {
    public:
        ZVT_KINDS("hs_body", "zvtsslDissector_Opaque")
    };

    hs_msg_type msg_type;
    zvtsslDissector_24Bits length;  // of the whole message
    zvtsslDissector_16Bits message_seq;
    zvtsslDissector_24Bits fragment_offset;
    zvtsslDissector_24Bits fragment_length;
    hs_body body;
    static constexpr auto fields =
        list(&DTLSV10HandshakeFragment::msg_type, &DTLSV10HandshakeFragment::length, &DTLSV10HandshakeFragment::message_seq,
             &DTLSV10HandshakeFragment::fragment_offset, &DTLSV10HandshakeFragment::fragment_length, &DTLSV10HandshakeFragment::body);

    void decode(zvtsslData& data) override;  // leaves the position in front when it fails
    void encode(zvtsslData& data) override;  // fragment_length follows from the body, all else is written as it stands
    unsigned count() const override { return d_complete ? 6 : 5; }
    bool isWholeMessage() const { return length.get() == fragment_length.get() && fragment_offset.get() == 0; }
    ZVTString getTypeString() const { return nameOf(NameTable::dtlsHandshakeTypes, msg_type.get()); }

private:
    bool d_complete = true;
};

class DTLSV10Handshake : public DTLSV10HandshakeFragment {  // a whole message
public:
    ZVT_KINDS("DTLSV10Handshake", "DTLSV10HandshakeFragment", "zvtsslDissector_Composite")
    DTLSV10Handshake() = default;
    explicit DTLSV10Handshake(const SSLV3Handshake& message);

    void getSSLV3Handshake(SSLV3Handshake& message) const;
    void setBody(ZVTFastBuffer bytes);
    void setBody(const zvtsslData& data) { setBody(data.getBuffer()); }
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

class DTLSV10HandshakeDissector : public OwnedList<DTLSV10HandshakeFragment> {  // the fragments of one record
public:
    ZVT_KINDS("DTLSV10HandshakeDissector", "zvtsslDissector_Composite")

    void decode(const DTLSV10Record& record);  // 300002 for another content type
    void encode(DTLSV10Record& record);        // the fragment alone; type and length are the caller's
    using OwnedList::decode;
    using OwnedList::encode;
};

class DTLSV10Cookie : public zvtsslDissector_Length1ByteVector {
public:
    ZVT_KINDS("DTLSV10Cookie", "zvtsslDissector_Length1ByteVector")
};

class DTLSV10ClientHello : public Message<DTLSV10ClientHello> {
public:
    ZVT_KINDS("DTLSV10ClientHello", "zvtsslDissector_Composite")
    DTLSVersion client_version;
    SSLV3Random random;
    SSLV3SessionID session_id;
    DTLSV10Cookie cookie;
    SSLV3CipherSuites cipher_suites;
    SSLV3CompressionMethods compression_methods;
    SSLV3HelloExtensions extensions;
    static constexpr auto fields =
        list(&DTLSV10ClientHello::client_version, &DTLSV10ClientHello::random, &DTLSV10ClientHello::session_id, &DTLSV10ClientHello::cookie,
             &DTLSV10ClientHello::cipher_suites, &DTLSV10ClientHello::compression_methods, &DTLSV10ClientHello::extensions);

    // Replaces the content of the stream with what a cookie is computed over: the same whatever cookie and extensions the hello carries.
    void encodeForCookie(zvtsslData& data);
};

class DTLSV10ServerHello : public Message<DTLSV10ServerHello> {
public:
    ZVT_KINDS("DTLSV10ServerHello", "zvtsslDissector_Composite")
    DTLSVersion server_version;
    SSLV3Random random;
    SSLV3SessionID session_id;
    SSLV3SingleCipherSuite cipher_suite;
    SSLV3SingleCompressionMethod compression_method;
    SSLV3HelloExtensions extensions;
    static constexpr auto fields = list(&DTLSV10ServerHello::server_version, &DTLSV10ServerHello::random, &DTLSV10ServerHello::session_id,
                                        &DTLSV10ServerHello::cipher_suite, &DTLSV10ServerHello::compression_method, &DTLSV10ServerHello::extensions);
};

class DTLSV10HelloVerifyRequest : public Message<DTLSV10HelloVerifyRequest> {
public:
    ZVT_KINDS("DTLSV10HelloVerifyRequest", "zvtsslDissector_Composite")
    DTLSVersion server_version{1, 0};
    DTLSV10Cookie cookie;
    static constexpr auto fields = list(&DTLSV10HelloVerifyRequest::server_version, &DTLSV10HelloVerifyRequest::cookie);
};
