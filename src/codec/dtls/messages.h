#pragma once

#include "codec/tls/handshake.h"

// The handshake messages of DTLS 1.0 and 1.2. For flights, fragments and reassembly, see flight.h.

// Contains the version as used in the engine, (1,0) and (1,2), and its complement on the wire, FE FF and FE FD. SSLVersion compares and names the
// wire form, in which the newer version is smaller.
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

class DTLSV10ChangeCipherSpec : public SSLV3ChangeCipherSpec {
public:
    ZVT_KINDS("DTLSV10ChangeCipherSpec", "SSLV3ChangeCipherSpec", "zvtsslDissector_Composite")
};

// Counts heartbeats. It is not sent or received itself.
class DTLSHeartBeat : public SSLV3HeartBeat {
public:
    std::uint64_t sequenceNumber = 0;

    DTLSHeartBeat& incrementSequenceNumber() {
        ++sequenceNumber;
        return *this;
    }
    void decode(zvtsslData&) override {}
    void encode(zvtsslData&) override {}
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
    zvtsslDissector_24Bits length;  // of the complete message
    zvtsslDissector_16Bits message_seq;
    zvtsslDissector_24Bits fragment_offset;
    zvtsslDissector_24Bits fragment_length;
    hs_body body;
    static constexpr auto fields =
        list(&DTLSV10HandshakeFragment::msg_type, &DTLSV10HandshakeFragment::length, &DTLSV10HandshakeFragment::message_seq,
             &DTLSV10HandshakeFragment::fragment_offset, &DTLSV10HandshakeFragment::fragment_length, &DTLSV10HandshakeFragment::body);

    void decode(zvtsslData& data) override;  // if it fails, the position does not change
    void encode(zvtsslData& data) override;  // computes fragment_length from the body; writes the other fields unchanged
    ZVTString getTypeString() const { return nameOf(NameTable::dtlsHandshakeTypes, msg_type.get()); }
};

class DTLSV10Handshake : public DTLSV10HandshakeFragment {  // a complete message
public:
    ZVT_KINDS("DTLSV10Handshake", "DTLSV10HandshakeFragment", "zvtsslDissector_Composite")
    DTLSV10Handshake() = default;
    explicit DTLSV10Handshake(const SSLV3Handshake& message);

    void setBody(ZVTFastBuffer bytes);
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

class DTLSV10HandshakeDissector : public OwnedList<DTLSV10HandshakeFragment> {  // the fragments of one record
public:
    ZVT_KINDS("DTLSV10HandshakeDissector", "zvtsslDissector_Composite")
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

    // Replaces the content of the stream with the input for the cookie's computation, which does not depend on the hello's cookie and extensions.
    void encodeForCookie(zvtsslData& data);
};

class DTLSV10HelloVerifyRequest : public Message<DTLSV10HelloVerifyRequest> {
public:
    ZVT_KINDS("DTLSV10HelloVerifyRequest", "zvtsslDissector_Composite")
    DTLSVersion server_version{1, 0};
    DTLSV10Cookie cookie;
    static constexpr auto fields = list(&DTLSV10HelloVerifyRequest::server_version, &DTLSV10HelloVerifyRequest::cookie);
};
