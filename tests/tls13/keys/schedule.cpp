// The key schedule against the traces of RFC 8448 and the known values of both hashes.

#include "cms/crypto/utility.h"
#include "extension/groups.h"
#include "tls13/keys/pair.h"

namespace {

void expectBytes(const char* name, ZVTASNCBuffer bytes, std::string_view digits) {
    EXPECT_TRUE(bytes == ZVTASNCBuffer(hex(digits))) << name;
}

// Reads one handshake message with its header of four bytes. The check for remaining bytes catches
// digits that do not agree with the length in that header.
TLSV13Handshake parse(std::string_view digits) {
    zvtsslData data(hex(digits));
    TLSV13Handshake message;
    message.decode(data);
    EXPECT_EQ(data.getRemaining(), 0U);
    return message;
}

// RFC 8448, section 3: the simple handshake.
constexpr std::string_view clientHello =
    "010000c00303cb34ecb1e78163ba1c38c6dacb196a6dffa21a8d9912ec18a2ef6283024dece7000006130113031302010000910000000b00090000067365727665"
    "72ff01000100000a00140012001d0017001800190100010101020103010400230000003300260024001d002099381de560e4bd43d23d8e435a7dbafeb3c06e51c1"
    "3cae4d5413691e529aaf2c002b0003020304000d0020001e040305030603020308040805080604010501060102010402050206020202002d00020101001c000240"
    "01";
constexpr std::string_view serverHello =
    "020000560303a6af06a4121860dc5e6e60249cd34c95930c8ac5cb1434dac155772ed3e2692800130100002e00330024001d0020c9828876112095fe66762bdbf7"
    "c672e156d6cc253b833df1dd69b1b04e751f0f002b00020304";
constexpr std::string_view encryptedExtensions = "080000240022000a00140012001d00170018001901000101010201030104001c0002400100000000";
// The header 0b 0001b9 is followed by an empty context, the list length 0001b5 and the certificate
// length 0001b0. The certificate therefore starts at byte 4 + 1 + 3 + 3 = 11 and has 432 bytes.
constexpr std::string_view certificate =
    "0b0001b9000001b50001b0308201ac30820115a003020102020102300d06092a864886f70d01010b0500300e310c300a06035504031303727361301e170d313630"
    "3733303031323335395a170d3236303733303031323335395a300e310c300a0603550403130372736130819f300d06092a864886f70d010101050003818d003081"
    "8902818100b4bb498f8279303d980836399b36c6988c0c68de55e1bdb826d3901a2461eafd2de49a91d015abbc9a95137ace6c1af19eaa6af98c7ced43120998e1"
    "87a80ee0ccb0524b1b018c3e0b63264d449a6d38e22a5fda430846748030530ef0461c8ca9d9efbfae8ea6d1d03e2bd193eff0ab9a8002c47428a6d35a8d88d79f"
    "7f1e3f0203010001a31a301830090603551d1304023000300b0603551d0f0404030205a0300d06092a864886f70d01010b05000381810085aad2a0e5b9276b908c"
    "65f73a7267170618a54c5f8a7b337d2df7a594365417f2eae8f8a58c8f8172f9319cf36b7fd6c55b80f21a03015156726096fd335e5e67f2dbf102702e608ccae6"
    "bec1fc63a42a99be5c3eb7107c3c54e9b9eb2bd5203b1c3b84e0a8b2f759409ba3eac9d91d402dcc0cc8f8961229ac9187b42b4de10000";
constexpr std::string_view certificateVerify =
    "0f000084080400805a747c5d88fa9bd2e55ab085a61015b7211f824cd484145ab3ff52f1fda8477b0b7abc90db78e2d33a5c141a078653fa6bef780c5ea248eeaa"
    "a785c4f394cab6d30bbe8d4859ee511f602957b15411ac027671459e46445c9ea58c181e818e95b8c3fb0bf3278409d3be152a3da5043e063dda65cdf5aea20d53"
    "dfacd42f74f3";
// Both values are bare, without a handshake header, because they serve as expected results and as
// message bodies.
constexpr std::string_view serverVerifyData = "9b9b141d906337fbd2cbdce71df4deda4ab42c309572cb7fffee5454b78f0718";
constexpr std::string_view clientVerifyData = "a8ec436d677634ae525ac1fcebe11a039ec17694fac6e98527b642f2edd5ce61";

}  // namespace

