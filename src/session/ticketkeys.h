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
ZVTBuffer ssl_GenerateTicketKey(const ZVTKRYAlgorithmFactory* factory = nullptr);      // 64 random bytes, marked sensitive

// The keys with which an environment seals its tickets, for all protocol versions. A key is replaced when the application sets another one, or when a
// ticket is sealed after the key has expired: there is no timer. The previous key is kept, so a ticket can be opened until its key has been replaced
// twice, or has long expired.
struct TicketKeys {
    static constexpr unsigned keySize = 64;

    ZVTMutex keyLock;  // guards all fields below; held only while they are read or changed

    ZVTBuffer keyName;  // marks the tickets of all these keys; rotations do not change it
    ZVTBuffer key;      // bytes 0 to 31 encrypt, 32 to 63 authenticate; TLS 1.3 uses only the first 32. Empty: created when needed
    ZVTBuffer previousKey;
    bool keySetByApplication = false;
    std::int64_t keyExpiry = 0;           // time of the next rotation, by the steady time
    std::int64_t replacedAt = 0;          // time of the latest rotation
    std::int32_t keyLifetime = 300;       // seconds
    ZVTString keyLabel;                   // the own RSA key for which ticket keys are encrypted when the application sets or reads them
    zvtsslDissector_96Bits nonceCounter;  // TLS 1.3 ticket nonces; counted up before each use
    std::uint64_t nonceProcess = 0;       // the process that counts; forked copies share the key, so each starts at a random nonce

    // A copy for use without the lock.
    struct Keys {
        ZVTBuffer name, key, previousKey;  // a key of the wrong length is left out
        std::int32_t lifetime = 0;
        bool expired = false;  // the key's time ended more than two lifetimes ago: its tickets are no longer opened

        static ZVTKRYKey cipherKey(const ZVTBuffer& key);  // AES-256
        static ZVTASNCBuffer macKey(const ZVTBuffer& key) { return ZVTASNCBuffer(key).sub(32, 32); }

        // Tries the current key, then the previous one; `open` returns whether the ticket could be opened.
        template <class Open>
        bool tryEach(Open open) const {
            return (!key.empty() && open(key)) || (!previousKey.empty() && (tracePreviousKey(), open(previousKey)));
        }

    private:
        static void tracePreviousKey();
    };

    TicketKeys();

    // Creates what is missing, and replaces an expired key by a random one. If the application has ever set a key, returns nothing at each such
    // replacement: that connection gets no ticket, and the next ones get theirs under the new key. `nameLength` applies only to a new name.
    std::optional<Keys> forSealing(unsigned nameLength, const ZVTKRYAlgorithmFactory* factory = nullptr);
    Keys forOpening();
    void dropExpired();  // removes keys whose tickets are already refused

    std::int32_t getLifetime();

    void install(const ZVTBuffer& newKey);  // sets a key of the application; the old key becomes the previous one

    // The nonce of the next TLS 1.3 ticket. It is also the IV for sealing, so no nonce is used twice; the first one of each process is random.
    zvtsslDissector_96Bits nextNonce(const ZVTKRYAlgorithmFactory* factory = nullptr);
};
