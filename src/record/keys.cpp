/*
 * Derives the secrets of a connection and installs them. MakeMasterSecret turns the premaster
 * secret into the session's master secret, MakeReadWriteKeys expands that into keyMaterial, and
 * UpdateWriteKey and UpdateReadKey build a new Direction from it, so they have to run in this
 * order. The steps communicate through the SSLHandle: pendingCipherSpec selects sizes and hashes,
 * and the two randoms and the handshake transcript serve as seeds. MakeFinishMessage needs the
 * master secret and the transcript, but not the keys.
 */
#include "record/keys.h"

#include <algorithm>

#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "record/codes.h"
#include "record/krycontext.h"
#include "record/mac.h"
#include "state/context.h"

namespace {

constexpr unsigned masterSecretLength = 48;
// Limits in bytes that MakeReadWriteKeys checks before it sizes the key block, which thus has at
// most 2 * (64 + 32 + 16) = 224 bytes.
constexpr std::uint32_t largestHash = 64, largestKey = 32, largestIV = 16;

// The buffer is marked as sensitive before it gets its size, so no secret byte is ever written to
// an unmarked one.
ZVTBuffer makeSecret(unsigned length) {
    ZVTBuffer secret;
    secret.setSensitiveData();
    secret.resize(length);
    return secret;
}
// Makes a copy of its own, because the pieces of a key block must outlive the block.
ZVTBuffer keepSecret(ZVTASNCBuffer bytes) {
    ZVTBuffer secret;
    secret.setSensitiveData();
    secret.append(bytes);
    return secret;
}
// The length comes from the string_view, so a literal's terminating zero is not hashed: "SRVR"
// gives four bytes.
ZVTASNCBuffer text(std::string_view characters) {
    return ZVTASNCBuffer(characters);
}
template <std::size_t N>
ZVTASNCBuffer view(const std::array<std::uint8_t, N>& bytes) {
    return {bytes.data(), static_cast<unsigned>(N)};
}

// Hashes the parts in order as if they were one buffer. The factory returns null for an algorithm
// that it does not offer, which ends in an exception here.
ZVTBuffer digest(std::unique_ptr<ZVTKRYDigestAlgorithm> algorithm, std::initializer_list<ZVTASNCBuffer> parts) {
    if (!algorithm)
        throwRecord(Code::badV3Cipher, "");
    for (const ZVTASNCBuffer part : parts)
        algorithm->update(part);
    ZVTBuffer value = makeSecret(algorithm->getLength());
    algorithm->finish(value.getValue());
    return value;
}
ZVTBuffer md5(const ZVTKRYAlgorithmFactory& factory, std::initializer_list<ZVTASNCBuffer> parts) {
    return digest(factory.make_MD5_DigestAlgorithm(), parts);
}
ZVTBuffer sha1(const ZVTKRYAlgorithmFactory& factory, std::initializer_list<ZVTASNCBuffer> parts) {
    return digest(factory.make_SHA1_DigestAlgorithm(), parts);
}

// The transcript hash for Finished and the extended master secret: MD5 and SHA-1 up to TLS 1.1, then the hash of the suite.
ZVTBuffer hashTranscript(const SSLHandle& shp, ProtocolLevel level) {
    const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(shp);
    // The transcript is hashed anew from handshakeBuffer in each call, so the result covers
    // exactly the messages added so far.
    if (level == ProtocolLevel::TLSV12) {
        switch (shp.pendingCipherSpec.Prf_Hash) {
            case CipherSpec::prfSHA256:
                return digest(factory.make_SHA256_DigestAlgorithm(), {shp.handshakeBuffer});
            case CipherSpec::prfSHA384:
                return digest(factory.make_SHA384_DigestAlgorithm(), {shp.handshakeBuffer});
            // The empty result is the error signal: MakeMasterSecret and MakeFinishMessage turn it
            // into Code::internal.
            default:
                traceMessage("No matching hash alg", ZVTTraceMask::dump);
                return {};
        }
    }
    // 16 bytes of MD5 and then 20 of SHA-1 make 36.
    ZVTBuffer both = md5(factory, {shp.handshakeBuffer});
    both.append(sha1(factory, {shp.handshakeBuffer}));
    return both;
}

// In the construction of SSLv3, block i is salted with the i-th letter, i times.
void expandSSLV3(const ZVTKRYAlgorithmFactory& factory, ZVTASNCBuffer secret, ZVTASNCBuffer seed1, ZVTASNCBuffer seed2, std::span<std::uint8_t> out) {
    // The salts are "A", "BB", "CCC" and so on, and each round yields 16 bytes. A master secret of
    // 48 bytes takes three rounds; the largest key block, 224 bytes, takes 14 and ends with the
    // letter N.
    for (unsigned round = 1; !out.empty(); ++round) {
        const std::string salt(round, static_cast<char>('A' + round - 1));
        const ZVTBuffer inner = sha1(factory, {text(salt), secret, seed1, seed2});
        const ZVTBuffer block = md5(factory, {secret, inner});
        // The last block is cut if the output is not a multiple of 16 bytes.
        const std::size_t count = std::min<std::size_t>(block.getLength(), out.size());
        std::copy_n(block.getValue(), count, out.begin());
        out = out.subspan(count);
    }
}

// The keys of export suites are derived from a few secret bytes and the public randoms.
void makeExportKeys(SSLHandle& shp, ProtocolLevel level, ZVTASNCBuffer clientKey, ZVTASNCBuffer serverKey, std::uint32_t ivSize) {
    constexpr unsigned length = 16;
    const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(shp);
    const ZVTASNCBuffer client = view(shp.clientRandom), server = view(shp.serverRandom);
    KeyMaterial& keys = shp.keyMaterial;
    // 16 bytes are derived in either case. For DES, KRYContext uses just the first 8, because it
    // cuts the key to keyLength.
    keys.keyLength = shp.pendingCipherSpec.Cipher_Alg == CipherSpec::DES ? 8 : length;
    keys.clientIV.clear();
    keys.serverIV.clear();
    if (level == ProtocolLevel::SSLV3) {
        // Each side's key is hashed with that side's own random first. Both peers must keep this
        // order to get the same keys.
        keys.clientKey = md5(factory, {clientKey, client, server});
        keys.serverKey = md5(factory, {serverKey, server, client});
        if (ivSize != 0) {
            // These IVs depend on public values alone. MD5 gives 16 bytes, of which KRYContext
            // takes IV_Size.
            keys.clientIV = md5(factory, {client, server});
            keys.serverIV = md5(factory, {server, client});
        }
        return;
    }
    keys.clientKey = makeSecret(length);
    // Both labels use the client's random first, whereas the key expansion in MakeReadWriteKeys
    // starts with the server's.
    PRF(shp, level, keys.clientKey.span(), clientKey, text("client write key"), client, server);
    keys.serverKey = makeSecret(length);
    PRF(shp, level, keys.serverKey.span(), serverKey, text("server write key"), client, server);
    if (ivSize != 0) {
        // One PRF output serves both sides: with an IV size of 8, bytes 0 to 7 are the client's
        // and 8 to 15 the server's. The secret is empty, as the standard prescribes.
        ZVTBuffer both = makeSecret(2 * ivSize);
        PRF(shp, level, both.span(), {}, text("IV block"), client, server);
        keys.clientIV = keepSecret({both.getValue(), ivSize});
        keys.serverIV = keepSecret({both.getValue() + ivSize, ivSize});
    }
}

// The key block holds MAC secrets, keys and IVs, each time the client's first.
int cutKeyBlock(SSLHandle& shp, ProtocolLevel level, ZVTASNCBuffer block) {
    const CipherSpec& spec = shp.pendingCipherSpec;
    const bool recordsCarryIV = level >= ProtocolLevel::TLSV11;
    const bool isExport = spec.Strength == CipherSpec::export40 || spec.Strength == CipherSpec::export56;
    // TLS 1.1 and later forbid export suites. The check comes before keyMaterial is reset, so a
    // refusal leaves the old material in place.
    if (recordsCarryIV && isExport) {
        traceMessage("Bad TLS 1.1 or greater cipher", ZVTTraceMask::failure);
        return -1;
    }
    unsigned position = 0;
    // Returns the next piece and moves on, so the order of the calls is the layout. With a 20-byte
    // MAC and 16-byte key and IV in TLS 1.0, the MAC secrets start at 0 and 20, the keys at 40 and
    // 56, the IVs at 72 and 88, and the block ends at 104.
    const auto next = [&](unsigned length) {
        position += length;
        return block.sub(position - length, length);
    };

    KeyMaterial& keys = shp.keyMaterial;
    // Starts from empty material, so that nothing from an earlier handshake remains if this suite
    // has no key or IV.
    keys = KeyMaterial();
    keys.explicitIV = recordsCarryIV;
    keys.clientMacSecret = keepSecret(next(spec.Hash_Size));
    keys.serverMacSecret = keepSecret(next(spec.Hash_Size));
    // A suite without encryption needs the MAC secrets only.
    if (spec.Key_Size == 0)
        return 0;
    const ZVTASNCBuffer clientKey = next(spec.Key_Size), serverKey = next(spec.Key_Size);
    // The pieces cut so far are only the input for the real export keys, and the IVs do not come
    // from the block either.
    if (isExport) {
        makeExportKeys(shp, level, clientKey, serverKey, spec.IV_Size);
        return 0;
    }
    keys.keyLength = spec.Key_Size;
    keys.clientKey = keepSecret(clientKey);
    keys.serverKey = keepSecret(serverKey);
    if (recordsCarryIV && spec.Cipher_Type != CipherSpec::aead) {
        // Every record starts with a random block that the receiver drops, so these values do not matter.
        keys.clientIV = keys.serverIV = makeSecret(spec.IV_Size);
    } else {
        // Here both peers need the same values: as the first CBC chaining block before TLS 1.1, or
        // as the fixed part of an AEAD nonce.
        keys.clientIV = keepSecret(next(spec.IV_Size));
        keys.serverIV = keepSecret(next(spec.IV_Size));
    }
    return 0;
}

// A value equal to the limit passes. A larger one is traced and ends the handshake with an
// exception.
void checkSize(const char* what, std::uint32_t value, std::uint32_t limit, const char* verdict) {
    if (value <= limit)
        return;
    traceMessage([&](std::ostream& out) { out << "Bad cipher, " << what << " size " << value << verdict; }, ZVTTraceMask::failure);
    throwRecord(Code::unknown, "");
}

// Builds a complete new Direction instead of changing the current one. `byClient` tells whose
// records it handles, not which side this is.
Direction makeDirection(SSLHandle& shp, ProtocolLevel level, bool byClient, KRYContext::Use use) {
    const KeyMaterial& keys = shp.keyMaterial;
    const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(shp);
    Direction direction;
    direction.cipherSpec = shp.pendingCipherSpec;
    installMac(direction, byClient ? keys.clientMacSecret : keys.serverMacSecret, level == ProtocolLevel::SSLV3, factory);
    direction.protection = std::make_shared<KRYContext>(direction.cipherSpec, keys, byClient, use, factory);
    direction.compression = shp.pendingCompression;
    // Applies to CBC suites only, because AEAD ciphers authenticate the ciphertext themselves. A
    // session with longTermSupport gets it even if encryptThenMac is not set.
    direction.encryptThenMacActive = level != ProtocolLevel::SSLV3 && direction.cipherSpec.Cipher_Type == CipherSpec::block &&
                                     (shp.session->encryptThenMac || shp.session->longTermSupport);
    shp.session->compressionMethod = shp.pendingCompression;
    return direction;
}

}  // namespace

