// Directories, revocation services and proxies; data that belongs to the application; switches for tests.

#include "attribute/buffers.h"
#include "attribute/tables.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "state/frame.h"

namespace {

// Stores the server text. If it equals LDAPServerEntry::namedByCertificates in any letter case,
// the spelling of that constant is stored instead of the caller's.
int setDirectoryServer(Target& target, const BufferValue& value) {
    constexpr std::size_t longest = 511;
    constexpr std::string_view uri = LDAPServerEntry::namedByCertificates;
    // 511 bytes are accepted and 512 are refused; a refusal leaves the previous server in place.
    if (value.bytes.size() > longest)
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    const bool isUri = value.text().compare_ignorecase(uri) == 0;
    at<&Ldap::server>(target) = isUri ? ZVTString(uri) : value.text();
    return ZVT_OK;
}

int setDirectoryPassword(Target& target, const BufferValue& value) {
    at<&Ldap::password>(target) = ZVTKRYUtility::getPasswordAsBuffer(value);
    return ZVT_OK;
}
// Answers with a copy in the getter storage, not with the stored password itself. Without a
// password the answer stays as zvt_attribute_get_buffer() prepared it: null and length 0.
int getDirectoryPassword(Target& target, BufferAnswer& answer) {
    if (const ZVTBuffer& password = at<&Ldap::password>(target); !password.empty())
        answer.keep(password);
    return ZVT_OK;
}

// An empty text does not change the address.
int setOcspUrl(Target& target, const BufferValue& value) {
    if (!value.empty())
        target.environment->revocation->ocspUrl = value.text();
    return ZVT_OK;
}

// An empty value or the word "none" switches the policy set off and also clears the old text, so
// flag and text always change together.
int setInitialPolicySet(Target& target, const BufferValue& value) {
    const bool enabled = !value.empty() && !value.isNone();
    target.environment->chains->userInitialPolicySetEnabled = enabled;
    target.environment->chains->userInitialPolicySet = enabled ? value.text() : ZVTString();
    return ZVT_OK;
}

// A type can be given by its name or by its number as text; both lead to the same value.
struct IdentifierType {
    std::string_view name, number;
    std::uint32_t type;
};
constexpr IdentifierType identifierTypes[] = {
    {"PRE_AGREED", "0", 0},
    {"KEY_SHA1", "1", 1},
    {"X509_NAME", "2", 2},
    {"CERT_SHA1", "3", 3},
};
// Both "KEY_SHA1" and "1" store 1. The comparison is exact, and a text without a row changes
// nothing.
int setTrustedAuthorityType(Target& target, const BufferValue& value) {
    // A caller may count the closing NUL in the length. Cutting at the first NUL makes "1" with
    // length 2 match the row "1"; without a NUL, find gives npos and the whole text remains.
    const std::string_view word = value.bytes.substr(0, value.bytes.find('\0'));
    for (const IdentifierType& row : identifierTypes) {
        if (word != row.name && word != row.number)
            continue;
        target.settings().tcaIdentifierType = row.type;
        return ZVT_OK;
    }
    return ZVT_ATTRIBUTE_INVALID_ENUMERATION;
}

// An I/O callback that is running keeps the bytes it was given; this replaces them for the next call.
int setUserData(Target& target, const BufferValue& value) {
    // A new buffer is made rather than the old one overwritten, since a running callback may still
    // share the old one. An empty value drops the data.
    target.connection->userData = value.empty() ? nullptr : std::make_shared<ZVTBuffer>(ZVTASNCBuffer(value));
    return ZVT_OK;
}
// Refers to the stored bytes without copying them, so the pointer must not be used after the data
// is replaced.
int getUserData(Target& target, BufferAnswer& answer) {
    if (target.connection->userData)
        answer.refer(ZVTASNCBuffer(*target.connection->userData));
    return ZVT_OK;
}

// Stores nothing: setting this attribute is only a way to write into the trace. The id is in
// untracedWhenSet, which keeps the message from appearing twice.
int traceApplicationMessage(Target&, const BufferValue& value) {
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    traceMessage([&](std::ostream& out) { out << value.bytes; }, ZVT_TRACE_LEVEL_APPLICATION);
    return ZVT_OK;
}

// Keywords that tests pass instead of a pointer. Some of them are followed directly by a text.
struct Keyword {
    // With takesText the value only has to start with the word; otherwise it must equal it.
    std::string_view word;
    bool takesText;
    // Gets what follows the word, which is empty for a keyword without a text.
    void (*apply)(Env& environment, std::string_view text);
};
// The first matching row wins, so no word that takes a text may be the start of a later word. The
// switches for smart and max padding are independent, and ZVT_PADDINGNORMAL_ON clears both of
// them.
constexpr Keyword keywords[] = {
    {"ZVT_PADDINGNORMAL_ON", false,
     [](Env& environment, std::string_view) { environment.records->paddingSmart = environment.records->paddingMax = false; }},
    {"ZVT_PADDINGSMART_ON", false, [](Env& environment, std::string_view) { environment.records->paddingSmart = true; }},
    {"ZVT_PADDINGMAX_ON", false, [](Env& environment, std::string_view) { environment.records->paddingMax = true; }},
    {"ZVT_PADDINGFLIP_ON", false, [](Env& environment, std::string_view) { environment.records->paddingFlip = true; }},
    {"ZVT_TEST_OCSP_RESPONSEDATA", true,
     [](Env& environment, std::string_view text) { environment.revocation->testOcspResponseData = ZVTString(text); }},
    {"ZVT_CERTIFICATEMESSAGE_NOCHAIN", false,
     [](Env& environment, std::string_view) { environment.connectionSettings.certificateMessageNoChain = true; }},
    {"ZVT_CLIENTHELLOVERSIONTOLERANCE", true,
     [](Env& environment, std::string_view text) { environment.hellos->clientHelloVersionOverride = ZVTString(text); }},
    {"ZVTTriggerUnexpected", true, [](Env&, std::string_view) { reportUnexpected(); }},
};

// Stores the pointer itself, not what it points to, unless that is a keyword.
int setUserPointer(Target& target, const BufferValue& value) {
    // Refused before the keywords are tried. With length 0, makeValue() has already measured the
    // value with strlen, so the pointer must then lead to memory that ends with a NUL.
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    for (const Keyword& keyword : keywords) {
        // "ZVT_TEST_OCSP_RESPONSEDATAabc" matches and passes on "abc". "ZVT_PADDINGMAX_ONx"
        // matches no row, so its address is stored like any other pointer.
        if (keyword.takesText ? !value.bytes.starts_with(keyword.word) : value.bytes != keyword.word)
            continue;
        keyword.apply(*target.environment, value.bytes.substr(keyword.word.size()));
        return ZVT_OK;
    }
    // The application keeps ownership of the memory. The cast only fits the type of the field; the
    // getter hands the pointer out as const again.
    target.environment->userEnvPointer = const_cast<char*>(value.pointer);
    return ZVT_OK;
}

// Sorted while compiling, so the rows can stand in any order here. A row that nobody can read has
// a null getter, which is allowed because getBuffer() checks `readable` before it calls `get`. A
// last column, where given, can permit setting when the target is no longer configurable.
constexpr auto applicationTable = sortedById(std::to_array<BufferAttribute>({
    {NAMED(ZVT_LDAP_SERVER), E, E, setDirectoryServer, getTextIfAny<&Ldap::server>},
    {NAMED(ZVT_LDAP_USER), E, E, setText<&Ldap::user>, getTextIfAny<&Ldap::user>},
    {NAMED(ZVT_LDAP_USER_PW), E, E, setDirectoryPassword, getDirectoryPassword},
    {NAMED(ZVT_LDAP_DRIVER_PATH), E, E, setText<&Ldap::driverPath>, getTextIfAny<&Ldap::driverPath>},

    {NAMED(ZVT_OCSP_URL), E, E, setOcspUrl, getTextIfAny<&Revocation::ocspUrl>},
    {NAMED(ZVT_OCSP_PROXY_SERVER_NAME), E, E, setText<&Revocation::ocspProxyServerName>, getTextIfAny<&Revocation::ocspProxyServerName>},
    {NAMED(ZVT_HTTP_PROXY_SERVER_NAME), E, E, setText<&Revocation::httpProxyServerName>, getTextIfAny<&Revocation::httpProxyServerName>},
    {NAMED(ZVT_VALIDATION_USER_INITIAL_POLICY_SET), E, none, setInitialPolicySet, nullptr},
    {NAMED(ZVT_SSL_EXTN_TCA_ID), E, none, setTrustedAuthorityType, nullptr},

    {NAMED(ZVT_USER_DATA), C, C, setUserData, getUserData, atAnyTime},
    {NAMED(ZVT_USER_ENVPTR), E, none, setUserPointer, nullptr},  // zvt_attribute_get_buffer reads it without this table
    {NAMED(ZVT_USERTRACEMESSAGE), EC, none, traceApplicationMessage, nullptr, atAnyTimeOnConnections},
}));

}  // namespace

// Returns null for an id of another table, and findBuffer() then asks the next one.
const BufferAttribute* findApplicationBuffer(int id) {
    return findById(applicationTable, id);
}
