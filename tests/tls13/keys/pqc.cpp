// The secrets of the post-quantum mode, and the key shares that are encrypted with them.

#include "tls13/keys/pair.h"

TEST(Tls13PostQuantum, SealedSharesOpenOnTheOtherSideAlone) {
    Pair pair;
    tls13KyberCrypto client(nullptr), server(nullptr);
    // Nothing can be shared or decapsulated before the client has a key pair.
    EXPECT_EQ(errorOf([&] { return client.getSharedSecret(); }), Code::wrongState);
    EXPECT_EQ(errorOf([&] { client.decapsulate(text("x")); }), Code::wrongState);
    // The public key goes to the server and the ciphertext comes back, after which both sides hold
    // the same secret.
    server.encapsulate(client.generateKeyPair());
    client.decapsulate(server.ciphertext);

    tls13CryptoPQCKeySchedule &clientKeys = pair.client.processor->getHellos().pqcCryptoProcessor.keySchedule,
                              &serverKeys = pair.server.processor->getHellos().pqcCryptoProcessor.keySchedule;
    EXPECT_EQ(errorOf([&] { clientKeys.makeHandshakeSecrets(); }), Code::wrongState);
    clientKeys.sharedSecret = client.getSharedSecret();
    serverKeys.sharedSecret = server.getSharedSecret();
    pair.record(makeMessage(1, text("what stands in front of the second hello")));
    TLSV13Handshake second = makeMessage(1, text("second hello"));
    // Only the server's transcript gets the second hello, yet both sides must derive equal keys.
    // The client seals its share for that hello before the hello is complete, so the keys can
    // cover only what stands in front of it.
    pair.server.records().transcript.add(second);  // the server already has it
    clientKeys.makeHandshakeSecrets();
    serverKeys.makeHandshakeSecrets();

    const ZVTBuffer share(text("a key share")), sealed = clientKeys.seal(share);
    EXPECT_TRUE(serverKeys.open(sealed) == share);
    EXPECT_TRUE(clientKeys.open(serverKeys.seal(share)) == share);
    // Each direction has its own key, so a side cannot open what it has sealed itself.
    EXPECT_EQ(errorOf([&] { return clientKeys.open(sealed); }), Code::cryptoFailed);
    for (const unsigned place : {0U, 12U, sealed.getLength() - 1}) {
        ZVTBuffer changed = sealed;
        changed.assignAt(place, static_cast<unsigned char>(sealed[place] ^ 1));
        EXPECT_EQ(errorOf([&] { return serverKeys.open(changed); }), Code::cryptoFailed) << place;
    }
    // Input too short to be a sealed share must fail like a forged one.
    EXPECT_EQ(errorOf([&] { return serverKeys.open(text("short")); }), Code::cryptoFailed);
}
