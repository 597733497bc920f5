/*
 * Models the bodies of the TLS 1.3 handshake messages as classes whose members are the parts of
 * the message. In each such class, `fields` lists pointers to the members in their order on the
 * wire, and the classes that have this list declare no codec of their own, so a new member needs
 * an entry there as well. Vectors with an inner structure, such as suites and certificate entries,
 * keep their raw bytes and a parsed list side by side. Larger messages are nested from smaller
 * ones.
 */
#pragma once

#include "codec/tls13/extensions.h"

// The handshake messages of TLS 1.3. Their codecs read and write only the body; TLSV13Handshake is the framing around it.

// ---- Records ----

class TLSV13ContentType : public SSLV3ContentType {
public:
    ZVT_KINDS("TLSV13ContentType", "SSLV3ContentType", "zvtsslDissector_8Bits")
    using SSLV3ContentType::SSLV3ContentType;
    // The types are numbered without a gap from 20 (change_cipher_spec) to 23 (application_data),
    // so the range also takes in alert, 21, and handshake, 22. A type of 24 is refused.
    bool isValid() const { return get() >= ContentType::changeCipherSpec && get() <= ContentType::applicationData; }
};

// ---- The frame of a handshake message ----

class TLSV13Handshake : public SSLV3Handshake {
public:
    ZVT_KINDS("TLSV13Handshake", "SSLV3Handshake", "zvtsslDissector_Composite")
    using SSLV3Handshake::SSLV3Handshake;
    // Static, so that a bare type number can be named without a message; the override below passes
    // the type of its own header.
    static ZVTString getTypeString(unsigned type);
    ZVTString getTypeString() const override { return getTypeString(hs_msg_type.get()); }
};

// ---- Hellos ----

class TLSV13Random : public zvtsslDissector_Opaque {
public:
    // A random has a fixed size and therefore no length prefix: the 32 bytes stand directly in the
    // hello.
    TLSV13Random() : zvtsslDissector_Opaque(32) {}
};

// One suite code of two bytes, used both as an element of the client's list and as the server's
// single choice.
class TLSV13SingleCipherSuite : public zvtsslDissector_16Bits {
public:
    ZVT_KINDS("TLSV13SingleCipherSuite", "zvtsslDissector_16Bits")
    using zvtsslDissector_16Bits::zvtsslDissector_16Bits;
    static ZVTString getTypeString(unsigned code);
    ZVTString getTypeString() const { return getTypeString(get()); }
};

// encode writes the raw bytes; the list contains what decode has found in them.
class TLSV13CipherSuites : public zvtsslDissector_Length2ByteVector {
public:
    ZVT_KINDS("TLSV13CipherSuites", "zvtsslDissector_Length2ByteVector")

    void decode(zvtsslData& data) override;
    ZVTString getTypeString() const;  // all names, joined by commas

private:
    // Filled by decode from `value`. Bytes that get into `value` in another way do not show up
    // here.
    std::vector<TLSV13SingleCipherSuite> d_suites;
};

