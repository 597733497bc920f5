#pragma once

#include <string_view>

#include "cms/asn1/certificate.h"

// What the authorities of a path may speak for. The path check holds their name constraints against each name of the certificate by the field that it
// stands in, and takes a wildcard for a name like any other. An application looks for its peer in every field. So whoever finds a name must ask again
// for that one, by its own kind.

// The nameConstraints values of the path's issuers, one behind the other. Empty for most paths.
ZVTBuffer getHostConstraints(const ZVTASNCertificateContainer& path);

// Constraints that cannot be read permit nothing.
bool isHostPermitted(ZVTASNCBuffer constraints, std::string_view host);
bool isURIPermitted(ZVTASNCBuffer constraints, std::string_view host);  // by those for URIs, which speak of their hosts
bool isMailboxPermitted(ZVTASNCBuffer constraints, std::string_view mailbox);
bool isAddressPermitted(ZVTASNCBuffer constraints, ZVTASNCBuffer address);  // 4 or 16 bytes
bool isNamePermitted(ZVTASNCBuffer constraints, const ZVTASNx500Name& name);
