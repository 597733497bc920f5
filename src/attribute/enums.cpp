/*
 * Sets and reads the attributes whose value is a single int. Both entry points turn the handle
 * into a Target, then setEnum or getEnum tries the tables in a fixed order: switches, versions,
 * choices, special values and, for reading only, the connection queries. The first row that has
 * the id and admits this kind of handle does the work. Most rows are pure data that name a flag, a
 * mask bit or a setting; special rows bring their own functions. Setters check a value before they
 * write, so a refused value leaves the state as it was.
 */
#include "attribute/enums.h"

#include "attribute/names.h"
#include "attribute/tables.h"
#include "cms/asn1/utility.h"
#include "state/cipherspec.h"
#include "state/frame.h"

namespace {

// Which values a switch accepts: only its two values, or any number, where 0 means off (or, inverted, on).
enum class Takes { either, anything, inverted };
using enum Takes;

// A row that stands for one bool. The two handle masks are separate, so an attribute can be
// settable where it is not readable: ZVT_SSL_DH_PARAMS_EPHEMERAL has none as its second mask, and
// reading it ends in ZVT_ATTRIBUTE_INVALID_ID.
struct Switch : Attribute {
    Handles settable, readable;
    Takes takes;
    Place<bool> flag;
    // What a read reports for the two states. Only rows with Takes::either also compare a new
    // value with them; for the other rows they play no part in setting.
    int on = ZVT_TRUE, off = ZVT_FALSE;
    Place<bool> also = nullptr;  // a second flag that every set writes
};

// Several ids may share a flag, and then setting one changes what the other reads.
// ZVT_NO_RENEGOTIATION is the inverted view of the flag behind ZVT_ALLOW_ANY_RENEGOTIATION:
// setting the first to 1 stores false, so the second reads ZVT_FALSE. ZVT_DEFLATE_ENABLE and
// ZVT_CLIENT_DEFLATE_ENABLE are two ids for the same flag, and ZVT_DEFLATE_DISABLE inverts that of
// ZVT_SERVER_DEFLATE_ENABLE.
constexpr auto switches = sortedById(std::to_array<Switch>({
    // Environments, and each connection separately
    {NAMED(ZVT_USE_SESSION_PROTECTION_IO), EC, EC, either, at<&Soc::sessionProtectionIo>, ZVT_USE_SESSION_PROTECTION_IO_ON,
     ZVT_USE_SESSION_PROTECTION_IO_OFF},
    {NAMED(ZVT_CERTIFICATEMESSAGE_NOROOT), EC, EC, anything, at<&Soc::certificateMessageNoRoot>},
    {NAMED(ZVT_SSL_EXTN_ENCRYPTTHENMAC_SERVER_ENABLE), EC, EC, anything, at<&Soc::etmServerEnable>},
    {NAMED(ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE), EC, EC, anything, at<&Soc::etmClientEnable>},
    {NAMED(ZVT_SSL_EXTN_TCA_ENABLE), EC, EC, anything, at<&Soc::tcaEnable>},
    {NAMED(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_SERVER_ENABLE), EC, EC, either, at<&Soc::emsServerEnable>},
    {NAMED(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE), EC, EC, either, at<&Soc::emsClientEnable>},
    {NAMED(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CRITICAL), EC, EC, either, at<&Soc::emsCritical>},
    {NAMED(ZVT_SSL_EXTN_ENCRYPTTHENMAC_CRITICAL), EC, EC, either, at<&Soc::etmCritical>},
    {NAMED(ZVT_SSL_EXTN_LONG_TERM_SUPPORT_CRITICAL), EC, EC, anything, at<&Soc::ltsCritical>},
    {NAMED(ZVT_SSL_EXTN_SERVERNAME_REQUEST_ONRESUME), EC, EC, anything, at<&Soc::serverNameRequestOnResume>},
    {NAMED(ZVT_TLS_EXTN_SEND_EMPTY_KEY_SHARE), EC, EC, either, at<&Soc::sendEmptyKeyShare>},
    {NAMED(ZVT_USE_VALIDATION_EVENTS), EC, EC, either, at<&Soc::useValidationEvents>},
    {NAMED(ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE), EC, EC, either, at<&Soc::postHandshakeAuthEnable>},
    {NAMED(ZVT_TLSV12_SAFE_CURVES_ENABLE), EC, EC, either, at<&Soc::tlsv12SafeCurves>},
    {NAMED(ZVT_TLS_EXTN_SUPPORTEDVERSION_CLIENT_ENABLE), EC, EC, either, at<&Soc::supportedVersionClientEnable>},
    {NAMED(ZVT_TLS_EXTN_SUPPORTEDVERSION_SERVER_ENABLE), EC, EC, either, at<&Soc::supportedVersionServerEnable>},
    {NAMED(ZVT_CLIENT_DEFAULT_CERT_ENABLE), EC, EC, anything, at<&Soc::clientDefaultCertEnable>},

    // Environments: handles, input and output
    {NAMED(ZVT_USE_SOC_MUTEX), E, E, either, at<&Env::useSocMutex>, ZVT_USE_SOC_MUTEX_ON, ZVT_USE_SOC_MUTEX_OFF},
    {NAMED(ZVT_USE_IO_EVENTS), E, E, anything, at<&Env::useIoEvents>},
    {NAMED(ZVT_USE_IO_EVENTS_HANDSHAKE), E, E, anything, at<&Env::useIoEventsHandshake>, ZVT_TRUE, ZVT_FALSE, at<&Env::useIoEvents>},
    {NAMED(ZVT_ALERTSPECIFIC_ERROR), E, E, anything, at<&Env::alertSpecificError>},

    // Hellos and versions
    {NAMED(ZVT_SSLV2HELLO_ENABLE), E, E, anything, at<&Soc::sslv2HelloEnable>},
    {NAMED(ZVT_SSLV2HELLO_SERVER_ENABLE), E, E, anything, at<&Soc::sslv2HelloServerEnable>},
    {NAMED(ZVT_STRICT_CLIENT_VERSION_CHECK), E, E, anything, at<&Hellos::strictClientVersionCheck>},
    {NAMED(ZVT_FALLBACK_SCSV_SERVER), E, E, anything, at<&Hellos::fallbackScsvServer>},
    {NAMED(ZVT_FALLBACK_SCSV_CLIENT), E, E, anything, at<&Hellos::fallbackScsvClient>},
    {NAMED(ZVT_SSL_EXTN_PADDING_ENABLE), E, E, anything, at<&Hellos::paddingExtensionEnable>},
    {NAMED(ZVT_TLSV13_MIDDLEBOXMODE), E, E, either, at<&Hellos::tlsv13MiddleboxMode>},
    {NAMED(ZVT_DEFLATE_ENABLE), E, E, anything, at<&Hellos::clientDeflateEnable>},
    {NAMED(ZVT_CLIENT_DEFLATE_ENABLE), E, E, anything, at<&Hellos::clientDeflateEnable>},
    {NAMED(ZVT_SERVER_DEFLATE_ENABLE), E, E, anything, at<&Hellos::serverDeflateEnable>},
    {NAMED(ZVT_DEFLATE_DISABLE), E, E, inverted, at<&Hellos::serverDeflateEnable>},
    {NAMED(ZVT_CERTREQ_DNLIST_ENABLE), E, E, anything, at<&Hellos::certReqDnListEnable>},
    {NAMED(ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE), E, E, anything, at<&Hellos::certStatusRequestEnable>},
    {NAMED(ZVT_SSL_EXTN_MULTIPLECERTSTATUSREQ_ENABLE), E, E, anything, at<&Hellos::multipleCertStatusRequestEnable>},
    {NAMED(ZVT_SSL_DH_PARAMS_EPHEMERAL), E, none, anything, at<&Algorithms::dhParamsEphemeral>},

    // Renegotiation
    {NAMED(ZVT_NO_RENEGOTIATION), E, E, inverted, at<&Hellos::allowRenegotiation>},
    {NAMED(ZVT_ALLOW_ANY_RENEGOTIATION), E, E, anything, at<&Hellos::allowRenegotiation>},
    {NAMED(ZVT_ALLOW_ABBREVIATED_RENEGOTIATION), E, E, anything, at<&Hellos::allowAbbreviatedRenegotiation>},
    {NAMED(ZVT_ALLOW_ONLY_EXTENDED_RENEGOTIATION), E, E, anything, at<&Hellos::allowOnlyExtendedRenegotiation>},
    {NAMED(ZVT_EXTENDED_RENEGOTIATION_INDICATION_ENABLE), E, E, anything, at<&Hellos::renegotiationIndicationEnable>},
    {NAMED(ZVT_EXTENDED_RENEGOTIATION_INDICATION_SCSV), E, E, anything, at<&Hellos::renegotiationIndicationScsv>},
    {NAMED(ZVT_EXTENDED_RENEGOTIATION_INDICATION_RIEXTN), E, E, anything, at<&Hellos::renegotiationIndicationRiExtn>},
    {NAMED(ZVT_EXTENDED_RENEGOTIATION_CRITICAL_CLIENT), E, E, anything, at<&Hellos::renegotiationCriticalClient>},
    {NAMED(ZVT_EXTENDED_RENEGOTIATION_CRITICAL_SERVER), E, E, anything, at<&Hellos::renegotiationCriticalServer>},
    {NAMED(ZVT_RENEGOTIATION_PEER_IDENTITY_CHECK), E, E, anything, at<&Hellos::renegotiationPeerIdentityCheck>},

    // Sessions and tickets
    {NAMED(ZVT_ALLOW_UNAUTHENTICATED_RESUME), E, E, either, at<&Soc::allowUnauthenticatedResume>, ZVT_ALLOW_UNAUTHENTICATED_RESUME_ON,
     ZVT_ALLOW_UNAUTHENTICATED_RESUME_OFF},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_ENABLE), E, E, anything, at<&Sessions::sessionTicketEnable>, ZVT_TRUE, ZVT_FALSE,
     at<&Sessions::newSessionTicketEnable>},
    {NAMED(ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE), E, E, anything, at<&Sessions::newSessionTicketEnable>},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_ENABLE_EPHEMERAL), E, E, anything, at<&Sessions::sessionTicketEphemeral>},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_RESUMEFORWARDSECRECY), E, E, anything, at<&Sessions::ticketResumeForwardSecrecy>},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_FORWARDSECRECY), E, E, anything, at<&Sessions::ticketForwardSecrecy>},

    // Records
    {NAMED(ZVT_STRICTCHECK_CBCPADBYTES), E, E, anything, at<&Records::strictCbcPadBytes>},
    {NAMED(ZVT_STRICTCHECK_CBCPADBYTES_SSL), E, E, anything, at<&Records::strictCbcPadBytesSsl>},
    {NAMED(ZVT_ENFORCE_TDEA_RESTRICTION), E, E, anything, at<&Records::enforceTdeaRestriction>},
    {NAMED(ZVT_ENFORCE_RC4_RESTRICTION), E, E, anything, at<&Records::enforceRc4Restriction>},
    {NAMED(ZVT_ENFORCE_GCM_RESTRICTION), E, E, anything, at<&Records::enforceGcmRestriction>},
    {NAMED(ZVT_ENFORCE_GCM_RESTRICTION_EX), E, E, anything, at<&Records::enforceGcmRestrictionEx>},

    // Checks of the peer's chain
    {NAMED(ZVT_PKIX_CERT_VALIDATION_MODE), E, E, either, at<&Chains::pkixCertValidationMode>, ZVT_PKIX_CERT_VALIDATION_MODE_ON,
     ZVT_PKIX_CERT_VALIDATION_MODE_OFF},
    {NAMED(ZVT_VALIDATE_EXTENDEDKEYUSAGE_ENABLE), E, E, anything, at<&Chains::validateExtendedKeyUsage>},
    {NAMED(ZVT_VALIDATE_EXTENDEDKEYUSAGE_CRITICAL), E, E, anything, at<&Chains::validateExtendedKeyUsageCritical>},
    {NAMED(ZVT_STRICT_EE_KEYUSAGE_CHECK), E, E, anything, at<&Chains::strictEeKeyUsageCheck>},
    {NAMED(ZVT_CHECK_PEER_CERT_CHAIN), E, E, anything, at<&Chains::checkPeerCertChain>},
    {NAMED(ZVT_TRUNCATE_PEER_CERTCHAIN), E, E, either, at<&Chains::truncatePeerCertChain>},
    {NAMED(ZVT_STRICT_BASIC_CONSTRAINT), E, E, anything, at<&Chains::strictBasicConstraint>},
    {NAMED(ZVT_ALLOW_NONCRITICALBASICCONSTRAINT), E, E, anything, at<&Chains::allowNonCriticalBasicConstraint>},
    {NAMED(ZVT_ALLOW_NONCRITICALINHIBITANYPOLICY), E, E, anything, at<&Chains::allowNonCriticalInhibitAnyPolicy>},
    {NAMED(ZVT_ALLOW_NONCRITICAL_NAME_CONSTRAINTS), E, E, anything, at<&Chains::allowNonCriticalNameConstraints>},
    {NAMED(ZVT_ALLOW_IGNORESYMANTECCAPOLICY), E, E, anything, at<&Chains::allowIgnoreSymantecCaPolicy>},
    {NAMED(ZVT_ALLOW_IGNOREPKIXPOLICY), E, E, anything, at<&Chains::allowIgnorePkixPolicy>},
    {NAMED(ZVT_BINARY_DN_MATCHING_ENABLE), E, E, anything, at<&Chains::binaryDnMatching>},
    {NAMED(ZVT_STRICT_SIGALG), E, E, anything, at<&Algorithms::strictSigAlg>},
    {NAMED(ZVT_ALLOW_RSASSAPSS_CERTIFICATES), E, E, either, at<&Algorithms::allowRsaPssCertificates>},
    {NAMED(ZVT_ALLOW_SHA3_CERTIFICATES), E, E, either, at<&Algorithms::allowSha3Certificates>},
    {NAMED(ZVT_TLS_FEATURES_EXTN_ENABLE), E, E, anything, at<&Chains::tlsFeaturesExtnEnable>},
    {NAMED(ZVT_VALIDATION_SERVICE_ENABLE), E, E, either, at<&Chains::validationServiceEnable>},

    // Revocation
    {NAMED(ZVT_OCSP_ENABLE), E, E, anything, at<&Revocation::ocspEnable>},
    {NAMED(ZVT_OCSP_CHECK_AIA_FIRST), E, none, anything, at<&Revocation::ocspCheckAiaFirst>},
    {NAMED(ZVT_OCSP_NONCE_CHECK_ENABLE), E, E, anything, at<&Revocation::ocspNonceCheckEnable>},
    {NAMED(ZVT_OCSP_NONCE_GENERATION_ENABLE), E, E, anything, at<&Revocation::ocspNonceGenerationEnable>},
    {NAMED(ZVT_OCSP_RETRIEVE_VIA_GET), E, E, inverted, at<&Revocation::ocspUsePost>},
    {NAMED(ZVT_OCSP_GET_VIA_HEADER), E, E, anything, at<&Revocation::ocspGetViaHeader>},
    {NAMED(ZVT_URI_CDP_DISABLE), E, E, anything, at<&Revocation::uriCdpDisable>},
    {NAMED(ZVT_HTTP_POLL_ENABLE), E, E, anything, at<&Revocation::httpPollEnable>},
    {NAMED(ZVT_INHIBIT_LDAP_CRL), E, E, either, at<&Revocation::inhibitLdapCrl>},

    // Key stores, tokens and the cryptography beneath
    {NAMED(ZVT_STRICT_KEYFILE_ERRORS), E, E, anything, at<&Keys::strictKeyfileErrors>},
    {NAMED(ZVT_PKCS11_ONLY_TRUSTED), E, E, anything, at<&Keys::pkcs11OnlyTrusted>},
    {NAMED(ZVT_PKCS11_RSAPADDING_PROTECTION_ENABLE), E, E, anything, at<&Keys::pkcs11RsaPaddingProtection>},
    {NAMED(ZVT_PKCS11_USE_MECH_DIRECT), E, E, anything, at<&Keys::pkcs11UseMechDirect>},
    {NAMED(ZVT_PKCS11_FORCE_CACHE_TOKEN_INFO), E, E, anything, at<&Keys::pkcs11ForceCacheTokenInfo>},
    {NAMED(ZVT_USE_WINDOWS_CERT_STORE), E, E, anything, at<&Keys::useWindowsCertStore>},
    {NAMED(ZVT_MSCNG_ENABLE), E, E, anything, at<&Keys::mscngEnable>},
    {NAMED(ZVT_MSCAPI_ENABLE), E, E, anything, at<&Keys::mscapiEnable>},
    {NAMED(ZVT_CRYPTOTEST_ENABLE), E, E, anything, at<&Keys::cryptoTestEnable>},
    {NAMED(ZVT_NIST_DES_FIPS_DEPRECATION), E, E, anything, at<&Keys::nistDesFipsDeprecation>},
    {NAMED(ZVT_TDEA_KEYCHECK), E, E, anything, at<&Keys::tdeaKeyCheck>},
    {NAMED(ZVT_QOR_AESNI_DISABLE), E, E, anything, at<&Keys::qorAesNiDisable>},
    {NAMED(ZVT_QOR_NOLOAD_N), E, E, anything, at<&Keys::qorNoLoadN>},
    {NAMED(ZVT_QOR_NOLOAD_C), E, E, anything, at<&Keys::qorNoLoadC>},
}));

