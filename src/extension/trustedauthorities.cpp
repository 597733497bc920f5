// trusted_ca_keys: a client names the authorities that it trusts, and a server with several keys keeps those certified by them.

#include <algorithm>

#include "certificate/list.h"
#include "cms/asn1/utility.h"
#include "cms/crypto/utility.h"
#include "cms/trust/validation.h"
#include "extension/methods.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"

namespace TLSExtnMethod {

namespace {

using Authority = SSLV3Extension_TCA::TrustedAuthority;
enum Kind : std::uint32_t { preAgreed = 0, keyHash = 1, name = 2, certificateHash = 3 };

ZVTBuffer hashKey(const ZVTASNx509Certificate& certificate) {
    return ZVTKRYUtility::digestData_SHA1(certificate.subjectPublicKeyInfo().subjectPublicKey);
}
ZVTBuffer hashCertificate(const ZVTASNx509Certificate& certificate) {
    return ZVTKRYUtility::digestData_SHA1(certificate.getDER());
}
ZVTBuffer encodeName(const ZVTASNx509Certificate& certificate) {
    return ZVTASNUtility::getDEREncoding(certificate.subject());
}

// In the standard form, the hash of an RSA key covers only its modulus. Empty for other keys.
ZVTBuffer hashModulus(const ZVTASNx509Certificate& certificate) {
    try {
        ZVTASNRSAPublicKey key;
        ZVTASNUtility::setDEREncoding(key, certificate.subjectPublicKeyInfo().subjectPublicKey);
        return ZVTKRYUtility::digestData_SHA1(key.modulus.getUnsigned());
    } catch (const ZVTException&) {
        return {};
    }
}

Authority describe(const ZVTASNx509Certificate& certificate, std::uint32_t kind) {
    Authority authority(kind);
    if (kind == keyHash)
        authority.key_sha1_hash.setValue(hashKey(certificate));
    else if (kind == name)
        authority.x509_name.setValue(encodeName(certificate));
    else
        authority.cert_sha1_hash.setValue(hashCertificate(certificate));
    return authority;
}

// Compares the client's authorities with one certificate. Each digest of the certificate is computed only when needed, and only once.
bool isNamed(const SSLV3Extension_TCA::TrustedAuthorities& authorities, const ZVTASNx509Certificate& certificate) {
    std::optional<ZVTBuffer> key, modulus, subject, whole;
    const auto matches = [&](ZVTASNCBuffer identifier, std::optional<ZVTBuffer>& own, ZVTBuffer (*make)(const ZVTASNx509Certificate&)) {
        if (!own)
            own = make(certificate);
        return !identifier.empty() && identifier == ZVTASNCBuffer(*own);
    };
    for (unsigned i = 0; i < authorities.count(); ++i) {
        const Authority& authority = authorities.at(i);
        bool found = false;
        if (authority.identifierKind == keyHash)
            found = matches(authority.key_sha1_hash.value, key, hashKey) || matches(authority.key_sha1_hash.value, modulus, hashModulus);
        else if (authority.identifierKind == name)
            found = matches(authority.x509_name.value, subject, encodeName);
        else if (authority.identifierKind == certificateHash)
            found = matches(authority.cert_sha1_hash.value, whole, hashCertificate);
        if (found)
            return true;
    }
    return false;
}

}  // namespace

ZVTBuffer TCA::getExtensionRequest() {
    if (!settings().tcaEnable)
        return {};
    const std::uint32_t kind = settings().tcaIdentifierType;
    SSLV3Extension_TCA request;
    if (kind == preAgreed) {
        request.authorities.addChild(Authority(preAgreed));
    } else if (const ZVTVALManager* const manager = shp.context->valManager.get(); manager != nullptr && !manager->getValidators().empty()) {
        if (const auto& trustPoints = manager->getValidators().front().trustPoints) {
            for (const ZVTASNx509Certificate& certificate : *trustPoints)
                request.authorities.addChild(describe(certificate, kind));
        }
    }
    // The extensions of a hello share 65535 bytes, and a session ticket may need 8192 of them. Without the names, a server uses its default
    // certificate.
    constexpr unsigned longest = 56000;
    try {
        if (ZVTBuffer extension = encodeExtension(request); extension.getLength() <= longest)
            return extension;
    } catch (const ZVTException& exception) {  // too many for one extension
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
    }
    return {};
}

void TCA::parseExtensionReply(ZVTASNCBuffer extension) {
    checkEmptyReply<SSLV3Extension_TCA>(extension, "TCA extension not valid", "TCA extension length not valid as it must be an empty reply");
}

ZVTBuffer TCA::parseExtensionRequest(ZVTASNCBuffer extension) {
    const auto request = decode<SSLV3Extension_TCA>(extension, "Extension not valid");
    settings().keyLabelList.clear();
    for (const ZVTConstString& label : environment().connectionSettings.keyLabelList) {
        const ZVTKeyRecord* const key = shp.context->GetKeyByLabel(ZVTString(label), true);
        if (key == nullptr)
            continue;
        try {
            const SSLCertificateList chain(*key);
            if (!chain.empty() && isNamed(request.authorities, chain.getCertificate(chain.count() - 1)))
                settings().keyLabelList.push_back(label);
        } catch (const ZVTException& exception) {
            exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
            refuse(Alert::decodeError, "unexpected");
        }
    }
    return encodeExtension(type);
}

}  // namespace TLSExtnMethod
