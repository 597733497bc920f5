#pragma once

#include <cstdint>
#include <optional>

#include "cms/base/buffer.h"
#include "cms/base/mutex.h"
#include "cms/base/text.h"
#include "cms/crypto/key.h"
#include "codec/stream/fields.h"

class ZVTKRYAlgorithmFactory;

ZVTBuffer ssl_GenerateTicketKeyName(const ZVTKRYAlgorithmFactory* factory = nullptr);  // 16 random bytes
ZVTBuffer ssl_GenerateTicketKey(const ZVTKRYAlgorithmFactory* factory = nullptr);      // 64 random bytes, marked

// What an environment seals its tickets with, for all protocol versions. Only sealing makes and rotates keys: no timer runs. Two
// generations are kept, so a ticket opens until the key after the next one is made.
struct TicketKeys {
    static constexpr unsigned keySize = 64;

    ZVTMutex keyLock;  // guards all fields below, and is held for no longer than they are read or changed

    ZVTBuffer keyName;  // tells the receiver which key sealed a ticket
    ZVTBuffer key;      // bytes 0 to 31 encrypt, 32 to 63 authenticate; TLS 1.3 uses the first 32 alone. Empty: made when needed
    ZVTBuffer previousKey;
    bool keySetByApplication = false;
    std::int64_t keyExpiry = 0;           // when the next rotation is due, by the steady time
    std::int64_t replacedAt = 0;          // when the latest one was
    std::int32_t keyLifetime = 300;       // seconds
    ZVTString keyLabel;                   // key that wraps `key` when the application reads it
    zvtsslDissector_96Bits nonceCounter;  // TLS 1.3 ticket nonces; counted up before each use
    std::uint64_t nonceProcess = 0;       // the process that counts; its copies share the key, so each of them begins anew

    // A copy to work with outside the lock.
    struct Keys {
        ZVTBuffer name, key, previousKey;  // a key of a wrong length is left out, as if there were none
        std::int32_t lifetime = 0;
        bool expired = false;  // more than two life times ago: tickets are no longer opened

        static ZVTKRYKey cipherKey(const ZVTBuffer& key);  // AES-256
        static ZVTASNCBuffer macKey(const ZVTBuffer& key) { return ZVTASNCBuffer(key).sub(32, 32); }

        // Tries the current key, then the previous one; `open` answers whether the ticket opened.
        template <class Open>
        bool tryEach(Open open) const {
            return (!key.empty() && open(key)) || (!previousKey.empty() && (tracePreviousKey(), open(previousKey)));
        }

    private:
        static void tracePreviousKey();
    };

    TicketKeys();

    // Makes what is missing and replaces an expired key. Answers nothing when a key of the application has just expired: that connection
    // gets no ticket, the next ones get theirs under the random key that follows. `nameLength` counts for a new name alone.
    std::optional<Keys> forSealing(unsigned nameLength, const ZVTKRYAlgorithmFactory* factory = nullptr);
    Keys forOpening();
    void dropExpired();  // keys whose tickets are refused by now

    std::int32_t getLifetime();

    void install(const ZVTBuffer& newKey);  // a key of the application; the old one becomes the previous one

    // The nonce of the next TLS 1.3 ticket. It is the IV of the sealing too, so none comes twice; the first one of each process is random.
    zvtsslDissector_96Bits nextNonce(const ZVTKRYAlgorithmFactory* factory = nullptr);
};
