#include "cms/store/datastore.h"

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "cms/store/contents.h"

namespace {
ZVTString commonName(const ZVTASNx509Certificate& certificate) {
    return ZVTASNUtility::parseRFC2253String(ZVTASNUtility::getRFC2253String(certificate.subject()), "CN=");
}

// A certificate whose key nobody knows belongs to no private key.
bool belongTogether(const ZVTKRYKey& publicKey, const ZVTKRYKey& privateKey) {
    return publicKey.getHandle() != nullptr && ZVTKRYUtility::checkKeyPair({publicKey, privateKey});
}
}  // namespace

// A key belongs to the certificate with its public key, wherever both stand.
void ZVTDataStore::take(Contents&& contents) {
    std::vector<bool> used(contents.keys.size());
    bool hasDefault = false;
    for (Contents::Certificate& source : contents.certificates) {
        ZVTKeyCertItem item;
        item.certificate = source.certificate;
        item.label = source.label;
        const ZVTKRYKey publicKey(source.certificate.subjectPublicKeyInfo());
        for (std::size_t i = 0; i < contents.keys.size() && item.privateKey.empty(); ++i) {
            const Contents::Key& key = contents.keys[i];
            if (!belongTogether(publicKey, key.key))
                continue;
            used[i] = true;
            item.privateKey = key.key;
            if (item.label.empty())
                item.label = key.label;
            if (!source.trusted)
                source.trusted = key.trusted;
            if (!source.isDefault)
                source.isDefault = key.isDefault;
        }
        if (item.label.empty())
            item.label = commonName(item.certificate);
        item.isDefault = source.isDefault.value_or(false);
        if (item.privateKey.empty()) {
            item.trusted = source.trusted.value_or(true);
            d_certItems.push_back(item);
        } else {
            // An own certificate is an anchor only when it is meant to be one.
            item.trusted = source.trusted ? *source.trusted : ZVTKRYUtility::isSelfSigned(item.certificate);
            hasDefault |= item.isDefault;
            d_keyCertItems.push_back(item);
        }
    }
    if (!hasDefault && !d_keyCertItems.empty())
        d_keyCertItems.front().isDefault = true;
    d_blobs = std::move(contents.blobs);

    ZVTTrace& tracer = *ZVTTrace::s_defaultTracePtr;
    for (std::size_t i = 0; i < used.size(); ++i) {
        if (!used[i] && tracer.wants(0x40, 2))
            tracer.write(__FILE__, __LINE__, 0x40, 2, "Left out a private key without a certificate: " + contents.keys[i].label);
    }
}

std::optional<ZVTBuffer> ZVTDataStore::getExtensionBlob(const ZVTString& label, std::string_view oid) const {
    for (const Blob& blob : d_blobs) {
        if (blob.label == label && blob.oid == oid)
            return blob.content;
    }
    return std::nullopt;
}

std::optional<ZVTASNx509Extension> ZVTUtility::FindInitialPolicyCert(const ZVTDataStore& store, const ZVTString& policySet) {
    const auto search = [&](const auto& items) -> std::optional<ZVTASNx509Extension> {
        for (const auto& item : items) {
            if (item.label != policySet)
                continue;
            if (const ZVTASNx509Extension* policies =
                    ZVTASNUtility::getExtension(item.certificate.extensions(), ZVTASNOID::VALUE_CertificatePolicies))
                return *policies;
        }
        return std::nullopt;
    };
    const auto found = search(store.getCertItems());
    return found ? found : search(store.getKeyCertItems());
}
