/*
 * Turns the numbers of TLS 1.3 fields into names for traces and transcripts. The getTypeString
 * methods that take a number pass their table to traced, which records the call and looks the
 * number up. For cipher suites, handshake types, versions and extension types, a number that is
 * not in the table here is looked up in a NameTable of older names. Signature schemes, groups, PSK
 * modes and key updates have no second table, so a missing number gives "unknown".
 */
#include "cms/base/trace.h"
#include "codec/tls13/messages.h"

// The names of TLS 1.3 numbers. Those that are the same in older versions are in names.cpp.

namespace {

constexpr ValueName tls13CipherSuites[] = {
    {0x1301, "tls_aes_128_gcm_sha256"}, {0x1302, "tls_aes_256_gcm_sha384"},   {0x1303, "tls_chacha20_poly1305_sha256"},
    {0x1304, "tls_aes_128_ccm_sha256"}, {0x1305, "tls_aes_128_ccm_8_sha256"},
};

constexpr ValueName tls13HandshakeTypes[] = {
    {4, "new_session_ticket"}, {5, "end_of_early_data"}, {8, "encrypted_extensions"}, {24, "key_update"}, {254, "message_hash"},
};

constexpr ValueName keyUpdates[] = {{0, "update_not_requested"}, {1, "update_requested"}};

constexpr ValueName pskModes[] = {{0, "psk_ke"}, {1, "psk_dhe_ke"}};

// One row is enough: any other version, such as 0x0303, goes to NameTable::versions.
constexpr ValueName tls13Versions[] = {{0x0304, "TLSV13"}};

// A row here takes precedence over a row for the same number in NameTable::extensionTypes.
constexpr ValueName tls13ExtensionTypes[] = {
    {10, "supported_groups"},
    {14, "use_srtp"},
    {18, "signed_certificate_timestamp"},
    {19, "client_certificate_type"},
    {20, "server_certificate_type"},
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
};

// The key is the whole two-byte code as one number, so 0x0403 is looked up as such and not as a
// hash and a signature.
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

// The lookups need ascending values. A new row in the wrong place stops the build here instead of
// making names disappear at run time. Equal neighbours pass the check, so it does not find a
// number that was entered twice.
static_assert(isSorted(tls13CipherSuites) && isSorted(tls13HandshakeTypes) && isSorted(tls13Versions) && isSorted(tls13ExtensionTypes) &&
              isSorted(signatureSchemes) && isSorted(namedGroups));

ZVTString traced(const char* function, std::span<const ValueName> table, unsigned value) {
    // The guard lives until the function returns, so the lookup lies within the traced call.
    const TraceFunctionGuard trace(ZVTTraceMask::library, function);
    return nameOf(table, value);
}
ZVTString traced(const char* function, std::span<const ValueName> table, NameTable older, unsigned value) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, function);
    // The search comes first because nameOf reports a missing number only as the text "unknown".
    // For cipher suites, 0x1301 is found and named from the table here, while 0xC02F is not and
    // goes to the older table.
    const bool isNew = std::ranges::binary_search(table, value, {}, &ValueName::value);
    return isNew ? nameOf(table, value) : nameOf(older, value);
}

}  // namespace

ZVTString TLSV13SingleCipherSuite::getTypeString(unsigned code) {
    return traced("TLSV13SingleCipherSuite::getTypeString", tls13CipherSuites, NameTable::cipherSuites, code);
}

ZVTString TLSV13CipherSuites::getTypeString() const {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13CipherSuites::getTypeString");
    // Does not go through traced and therefore needs its own guard. An empty list gives an empty
    // text.
    return joinNames(d_suites, [](const TLSV13SingleCipherSuite& suite) { return suite.getTypeString(); });
}

ZVTString TLSV13Handshake::getTypeString(unsigned type) {
    return traced("TLSV13Handshake::getTypeString", tls13HandshakeTypes, NameTable::handshakeTypes, type);
}

ZVTString TLSV13KeyUpdate::getTypeString(int value) {
    // The tables hold unsigned values. A negative number becomes a very large one, which is not in
    // the table, and so gives "unknown".
    return traced("TLSV13KeyUpdate::getTypeString", keyUpdates, static_cast<unsigned>(value));
}

ZVTString TLSV13Version::getTypeString(unsigned version) {
    return traced("TLSV13Version::getTypeString", tls13Versions, NameTable::versions, version);
}

ZVTString TLSV13SingleExtension::getTypeString(unsigned type) {
    return traced("TLSV13SingleExtension::getTypeString", tls13ExtensionTypes, NameTable::extensionTypes, type);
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
