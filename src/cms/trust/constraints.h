#pragma once

#include <string_view>

#include "cms/asn1/certificate.h"

// Which names the authorities of a path may certify. The path check applies their name constraints to each name of the certificate according to its
// field, and treats a wildcard like any other name. But an application looks for its peer in every field. So when it has found a matching name, it
// must check that name again, by its own kind.

// The nameConstraints values of the path's issuers, one after the other. Empty for most paths.
ZVTBuffer getHostConstraints(const ZVTASNCertificateContainer& path);

// Constraints that cannot be decoded permit nothing.
bool isHostPermitted(ZVTASNCBuffer constraints, std::string_view host);
bool isURIPermitted(ZVTASNCBuffer constraints, std::string_view host);  // by the constraints for URIs, which apply to their hosts
bool isMailboxPermitted(ZVTASNCBuffer constraints, std::string_view mailbox);
bool isAddressPermitted(ZVTASNCBuffer constraints, ZVTASNCBuffer address);  // 4 or 16 bytes
bool isNamePermitted(ZVTASNCBuffer constraints, const ZVTASNx500Name& name);
