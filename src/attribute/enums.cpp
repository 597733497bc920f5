#include "attribute/enums.h"

#include "attribute/names.h"
#include "attribute/tables.h"
#include "cms/asn1/utility.h"
#include "state/cipherspec.h"
#include "state/frame.h"

namespace {

// Which values a switch takes: its two values alone, or any number, of which 0 switches off (or, inverted, on).
enum class Takes { either, anything, inverted };
using enum Takes;

struct Switch : Attribute {
    Handles settable, readable;
    Takes takes;
    SettingOf<bool> flag;
    int on = ZVT_TRUE, off = ZVT_FALSE;
    SettingOf<bool> also = {};  // a second flag that every set writes
};

constexpr auto switches = sortedById(std::to_array<Switch>({
    // Environments, and each connection for itself
    {NAMED(ZVT_USE_SESSION_PROTECTION_IO), EC, EC, either, &Soc::sessionProtectionIo, ZVT_USE_SESSION_PROTECTION_IO_ON,
     ZVT_USE_SESSION_PROTECTION_IO_OFF},
    {NAMED(ZVT_CERTIFICATEMESSAGE_NOROOT), EC, EC, anything, &Soc::certificateMessageNoRoot},
    {NAMED(ZVT_SSL_EXTN_ENCRYPTTHENMAC_SERVER_ENABLE), EC, EC, anything, &Soc::etmServerEnable},
    {NAMED(ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE), EC, EC, anything, &Soc::etmClientEnable},
    {NAMED(ZVT_SSL_EXTN_TCA_ENABLE), EC, EC, anything, &Soc::tcaEnable},
    {NAMED(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_SERVER_ENABLE), EC, EC, either, &Soc::emsServerEnable},
    {NAMED(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE), EC, EC, either, &Soc::emsClientEnable},
    {NAMED(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CRITICAL), EC, EC, either, &Soc::emsCritical},
    {NAMED(ZVT_SSL_EXTN_ENCRYPTTHENMAC_CRITICAL), EC, EC, either, &Soc::etmCritical},
    {NAMED(ZVT_SSL_EXTN_LONG_TERM_SUPPORT_CRITICAL), EC, EC, anything, &Soc::ltsCritical},
    {NAMED(ZVT_SSL_EXTN_SERVERNAME_REQUEST_ONRESUME), EC, EC, anything, &Soc::serverNameRequestOnResume},
    {NAMED(ZVT_TLS_EXTN_SEND_EMPTY_KEY_SHARE), EC, EC, either, &Soc::sendEmptyKeyShare},
    {NAMED(ZVT_USE_VALIDATION_EVENTS), EC, EC, either, &Soc::useValidationEvents},
    {NAMED(ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE), EC, EC, either, &Soc::postHandshakeAuthEnable},
    {NAMED(ZVT_TLSV12_SAFE_CURVES_ENABLE), EC, EC, either, &Soc::tlsv12SafeCurves},
    {NAMED(ZVT_TLS_EXTN_SUPPORTEDVERSION_CLIENT_ENABLE), EC, EC, either, &Soc::supportedVersionClientEnable},
    {NAMED(ZVT_TLS_EXTN_SUPPORTEDVERSION_SERVER_ENABLE), EC, EC, either, &Soc::supportedVersionServerEnable},
    {NAMED(ZVT_CLIENT_DEFAULT_CERT_ENABLE), EC, EC, anything, &Soc::clientDefaultCertEnable},

    // Environments: handles, input and output
    {NAMED(ZVT_USE_SOC_MUTEX), E, E, either, &Env::useSocMutex, ZVT_USE_SOC_MUTEX_ON, ZVT_USE_SOC_MUTEX_OFF},
    {NAMED(ZVT_USE_IO_EVENTS), E, E, anything, &Env::useIoEvents},
    {NAMED(ZVT_USE_IO_EVENTS_HANDSHAKE), E, E, anything, &Env::useIoEventsHandshake, ZVT_TRUE, ZVT_FALSE, &Env::useIoEvents},
    {NAMED(ZVT_ALERTSPECIFIC_ERROR), E, E, anything, &Env::alertSpecificError},

    // Hellos and versions
    {NAMED(ZVT_SSLV2HELLO_ENABLE), E, E, anything, &Soc::sslv2HelloEnable},
    {NAMED(ZVT_SSLV2HELLO_SERVER_ENABLE), E, E, anything, &Soc::sslv2HelloServerEnable},
    {NAMED(ZVT_STRICT_CLIENT_VERSION_CHECK), E, E, anything, &Env::strictClientVersionCheck},
    {NAMED(ZVT_FALLBACK_SCSV_SERVER), E, E, anything, &Env::fallbackScsvServer},
    {NAMED(ZVT_FALLBACK_SCSV_CLIENT), E, E, anything, &Env::fallbackScsvClient},
    {NAMED(ZVT_SSL_EXTN_PADDING_ENABLE), E, E, anything, &Env::paddingExtensionEnable},
    {NAMED(ZVT_TLSV13_MIDDLEBOXMODE), E, E, either, &Env::tlsv13MiddleboxMode},
    {NAMED(ZVT_DEFLATE_ENABLE), E, E, anything, &Env::clientDeflateEnable},
    {NAMED(ZVT_CLIENT_DEFLATE_ENABLE), E, E, anything, &Env::clientDeflateEnable},
    {NAMED(ZVT_SERVER_DEFLATE_ENABLE), E, E, anything, &Env::serverDeflateEnable},
    {NAMED(ZVT_DEFLATE_DISABLE), E, E, inverted, &Env::serverDeflateEnable},
    {NAMED(ZVT_CERTREQ_DNLIST_ENABLE), E, E, anything, &Env::certReqDnListEnable},
    {NAMED(ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE), E, E, anything, &Env::certStatusRequestEnable},
    {NAMED(ZVT_SSL_EXTN_MULTIPLECERTSTATUSREQ_ENABLE), E, E, anything, &Env::multipleCertStatusRequestEnable},
    {NAMED(ZVT_SSL_DH_PARAMS_EPHEMERAL), E, none, anything, &Env::dhParamsEphemeral},

    // Renegotiation
    {NAMED(ZVT_NO_RENEGOTIATION), E, E, inverted, &Env::allowRenegotiation},
    {NAMED(ZVT_ALLOW_ANY_RENEGOTIATION), E, E, anything, &Env::allowRenegotiation},
    {NAMED(ZVT_ALLOW_ABBREVIATED_RENEGOTIATION), E, E, anything, &Env::allowAbbreviatedRenegotiation},
    {NAMED(ZVT_ALLOW_ONLY_EXTENDED_RENEGOTIATION), E, E, anything, &Env::allowOnlyExtendedRenegotiation},
    {NAMED(ZVT_EXTENDED_RENEGOTIATION_INDICATION_ENABLE), E, E, anything, &Env::renegotiationIndicationEnable},
    {NAMED(ZVT_EXTENDED_RENEGOTIATION_INDICATION_SCSV), E, E, anything, &Env::renegotiationIndicationScsv},
    {NAMED(ZVT_EXTENDED_RENEGOTIATION_INDICATION_RIEXTN), E, E, anything, &Env::renegotiationIndicationRiExtn},
    {NAMED(ZVT_EXTENDED_RENEGOTIATION_CRITICAL_CLIENT), E, E, anything, &Env::renegotiationCriticalClient},
    {NAMED(ZVT_EXTENDED_RENEGOTIATION_CRITICAL_SERVER), E, E, anything, &Env::renegotiationCriticalServer},
    {NAMED(ZVT_RENEGOTIATION_PEER_IDENTITY_CHECK), E, E, anything, &Env::renegotiationPeerIdentityCheck},

    // Sessions and tickets
    {NAMED(ZVT_ALLOW_UNAUTHENTICATED_RESUME), E, E, either, &Soc::allowUnauthenticatedResume, ZVT_ALLOW_UNAUTHENTICATED_RESUME_ON,
     ZVT_ALLOW_UNAUTHENTICATED_RESUME_OFF},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_ENABLE), E, E, anything, &Env::sessionTicketEnable, ZVT_TRUE, ZVT_FALSE, &Env::newSessionTicketEnable},
    {NAMED(ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE), E, E, anything, &Env::newSessionTicketEnable},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_ENABLE_EPHEMERAL), E, E, anything, &Env::sessionTicketEphemeral},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_RESUMEFORWARDSECRECY), E, E, anything, &Env::ticketResumeForwardSecrecy},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_FORWARDSECRECY), E, E, anything, &Env::ticketForwardSecrecy},

    // Records
    {NAMED(ZVT_STRICTCHECK_CBCPADBYTES), E, E, anything, &Env::strictCbcPadBytes},
    {NAMED(ZVT_STRICTCHECK_CBCPADBYTES_SSL), E, E, anything, &Env::strictCbcPadBytesSsl},
    {NAMED(ZVT_ENFORCE_TDEA_RESTRICTION), E, E, anything, &Env::enforceTdeaRestriction},
    {NAMED(ZVT_ENFORCE_RC4_RESTRICTION), E, E, anything, &Env::enforceRc4Restriction},
    {NAMED(ZVT_ENFORCE_GCM_RESTRICTION), E, E, anything, &Env::enforceGcmRestriction},
    {NAMED(ZVT_ENFORCE_GCM_RESTRICTION_EX), E, E, anything, &Env::enforceGcmRestrictionEx},

    // Checks of the peer's chain
    {NAMED(ZVT_PKIX_CERT_VALIDATION_MODE), E, E, either, &Env::pkixCertValidationMode, ZVT_PKIX_CERT_VALIDATION_MODE_ON,
     ZVT_PKIX_CERT_VALIDATION_MODE_OFF},
    {NAMED(ZVT_VALIDATE_EXTENDEDKEYUSAGE_ENABLE), E, E, anything, &Env::validateExtendedKeyUsage},
    {NAMED(ZVT_VALIDATE_EXTENDEDKEYUSAGE_CRITICAL), E, E, anything, &Env::validateExtendedKeyUsageCritical},
    {NAMED(ZVT_STRICT_EE_KEYUSAGE_CHECK), E, E, anything, &Env::strictEeKeyUsageCheck},
    {NAMED(ZVT_CHECK_PEER_CERT_CHAIN), E, E, anything, &Env::checkPeerCertChain},
    {NAMED(ZVT_TRUNCATE_PEER_CERTCHAIN), E, E, either, &Env::truncatePeerCertChain},
    {NAMED(ZVT_STRICT_BASIC_CONSTRAINT), E, E, anything, &Env::strictBasicConstraint},
    {NAMED(ZVT_ALLOW_NONCRITICALBASICCONSTRAINT), E, E, anything, &Env::allowNonCriticalBasicConstraint},
    {NAMED(ZVT_ALLOW_NONCRITICALINHIBITANYPOLICY), E, E, anything, &Env::allowNonCriticalInhibitAnyPolicy},
    {NAMED(ZVT_ALLOW_NONCRITICAL_NAME_CONSTRAINTS), E, E, anything, &Env::allowNonCriticalNameConstraints},
    {NAMED(ZVT_ALLOW_IGNORESYMANTECCAPOLICY), E, E, anything, &Env::allowIgnoreSymantecCaPolicy},
    {NAMED(ZVT_ALLOW_IGNOREPKIXPOLICY), E, E, anything, &Env::allowIgnorePkixPolicy},
    {NAMED(ZVT_BINARY_DN_MATCHING_ENABLE), E, E, anything, &Env::binaryDnMatching},
    {NAMED(ZVT_STRICT_SIGALG), E, E, anything, &Env::strictSigAlg},
    {NAMED(ZVT_ALLOW_RSASSAPSS_CERTIFICATES), E, E, either, &Env::allowRsaPssCertificates},
    {NAMED(ZVT_ALLOW_SHA3_CERTIFICATES), E, E, either, &Env::allowSha3Certificates},
    {NAMED(ZVT_TLS_FEATURES_EXTN_ENABLE), E, E, anything, &Env::tlsFeaturesExtnEnable},
    {NAMED(ZVT_VALIDATION_SERVICE_ENABLE), E, E, either, &Env::validationServiceEnable},

    // Revocation
    {NAMED(ZVT_OCSP_ENABLE), E, E, anything, &Env::ocspEnable},
    {NAMED(ZVT_OCSP_CHECK_AIA_FIRST), E, none, anything, &Env::ocspCheckAiaFirst},
    {NAMED(ZVT_OCSP_NONCE_CHECK_ENABLE), E, E, anything, &Env::ocspNonceCheckEnable},
    {NAMED(ZVT_OCSP_NONCE_GENERATION_ENABLE), E, E, anything, &Env::ocspNonceGenerationEnable},
    {NAMED(ZVT_OCSP_RETRIEVE_VIA_GET), E, E, inverted, &Env::ocspUsePost},
    {NAMED(ZVT_OCSP_GET_VIA_HEADER), E, E, anything, &Env::ocspGetViaHeader},
    {NAMED(ZVT_URI_CDP_DISABLE), E, E, anything, &Env::uriCdpDisable},
    {NAMED(ZVT_HTTP_POLL_ENABLE), E, E, anything, &Env::httpPollEnable},
    {NAMED(ZVT_INHIBIT_LDAP_CRL), E, E, either, &Env::inhibitLdapCrl},

    // Key stores, tokens and the cryptography beneath
    {NAMED(ZVT_STRICT_KEYFILE_ERRORS), E, E, anything, &Env::strictKeyfileErrors},
    {NAMED(ZVT_PKCS11_ONLY_TRUSTED), E, E, anything, &Env::pkcs11OnlyTrusted},
    {NAMED(ZVT_PKCS11_RSAPADDING_PROTECTION_ENABLE), E, E, anything, &Env::pkcs11RsaPaddingProtection},
    {NAMED(ZVT_PKCS11_USE_MECH_DIRECT), E, E, anything, &Env::pkcs11UseMechDirect},
    {NAMED(ZVT_PKCS11_FORCE_CACHE_TOKEN_INFO), E, E, anything, &Env::pkcs11ForceCacheTokenInfo},
    {NAMED(ZVT_USE_WINDOWS_CERT_STORE), E, E, anything, &Env::useWindowsCertStore},
    {NAMED(ZVT_MSCNG_ENABLE), E, E, anything, &Env::mscngEnable},
    {NAMED(ZVT_MSCAPI_ENABLE), E, E, anything, &Env::mscapiEnable},
    {NAMED(ZVT_CRYPTOTEST_ENABLE), E, E, anything, &Env::cryptoTestEnable},
    {NAMED(ZVT_NIST_DES_FIPS_DEPRECATION), E, E, anything, &Env::nistDesFipsDeprecation},
    {NAMED(ZVT_TDEA_KEYCHECK), E, E, anything, &Env::tdeaKeyCheck},
    {NAMED(ZVT_QOR_AESNI_DISABLE), E, E, anything, &Env::qorAesNiDisable},
    {NAMED(ZVT_QOR_NOLOAD_N), E, E, anything, &Env::qorNoLoadN},
    {NAMED(ZVT_QOR_NOLOAD_C), E, E, anything, &Env::qorNoLoadC},
}));

