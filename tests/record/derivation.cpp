/*
 * Compares derived secrets, keys and Finished values with fixed hex strings. The PRF test calls
 * computePRF directly. Most others let ConnectionPair::agree() run the derivation on both sides
 * and then read the results from the session and the key material. The expected values hold only
 * for the fixed randoms and premaster secret in agree(), so a change there invalidates them. The
 * last test skips agree() to show what happens without a master secret.
 */
#include "cms/crypto/utility.h"
#include "codec/exceptions.h"
#include "record/connectionpair.h"

namespace {

// The length ends at the terminating zero, which is not part of the buffer.
ZVTASNCBuffer text(const char* characters) {
    return ZVTASNCBuffer(std::string_view(characters));
}
ZVTBuffer bytes(const std::string& hex) {
    const std::vector<std::uint8_t> raw = fromHex(hex);
    return ZVTBuffer(static_cast<unsigned>(raw.size()), raw.data());
}

// The label is plain text; secret, seed and expected output are hex. The hash matters for TLS 1.2,
// while the cases for older versions pass 0.
struct PRFCase {
    ProtocolLevel level;
    std::uint32_t hash;
    const char *secret, *label, *seed, *expected;
};

// The first three are published vectors. TLS 1.0 and 1.1 cut the secret in halves. The last case has a secret of odd length, whose middle byte
// belongs to both halves.
const PRFCase prfCases[] = {
    {ProtocolLevel::TLSV12, CipherSpec::prfSHA256, "9bbe436ba940f017b17652849a71db35", "test label", "a0ba9f936cda311827a6f796ffd5198c",
     "e3f229ba727be17b8d122620557cd453c2aab21d07c3d495329b52d4e61edb5a6b301791e90d35c9c9a46b4e14baf9af0fa022f7077def17abfd3797c0564bab4fbc91666e9d"
     "ef9b97fce34f796789baa48082d122ee42c5a72e5a5110fff70187347b66"},
    {ProtocolLevel::TLSV12, CipherSpec::prfSHA384, "b80b733d6ceefcdc71566ea48e5567df", "test label", "cd665cf6a8447dd6ff8b27555edb7465",
     "7b0c18e9ced410ed1804f2cfa34a336a1c14dffb4900bb5fd7942107e81c83cde9ca0faa60be9fe34f82b1233c9146a0e534cb400fed2700884f9dc236f80edd8bfa961144c9"
     "e8d792eca722a7b32fc3d416d473ebc2c5fd4abfdad05d9184259b5bf8cd4d90fa0d31e2dec479e4f1a26066f2eea9a69236a3e52655c9e9aee691c8f3a26854308d5eaa3be8"
     "5e0990703d73e56f"},
    {ProtocolLevel::TLSV10, 0, "bded51c78facfd1c78125d3ef8eaaa32361a054f2a3b52264994201638dafd4b0a9dc9608affad786d63943ef6634982", "master secret",
     "e5acaf549cd25c22d964c0d930fa4b5261d2507fad84c33715b7b9a864020693135e4d557fdf3aa6406d82975d5c606a9734c9334b42136e96990fbd5358cdb2",
     "2f6962dfbc744c4b2138bb6b3d33054c5ecc14f24851d9896395a44ab3964efc2090c5bf51a0891209f46c1e1e998f62"},
    {ProtocolLevel::TLSV11, 0, "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f202122232425262728292a2b2c2d2e", "x", "73656564",
     "024994dc7f6f9afd090678d9ace68e69d99caa16d63fc333149ffa4aa766fb0741"},
};

TEST(Derivation, PseudoRandomFunctions) {
    for (const PRFCase& test : prfCases) {
        const ZVTBuffer seed = bytes(test.seed);
        // The length of the expected text decides how much output is requested. The last case
        // wants 33 bytes, a multiple of neither the 16 bytes of MD5 nor the 20 of SHA-1, so the
        // final block of both has to be cut. Its secret has 47 bytes, which makes two halves of 24
        // that share the byte 0x17.
        std::vector<std::uint8_t> out(std::string(test.expected).size() / 2);
        // The seed may come in two parts. Where it is cut must not matter.
        computePRF(test.level, test.hash, *ZVTKRYUtility::getDefaultAlgorithmFactory(), out, bytes(test.secret), text(test.label),
                   ZVTASNCBuffer(seed).sub(0, 3), ZVTASNCBuffer(seed).sub(3, seed.getLength() - 3));
        EXPECT_EQ(toHex({out.data(), static_cast<unsigned>(out.size())}), test.expected);
    }
}

// An SSLv3 Finished has 36 bytes, an MD5 and a SHA-1 value, which is the most that `out` must
// hold; the TLS ones here have 12. `own` selects the value that this side sends, or else the one
// it expects from its peer.
std::string finished(SSLHandle& shp, ProtocolLevel level, bool own) {
    std::uint8_t out[36];
    std::uint32_t length = 0;
    EXPECT_EQ(MakeFinishMessage(shp, level, own, out, &length), 0);
    return toHex({out, length});
}

TEST(Derivation, SSLV3) {
    ConnectionPair pair;
    pair.agree({3, 0}, makeSpec(CipherSpec::TDEA, CipherSpec::SHA1, 24));
    SSLHandle& client = pair.client.shp();
    EXPECT_EQ(toHex(client.session->masterSecret),
              "3bf7c719d88e1af257ef5df07bb86d29baaee34170ee67d6d5e207b605b8737417d067a51d65cc3fcce6df915277527c");
    EXPECT_TRUE(client.session->masterSecret.isSensitiveData());
    const KeyMaterial& keys = client.keyMaterial;
    // Joined in the order in which the key block is cut up. For 3DES with SHA-1 that makes 2 * 20
    // bytes of MAC secrets, 2 * 24 of keys and 2 * 8 of IVs, 104 in all.
    EXPECT_EQ(
        toHex(keys.clientMacSecret) + toHex(keys.serverMacSecret) + toHex(keys.clientKey) + toHex(keys.serverKey) + toHex(keys.clientIV) +
            toHex(keys.serverIV),
        "a336eaf42e746281c3671ee2449d66c5980dbe21652f8649f6616ac060ca551b50f77a88f3bedd62939907c84637d6860c42e0ec9a9cb47b892fb676954eeb1e9c3a45e7b391"
        "e1f1b5c08a217aaad49b2054b8b3f4c8e9e5aa046cf67302f21e1fc2cbbf1ff7763e");

    // The Finished values cover the collected handshake messages, so both sides need the same text
    // here to arrive at matching values.
    for (Side* side : {&pair.client, &pair.server})
        side->shp().handshakeBuffer.append(text("messages"));
    const std::string byClient = "23e5d45e06e23114fa6b97eb565e9288d342a6b6e17df380f8a178548d860228b2b60e90";
    const std::string byServer = "cff1d891e9f8ade1d6c9dc4b7bb7d96defd03f2fe8f370f656ec263451fcd4d84b3c37f3";
    EXPECT_EQ(finished(client, ProtocolLevel::SSLV3, true), byClient);
    EXPECT_EQ(finished(client, ProtocolLevel::SSLV3, false), byServer);
    // The server's own value equals what the client expects from its peer. This shows that `own`
    // is relative to the side and not tied to the client.
    EXPECT_EQ(finished(pair.server.shp(), ProtocolLevel::SSLV3, true), byServer);
}

TEST(Derivation, TLS) {
    ConnectionPair pair;
    pair.agree({3, 1}, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 16));
    SSLHandle& server = pair.server.shp();
    EXPECT_EQ(toHex(server.session->masterSecret),
              "f8d7c6ba7fadad468b58f712fcecdca6e9e45948c28a059196802a34a2ac326aec59d2a976b713205dc59a0b60a683aa");
    server.handshakeBuffer.append(text("messages"));
    EXPECT_EQ(finished(server, ProtocolLevel::TLSV10, true), "d6df558ba4a3ba22e33e7f00");

