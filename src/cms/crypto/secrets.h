#pragma once

#include "cms/base/buffer.h"

// Holds a password for as long as an object lives, enciphered under a key that this process makes for itself.
class ZVTPasswordEncryptor {
public:
    ZVTPasswordEncryptor() = default;  // holds none
    explicit ZVTPasswordEncryptor(ZVTASNCBuffer password);
    void setPassword(ZVTASNCBuffer password);  // an empty password is a password
    ZVTBuffer getPassword() const;             // marked; empty when none is held
    bool hasPassword() const { return !d_sealed.empty(); }
    void clear();  // holds none, and nothing is left

private:
    ZVTBuffer d_sealed;  // nonce, ciphertext, tag; empty when none is held
};

// Seals what leaves the process: AES-256-GCM under SHA-256(key), with a fresh nonce in front. The same key opens it in every process.
class ZVTMemoryEncryptor {
public:
    ZVTMemoryEncryptor() = default;  // without a key: both calls throw badKey
    explicit ZVTMemoryEncryptor(ZVTASNCBuffer key);
    ZVTBuffer encrypt(ZVTASNCBuffer data) const;
    ZVTBuffer decrypt(ZVTASNCBuffer data) const;  // badPadding under a wrong key

private:
    ZVTBuffer d_key;
};