// The range check stands before both writes, so a refused value changes neither the flag nor the
// second one.
int setSwitch(const Switch& row, const Target& target, int value) {
    if (row.takes == either && value != row.on && value != row.off)
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    // For rows that take a number, the inequality works as an exclusive or. With anything, 5 gives
    // true != false, which stores true. With inverted, 5 gives true != true, which stores false,
    // and 0 gives false != true, which stores true.
    const bool on = row.takes == either ? value == row.on : (value != 0) != (row.takes == inverted);
    row.flag(target) = on;
    // The second flag follows in both directions: clearing ZVT_USE_IO_EVENTS_HANDSHAKE clears
    // useIoEvents too. It works one way only, as setting ZVT_USE_IO_EVENTS leaves the handshake
    // flag alone. A read looks at the first flag only.
    if (row.also != nullptr)
        row.also(target) = on;
    return ZVT_OK;
}

// Undoes the inversion of setSwitch, so a stored false reads as on in an inverted row. The number
// itself is not kept: an attribute set to 5 reads back as row.on.
int readSwitch(const Switch& row, const Target& target) {
    return row.flag(target) != (row.takes == inverted) ? row.on : row.off;
}

// The enabled protocol versions: one bit of the mask each.
struct Version : Attribute {
    Handles settable, readable;
    // Two rows may have the same bit: ZVT_PROTOCOL_TLSV1 and ZVT_PROTOCOL_TLSV10 both switch TLS
    // 1.0 and differ only in the values that they accept and report.
    std::uint32_t bit;
    int on = ZVT_TRUE, off = ZVT_FALSE;  // other values for these states: such an attribute accepts only these and the plain truth values
};

