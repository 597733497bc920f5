/*
 * Decides whether an identity that the application expects fits a name in a certificate, and
 * whether name constraints permit it. The matching functions return 0 for a match and anything
 * else for none, like a string comparison. An identity is plain text of unknown kind, so the code
 * first tries it as an IP address, and only then as a host, URI, mailbox or directory name.
 */
#include "attribute/hostname.h"

#include <algorithm>
#include <optional>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/utility.h"
#include "cms/trust/constraints.h"
#include "state/frame.h"
#include "zvtssl.h"

URIname::URIname(const ZVTString& text) : DNSname(text) {
    if (const std::size_t colon = text.find(':'); colon != ZVTString::npos)
        name = text.substr(colon + 1);
}

// Drops the leading service label: "_sip.example.com" becomes "example.com". With no dot, nothing
// is left. A text without the underscore stays whole, so plain hosts may pass through as well.
DNSSRVname::DNSSRVname(const ZVTString& text) : DNSname(text) {
    if (!text.starts_with('_'))
        return;
    const std::size_t dot = text.find('.');
    name = dot != ZVTString::npos ? text.substr(dot + 1) : ZVTString();
}

int DNSname::match(const DNSname& host) const {
    const ZVTString& candidate = host.name;
    const std::size_t star = name.find('*'), dot = name.find('.');
    if (star == ZVTString::npos || dot == ZVTString::npos || star > dot)
        return name.compare_ignorecase(candidate);
    if (const int order = ZVTString(name.substr(0, star)).compare_ignorecase(candidate.substr(0, star)); order != 0)
        return order;
    const ZVTString suffix = name.substr(star + 1);
    // Keeps prefix and suffix from overlapping in a short candidate, and must be tested before the
    // subtraction below, which would wrap around. That one keeps the star within one label: for
    // "*.example.com" and "a.b.example.com", 15 - 12 = 3 lies beyond the first dot at 1.
    const bool fits = star + suffix.size() <= candidate.size();
    if (!fits || candidate.size() - suffix.size() > candidate.find('.'))
        return name.compare_ignorecase(candidate);
    const std::string_view covered = std::string_view(candidate).substr(star, candidate.size() - suffix.size() - star);
    if (covered.find_first_of("@= ") != std::string_view::npos)  // a mailbox or a person, not a host
        return name.compare_ignorecase(candidate);
    return ZVTString(candidate.substr(candidate.size() - suffix.size())).compare_ignorecase(suffix);
}

