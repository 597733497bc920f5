#pragma once

#include "cms/store/datastore.h"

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