// A handle without a context falls back to the default factory.
const ZVTKRYAlgorithmFactory& getAlgorithmFactory(const SSLHandle& shp) {
    return shp.context != nullptr ? shp.context->algorithmFactory : *ZVTKRYUtility::getDefaultAlgorithmFactory();
}

// The result is always 0; a failure can only show as an exception.
int PRF(SSLHandle& shp, ProtocolLevel level, std::span<std::uint8_t> out, ZVTASNCBuffer secret, ZVTASNCBuffer label, ZVTASNCBuffer seed1,
        ZVTASNCBuffer seed2) {
    computePRF(level, shp.pendingCipherSpec.Prf_Hash, getAlgorithmFactory(shp), out, secret, label, seed1, seed2);
    return 0;
}

int GenerateKeyBlock(SSLHandle& shp, ProtocolLevel level, ZVTASNCBuffer label, ZVTASNCBuffer secret, ZVTASNCBuffer seed1, ZVTASNCBuffer seed2,
                     std::span<std::uint8_t> out) {
    // The master secret and the key block both come through here, so a Fips_Suite in SSLv3 uses
    // the PRF for both.
    if (level != ProtocolLevel::SSLV3 || shp.pendingCipherSpec.Fips_Suite)
        return PRF(shp, level, out, secret, label, seed1, seed2);
    expandSSLV3(getAlgorithmFactory(shp), secret, seed1, seed2, out);
    return 0;
}

