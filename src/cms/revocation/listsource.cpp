/*
 * Finds the revocation status of a certificate by asking one place after another for lists of its
 * issuer. `ask` walks the places from getPlaces, and askAt takes the lists of a place from the web
 * or directory cache, which call `fetch` and `download` when they need new ones. findStatus then
 * turns the lists into revoked, good or no result, and only the last of these leads on to the next
 * place. A ZVTException from a download or a defective list ends in `fetch` as a trace message, so
 * one bad source does not stop the search. The settings never change after construction, while the
 * caches and the record of silent servers are shared by all requests of a process.
 */
#include "cms/revocation/listsource.h"

#include <algorithm>

#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "cms/revocation/address.h"

namespace {

bool isOnTheWeb(const ZVTListPlace& place) {
    return place.kind == ZVTListPlace::Kind::address && isAddressOf("http", place.name);
}

bool isInDirectory(const ZVTListPlace& place) {
    return place.kind == ZVTListPlace::Kind::entry || (place.kind == ZVTListPlace::Kind::address && isAddressOf("ldap", place.name));
}

void traceListFailure(const ZVTListPlace& place, const ZVTString& reason) {
    traceMessage([&](std::ostream& out) { out << "Revocation list at " << place.name << ": " << reason; }, ZVTTraceMask::failure);
}

// Revocation is looked for in all lists before any list may say good, so the order of the lists
// does not matter. A listed serial number decides even without a look at the scope. No value means
// that no list speaks for the certificate.
std::optional<int> findStatus(const std::vector<ZVTRevocationList>& lists, const ZVTASNx509Certificate& certificate) {
    if (std::ranges::any_of(lists, [&](const ZVTRevocationList& list) { return list.lists(certificate); }))
        return ZVTError::Chain::revoked;
    if (std::ranges::any_of(lists, [&](const ZVTRevocationList& list) { return list.covers(certificate); }))
        return ZVTError::Chain::good;
    return std::nullopt;
}

}  // namespace

ZVTListSource::ZVTListSource(ZVTListSettings settings)
    : d_settings(std::move(settings)), d_caches([this] {
          return Caches{ZVTFetchCache<Published>(d_settings.httpCacheSize), ZVTFetchCache<Published>(d_settings.ldapCacheSize)};
      }) {}

ZVTRevocationAnswer ZVTListSource::ask(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) {
    // This result stands if no place can be asked. Places that are skipped leave the answer of an
    // earlier place unchanged.
    ZVTRevocationAnswer answer{ZVTError::Chain::noListSource};
    for (const ZVTListPlace& place : getPlaces(certificate)) {
        if (canAsk(place))
            answer = askAt(place, certificate, issuer, allowance);
        if (answer.isKnown())
            break;
    }
    // By now askAt has returned and dropped its own references to lists, and no lock is held here,
    // as the function demands.
    zvtGiveBackMemoryOfLists();
    return answer;
}

ZVTString ZVTListSource::getStatistics() const {
    const Caches& caches = d_caches.get();
    ZVTString text;
    if (caches.ldap.isOn())
        text += "CRL cache via LDAP server: " + caches.ldap.getStatistics();
    if (caches.http.isOn())
        text += "CRL cache via CDP URI:     " + caches.http.getStatistics();
    return text;
}

// Leaves out places that the settings switch off. Places that merely cannot be asked are included, so that the certificate does not pass unchecked.
ZVTListPlaces ZVTListSource::getPlaces(const ZVTASNx509Certificate& certificate) const {
    ZVTListPlaces places = zvtGetDistributionPoints(certificate);
    // The issuer's entry can be asked only in the configured directories, so it is not added
    // without them. The count avoids asking twice when the certificate names the same entry
    // itself.
    if (const ZVTListPlace entry = zvtGetIssuerEntry(certificate); d_settings.directories && std::ranges::count(places, entry) == 0)
        places.push_back(entry);
    // The switches overlap at ldap addresses, which either of them removes. With useAddresses off,
    // directory entries remain; with useLDAP off, http addresses remain.
    std::erase_if(places, [&](const ZVTListPlace& place) {
        return (!d_settings.useAddresses && place.kind == ZVTListPlace::Kind::address) || (!d_settings.useLDAP && isInDirectory(place));
    });
    return places;
}

bool ZVTListSource::canAsk(const ZVTListPlace& place) const {
    if (isOnTheWeb(place))
        return d_settings.http.has_value();
    // An entry names no server, so it needs the configured directories. An ldap address can also
    // be asked at the server that it names.
    return isInDirectory(place) && (d_settings.directories || (d_settings.namedServers && place.kind == ZVTListPlace::Kind::address));
}

