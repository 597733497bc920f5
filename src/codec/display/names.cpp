/*
 * Turns numbers from TLS, DTLS and SSLv2 messages into names for display. Each kind of number has
 * its own constant table, sorted by value, and an array of spans puts the tables in the order of
 * an enumeration. A lookup by enumerator picks the span and passes it to the lookup by span, which
 * does a binary search and answers "unknown" for a number without a row. The compiler checks the
 * number of tables and their sorting, so nothing is set up at run time and there is no state that
 * changes.
 */
#include "codec/display/names.h"

namespace {
// Rows must stay in ascending order, because the lookup is a binary search. Gaps are normal:
// 0x1301, a TLS 1.3 suite, falls between 0x00FF and 0x5600 and comes out as "unknown". Of the
// reserved GREASE values only 0xDADA has a row, so the others are "unknown" too.
constexpr ValueName cipherSuites[] = {
    {0x0000, "tls_rsa_with_null_null"},
    {0x0001, "tls_rsa_with_null_md5"},
    {0x0002, "tls_rsa_with_null_sha"},
    {0x0003, "tls_rsa_export_with_rc4_40_md5"},
    {0x0004, "tls_rsa_with_rc4_128_md5"},
    {0x0005, "tls_rsa_with_rc4_128_sha"},
    {0x0006, "tls_rsa_export_with_rc2_cbc_40_md5"},
    {0x0007, "tls_rsa_with_idea_cbc_sha"},
    {0x0008, "tls_rsa_export_with_des40_cbc_sha"},
    {0x0009, "tls_rsa_with_des_cbc_sha"},
    {0x000A, "tls_rsa_with_3des_ede_cbc_sha"},
    {0x000B, "tls_dh_dss_export_with_des40_cbc_sha"},
    {0x000C, "tls_dh_dss_with_des_cbc_sha"},
    {0x000D, "tls_dh_dss_with_3des_ede_cbc_sha"},
    {0x000E, "tls_dh_rsa_export_with_des40_cbc_sha"},
    {0x000F, "tls_dh_rsa_with_des_cbc_sha"},
    {0x0010, "tls_dh_rsa_with_3des_ede_cbc_sha"},
    {0x0011, "tls_dhe_dss_export_with_des40_cbc_sha"},
    {0x0012, "tls_dhe_dss_with_des_cbc_sha"},
    {0x0013, "tls_dhe_dss_with_3des_ede_cbc_sha"},
    {0x0014, "tls_dhe_rsa_export_with_des40_cbc_sha"},
    {0x0015, "tls_dhe_rsa_with_des_cbc_sha"},
    {0x0016, "tls_dhe_rsa_with_3des_ede_cbc_sha"},
    {0x0017, "tls_dh_anon_export_with_rc4_40_md5"},
    {0x0018, "tls_dh_anon_with_rc4_128_md5"},
    {0x0019, "tls_dh_anon_export_with_des40_cbc_sha"},
    {0x001A, "tls_dh_anon_with_des_cbc_sha"},
    {0x001B, "tls_dh_anon_with_3des_ede_cbc_sha"},
    {0x002F, "tls_rsa_with_aes_128_cbc_sha"},
    {0x0035, "tls_rsa_with_aes_256_cbc_sha"},
    {0x003B, "tls_rsa_with_null_sha256"},
    {0x003C, "tls_rsa_with_aes_128_cbc_sha256"},
    {0x003D, "tls_rsa_with_aes_256_cbc_sha256"},
    {0x0062, "tls_rsa_export1024_with_des_cbc_sha"},
    {0x0064, "tls_rsa_export1024_with_rc4_56_sha"},
    {0x0066, "tls_dhe_dss_with_rc4_128_sha"},
    {0x0067, "tls_dhe_rsa_with_aes_128_cbc_sha256"},
    {0x009C, "tls_rsa_with_aes_128_gcm_sha256"},
    {0x009D, "tls_rsa_with_aes_256_gcm_sha384"},
    {0x009E, "tls_dhe_rsa_with_aes_128_gcm_sha256"},
    {0x009F, "tls_dhe_rsa_with_aes_256_gcm_sha384"},
    {0x00A0, "tls_dh_rsa_with_aes_128_gcm_sha256"},
    {0x00A1, "tls_dh_rsa_with_aes_256_gcm_sha384"},
    {0x00A2, "tls_dhe_dss_with_aes_128_gcm_sha256"},
    {0x00A3, "tls_dhe_dss_with_aes_256_gcm_sha384"},
    {0x00A4, "tls_dh_dss_with_aes_128_gcm_sha256"},
    {0x00A5, "tls_dh_dss_with_aes_256_gcm_sha384"},
    {0x00A6, "tls_dh_anon_with_aes_128_gcm_sha256"},
    {0x00A7, "tls_dh_anon_with_aes_256_gcm_sha384"},
    {0x00A8, "tls_psk_with_aes_128_gcm_sha256"},
    {0x00A9, "tls_psk_with_aes_256_gcm_sha384"},
    {0x00AA, "tls_dhe_psk_with_aes_128_gcm_sha256"},
    {0x00AB, "tls_dhe_psk_with_aes_256_gcm_sha384"},
    {0x00AC, "tls_rsa_psk_with_aes_128_gcm_sha256"},
    {0x00AD, "tls_rsa_psk_with_aes_256_gcm_sha384"},
    {0x00AE, "tls_psk_with_aes_128_cbc_sha256"},
    {0x00AF, "tls_psk_with_aes_256_cbc_sha384"},
    {0x00B0, "tls_psk_with_null_sha256"},
    {0x00B1, "tls_psk_with_null_sha384"},
    {0x00B2, "tls_dhe_psk_with_aes_128_cbc_sha256"},
    {0x00B3, "tls_dhe_psk_with_aes_256_cbc_sha384"},
    {0x00B4, "tls_dhe_psk_with_null_sha256"},
    {0x00B5, "tls_dhe_psk_with_null_sha384"},
    {0x00B6, "tls_rsa_psk_with_aes_128_cbc_sha256"},
    {0x00B7, "tls_rsa_psk_with_aes_256_cbc_sha384"},
    {0x00B8, "tls_rsa_psk_with_null_sha256"},
    {0x00B9, "tls_rsa_psk_with_null_sha384"},
    {0x00FF, "tls_ri_scsv"},
    {0x5600, "tls_fallback_scsv"},
    {0xC006, "tls_ecdhe_ecdsa_with_null_sha"},
    {0xC007, "tls_ecdhe_ecdsa_with_rc4_128_sha"},
    {0xC008, "tls_ecdhe_ecdsa_with_3des_ede_cbc_sha"},
    {0xC009, "tls_ecdhe_ecdsa_with_aes_128_cbc_sha"},
    {0xC00A, "tls_ecdhe_ecdsa_with_aes_256_cbc_sha"},
    {0xC010, "tls_ecdhe_rsa_with_null_sha"},
    {0xC011, "tls_ecdhe_rsa_with_rc4_128_sha"},
    {0xC012, "tls_ecdhe_rsa_with_3des_ede_cbc_sha"},
    {0xC013, "tls_ecdhe_rsa_with_aes_128_cbc_sha"},
    {0xC014, "tls_ecdhe_rsa_with_aes_256_cbc_sha"},
    {0xC023, "tls_ecdhe_ecdsa_with_aes_128_cbc_sha256"},
    {0xC024, "tls_ecdhe_ecdsa_with_aes_256_cbc_sha384"},
    {0xC025, "tls_ecdh_ecdsa_with_aes_128_cbc_sha256"},
    {0xC026, "tls_ecdh_ecdsa_with_aes_256_cbc_sha384"},
    {0xC027, "tls_ecdhe_rsa_with_aes_128_cbc_sha256"},
    {0xC028, "tls_ecdhe_rsa_with_aes_256_cbc_sha384"},
    {0xC029, "tls_ecdh_rsa_with_aes_128_cbc_sha256"},
    {0xC02A, "tls_ecdh_rsa_with_aes_256_cbc_sha384"},
    {0xC02B, "tls_ecdhe_ecdsa_with_aes_128_gcm_sha256"},
    {0xC02C, "tls_ecdhe_ecdsa_with_aes_256_gcm_sha384"},
    {0xC02D, "tls_ecdh_ecdsa_with_aes_128_gcm_sha256"},
    {0xC02E, "tls_ecdh_ecdsa_with_aes_256_gcm_sha384"},
    {0xC02F, "tls_ecdhe_rsa_with_aes_128_gcm_sha256"},
    {0xC030, "tls_ecdhe_rsa_with_aes_256_gcm_sha384"},
    {0xC031, "tls_ecdh_rsa_with_aes_128_gcm_sha256"},
    {0xC032, "tls_ecdh_rsa_with_aes_256_gcm_sha384"},
    {0xC0AC, "tls_ecdhe_ecdsa_with_aes_128_cbc_ccm"},
    {0xC0AD, "tls_ecdhe_ecdsa_with_aes_256_cbc_ccm"},
    {0xC0AE, "tls_ecdhe_ecdsa_with_aes_128_cbc_ccm_8"},
    {0xC0AF, "tls_ecdhe_ecdsa_with_aes_256_cbc_ccm_8"},
    {0xCCA8, "tls_ecdhe_rsa_with_chacha20_poly1305_sha256"},
    {0xCCA9, "tls_ecdhe_ecdsa_with_chacha20_poly1305_sha256"},
    {0xCCAA, "tls_dhe_rsa_with_chacha20_poly1305_sha256"},
    {0xCCAB, "tls_psk_with_chacha20_poly1305_sha256"},
    {0xCCAC, "tls_ecdhe_psk_with_chacha20_poly1305_sha256"},
    {0xCCAD, "tls_dhe_psk_with_chacha20_poly1305_sha256"},
    {0xCCAE, "tls_rsa_psk_with_chacha20_poly1305_sha256"},
    {0xDADA, "tls_GREASE"},
    {0xFEFE, "ssl_rsa_fips_with_des_cbc_sha"},
    {0xFEFF, "ssl_rsa_fips_with_3des_ede_cbc_sha"},
};

// Cipher kinds in an SSLv2 hello have three bytes, so they need a table apart from the two-byte
// suites. The rows below 0x010000 repeat only some of those suites: 0x0007 has a name in
// cipherSuites but is "unknown" here. The two tables are not linked, so a suite that should be
// named in both formats needs a row in each.
constexpr ValueName cipherKinds[] = {
    // SSLv2 format; below 0x010000 these are the suites of later versions
    {0x000000, "tls_rsa_with_null_null"},
    {0x000001, "tls_rsa_with_null_md5"},
    {0x000002, "tls_rsa_with_null_sha"},
    {0x000003, "tls_rsa_export_with_rc4_40_md5"},
    {0x000004, "tls_rsa_with_rc4_128_md5"},
    {0x000005, "tls_rsa_with_rc4_128_sha"},
    {0x000006, "tls_rsa_export_with_rc2_cbc_40_md5"},
    {0x000009, "tls_rsa_with_des_cbc_sha"},
    {0x00000A, "tls_rsa_with_3des_ede_cbc_sha"},
    {0x00002F, "tls_rsa_with_aes_128_cbc_sha"},
    {0x000035, "tls_rsa_with_aes_256_cbc_sha"},
    {0x000062, "tls_rsa_export1024_with_des_cbc_sha"},
    {0x000064, "tls_rsa_export1024_with_rc4_56_sha"},
    {0x0000FF, "tls_ri_scsv"},
    {0x005600, "tls_fallback_scsv"},
    {0x00FEFE, "ssl_rsa_fips_with_des_cbc_sha"},
    {0x00FEFF, "ssl_rsa_fips_with_3des_ede_cbc_sha"},
    {0x010080, "ssl_ck_rc4_128_with_md5"},
    {0x020080, "ssl_ck_rc4_128_export40_with_md5"},
    {0x030080, "ssl_ck_rc2_128_cbc_with_md5"},
    {0x040080, "ssl_ck_rc2_128_cbc_export40_with_md5"},
    {0x060040, "ssl_ck_des_64_cbc_with_md5"},
    {0x0700C0, "ssl_ck_des_192_ede3_cbc_with_md5"},
};

// Decimal and hexadecimal numbers are mixed, but the order is by value: 35 comes before 0x2A2A
// (10794), 0x3374 (13172) and 0xFF01 (65281). Type 51, the key_share of TLS 1.3, lands on the row
// of 0x2A2A, does not match it and is "unknown".
constexpr ValueName extensionTypes[] = {
    {0, "server_name"},
    {1, "max_fragment_length"},
    {2, "client_certificate_url"},
    {3, "trusted_ca_keys"},
    {4, "truncated_hmac"},
    {5, "status_request"},
    {10, "elliptic_curves"},
    {11, "ec_point_formats"},
    {13, "signature_algorithms"},
    {15, "heartbeat"},
    {16, "application_layer_protocol_negotiation"},
    {17, "status_request_v2"},
    {21, "padding"},
    {22, "encrypt_then_mac"},
    {23, "extended_master_secret"},
    {26, "long_term_support"},
    {35, "session_ticket"},
    {0x2A2A, "tls_extn_GREASE"},
    {0x3374, "next_protocol_negotiation"},
    {0xFF01, "renegotiation_info"},
};

constexpr ValueName contentTypes[] = {
    {20, "change_cipher_spec"}, {21, "alert"}, {22, "handshake"}, {23, "application_data"}, {24, "heartbeat"},
};

// For TLS and SSLv3. It differs from the DTLS table, so the caller has to choose by protocol: type
// 3 is "unknown" here, while 21, 23 and 67 have names only here.
constexpr ValueName handshakeTypes[] = {
    {0, "hello_request"},        {1, "client_hello"},       {2, "server_hello"},
    {4, "session_ticket"},       {11, "certificate"},       {12, "server_key_exchange"},
    {13, "certificate_request"}, {14, "server_hello_done"}, {15, "certificate_verify"},
    {16, "client_key_exchange"}, {20, "finished"},          {21, "certificate_url"},
    {22, "certificate_status"},  {23, "supplemental_data"}, {67, "next_protocol"},
};

// Has hello_verify_request (3), which exists only in DTLS. Types 21, 23 and 67 have no row, so
// they are "unknown" when looked up here.
constexpr ValueName dtlsHandshakeTypes[] = {
    {0, "hello_request"},       {1, "client_hello"},        {2, "server_hello"},         {3, "hello_verify_request"},
    {4, "session_ticket"},      {11, "certificate"},        {12, "server_key_exchange"}, {13, "certificate_request"},
    {14, "server_hello_done"},  {15, "certificate_verify"}, {16, "client_key_exchange"}, {20, "finished"},
    {22, "certificate_status"},
};

// Ends at TLS 1.2. 0x0304 lies past the last row and is "unknown", and so are the DTLS versions,
// such as 0xFEFD.
constexpr ValueName versions[] = {
    {0x0300, "SSLV30"},
    {0x0301, "TLSV10"},
    {0x0302, "TLSV11"},
    {0x0303, "TLSV12"},
};

constexpr ValueName pointFormats[] = {
    {0, "uncompressed"},
    {1, "ansiX962_compressed_prime"},
    {2, "ansiX962_compressed_char2"},
};

// The numbers jump from 25 to 65281 (0xFF01). Newer groups fall into this gap: 29, which is
// x25519, is "unknown".
constexpr ValueName namedCurves[] = {
    {1, "sect163k1"},
    {2, "sect163r1"},
    {3, "sect163r2"},
    {4, "sect193r1"},
    {5, "sect193r2"},
    {6, "sect233k1"},
    {7, "sect233r1"},
    {8, "sect239k1"},
    {9, "sect283k1"},
    {10, "sect283r1"},
    {11, "sect409k1"},
    {12, "sect409r1"},
    {13, "sect571k1"},
    {14, "sect571r1"},
    {15, "secp160k1"},
    {16, "secp160r1"},
    {17, "secp160r2"},
    {18, "secp192k1"},
    {19, "secp192r1"},
    {20, "secp224k1"},
    {21, "secp224r1"},
    {22, "secp256k1"},
    {23, "secp256r1"},
    {24, "secp384r1"},
    {25, "secp521r1"},
    {65281, "arbitrary_explicit_prime_curves"},
    {65282, "arbitrary_explicit_char2_curves"},
};

// Hash and signature are the two bytes of a TLS 1.2 signature algorithm, and each is looked up in
// its own table: 0x0403 is hash 4, "sha256", with signature 3, "ecdsa". Pairs that do not follow
// this split have no names: for 0x0804, an RSA-PSS scheme, both 8 and 4 are "unknown".
constexpr ValueName hashes[] = {
    {0, "none"}, {1, "md5"}, {2, "sha1"}, {3, "sha224"}, {4, "sha256"}, {5, "sha384"}, {6, "sha512"},
};

constexpr ValueName signatures[] = {
    {0, "anonymous"},
    {1, "rsa"},
    {2, "dsa"},
    {3, "ecdsa"},
};

// In the two alert tables the prefix is part of the returned name, unlike in the other tables:
// level 2 gives "AlertLevel::fatal".
constexpr ValueName alertLevels[] = {
    {1, "AlertLevel::warning"},
    {2, "AlertLevel::fatal"},
};

// Numbers without a row can lie between named ones: 109, missing_extension in TLS 1.3, lands on
// the row of 110 and is "unknown".
constexpr ValueName alertDescriptions[] = {
    {0, "AlertDescription::close_notify"},
    {10, "AlertDescription::unexpected_message"},
    {20, "AlertDescription::bad_record_mac"},
    {21, "AlertDescription::decryption_failed_RESERVED"},
    {22, "AlertDescription::record_overflow"},
    {30, "AlertDescription::decompression_failure"},
    {40, "AlertDescription::handshake_failure"},
    {41, "AlertDescription::no_certificate_RESERVED"},
    {42, "AlertDescription::bad_certificate"},
    {43, "AlertDescription::unsupported_certificate"},
    {44, "AlertDescription::certificate_revoked"},
    {45, "AlertDescription::certificate_expired"},
    {46, "AlertDescription::certificate_unknown"},
    {47, "AlertDescription::illegal_parameter"},
    {48, "AlertDescription::unknown_ca"},
    {49, "AlertDescription::access_denied"},
    {50, "AlertDescription::decode_error"},
    {51, "AlertDescription::decrypt_error"},
    {60, "AlertDescription::export_restriction_RESERVED"},
    {70, "AlertDescription::protocol_version"},
    {71, "AlertDescription::insufficient_security"},
    {80, "AlertDescription::internal_error"},
    {86, "AlertDescription::inappropriate_fallback"},
    {90, "AlertDescription::user_canceled"},
    {100, "AlertDescription::no_renegotiation"},
    {110, "AlertDescription::unsupported_extension"},
    {112, "AlertDescription::unrecognized_name"},
    {113, "AlertDescription::bad_certificate_status_response"},
    {115, "AlertDescription::unknown_psk_identity"},
    {120, "AlertDescription::no_application_protocol"},
};

constexpr ValueName heartbeatTypes[] = {
    {1, "heartbeat_request"},
    {2, "heartbeat_response"},
};

// In the order of NameTable.
constexpr std::span<const ValueName> tables[] = {
    cipherSuites, cipherKinds, extensionTypes, contentTypes, handshakeTypes, dtlsHandshakeTypes, versions,
    pointFormats, namedCurves, hashes,         signatures,   alertLevels,    alertDescriptions,  heartbeatTypes,
};
// A new table needs an enumerator before count as well as an entry in the array, or this stops the
// build. It compares only the number of tables: two swapped entries would still compile and give
// names from the wrong table.
static_assert(std::size(tables) == static_cast<std::size_t>(NameTable::count));
// The binary search relies on this order. In an unsorted table it could miss a row that exists and
// answer "unknown", so a misplaced row has to fail at compile time.
static_assert(std::ranges::all_of(tables, [](auto table) { return isSorted(table); }));
}  // namespace

// The table must be sorted by value in ascending order. The compile-time check covers only the
// tables above, so a caller with a table of its own has to see to that. An empty table gives
// "unknown".
ZVTString nameOf(std::span<const ValueName> table, unsigned value) {
    // Finds the first row whose value is not less than the one sought, which need not be an exact
    // match: in versions, 0x0002 lands on the row of 0x0300.
    const auto row = std::ranges::lower_bound(table, value, {}, &ValueName::value);
    // The test for the end has to come first: for a value above the last row, such as 0x0304 in
    // versions, there is no row to read. The second test rejects a row that is merely the next
    // higher one.
    return row != table.end() && row->value == value ? row->name : "unknown";
}

ZVTString nameOf(NameTable table, unsigned value) {
    // The enumerator is used directly as an index, without a range check, so it must be below
    // NameTable::count. Number 12, for example, selects alertDescriptions.
    return nameOf(tables[static_cast<std::size_t>(table)], value);
}