int setSwitch(const Switch& row, const Target& target, int value) {
    if (row.takes == either && value != row.on && value != row.off)
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    const bool on = row.takes == either ? value == row.on : (value != 0) != (row.takes == inverted);
    row.flag.of(target) = on;
    if (row.also)
        row.also.of(target) = on;
    return ZVT_OK;
}

int readSwitch(const Switch& row, const Target& target) {
    return row.flag.of(target) != (row.takes == inverted) ? row.on : row.off;
}

// The enabled protocol versions: one bit of the mask each.
struct Version : Attribute {
    Handles settable, readable;
    std::uint32_t bit;
    int on = ZVT_TRUE, off = ZVT_FALSE;  // other words for them: such an attribute takes these and the plain truth values alone
};

constexpr auto versions = sortedById(std::to_array<Version>({
    {NAMED(ZVT_PROTOCOL_SSLV2), EC, EC, ProtocolMask::SSLV2, ZVT_PROTOCOL_SSLV2_ON, ZVT_PROTOCOL_SSLV2_OFF},
    {NAMED(ZVT_PROTOCOL_SSLV3), EC, EC, ProtocolMask::SSLV3, ZVT_PROTOCOL_SSLV3_ON, ZVT_PROTOCOL_SSLV3_OFF},
    {NAMED(ZVT_PROTOCOL_TLSV1), EC, EC, ProtocolMask::TLSV10, ZVT_PROTOCOL_TLSV1_ON, ZVT_PROTOCOL_TLSV1_OFF},
    {NAMED(ZVT_PROTOCOL_TLSV10), EC, EC, ProtocolMask::TLSV10},
    {NAMED(ZVT_PROTOCOL_TLSV11), EC, EC, ProtocolMask::TLSV11},
    {NAMED(ZVT_PROTOCOL_TLSV12), EC, EC, ProtocolMask::TLSV12},
    {NAMED(ZVT_PROTOCOL_TLSV13), EC, EC, ProtocolMask::TLSV13},
    {NAMED(ZVT_PROTOCOL_DTLSV10), E, none, ProtocolMask::DTLSV10},
    {NAMED(ZVT_PROTOCOL_DTLSV12), E, none, ProtocolMask::DTLSV12},
}));

