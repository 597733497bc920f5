#include "cms/base/trace.h"
#include "codec/tls13/messages.h"

// The names of TLS 1.3 numbers. Some differ from those of the older versions for the same number.

namespace {

constexpr ValueName tls13CipherSuites[] = {
    {0x1301, "tls_aes_128_gcm_sha256"}, {0x1302, "tls_aes_256_gcm_sha384"},   {0x1303, "tls_chacha20_poly1305_sha256"},
    {0x1304, "tls_aes_128_ccm_sha256"}, {0x1305, "tls_aes_128_ccm_8_sha256"},
};

constexpr ValueName tls13HandshakeTypes[] = {
    {0, "hello_request"},      {1, "client_hello"},         {2, "server_hello"},
    {4, "new_session_ticket"}, {5, "end_of_early_data"},    {8, "encrypted_extensions"},
    {11, "certificate"},       {12, "server_key_exchange"}, {13, "certificate_request"},
    {14, "server_hello_done"}, {15, "certificate_verify"},  {16, "client_key_exchange"},
    {20, "finished"},          {21, "certificate_url"},     {22, "certificate_status"},
    {23, "supplemental_data"}, {24, "key_update"},          {67, "next_protocol"},
    {254, "message_hash"},
};

constexpr ValueName keyUpdates[] = {{0, "update_not_requested"}, {1, "update_requested"}};

constexpr ValueName pskModes[] = {{0, "psk_ke"}, {1, "psk_dhe_ke"}};

constexpr ValueName tls13Versions[] = {{0x0300, "SSLV30"}, {0x0301, "TLSV10"}, {0x0302, "TLSV11"}, {0x0303, "TLSV12"}, {0x0304, "TLSV13"}};

constexpr ValueName tls13ExtensionTypes[] = {
    {0, "server_name"},
    {1, "max_fragment_length"},
    {2, "client_certificate_url"},
    {3, "trusted_ca_keys"},
    {4, "truncated_hmac"},
    {5, "status_request"},
    {10, "supported_groups"},
    {11, "ec_point_formats"},
    {13, "signature_algorithms"},
    {14, "use_srtp"},
    {15, "heartbeat"},
    {16, "application_layer_protocol_negotiation"},
    {17, "status_request_v2"},
    {18, "signed_certificate_timestamp"},
    {19, "client_certificate_type"},
    {20, "server_certificate_type"},
    {21, "padding"},
    {22, "encrypt_then_mac"},
    {23, "extended_master_secret"},
    {26, "long_term_support"},
    {35, "session_ticket"},
    {41, "pre_shared_key"},
    {42, "early_data"},
    {43, "supported_versions"},
    {44, "cookie"},
    {45, "psk_key_exchange_modes"},
    {47, "certificate_authorities"},
    {48, "oid_filters"},
    {49, "post_handshake_auth"},
    {50, "signature_algorithms_cert"},
    {51, "key_share"},
    {0x2A2A, "tls_extn_GREASE"},
    {0x3374, "next_protocol_negotiation"},
    {0xFF01, "renegotiation_info"},
};

constexpr ValueName signatureSchemes[] = {
    {0x0201, "rsa_pkcs1_sha1"},
    {0x0202, "dsa_sha1_RESERVED"},
    {0x0203, "ecdsa_sha1"},
    {0x0401, "rsa_pkcs1_sha256"},
    {0x0402, "dsa_sha256_RESERVED"},
    {0x0403, "ecdsa_secp256r1_sha256"},
    {0x0501, "rsa_pkcs1_sha384"},
    {0x0502, "dsa_sha384_RESERVED"},
    {0x0503, "ecdsa_secp384r1_sha384"},
    {0x0601, "rsa_pkcs1_sha512"},
    {0x0602, "dsa_sha512_RESERVED"},
    {0x0603, "ecdsa_secp521r1_sha512"},
    {0x0804, "rsa_pss_rsae_sha256"},
    {0x0805, "rsa_pss_rsae_sha384"},
    {0x0806, "rsa_pss_rsae_sha512"},
    {0x0807, "ed25519"},
    {0x0808, "ed448"},
    {0x0809, "rsa_pss_pss_sha256"},
    {0x080A, "rsa_pss_pss_sha384"},
    {0x080B, "rsa_pss_pss_sha512"},
};

constexpr ValueName namedGroups[] = {
    {23, "secp256r1"},  {24, "secp384r1"},  {25, "secp521r1"},  {29, "x25519"},     {30, "x448"},
    {256, "ffdhe2048"}, {257, "ffdhe3072"}, {258, "ffdhe4096"}, {259, "ffdhe6144"}, {260, "ffdhe8192"},
};

static_assert(isSorted(tls13CipherSuites) && isSorted(tls13HandshakeTypes) && isSorted(tls13Versions) && isSorted(tls13ExtensionTypes) &&
              isSorted(signatureSchemes) && isSorted(namedGroups));

ZVTString traced(const char* function, std::span<const ValueName> table, unsigned value) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, function);
    return nameOf(table, value);
}

}  // namespace

// Suites of the older versions can stand in a ClientHello too.
ZVTString TLSV13SingleCipherSuite::getTypeString(unsigned code) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13SingleCipherSuite::getTypeString");
    return code - 0x1301 < std::size(tls13CipherSuites) ? nameOf(tls13CipherSuites, code) : nameOf(NameTable::cipherSuites, code);
}

ZVTString TLSV13CipherSuites::getTypeString() const {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13CipherSuites::getTypeString");
    return joinNames(d_suites, [](const TLSV13SingleCipherSuite& suite) { return suite.getTypeString(); });
}

ZVTString TLSV13Handshake::getTypeString(unsigned type) {
    return traced("TLSV13Handshake::getTypeString", tls13HandshakeTypes, type);
}

ZVTString TLSV13KeyUpdate::getTypeString(int value) {
    return traced("TLSV13KeyUpdate::getTypeString", keyUpdates, static_cast<unsigned>(value));
}

ZVTString TLSV13Version::getTypeString(unsigned version) {
    return traced("TLSV13Version::getTypeString", tls13Versions, version);
}

ZVTString TLSV13SingleExtension::getTypeString(unsigned type) {
    return traced("TLSV13SingleExtension::getTypeString", tls13ExtensionTypes, type);
}

ZVTString TLSV13Extension_Signature_Schemes::Signature_Scheme::getTypeString(unsigned code) {
    return traced("TLSV13Extension_Signature_Schemes::Signature_Scheme::getTypeString", signatureSchemes, code);
}

ZVTString TLSV13Extension_Supported_Groups_Named_Group::getTypeString(unsigned code) {
    return traced("TLSV13Extension_Supported_Groups_Named_Group::getTypeString", namedGroups, code);
}

ZVTString TLSV13Extension_PSKKeyExchangeMode::PskKeyExchangeModes::getTypeString(unsigned mode) {
    return traced("TLSV13Extension_PSKKeyExchangeMode::PskKeyExchangeModes::getTypeString", pskModes, mode);
}