// Plays the trace from the client's side. Each secret covers the transcript up to a certain
// message, so moving a record call across a derivation changes the result.
TEST(Tls13KeySchedule, FollowsTheTraceOfASimpleHandshake) {
    Pair pair;
    End& client = pair.client;
    tls13CryptoProcessor& crypto = client.crypto();
    tls13CryptoKeySchedule& keys = crypto.keySchedule;
    pair.record(parse(clientHello));
    pair.record(parse(serverHello));
    keys.makeEarlySecrets();
    expectBytes("early derived", keys.earlyDerivedSecret, "6f2cff1269cdcfe8b6f36d5e1f6f04d775e2b218d78de32e7e4bff857618b673");
    // The shared secret of the trace is put in directly, in place of a key exchange.
    keys.sharedSecret = hex("8bd9d4e44b70e354a3942f8208004029a4efab25ea5b33ea3e6e0fd2087652f8");
    keys.makeHandshakeSecrets();
    expectBytes("c hs", keys.clientHandshakeTrafficSecret, "b3e83ff79522caccdb8f33867a4584613fe335495d39359278f4854fe3703351");
    expectBytes("s hs", keys.serverHandshakeTrafficSecret, "b6718aec4baa835f692d371ec253a095c1ca29ddc245f6ae7c9eab0384ac8ddc");
    keys.updateTrafficKeys(false, true);
    // A client reads with the server's keys, so the server's key and IV appear on the read side.
    expectBytes("server key", keys.readKey, "3fce516009c21727d0f2e4e86ee403bc");
    expectBytes("server iv", keys.readIV, "5d313eb2671276ee13000b30");

    pair.record(parse(encryptedExtensions));
    pair.record(parse(certificate));
    // The signature covers the transcript up to the Certificate, so this must come before the
    // CertificateVerify is recorded.
    const ZVTBuffer signedContent = crypto.certificateVerifyDecode();
    // TLS 1.3 signs 64 spaces, a context string of 33 characters, a zero byte and the transcript
    // hash of 32 bytes: 64 + 33 + 1 + 32 = 130.
    EXPECT_EQ(signedContent.getLength(), 130U);
    TLSV13Handshake verify = parse(certificateVerify);
    ZVTASNx509Certificate leaf(ZVTASNCBuffer(hex(certificate)).sub(11, 0x1b0));
    client.shp().peerPublicKey = ZVTKRYKey(leaf.subjectPublicKeyInfo());
    // The body starts with two bytes for the scheme and two for the length, 0080. The 128 bytes of
    // signature follow.
    const ZVTASNCBuffer signature = ZVTASNCBuffer(verify.hs_body.value).sub(4, 128);
    EXPECT_TRUE(crypto.verifySignature(0x0804, signature, signedContent));
    pair.record(verify);

    expectBytes("server finished", crypto.finishedVerifyDecode(), serverVerifyData);
    // The client's Finished covers the server's, so the server's is recorded between the two
    // checks.
    pair.record(makeMessage(20, hex(serverVerifyData)));
    expectBytes("client finished", crypto.finishedVerify(), clientVerifyData);
    // The application secrets end with the server's Finished. They must be made before the
    // client's is recorded, whereas the resumption secret further down includes it.
    keys.makeMasterSecrets();
    expectBytes("master", keys.masterSecret, "18db1a5f662e4b5596f1c8aa5c2255d93cab033c884b66108ec42da368962069");
    expectBytes("c ap", keys.clientApplicationTrafficSecret, "9e483d6c12804618f260ff1598b413014cb64d46584db2f69ae3bebf4d5a6f4d");
    expectBytes("s ap", keys.serverApplicationTrafficSecret, "a11a8c58b1a4e3ef52dd0f7929dd4c7e59f7b8b516b75c7b33317a029206bbb5");
    pair.record(makeMessage(20, hex(clientVerifyData)));
    keys.makeMasterSecretsPhase2();
    EXPECT_TRUE(keys.masterSecret.empty()) << "it would reveal the keys of every update";
    expectBytes("resumption", keys.resumptionMasterSecret, "7df9f22020c901f59ad28148a76191249b935bf89fe8c9656ec23231c28998f2");
    expectBytes("ticket", keys.makeTicketPSK(hex("0000"), keys.resumptionMasterSecret),
                "4ecd0eb6ec3b4d87f5d6028f922ca4c5851a277fd41311c9e62d2c9492e1c4f3");
    // The first call has used up the master secret, so a second one has nothing to derive from.
    EXPECT_EQ(errorOf([&] { keys.makeMasterSecretsPhase2(); }), Code::wrongState);
    EXPECT_TRUE(keys.resumptionMasterSecret.isSensitiveData());
}