int MakeMasterSecret(SSLHandle& shp, ProtocolLevel level, ZVTASNCBuffer premaster) {
    ZVTBuffer master = makeSecret(masterSecretLength);
    // longTermSupport implies the extended form in TLS 1.2 only; below that, the session's own
    // flag decides.
    const bool extended =
        level != ProtocolLevel::SSLV3 && (shp.session->extendedMasterSecret || (level == ProtocolLevel::TLSV12 && shp.session->longTermSupport));
    int result;
    if (extended) {
        // The transcript hash takes the place of the randoms as seed, which binds the secret to
        // this very handshake.
        const ZVTBuffer transcript = hashTranscript(shp, level);
        if (transcript.empty())
            return Code::internal;
        result = PRF(shp, level, master.span(), premaster, text("extended master secret"), transcript);
    } else {
        // The client's random comes first here. Extended randoms, if present, enter only this
        // step; the key expansion uses the plain ones.
        ZVTBuffer client = keepSecret(view(shp.clientRandom)), server = keepSecret(view(shp.serverRandom));
        if (level != ProtocolLevel::SSLV3) {
            client.append(shp.clientExtendedRandom);
            server.append(shp.serverExtendedRandom);
        }
        result = GenerateKeyBlock(shp, level, text("master secret"), premaster, client, server, master.span());
    }
    // Stored only on success, so a returned error leaves the session's previous secret as it was.
    if (result == 0)
        shp.session->masterSecret = std::move(master);
    return result;
}