// The DTLS rows admit environments only, and only for setting. On a connection, or for reading,
// they are passed over and the application gets ZVT_ATTRIBUTE_INVALID_ID.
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

// Changes the mask of the environment or of the single connection, whichever the target stands
// for. Enabling a version can also clear other bits, so the result depends on the order of the
// calls.
int setVersion(const Version& row, const Target& target, int value) {
    // A row whose on differs from ZVT_TRUE has a pair of its own and accepts four values at most.
    // The other rows accept any number, and whatever is not ZVT_FALSE enables the version.
    if (row.on != ZVT_TRUE && value != row.on && value != row.off && value != ZVT_TRUE && value != ZVT_FALSE)
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    std::uint32_t& mask = target.settings().protocolMask;
    // ZVT_FALSE disables in every row. The own off value counts only in rows with a pair of their
    // own; in the others it is ZVT_FALSE anyway.
    if (value == ZVT_FALSE || (row.on != ZVT_TRUE && value == row.off)) {
        // Clears just this bit. Versions that were switched off when DTLS was enabled do not come
        // back when DTLS is disabled; each has to be enabled again.
        mask &= ~row.bit;
        return ZVT_OK;
    }
    // A connection uses either a stream or datagrams, so enabling DTLS switches off SSL and TLS. In an environment, enabling DTLS, TLS 1.2 or TLS 1.3
    // also switches off the hello in SSLv2 format, which cannot offer their new suites.
    if ((row.bit & ProtocolMask::anyDTLS) != 0)
        mask &= ProtocolMask::anyDTLS;
    // The mask above keeps both DTLS bits, so enabling DTLS 1.2 after DTLS 1.0 leaves both
    // enabled. The new bit is added after the clearing, which makes the result independent of what
    // was enabled before, apart from DTLS itself.
    mask |= row.bit;
    // Compares bits as numbers, so it relies on their order in ProtocolMask: TLS 1.3 and both DTLS
    // versions must have higher bits than TLS 1.2, and the earlier versions lower ones. A new
    // version has to fit into this order.
    if (row.bit >= ProtocolMask::TLSV12 && !target.isConnection())
        target.settings().sslv2HelloEnable = false;
    return ZVT_OK;
}