    // The same pair gets new keys. The client's message buffer is still empty at this point, since
    // the text above went to the server's alone.
    pair.agree({3, 3}, makeSpec(CipherSpec::AES_GCM, CipherSpec::noHash, 32, CipherSpec::prfSHA384));
    SSLHandle& client = pair.client.shp();
    EXPECT_EQ(toHex(client.session->masterSecret),
              "45b6109471cc0b4c4fe350700b124ce142c5de7f8065cdb77eeebb55369e0fe82eac20ab8c6211c4bd2ce794a95a6624");
    client.handshakeBuffer.append(text("messages"));
    EXPECT_EQ(finished(client, ProtocolLevel::TLSV12, true), "70aac83181da11cda80988b6");

    // The extended master secret depends on the messages instead of the randoms.
    pair.client.shp().session->extendedMasterSecret = true;
    // The flag has to be set before this call, which derives the secret. The messages are those
    // that the client collected above. The server's session lacks the flag, so the sides no longer
    // share a secret; agree() does not compare them.
    pair.agree({3, 1}, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 16));
    EXPECT_EQ(toHex(client.session->masterSecret),
              "68c169e637efc2ed792466e0811896ce8c94b88b4e28d20d8f0da3add1c660a7ba30fa898ef6acb7fb8512a310fee87e");
}