namespace {

constexpr int noMatch = -1;

ZVTString textOf(ZVTASNCBuffer characters) {
    return ZVTString(characters);
}

int unsupportedForm(const ZVTString& message) {
    traceMessage(message.c_str());
    traceNewError(ZVT_INVALID_PARAMETER);
    return ZVT_INVALID_PARAMETER;
}

int matchOtherName(const ZVTASNOtherName& entry, const ZVTString& identity) {
    if (!(entry.typeID == ZVTASNOID::VALUE_on_dnsSRV))
        return unsupportedForm("unknown othername in SAN");
    ZVTASNIA5String service;
    ZVTASNCBuffer value = *entry.value;
    return service.read(value) == 0 ? DNSSRVname(textOf(service)).match(DNSSRVname(identity)) : noMatch;
}

// Returns nothing if the identity is no distinguished name.
std::optional<ZVTASNx500Name> readDirectoryName(const ZVTString& identity) {
    try {
        return ZVTASNUtility::parseRFC2253Name(identity);
    } catch (const ZVTASNException&) {
        return std::nullopt;
    }
}

// An identity that cannot be parsed as a name is simply no match, not an error.
int matchDirectoryName(const ZVTASNx500Name& entry, const ZVTString& identity) {
    const std::optional<ZVTASNx500Name> name = readDirectoryName(identity);
    return name && *name == entry ? 0 : noMatch;
}

bool isAddress(const ZVTString& identity) {
    ZVTBuffer address;
    return ZVTUtility::parseIpAddress(identity, address) == 0;
}

// Compares the whole address, which has no labels for a wildcard, and no scheme before its first colon. Some certificates contain it as a DNS name.
int matchAddress(const ZVTASNGeneralName& entry, const ZVTString& identity, const ZVTBuffer& address) {
    // Bytes are compared here, so the spelling of the address does not matter; the DNS entry below
    // must have the same text except for case.
    if (entry.iPAddress.is_present())
        return address.compare(*entry.iPAddress);
    return entry.dNSName.is_present() ? textOf(*entry.dNSName).compare_ignorecase(identity) : noMatch;
}

// Accepts "scheme:host" and "scheme://user@host:port/path". A host in brackets is an address.
std::string_view getHostOfURI(std::string_view uri) {
    // Without a colon, npos + 1 is 0 and nothing is removed.
    uri.remove_prefix(uri.find(':') + 1);
    if (uri.starts_with("//"))
        uri.remove_prefix(2);
    uri = uri.substr(0, uri.find_first_of("/?#;"));
    if (const std::size_t user = uri.rfind('@'); user != std::string_view::npos)
        uri.remove_prefix(user + 1);
    // For "[::1]:443" the bracket closes at 4, so three characters from 1 on give "::1". Cutting
    // at a colon would destroy such an address.
    return uri.starts_with('[') ? uri.substr(1, uri.find(']') - 1) : uri.substr(0, uri.find(':'));
}

bool isURIIdentityPermitted(ZVTASNCBuffer constraints, const ZVTString& identity) {
    const ZVTString host(getHostOfURI(identity));
    // The URI constraints are only the first hurdle: the host must also pass the constraints on
    // addresses or on DNS names.
    if (!isURIPermitted(constraints, host))
        return false;
    if (ZVTBuffer address; ZVTUtility::parseIpAddress(host, address) == 0)
        return isAddressPermitted(constraints, address);
    // In "urn:isbn:123" the host would come out as "isbn", which must not be held against DNS
    // constraints.
    const bool namesNoHost = ZVTString(identity.substr(0, identity.find(':'))).compare_ignorecase("urn") == 0;
    return namesNoHost || isHostPermitted(constraints, host);
}

int compareEntry(const ZVTASNGeneralName& entry, const ZVTString& identity) {
    if (ZVTBuffer address; ZVTUtility::parseIpAddress(identity, address) == 0)
        return matchAddress(entry, identity, address);
    if (entry.otherName.is_present())
        return matchOtherName(*entry.otherName, identity);
    if (entry.rfc822Name.is_present())
        return textOf(*entry.rfc822Name).compare_ignorecase(identity);
    if (entry.dNSName.is_present())
        return DNSname(textOf(*entry.dNSName)).match(DNSname(identity));
    if (entry.directoryName.is_present())
        return matchDirectoryName(*entry.directoryName, identity);
    if (entry.uniformResourceIdentifier.is_present())
        return URIname(textOf(*entry.uniformResourceIdentifier)).match(URIname(identity));
    if (entry.iPAddress.is_present())
        return noMatch;
    if (entry.registeredID.is_present())
        return entry.registeredID->display().compare(identity);
    // The code is not 0, so a form that is not supported counts as no match for callers that test
    // for 0.
    return unsupportedForm("matchSanId: no match " + std::to_string(entry.selected()));
}

// Values of the usual string types are texts; any other value is shown as hexadecimal bytes.
ZVTString getValueText(const ZVTASNAttribute& attribute) {
    constexpr int readable[] = {12, 19, 20, 22};  // UTF8, Printable, Teletex, IA5
    ZVTASNDirectoryString string;
    ZVTASNCBuffer value = attribute.values;
    // The type is asked for only after a successful read.
    const bool isString = string.read(value) == 0 && std::find(std::begin(readable), std::end(readable), string.getType()) != std::end(readable);
    if (!isString)
        return ZVTUtility::binaryToHexString(attribute.values);
    ZVTString text;
    if (!string.getText(text))
        throwError<ZVTASNException>(ZVTError::badDER, "A value of a name is no text of its type");
    return text;
}

}  // namespace

// Writes matched only on success; otherwise it keeps what the caller had in it.
int matchSanId(const ZVTASNGeneralName& entry, const ZVTString& identity, ZVTString& matched) {
    const int result = compareEntry(entry, identity);
    if (result == 0)
        matched = identity;
    return result;
}

bool matchesCommonName(const ZVTString& name, const ZVTString& identity) {
    return name.compare_ignorecase(identity) == 0 || (!isAddress(identity) && DNSname(name).match(DNSname(identity)) == 0);
}

bool isIdentityPermitted(ZVTASNCBuffer constraints, const ZVTString& identity) {
    if (constraints.empty())
        return true;
    // Must precede the test for a URI, as an IPv6 address such as "::1" contains colons.
    if (ZVTBuffer address; ZVTUtility::parseIpAddress(identity, address) == 0)
        return isAddressPermitted(constraints, address);
    const std::size_t equals = identity.find('=');
    // A colon before the first equals sign marks a URI, so "CN=a:b" is not taken for one. Without
    // an equals sign, any colon is enough.
    if (identity.find(':') < equals)
        return isURIIdentityPermitted(constraints, identity);
    // A text with an equals sign that does not parse as a name falls through to the tests below.
    if (const auto name = equals != ZVTString::npos ? readDirectoryName(identity) : std::nullopt)
        return isNamePermitted(constraints, *name);
    if (identity.find('@') != ZVTString::npos)
        return isMailboxPermitted(constraints, identity);
    const bool isOfPerson = identity.find_first_of("= ") != ZVTString::npos;
    // A text with a space or an equals sign names no host, so DNS constraints do not apply to it.
    return isOfPerson || isHostPermitted(constraints, DNSSRVname(identity).getName());
}

ZVTString getDNString(const ZVTASNx500Name& name, std::string_view type) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "getDNString");
    return ZVTASNUtility::joinValues(name, type, getValueText);
}