// If chains are not checked at all, the application cannot judge them after the library.
int refuseUncheckedChain(const Target& target, int value) {
    // The callback is read from the environment in either case, while the session type comes from
    // the settings of the target.
    const CertValidationCallbackRecord& callback = target.environment->chains->certValidationCallback;
    const bool isClient = target.settings().sessionType == ZVT_CLIENT_SESSION;
    // A client checks the chain of the server and a server that of the client, so only the
    // passthru value for the other side matters. Each session type except ZVT_CLIENT_SESSION
    // counts as a server. A client may therefore set ZVT_CLIENT_AUTH_PASSTHRU even with such a
    // callback.
    const bool concernsOwnRole = isClient ? value == ZVT_SERVER_AUTH_PASSTHRU : value == ZVT_CLIENT_AUTH_PASSTHRU;
    // Only a registered callback that runs after the library's own check conflicts. With no
    // callback, or with another validation mode, passthru is accepted. The test runs when the
    // attribute is set and looks at the session type and the callback of that moment.
    const bool wantsVerdict = callback.validateCertificate != nullptr && callback.validationMode == ZVT_VALIDATION_AFTER_LIBRARY;
    return concernsOwnRole && wantsVerdict ? ZVT_CONFLICTING_VALIDATION_SETTING : ZVT_OK;
}

