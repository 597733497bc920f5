/*
 * Lays out the hello messages as nested fields. In the TLS hellos a static list names the members
 * in wire order. The SSLv2 hello has no such list, because three length fields decide which of its
 * values are present. Cipher lists exist twice, as raw bytes and as single codes, and decoding is
 * what brings the codes in line with the bytes.
 */
#pragma once

#include "codec/tls/extensions.h"
#include "codec/tls/records.h"

// The hellos up to TLS 1.2, their fields, and the ClientHello in SSLv2 format.
//
// These codecs check no values: the engines check versions, lengths of session ids and contents of lists.

class SSLV3Random : public Message<SSLV3Random> {
public:
    ZVT_KINDS("SSLV3Random", "zvtsslDissector_Composite")
    zvtsslDissector_32Bits gmt_unix_time;
    // 28 bytes after the 4 of the time make the 32-byte random. The stream has no length for it,
    // so the size is fixed here.
    zvtsslDissector_Opaque random_bytes{28};
    static constexpr auto fields = list(&SSLV3Random::gmt_unix_time, &SSLV3Random::random_bytes);
};

// One length byte precedes the id; a length of 0 means an empty id.
class SSLV3SessionID : public zvtsslDissector_Length1ByteVector {
public:
    ZVT_KINDS("SSLV3SessionID", "zvtsslDissector_Length1ByteVector")
};

class SSLV3SingleCipherSuite : public zvtsslDissector_16Bits {
public:
    ZVT_KINDS("SSLV3SingleCipherSuite", "zvtsslDissector_16Bits")
    using zvtsslDissector_16Bits::zvtsslDissector_16Bits;
    // For codes that come without a field object; the member below uses it for its own value.
    static ZVTString getTypeString(unsigned code) { return nameOf(NameTable::cipherSuites, code); }
    ZVTString getTypeString() const { return getTypeString(get()); }
};

// encode writes the raw bytes; the list contains what decode has found in them.
class SSLV3CipherSuites : public zvtsslDissector_Length2ByteVector {
public:
    ZVT_KINDS("SSLV3CipherSuites", "zvtsslDissector_Length2ByteVector")

    const std::vector<SSLV3SingleCipherSuite>& suites() const { return d_suites; }

    void decode(zvtsslData& data) override;

private:
    // Changed by decode alone: new raw bytes set through the base do not show up here until the
    // next decode.
    std::vector<SSLV3SingleCipherSuite> d_suites;
};

class SSLV3SingleCompressionMethod : public zvtsslDissector_8Bits {
public:
    ZVT_KINDS("SSLV3SingleCompressionMethod", "zvtsslDissector_8Bits")
    using zvtsslDissector_8Bits::zvtsslDissector_8Bits;
};

class SSLV3CompressionMethods : public zvtsslDissector_Length1ByteVector {
public:
    ZVT_KINDS("SSLV3CompressionMethods", "zvtsslDissector_Length1ByteVector")
};

class SSLV3ClientHello : public Message<SSLV3ClientHello> {
public:
    ZVT_KINDS("SSLV3ClientHello", "zvtsslDissector_Composite")
    SSLVersion client_version;
    SSLV3Random random;
    SSLV3SessionID session_id;
    SSLV3CipherSuites cipher_suites;
    SSLV3CompressionMethods compression_methods;
    SSLV3HelloExtensions extensions;
    // Must stay in wire order. display names the fields one by one, so a field added here needs a
    // line there too.
    static constexpr auto fields = list(&SSLV3ClientHello::client_version, &SSLV3ClientHello::random, &SSLV3ClientHello::session_id,
                                        &SSLV3ClientHello::cipher_suites, &SSLV3ClientHello::compression_methods, &SSLV3ClientHello::extensions);

    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

class SSLV3ServerHello : public Message<SSLV3ServerHello> {
public:
    ZVT_KINDS("SSLV3ServerHello", "zvtsslDissector_Composite")
    SSLVersion server_version;
    SSLV3Random random;
    SSLV3SessionID session_id;
    // A single code without a length, because the server picks one of the suites offered.
    SSLV3SingleCipherSuite cipher_suite;
    SSLV3SingleCompressionMethod compression_method;
    SSLV3HelloExtensions extensions;
    static constexpr auto fields = list(&SSLV3ServerHello::server_version, &SSLV3ServerHello::random, &SSLV3ServerHello::session_id,
                                        &SSLV3ServerHello::cipher_suite, &SSLV3ServerHello::compression_method, &SSLV3ServerHello::extensions);

    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// ---- SSLv2 format ----

class SSLV2SingleCipherSpec : public zvtsslDissector_24Bits {
public:
    ZVT_KINDS("SSLV2SingleCipherSpec", "zvtsslDissector_24Bits")
    using zvtsslDissector_24Bits::zvtsslDissector_24Bits;
    // A TLS suite stands in this format with a zero byte in front: 0x002F becomes 0x00002F. The
    // lookup therefore needs three-byte codes and uses a different table from the two-byte suites.
    ZVTString getTypeString() const { return nameOf(NameTable::cipherKinds, get()); }
};

// encode writes the raw bytes; the list contains what decode has found in them.
class SSLV2CipherSpecs : public zvtsslDissector_Opaque {
public:
    ZVT_KINDS("SSLV2CipherSpecs", "zvtsslDissector_Opaque")

    const std::vector<SSLV2SingleCipherSpec>& specs() const { return d_specs; }

    void decode(zvtsslData& data) override;

private:
    std::vector<SSLV2SingleCipherSpec> d_specs;
};

// The message after the SSLv2 record header. The three lengths are encoded unchanged: set them together with the values.
class SSLV2ClientHello : public zvtsslDissector_Composite {
public:
    ZVT_KINDS("SSLV2ClientHello", "zvtsslDissector_Composite")
    zvtsslDissector_8Bits msg_type;
    SSLVersion client_version;
    // Lengths are in bytes, not entries: three specs give 9.
    zvtsslDissector_16Bits cipher_specs_length;
    zvtsslDissector_16Bits session_ID_length;
    zvtsslDissector_16Bits challenge_length;
    SSLV2CipherSpecs cipher_specs;
    zvtsslDissector_Opaque session_ID;
    zvtsslDissector_Opaque challenge;

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
    unsigned count() const override;  // a part whose length is 0 does not count
    using zvtsslDissector_Composite::at;
    // The using line keeps the other overloads of at visible, which this override would hide. An
    // index shifts when a part before it is absent.
    const zvtsslDissector& at(unsigned index) const override;
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;

private:
    // Built anew on each call, so it follows changes of the length fields at once.
    std::vector<const zvtsslDissector*> children() const;
};