int MakeReadWriteKeys(SSLHandle& shp, ProtocolLevel level) {
    const CipherSpec& spec = shp.pendingCipherSpec;
    checkSize("hash", spec.Hash_Size, largestHash, " too big");
    checkSize("key", spec.Key_Size, largestKey, " too big");
    checkSize("IV", spec.IV_Size, largestIV, " is bad");
    // The secret must come from MakeMasterSecret or from a resumed session. Keys expanded from an
    // empty one would be known to everybody.
    if (shp.session->masterSecret.empty()) {
        traceMessage("No masterKey; Protocol error!!", ZVTTraceMask::failure);
        throwRecord(Code::unknown, "");
    }
    // For export40, cutKeyBlock takes no IVs from the block, since makeExportKeys derives them.
    const std::uint32_t ivSize = spec.Strength == CipherSpec::export40 ? 0 : spec.IV_Size;
    // Twice the sum, for client and server. The expansion below puts the server's random first,
    // the reverse of the master secret.
    ZVTBuffer block = makeSecret(2 * (spec.Hash_Size + spec.Key_Size + ivSize));
    const int result =
        GenerateKeyBlock(shp, level, text("key expansion"), shp.session->masterSecret, view(shp.serverRandom), view(shp.clientRandom), block.span());
    return result != 0 ? result : cutKeyBlock(shp, level, block);
}

