#include "cms/store/datastore.h"

#include <openssl/core_names.h>
#include <openssl/evp.h>

#include <map>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/memory.h"
#include "cms/base/trace.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/utility.h"
#include "cms/store/contents.h"

namespace {
ZVTString commonName(const ZVTASNx509Certificate& certificate) {
    return ZVTASNUtility::parseRFC2253String(ZVTASNUtility::getRFC2253String(certificate.subject()), "CN=");
}

// If the type of a certificate's key is unknown, no private key belongs to it.
bool belongTogether(const ZVTKRYKey& publicKey, const ZVTKRYKey& privateKey) {
    return publicKey.getHandle() != nullptr && ZVTKRYUtility::checkKeyPair({publicKey, privateKey});
}

// Returns a number that a private key shares with its public key, and with hardly any other key. Empty for kinds of keys without such a number.
ZVTBuffer getMark(const ZVTKRYKey& key) {
    const ZVTErrorQueueGuard guard;
    ZVTBuffer mark;
    for (const char* const name : {OSSL_PKEY_PARAM_RSA_N, OSSL_PKEY_PARAM_EC_PUB_X}) {
        BIGNUM* number = nullptr;
        if (!mark.empty() || key.getHandle() == nullptr || EVP_PKEY_get_bn_param(key.getHandle(), name, &number) != 1)
            continue;
        const ZVTOwned<BIGNUM, BN_free> owned(number);
        mark.resize(static_cast<unsigned>(BN_num_bytes(number)));
        BN_bn2bin(number, mark.getValue());
    }
    return mark;
}

// A store may contain thousands of keys, so not every key is compared with every certificate.
template <class Keys>
class KeySearch {
public:
    explicit KeySearch(const Keys& keys) : d_keys(keys) {
        for (std::size_t i = 0; i < keys.size(); ++i)
            d_places.emplace(getMark(keys[i].key), i);
    }
    // Finds the first key that belongs to the certificate.
    std::optional<std::size_t> find(const ZVTKRYKey& publicKey) const {
        const ZVTBuffer mark = getMark(publicKey);
        const auto all = std::pair(d_places.begin(), d_places.end());
        for (const auto& [begin, end] : {mark.empty() ? all : d_places.equal_range(mark), d_places.equal_range(ZVTBuffer())}) {
            for (auto place = begin; place != end; ++place) {
                if (belongTogether(publicKey, d_keys[place->second].key))
                    return place->second;
            }
        }
        return std::nullopt;
    }

private:
    const Keys& d_keys;
    std::multimap<ZVTBuffer, std::size_t> d_places;  // by getMark; keys with equal marks are in file order
};
}  // namespace

// Many old key files need ciphers of the legacy provider, and an earlier attempt to load it may have failed.
ZVTDataStore::ZVTDataStore() {
    retryOldCiphers();
}

// A key belongs to the certificate with the same public key, wherever they are in the file.
void ZVTDataStore::take(Contents&& contents) {
    std::vector<bool> used(contents.keys.size());
    bool hasDefault = false;
    const KeySearch search(contents.keys);
    for (Contents::Certificate& source : contents.certificates) {
        ZVTKeyCertItem item;
        item.certificate = source.certificate;
        item.label = source.label;
        const ZVTKRYKey publicKey(source.certificate.subjectPublicKeyInfo());
        if (const auto place = zvtTryTwice([&] { return search.find(publicKey); })) {
            const Contents::Key& key = contents.keys[*place];
            used[*place] = true;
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
            // A certificate with a private key is a trust anchor only if the file says so, or if the file says nothing and the certificate is
            // self-signed.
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