TEST(Derivation, ExportSuites) {
    ConnectionPair pair;
    // Five bytes are the 40 secret bits of an export key. The keys in use are longer and are
    // derived from them. makeSpec() marks ciphers as full strength, so this is overwritten.
    CipherSpec rc4 = makeSpec(CipherSpec::RC4, CipherSpec::MD5, 5), des = makeSpec(CipherSpec::DES, CipherSpec::SHA1, 5);
    rc4.Strength = des.Strength = CipherSpec::export40;

    pair.agree({3, 0}, rc4);
    // A reference, so the checks after the second agree() see the new keys.
    const KeyMaterial& keys = pair.client.shp().keyMaterial;
    EXPECT_EQ(toHex(keys.clientKey), "053068ad4727ec199b7b453f88aebc84");
    EXPECT_EQ(toHex(keys.serverKey), "a938c80f9d059fab3af7dc9de9e55c9a");
    EXPECT_EQ(keys.keyLength, 16u);
    EXPECT_TRUE(keys.clientIV.empty());

    pair.agree({3, 1}, des);
    EXPECT_EQ(toHex(keys.clientKey), "ce32a4d09679e71b6b37fa009fe6672d");
    EXPECT_EQ(toHex(keys.clientIV) + toHex(keys.serverIV), "4e24300dfcbb043e9dc0f1856f3560d6");
    // The derived value has 16 bytes, but a DES key takes 8, and keyLength tells them apart.
    EXPECT_EQ(keys.keyLength, 8u);

    // TLS 1.1 no longer allows export suites. The refusal is a return code here, not an exception
    // as in the next test.
    EXPECT_EQ(MakeReadWriteKeys(pair.client.shp(), ProtocolLevel::TLSV11), -1);
}

TEST(Derivation, WithoutMasterSecretThereAreNoKeys) {
    ConnectionPair pair;
    SSLHandle& shp = pair.client.shp();
    shp.pendingCipherSpec = makeSpec(CipherSpec::AES_GCM, CipherSpec::noHash, 16, CipherSpec::prfSHA256);
    EXPECT_THROW(MakeReadWriteKeys(shp, ProtocolLevel::TLSV12), ZVTSSLException);
    // With a master secret of the right size in place, the second exception can only come from the
    // IV size. It is one more than 16, the largest that makeSpec() gives.
    shp.session->masterSecret.resize(48);
    shp.pendingCipherSpec.IV_Size = 17;
    EXPECT_THROW(MakeReadWriteKeys(shp, ProtocolLevel::TLSV12), ZVTSSLException);
}

}  // namespace
