/*
 * Turns a cipher kind and a master key into working protection for both directions.
 * SelectV2CipherSpec looks the kind up and fills the pending cipher spec, which has to happen
 * before ProduceKeys, because the key size and the block size come from there. ProduceKeys hashes
 * the session's master key into two keys and installs one for reading and one for writing.
 * makeCertificateProof uses the same two keys later, so it works only after ProduceKeys.
 */
#include "sslv2/keys.h"

#include <algorithm>

#include "codec/codes.h"
#include "handshake/hello.h"
#include "record/codes.h"
#include "record/keys.h"
#include "record/krycontext.h"

namespace {

// keySize is the whole key, also for the export kinds, where only a part of it is secret. A
// blockSize of 0 marks a stream cipher, which also has no IV.
struct CipherKind {
    std::uint32_t code;
    CipherSpec::CipherAlg cipher;
    CipherSpec::StrengthKind strength;
    std::uint32_t keySize, blockSize;
};

// clang-format off
constexpr CipherKind cipherKinds[] = {
    {0x010080, CipherSpec::RC4,  CipherSpec::full,     16, 0},
    {0x020080, CipherSpec::RC4,  CipherSpec::export40, 16, 0},
    {0x030080, CipherSpec::RC2,  CipherSpec::full,     16, 8},
    {0x040080, CipherSpec::RC2,  CipherSpec::export40, 16, 8},
    {0x060040, CipherSpec::DES,  CipherSpec::full,      8, 8},
    {0x0700C0, CipherSpec::TDEA, CipherSpec::full,     24, 8},
};
// clang-format on

// MD5 of master key, a digit counting from '0', challenge and connection ID, repeated until there is enough for two keys.
ZVTBuffer makeKeyMaterial(const SSLHandle& shp, ZVTASNCBuffer challenge, ZVTASNCBuffer connectionId) {
    const unsigned keySize = shp.pendingCipherSpec.Key_Size;
    const auto md5 = getAlgorithmFactory(shp).make_MD5_DigestAlgorithm();
    ZVTBuffer material = SSLSessionData::secret();
    // Two keys of 8, 16 or 24 bytes need 16, 32 or 48 bytes, which is one, two or three whole MD5
    // results. A key size for which this is no multiple of 16 would let the last finish write past
    // the end.
    material.resize(2 * keySize);
    char digit = '0';
    for (unsigned done = 0; done < material.getLength(); done += md5->getLength(), ++digit) {
        md5->update(ZVTASNCBuffer(shp.session->masterSecret).sub(0, keySize));
        md5->update({&digit, 1});
        md5->update(challenge);
        md5->update(connectionId);
        md5->finish(material.getValue() + done);
    }
    return material;
}

void installKey(SSLHandle& shp, Direction& direction, bool byClient, KRYContext::Use use) {
    const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(shp);
    // Copied first, because the protection below is built from the direction's own spec.
    direction.cipherSpec = shp.pendingCipherSpec;
    direction.protection = std::make_shared<KRYContext>(direction.cipherSpec, shp.keyMaterial, byClient, use, factory);
    direction.macContext = factory.make_MD5_DigestAlgorithm();
    direction.macSecret = byClient ? shp.keyMaterial.clientKey : shp.keyMaterial.serverKey;  // cipher and MAC use the same key
}

}  // namespace

void SelectV2CipherSpec(SSLHandle& shp, std::uint32_t kind) {
    const CipherKind* const row = std::ranges::find(cipherKinds, kind, &CipherKind::code);
    // The search comes before any change, so an unknown kind leaves the pending spec and the
    // session as they were.
    if (row == std::end(cipherKinds))
        throwRecord(Code::unknown, shp.isServer ? "Server--Cipher spec mismatch" : "Client--Cipher spec mismatch");
    CipherSpec& spec = shp.pendingCipherSpec;
    spec.Cipher_Alg = row->cipher;
    spec.Cipher_Type = row->blockSize != 0 ? CipherSpec::block : CipherSpec::stream;
    spec.Strength = row->strength;
    spec.Key_Size = row->keySize;
    spec.IV_Size = spec.Block_Size = row->blockSize;
    shp.negotiatedCipher = kind;
    setSessionSuite(*shp.session, kind);
}

unsigned getClearKeyLength(const CipherSpec& spec) {
    constexpr unsigned secretForExport = 5;
    // With a 16-byte export key, 16 - 5 = 11 bytes are sent in the clear.
    return spec.Strength == CipherSpec::export40 ? spec.Key_Size - secretForExport : 0;
}

void ProduceKeys(SSLHandle& shp, ZVTASNCBuffer challenge, ZVTASNCBuffer connectionId) {
    const ZVTBuffer material = makeKeyMaterial(shp, challenge, connectionId);
    KeyMaterial& keys = shp.keyMaterial;
    keys.keyLength = shp.pendingCipherSpec.Key_Size;
    // The server's key is the first half of the material and the client's is the second. Both
    // sides have to split it alike.
    keys.serverKey.assign(keys.keyLength, material.getValue());
    keys.clientKey.assign(keys.keyLength, material.getValue() + keys.keyLength);
    keys.serverIV = keys.clientIV = shp.session->keyArg;
    // Each side reads with the other's key: a server opens with the client's key and seals with
    // its own.
    installKey(shp, shp.read, shp.isServer, KRYContext::opens);
    installKey(shp, shp.write, !shp.isServer, KRYContext::seals);
}

ZVTBuffer makeCertificateProof(const SSLHandle& shp, ZVTASNCBuffer certificateChallenge, ZVTASNCBuffer serverCertificate) {
    ZVTBuffer proof = SSLSessionData::secret();
    // The signature covers these bytes in this order, so signer and verifier have to build them
    // identically.
    proof.append(shp.keyMaterial.serverKey);
    proof.append(shp.keyMaterial.clientKey);
    proof.append(certificateChallenge);
    proof.append(serverCertificate);
    return proof;
}
