#pragma once

#include <optional>

#include "cms/revocation/cache.h"
#include "cms/revocation/directories.h"
#include "cms/revocation/http.h"
#include "cms/trust/revocation.h"

struct ZVTListSettings {
    bool useAddresses = true;                     // the addresses that certificates name
    bool useLDAP = true;                          // off: no lists from directories
    std::optional<ZVTHttpClient> http;            // for http addresses
    std::optional<ZVTDIRManager> namedServers;    // for the servers in ldap addresses; none: their entries are looked up in `directories`
    std::unique_ptr<LDAPDataSource> directories;  // of the settings; may be null
    std::size_t httpCacheSize = 0, ldapCacheSize = 0;
    int ldapCacheLifetime = 0;  // s; 0: no additional limit
};

// Looks up a certificate in the revocation lists of its issuer: first at its distribution points, then under the issuer's name in the directories,
// until a list covers it. If none does, the last place that could be asked decides about the result: Chain::noListSource if it was in a directory
// that gave no answer, or if there was no such place; otherwise Chain::noListForDistributionPoints.
class ZVTListSource final : public ZVTRevocationSource {
public:
    explicit ZVTListSource(ZVTListSettings settings);

    bool isNamedFor(const ZVTASNx509Certificate& certificate) const override { return !getPlaces(certificate).empty(); }
    ZVTRevocationAnswer ask(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) override;

    ZVTString getStatistics() const;  // empty without a cache

private:
    struct Published {  // the lists of one place
        std::int64_t renewal = 0;
        std::vector<ZVTRevocationList> lists = {};
        bool directoriesDown = false;
    };
    struct Caches {  // one set per process: a fork does not copy the threads that fetch
        ZVTFetchCache<Published> http, ldap;
    };
    const ZVTListSettings d_settings;
    mutable ZVTSilentAddressesOfProcess d_silentServers;  // the servers that certificates name in ldap addresses
    mutable zvtPerProcess<Caches> d_caches;

    ZVTListPlaces getPlaces(const ZVTASNx509Certificate& certificate) const;
    bool canAsk(const ZVTListPlace& place) const;
    ZVTRevocationAnswer askAt(const ZVTListPlace& place, const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer,
                              ZVTAllowance& allowance);
    Published fetch(const ZVTListPlace& place, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) const;
    std::vector<ZVTEncodedList> download(const ZVTListPlace& place, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) const;
    std::vector<ZVTEncodedList> askNamedServer(const ZVTDirectoryAddress& address, const ZVTASNx509Certificate& issuer,
                                               ZVTAllowance& allowance) const;
};
