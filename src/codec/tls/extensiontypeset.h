#pragma once

#include <bitset>

// The extension types in a block. A hello can contain 16,000 extensions: to find repeated ones by searching the list for each would take too long.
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
