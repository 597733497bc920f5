#pragma once

#include <string_view>

#include "cms/asn1/certificate.h"

// Which names the authorities of a path may certify. The path check tests each name in the certificate by the constraints for its field. That is not
// enough for the identity by which the application knows its peer: a wildcard can match a host that is excluded, and an identity can match in a field
// to which other constraints apply. So after a match, test the identity too, by the constraints for its own kind.

// The nameConstraints values of the path's issuers, one after the other. Empty for most paths.
ZVTBuffer getHostConstraints(const ZVTASNCertificateContainer& path);

// Constraints that cannot be decoded permit nothing.
bool isHostPermitted(ZVTASNCBuffer constraints, std::string_view host);
bool isURIPermitted(ZVTASNCBuffer constraints, std::string_view host);  // by the constraints for URIs, which apply to their hosts
bool isMailboxPermitted(ZVTASNCBuffer constraints, std::string_view mailbox);
bool isAddressPermitted(ZVTASNCBuffer constraints, ZVTASNCBuffer address);  // 4 or 16 bytes
bool isNamePermitted(ZVTASNCBuffer constraints, const ZVTASNx500Name& name);
