/*
 * Builds both ends of a connection in one thread, with working keys but without a handshake, for
 * tests of the record layer. A ConnectionPair makes two connected sockets and gives one to each
 * Side, which assembles the objects that the engine needs; agree() then derives the same keys on
 * both. The sides' socket calls pass through throttled(), which can shorten or refuse them and
 * counts them. Its counters belong to the thread and not to a pair, so a new pair resets them for
 * an older one as well.
 */
#include "record/connectionpair.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <numeric>

#include "state/environment/keys.h"
#include "support/bytes.h"
#include "support/pki.h"

namespace {

// In the first two, 0 means no limit.
thread_local int bytesAtOnce = 0, callsAllowed = 0, callsLeft = 0, callCount = 0;

// After throttle(1, 1), the first call moves one byte and takes callsLeft from 1 to 0. The second
// finds 0, restores 1 and reports a block, and so on in turns. Refused calls count in callCount
// too.
template <class Call>
int throttled(int length, Call call) {
    ++callCount;
    if (callsAllowed != 0 && callsLeft-- == 0) {
        callsLeft = callsAllowed;
        return ZVT_IO_WOULD_BLOCK;
    }
    return static_cast<int>(call(static_cast<std::size_t>(bytesAtOnce != 0 ? std::min(length, bytesAtOnce) : length)));
}
int readSocket(int fd, char* buffer, int length, void*) {
    return throttled(length, [=](std::size_t count) { return recv(fd, buffer, count, 0); });
}
// MSG_NOSIGNAL turns a write to a closed peer into an error, where SIGPIPE would end the whole
// test program.
int writeSocket(int fd, char* buffer, int length, void*) {
    return throttled(length, [=](std::size_t count) { return send(fd, buffer, count, MSG_NOSIGNAL); });
}

}  // namespace