// A row has one handle mask for both directions, unlike switches and versions. ChoiceOf has room
// for four values, which ZVT_SESSION_TYPE uses up; a fifth would not compile until the array there
// grows.
constexpr auto choices = sortedById(std::to_array<Choice>({
    {NAMED(ZVT_CLIENT_AUTH_TYPE), E, at<&Chains::clientAuthType>, {ZVT_CLIENT_AUTH_FULL, ZVT_CLIENT_AUTH_PASSTHRU}, refuseUncheckedChain},
    {NAMED(ZVT_SERVER_AUTH_TYPE), E, at<&Chains::serverAuthType>, {ZVT_SERVER_AUTH_FULL, ZVT_SERVER_AUTH_PASSTHRU}, refuseUncheckedChain},
    {NAMED(ZVT_SESSION_TYPE),
     EC,
     at<&Soc::sessionType>,
     {ZVT_CLIENT_SESSION, ZVT_SERVER_SESSION, ZVT_SERVER_SESSION_WITH_CL_AUTH, ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL}},
    {NAMED(ZVT_LDAP_REQUIRED_AT_INIT), E, at<&Revocation::ldapRequiredAtInit>, {ZVT_INIT_CRL_LDAP_REQUIRED_ON, ZVT_INIT_CRL_LDAP_REQUIRED_OFF}},
}));