TEST(Tls13KeySchedule, RecordsLookAsInTheTrace) {
    tls13KRY cipher;
    const tls13CipherSuite suite(0x1301);
    const ZVTKRYAlgorithmFactory& factory = *ZVTKRYUtility::getDefaultAlgorithmFactory();
    // Builds a record in place: five bytes of header, the inner plaintext with its type byte at
    // the end, and 16 bytes of room for the tag. The header is authenticated as well, so its
    // length must be set before Encrypt. Only the low length byte is written, which suffices below
    // 256: a Finished gives 36 + 1 + 16 = 53, or 0x35.
    const auto seal = [&](std::string_view innerDigits, std::uint64_t sequence) {
        ZVTBuffer record = hex("1703030000");
        record.append(hex(innerDigits));
        record.resize(record.getLength() + 16);
        const unsigned length = record.getLength() - 5;
        record.assignAt(4, static_cast<unsigned char>(length));
        cipher.Encrypt(record.span().subspan(5), sequence, ZVTASNCBuffer(record).sub(0, 5));
        return record;
    };
    cipher.initEncrypt(suite, hex("dbfaa693d1762c5b666af5d950258d01"), hex("5bd3c71b836e0b76bb73265f"), factory);
    expectBytes("client Finished", seal("14000020" + std::string(clientVerifyData) + "16", 0),
                "170303003575ec4dc238cce60b298044a71e219c56cc77b0517fe9b93c7a4bfc44d87f38f80338ac98fc46deb384bd1caeacab6867d726c40546");
    // New keys start again at sequence number 0.
    cipher.initEncrypt(suite, hex("17422dda596ed5d9acd890e3c63f5051"), hex("5b78923dee08579033e523d9"), factory);
    std::string data;
    // The payload is the bytes 00 to 31 in hexadecimal, 50 in all.
    for (int i = 0; i < 50; ++i)
        data += {"0123456789abcdef"[i >> 4], "0123456789abcdef"[i & 15]};
    expectBytes("application data", seal(data + "17", 0),
                "1703030043a23f7054b62c94d0affafe8228ba55cbefacea42f914aa66bcab3f2b9819a8a5b46b395bd54a9a20441e2b62974e1f5a6292a2977014bd1e3deae63a"
                "eebb21694915e4");
}

