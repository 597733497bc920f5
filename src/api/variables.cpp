// The environment variables of the process: they configure each environment that the application opens.

#include <cstdlib>
#include <cstring>
#include <span>

#include "api/environmentcalls.h"
#include "cms/base/trace.h"
#include "cms/base/utility.h"

namespace {

// One accepted text and the value it stands for. apply() compares with strcmp, so letter case and
// spaces count: "yes" does not match "YES" and sets nothing.
struct Word {
    const char* text;
    int value;
};

// Decides how apply() reads the text and which setter receives the result: the numeric setter for
// number, the buffer setter for text, and the enumeration setter for the other three.
enum class Form {
    presence,  // any text, even an empty one, sets the value 1
    word,      // one of the listed words gives its value; any other text sets nothing
    truth,     // "true" in any letter case gives 1, all else 0
    // A text that parseInt cannot read is traced and sets nothing.
    number,
    // Handed on as it is, without any check here.
    text,
};

// One row of the table below. The rows rely on the order of the fields, so a new field belongs at
// the end and needs a default.
struct Variable {
    const char* name;
    int attribute;
    Form form;
    // Read for Form::word only; rows of another form that need an alias pass {} to get past it.
    // The span does not own the words, so they must be arrays that live as long as the table, like
    // those below.
    std::span<const Word> words = {};
    // Another name for the same setting. `name` wins over it; a difference is traced.
    const char* alias = nullptr;
    // The text traced when both names are set and differ. A row with an alias must have it,
    // because valueOf() passes it on without a check.
    const char* clash = nullptr;
    // The bound itself is accepted: with 9 for ZVT_OCSP_NONCE_SIZE, "9" is set, while "8" is
    // dropped without a trace.
    int smallest = INT32_MIN;  // numbers below it set nothing
};

// For attributes that take plain ZVT_TRUE and ZVT_FALSE. A list must name the words for off as
// well, since a text without a match leaves the attribute as it was.
constexpr Word yesOrOn[] = {{"YES", ZVT_TRUE}, {"ON", ZVT_TRUE}, {"NO", ZVT_FALSE}, {"OFF", ZVT_FALSE}};
// Differs from the list above in its words: "YES" and "NO" match nothing here.
constexpr Word enabled[] = {{"ENABLED", ZVT_TRUE}, {"ON", ZVT_TRUE}, {"DISABLED", ZVT_FALSE}, {"OFF", ZVT_FALSE}};

// For attributes that have their own constants for on and off. Each pair of constants gives a
// separate array with static lifetime, to which the span of a row can refer.
template <int on, int off>
constexpr Word switched[] = {{"ENABLED", on}, {"ON", on}, {"DISABLED", off}, {"OFF", off}};

// The variable holds the name of the constant itself, in full; a number is not accepted.
constexpr Word serverAuthTypes[] = {{"ZVT_SERVER_AUTH_FULL", ZVT_SERVER_AUTH_FULL}, {"ZVT_SERVER_AUTH_PASSTHRU", ZVT_SERVER_AUTH_PASSTHRU}};
constexpr Word closeOptions[] = {{"ZVT_NORMAL_ENVIRONMENT_CLOSE", ZVT_NORMAL_ENVIRONMENT_CLOSE},
                                 {"ZVT_DELAYED_ENVIRONMENT_CLOSE", ZVT_DELAYED_ENVIRONMENT_CLOSE}};
// Only these two words count: "ON" and "OFF" set nothing here.
constexpr Word latin1[] = {{"YES", ZVT_T61_AS_LATIN1_ON}, {"NO", ZVT_T61_AS_LATIN1_OFF}};
constexpr Word ldapRequired[] = {{"ZVT_INIT_CRL_LDAP_REQUIRED_ON", ZVT_INIT_CRL_LDAP_REQUIRED_ON},
                                 {"ZVT_INIT_CRL_LDAP_REQUIRED_OFF", ZVT_INIT_CRL_LDAP_REQUIRED_OFF}};
constexpr Word strictBasicConstraints[] = {{"YES", ZVT_CC_MODE_STRICT_BASIC_CONST_ON},
                                           {"ON", ZVT_CC_MODE_STRICT_BASIC_CONST_ON},
                                           {"NO", ZVT_CC_MODE_STRICT_BASIC_CONST_OFF},
                                           {"OFF", ZVT_CC_MODE_STRICT_BASIC_CONST_OFF}};
// There is no word for off: "NO" or "OFF" matches nothing and leaves the mode unchanged.
constexpr Word pkixMode[] = {{"YES", ZVT_PKIX_CERT_VALIDATION_MODE_ON}, {"ON", ZVT_PKIX_CERT_VALIDATION_MODE_ON}};
constexpr Word socMutex[] = {
    {"YES", ZVT_USE_SOC_MUTEX_ON}, {"ON", ZVT_USE_SOC_MUTEX_ON}, {"NO", ZVT_USE_SOC_MUTEX_OFF}, {"OFF", ZVT_USE_SOC_MUTEX_OFF}};

// Applied in this order: of two variables for one attribute, the later one wins.
constexpr Variable variables[] = {
    {"ZVT_TRACE_FULL_CRL", ZVT_TRACE_FULL_CRL, Form::presence},
    {"ZVT_STRICTCHECK_CBCPADBYTES", ZVT_STRICTCHECK_CBCPADBYTES, Form::presence},
    {"ZVT_STRICTCHECK_CBCPADBYTES_SSL", ZVT_STRICTCHECK_CBCPADBYTES_SSL, Form::presence},
    {"ZVT_NO_RENEGOTIATION", ZVT_NO_RENEGOTIATION, Form::word, yesOrOn},
    {"ZVT_ALLOW_ABBREVIATED_RENEGOTIATION", ZVT_ALLOW_ABBREVIATED_RENEGOTIATION, Form::word, yesOrOn},
    {"ZVT_OCSP_PROXY_SERVER_PORT", ZVT_OCSP_PROXY_SERVER_PORT, Form::number},
    {.name = "ZVT_OCSP_NONCE_SIZE", .attribute = ZVT_OCSP_NONCE_SIZE, .form = Form::number, .smallest = 9},
    {"ZVT_OCSP_ENABLE", ZVT_OCSP_ENABLE, Form::presence},
    {"ZVT_OCSP_NONCE_CHECK_ENABLE", ZVT_OCSP_NONCE_CHECK_ENABLE, Form::presence},
    {"ZVT_OCSP_NONCE_GENERATION_ENABLE", ZVT_OCSP_NONCE_GENERATION_ENABLE, Form::presence},
    {"ZVT_OCSP_URL", ZVT_OCSP_URL, Form::text},
    {"ZVT_OCSP_PROXY_SERVER_NAME", ZVT_OCSP_PROXY_SERVER_NAME, Form::text},
    {"ZVT_OCSP_MAX_RESPONSE_SIZE", ZVT_OCSP_MAX_RESPONSE_SIZE, Form::number},
    {"ZVT_OCSP_RETRIEVE_VIA_GET", ZVT_OCSP_RETRIEVE_VIA_GET, Form::word, enabled},
    {"ZVT_OCSP_GET_VIA_HEADER", ZVT_OCSP_GET_VIA_HEADER, Form::truth},
    {"ZVT_HTTP_CDP_MAX_RESPONSE_SIZE", ZVT_HTTP_CDP_MAX_RESPONSE_SIZE, Form::number},
    {"ZVT_HTTP_PROXY_SERVER_PORT", ZVT_HTTP_PROXY_SERVER_PORT, Form::number},
    {"ZVT_HTTP_PROXY_SERVER_NAME", ZVT_HTTP_PROXY_SERVER_NAME, Form::text},
    {"ZVT_CSP_NAME", ZVT_CSP_NAME, Form::text},
    {"ZVT_V2_SESSION_TIMEOUT", ZVT_V2_SESSION_TIMEOUT, Form::number},
    {"ZVT_V3_SESSION_TIMEOUT", ZVT_V3_SESSION_TIMEOUT, Form::number},
    {"ZVT_V2_SIDCACHE_SIZE", ZVT_V2_SIDCACHE_SIZE, Form::number},
    {"ZVT_V3_SIDCACHE_SIZE", ZVT_V3_SIDCACHE_SIZE, Form::number},
    {"ZVT_CRL_CACHE_ENTRY_LIFETIME", ZVT_CRL_CACHE_ENTRY_LIFETIME, Form::number},
    {"ZVT_CRL_CACHE_SIZE", ZVT_CRL_CACHE_SIZE, Form::number},
    {"ZVT_KEYRING_FILE", ZVT_KEYRING_FILE, Form::text},
    {"ZVT_KEYRING_PW", ZVT_KEYRING_PW, Form::text},
    {"ZVT_KEYRING_STASH", ZVT_KEYRING_STASH_FILE, Form::text, {}, "ZVT_KEYRING_STASH_FILE", "ZVT_KEYRING_STASH alias clash"},
    {"ZVT_LDAP_SERVER", ZVT_LDAP_SERVER, Form::text},
    {"ZVT_LDAP_PORT", ZVT_LDAP_SERVER_PORT, Form::number, {}, "ZVT_LDAP_SERVER_PORT", "ZVT_LDAP_SERVER_PORT alias clash"},
    {"ZVT_LDAP_VERSION", ZVT_LDAP_SERVER_VERSION, Form::number, {}, "ZVT_LDAP_SERVER_VERSION", "ZVT_LDAP_SERVER_VERSION alias clash"},
    {"ZVT_LDAP_FAILOVER_RECONNECTION_PERIOD", ZVT_LDAP_FAILOVER_RECONNECTION_PERIOD, Form::number},
    {"ZVT_LDAP_USER", ZVT_LDAP_USER, Form::text},
    {"ZVT_LDAP_PASSWORD", ZVT_LDAP_USER_PW, Form::text, {}, "ZVT_LDAP_USER_PW", "ZVT_LDAP_USER_PW alias clash"},
    {"ZVT_CIPHER_V2", ZVT_PROTOCOL_SSLV2, Form::word, switched<ZVT_PROTOCOL_SSLV2_ON, ZVT_PROTOCOL_SSLV2_OFF>},
    {"ZVT_CIPHER_V3", ZVT_PROTOCOL_SSLV3, Form::word, switched<ZVT_PROTOCOL_SSLV3_ON, ZVT_PROTOCOL_SSLV3_OFF>},
    {"ZVT_PROTOCOL_SSLV2", ZVT_PROTOCOL_SSLV2, Form::word, switched<ZVT_PROTOCOL_SSLV2_ON, ZVT_PROTOCOL_SSLV2_OFF>},
    {"ZVT_PROTOCOL_SSLV3", ZVT_PROTOCOL_SSLV3, Form::word, switched<ZVT_PROTOCOL_SSLV3_ON, ZVT_PROTOCOL_SSLV3_OFF>},
    {"ZVT_PROTOCOL_TLSV1", ZVT_PROTOCOL_TLSV1, Form::word, switched<ZVT_PROTOCOL_TLSV1_ON, ZVT_PROTOCOL_TLSV1_OFF>},
    {"ZVT_KEY_LABEL", ZVT_KEYRING_LABEL, Form::text, {}, "ZVT_KEYRING_LABEL", "ZVT_KEYRING_LABEL alias clash"},
    {"ZVT_V2_CIPHER_SPECS", ZVT_V2_CIPHER_SPECS, Form::text},
    {"ZVT_V3_CIPHER_SPECS", ZVT_V3_CIPHER_SPECS, Form::text},
    {"ZVT_PKCS11_DRIVER_PATH", ZVT_PKCS11_DRIVER_PATH, Form::text},
    {"ZVT_ACCELERATOR_RAINBOW_CS", ZVT_ACCELERATOR_RAINBOW_CS, Form::word, switched<ZVT_ACCELERATOR_RAINBOW_CS_ON, ZVT_ACCELERATOR_RAINBOW_CS_OFF>},
    {"ZVT_ACCELERATOR_NCIPHER_NF", ZVT_ACCELERATOR_NCIPHER_NF, Form::word, switched<ZVT_ACCELERATOR_NCIPHER_NF_ON, ZVT_ACCELERATOR_NCIPHER_NF_OFF>},
    {"ZVT_SERVER_AUTH_TYPE", ZVT_SERVER_AUTH_TYPE, Form::word, serverAuthTypes},
    {"ZVT_ENVIRONMENT_CLOSE_OPTIONS", ZVT_ENVIRONMENT_CLOSE_OPTIONS, Form::word, closeOptions},
    {"ZVT_T61_AS_LATIN1", ZVT_T61_AS_LATIN1, Form::word, latin1},
    {"ZVT_LDAP_REQUIRED_AT_INIT", ZVT_LDAP_REQUIRED_AT_INIT, Form::word, ldapRequired},
    {"ZVT_CC_MODE_STRICT_BASIC_CONST", ZVT_CC_MODE_CONTROL, Form::word, strictBasicConstraints},
    {"ZVT_PKIX_CERT_VALIDATION_MODE", ZVT_PKIX_CERT_VALIDATION_MODE, Form::word, pkixMode},
    {"ZVT_BINARY_DN_MATCHING_ENABLE", ZVT_BINARY_DN_MATCHING_ENABLE, Form::presence},
    {"ZVT_USE_SOC_MUTEX", ZVT_USE_SOC_MUTEX, Form::word, socMutex},
    {"ZVT_TRNG_SETTING", ZVT_QOR_TRNG_SELECTION, Form::number, {}, "ZVT_QOR_TRNG_SELECTION", "ZVT_QOR_TRNG_SELECTION alias clash", 0},
};

// Null if the variable is not set. A program that runs with another user's rights takes no settings from its caller.
const char* valueOf(const char* name) {
    // The text belongs to the process environment, and a later setenv or putenv may change or free
    // it. It is therefore used at once and never stored here.
    return secure_getenv(name);
}

// Finds the text for a row under either name. With ZVT_LDAP_PORT=389 and ZVT_LDAP_SERVER_PORT=636
// it traces the clash and returns "389"; with only the second set it returns "636". The trace
// holds just the fixed message and not the two values, because one such pair is a password.
const char* valueOf(const Variable& variable) {
    const char* const value = valueOf(variable.name);
    if (variable.alias == nullptr)
        return value;
    const char* const other = valueOf(variable.alias);
    // If neither name is set, this returns null too, and zvt_envvar() skips the row.
    if (value == nullptr)
        return other;
    // The texts are compared, not their meaning: "389" and "0389" count as a clash. Equal texts
    // under both names are no clash.
    if (other != nullptr && std::strcmp(value, other) != 0)
        traceMessage(variable.clash);
    return value;
}

// Sets one attribute through the public setters, with the address of the environment as the
// handle, just as an application would. The value must not be null. The return codes are not
// looked at, so a refused setting does not keep the later rows from being applied.
void apply(const Variable& variable, const char* value, EnvironmentHandle& environment) {
    switch (variable.form) {
        case Form::presence:
            // The text plays no part: "0" or "NO" switches the attribute on as well. Only an unset
            // variable leaves it alone.
            zvt_attribute_set_enum(&environment, variable.attribute, ZVT_TRUE);
            break;
        case Form::word:
            // The words of a list differ from each other, so at most one matches and the loop
            // needs no early end. Without a match nothing is set or traced.
            for (const Word& word : variable.words) {
                if (std::strcmp(value, word.text) == 0)
                    zvt_attribute_set_enum(&environment, variable.attribute, word.value);
            }
            break;
        case Form::truth:
            // Unlike a word, each text sets something here: "True" gives ZVT_TRUE, while "yes",
            // "1" and an empty text give ZVT_FALSE.
            zvt_attribute_set_enum(&environment, variable.attribute, ZVTUtility::toUpper(value) == "TRUE" ? ZVT_TRUE : ZVT_FALSE);
            break;
        case Form::number:
            // The number stays in scope in the else branch, which is reached only when it has a
            // value, so reading it there is valid.
            if (const std::optional<int> number = ZVTUtility::parseInt(value); !number)
                traceMessage([&](std::ostream& out) { out << variable.name << " is no number, and sets nothing"; });
            else if (*number >= variable.smallest)
                zvt_attribute_set_numeric_value(&environment, variable.attribute, *number);
            break;
        case Form::text:
            // Length 0 tells the setter to measure the text with strlen.
            zvt_attribute_set_buffer(&environment, variable.attribute, value, 0);
            break;
    }
}

}  // namespace

// Goes through the table once, in its order. ZVT_CIPHER_V3 and ZVT_PROTOCOL_SSLV3 both set the
// attribute ZVT_PROTOCOL_SSLV3; with "OFF" in the first and "ON" in the second, the later row
// leaves it on. Moving rows can therefore change the result.
void zvt_envvar(EnvironmentHandle& environment) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "zvt_envvar");
    for (const Variable& variable : variables) {
        // Null means not set and keeps the attribute's present value. An empty text is not null
        // and still reaches apply(), where it switches on a presence variable.
        if (const char* const value = valueOf(variable))
            apply(variable, value, environment);
    }
}