// A value passes the list first and then the rule of the row, if there is one. Only after both is
// it stored, so a refusal leaves the old setting in force.
int setChoice(const Choice& row, const Target& target, int value) {
    if (!row.values.contains(value))
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    // The rule can count on a value from the list. Its own code goes back to the application, for
    // example ZVT_CONFLICTING_VALIDATION_SETTING from refuseUncheckedChain.
    if (const int refusal = row.rule != nullptr ? row.rule(target, value) : ZVT_OK; refusal != ZVT_OK)
        return refusal;
    // Stored unsigned, and ChoiceOf compares in the same type; getEnum casts back, so the
    // application reads the very constant that it set.
    row.setting(target) = static_cast<std::uint32_t>(value);
    return ZVT_OK;
}

// Serves attributes that can be set without effect. The call returns ZVT_OK for any number, but a
// later read does not show that number: it comes from a constant or from a flag that this function
// leaves alone.
int ignoreValue(Target&, int) {
    return ZVT_OK;
}

// Translates between the two constants of the application and the CloseOption of the environment.
// Any other number is refused, so getCloseOption needs to tell only delayed from the rest.
int setCloseOption(Target& target, int value) {
    if (value != ZVT_DELAYED_ENVIRONMENT_CLOSE && value != ZVT_NORMAL_ENVIRONMENT_CLOSE)
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    target.environment->closeOption = value == ZVT_DELAYED_ENVIRONMENT_CLOSE ? CloseOption::delayed : CloseOption::normal;
    return ZVT_OK;
}
void getCloseOption(const Target& target, int& value) {
    value = target.environment->closeOption == CloseOption::delayed ? ZVT_DELAYED_ENVIRONMENT_CLOSE : ZVT_NORMAL_ENVIRONMENT_CLOSE;
}

