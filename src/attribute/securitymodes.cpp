// Enum attributes that choose a mode. Most of them change several settings and lists at once.

#include <string_view>

#include "attribute/enums.h"
#include "attribute/tables.h"
#include "cms/base/trace.h"
#include "state/cipherspec.h"

namespace {

// Signature lists are kept as text and go through the same parser for every mode. The 192-bit
// strength leaves out SHA256.
constexpr const char* suiteBSignatures = "ZVT_TLS_SIGALG_ECDSA_WITH_SHA256,ZVT_TLS_SIGALG_ECDSA_WITH_SHA384";
constexpr const char* suiteB192Signatures = "ZVT_TLS_SIGALG_ECDSA_WITH_SHA384";
// Begins at SHA224, so no SHA-1 signature remains in this mode.
constexpr const char* sp800131Signatures =
    "ZVT_TLS_SIGALG_RSA_WITH_SHA224,ZVT_TLS_SIGALG_RSA_WITH_SHA256,ZVT_TLS_SIGALG_RSA_WITH_SHA384,ZVT_TLS_SIGALG_RSA_WITH_SHA512,"
    "ZVT_TLS_SIGALG_ECDSA_WITH_SHA224,ZVT_TLS_SIGALG_ECDSA_WITH_SHA256,ZVT_TLS_SIGALG_ECDSA_WITH_SHA384,ZVT_TLS_SIGALG_ECDSA_WITH_SHA512";

// A macro, because the compiler joins neighbouring literals but cannot append to a constexpr
// pointer. The text must not end in a comma, since allSchemes brings its own.
#define DEFAULT_SCHEMES                                                                                                              \
    "ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA256,ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA384,ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA512,"                   \
    "ZVT_TLS_SIG_SCHEME_ECDSA_SECP256R1_SHA256,ZVT_TLS_SIG_SCHEME_ECDSA_SECP384R1_SHA384,ZVT_TLS_SIG_SCHEME_ECDSA_SECP521R1_SHA512," \
    "ZVT_TLS_SIG_SCHEME_RSA_PSS_RSAE_SHA256,ZVT_TLS_SIG_SCHEME_RSA_PSS_RSAE_SHA384,ZVT_TLS_SIG_SCHEME_RSA_PSS_RSAE_SHA512,"          \
    "ZVT_TLS_SIG_SCHEME_RSA_PSS_PSS_SHA256,ZVT_TLS_SIG_SCHEME_RSA_PSS_PSS_SHA384,ZVT_TLS_SIG_SCHEME_RSA_PSS_PSS_SHA512"
constexpr const char* defaultSchemes = DEFAULT_SCHEMES;
// Adds the two SHA-1 schemes to the default. selectAllSchemes uses this list for switching on.
constexpr const char* allSchemes = DEFAULT_SCHEMES ",ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA1,ZVT_TLS_SIG_SCHEME_ECDSA_SHA1";
#undef DEFAULT_SCHEMES

// Gives both lists the same content, so no algorithm is in one and missing from the other. What
// the application had put there before is lost.
void allowSignatures(Env& environment, const char* names) {
    SigAlgNameList list;
    ZVTSigAlgList::parse(names, list);
    environment.algorithms->sigAlgList.setSigAlgString(list);
    environment.algorithms->sigAlgAllowedList.setSigAlgString(list);
}

// Clears just these two bits and leaves sslv2HelloEnable alone, which setSp800131a therefore
// clears itself.
void disableSSL(Env& environment) {
    environment.connectionSettings.protocolMask &= ~(ProtocolMask::SSLV2 | ProtocolMask::SSLV3);
}

// FIPS mode and a library without a FIPS module exclude each other: whichever is set second is refused.
int refuseFipsWithout(bool module, const char* message) {
    // True means that there is no conflict. Callers fold their whole condition into it, for
    // example "not switching on, or a module is there".
    if (module)
        return ZVT_OK;
    traceMessage(message);
    return ZVT_CONFLICTING_ATTRIBUTE_SETTING;
}
// Everything but the RSA library counts as having a module, including
// ZVT_BASE_CRYPTO_SYSTEM_DEFAULT.
bool hasFipsModule(const Env& environment) {
    return environment.keys->baseCryptoLibrary != ZVT_BASE_CRYPTO_RSA;
}

int fipsMode(const Target& target, int value) {
    Env& environment = *target.environment;
    const bool on = value == ZVT_FIPS_MODE_PROCESSING_ON;
    // Must come before the two assignments, so that a refusal leaves both modes as they were.
    // Switching off is never refused.
    if (const int refusal = refuseFipsWithout(!on || hasFipsModule(environment), "FIPS mode on was specified, conflicts with crypto library RSA"))
        return refusal;
    // Writes the flags directly. The function sslFipsMode does not run, so protocols, cipher specs
    // and groups stay unchanged here.
    environment.algorithms->sslFipsMode = on ? ZVT_SSL_FIPS_MODE_PROCESSING_ON : ZVT_SSL_FIPS_MODE_PROCESSING_OFF;
    environment.algorithms->qorFipsMode = on ? ZVT_QOR_FIPS_MODE_PROCESSING_ON : ZVT_QOR_FIPS_MODE_PROCESSING_OFF;
    return ZVT_OK;
}

// Lists that were replaced are not restored when the mode is switched off.
int sslFipsMode(const Target& target, int value) {
    Env& environment = *target.environment;
    // The mode itself is stored through the row in modeChoices. This function only adds what goes
    // with switching on, and it replaces the group lists too, which setCommonCriteriaFips does
    // not.
    if (value == ZVT_SSL_FIPS_MODE_PROCESSING_ON) {
        disableSSL(environment);
        environment.connectionSettings.cipherSuite.setFIPSCipherSpecs();
        environment.algorithms->supportedGroups.setFips();
        environment.algorithms->supportedGroupsAllowed.setFips();
    }
    return ZVT_OK;
}

int qorFipsMode(const Target& target, int value) {
    return refuseFipsWithout(value != ZVT_QOR_FIPS_MODE_PROCESSING_ON || hasFipsModule(*target.environment),
                             "QOR FIPS mode on was specified, conflicts with crypto library RSA");
}

// The same conflict seen from the other side. Testing qorFipsMode is enough for FIPS mode and the
// Common Criteria mode as well, because both set it to on.
int baseCryptoLibrary(const Target& target, int value) {
    return refuseFipsWithout(value != ZVT_BASE_CRYPTO_RSA || target.environment->algorithms->qorFipsMode != ZVT_QOR_FIPS_MODE_PROCESSING_ON,
                             "Crypto library RSA was specified, conflicts with FIPS (or QOR_FIPS) processing mode on");
}

// FIPS mode does not switch off an accelerator that the application has chosen.
int rainbowMode(const Target& target, int) {
    // Happens for either value, since choosing OFF is a choice of the application too.
    target.environment->keys->rainbowAcceleratorModeDefaulted = false;
    return ZVT_OK;
}
int ncipherMode(const Target& target, int) {
    target.environment->keys->ncipherAcceleratorModeDefaulted = false;
    return ZVT_OK;
}

// Each row names the place of the value, the values it may take and a function for the
// consequences. The 0 for ZVT_QOR_FIPS_MODE_PROCESSING is also what setCommonCriteriaMode stores
// when it switches FIPS off.
constexpr auto modeChoices = sortedById(std::to_array<Choice>({
    {NAMED(ZVT_ACCELERATOR_RAINBOW_CS),
     E,
     at<&Keys::rainbowAcceleratorMode>,
     {ZVT_ACCELERATOR_RAINBOW_CS_ON, ZVT_ACCELERATOR_RAINBOW_CS_OFF},
     rainbowMode},
    {NAMED(ZVT_ACCELERATOR_NCIPHER_NF),
     E,
     at<&Keys::ncipherAcceleratorMode>,
     {ZVT_ACCELERATOR_NCIPHER_NF_ON, ZVT_ACCELERATOR_NCIPHER_NF_OFF},
     ncipherMode},
    {NAMED(ZVT_FIPS_MODE_PROCESSING), E, at<&Algorithms::fipsModeProcessing>, {ZVT_FIPS_MODE_PROCESSING_ON, ZVT_FIPS_MODE_PROCESSING_OFF}, fipsMode},
    {NAMED(ZVT_BASE_CRYPTO_LIBRARY),
     E,
     at<&Keys::baseCryptoLibrary>,
     {ZVT_BASE_CRYPTO_RSA, ZVT_BASE_CRYPTO_QOR, ZVT_BASE_CRYPTO_SYSTEM_DEFAULT},
     baseCryptoLibrary},
    {NAMED(ZVT_SSL_FIPS_MODE_PROCESSING),
     E,
     at<&Algorithms::sslFipsMode>,
     {ZVT_SSL_FIPS_MODE_PROCESSING_ON, ZVT_SSL_FIPS_MODE_PROCESSING_OFF},
     sslFipsMode},
    {NAMED(ZVT_QOR_FIPS_MODE_PROCESSING),
     E,
     at<&Algorithms::qorFipsMode>,
     {0, ZVT_QOR_FIPS_MODE_PROCESSING_ON, ZVT_QOR_FIPS_MODE_PROCESSING_OFF},
     qorFipsMode},
}));

// Sets the modes without their attributes, so it has to repeat the check for a module and the
// changes to protocols and cipher specs.
int setCommonCriteriaFips(Env& environment) {
    const int code = refuseFipsWithout(hasFipsModule(environment), "CC_MODE_FIPS_ON was specified, conflicts with crypto library RSA");
    if (code == ZVT_OK) {
        environment.algorithms->sslFipsMode = ZVT_SSL_FIPS_MODE_PROCESSING_ON;
        environment.algorithms->qorFipsMode = ZVT_QOR_FIPS_MODE_PROCESSING_ON;
        environment.records->enforceTdeaRestriction = environment.keys->tdeaKeyCheck = environment.keys->ccFipsMode = true;
    }
    // Looks at the mode and not at the code, so an SSL FIPS mode that was on already has its
    // protocols and cipher specs applied again.
    if (environment.algorithms->sslFipsMode == ZVT_SSL_FIPS_MODE_PROCESSING_ON) {
        disableSSL(environment);
        environment.connectionSettings.cipherSuite.setFIPSCipherSpecs();
    }
    return code;
}

// Attributes whose value selects one of several flags and its new state.
struct NamedFlag {
    // Both values must be unique within a table, because setNamedFlag takes the first row that
    // contains the value.
    int on, off;
    Place<bool> flag;  // null: accepted without effect
};
// The FIPS pair is missing here because it changes several settings, and setCommonCriteriaMode
// handles it before it searches this table.
constexpr NamedFlag commonCriteriaFlags[] = {
    {ZVT_CC_MODE_DISABLE_STASH_FILE_ON, ZVT_CC_MODE_DISABLE_STASH_FILE_OFF, at<&Keys::ccDisableStashFile>},
    {ZVT_CC_MODE_ENFORCE_STRONG_PWD_ON, ZVT_CC_MODE_ENFORCE_STRONG_PWD_OFF, at<&Keys::ccEnforceStrongPassword>},
    {ZVT_CC_MODE_DISABLE_PKCS11_ON, ZVT_CC_MODE_DISABLE_PKCS11_OFF, nullptr},
    {ZVT_CC_MODE_ENFORCE_STRONG_KDB_ON, ZVT_CC_MODE_ENFORCE_STRONG_KDB_OFF, at<&Keys::ccEnforceStrongKdb>},
    {ZVT_CC_MODE_STRICT_BASIC_CONST_ON, ZVT_CC_MODE_STRICT_BASIC_CONST_OFF, nullptr},
    {ZVT_CC_MODE_ENFORCE_RIP_ON, ZVT_CC_MODE_ENFORCE_RIP_OFF, at<&Keys::ccEnforceRip>},
    {ZVT_QOR_CC_MODE_DISABLE_ALT_TRNG_ON, ZVT_QOR_CC_MODE_DISABLE_ALT_TRNG_OFF, nullptr},
};
// One attribute covers all of these flags, so a single value could not describe their state, and
// the attribute cannot be read.
constexpr NamedFlag acceleratorFlags[] = {
    {ZVT_PKCS11_SYMMETRIC_CIPHER_ON, ZVT_PKCS11_SYMMETRIC_CIPHER_OFF, at<&Keys::pkcs11SymmetricCipher>},
    {ZVT_PKCS11_DIGEST_ON, ZVT_PKCS11_DIGEST_OFF, at<&Keys::pkcs11Digest>},
    {ZVT_PKCS11_RANDOMDATAGEN_ON, ZVT_PKCS11_RANDOMDATAGEN_OFF, at<&Keys::pkcs11RandomDataGen>},
    {ZVT_PKCS11_PUBLICKEYGEN_ON, ZVT_PKCS11_PUBLICKEYGEN_OFF, at<&Keys::pkcs11PublicKeyGen>},
};
constexpr NamedFlag restrictionFlags[] = {
    {ZVT_RESTRICTED_PROCESSING_SSL_SPECIAL_RECORD_COALESCE_ON, ZVT_RESTRICTED_PROCESSING_SSL_SPECIAL_RECORD_COALESCE_OFF,
     at<&Records::specialRecordCoalesce>},
};

// The table is a template argument, so that each attribute gets a plain function that fits into a
// SpecialValue row.
template <const auto& flags>
int setNamedFlag(Target& target, int value) {
    // ZVT_PKCS11_DIGEST_OFF, for example, matches the second row of acceleratorFlags and stores
    // false in pkcs11Digest, while the other three flags keep their state.
    for (const NamedFlag& row : flags) {
        if (value != row.on && value != row.off)
            continue;
        // A row without a place still returns ZVT_OK, so applications that set it do not fail.
        if (row.flag != nullptr)
            row.flag(target) = value == row.on;
        return ZVT_OK;
    }
    return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
}

int setCommonCriteriaMode(Target& target, int value) {
    Env& environment = *target.environment;
    if (value == ZVT_CC_MODE_FIPS_ON)
        return setCommonCriteriaFips(environment);
    if (value == ZVT_CC_MODE_FIPS_OFF) {
        environment.algorithms->sslFipsMode = ZVT_SSL_FIPS_MODE_PROCESSING_OFF;
        // Not ZVT_QOR_FIPS_MODE_PROCESSING_OFF but the third permitted value. The RSA library can
        // be chosen again afterwards, because only the value for on blocks it.
        environment.algorithms->qorFipsMode = 0;
        // enforceTdeaRestriction and tdeaKeyCheck, which switching on had set, keep their values.
        environment.keys->ccFipsMode = false;
        return ZVT_OK;
    }
    return setNamedFlag<commonCriteriaFlags>(target, value);
}

// Suite B in its three strengths. Switching it off does not restore any list.
void enterSuiteB(Env& environment, void (CipherSuite::*selectSuites)(), const char* signatures) {
    // The three strengths differ in the method that fills the cipher suites and in the signature
    // list, so both are passed in.
    SecureSocSettings& settings = environment.connectionSettings;
    constexpr std::uint32_t older = ProtocolMask::SSLV2 | ProtocolMask::SSLV3 | ProtocolMask::TLSV10 | ProtocolMask::TLSV11;
    // Adds TLS 1.2 and removes the four older protocols, but keeps other bits: SSLV3, TLSV10 and
    // TLSV13 become TLSV12 and TLSV13.
    settings.protocolMask = (settings.protocolMask | ProtocolMask::TLSV12) & ~older;
    (settings.cipherSuite.*selectSuites)();
    settings.sslv2HelloEnable = false;
    allowSignatures(environment, signatures);
}

int setSuiteB(Target& target, int value) {
    Env& environment = *target.environment;
    // The general mode switches both strengths with it, so a value of 0 also ends a strength that
    // was chosen separately.
    environment.algorithms->suiteBMode = environment.algorithms->suiteB128Mode = environment.algorithms->suiteB192Mode = value != 0;
    if (value != 0)
        enterSuiteB(environment, &CipherSuite::setSuiteBCipherSpecs, suiteBSignatures);
    return ZVT_OK;
}
int setSuiteB128(Target& target, int value) {
    // Changes only its own flag. If both strengths are switched on in turn, both flags are set,
    // but the signature lists are those of the later call.
    target.environment->algorithms->suiteB128Mode = value != 0;
    if (value != 0)
        enterSuiteB(*target.environment, &CipherSuite::setSuiteB128BitCipherSpecs, suiteBSignatures);
    return ZVT_OK;
}
int setSuiteB192(Target& target, int value) {
    target.environment->algorithms->suiteB192Mode = value != 0;
    if (value != 0)
        enterSuiteB(*target.environment, &CipherSuite::setSuiteB192BitCipherSpecs, suiteB192Signatures);
    return ZVT_OK;
}

int setSp800131a(Target& target, int value) {
    Env& environment = *target.environment;
    environment.algorithms->nistSp800131aMode = value != 0;
    // Switching off clears the flag above and nothing else. The protocols, key size and lists set
    // below stay in force.
    if (value == 0)
        return ZVT_OK;
    SecureSocSettings& settings = environment.connectionSettings;
    // TLS 1.0 and 1.1 are neither added nor removed by this mode.
    settings.protocolMask |= ProtocolMask::TLSV12;
    disableSSL(environment);
    settings.minRsaKeySize = 2048;
    // The same mark that ZVT_MIN_RSA_KEY_SIZE leaves, so the 2048 counts as a size that was set.
    // That attribute can still replace it later.
    settings.minRsaKeySizeSet = true;
    settings.sslv2HelloEnable = false;
    // Stored directly, so sslFipsMode does not run and the cipher specs have to be chosen in the
    // next step.
    environment.algorithms->sslFipsMode = ZVT_SSL_FIPS_MODE_PROCESSING_ON;
    settings.cipherSuite.setFIPSCipherSpecs();
    allowSignatures(environment, sp800131Signatures);
    environment.algorithms->strictSigAlg = true;
    return ZVT_OK;
}

int setTdeaOff(Target& target, int value) {
    // Other values are accepted without effect, because there is no earlier list to return to.
    if (value == ZVT_TRUE)
        target.environment->connectionSettings.cipherSuite.setFIPSCipherSpecsNoTDEA();
    return ZVT_OK;
}

int selectAllSignatures(Target& target, int value) {
    if (!isTruth(value))
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    // Touches only sigAlgList. The allowed list keeps what it had, unlike in allowSignatures.
    if (value == ZVT_TRUE)
        target.environment->algorithms->sigAlgList.setSigAlgString(ZVTSigAlgList::getSecureDefault());
    else
        target.environment->algorithms->sigAlgList.clear();
    return ZVT_OK;
}

// Settings that combine several others use the public interface, as if the application had made each call. They stop at the first failure, which
// that call has traced already.
int passOn(Target& target, int code) {
    // Also resets the mark on success, so that it describes the latest call.
    target.failureTraced = code != ZVT_OK;
    return code;
}

struct EnumSetting {
    int id, value;
};
// The length is deduced from the array, so a table can grow without any other change. Settings
// applied before a failure are not taken back.
template <std::size_t count>
int applyAll(Target& target, const EnumSetting (&settings)[count]) {
    for (const EnumSetting& setting : settings) {
        // Passes the environment as the handle, so every setting goes through the checks for
        // environments.
        if (const int code = zvt_attribute_set_enum(target.environment.get(), setting.id, setting.value); code != ZVT_OK)
            return passOn(target, code);
    }
    return ZVT_OK;
}

// The id and the text for switching off are template arguments, which gives each of the four
// attributes its own function for the table.
template <int id, const auto& whenOff>
int selectAllSchemes(Target& target, int value) {
    if (!isTruth(value))
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    return passOn(target, zvt_attribute_set_buffer(target.environment.get(), id, value == ZVT_TRUE ? allSchemes : whenOff, 0));
}
// A named variable, because a string literal cannot be a template argument.
constexpr const char* noSchemes = "NONE";

// The order matters. The SP800-131A and SSL FIPS modes both choose the FIPS cipher specs, so
// ZVT_TDEA_OFF must follow them or its choice would be replaced.
constexpr EnumSetting vaccination[] = {
    {ZVT_NIST_SP800_131A_MODE, 1},
    {ZVT_SSLV2HELLO_SERVER_ENABLE, 0},
    {ZVT_PROTOCOL_SSLV2, 0},
    {ZVT_PROTOCOL_SSLV3, 0},
    {ZVT_PROTOCOL_TLSV12, 1},
    {ZVT_SSL_FIPS_MODE_PROCESSING, ZVT_SSL_FIPS_MODE_PROCESSING_ON},
    {ZVT_TDEA_OFF, 1},
    {ZVT_SSL_EXTN_ENCRYPTTHENMAC_SERVER_ENABLE, 1},
    {ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE, 1},
    {ZVT_SSL_EXTN_PADDING_ENABLE, 1},
    {ZVT_PKIX_CERT_VALIDATION_MODE, ZVT_PKIX_CERT_VALIDATION_MODE_ON},
    {ZVT_RENEGOTIATION_PEER_IDENTITY_CHECK, 1},
    {ZVT_ENFORCE_TDEA_RESTRICTION, 1},
    {ZVT_ENFORCE_GCM_RESTRICTION, 1},
    {ZVT_ENFORCE_GCM_RESTRICTION_EX, 1},
    {ZVT_TDEA_KEYCHECK, 1},
    {ZVT_STRICT_EE_KEYUSAGE_CHECK, 1},
    {ZVT_CRYPTOTEST_ENABLE, 1},
    {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_SERVER_ENABLE, 1},
    {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE, 1},
};
int vaccinate(Target& target, int value) {
    // A value of 0 undoes nothing, and any other value applies the whole list.
    return value == 0 ? ZVT_OK : applyAll(target, vaccination);
}

// TLS 1.3 is switched on first, so that some protocol is enabled after every step, even if a later
// one fails.
constexpr EnumSetting tls13Alone[] = {{ZVT_PROTOCOL_TLSV13, 1}, {ZVT_PROTOCOL_TLSV12, 0}, {ZVT_PROTOCOL_TLSV11, 0}, {ZVT_PROTOCOL_TLSV10, 0}};
int setPqcDemo(Target& target, int value) {
    if (!isTruth(value))
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    if (value == ZVT_TRUE) {
        // Comes before the protocols are changed, so if the cipher spec is refused they are left
        // as they were.
        const int code = zvt_attribute_set_buffer(target.environment.get(), ZVT_TLSV13_CIPHER_SPECS_EX, "TLS_AES_256_GCM_SHA384", 0);
        if (code != ZVT_OK)
            return passOn(target, code);
        // No passOn here, because applyAll has already marked the failure as traced.
        if (const int failure = applyAll(target, tls13Alone); failure != ZVT_OK)
            return failure;
    }
    // Reached only when every step has succeeded. Switching off clears this flag, but leaves the
    // protocols and the cipher spec as they are.
    target.environment->connectionSettings.pqcDemoEnable = value == ZVT_TRUE;
    return ZVT_OK;
}

// Switching off does not change the functions, because the previous ones are not stored.
int setKaldoCallbacks(Target& target, int value) {
    if (!isTruth(value))
        return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
    // These are the settings of the target itself, so a connection can differ from its
    // environment.
    SecureSocSettings& settings = target.settings();
    settings.useKaldoDefaultIoCallbacks = value == ZVT_TRUE;
    // Both functions are replaced together, including any that the application had installed.
    if (value == ZVT_TRUE) {
        settings.ioCallbacks.ioRead = defREAD_KALDO;
        settings.ioCallbacks.ioWrite = defWRITE_KALDO;
    }
    return ZVT_OK;
}

// Rows that cannot be read have none and a null getter. Of the four scheme attributes, only
// ZVT_TLS_EXTN_SIG_SCHEME_CERT_SELECT_ALL goes back to NONE, and the others return to the default
// schemes.
constexpr auto modes = sortedById(std::to_array<SpecialValue>({
    {NAMED(ZVT_PKCS11_ACCELERATOR_MODE), E, none, setNamedFlag<acceleratorFlags>, nullptr},
    {NAMED(ZVT_CC_MODE_CONTROL), E, none, setCommonCriteriaMode, nullptr},
    {NAMED(ZVT_RESTRICTED_PROCESSING_OPTION), E, none, setNamedFlag<restrictionFlags>, nullptr},
    {NAMED(ZVT_SSL_SUITEB_MODE_PROCESSING), E, E, setSuiteB, readValue<&Algorithms::suiteBMode>},
    {NAMED(ZVT_SSL_SUITEB_128BIT_MODE_PROCESSING), E, E, setSuiteB128, readValue<&Algorithms::suiteB128Mode>},
    {NAMED(ZVT_SSL_SUITEB_192BIT_MODE_PROCESSING), E, E, setSuiteB192, readValue<&Algorithms::suiteB192Mode>},
    {NAMED(ZVT_NIST_SP800_131A_MODE), E, E, setSp800131a, readValue<&Algorithms::nistSp800131aMode>},
    {NAMED(ZVT_SSL_EXTN_SIGALG_SELECT_ALL), E, none, selectAllSignatures, nullptr},
    {NAMED(ZVT_VACCINATE), E, none, vaccinate, nullptr},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_SELECT_ALL), E, none, selectAllSchemes<ZVT_TLS_EXTN_SIG_SCHEME, defaultSchemes>, nullptr},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED_SELECT_ALL), E, none, selectAllSchemes<ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED, defaultSchemes>, nullptr},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_CERT_SELECT_ALL), E, none, selectAllSchemes<ZVT_TLS_EXTN_SIG_SCHEME_CERT, noSchemes>, nullptr},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED_SELECT_ALL), E, none, selectAllSchemes<ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED, defaultSchemes>,
     nullptr},
    {NAMED(ZVT_USE_KALDO_DEFAULT_IO_CALLBACKS), EC, EC, setKaldoCallbacks, readValue<&Soc::useKaldoDefaultIoCallbacks>},
    {NAMED(ZVT_PQCDEMO_ENABLE), E, EC, setPqcDemo, readValue<&Soc::pqcDemoEnable>},
    {NAMED(ZVT_TDEA_OFF), E, none, setTdeaOff, nullptr},
}));

}  // namespace

// Null if the id is not in this table. Modes with a setter of their own and simple choices have
// different row types, so each table needs its own search.
const SpecialValue* findSecurityMode(int id) {
    return findById(modes, id);
}
const Choice* findModeChoice(int id) {
    return findById(modeChoices, id);
}
