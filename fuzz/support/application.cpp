/*
 * Runs a whole TLS client or server on input prepared in advance, and makes the first such inputs
 * itself. The constructor lets two ends talk to each other in memory and stores what the peer
 * said, preceded by the byte that chose the settings. run() turns that byte into an environment
 * again and feeds the rest to a few connections in a row. Recording and replay share serve(), so
 * both react to the command letters in the same way.
 */
#include "support/application.h"

#include <fstream>
#include <set>

#include "support/memoryend.h"
#include "support/preparation.h"
#include "support/setting.h"

namespace {

using Role = FuzzedApplication::Role;

// Names every version, so that none is left at its default: for TLS 1.2 it adds one 1 and four 0
// to the settings given.
Settings only(int version, Settings more = {}) {
    for (const int other : {ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_TLSV10, ZVT_PROTOCOL_TLSV11, ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13})
        more.push_back({other, other == version});
    return more;
}

// The low bits of an input's first byte select a row, the high bits the other settings. No row has a MAC inside a CBC record, because the library
// compares such a MAC itself, and it would never match.
const Settings versions[] = {
    {{ZVT_PROTOCOL_TLSV12, 1}, {ZVT_PROTOCOL_TLSV13, 1}},
    only(ZVT_PROTOCOL_TLSV13, {{ZVT_TLS_EXTN_SEND_EMPTY_KEY_SHARE, 1}, {ZVT_TLSV13_MIDDLEBOXMODE, 1}}),
    only(ZVT_PROTOCOL_TLSV12, {{ZVT_TLSV12_CIPHER_SPECS_EX, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256"}}),
    only(ZVT_PROTOCOL_TLSV12, {{ZVT_TLSV12_CIPHER_SPECS_EX, "TLS_DHE_RSA_WITH_AES_128_GCM_SHA256"}, {ZVT_SSL_DH_PARAMS_EPHEMERAL, 1}}),
    only(ZVT_PROTOCOL_TLSV11, {{ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE, 1}, {ZVT_SSL_EXTN_ENCRYPTTHENMAC_SERVER_ENABLE, 1}}),
    only(ZVT_PROTOCOL_TLSV10, {{ZVT_TLSV10_CIPHER_SPECS_EX, "TLS_RSA_WITH_RC4_128_SHA"}}),
    only(ZVT_PROTOCOL_SSLV3, {{ZVT_V3_CIPHER_SPECS_EX, "TLS_RSA_WITH_RC4_128_SHA"}}),
};
// The row is taken modulo the number of rows. 0x49 has 9 in its low bits, and 9 % 7 = 2 selects
// TLS 1.2 with ECDHE; 0x40 adds the client certificate, while extensions stay out and events stay
// on.
enum Choice : unsigned char { versionBits = 0x1F, withExtensions = 0x20, withClientCertificate = 0x40, withoutEvents = 0x80 };

const Settings extensions = {
    {ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, 1}, {ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}, {ZVT_SSL_EXTN_ALPN, "h2,http/1.1"}};

constexpr std::pair<char, int> commands[] = {{'T', ZVT_SOC_SEND_TICKET},
                                             {'C', ZVT_SOC_REQUEST_CERTIFICATE},
                                             {'R', ZVT_SOC_RENEGOTIATE},
                                             {'N', ZVT_SOC_RENEGOTIATE_NEW},
                                             {'S', ZVT_SOC_SHUTDOWN}};

// Each input gets its own environment, so that it does not depend on the sessions of another input.
class Environment {
public:
    Environment(Role role, unsigned char choice, const std::string& keyring) {
        // Matters to a server only; a client ignores withClientCertificate.
        const int serverType = choice & withClientCertificate ? ZVT_SERVER_SESSION_WITH_CL_AUTH : ZVT_SERVER_SESSION;
        require(zvt_environment_open(&d_handle), "open");
        apply({{ZVT_SESSION_TYPE, role == Role::server ? serverType : ZVT_CLIENT_SESSION},
               {ZVT_KEYRING_DATA, keyring},
               {ZVT_KEYRING_LABEL, "own"},
               {ZVT_USE_IO_EVENTS_HANDSHAKE, (choice & withoutEvents) == 0}});
        // All settings have to be in place before init.
        apply(versions[(choice & versionBits) % std::size(versions)]);
        if (choice & withExtensions)
            apply(extensions);
        require(zvt_environment_init(d_handle), "init");
    }
    ~Environment() { require(zvt_environment_close(&d_handle), "close"); }
    // The destructor closes the handle, so a copy would close it a second time.
    Environment(const Environment&) = delete;
    Environment& operator=(const Environment&) = delete;

    void connect(MemoryEnd& end) const {
        require(end.open(d_handle), "connection");
        require(Setting{ZVT_PEER_ID, "peer"}.apply(end.handle), "peer id");
    }

private:
    void* d_handle = nullptr;

    void apply(const Settings& settings) const {
        for (const Setting& setting : settings)
            require(setting.apply(d_handle), "setting");
    }
};

// Reads data and carries out the commands in them, until no data are left.
void serve(MemoryEnd& end) {
    // Taking the first letter relies on read() returning 0 only together with at least one byte.
    for (std::string data; end.read(data) == 0; data.clear()) {
        for (const auto& [letter, operation] : commands) {
            // Only the first letter counts. Results are ignored, since not every role and version
            // can carry out every command.
            if (data.front() == letter)
                end.operate(operation);
        }
        // The answer starts with a small "e", which is no command. Otherwise two ends that both
        // run serve() would answer each other's echoes.
        if (data.front() == 'E')
            end.write("echo " + data);
    }
}

}  // namespace

FuzzedApplication::FuzzedApplication(Role role, const std::filesystem::path& corpus)
    : d_role(role), d_keyring(loadKeyring(corpus.string() + ".pem")) {
    for (unsigned version = 0; version < std::size(versions); ++version) {
        // Client certificates are recorded only together with extensions, and withoutEvents not at
        // all. Row 2 with both options is 2 + 32 + 64 = 98, which becomes the name honest-98 and
        // the first byte of that file.
        for (const unsigned options : {0, int{withExtensions}, withExtensions | withClientCertificate}) {
            const auto choice = static_cast<unsigned char>(version | options);
            std::ofstream(corpus / ("honest-" + std::to_string(choice)), std::ios::binary) << choice << recordHonestPeer(choice);
        }
    }
}

void FuzzedApplication::run(std::string_view input) const {
    constexpr int mostConnections = 3;
    if (input.empty())
        return;
    const Environment environment(d_role, static_cast<unsigned char>(input.front()), d_keyring);
    // The first byte is used up by the settings. If nothing follows it, no connection is made.
    std::string rest(input.substr(1));
    for (int count = 0; count < mostConnections && !rest.empty(); ++count) {
        MemoryEnd end;
        environment.connect(end);
        end.input = rest;
        end.isInputOver = true;
        // After a failed handshake no data are read, and the next connection starts with whatever
        // this one left.
        if (end.handshake() == 0)
            serve(end);
        rest = end.input;
    }
}

// Records a full handshake followed by most commands, and then a resumed handshake.
std::string FuzzedApplication::recordHonestPeer(unsigned char choice) const {
    constexpr int rounds = 4;  // enough for a handshake
    // Both environments outlive the first script, so the second connection can resume its session.
    const Environment ownSide(d_role, choice, d_keyring), peerSide(d_role == server ? client : server, choice, d_keyring);
    std::string heard;
    for (const std::string_view script : {"ETCRES", "ES"}) {
        MemoryEnd own, peer;
        ownSide.connect(own);
        peerSide.connect(peer);
        // Only the peer's bytes are recorded, as run() replays them to the own side. They are
        // noted before delivery, at the start of a round, so a letter written just before the
        // exchange comes first. What the peer writes in the last round waits for the next
        // exchange.
        const auto exchange = [&](auto step) {
            for (int round = 0; round < rounds; ++round) {
                heard += peer.output;
                peer.deliverTo(own);
                step(own);
                own.deliverTo(peer);
                step(peer);
            }
        };
        std::set<const MemoryEnd*> connected;  // another init would start another handshake
        exchange([&](MemoryEnd& end) {
            if (!connected.contains(&end) && end.handshake() == 0)
                connected.insert(&end);
        });
        // Each letter is sent and answered on its own, so that serve() finds it at the front of
        // the data.
        for (const char letter : script) {
            require(peer.write({&letter, 1}), "honest peer");
            exchange(serve);
            if (letter == 'R') {  // the peer renegotiates too
                // Not required to succeed: TLS 1.3, for one, has no renegotiation.
                peer.operate(ZVT_SOC_RENEGOTIATE);
                exchange(serve);
            }
        }
    }
    return heard;
}