std::string toHex(ZVTASNCBuffer bytes) {
    std::string text;
    for (const unsigned char byte : bytes) {
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

// Two digits make a byte. A single digit at the end is dropped, so "abc" gives just 0xab, and
// std::stoi throws if a pair does not start with a hex digit.
std::vector<std::uint8_t> fromHex(const std::string& text) {
    std::vector<std::uint8_t> bytes;
    for (std::size_t i = 0; i + 1 < text.size(); i += 2)
        bytes.push_back(static_cast<std::uint8_t>(std::stoi(text.substr(i, 2), nullptr, 16)));
    return bytes;
}

// A linear congruential generator, so equal seeds give equal bytes. Its low bits repeat after
// short periods, hence the shift: seed 1 becomes 1103527590, whose bits 16 to 23 give 0xC6 as the
// first byte.
std::vector<std::uint8_t> makeBytes(std::size_t count, unsigned seed) {
    std::vector<std::uint8_t> bytes(count);
    for (std::uint8_t& byte : bytes)
        byte = static_cast<std::uint8_t>((seed = seed * 1103515245 + 12345) >> 16);
    return bytes;
}

// The engine gets a plain pointer to the connection, while the connection shares ownership of the
// engine.
Side::Side(int fd, bool isServer) : environment(std::make_shared<EnvironmentHandle>()) {
    static const std::string keyring = pki::keyring({}, {pki::makeAuthority("Root")});
    environment->keys->keyringData = ZVTBuffer(text(keyring));
    environment->connectionSettings.ioCallbacks.ioRead = readSocket;
    environment->connectionSettings.ioCallbacks.ioWrite = writeSocket;
    connection = std::make_shared<SecureSocHandle>(environment, std::make_shared<ZVTContext>(*environment));
    connection->fd = fd;
    engine = std::make_shared<SSLHandle>(ProtocolMask::TLSV12, connection.get(), isServer);
    engine->session = std::make_unique<ZvtSSLSession>(isServer);
    connection->sslHandle = engine;
    connection->settings.sessionProtectionIo = false;  // one thread runs both sides, without locks
}
// Without this, the connection would be the engine's last owner and destroy it during its own
// destruction, though the engine points back to it. Now the member `engine`, which goes first,
// releases it while the connection is still whole.
Side::~Side() {
    connection->sslHandle.reset();
}

ConnectionPair::Sockets::Sockets() {
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0)
        throw std::runtime_error("no sockets");
    // One thread serves both ends, so a blocking read of an empty socket would never return.
    for (const int fd : ends)
        fcntl(fd, F_SETFL, O_NONBLOCK);
}
// The sockets are declared before the sides and so are closed after both of them are gone.
ConnectionPair::Sockets::~Sockets() {
    for (const int fd : ends)
        close(fd);
}

ConnectionPair::ConnectionPair() : client(d_sockets.ends[0], false), server(d_sockets.ends[1], true) {
    throttle(0, 0);
}

void ConnectionPair::throttle(int bytesPerCall, int callsBetweenBlocks) {
    bytesAtOnce = bytesPerCall;
    callsAllowed = callsLeft = callsBetweenBlocks;
    callCount = 0;
}
int ConnectionPair::socketCalls() {
    return callCount;
}

// The version's minor number picks the level, so {3, 3} gives TLSV12 and a minor above 3 would
// leave the table. The function may be called again on the same pair to replace its keys. The
// order of the calls matters: the keys come from the master secret, and the last two steps put
// them into use.
void ConnectionPair::agree(ProtocolVersion version, const CipherSpec& spec, bool macLast, bool compressed) {
    const ProtocolLevel levels[] = {ProtocolLevel::SSLV3, ProtocolLevel::TLSV10, ProtocolLevel::TLSV11, ProtocolLevel::TLSV12};
    const ProtocolLevel level = levels[version.minor];
    std::vector<std::uint8_t> premaster{3, 0};
    premaster.resize(48);
    // Fills the 46 bytes after the version with 200 to 245. The derivation tests' expected values
    // depend on these numbers and on the randoms below.
    std::iota(premaster.begin() + 2, premaster.end(), std::uint8_t{200});
    for (Side* side : {&client, &server}) {
        SSLHandle& shp = side->shp();
        shp.version = version;
        shp.pendingCipherSpec = spec;
        shp.pendingCompression = compressed ? 1 : 0;
        shp.session->encryptThenMac = macLast;
        std::iota(shp.clientRandom.begin(), shp.clientRandom.end(), std::uint8_t{0});
        std::iota(shp.serverRandom.begin(), shp.serverRandom.end(), std::uint8_t{100});
        ASSERT_EQ(MakeMasterSecret(shp, level, {premaster.data(), 48}), 0);
        ASSERT_EQ(MakeReadWriteKeys(shp, level), 0);
        ASSERT_EQ(UpdateWriteKey(shp, level), 0);
        ASSERT_EQ(UpdateReadKey(shp, level), 0);
    }
}

// The algorithm codes index the tables, so a cipher must lie in 0 to 8 and a hash in 0 to 4.
// AES_GCM, for example, gets no block size, 4 bytes of IV and a 16-byte tag.
CipherSpec makeSpec(std::uint32_t cipher, std::uint32_t hash, std::uint32_t keySize, std::uint32_t prfHash) {
    constexpr std::uint32_t hashSizes[] = {0, 16, 20, 32, 48};
    constexpr std::uint32_t blockSizes[] = {0, 0, 8, 8, 8, 16, 0, 0, 0};
    constexpr std::uint32_t ivSizes[] = {0, 0, 8, 8, 8, 16, 4, 4, 12};
    CipherSpec spec;
    spec.Cipher_Alg = cipher;
    spec.Hash_Alg = hash;
    spec.Prf_Hash = prfHash;
    spec.Hash_Size = hashSizes[hash];
    spec.Key_Size = keySize;
    spec.Block_Size = blockSizes[cipher];
    spec.IV_Size = ivSizes[cipher];
    // The AEAD ciphers must be tested first. Their block size here is 0, which would make them
    // stream ciphers, as it does for noCipher.
    spec.Cipher_Type = cipher >= CipherSpec::AES_GCM ? CipherSpec::aead : spec.Block_Size != 0 ? CipherSpec::block : CipherSpec::stream;
    spec.Tag_Size = cipher >= CipherSpec::AES_GCM ? 16 : 0;
    spec.Strength = cipher == CipherSpec::noCipher ? CipherSpec::nullCipher : CipherSpec::full;
    return spec;
}

// The list is built at the first call and lives until the program ends, so callers may keep the
// reference.
const std::vector<Suite>& allSuites() {
    constexpr ProtocolVersion ssl30{3, 0}, tls10{3, 1}, tls11{3, 2}, tls12{3, 3};
    constexpr std::uint32_t sha256 = CipherSpec::prfSHA256, sha384 = CipherSpec::prfSHA384;
    static const std::vector<Suite> suites = {
        {"SSLv3_RC4_MD5", ssl30, makeSpec(CipherSpec::RC4, CipherSpec::MD5, 16)},
        {"SSLv3_3DES_SHA", ssl30, makeSpec(CipherSpec::TDEA, CipherSpec::SHA1, 24)},
        {"TLS10_AES_SHA", tls10, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 16)},
        {"TLS10_AES_SHA_macLast", tls10, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 16), true},
        {"TLS11_AES_SHA", tls11, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA1, 32)},
        {"TLS11_3DES_SHA", tls11, makeSpec(CipherSpec::TDEA, CipherSpec::SHA1, 24)},
        {"TLS12_NULL_SHA256", tls12, makeSpec(CipherSpec::noCipher, CipherSpec::SHA256, 0, sha256)},
        {"TLS12_RC4_SHA", tls12, makeSpec(CipherSpec::RC4, CipherSpec::SHA1, 16, sha256)},
        {"TLS12_AES_SHA256", tls12, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA256, 16, sha256)},
        {"TLS12_AES_SHA384", tls12, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA384, 32, sha384)},
        {"TLS12_AES_SHA384_macLast", tls12, makeSpec(CipherSpec::AES_CBC, CipherSpec::SHA384, 32, sha384), true},
        {"TLS12_GCM", tls12, makeSpec(CipherSpec::AES_GCM, CipherSpec::noHash, 32, sha384)},
        {"TLS12_CCM", tls12, makeSpec(CipherSpec::AES_CCM, CipherSpec::noHash, 16, sha256)},
        {"TLS12_ChaCha20", tls12, makeSpec(CipherSpec::ChaCha20Poly1305, CipherSpec::noHash, 32, sha256)},
    };
    return suites;
}