// RFC 8448, section 4: the client offers a ticket.
TEST(Tls13KeySchedule, BinderIsThatOfTheTrace) {
    constexpr std::string_view hello =
        "010001fc03031bc3ceb6bbe39cff938355b5a50adb6db21b7a6af649d7b4bc419d7876487d95000006130113031302010001cd0000000b000900000673657276"
        "6572ff01000100000a00140012001d00170018001901000101010201030104003300260024001d0020e4ffb68ac05f8d96c99da26698346c6be16482badddafe"
        "051a66b4f18d668f0b002a0000002b0003020304000d0020001e040305030603020308040805080604010501060102010402050206020202002d00020101001c"
        "0002400100150057";
    // The pre_shared_key extension up to the length of its only binder, 0x20. The binder itself is
    // appended below.
    constexpr std::string_view tickets =
        "002900dd00b800b22c035d829359ee5ff7af4ec900000000262a6494dc486d2c8a34cb33fa90bf1b0070ad3c498883c9367c09a2be785abc55cd226097a3a982"
        "117283f82a03a143efd3ff5dd36d64e861be7fd61d2827db279cce145077d454a3664d4e6da4d29ee03725a6a4dafcd0fc67d2aea70529513e3da2677fa5906c"
        "5b3f7d8f92f228bda40dda721470f9fbf297b5aea617646fac5c03272e970727c621a79141ef5f7de6505e5bfbc388e93343694093934ae4d357fad6aacb0021"
        "20";
    constexpr std::string_view binder = "3add4fb2d8fdf822a0ca3cf7678ef5e88dae990141c5924d57bb6fa31b9e5f9d";
    // The hello ends with the header of a padding extension of 0x57 = 87 bytes, and each byte
    // takes two digits.
    const std::string padding(2 * 87, '0');
    Pair pair;
    // The same value as the ticket secret at the end of the first test: this hello resumes that
    // handshake.
    const ZVTBuffer preSharedKey = hex("4ecd0eb6ec3b4d87f5d6028f922ca4c5851a277fd41311c9e62d2c9492e1c4f3");
    expectBytes("early", tls13CryptoHKDF::extract(tls13CipherSuite::SHA256, {}, preSharedKey, nullptr).getPseudorandomKey(),
                "9b2188e9b2fc6d64d71dc329900e20bb41915000f678aa839cbb797cb7d8332c");
    for (End* end : {&pair.client, &pair.server})
        end->crypto().keySchedule.makeEarlySecrets(preSharedKey);

    // The 64 digits fill the place of the binder with 32 bytes, which bindersEncode then replaces.
    // The length has to be right beforehand, because the binder covers the length fields of the
    // hello.
    TLSV13Handshake message = parse(std::string(hello) + padding + std::string(tickets) + std::string(64, '6'));
    pair.client.crypto().bindersEncode(message);
    const ZVTASNCBuffer body = message.hs_body.value;
    expectBytes("binder", body.sub(body.getLength() - 32, 32), binder);

    // Here the whole hello is recorded, binder included, although a binder covers only the part in
    // front of the binders. binderVerify has to cope with that.
    pair.server.records().transcript.add(message);
    EXPECT_TRUE(pair.server.crypto().binderVerify(message, 0, true));
    // The hello carries a single binder, so index 1 does not exist.
    EXPECT_EQ(errorOf([&] { return pair.server.crypto().binderVerify(message, 1, true); }), Code::wrongState);
    // Byte 6 lies in the client's random, which the binder covers; the last byte belongs to the
    // binder itself.
    for (const unsigned place : {6U, body.getLength() - 1}) {
        TLSV13Handshake changed = message;
        changed.hs_body.value.assignAt(place, static_cast<unsigned char>(body[place] ^ 1));
        EXPECT_FALSE(pair.server.crypto().binderVerify(changed, 0, true)) << place;
    }
    // A hello that is truncated anywhere, or continues after its binders, has no valid binder.
    for (unsigned length = 0; length <= body.getLength() + 1; ++length) {
        TLSV13Handshake changed = message;
        changed.hs_body.value.resize(length);
        // An error code of 0 means that nothing was thrown. This may happen at the full length
        // alone, not one byte below or above it.
        EXPECT_EQ(errorOf([&] { return pair.server.crypto().binderVerify(changed, 0, true); }) == 0, length == body.getLength()) << length;
    }
}

