#pragma once

#include <string_view>

#include "cms/asn1/structures.h"
#include "cms/base/text.h"

// Names in certificates, and the names under which an application expects its peer. Comparisons ignore case and run over the counted length: a
// name with a NUL inside does not pass for its first half.

// A host name, or a pattern for host names: one "*" in the first label stands for any characters without a dot. It covers no mailbox
// and no person, which an "@", a "=" or a blank gives away.
class DNSname {
public:
    explicit DNSname(const ZVTString& text) : name(text) {}
    const ZVTString& getName() const { return name; }
    int match(const DNSname& host) const;  // 0: this pattern covers the host

protected:
    ZVTString name;
};

// What stands behind the scheme of a URI, or behind the service label of an SRV name ("_ldap."). The rest takes no part in a comparison.
class URIname : public DNSname {
public:
    explicit URIname(const ZVTString& text);
};
class DNSSRVname : public DNSname {
public:
    explicit DNSSRVname(const ZVTString& text);
};

// Does an alternative name of a certificate stand for this identity? 0, and it is stored in `matched`; anything else means no.
int matchSanId(const ZVTASNGeneralName& entry, const ZVTString& identity, ZVTString& matched);

// The same for the common name of a certificate without alternative names.
bool matchesCommonName(const ZVTString& name, const ZVTString& identity);

// May a path with these constraints (see getHostConstraints) stand for the identity? Those of its own kind bind it, in whatever field it is found,
// and a URI or service by its host too. Names of persons are free.
bool isIdentityPermitted(ZVTASNCBuffer constraints, const ZVTString& identity);

// All values of one attribute type in a distinguished name, joined by " + " within one of its parts and by ", " between them.
ZVTString getDNString(const ZVTASNx500Name& name, std::string_view type);
