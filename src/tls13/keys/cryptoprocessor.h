#pragma once

#include "codec/tls/hellorandom.h"
#include "tls13/keys/keyschedule.h"
#include "tls13/records/recordcipher.h"

class SSLHandle;
class tls13ProtocolProcessor;

// A record as the layers above see it: decrypted, with its real type.
struct tls13PlainRecord {
    std::uint8_t type = 0;
    std::span<std::uint8_t> content;  // inside the connection's read buffer, or the room that was offered: good until the next read

    operator ZVTASNCBuffer() const { return {content.data(), static_cast<unsigned>(content.size())}; }
};

// The cryptography of one TLS 1.3 connection, for one cipher suite. Another suite means another object, with fresh secrets and key levels:
// never keep a reference across a hello.
class tls13CryptoProcessor {
public:
    enum KeyLevel : int { clear = 0, handshake = 1, application = 2 };

    // Throws Code::wrongState for what is no TLS 1.3 suite.
    tls13CryptoProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine, std::uint32_t suite);
    tls13CryptoProcessor(const tls13CryptoProcessor&) = delete;
    tls13CryptoProcessor& operator=(const tls13CryptoProcessor&) = delete;

    tls13CipherSuite cipherSuite;
    const ZVTKRYAlgorithmFactory* const algorithmFactory;
    tls13CryptoKeySchedule keySchedule;
    tls13RandomMASH randomMASH;

    // Another suite of the same hash under the secrets that exist: a server may resume so.
    void decodeCipherSuite(std::uint32_t suite);

    // Keys. `isServer` is the connection's own role, also for reading. Level 1 handshake, 2 application; secrets are derived when they are missing.
    // No byte that was received earlier may wait behind a change of read keys: that draws unexpected_message.
    void advanceReadKeys(bool isServer, int level);   // the present level again installs its keys anew
    void advanceWriteKeys(bool isServer, int level);  // the level has to grow
    void keyUpdate(bool write);                       // the next application traffic secret of one direction
    int getReadKeyLevel() const { return d_readKeyLevel; }
    int getWriteKeyLevel() const { return d_writeKeyLevel; }

    // Records. `encrypt` puts the whole record, header included, into `record`; `decrypt` opens the body in place. Both count the sequence number,
    // but not for a ChangeCipherSpec. Application data that fit into `room` may be opened there.
    void encrypt(std::uint8_t type, ZVTASNCBuffer content, std::uint64_t& sequence, ZVTFastBuffer& record);
    [[nodiscard]] bool decrypt(tls13PlainRecord& record, std::uint64_t& sequence, std::span<std::uint8_t> room = {});  // false: it does not open

    // Values of messages
    ZVTBuffer transcriptHash(ZVTASNCBuffer messages) const;
    ZVTBuffer finishedVerify() const;                                     // of the Finished that this side sends
    ZVTBuffer finishedVerifyDecode() const;                               // that the peer's Finished has to bear: compare with equalInConstantTime
    ZVTBuffer certificateVerifyEncode(ZVTASNCBuffer besides = {}) const;  // content that this side signs: over the transcript, then `besides`
    ZVTBuffer certificateVerifyDecode(ZVTASNCBuffer besides = {}) const;  // content that the peer signed
    ZVTBuffer binderFinishedKey() const;

    // Signatures, by SignatureScheme code. The own key is the connection's localKeyRecord, the peer's key its peerPublicKey.
    ZVTBuffer signData(ZVTASNCBuffer data, std::uint32_t scheme);
    [[nodiscard]] bool verifySignature(std::uint32_t scheme, ZVTASNCBuffer signature, ZVTASNCBuffer data);

    // Binders of a ClientHello whose last extension is pre_shared_key. They need makeEarlySecrets with the ticket's key.
    // binderVerify with `verify` tells whether the binder of one identity is right; without, it writes it into the message.
    bool binderVerify(TLSV13Handshake& message, unsigned index, bool verify);
    void bindersEncode(TLSV13Handshake& message);  // all of them, over placeholders of the final length

    ZVTBuffer genPublicRandomBytes(unsigned count);  // for what goes out in the clear
    void genHelloRandom(TLSV13Random& random);       // bears the mark if, and only if, this side is in the post-quantum mode

private:
    tls13ProtocolProcessor* d_owner;
    SSLHandle* d_engine;
    tls13KRY d_cipher;
    int d_readKeyLevel = clear, d_writeKeyLevel = clear;

    void deriveStage(int level);
    void installKeys(bool write, bool server);
    ZVTBuffer finishedKey(ZVTASNCBuffer baseSecret) const;
    ZVTBuffer finishedValue(bool server) const;
    ZVTBuffer certificateVerifyContent(bool server, ZVTASNCBuffer besides) const;
};
