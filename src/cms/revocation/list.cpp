/*
 * Turns the DER bytes of a revocation list into an object that exists only if the list passed all
 * checks, and then answers questions about single certificates. The constructor decodes, checks
 * the signer, the extensions and the dates, reads the scope and finally sorts the entries; any
 * defect throws and leaves no object. Afterwards the list is only read, which lets copies share
 * it. Apart from that, the deleter of a long list raises a flag, and zvtGiveBackMemoryOfLists uses
 * it to decide whether trimming the heap is worthwhile.
 */
#include "cms/revocation/list.h"

#include <malloc.h>
#include <openssl/x509v3.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>

#include "cms/base/clock.h"
#include "cms/base/utility.h"
#include "cms/crypto/libcrypto.h"

namespace {

void requireOfList(bool holds, int otherwise) {
    if (!holds)
        throwError<ZVTVALException>(otherwise, ZVTUtility::getErrorString(otherwise));
}

constinit std::atomic<bool> hasLongListEnded{false};

std::shared_ptr<X509_CRL> decodeList(ZVTASNCBuffer der) {
    X509_CRL* decoded = X509_CRL_new_ex(cryptoLibrary(), nullptr);  // a failure of the next call frees it
    const unsigned char* at = der.getValue();
    const bool succeeded = !der.empty() && d2i_X509_CRL(&decoded, &at, cryptoLength(der.getLength())) != nullptr;
    constexpr unsigned longLength = 100 * 1024;
    // The owner exists before the check below, so a throw there frees the list. The deleter also
    // runs for the null pointer of a failed decoding, which X509_CRL_free accepts. A list of
    // exactly 102400 bytes is not yet long.
    const std::shared_ptr<X509_CRL> list(decoded, [isLong = der.getLength() > longLength](X509_CRL* ended) {
        X509_CRL_free(ended);
        if (isLong)
            hasLongListEnded = true;
    });
    // Bytes after the end of the list count as bad encoding too.
    requireOfList(succeeded && at == der.end(), ZVTError::Chain::badEncoding);
    return list;
}

// Accepts a null stack, which OpenSSL uses for "no extensions": its count is -1, so the loop does
// not run.
bool areUnderstood(const STACK_OF(X509_EXTENSION) * extensions) {
    constexpr int understood[] = {NID_issuing_distribution_point, NID_authority_key_identifier, NID_crl_number, NID_crl_reason, NID_invalidity_date};
    for (int i = 0; i < sk_X509_EXTENSION_num(extensions); ++i) {
        X509_EXTENSION* const extension = sk_X509_EXTENSION_value(extensions, i);
        const int kind = OBJ_obj2nid(X509_EXTENSION_get_object(extension));
        // These two kinds are refused even if not marked critical, because a delta list holds only
        // changes, and a certificate issuer entry assigns revocations to another authority. Any
        // other unknown extension that is not critical is ignored.
        const bool changesMeaning = X509_EXTENSION_get_critical(extension) != 0 || kind == NID_delta_crl || kind == NID_certificate_issuer;
        if (changesMeaning && std::ranges::count(understood, kind) == 0)
            return false;
    }
    return true;
}

}  // namespace

ZVTRevocationList::ZVTRevocationList(const ZVTEncodedList& encoded, const ZVTASNx509Certificate& issuer)
    : d_coversEndEntities(!encoded.isAuthorityList) {
    const ZVTErrorQueueGuard guard;
    d_list = decodeList(encoded.der);
    // This comes first, so that extensions, dates and scope are taken from signed content.
    checkSigner(issuer.getX509());
    checkExtensions();
    readDates();
    readScope();
    sk_X509_REVOKED_sort(X509_CRL_get_REVOKED(d_list.get()));  // otherwise the first search would sort them, while other threads read
}

void ZVTRevocationList::checkSigner(X509* issuer) const {
    requireOfList(X509_NAME_cmp(X509_CRL_get_issuer(d_list.get()), X509_get_subject_name(issuer)) == 0, ZVTError::Chain::namesDoNotChain);
    // OpenSSL returns all bits set if the certificate has no key usage extension, so such an
    // issuer passes.
    requireOfList((X509_get_key_usage(issuer) & KU_CRL_SIGN) != 0, ZVTError::Chain::keyMayNotSign);
    EVP_PKEY* const key = X509_get0_pubkey(issuer);
    // X509_CRL_verify can also return a negative number for an error, hence the comparison with 1.
    requireOfList(key != nullptr && X509_CRL_verify(d_list.get(), key) == 1, ZVTError::Chain::badSignature);
}

