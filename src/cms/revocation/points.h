#pragma once

#include <vector>

#include "cms/asn1/certificate.h"

typedef struct DIST_POINT_NAME_st DIST_POINT_NAME;
typedef struct X509_name_st X509_NAME;

// Where a revocation list is published.
struct ZVTListPlace {
    enum class Kind {
        address,   // a URI
        entry,     // the name of a directory entry, escaped as RFC 4514 says
        unusable,  // another kind of name, or a list that has a foreign signer or covers only some reasons
    } kind;
    ZVTString name;

    bool operator==(const ZVTListPlace&) const = default;
};
using ZVTListPlaces = std::vector<ZVTListPlace>;

ZVTListPlaces zvtGetDistributionPoints(const ZVTASNx509Certificate& certificate);  // in the order of the certificate
ZVTListPlace zvtGetIssuerEntry(const ZVTASNx509Certificate& certificate);
ZVTListPlaces zvtGetPlaces(DIST_POINT_NAME& point, const X509_NAME* issuer);
