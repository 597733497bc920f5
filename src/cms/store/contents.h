#pragma once

#include <cstdint>
#include <initializer_list>

#include "cms/store/datastore.h"

typedef struct X509_algor_st X509_ALGOR;
typedef struct asn1_string_st ASN1_INTEGER;

// What the readers of files hand to the store, in file order.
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

// The whole file, marked sensitive. fileNotFound when it is missing or unreadable, fileIO when reading fails.
ZVTBuffer zvtReadKeyFile(const ZVTString& fileName);

// For what a password did not open: throws badFormat when libcrypto lacks the cipher. Old ones are in its legacy provider, which may be missing.
void zvtDemandCipher(const X509_ALGOR* scheme);  // null passes

// Whoever writes a key file chooses how long its password is worked on, once for each key and more. All of that together has an end.
class ZVTPasswordWork {
public:
    void begin(const X509_ALGOR* scheme);                            // throws badFormat when it would take too long; null passes
    void begin(std::initializer_list<const ASN1_INTEGER*> factors);  // so many rounds

private:
    std::uint64_t d_rounds = 0;

    void derive(const X509_ALGOR* derivation);
};