// The members named legacy_ keep the layout of the older hello, so that old peers and middleboxes
// can still parse it. The version is really negotiated in the extensions, not in legacy_version.
class TLSV13ClientHello : public Message<TLSV13ClientHello> {
public:
    ZVT_KINDS("TLSV13ClientHello", "zvtsslDissector_Composite")
    TLSV13LegacyProtocolVersion legacy_version;
    TLSV13Random random;
    // May be empty, which is a single zero byte on the wire. The server sends the same bytes back
    // in legacy_session_id_echo.
    zvtsslDissector_Length1ByteVector legacy_session_id;
    TLSV13CipherSuites cipher_suites;
    SSLV3CompressionMethods legacy_compression_methods;
    TLSV13HelloExtensions extensions;
    static constexpr auto fields =
        list(&TLSV13ClientHello::legacy_version, &TLSV13ClientHello::random, &TLSV13ClientHello::legacy_session_id, &TLSV13ClientHello::cipher_suites,
             &TLSV13ClientHello::legacy_compression_methods, &TLSV13ClientHello::extensions);
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// Serves for the ordinary hello and for a retry request, since both have the same message type and
// layout. A received message can thus be decoded as this class first and told apart afterwards.
class TLSV13ServerHello : public Message<TLSV13ServerHello> {
public:
    ZVT_KINDS("TLSV13ServerHello", "zvtsslDissector_Composite")
    TLSV13LegacyProtocolVersion legacy_version;
    TLSV13Random random;
    zvtsslDissector_Length1ByteVector legacy_session_id_echo;
    // The choice is a bare code of two bytes, without the length prefix that the client's list
    // has. The same goes for the compression method, which is one byte.
    TLSV13SingleCipherSuite cipher_suite;
    zvtsslDissector_8Bits legacy_compression_method;
    TLSV13HelloExtensions extensions;
    static constexpr auto fields =
        list(&TLSV13ServerHello::legacy_version, &TLSV13ServerHello::random, &TLSV13ServerHello::legacy_session_id_echo,
             &TLSV13ServerHello::cipher_suite, &TLSV13ServerHello::legacy_compression_method, &TLSV13ServerHello::extensions);
    bool isHelloRetryRequest() const;  // checks the random, the only difference on the wire
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// Always encoded with the random that identifies it. decode accepts any random: check isHelloRetryRequest.
class TLSV13HelloRetryRequest : public TLSV13ServerHello {
public:
    ZVT_KINDS("TLSV13HelloRetryRequest", "zvtsslDissector_Composite")
    void encode(zvtsslData& data) override;
};

// The body is nothing but one extension list, so the class is that list itself and not a Message
// with a single field. Without extensions, the body is just the two zero bytes of the length.
class TLSV13EncryptedExtensions : public TLSV13HelloExtensions {
public:
    ZVT_KINDS("TLSV13EncryptedExtensions", "TLSV13HelloExtensions", "zvtsslDissector_Length2ByteVector")
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// ---- Authentication ----

class TLSV13CertificateRequest : public Message<TLSV13CertificateRequest> {
public:
    ZVT_KINDS("TLSV13CertificateRequest", "zvtsslDissector_Composite")
    zvtsslDissector_Length1ByteVector certificate_request_context;
    // The signature algorithms that the peer may use are found in here; the message has no field
    // of its own for them.
    TLSV13HelloExtensions extensions;
    static constexpr auto fields = list(&TLSV13CertificateRequest::certificate_request_context, &TLSV13CertificateRequest::extensions);
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// A certificate chain in three layers: the message holds a context and a vector, the vector holds
// a list, and each entry of the list pairs a certificate with its extensions. With an empty
// context and no certificates the body is four zero bytes: one for the length of the context and
// three for that of the vector.
class TLSV13Certificate : public Message<TLSV13Certificate> {
public:
    // The extensions belong to this one certificate, and their length is present even if there are
    // none. A certificate of 1000 bytes without extensions takes 3 + 1000 + 2 = 1005 bytes.
    class CertificateEntry : public Message<CertificateEntry> {
    public:
        zvtsslDissector_Length3ByteVector cert_data;  // DER
        TLSV13HelloExtensions extensions;
        static constexpr auto fields = list(&CertificateEntry::cert_data, &CertificateEntry::extensions);
        std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
    };
    // Has no length on the wire; the CertificateEntries around it supplies the three bytes that
    // say where the list ends.
    class CertificateEntryList : public OwnedList<CertificateEntry> {
    public:
        ZVT_KINDS("CertificateEntryList", "zvtsslDissector_Composite")
    };
    // Use the list to read and write; `length` and `value` are its bytes as last decoded or encoded.
    class CertificateEntries : public zvtsslDissector_Length3ByteVector {
    public:
        ZVT_KINDS("CertificateEntries", "zvtsslDissector_Length3ByteVector")
        CertificateEntryList list;

        void decode(zvtsslData& data) override;
        // Rebuilds `value` from `list` before writing, so bytes set directly in `value` are lost.
        // This is also why it cannot be const.
        void encode(zvtsslData& data) override;
        std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
    };

