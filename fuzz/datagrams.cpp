// A whole DTLS server and a whole DTLS client. An input is
//
//     one byte that chooses role and settings | { two bytes of length | a datagram of the peer } ...
//
// with the text of protected records in the clear. A datagram without bytes stands for two seconds of silence.

#include "dtls/timer.h"
#include "support/datagramend.h"
#include "support/preparation.h"
#include "support/setting.h"

namespace {

// Bits of an input's first byte; its two highest bits have no effect. Version 1.2 is on unless
// withoutVersion12 is set, and that bit also turns 1.0 on, so one version is always left: 2 gives
// both, 4 gives 1.0 alone.
enum Choice : unsigned char { asServer = 1, withVersion10 = 2, withoutVersion12 = 4, withClientCertificate = 8, withCBC = 16, asStream = 32 };

const std::filesystem::path corpus = ZVT_FUZZ_FOUND;
// Moves only when an input holds an empty datagram, and is not set back between inputs.
DTLSClock::Time now;

class Application : public DatagramEnd {
public:
    explicit Application(unsigned choice) {
        static const std::string keyring = loadKeyring(corpus.string() + ".pem");
        const int serverType = choice & withClientCertificate ? ZVT_SERVER_SESSION_WITH_CL_AUTH : ZVT_SERVER_SESSION;
        const Settings settings = {
            {ZVT_SESSION_TYPE, choice & asServer ? serverType : ZVT_CLIENT_SESSION},
            {ZVT_KEYRING_DATA, keyring},
            {ZVT_KEYRING_LABEL, "own"},
            {ZVT_USE_IO_EVENTS_HANDSHAKE, 1},
            {ZVT_PROTOCOL_DTLSV10, (choice & (withVersion10 | withoutVersion12)) != 0},
            {ZVT_PROTOCOL_DTLSV12, (choice & withoutVersion12) == 0},
            {ZVT_DTLSV12_CIPHER_SPECS_EX, choice & withCBC ? "TLS_RSA_WITH_AES_128_CBC_SHA" : "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256"},
            {ZVT_DTLS_PMTU, choice & asStream ? 0 : -1},
        };
        require(zvt_environment_open(&d_environment), "open");
        for (const Setting& setting : settings)
            require(setting.apply(d_environment), "setting");
        require(zvt_environment_init(d_environment), "init");
        require(open(d_environment), "connection");
    }
    ~Application() {
        require(zvt_secure_soc_close(&handle), "close");
        require(zvt_environment_close(&d_environment), "close");
    }

    // Shakes hands, then echoes.
    void step() {
        // The initial code makes the first step start the handshake. While it still wants to read,
        // the next step continues it; 0 leads on to reading, and after any other code all later
        // steps do nothing.
        if (d_code == ZVT_EVENT_IO_WANT_READ)
            d_code = handshake();
        std::vector<std::string> received;
        if (d_code == 0)
            d_code = readAll(received);
        // Does not depend on d_code, so data gathered before readAll() ended with an error are
        // echoed too.
        for (const std::string& data : received)
            write(data);
    }

private:
    void* d_environment = nullptr;
    int d_code = ZVT_EVENT_IO_WANT_READ;
};

std::string recordHonestPeer(unsigned choice) {
    constexpr int rounds = 4;  // enough for a handshake
    // Flipping asServer gives the peer the other role with the same settings: 17, a server with
    // CBC, meets 16, a client with CBC.
    Application own(choice), peer(choice ^ asServer);
    std::string input(1, static_cast<char>(choice));
    for (int round = 0; round < rounds; ++round) {
        own.step();
        own.deliverTo(peer);
        peer.step();
        // Comes after the peer's last step, so that the data and the shutdown are in the output
        // that is recorded just below.
        if (round == rounds - 1) {
            require(peer.write("hello"), "honest peer");
            require(peer.operate(ZVT_SOC_SHUTDOWN), "honest peer");
        }
        // The length goes first, high byte first: a datagram of 300 bytes follows 01 2C.
        for (const std::string& datagram : peer.output)
            input += std::string{static_cast<char>(datagram.size() >> 8), static_cast<char>(datagram.size())} + datagram;
        peer.deliverTo(own);
    }
    return input;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    // Must come before the recordings, so that they run on this clock as well.
    DTLSClock::source = [] { return now; };
    for (const unsigned role : {0, int{asServer}}) {
        for (const unsigned options : {0, withVersion10 | withClientCertificate, withoutVersion12 | withClientCertificate, withCBC | asStream})
            std::ofstream(corpus / ("honest-" + std::to_string(role | options)), std::ios::binary) << recordHonestPeer(role | options);
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* bytes, std::size_t size) {
    constexpr std::size_t lengthSize = 2;
    if (size == 0)
        return 0;
    Application application(bytes[0]);
    // Runs before any datagram is there, because a client has to speak first.
    application.step();
    for (std::size_t at = 1; at + lengthSize <= size;) {
        // A length beyond the end is cut to what is left: with 6 bytes in all and at = 1, a length
        // of 500 becomes 3. The loop condition keeps the subtraction from wrapping around, and a
        // single last byte is ignored.
        const std::size_t length = std::min<std::size_t>(bytes[at] << 8 | bytes[at + 1], size - at - lengthSize);
        if (length == 0)
            now += std::chrono::seconds(2);
        else
            application.input.emplace_back(reinterpret_cast<const char*>(bytes + at + lengthSize), length);
        at += lengthSize + length;
        application.step();
        // Nobody reads the answers, since the peer's datagrams are fixed in advance.
        application.output.clear();
    }
    return 0;
}