int UpdateWriteKey(SSLHandle& shp, ProtocolLevel level) {
    // A client writes with the client's keys. If the cipher is not offered, makeDirection throws
    // before the assignment, and the old direction stays in use.
    shp.write = makeDirection(shp, level, !shp.isServer, KRYContext::seals);
    // Must follow the assignment, because the limit is computed from shp.write.
    shp.maxRecordPlaintext = getRecordPlaintextLimit(shp);
    return 0;
}

int UpdateReadKey(SSLHandle& shp, ProtocolLevel level) {
    // The opposite of writing: a server reads what the client has sealed.
    shp.read = makeDirection(shp, level, shp.isServer, KRYContext::opens);
    return 0;
}

int MakeFinishMessage(SSLHandle& shp, ProtocolLevel level, bool own, std::span<std::uint8_t> out, std::uint32_t* length) {
    // True if the sender is the server. On a client, `own` false equals isServer false, so the
    // peer's message gets the server's label.
    const bool byServer = own == shp.isServer;
    const ZVTASNCBuffer master = shp.session->masterSecret;
    if (level != ProtocolLevel::SSLV3) {
        *length = 12;
        // A Finished message does not cover itself, so the peer's must be computed before it is
        // added to handshakeBuffer. `out` needs room for 12 bytes, or 36 in SSLv3.
        const ZVTBuffer transcript = hashTranscript(shp, level);
        if (transcript.empty())
            return Code::internal;
        return PRF(shp, level, out.first(*length), master, text(byServer ? "server finished" : "client finished"), transcript);
    }

    *length = 36;
    // SSLv3 pads its nested hash with 48 bytes for MD5 but only 40 for SHA-1; the shorter pads are
    // cut from the longer ones.
    constexpr unsigned md5PadLength = 48, sha1PadLength = 40;
    const std::string pad1(md5PadLength, '\x36'), pad2(md5PadLength, '\x5c');
    const ZVTASNCBuffer sender = text(byServer ? "SRVR" : "CLNT");
    const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(shp);
    const ZVTBuffer md5Value = md5(factory, {master, text(pad2), md5(factory, {shp.handshakeBuffer, sender, master, text(pad1)})});
    const ZVTASNCBuffer shortPad1 = text(pad1).sub(0, sha1PadLength), shortPad2 = text(pad2).sub(0, sha1PadLength);
    const ZVTBuffer sha1Value = sha1(factory, {master, shortPad2, sha1(factory, {shp.handshakeBuffer, sender, master, shortPad1})});
    std::copy_n(md5Value.getValue(), md5Value.getLength(), out.begin());
    std::copy_n(sha1Value.getValue(), sha1Value.getLength(), out.begin() + md5Value.getLength());
    return 0;
}

// Subtracts the most that protection can add, so that the protected record still fits into the
// fragment length. Without a session, that length is 16384.
std::uint32_t getRecordPlaintextLimit(const SSLHandle& shp) {
    const CipherSpec& spec = shp.write.cipherSpec;
    const std::uint32_t whole = shp.session ? shp.session->maxFragmentLength : 16384;
    if (spec.Cipher_Alg == CipherSpec::noCipher && spec.Hash_Alg == CipherSpec::noHash)
        return whole;
    switch (spec.Cipher_Type) {
        case CipherSpec::aead:
            return whole - spec.AEAD_Expansion;
        case CipherSpec::block:
            // Assumes the worst padding, Block_Size - 1 bytes, plus its length byte. With 16-byte
            // blocks, a 20-byte MAC and a 16-byte IV per record, 16384 leaves 16384 - 15 - 20 - 16
            // - 1 = 16332.
            return whole - (spec.Block_Size - 1) - spec.Hash_Size - (shp.write.protection ? shp.write.protection->getPrefixLength() : 0) - 1;
        default:
            return whole - spec.Hash_Size;
    }
}