    ZVT_KINDS("TLSV13Certificate", "zvtsslDissector_Composite")
    zvtsslDissector_Length1ByteVector certificate_request_context;
    CertificateEntries certificate_entries;
    static constexpr auto fields = list(&TLSV13Certificate::certificate_request_context, &TLSV13Certificate::certificate_entries);
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// The scheme comes first, in two bytes, and then the signature with its length. A signature of 256
// bytes makes a body of 2 + 2 + 256 = 260 bytes.
class TLSV13CertificateVerify : public Message<TLSV13CertificateVerify> {
public:
    ZVT_KINDS("TLSV13CertificateVerify", "zvtsslDissector_Composite")
    TLSV13Extension_Signature_Schemes::Signature_Scheme algorithm;
    zvtsslDissector_Length2ByteVector signature;
    static constexpr auto fields = list(&TLSV13CertificateVerify::algorithm, &TLSV13CertificateVerify::signature);
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// Certificate and CertificateVerify in the post-quantum mode: the bodies of two ordinary messages in a row, the post-quantum one first. The bytes do
// not show that there are two, so the caller chooses the codec by the connection's setting.
class TLSV13PQCCertificate : public Message<TLSV13PQCCertificate> {
public:
    // Both parts carry their own lengths, so the second begins where the vector of the first ends.
    ZVT_KINDS("TLSV13PQCCertificate", "zvtsslDissector_Composite")
    TLSV13Certificate PQCcertificate;
    TLSV13Certificate certificate;
    static constexpr auto fields = list(&TLSV13PQCCertificate::PQCcertificate, &TLSV13PQCCertificate::certificate);
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// Keeps the order of TLSV13PQCCertificate: the first signature goes with the first chain, the
// second with the second.
class TLSV13PQCCertificateVerify : public Message<TLSV13PQCCertificateVerify> {
public:
    ZVT_KINDS("TLSV13PQCCertificateVerify", "zvtsslDissector_Composite")
    TLSV13CertificateVerify PQCverifyData;
    TLSV13CertificateVerify verifyData;
    static constexpr auto fields = list(&TLSV13PQCCertificateVerify::PQCverifyData, &TLSV13PQCCertificateVerify::verifyData);
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// ---- The rest ----

class TLSV13Finished : public Message<TLSV13Finished> {
public:
    ZVT_KINDS("TLSV13Finished", "zvtsslDissector_Composite")
    zvtsslDissector_Opaque verify_data;  // the whole body
    // The body contains no length, so the data given to decode must end with the message. The size
    // is that of the suite's hash: 32 bytes for SHA-256, 48 for SHA-384.
    static constexpr auto fields = list(&TLSV13Finished::verify_data);
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

class TLSV13NewSessionTicket : public Message<TLSV13NewSessionTicket> {
public:
    ZVT_KINDS("TLSV13NewSessionTicket", "zvtsslDissector_Composite")
    zvtsslDissector_32Bits ticket_lifetime;  // seconds
    // The client adds this to the age of the ticket in milliseconds, modulo 2^32, before it sends
    // the age. With 4294967000 here, an age of 5000 is sent as 4704.
    zvtsslDissector_32Bits ticket_age_add;
    // Differs between the tickets of a connection, so that each of them yields its own resumption
    // key.
    zvtsslDissector_Length1ByteVector ticket_nonce;
    zvtsslDissector_Length2ByteVector ticket;
    TLSV13HelloExtensions extensions;
    static constexpr auto fields = list(&TLSV13NewSessionTicket::ticket_lifetime, &TLSV13NewSessionTicket::ticket_age_add,
                                        &TLSV13NewSessionTicket::ticket_nonce, &TLSV13NewSessionTicket::ticket, &TLSV13NewSessionTicket::extensions);
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// A body of one byte. The answer to a request must carry 0, or the two sides would go on asking
// each other for new keys.
class TLSV13KeyUpdate : public Message<TLSV13KeyUpdate> {
public:
    ZVT_KINDS("TLSV13KeyUpdate", "zvtsslDissector_Composite")
    zvtsslDissector_8Bits request_update;  // 1 asks the peer to renew its keys as well
    static constexpr auto fields = list(&TLSV13KeyUpdate::request_update);
    static ZVTString getTypeString(int value);
    ZVTString getTypeString() const { return getTypeString(static_cast<int>(request_update.get())); }
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};
