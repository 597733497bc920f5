#pragma once

#include "cms/base/buffer.h"

// Holds a password during the lifetime of an object, encrypted with a key that this process generates for itself.
class ZVTPasswordEncryptor {
public:
    ZVTPasswordEncryptor() = default;  // holds none
    explicit ZVTPasswordEncryptor(ZVTASNCBuffer password);
    void setPassword(ZVTASNCBuffer password);  // an empty password counts as one
    ZVTBuffer getPassword() const;             // marked as sensitive; empty if there is none
    bool hasPassword() const { return !d_sealed.empty(); }
    void clear();  // removes the password and wipes its data

private:
    ZVTBuffer d_sealed;  // nonce, ciphertext, tag; empty if there is no password
};

// Seals data that leaves the process: AES-256-GCM with SHA-256(key), preceded by a new nonce. Any process that has the key can open it.
class ZVTMemoryEncryptor {
public:
    ZVTMemoryEncryptor() = default;  // without a key: both calls throw badKey
    explicit ZVTMemoryEncryptor(ZVTASNCBuffer key);
    ZVTBuffer encrypt(ZVTASNCBuffer data) const;
    ZVTBuffer decrypt(ZVTASNCBuffer data) const;  // throws badPadding for a wrong key

private:
    ZVTBuffer d_key;
};
