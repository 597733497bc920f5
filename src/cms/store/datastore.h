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
    ZVTString label;  // several items may have the same
    bool trusted = false, isDefault = false;
    ZVTASNx509Certificate certificate;
};
using ZVTCertItem = ZVTStoreItem;
struct ZVTKeyCertItem : ZVTStoreItem {
    ZVTKRYKey privateKey;
};

// Keys and certificates from one file. A store is read completely by its constructor and never changes afterwards, so it needs no lock.
class ZVTDataStore {
public:
    virtual ~ZVTDataStore() = default;
    virtual ZVTString getClassName() const = 0;
    const std::vector<ZVTCertItem>& getCertItems() const { return d_certItems; }           // certificates without a key, in file order
    const std::vector<ZVTKeyCertItem>& getKeyCertItems() const { return d_keyCertItems; }  // certificates with their keys, in file order
    // Other contents of a keyring: DH or DSA parameters, and pre-shared keys. The identifiers are ZVTASNOID::VALUE_ZVT_...
    std::optional<ZVTBuffer> getExtensionBlob(const ZVTString& label, std::string_view oid) const;

protected:
    ZVTDataStore();
    struct Contents;  // the contents of a file, before keys are matched with certificates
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

// A PEM keyring, as written by "openssl pkcs12 -in keys.p12 -out keys.pem". With strong set, unencrypted private keys are refused.
class ZVTDBDataStore final : public ZVTDataStore {
public:
    ZVTDBDataStore(const ZVTString& fileName, const ZVTPasswordEncryptor& password, bool strong = false);
    ZVTDBDataStore(ZVTASNCBuffer text, const ZVTPasswordEncryptor& password, bool strong = false);  // `text` is the keyring itself
    ZVTString getClassName() const override { return "ZVTDBDataStore"; }
};

// A PKCS#12 file. With strong set, unencrypted private keys are refused.
class ZVTP12DataStore final : public ZVTDataStore {
public:
    ZVTP12DataStore(const ZVTString& fileName, const ZVTPasswordEncryptor& password, bool strong = false);
    ZVTString getClassName() const override { return "ZVTP12DataStore"; }
};

namespace ZVTUtility {
// The first line contains the password. Throws unsafeFile unless the file belongs to the caller or to root, only its owner may write to it, and
// nobody outside its group may read it.
ZVTPasswordEncryptor readStashFile(const ZVTString& fileName);
// Returns the certificatePolicies extension of the item with that label.
std::optional<ZVTASNx509Extension> FindInitialPolicyCert(const ZVTDataStore& store, const ZVTString& policySet);
}  // namespace ZVTUtility