int setVersion(const Version& row, const Target& target, int value) {
    if (row.on != ZVT_TRUE && value != row.on && value != row.off && value != ZVT_TRUE && value != ZVT_FALSE)
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    std::uint32_t& mask = target.settings().protocolMask;
    if (value == ZVT_FALSE || (row.on != ZVT_TRUE && value == row.off)) {
        mask &= ~row.bit;
        return ZVT_OK;
    }
    // A connection is either a stream or datagrams, and nobody answers an SSLv2 hello with the later versions.
    if ((row.bit & ProtocolMask::anyDTLS) != 0)
        mask &= ProtocolMask::anyDTLS;
    mask |= row.bit;
    if (row.bit >= ProtocolMask::TLSV12 && !target.isConnection())
        target.settings().sslv2HelloEnable = false;
    return ZVT_OK;
}

// A chain that nobody checks cannot be judged by the application after the library.
int refuseUncheckedChain(const Target& target, int value) {
    const CertValidationCallbackRecord& callback = target.environment->certValidationCallback;
    const bool isClient = target.settings().sessionType == ZVT_CLIENT_SESSION;
    const bool concernsOwnRole = isClient ? value == ZVT_SERVER_AUTH_PASSTHRU : value == ZVT_CLIENT_AUTH_PASSTHRU;
    const bool wantsVerdict = callback.validateCertificate != nullptr && callback.validationMode == ZVT_VALIDATION_AFTER_LIBRARY;
    return concernsOwnRole && wantsVerdict ? ZVT_CONFLICTING_VALIDATION_SETTING : ZVT_OK;
}