TEST(Tls13KeySchedule, KnowsBothHashes) {
    tls13Transcript transcript(nullptr);
    // Suite 0x1302 uses SHA-384, so its secrets have 48 bytes instead of 32.
    const tls13CipherSuite suite(0x1302);
    tls13CryptoKeySchedule keys(suite, transcript, nullptr);
    EXPECT_EQ(errorOf([&] { keys.makeHandshakeSecrets(); }), Code::wrongState);  // no shared secret
    expectBytes("derived", keys.earlyDerivedSecret,
                "1591dac5cbbf0330a4a84de9c753330e92d01f0a88214b4464972fd668049e93e52f2b16fad922fdc0584478428f282b");
    // The label consists of the output length 0010, the label length 09, the text "tls13 key" and
    // an empty context, 00.
    expectBytes("label", tls13CryptoHKDF::hkdfLabel("key", {}, 16), "001009746c733133206b657900");
    const std::vector<std::uint8_t> zeros(48);
    const tls13CryptoHKDF secret = tls13CryptoHKDF::extract(tls13CipherSuite::SHA384, {}, {zeros.data(), 48}, nullptr);
    expectBytes("early", secret.getPseudorandomKey(),
                "7ee8206f5570023e6dc7519eb1073bc4e791ad37b5c382aa10ba18e2357e716971f9362f2c2fe2a76bfd78dfec4ea9b5");
    // HKDF numbers its output blocks with a single byte, so 255 blocks of 48 bytes, 12240 in all,
    // are the limit. One byte more must be refused.
    EXPECT_EQ(secret.expand({}, 255 * 48).getLength(), 255U * 48);
    EXPECT_EQ(errorOf([&] { return secret.expand({}, 255 * 48 + 1); }), Code::internal);
}

TEST(Tls13KeySchedule, EachGroupGivesBothSidesOneSecret) {
    struct Row {
        std::uint32_t group;
        unsigned publicLength, secretLength;
    };
    // The NIST curves 23 to 25 send an uncompressed point, one byte and two coordinates: 1 + 2 *
    // 32 = 65 for group 23, and 66 bytes per coordinate for group 25. Their secret is one
    // coordinate. For x25519 (29) and x448 (30) the public value and the secret have the same
    // length.
    for (const Row& row : {Row{23, 65, 32}, Row{24, 97, 48}, Row{25, 133, 66}, Row{29, 32, 32}, Row{30, 56, 56}}) {
        Pair pair;
        tls13CryptoEphemeralKeyExchange &client = pair.client.processor->d_keyExchange, &server = pair.server.processor->d_keyExchange;
        // Without a key pair there is no group yet, whatever the peer sends.
        EXPECT_EQ(errorOf([&] { client.makeSharedSecret(text("x"), pair.client.crypto()); }), Code::unsupported);
        client.generateKeyPair(row.group);
        server.generateKeyPair(row.group);
        EXPECT_EQ(client.getParameters().getLength(), row.publicLength);
        client.makeSharedSecret(server.getParameters(), pair.client.crypto());
        server.makeSharedSecret(client.getParameters(), pair.server.crypto());
        const ZVTBuffer& secret = pair.client.crypto().keySchedule.sharedSecret;
        EXPECT_EQ(secret.getLength(), row.secretLength);
        EXPECT_TRUE(secret == pair.server.crypto().keySchedule.sharedSecret) << row.group;

        ZVTBuffer bad;  // all zero: not a point of the curve, or a secret that everybody knows
        bad.resize(row.publicLength);
        // This value has the right length, so its content must be the reason for the refusal. The
        // next check covers a wrong length.
        EXPECT_EQ(errorOf([&] { client.makeSharedSecret(bad, pair.client.crypto()); }), Code::internal) << row.group;
        EXPECT_EQ(errorOf([&] { client.makeSharedSecret(text("short"), pair.client.crypto()); }), Code::internal);
        EXPECT_EQ(errorOf([&] { client.generateKeyPair(256); }), Code::internal);
        // The refused group 256 must not replace the one already in use.
        EXPECT_EQ(client.getNamedGroup(), row.group);
    }
}
