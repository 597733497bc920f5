#include <gtest/gtest.h>

#include "attribute/accessors.h"
#include "state/environment/keys.h"
#include "state/environment/records.h"

namespace {

int setEnum(void* handle, int id, int value) {
    return zvt_attribute_set_enum(handle, id, value);
}
std::uint32_t maskOf(const OpenEnvironment& env) {
    return env.get().connectionSettings.protocolMask;
}

TEST(ProtocolVersions, OldAndNewNamesShareTheirBits) {
    const OpenEnvironment env(false);
    EXPECT_EQ(maskOf(env), 15u);
    EXPECT_EQ(setEnum(env.handle, ZVT_PROTOCOL_TLSV1, 2), ZVT_ATTRIBUTE_INVALID_ENUMERATION);
    EXPECT_EQ(setEnum(env.handle, ZVT_PROTOCOL_TLSV1, ZVT_PROTOCOL_TLSV1_OFF), 0);
    EXPECT_EQ(enumOf(env.handle, ZVT_PROTOCOL_TLSV10), 0);
    EXPECT_EQ(setEnum(env.handle, ZVT_PROTOCOL_TLSV10, 2), 0);
    EXPECT_EQ(enumOf(env.handle, ZVT_PROTOCOL_TLSV1), ZVT_PROTOCOL_TLSV1_ON);
    EXPECT_EQ(setEnum(env.handle, ZVT_PROTOCOL_SSLV2, ZVT_FALSE), 0);
    EXPECT_EQ(setEnum(env.handle, ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_SSLV3_OFF), 0);
    EXPECT_EQ(enumOf(env.handle, ZVT_PROTOCOL_SSLV2), ZVT_PROTOCOL_SSLV2_OFF);
    EXPECT_EQ(maskOf(env), 12u);
}

TEST(ProtocolVersions, LaterOnesEndTheSSLv2Hello) {
    for (const int id : {ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13, ZVT_PROTOCOL_DTLSV10, ZVT_PROTOCOL_DTLSV12}) {
        const OpenEnvironment env(false);
        setEnum(env.handle, id, 0);
        EXPECT_EQ(enumOf(env.handle, ZVT_SSLV2HELLO_ENABLE), 1) << id;
        setEnum(env.handle, id, 1);
        EXPECT_EQ(enumOf(env.handle, ZVT_SSLV2HELLO_ENABLE), 0) << id;
    }
}

TEST(ProtocolVersions, DatagramsExcludeStreams) {
    const OpenEnvironment env(false);
    setEnum(env.handle, ZVT_PROTOCOL_TLSV12, 1);
    setEnum(env.handle, ZVT_PROTOCOL_DTLSV12, 1);
    EXPECT_EQ(maskOf(env), 0x40000000u);
    setEnum(env.handle, ZVT_PROTOCOL_TLSV12, 1);
    setEnum(env.handle, ZVT_PROTOCOL_DTLSV10, 1);
    EXPECT_EQ(maskOf(env), 0xC0000000u);
    setEnum(env.handle, ZVT_PROTOCOL_TLSV12, 1);
    setEnum(env.handle, ZVT_PROTOCOL_DTLSV10, 0);
    EXPECT_EQ(maskOf(env), 0x40000010u);
}

TEST(Connections, ChangeTheirOwnCopy) {
    const OpenEnvironment env;
    const OpenConnection first(env), second(env);
    EXPECT_EQ(setEnum(first.handle, ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE, 1), 0);
    EXPECT_EQ(setEnum(first.handle, ZVT_PROTOCOL_TLSV13, 1), 0);
    EXPECT_EQ(enumOf(first.handle, ZVT_PROTOCOL_TLSV13), 1);
    for (void* other : {env.handle, second.handle}) {
        EXPECT_EQ(enumOf(other, ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE), 0);
        EXPECT_EQ(enumOf(other, ZVT_PROTOCOL_TLSV13), 0);
    }
}

TEST(Choices, KeepTheirValueAlone) {
    struct {
        int id, initial, good, bad;
    } constexpr rows[] = {
        {ZVT_SESSION_TYPE, ZVT_CLIENT_SESSION, ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, 510},
        {ZVT_CLIENT_AUTH_TYPE, ZVT_CLIENT_AUTH_FULL, ZVT_CLIENT_AUTH_PASSTHRU, 504},
        {ZVT_SERVER_AUTH_TYPE, ZVT_SERVER_AUTH_FULL, ZVT_SERVER_AUTH_PASSTHRU, 503},
        {ZVT_ENVIRONMENT_CLOSE_OPTIONS, ZVT_NORMAL_ENVIRONMENT_CLOSE, ZVT_DELAYED_ENVIRONMENT_CLOSE, 1},
        {ZVT_LDAP_REQUIRED_AT_INIT, ZVT_INIT_CRL_LDAP_REQUIRED_OFF, ZVT_INIT_CRL_LDAP_REQUIRED_ON, 0},
        {ZVT_PKIX_CERT_VALIDATION_MODE, ZVT_PKIX_CERT_VALIDATION_MODE_OFF, ZVT_PKIX_CERT_VALIDATION_MODE_ON, 1},
        {ZVT_ALLOW_UNAUTHENTICATED_RESUME, ZVT_ALLOW_UNAUTHENTICATED_RESUME_OFF, ZVT_ALLOW_UNAUTHENTICATED_RESUME_ON, 1},
        {ZVT_USE_SOC_MUTEX, ZVT_USE_SOC_MUTEX_ON, ZVT_USE_SOC_MUTEX_OFF, 0},
        {ZVT_USE_SESSION_PROTECTION_IO, ZVT_USE_SESSION_PROTECTION_IO_ON, ZVT_USE_SESSION_PROTECTION_IO_OFF, 590},
        {ZVT_T61_AS_LATIN1, ZVT_T61_AS_LATIN1_ON, ZVT_T61_AS_LATIN1_OFF, 1},
        {ZVT_ACCELERATOR_RAINBOW_CS, ZVT_ACCELERATOR_RAINBOW_CS_OFF, ZVT_ACCELERATOR_RAINBOW_CS_ON, 532},
        {ZVT_ACCELERATOR_NCIPHER_NF, ZVT_ACCELERATOR_NCIPHER_NF_OFF, ZVT_ACCELERATOR_NCIPHER_NF_ON, 530},
        {ZVT_FIPS_MODE_PROCESSING, ZVT_FIPS_MODE_PROCESSING_OFF, ZVT_FIPS_MODE_PROCESSING_ON, 1},
        {ZVT_QOR_FIPS_MODE_PROCESSING, 0, ZVT_QOR_FIPS_MODE_PROCESSING_OFF, 1},
        {ZVT_BASE_CRYPTO_LIBRARY, ZVT_BASE_CRYPTO_SYSTEM_DEFAULT, ZVT_BASE_CRYPTO_QOR, 549},
        // The library stores the inverse of these switches. They accept any number, so there is no bad one.
        {ZVT_OCSP_RETRIEVE_VIA_GET, 0, 1, -1},
        {ZVT_NO_RENEGOTIATION, 1, 0, -1},
        {ZVT_DEFLATE_DISABLE, 1, 0, -1},
    };
    for (const auto& row : rows) {
        const OpenEnvironment env(false);
        EXPECT_EQ(enumOf(env.handle, row.id), row.initial) << row.id;
        if (row.bad >= 0) {
            EXPECT_EQ(setEnum(env.handle, row.id, row.bad), ZVT_ATTRIBUTE_INVALID_ENUMERATION) << row.id;
        }
        EXPECT_EQ(enumOf(env.handle, row.id), row.initial) << row.id;
        EXPECT_EQ(setEnum(env.handle, row.id, row.good), 0) << row.id;
        EXPECT_EQ(enumOf(env.handle, row.id), row.good) << row.id;
        EXPECT_EQ(setEnum(env.handle, row.id, row.initial), 0) << row.id;
    }
}

TEST(Choices, SomeWriteASecondSetting) {
    const OpenEnvironment env(false);
    setEnum(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, 1);
    EXPECT_EQ(enumOf(env.handle, ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE), 1);
    setEnum(env.handle, ZVT_USE_IO_EVENTS_HANDSHAKE, 1);
    EXPECT_EQ(enumOf(env.handle, ZVT_USE_IO_EVENTS), 1);
    setEnum(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_NOREUSE, 2);
    EXPECT_EQ(enumOf(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_FORWARDSECRECY), 0);
    setEnum(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_NOREUSE, 1);
    EXPECT_EQ(enumOf(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_FORWARDSECRECY), 1);
    setEnum(env.handle, ZVT_ALLOW_ANY_RENEGOTIATION, 1);
    EXPECT_EQ(enumOf(env.handle, ZVT_NO_RENEGOTIATION), 0);
    EXPECT_EQ(setEnum(env.handle, ZVT_ALLOW_NONSTANDARD_ECCERT, 1), 0);
    EXPECT_EQ(enumOf(env.handle, ZVT_ALLOW_NONSTANDARD_ECCERT), 0);
}

int acceptChain(unsigned char*, int) {
    return 0;
}

TEST(Authentication, PassThroughLeavesNothingToJudge) {
    struct {
        int sessionType, authType, passThrough;
        std::uint32_t mode;
        int expected;
    } constexpr rows[] = {
        {ZVT_SERVER_SESSION, ZVT_CLIENT_AUTH_TYPE, ZVT_CLIENT_AUTH_PASSTHRU, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_CONFLICTING_VALIDATION_SETTING},
        {ZVT_SERVER_SESSION, ZVT_CLIENT_AUTH_TYPE, ZVT_CLIENT_AUTH_PASSTHRU, ZVT_VALIDATION_BY_APPLICATION, 0},
        {ZVT_SERVER_SESSION, ZVT_SERVER_AUTH_TYPE, ZVT_SERVER_AUTH_PASSTHRU, ZVT_VALIDATION_AFTER_LIBRARY, 0},
        {ZVT_CLIENT_SESSION, ZVT_CLIENT_AUTH_TYPE, ZVT_CLIENT_AUTH_PASSTHRU, ZVT_VALIDATION_AFTER_LIBRARY, 0},
        {ZVT_CLIENT_SESSION, ZVT_SERVER_AUTH_TYPE, ZVT_SERVER_AUTH_PASSTHRU, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_CONFLICTING_VALIDATION_SETTING},
    };
    for (const auto& row : rows) {
        const OpenEnvironment env(false);
        CertValidationCallbackRecord record{acceptChain, row.mode, ZVT_VALIDATION_CHAIN_RECEIVED};
        setEnum(env.handle, ZVT_SESSION_TYPE, row.sessionType);
        EXPECT_EQ(zvt_attribute_set_callback(env.handle, ZVT_CERT_VALIDATION_CALLBACK, &record), 0);
        EXPECT_EQ(setEnum(env.handle, row.authType, row.passThrough), row.expected) << row.sessionType << ' ' << row.authType << ' ' << row.mode;
        EXPECT_EQ(enumOf(env.handle, row.authType) == row.passThrough, row.expected == 0);
    }
}

TEST(SecurityModes, FipsAndTheLibraryWithoutItExcludeEachOther) {
    const OpenEnvironment env(false);
    EXPECT_EQ(setEnum(env.handle, ZVT_BASE_CRYPTO_LIBRARY, ZVT_BASE_CRYPTO_RSA), 0);
    EXPECT_EQ(setEnum(env.handle, ZVT_FIPS_MODE_PROCESSING, ZVT_FIPS_MODE_PROCESSING_ON), ZVT_CONFLICTING_ATTRIBUTE_SETTING);
    EXPECT_EQ(setEnum(env.handle, ZVT_QOR_FIPS_MODE_PROCESSING, ZVT_QOR_FIPS_MODE_PROCESSING_ON), ZVT_CONFLICTING_ATTRIBUTE_SETTING);
    EXPECT_EQ(enumOf(env.handle, ZVT_SSL_FIPS_MODE_PROCESSING), ZVT_SSL_FIPS_MODE_PROCESSING_OFF);
    EXPECT_EQ(setEnum(env.handle, ZVT_BASE_CRYPTO_LIBRARY, ZVT_BASE_CRYPTO_SYSTEM_DEFAULT), 0);
    EXPECT_EQ(setEnum(env.handle, ZVT_FIPS_MODE_PROCESSING, ZVT_FIPS_MODE_PROCESSING_ON), 0);
    EXPECT_EQ(enumOf(env.handle, ZVT_SSL_FIPS_MODE_PROCESSING), ZVT_SSL_FIPS_MODE_PROCESSING_ON);
    EXPECT_EQ(enumOf(env.handle, ZVT_QOR_FIPS_MODE_PROCESSING), ZVT_QOR_FIPS_MODE_PROCESSING_ON);
    EXPECT_EQ(setEnum(env.handle, ZVT_BASE_CRYPTO_LIBRARY, ZVT_BASE_CRYPTO_RSA), ZVT_CONFLICTING_ATTRIBUTE_SETTING);
}

TEST(SecurityModes, FipsResetsCiphersAndGroups) {
    const OpenEnvironment env(false);
    const Read groups = read(env.handle, ZVT_TLS_EXTN_SUPPORTED_GROUPS);
    setText(env.handle, ZVT_TLS_EXTN_SUPPORTED_GROUPS, "ZVT_TLS_SUPPORTED_GROUP_FFDHE2048");
    EXPECT_EQ(setEnum(env.handle, ZVT_SSL_FIPS_MODE_PROCESSING, ZVT_SSL_FIPS_MODE_PROCESSING_ON), 0);
    EXPECT_EQ(maskOf(env), 12u);
    EXPECT_EQ(read(env.handle, ZVT_TLS_EXTN_SUPPORTED_GROUPS), groups);
    EXPECT_EQ(read(env.handle, ZVT_TLSV12_CIPHER_SPECS_EX).bytes->find("RC4"), std::string::npos);
}

TEST(SecurityModes, CommonCriteriaTakesOneActionACall) {
    const OpenEnvironment env(false);
    for (const int nonsense : {1, 569, 596, 599})
        EXPECT_EQ(setEnum(env.handle, ZVT_CC_MODE_CONTROL, nonsense), ZVT_ATTRIBUTE_INVALID_ENUMERATION) << nonsense;
    EXPECT_EQ(setEnum(env.handle, ZVT_CC_MODE_CONTROL, ZVT_CC_MODE_ENFORCE_RIP_ON), 0);
    EXPECT_TRUE(env.get().keys->ccEnforceRip);
    EXPECT_FALSE(env.get().keys->ccEnforceStrongKdb);
    EXPECT_EQ(setEnum(env.handle, ZVT_CC_MODE_CONTROL, ZVT_CC_MODE_DISABLE_PKCS11_ON), 0);
    EXPECT_EQ(setEnum(env.handle, ZVT_CC_MODE_CONTROL, ZVT_CC_MODE_FIPS_ON), 0);
    EXPECT_EQ(enumOf(env.handle, ZVT_TDEA_KEYCHECK), 1);
    EXPECT_EQ(setEnum(env.handle, ZVT_CC_MODE_CONTROL, ZVT_CC_MODE_FIPS_OFF), 0);
    EXPECT_EQ(enumOf(env.handle, ZVT_QOR_FIPS_MODE_PROCESSING), 0);

    EXPECT_EQ(setEnum(env.handle, ZVT_PKCS11_ACCELERATOR_MODE, 560), ZVT_ATTRIBUTE_INVALID_ENUMERATION);
    EXPECT_EQ(setEnum(env.handle, ZVT_PKCS11_ACCELERATOR_MODE, ZVT_PKCS11_DIGEST_ON), 0);
    EXPECT_TRUE(env.get().keys->pkcs11Digest);
    EXPECT_EQ(setEnum(env.handle, ZVT_RESTRICTED_PROCESSING_OPTION, ZVT_RESTRICTED_PROCESSING_SSL_SPECIAL_RECORD_COALESCE_ON), 0);
    EXPECT_TRUE(env.get().records->specialRecordCoalesce);
}

TEST(SecurityModes, SuiteBLeavesItsOwnAlgorithmsAlone) {
    const OpenEnvironment env(false);
    setEnum(env.handle, ZVT_PROTOCOL_TLSV13, 1);
    EXPECT_EQ(setEnum(env.handle, ZVT_SSL_SUITEB_192BIT_MODE_PROCESSING, 1), 0);
    EXPECT_EQ(maskOf(env), 0x30u);
    EXPECT_EQ(read(env.handle, ZVT_SSL_EXTN_SIGALG), text("ZVT_TLS_SIGALG_ECDSA_WITH_SHA384"));
    EXPECT_EQ(read(env.handle, ZVT_SSL_EXTN_SIGALG_ALLOWED), text("ZVT_TLS_SIGALG_ECDSA_WITH_SHA384"));
    EXPECT_EQ(setEnum(env.handle, ZVT_SSL_SUITEB_192BIT_MODE_PROCESSING, 0), 0);
    EXPECT_EQ(read(env.handle, ZVT_SSL_EXTN_SIGALG), text("ZVT_TLS_SIGALG_ECDSA_WITH_SHA384"));
}

TEST(SecurityModes, VaccinationGoesThroughAllItsSteps) {
    const OpenEnvironment env(false);
    EXPECT_EQ(setEnum(env.handle, ZVT_VACCINATE, 0), 0);
    EXPECT_EQ(maskOf(env), 15u);
    EXPECT_EQ(setEnum(env.handle, ZVT_VACCINATE, 2), 0);
    EXPECT_EQ(maskOf(env), 0x1Cu);
    EXPECT_EQ(read(env.handle, ZVT_TLSV12_CIPHER_SPECS_EX).bytes->find("3DES"), std::string::npos);
    EXPECT_EQ(numberOf(env.handle, ZVT_MIN_RSA_KEY_SIZE), 2048);
    EXPECT_EQ(enumOf(env.handle, ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE), 1);  // set by the last step
}

TEST(SecurityModes, SelectAllReplacesTheLists) {
    const OpenEnvironment env(false);
    EXPECT_EQ(setEnum(env.handle, ZVT_SSL_EXTN_SIGALG_SELECT_ALL, 1), 0);
    EXPECT_EQ(read(env.handle, ZVT_SSL_EXTN_SIGALG), read(env.handle, ZVT_SSL_EXTN_SIGALG_ALLOWED));
    EXPECT_EQ(setEnum(env.handle, ZVT_SSL_EXTN_SIGALG_SELECT_ALL, 0), 0);
    EXPECT_EQ(read(env.handle, ZVT_SSL_EXTN_SIGALG), text(""));

    const Read defaults = read(env.handle, ZVT_TLS_EXTN_SIG_SCHEME);
    struct {
        int id, list;
        Read off;
    } const rows[] = {{ZVT_TLS_EXTN_SIG_SCHEME_SELECT_ALL, ZVT_TLS_EXTN_SIG_SCHEME, defaults},
                      {ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED_SELECT_ALL, ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED, defaults},
                      {ZVT_TLS_EXTN_SIG_SCHEME_CERT_SELECT_ALL, ZVT_TLS_EXTN_SIG_SCHEME_CERT, text("")},
                      {ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED_SELECT_ALL, ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED, defaults}};
    for (const auto& row : rows) {
        EXPECT_EQ(setEnum(env.handle, row.id, 2), ZVT_ATTRIBUTE_INVALID_ENUMERATION);
        EXPECT_EQ(setEnum(env.handle, row.id, 1), 0);
        EXPECT_EQ(read(env.handle, row.list), text(*defaults.bytes + ",ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA1,ZVT_TLS_SIG_SCHEME_ECDSA_SHA1")) << row.id;
        EXPECT_EQ(setEnum(env.handle, row.id, 0), 0);
        EXPECT_EQ(read(env.handle, row.list), row.off) << row.id;
    }
}

TEST(SecurityModes, PostQuantumModeSpeaksTLS13Alone) {
    const OpenEnvironment env(false);
    setEnum(env.handle, ZVT_PROTOCOL_TLSV12, 1);
    EXPECT_EQ(setEnum(env.handle, ZVT_PQCDEMO_ENABLE, 1), 0);
    EXPECT_EQ(maskOf(env), 0x23u);  // SSLv2 and SSLv3 stay as they were
    EXPECT_EQ(read(env.handle, ZVT_TLSV13_CIPHER_SPECS_EX), text("TLS_AES_256_GCM_SHA384"));
    EXPECT_EQ(enumOf(env.handle, ZVT_PQCDEMO_ENABLE), 1);
}

TEST(ConnectionQueries, TellWhatWasAgreed) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    int value = 0;
    EXPECT_EQ(zvt_attribute_get_enum(soc.handle, ZVT_PROTOCOL_USED, &value), ZVT_INVALID_STATE);
    EXPECT_EQ(value, ZVT_NULL);
    soc.connect();
    SSLHandle& engine = *soc.get().sslHandle;
    struct {
        std::uint8_t major, minor;
        int used;
        const char* word;
    } constexpr versions[] = {
        {2, 0, ZVT_PROTOCOL_USED_SSLV2, "SSLV2"},     {3, 0, ZVT_PROTOCOL_USED_SSLV3, "SSLV3"},     {3, 1, ZVT_PROTOCOL_USED_TLSV1, "TLSV0"},
        {3, 2, ZVT_PROTOCOL_USED_TLSV11, "TLSV11"},   {3, 3, ZVT_PROTOCOL_USED_TLSV12, "TLSV12"},   {3, 4, ZVT_PROTOCOL_USED_TLSV13, "TLSV13"},
        {1, 0, ZVT_PROTOCOL_USED_DTLSV10, "DTLSV10"}, {1, 2, ZVT_PROTOCOL_USED_DTLSV12, "DTLSV12"}, {0, 0, ZVT_NULL, "UNDEFINED"},
    };
    for (const auto& row : versions) {
        engine.version = {row.major, row.minor};
        EXPECT_EQ(enumOf(soc.handle, ZVT_PROTOCOL_USED), row.used);
        EXPECT_EQ(read(soc.handle, ZVT_CONNECT_SEC_TYPE), text(row.word));
    }
    EXPECT_EQ(enumOf(soc.handle, ZVT_SID_FIRST), ZVT_SID_IS_FIRST);
    engine.session->newSession = false;
    provePeer(engine);
    EXPECT_EQ(enumOf(soc.handle, ZVT_SID_FIRST), ZVT_SID_NOT_FIRST);
    engine.emsNegotiated = true;
    provePeer(engine);
    EXPECT_EQ(enumOf(soc.handle, ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_NEGOTIATED), 1);
    EXPECT_EQ(enumOf(soc.handle, ZVT_SSL_EXTN_ENCRYPTTHENMAC_NEGOTIATED), 0);
}

TEST(Accessors, RefuseWhatCannotBeAnswered) {
    int value = 7;
    EXPECT_EQ(zvt_attribute_set_enum(nullptr, ZVT_SESSION_TYPE, ZVT_CLIENT_SESSION), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_attribute_get_enum(&value, ZVT_SESSION_TYPE, &value), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_attribute_get_enum(nullptr, ZVT_SESSION_TYPE, nullptr), ZVT_INVALID_PARAMETER);
    EXPECT_EQ(zvt_attribute_get_numeric_value(nullptr, ZVT_FD, nullptr), ZVT_INVALID_PARAMETER);
    void* closed = nullptr;
    {
        const OpenEnvironment env(false);
        closed = env.handle;
    }
    EXPECT_EQ(zvt_attribute_set_enum(closed, ZVT_SESSION_TYPE, ZVT_CLIENT_SESSION), ZVT_INVALID_HANDLE);
}

}  // namespace
