#pragma once

#include <bitset>

// The types that occur in a block of extensions. A hello has room for 16,000 of them: too many to search the list once for each.
class ExtensionTypeSet {
public:
    bool contains(unsigned type) const { return d_types.test(type); }
    bool insert(unsigned type) {  // false: it was there already
        const bool isNew = !contains(type);
        d_types.set(type);
        return isNew;
    }

private:
    std::bitset<1 << 16> d_types;
};