constexpr auto choices = sortedById(std::to_array<Choice>({
    {NAMED(ZVT_CLIENT_AUTH_TYPE), E, &Env::clientAuthType, {ZVT_CLIENT_AUTH_FULL, ZVT_CLIENT_AUTH_PASSTHRU}, refuseUncheckedChain},
    {NAMED(ZVT_SERVER_AUTH_TYPE), E, &Env::serverAuthType, {ZVT_SERVER_AUTH_FULL, ZVT_SERVER_AUTH_PASSTHRU}, refuseUncheckedChain},
    {NAMED(ZVT_SESSION_TYPE),
     EC,
     &Soc::sessionType,
     {ZVT_CLIENT_SESSION, ZVT_SERVER_SESSION, ZVT_SERVER_SESSION_WITH_CL_AUTH, ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL}},
    {NAMED(ZVT_LDAP_REQUIRED_AT_INIT), E, &Env::ldapRequiredAtInit, {ZVT_INIT_CRL_LDAP_REQUIRED_ON, ZVT_INIT_CRL_LDAP_REQUIRED_OFF}},
}));

int setChoice(const Choice& row, const Target& target, int value) {
    if (!row.values.contains(value))
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    if (const int refusal = row.rule != nullptr ? row.rule(target, value) : ZVT_OK; refusal != ZVT_OK)
        return refusal;
    row.setting.of(target) = static_cast<std::uint32_t>(value);
    return ZVT_OK;
}

