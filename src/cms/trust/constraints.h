#pragma once

#include <string_view>

#include "cms/asn1/certificate.h"

// The hosts that the authorities of a path may speak for. The path check holds their name constraints against DNS names alone, and takes a wildcard
// for a name like any other. So whoever matches a host with a certificate must ask again, for that host.

// The nameConstraints values of the path's issuers that speak of DNS names, one behind the other. Empty for most paths.
ZVTBuffer getHostConstraints(const ZVTASNCertificateContainer& path);

// Constraints that cannot be read permit nothing.
bool isHostPermitted(ZVTASNCBuffer constraints, std::string_view host);
