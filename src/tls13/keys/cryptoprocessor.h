#pragma once

#include "codec/tls/hellorandom.h"
#include "tls13/keys/keyschedule.h"
#include "tls13/records/recordcipher.h"

class SSLHandle;
class tls13ProtocolProcessor;

// A record as passed to the layers above: decrypted, with its real type.
struct tls13PlainRecord {
    std::uint8_t type = 0;
    std::span<std::uint8_t> content;  // in the connection's read buffer or in `room`; valid until the next read

    operator ZVTASNCBuffer() const { return {content.data(), static_cast<unsigned>(content.size())}; }
};

// The cryptography of one TLS 1.3 connection, for one cipher suite. Another suite needs another object, with new secrets and key levels. So never
// keep a reference across a hello.
class tls13CryptoProcessor {
public:
    enum KeyLevel : int { clear = 0, handshake = 1, application = 2 };

    // Throws Code::wrongState if it is no TLS 1.3 suite.
    tls13CryptoProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine, std::uint32_t suite);
    tls13CryptoProcessor(const tls13CryptoProcessor&) = delete;
    tls13CryptoProcessor& operator=(const tls13CryptoProcessor&) = delete;

    tls13CipherSuite cipherSuite;
    const ZVTKRYAlgorithmFactory* const algorithmFactory;
    tls13CryptoKeySchedule keySchedule;
    tls13RandomMASH randomMASH;

    // Selects another suite with the same hash, and keeps the secrets: a server may resume that way.
    void decodeCipherSuite(std::uint32_t suite);

    // Keys. `isServer` is the role of this side, even for reading. Level 1 is handshake, 2 application; missing secrets are derived. If received
    // bytes are still waiting when the read keys change, unexpected_message is sent.
    void advanceReadKeys(bool isServer, int level);   // passing the current level installs its keys again
    void advanceWriteKeys(bool isServer, int level);  // the level must increase
    void keyUpdate(bool write);                       // the next application traffic secret of one direction
    int getReadKeyLevel() const { return d_readKeyLevel; }
    int getWriteKeyLevel() const { return d_writeKeyLevel; }

    // Records. `encrypt` writes the whole record into `record`, including its header; `decrypt` opens the body in place. Both increment the sequence
    // number, except for a ChangeCipherSpec. Application data that fits into `room` may be decrypted there.
    void encrypt(std::uint8_t type, ZVTASNCBuffer content, std::uint64_t& sequence, ZVTFastBuffer& record);
    [[nodiscard]] bool decrypt(tls13PlainRecord& record, std::uint64_t& sequence, std::span<std::uint8_t> room = {});  // false if it cannot be opened

    // Values of messages
    ZVTBuffer transcriptHash(ZVTASNCBuffer messages) const;
    ZVTBuffer finishedVerify() const;                                     // for the Finished that this side sends
    ZVTBuffer finishedVerifyDecode() const;                               // expected in the peer's Finished: compare it with equalInConstantTime
    ZVTBuffer certificateVerifyEncode(ZVTASNCBuffer besides = {}) const;  // the data that this side signs: the transcript, then `besides`
    ZVTBuffer certificateVerifyDecode(ZVTASNCBuffer besides = {}) const;  // the data that the peer has signed
    ZVTBuffer binderFinishedKey() const;

    // Signatures, by SignatureScheme code. The own key is the connection's localKeyRecord, the peer's key its peerPublicKey.
    ZVTBuffer signData(ZVTASNCBuffer data, std::uint32_t scheme);
    [[nodiscard]] bool verifySignature(std::uint32_t scheme, ZVTASNCBuffer signature, ZVTASNCBuffer data);

    // Binders of a ClientHello whose last extension is pre_shared_key. They need makeEarlySecrets with the ticket's key. With `verify`, binderVerify
    // returns whether the binder of one identity is correct; otherwise it writes the binder into the message.
    bool binderVerify(TLSV13Handshake& message, unsigned index, bool verify);
    void bindersEncode(TLSV13Handshake& message);  // all of them; placeholders of the final length must be in place

    ZVTBuffer genPublicRandomBytes(unsigned count);  // for data that is sent in the clear
    void genHelloRandom(TLSV13Random& random);       // marked if, and only if, the post-quantum mode is switched on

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