int ignoreValue(Target&, int) {
    return ZVT_OK;
}

int setCloseOption(Target& target, int value) {
    if (value != ZVT_DELAYED_ENVIRONMENT_CLOSE && value != ZVT_NORMAL_ENVIRONMENT_CLOSE)
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    target.environment->closeOption = value == ZVT_DELAYED_ENVIRONMENT_CLOSE ? CloseOption::delayed : CloseOption::normal;
    return ZVT_OK;
}
void getCloseOption(const Target& target, int& value) {
    value = target.environment->closeOption == CloseOption::delayed ? ZVT_DELAYED_ENVIRONMENT_CLOSE : ZVT_NORMAL_ENVIRONMENT_CLOSE;
}

int setT61(Target&, int value) {
    if (value != ZVT_T61_AS_LATIN1_ON && value != ZVT_T61_AS_LATIN1_OFF)
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    ZVTCMSGlobal::setT61asLatin1(value == ZVT_T61_AS_LATIN1_ON);
    return ZVT_OK;
}

int setTicketNoReuse(Target& target, int value) {
    target.environment->ticketNoReuse = value != 0;
    if (value == ZVT_TRUE)
        target.environment->ticketForwardSecrecy = true;
    return ZVT_OK;
}

constexpr auto specialEnums = sortedById(std::to_array<SpecialValue>({
    {NAMED(ZVT_ENVIRONMENT_CLOSE_OPTIONS), E, E, setCloseOption, getCloseOption},
    {NAMED(ZVT_AES_SUPPORT), none, E, nullptr, [](const Target&, int& value) { value = ZVT_AES_SUPPORT_ON; }},
    {NAMED(ZVT_T61_AS_LATIN1), E, E, setT61,
     [](const Target&, int& value) { value = ZVTCMSGlobal::treatT61asLatin1() ? ZVT_T61_AS_LATIN1_ON : ZVT_T61_AS_LATIN1_OFF; }},
    {NAMED(ZVT_MSCNG_SMARTCARD_SELECT), E, E,
     [](Target& target, int value) {
         target.environment->mscngAttachInfo.smartcardSelect = value != 0;
         return ZVT_OK;
     },
     [](const Target& target, int& value) { value = target.environment->mscngAttachInfo.smartcardSelect; }},
    {NAMED(ZVT_TRACE_FULL_CRL), E, E,
     [](Target& target, int value) {
         target.environment->ldapServers.current().traceFullCRL = value != 0;
         return ZVT_OK;
     },
     [](const Target& target, int& value) { value = target.environment->ldapServers.current().traceFullCRL; }},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_NOREUSE), E, E, setTicketNoReuse,
     [](const Target& target, int& value) { value = target.environment->ticketNoReuse; }},
    {NAMED(ZVT_ALLOW_NONSTANDARD_ECCERT), E, E, ignoreValue, [](const Target&, int& value) { value = ZVT_FALSE; }},
    {NAMED(ZVT_SSL_EXTN_LONG_TERM_SUPPORT), EC, EC, ignoreValue, [](const Target& target, int& value) { value = target.settings().ltsEnable; }},
}));