void ZVTRevocationList::checkExtensions() const {
    requireOfList(areUnderstood(X509_CRL_get0_extensions(d_list.get())), ZVTError::Chain::unknownCriticalExtension);
    const STACK_OF(X509_REVOKED)* const entries = X509_CRL_get_REVOKED(d_list.get());
    // One entry that is not understood rejects the whole list, whichever certificate is asked
    // about later.
    for (int i = 0; i < sk_X509_REVOKED_num(entries); ++i)
        requireOfList(areUnderstood(X509_REVOKED_get0_extensions(sk_X509_REVOKED_value(entries, i))), ZVTError::Chain::unknownCriticalExtension);
}

void ZVTRevocationList::readDates() {
    const ASN1_TIME* const nextUpdate = X509_CRL_get0_nextUpdate(d_list.get());
    const ZVTFreshness dates(X509_CRL_get0_lastUpdate(d_list.get()), nextUpdate);
    requireOfList(dates.hasBegun(), ZVTError::Chain::listNotYetValid);
    requireOfList(!dates.hasEnded(), ZVTError::Chain::listExpired);
    d_renewal = zvtGetRenewal(dates.getUntil(), nextUpdate != nullptr);
}

void ZVTRevocationList::readScope() {
    if (X509_CRL_get_ext_by_NID(d_list.get(), NID_issuing_distribution_point, -1) < 0)
        return;
    const ZVTOwned<ISSUING_DIST_POINT, ISSUING_DIST_POINT_free> scope(
        static_cast<ISSUING_DIST_POINT*>(X509_CRL_get_ext_d2i(d_list.get(), NID_issuing_distribution_point, nullptr, nullptr)));
    // The extension is known to be present, so null means that it cannot be decoded or occurs
    // twice.
    requireOfList(scope != nullptr, ZVTError::Chain::badEncoding);
    // OpenSSL stores an absent boolean as 0 or -1 and true as 255, so `<= 0` reads as "not set".
    requireOfList(scope->indirectCRL <= 0, ZVTError::Chain::indirectList);
    // A list limited to some reasons or to attribute certificates covers neither kind, since
    // absence from it proves nothing. With onlyCA alone, authorities stay covered and end entities
    // do not.
    const bool coversSome = scope->onlyattr <= 0 && scope->onlysomereasons == nullptr;
    d_coversAuthorities = coversSome && scope->onlyuser <= 0;
    d_coversEndEntities = d_coversEndEntities && coversSome && scope->onlyCA <= 0;
    if (scope->distpoint != nullptr) {
        d_points = zvtGetPlaces(*scope->distpoint, X509_CRL_get_issuer(d_list.get()));
        // If no usable point remains, d_points is empty but still set. Then `covers` finds no
        // match and returns false, whereas an unset d_points means no restriction.
        std::erase_if(*d_points, [](const ZVTListPlace& place) { return place.kind == ZVTListPlace::Kind::unusable; });
    }
}

bool ZVTRevocationList::covers(const ZVTASNx509Certificate& certificate) const {
    const bool isAuthority = (X509_get_extension_flags(certificate.getX509()) & EXFLAG_CA) != 0;
    if (!(isAuthority ? d_coversAuthorities : d_coversEndEntities))
        return false;
    if (!d_points)
        return true;
    ZVTListPlaces named = zvtGetDistributionPoints(certificate);
    named.push_back(zvtGetIssuerEntry(certificate));  // implied for every certificate (RFC 5280, 6.3.3)
    return std::ranges::find_first_of(named, *d_points) != named.end();
}

bool ZVTRevocationList::lists(const ZVTASNx509Certificate& certificate) const {
    // The result is 2 instead of 1 for an entry with the reason removeFromCRL; both count as
    // listed.
    return X509_CRL_get0_by_serial(d_list.get(), nullptr, X509_get0_serialNumber(certificate.getX509())) != 0;
}

void zvtGiveBackMemoryOfLists() {
#ifdef __GLIBC__
    constexpr std::int64_t pause = 60;
    constexpr long most = 1024 * 1024;  // peak memory in KB; trimming gigabytes of small pieces would halt the program for seconds
    static constinit std::atomic<std::int64_t> next{0};
    const std::int64_t now = ZVTClock::getSteadyTime();
    std::int64_t due = next;
    // Among threads that read the same `next`, one wins the exchange and trims. If it starts at
    // 1000 and needs 2 seconds, `next` becomes 1060 and then 1260.
    if (hasLongListEnded && now >= due && next.compare_exchange_strong(due, now + pause)) {
        // Cleared before the trimming, so that a long list which ends meanwhile is noticed next
        // time.
        hasLongListEnded = false;
        rusage usage{};
        if (getrusage(RUSAGE_SELF, &usage) == 0 && usage.ru_maxrss <= most)
            malloc_trim(0);
        next += 100 * (ZVTClock::getSteadyTime() - now);  // the pause is longer if this was slow
    }
#endif
}