// The target is not used, because the setting is global and not part of an environment. A change
// made through one environment is therefore seen when the attribute is read through another.
int setT61(Target&, int value) {
    if (value != ZVT_T61_AS_LATIN1_ON && value != ZVT_T61_AS_LATIN1_OFF)
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    ZVTCMSGlobal::setT61asLatin1(value == ZVT_T61_AS_LATIN1_ON);
    return ZVT_OK;
}

// Any number but 0 turns the reuse of tickets off, but only ZVT_TRUE also turns on
// ticketForwardSecrecy. That flag has an attribute of its own,
// ZVT_SSL_EXTN_SESSIONTICKET_FORWARDSECRECY, which then reads as on. Setting 0 here does not turn
// it off again.
int setTicketNoReuse(Target& target, int value) {
    target.environment->sessions->ticketNoReuse = value != 0;
    if (value == ZVT_TRUE)
        target.environment->sessions->ticketForwardSecrecy = true;
    return ZVT_OK;
}

// For attributes that do not fit the plain tables: a value that is not a flag at a Place, a side
// effect, or a constant answer. A row may have a null setter only if its settable mask is none, as
// for ZVT_AES_SUPPORT, since setEnum calls the setter without a null check.
constexpr auto specialEnums = sortedById(std::to_array<SpecialValue>({
    {NAMED(ZVT_ENVIRONMENT_CLOSE_OPTIONS), E, E, setCloseOption, getCloseOption},
    {NAMED(ZVT_AES_SUPPORT), none, E, nullptr, [](const Target&, int& value) { value = ZVT_AES_SUPPORT_ON; }},
    {NAMED(ZVT_T61_AS_LATIN1), E, E, setT61,
     [](const Target&, int& value) { value = ZVTCMSGlobal::treatT61asLatin1() ? ZVT_T61_AS_LATIN1_ON : ZVT_T61_AS_LATIN1_OFF; }},
    {NAMED(ZVT_MSCNG_SMARTCARD_SELECT), E, E,
     [](Target& target, int value) {
         target.environment->keys->mscngAttachInfo.smartcardSelect = value != 0;
         return ZVT_OK;
     },
     [](const Target& target, int& value) { value = target.environment->keys->mscngAttachInfo.smartcardSelect; }},
    {NAMED(ZVT_TRACE_FULL_CRL), E, E,
     [](Target& target, int value) {
         at<&Ldap::traceFullCRL>(target) = value != 0;
         return ZVT_OK;
     },
     readValue<&Ldap::traceFullCRL>},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_NOREUSE), E, E, setTicketNoReuse, readValue<&Sessions::ticketNoReuse>},
    {NAMED(ZVT_ALLOW_NONSTANDARD_ECCERT), E, E, ignoreValue, [](const Target&, int& value) { value = ZVT_FALSE; }},
    {NAMED(ZVT_SSL_EXTN_LONG_TERM_SUPPORT), EC, EC, ignoreValue, readValue<&Soc::ltsEnable>},
}));

// The table here comes first, so its row would win if findSecurityMode had the same id. setEnum,
// getEnum and findEnum all search through this function and thus agree on the row; findChoice does
// the same for choices.
const SpecialValue* findSpecial(int id) {
    const SpecialValue* row = findById(specialEnums, id);
    return row != nullptr ? row : findSecurityMode(id);
}
const Choice* findChoice(int id) {
    const Choice* row = findById(choices, id);
    return row != nullptr ? row : findModeChoice(id);
}

