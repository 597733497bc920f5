#pragma once

#include <memory>
#include <optional>

#include "cms/revocation/points.h"
#include "cms/trust/freshness.h"

typedef struct X509_crl_st X509_CRL;

// A list as it came from the network.
struct ZVTEncodedList {
    ZVTBuffer der;
    bool isAuthorityList = false;  // a directory has filed it as one about authorities alone
};

// A complete revocation list that has proven current and the issuer's own. Copies share it, and all threads may read it.
class ZVTRevocationList {
public:
    ZVTRevocationList(const ZVTEncodedList& encoded, const ZVTASNx509Certificate& issuer);  // throws the 575 number of what is wrong with it

    std::int64_t getRenewal() const { return d_renewal; }  // see zvtGetRenewal
    // Both are for certificates of that issuer.
    bool covers(const ZVTASNx509Certificate& certificate) const;  // it would be listed, were it revoked
    bool lists(const ZVTASNx509Certificate& certificate) const;   // a binary search

private:
    std::shared_ptr<X509_CRL> d_list;
    std::int64_t d_renewal = 0;
    bool d_coversAuthorities = true, d_coversEndEntities = true;
    std::optional<ZVTListPlaces> d_points;  // it is only for certificates that name one of these

    void checkSigner(X509* issuer) const;
    void checkExtensions() const;
    void readDates();
    void readScope();
};

// glibc keeps freed memory for the thread that had asked for it, and a long list leaves many megabytes behind, with each thread that has read one. So
// this gives them back to the system when such a list has ended, once a minute at most. It goes over the memory of the whole program, and holds up
// whoever wants some: nobody calls this under a lock.
void zvtGiveBackMemoryOfLists();
