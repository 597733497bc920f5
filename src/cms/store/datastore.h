#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "cms/asn1/certificate.h"
#include "cms/crypto/key.h"
#include "cms/crypto/secrets.h"

struct ZVTStoreItem {
    ZVTString label;  // may repeat
    bool trusted = false, isDefault = false;
    ZVTASNx509Certificate certificate;
};
using ZVTCertItem = ZVTStoreItem;
struct ZVTKeyCertItem : ZVTStoreItem {
    ZVTKRYKey privateKey;
};

// Keys and certificates out of one file. A store is read whole at construction and never changes afterwards, so it needs no lock.
class ZVTDataStore {
public:
    virtual ~ZVTDataStore() = default;
    virtual ZVTString getClassName() const = 0;
    const std::vector<ZVTCertItem>& getCertItems() const { return d_certItems; }           // certificates without a key, in file order
    const std::vector<ZVTKeyCertItem>& getKeyCertItems() const { return d_keyCertItems; }  // in file order
    // What a keyring holds besides keys and certificates: DH or DSA parameters, pre-shared keys. The identifiers are ZVTASNOID::VALUE_ZVT_...
    std::optional<ZVTBuffer> getExtensionBlob(const ZVTString& label, std::string_view oid) const;

protected:
    ZVTDataStore();
    struct Contents;  // what a file holds, before keys and certificates have found each other
    void take(Contents&& contents);

private:
    struct Blob {
        ZVTString label;
        std::string_view oid;
        ZVTBuffer content;
    };
    std::vector<ZVTCertItem> d_certItems;
    std::vector<ZVTKeyCertItem> d_keyCertItems;
    std::vector<Blob> d_blobs;
};

// A PEM keyring, as "openssl pkcs12 -in keys.p12 -out keys.pem" writes it. With strong set, a private key in the clear is refused.
class ZVTDBDataStore final : public ZVTDataStore {
public:
    ZVTDBDataStore(const ZVTString& fileName, const ZVTPasswordEncryptor& password, bool strong = false);
    ZVTDBDataStore(ZVTASNCBuffer text, const ZVTPasswordEncryptor& password, bool strong = false);  // the keyring itself
    ZVTString getClassName() const override { return "ZVTDBDataStore"; }
};

// With strong set, a private key in the clear is refused.
class ZVTP12DataStore final : public ZVTDataStore {
public:
    ZVTP12DataStore(const ZVTString& fileName, const ZVTPasswordEncryptor& password, bool strong = false);
    ZVTString getClassName() const override { return "ZVTP12DataStore"; }
};

namespace ZVTUtility {
// The password stands on the first line. The file must belong to the caller or to root, and be closed to others, else unsafeFile.
ZVTPasswordEncryptor readStashFile(const ZVTString& fileName);
// The certificatePolicies extension of the item labelled so.
std::optional<ZVTASNx509Extension> FindInitialPolicyCert(const ZVTDataStore& store, const ZVTString& policySet);
}  // namespace ZVTUtility
