/*
 * Reads from a certificate where its revocation lists are published, as URIs or directory names.
 * The extension is decoded point by point, and a point yields one place for each of its full
 * names, or a single one for a name relative to the issuer. What cannot be used becomes an
 * `unusable` place and is not dropped, so a caller can tell a certificate without lists from one
 * whose lists it cannot fetch.
 */
#include "cms/revocation/points.h"

#include <openssl/x509v3.h>

#include "cms/crypto/libcrypto.h"

namespace {

const ZVTListPlace& unusablePlace() {
    static const ZVTListPlace place{ZVTListPlace::Kind::unusable, {}};
    return place;
}

ZVTListPlace entryOf(const X509_NAME* name) {
    const ZVTOwned<BIO, BIO_free> out(BIO_new(BIO_s_mem()));
    // An empty name prints no characters, so it counts as unusable, just like a failure.
    if (!out || X509_NAME_print_ex(out.get(), name, 0, XN_FLAG_RFC2253) <= 0)
        return unusablePlace();
    // Points into the memory of the BIO and has no terminating zero, hence the explicit length.
    char* text = nullptr;
    const long length = BIO_get_mem_data(out.get(), &text);
    return {ZVTListPlace::Kind::entry, ZVTString(text, static_cast<std::size_t>(length))};
}

ZVTListPlace placeOf(const GENERAL_NAME& name) {
    if (name.type == GEN_DIRNAME)
        return entryOf(name.d.directoryName);
    if (name.type != GEN_URI)
        return unusablePlace();
    const ASN1_IA5STRING* const uri = name.d.uniformResourceIdentifier;
    return {ZVTListPlace::Kind::address, ZVTString(ZVTASNCBuffer(ASN1_STRING_get0_data(uri), static_cast<unsigned>(ASN1_STRING_length(uri))))};
}

}  // namespace

ZVTListPlaces zvtGetPlaces(DIST_POINT_NAME& point, const X509_NAME* issuer) {
    constexpr int fullName = 0;
    // The other type is a name relative to the issuer. OpenSSL appends it to the issuer's name and
    // stores the result in `dpname`, which belongs to the point; that is why the point is not
    // const.
    if (point.type != fullName)
        return {DIST_POINT_set_dpname(&point, issuer) == 1 ? entryOf(point.dpname) : unusablePlace()};
    ZVTListPlaces places;
    for (int i = 0; i < sk_GENERAL_NAME_num(point.name.fullname); ++i)
        places.push_back(placeOf(*sk_GENERAL_NAME_value(point.name.fullname, i)));
    return places;
}

ZVTListPlaces zvtGetDistributionPoints(const ZVTASNx509Certificate& certificate) {
    constexpr int absent = -1;
    const ZVTErrorQueueGuard guard;
    int critical = absent;
    const ZVTOwned<CRL_DIST_POINTS, CRL_DIST_POINTS_free> points(
        static_cast<CRL_DIST_POINTS*>(X509_get_ext_d2i(certificate.getX509(), NID_crl_distribution_points, &critical, nullptr)));
    // OpenSSL sets `critical` to -1 if there is no extension. Null with another value means that
    // it occurs twice or cannot be decoded, which must not look like "no lists".
    if (!points)
        return critical == absent ? ZVTListPlaces() : ZVTListPlaces{unusablePlace()};
    ZVTListPlaces places;
    for (int i = 0; i < sk_DIST_POINT_num(points.get()); ++i) {
        const DIST_POINT& point = *sk_DIST_POINT_value(points.get(), i);
        if (point.distpoint == nullptr || point.reasons != nullptr || point.CRLissuer != nullptr) {
            places.push_back(unusablePlace());
            continue;
        }
        for (ZVTListPlace& place : zvtGetPlaces(*point.distpoint, X509_get_issuer_name(certificate.getX509())))
            places.push_back(std::move(place));
    }
    return places;
}

ZVTListPlace zvtGetIssuerEntry(const ZVTASNx509Certificate& certificate) {
    const ZVTErrorQueueGuard guard;
    return entryOf(X509_get_issuer_name(certificate.getX509()));
}