// Sets the attribute if one of the tables above has it for this kind of handle.
int setEnum(Target& target, int id, int value) {
    // A row that does not admit this kind of handle is treated like a missing one, and the search
    // goes on. ZVT_PROTOCOL_DTLSV12 on a connection finds its row, fails the mask test, matches no
    // later table and ends in ZVT_ATTRIBUTE_INVALID_ID.
    if (const Switch* row = findById(switches, id); row != nullptr && target.isOneOf(row->settable))
        return setSwitch(*row, target, value);
    if (const Version* row = findById(versions, id); row != nullptr && target.isOneOf(row->settable))
        return setVersion(*row, target, value);
    if (const Choice* row = findChoice(id); row != nullptr && target.isOneOf(row->handles))
        return setChoice(*row, target, value);
    if (const SpecialValue* row = findSpecial(id); row != nullptr && target.isOneOf(row->settable))
        return row->set(target, value);
    // Ids from enumQueries end here as well, on every handle, because they can only be read.
    return ZVT_ATTRIBUTE_INVALID_ID;
}

// Follows the order of setEnum, but tests the readable masks and adds the connection queries at
// the end. The value is written only by the row that answers.
int getEnum(const Target& target, int id, int& value) {
    if (const Switch* row = findById(switches, id); row != nullptr && target.isOneOf(row->readable)) {
        value = readSwitch(*row, target);
    } else if (const Version* version = findById(versions, id); version != nullptr && target.isOneOf(version->readable)) {
        // Answers in the constants of the row that was asked, so the same TLS 1.0 bit may read
        // differently through ZVT_PROTOCOL_TLSV1 and ZVT_PROTOCOL_TLSV10.
        value = (target.settings().protocolMask & version->bit) != 0 ? version->on : version->off;
    } else if (const Choice* choice = findChoice(id); choice != nullptr && target.isOneOf(choice->handles)) {
        value = static_cast<int>(choice->setting(target));
    } else if (const SpecialValue* special = findSpecial(id); special != nullptr && target.isOneOf(special->readable)) {
        special->get(target, value);
    } else if (const ConnectionQuery* query = findEnumQuery(id); query != nullptr && target.isConnection()) {
        // Only a query can fail after its row was found, so its code is returned directly. The
        // branches above cannot fail and share the ZVT_OK at the end.
        return query->get(*target.connection, value);
    } else {
        return ZVT_ATTRIBUTE_INVALID_ID;
    }
    return ZVT_OK;
}

}  // namespace

// Looks the id up regardless of handle and direction, so a row found here may still be refused by
// setEnum or getEnum for a given handle.
const Attribute* findEnum(int id) {
    return firstOf({findById(switches, id), findById(versions, id), findChoice(id), findSpecial(id), findEnumQuery(id)});
}

int zvt_attribute_set_enum(void* handle, int id, int value) {
    // The guard is told to be silent because the body hands its code to traceNewError itself,
    // unless the Target has already traced a failure.
    return guardedCall("zvt_attribute_set_enum", Failures::silent, [&]() -> int {
        traceHandle(handle);
        traceMessage([&](std::ostream& out) { out << getAttributeName(id); });
        traceMessage([&](std::ostream& out) { out << getEnumValueName(value); });
        Target target(handle);
        // The order decides which error the application sees. An invalid handle is reported before
        // anything is asked of it, and a handle that is no longer configurable gives
        // ZVT_INVALID_STATE even if the id is unknown too.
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
        // Tested before the handle, so a null pointer gives ZVT_INVALID_PARAMETER even with an
        // invalid handle.
        if (value == nullptr)
            return ZVT_INVALID_PARAMETER;
        *value = ZVT_NULL;
        // From here on value holds ZVT_NULL, which is what the application finds after an invalid
        // handle, an unknown id or a query without an engine. Unlike the setter, this asks for no
        // configurable state, so attributes stay readable later.
        const Target target(handle);
        if (!target)
            return ZVT_INVALID_HANDLE;
        const int code = getEnum(target, id, *value);
        // On failure there is no value worth a name, so only the result of a successful read is
        // traced.
        if (code == ZVT_OK)
            traceMessage([&](std::ostream& out) { out << getEnumValueName(*value); });
        return code;
    });
}
