#pragma once

#include <cstdint>
#include <initializer_list>

#include "cms/store/datastore.h"

typedef struct X509_algor_st X509_ALGOR;
typedef struct asn1_string_st ASN1_INTEGER;

// What the file readers pass to the store, in file order.
struct ZVTDataStore::Contents {
    struct Attributes {
        ZVTString label;
        std::optional<bool> trusted, isDefault;
    };
    struct Certificate : Attributes {
        ZVTASNx509Certificate certificate;
    };
    struct Key : Attributes {
        ZVTKRYKey key;
    };
    std::vector<Certificate> certificates;
    std::vector<Key> keys;
    std::vector<Blob> blobs;
};

// Returns the whole file, marked sensitive. Throws fileNotFound if it is missing or unreadable, fileIO if reading fails, badFormat if it is too long.
ZVTBuffer zvtReadKeyFile(const ZVTString& fileName);

// Call this if a password has not worked: throws badFormat if libcrypto lacks the cipher. Old ciphers are in its legacy provider, which may be
// missing.
void zvtDemandCipher(const X509_ALGOR* scheme);  // accepts null

// A key file determines how much work its password takes, separately for each key, each encrypted part and the MAC. This class limits the work for
// each of them, and the total.
class ZVTPasswordWork {
public:
    void begin(const X509_ALGOR* scheme);                            // throws badFormat if it would take too long; accepts null
    void begin(std::initializer_list<const ASN1_INTEGER*> factors);  // the number of rounds is the product

private:
    std::uint64_t d_rounds = 0;

    void derive(const X509_ALGOR* derivation);
};
