#pragma once

#include <optional>

#include "cms/revocation/cache.h"
#include "cms/revocation/directories.h"
#include "cms/revocation/http.h"
#include "cms/trust/revocation.h"

struct ZVTListSettings {
    bool useAddresses = true;                     // those that certificates name
    bool useLDAP = true;                          // off: no list comes from a directory
    std::optional<ZVTHttpClient> http;            // for http addresses
    std::optional<ZVTDIRManager> namedServers;    // for the servers in ldap addresses; none: their entries are sought in the next
    std::unique_ptr<LDAPDataSource> directories;  // of the settings; may be null
    std::size_t httpCacheSize = 0, ldapCacheSize = 0;
    int ldapCacheLifetime = 0;  // s; 0: no limit of its own
};

// Looks a certificate up in the revocation lists of its issuer: at its distribution points, then under the issuer's name in the directories,
// until a place has a list that covers it. Without one the answer is Chain::noListSource when directories were down or there was no way to ask, else
// Chain::noListForDistributionPoints.
class ZVTListSource final : public ZVTRevocationSource {
public:
    explicit ZVTListSource(ZVTListSettings settings);

    bool isNamedFor(const ZVTASNx509Certificate& certificate) const override { return !getPlaces(certificate).empty(); }
    ZVTRevocationAnswer ask(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) override;

    ZVTString getStatistics() const;  // empty without a cache

private:
    struct Published {  // what one place has
        std::int64_t renewal = 0;
        std::vector<ZVTRevocationList> lists = {};
        bool directoriesDown = false;
    };
    struct Caches {  // of one process: a fork does not copy the threads that fetch
        ZVTFetchCache<Published> http, ldap;
    };
    const ZVTListSettings d_settings;
    mutable ZVTSilentAddressesOfProcess d_silentServers;  // of those that certificates name in ldap addresses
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