ZVTRevocationAnswer ZVTListSource::askAt(const ZVTListPlace& place, const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer,
                                         ZVTAllowance& allowance) {
    // Lists are verified before they are kept, so an entry is valid for one issuer only.
    const std::string key = ZVTString(ZVTKRYUtility::digestData_SHA256(issuer.getDER())) + place.name;
    ZVTFetchCache<Published>& cache = isOnTheWeb(place) ? d_caches.get().http : d_caches.get().ldap;
    // Tells whether the lists were downloaded during this call. If so, asking the place again
    // below would be pointless.
    bool isFresh = false;
    const auto fetchHere = [&] {
        isFresh = true;
        return fetch(place, issuer, allowance);
    };
    auto published = cache.get(key, fetchHere, allowance);
    // Without a result from the cache, a directory counts as down, but a web address only as
    // having no suitable list.
    if (!published)
        published = std::make_shared<const Published>(Published{.directoriesDown = isInDirectory(place)});
    std::optional<int> status = findStatus(published->lists, certificate);
    // A kept list that does not cover the certificate must not block the right one until its next update, so the place is asked again. But other
    // certificates may need the kept list, so only a better one replaces it.
    if (!status && !isFresh && !published->lists.empty()) {
        published = std::make_shared<const Published>(fetchHere());
        status = findStatus(published->lists, certificate);
        // The new lists are kept only if they settle the status; otherwise the old ones stay for
        // the certificates that they cover.
        if (status)
            cache.replace(key, published);
    }
    if (status)
        return {*status, published->renewal};
    traceListFailure(place, "none covers the certificate");
    return {published->directoriesDown ? ZVTError::Chain::noListSource : ZVTError::Chain::noListForDistributionPoints};
}

ZVTListSource::Published ZVTListSource::fetch(const ZVTListPlace& place, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) const {
    Published published;
    std::vector<ZVTEncodedList> encoded;
    try {
        encoded = download(place, issuer, allowance);
    } catch (const ZVTException& failure) {
        traceListFailure(place, failure.getMessage());
        published.directoriesDown = isInDirectory(place);
    }
    // Each list is verified by itself: if a directory returns three and one has expired, the other
    // two are still used.
    for (const ZVTEncodedList& list : encoded) {
        try {
            published.lists.emplace_back(list, issuer);
        } catch (const ZVTException& failure) {
            traceListFailure(place, failure.getMessage());
        }
    }
    // Without any list, the renewal time stays 0.
    if (published.lists.empty())
        return published;
    const bool hasLifetime = isInDirectory(place) && d_settings.ldapCacheLifetime != 0;
    published.renewal = hasLifetime ? ZVTVariantTime::now().getSeconds() + d_settings.ldapCacheLifetime : ZVTRevocationAnswer::noEnd;
    // The earliest time wins. At time 1000 with a lifetime of 3600 the limit is 4600, but a list
    // due for renewal at 3000 lowers it to 3000.
    for (const ZVTRevocationList& list : published.lists)
        published.renewal = std::min(published.renewal, list.getRenewal());
    return published;
}

std::vector<ZVTEncodedList> ZVTListSource::download(const ZVTListPlace& place, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) const {
    const std::stop_token stop = allowance.getStop().get_token();
    if (isOnTheWeb(place)) {
        d_settings.http->prepare(place.name, allowance);
        return {{d_settings.http->fetch({.server = place.name, .url = place.name}, stop)}};
    }
    const auto& named = d_settings.namedServers;
    ZVTString entry = place.name;
    if (place.kind == ZVTListPlace::Kind::address) {
        // canAsk has made sure that at least one of the two exists, so `directories` is not null
        // when `named` is empty.
        const std::optional<ZVTDirectoryAddress> address = named ? named->parseAddress(place.name) : d_settings.directories->parseAddress(place.name);
        if (address && named && !address->server.empty())
            return askNamedServer(*address, issuer, allowance);
        // Reached for an address that cannot be parsed, or for one without a server when only
        // named servers are configured. `fetch` catches this and marks the directories as down.
        if (!address || !d_settings.directories)
            throwError<ZVTDIRException>(ZVTError::noDirectory, "The address leads to no directory");
        // From here on only the entry counts; a server in the address is ignored, because no named
        // servers are configured.
        entry = address->entry;
    }
    // askNamedServer takes its own question, so either way costs one.
    allowance.takeQuestion();
    return d_settings.directories->getLists(entry, stop);
}

std::vector<ZVTEncodedList> ZVTListSource::askNamedServer(const ZVTDirectoryAddress& address, const ZVTASNx509Certificate& issuer,
                                                          ZVTAllowance& allowance) const {
    const ZVTString server = zvtSpokesmanOf(issuer, address.server + ':' + std::to_string(address.port));
    const std::stop_token stop = allowance.getStop().get_token();
    // Stands before takeQuestion, so that an exception here uses up none of the allowance.
    d_silentServers.get().demandHope(server);
    allowance.takeQuestion();
    const ZVTDIRManager& named = *d_settings.namedServers;
    // `at` supplies the server and port of the address, while time-outs, login and driver stay
    // those of the settings.
    return d_silentServers.get().ask(server, named.getTimeout(), stop, [&] { return named.at(address).getLists(address.entry, stop); });
}
