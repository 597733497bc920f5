#pragma once

#include <string_view>

#include "cms/asn1/structures.h"
#include "cms/base/text.h"

// Names in certificates, and the names under which an application expects its peer. Comparisons ignore case, and cover the full counted length: a
// name with a NUL inside does not match its first part.

// A host name, or a pattern for host names: one "*" in the first label matches any characters except a dot. It never matches a mailbox or a person,
// recognised by an "@", a "=" or a blank.
class DNSname {
public:
    explicit DNSname(const ZVTString& text) : name(text) {}
    const ZVTString& getName() const { return name; }
    int match(const DNSname& host) const;  // 0: this pattern covers the host

protected:
    ZVTString name;
};

// The part after the scheme of a URI, or after the service label of an SRV name ("_ldap."). Comparisons ignore the rest.
class URIname : public DNSname {
public:
    explicit URIname(const ZVTString& text);
};
class DNSSRVname : public DNSname {
public:
    explicit DNSSRVname(const ZVTString& text);
};

// Whether an alternative name of a certificate matches this identity. Returns 0 if so, and copies the identity to `matched`; anything else means no.
int matchSanId(const ZVTASNGeneralName& entry, const ZVTString& identity, ZVTString& matched);

// Whether the common name of a certificate matches this identity. Only for certificates without alternative names.
bool matchesCommonName(const ZVTString& name, const ZVTString& identity);

// Whether a path with these constraints (see getHostConstraints) may represent the identity. Constraints of the identity's own kind apply, in
// whatever field it is found; for a URI or a service, also those on its host. Plain names of persons are not restricted.
bool isIdentityPermitted(ZVTASNCBuffer constraints, const ZVTString& identity);

// All values of one attribute type in a distinguished name, joined by " + " within one of its parts and by ", " between them.
ZVTString getDNString(const ZVTASNx500Name& name, std::string_view type);
