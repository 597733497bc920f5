// The hooks of the post-quantum mode, with a toy in place of the KEM that no provider offers yet.

#include "tls13/crypto_pair.h"

namespace {

ZVTKRYKey wrap(ZVTASNCBuffer bytes) {
    return {ZVTKRYKey::publicKey, ZVTKRYKey::KEM, ZVTKRYKey::rawKEM, bytes};
}

// The "ciphertext" is the secret, behind the public key that it was made for.
class ToyKEM : public ZVTKRYKEMAlgorithm {
public:
    ZVTKRYKey getPublicKey() override { return wrap(text("public key")); }
    ZVTBuffer encapsulate(const ZVTKRYKey& peerKey) override {
        d_secret = ZVTBuffer(text("a secret of the KEM"));
        ZVTBuffer ciphertext = peerKey.getKeyBlob();
        ciphertext.append(ZVTASNCBuffer(d_secret));
        return ciphertext;
    }
    void decapsulate(ZVTASNCBuffer ciphertext) override { d_secret = ZVTBuffer(ciphertext.sub(10, ciphertext.getLength() - 10)); }
    ZVTKRYKey getSharedSecret() const override { return wrap(d_secret); }

private:
    ZVTBuffer d_secret;
};
class ToyCrypto : public tls13KyberCrypto {
public:
    ToyCrypto() : tls13KyberCrypto(nullptr) {}

private:
    std::unique_ptr<ZVTKRYKEMAlgorithm> makeKEM() const override { return std::make_unique<ToyKEM>(); }
};

}  // namespace

TEST(Tls13PostQuantum, SealedSharesOpenOnTheOtherSideAlone) {
    Pair pair;
    ToyCrypto client, server;
    EXPECT_EQ(errorOf([&] { return client.getSharedSecret(); }), -21);
    EXPECT_EQ(errorOf([&] { client.decapsulate(text("x")); }), -21);
    server.encapsulate(client.generateKeyPair());
    client.decapsulate(server.ciphertext);

    tls13CryptoPQCKeySchedule &clientKeys = pair.client.processor->d_pqcCryptoProcessor->keySchedule,
                              &serverKeys = pair.server.processor->d_pqcCryptoProcessor->keySchedule;
    EXPECT_EQ(errorOf([&] { clientKeys.makeHandshakeSecrets(); }), -21);
    clientKeys.sharedSecret = client.getSharedSecret();
    serverKeys.sharedSecret = server.getSharedSecret();
    pair.record(makeMessage(1, text("what stands in front of the second hello")));
    TLSV13Handshake second = makeMessage(1, text("second hello"));
    pair.server.records().transcript.add(second);  // the server has it already
    clientKeys.makeHandshakeSecrets();
    serverKeys.makeHandshakeSecrets();

    const ZVTBuffer share(text("a key share")), sealed = clientKeys.seal(share);
    EXPECT_TRUE(serverKeys.open(sealed) == share);
    EXPECT_TRUE(clientKeys.open(serverKeys.seal(share)) == share);
    EXPECT_EQ(errorOf([&] { return clientKeys.open(sealed); }), -36);
    for (const unsigned place : {0U, 12U, sealed.getLength() - 1}) {
        ZVTBuffer changed = sealed;
        changed.assignAt(place, static_cast<unsigned char>(sealed[place] ^ 1));
        EXPECT_EQ(errorOf([&] { return serverKeys.open(changed); }), -36) << place;
    }
    EXPECT_EQ(errorOf([&] { return serverKeys.open(text("short")); }), -36);
}
