#pragma once

#include <memory>
#include <optional>

#include "cms/revocation/points.h"
#include "cms/trust/freshness.h"

typedef struct X509_crl_st X509_CRL;

// An encoded list, as received from the network.
struct ZVTEncodedList {
    ZVTBuffer der;
    bool isAuthorityList = false;  // a directory has it as a list of authorities only
};

// A complete revocation list. It has been verified as current and as signed by the issuer. Copies share the data, and all threads may read it.
class ZVTRevocationList {
public:
    ZVTRevocationList(const ZVTEncodedList& encoded, const ZVTASNx509Certificate& issuer);  // throws the 575... code of the defect

    std::int64_t getRenewal() const { return d_renewal; }  // see zvtGetRenewal
    // Call `covers` and `lists` only with certificates of the list's issuer.
    bool covers(const ZVTASNx509Certificate& certificate) const;  // the certificate would be in this list if it were revoked
    bool lists(const ZVTASNx509Certificate& certificate) const;   // a binary search

private:
    std::shared_ptr<X509_CRL> d_list;
    std::int64_t d_renewal = 0;
    bool d_coversAuthorities = true, d_coversEndEntities = true;
    std::optional<ZVTListPlaces> d_points;  // if set, the list is only for certificates that name one of these

    void checkSigner(X509* issuer) const;
    void checkExtensions() const;
    void readDates();
    void readScope();
};

// Returns the memory of long lists to the system. glibc keeps freed memory for the thread that allocated it, so a long list leaves many megabytes
// behind for each thread that has read one. This does nothing unless a long list has been destroyed, and nothing again for a minute. It walks through
// the memory of the whole program, and blocks allocations meanwhile, so never call it under a lock.
void zvtGiveBackMemoryOfLists();