const SpecialValue* findSpecial(int id) {
    const SpecialValue* row = findById(specialEnums, id);
    return row != nullptr ? row : findSecurityMode(id);
}
const Choice* findChoice(int id) {
    const Choice* row = findById(choices, id);
    return row != nullptr ? row : findModeChoice(id);
}

// A row of one of the tables above, if this kind of handle has the attribute.
int setEnum(Target& target, int id, int value) {
    if (const Switch* row = findById(switches, id); row != nullptr && target.isOneOf(row->settable))
        return setSwitch(*row, target, value);
    if (const Version* row = findById(versions, id); row != nullptr && target.isOneOf(row->settable))
        return setVersion(*row, target, value);
    if (const Choice* row = findChoice(id); row != nullptr && target.isOneOf(row->handles))
        return setChoice(*row, target, value);
    if (const SpecialValue* row = findSpecial(id); row != nullptr && target.isOneOf(row->settable))
        return row->set(target, value);
    return ZVT_ATTRIBUTE_INVALID_ID;
}

int getEnum(const Target& target, int id, int& value) {
    if (const Switch* row = findById(switches, id); row != nullptr && target.isOneOf(row->readable)) {
        value = readSwitch(*row, target);
    } else if (const Version* version = findById(versions, id); version != nullptr && target.isOneOf(version->readable)) {
        value = (target.settings().protocolMask & version->bit) != 0 ? version->on : version->off;
    } else if (const Choice* choice = findChoice(id); choice != nullptr && target.isOneOf(choice->handles)) {
        value = static_cast<int>(choice->setting.of(target));
    } else if (const SpecialValue* special = findSpecial(id); special != nullptr && target.isOneOf(special->readable)) {
        special->get(target, value);
    } else if (const ConnectionQuery* query = findEnumQuery(id); query != nullptr && target.isConnection()) {
        return query->get(*target.connection, value);
    } else {
        return ZVT_ATTRIBUTE_INVALID_ID;
    }
    return ZVT_OK;
}

}  // namespace

