// A whole client or server of SSL 2.0. An input is
//
//     one byte that chooses role, cipher kind and versions | all that the peer sends, with the text of protected records in the clear
//
// Input that is left after the end of a connection goes to the next one, in which a client offers its session.

#include <openssl/pem.h>

#include <fstream>
#include <memory>

#include "support/application.h"
#include "support/memoryend.h"
#include "support/setting.h"

namespace {

using namespace std::string_literals;

// The digit selects the cipher in the settings, the code names it in messages. Sizes are in bytes;
// a blockSize of 0 means neither padding nor a key argument.
struct Kind {
    const char* digit;
    std::string code;
    std::size_t clearSize, blockSize;
};
// The suffix s keeps the zero bytes: built from a plain literal, each code would end after its
// first byte.
const Kind kinds[] = {{"1", "\x01\x00\x80"s, 0, 0}, {"4", "\x04\x00\x80"s, 11, 8}, {"6", "\x06\x00\x40"s, 0, 8}, {"7", "\x07\x00\xC0"s, 0, 8}};
// The two low bits are an index into kinds, so 6 is a server with kinds[2], whose digit is 6.
enum Choice : unsigned char { kindBits = 3, asServer = 4, withLaterVersions = 8 };

const std::string& keyring() {
    static const std::string text = loadKeyring(ZVT_FUZZ_FOUND ".pem");
    return text;
}

// Returns the first certificate of the keyring as DER. OpenSSL reports success with 1, while
// require() expects 0, hence the comparison. The bytes belong to the caller and are freed once
// they are copied.
std::string ownCertificate() {
    const std::unique_ptr<BIO, decltype(&BIO_free)> text(BIO_new_mem_buf(keyring().c_str(), -1), BIO_free);
    unsigned char* bytes = nullptr;
    long length = 0;
    require(PEM_bytes_read_bio(&bytes, &length, nullptr, PEM_STRING_X509, text.get(), nullptr, nullptr) != 1, "certificate");
    const std::string der(bytes, bytes + length);
    OPENSSL_free(bytes);
    return der;
}

std::string u16(std::size_t number) {
    return {static_cast<char>(number >> 8), static_cast<char>(number)};
}

// A full handshake with a client certificate, and data; from a server also a resumed one. Any MAC and any signature is valid here.
std::string makeHonestPeer(unsigned char choice) {
    const Kind& kind = kinds[choice & kindBits];
    const std::string nonce(16, 'R'), certificate = ownCertificate(), rsaBlock(256, '\x01');
    // A header of two bytes; the set top bit says that no padding length follows.
    const auto bare = [](const std::string& message) { return u16(0x8000 | message.size()) + message; };
    // A header of three bytes, the last one being the padding length. With blocks of 8, "data"
    // gets 4 bytes of padding and a body of 16 + 4 + 4 = 24, so the header is 00 18 04. An empty
    // message gets a whole block. The 16 bytes in front can be left out of the remainder because
    // they fill whole blocks.
    const auto sealed = [&](const std::string& message) {
        const std::size_t padding = kind.blockSize != 0 ? kind.blockSize - message.size() % kind.blockSize : 0;
        const std::string body = std::string(16, 'M') + message + std::string(padding, 'p');
        return u16(body.size()) + static_cast<char>(padding) + body;
    };
    // Data, an empty record, and the "Q" at which run() leaves the connection, so that what
    // follows is kept for the next one.
    const std::string data = sealed("data") + sealed("") + sealed("Q");
    // The choice describes the side being tested, so asServer calls for the messages of a client.
    if (choice & asServer) {
        const std::string clear(kind.clearSize, 'k'), argument(kind.blockSize, 'v');
        return bare("\x01" + u16(2) + u16(3) + u16(0) + u16(nonce.size()) + kind.code + nonce) +
               bare("\x02" + kind.code + u16(clear.size()) + u16(rsaBlock.size()) + u16(argument.size()) + clear + rsaBlock + argument) +
               sealed("\x03" + nonce) + sealed("\x08\x01" + u16(certificate.size()) + u16(rsaBlock.size()) + certificate + rsaBlock) + data;
    }
    const std::string full = "\x04\x00\x01"s + u16(2) + u16(certificate.size()) + u16(3) + u16(nonce.size()) + certificate + kind.code + nonce;
    // The second byte announces a known session. Certificate and cipher list are therefore absent,
    // and their lengths are 0.
    const std::string resumed = "\x04\x01\x01" + u16(2) + u16(0) + u16(0) + u16(nonce.size()) + nonce;
    const std::string verify = sealed("\x05" + nonce), finished = sealed("\x06" + nonce);
    return bare(full) + verify + sealed("\x07\x01" + nonce) + finished + data + bare(resumed) + verify + finished + data;
}

// Returns the number of completed handshakes.
int run(unsigned char choice, std::string input) {
    constexpr int mostConnections = 3;
    const int later = (choice & withLaterVersions) != 0;
    const Settings settings = {{ZVT_SESSION_TYPE, choice & asServer ? ZVT_SERVER_SESSION_WITH_CL_AUTH : ZVT_CLIENT_SESSION},
                               {ZVT_KEYRING_DATA, keyring()},
                               {ZVT_KEYRING_LABEL, "own"},
                               {ZVT_V2_CIPHER_SPECS, kinds[choice & kindBits].digit},
                               {ZVT_PROTOCOL_SSLV3, later},
                               {ZVT_PROTOCOL_TLSV10, later},
                               {ZVT_PROTOCOL_TLSV11, later}};
    // One environment serves all connections of an input, which lets a session pass from one to
    // the next.
    void* environment = nullptr;
    require(zvt_environment_open(&environment), "open");
    for (const Setting& setting : settings)
        require(setting.apply(environment), "setting");
    require(zvt_environment_init(environment), "init");

    int completed = 0;
    for (int count = 0; count < mostConnections && !input.empty(); ++count) {
        MemoryEnd end;
        require(end.open(environment), "connection");
        require(Setting{ZVT_PEER_ID, "peer"}.apply(end.handle), "peer id");
        end.input = input;
        end.isInputOver = true;
        // A failed handshake is merely not counted, because most inputs may end in one.
        completed += end.handshake() == 0;
        for (std::string data; end.read(data) == 0 && data != "Q"; data.clear())
            end.write(data);
        // Takes back what this connection left unread; an empty rest ends the loop.
        input = end.input;
    }
    require(zvt_environment_close(&environment), "close");
    return completed;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    // Stops below withLaterVersions, so recordings cover each kind in both roles with SSL 2.0
    // alone.
    for (unsigned char choice = 0; choice < withLaterVersions; ++choice) {
        const std::string peer = makeHonestPeer(choice);
        // A server must complete its one handshake, a client the full and the resumed one. The
        // comparison gives 0, which require() accepts, when the count is right.
        require(run(choice, peer) != (choice & asServer ? 1 : 2), "honest peer");
        // As an unsigned char the choice is written as one raw byte, not as digits.
        std::ofstream(ZVT_FUZZ_FOUND "/honest-" + std::to_string(choice), std::ios::binary) << choice << peer;
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
    if (size != 0)
        run(static_cast<unsigned char>(bytes[0]), {bytes + 1, size - 1});
    return 0;
}