const Attribute* findEnum(int id) {
    return firstOf({findById(switches, id), findById(versions, id), findChoice(id), findSpecial(id), findEnumQuery(id)});
}

int zvt_attribute_set_enum(void* handle, int id, int value) {
    return guardedCall("zvt_attribute_set_enum", Failures::silent, [&]() -> int {
        traceHandle(handle);
        traceMessage([&](std::ostream& out) { out << getAttributeName(id); });
        traceMessage([&](std::ostream& out) { out << getEnumValueName(value); });
        Target target(handle);
        const int code = !target ? ZVT_INVALID_HANDLE : !target.isConfigurable() ? ZVT_INVALID_STATE : setEnum(target, id, value);
        if (!target.failureTraced)
            traceNewError(code);
        return code;
    });
}

int zvt_attribute_get_enum(void* handle, int id, int* value) {
    return guardedCall("zvt_attribute_get_enum", Failures::traced, [&]() -> int {
        traceHandle(handle);
        traceMessage([&](std::ostream& out) { out << getAttributeName(id); });
        if (value == nullptr)
            return ZVT_INVALID_PARAMETER;
        *value = ZVT_NULL;
        const Target target(handle);
        if (!target)
            return ZVT_INVALID_HANDLE;
        const int code = getEnum(target, id, *value);
        if (code == ZVT_OK)
            traceMessage([&](std::ostream& out) { out << getEnumValueName(*value); });
        return code;
    });
}
