// DTLS over UDP with the openssl and GnuTLS tools, in both roles.

#include <arpa/inet.h>
#include <poll.h>

#include <chrono>
#include <fstream>
#include <sstream>

#include "peers/programs.h"
#include "support/largeleaf.h"

namespace {

enum Speaks { only10, only12, both };

// The suite is the one that both ends must agree on. The flags for extensions set up the library's
// side only.
struct DatagramCase {
    const char* name;
    Speaks own, peer;
    const char* suite;
    bool encryptThenMac = false, extendedMasterSecret = false;
    bool clientCertificate = false, largeChain = false;

    // Version 1.2 is used unless one end is limited to 1.0: both with only10 gives 1.0, only12
    // with both gives 1.2.
    bool isVersion12() const { return own != only10 && peer != only10; }
};
// Where one end speaks both versions and the other only one, the row also tests the choice of the
// version.
const DatagramCase datagramCases[] = {
    {"RSA_GCM", only12, only12, "TLS_RSA_WITH_AES_128_GCM_SHA256"},
    {"ECDHE_GCM", only12, only12, "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384", false, true},
    {"ECDHE_ChaCha20", both, only12, "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256"},
    {"ECDHE_CBC", only12, both, "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA"},
    {"EncryptThenMac", only12, only12, "TLS_RSA_WITH_AES_256_CBC_SHA", true},
    {"clientCertificate", only12, only12, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", false, true, true},
    {"largeChain", only12, only12, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", false, true, true, true},
    {"old", only10, only10, "TLS_RSA_WITH_AES_128_CBC_SHA"},
    {"oldEncryptThenMac", both, only10, "TLS_RSA_WITH_AES_256_CBC_SHA", true, true},
    {"oldClientCertificate", only10, both, "TLS_RSA_WITH_AES_128_CBC_SHA", false, true, true},
    {"oldLargeChain", only10, only10, "TLS_RSA_WITH_AES_128_CBC_SHA", false, false, true, true},
};
constexpr int smallMtu = 256;

using Clock = std::chrono::steady_clock;
// Set by converse before each handshake, and checked in readFromSocket, which has no other way to
// learn the deadline.
Clock::time_point endOfPatience;  // the library would repeat its flights to a silent peer for minutes

// Waits at most 100 ms for a datagram. Then it gives control back with ZVT_IO_WOULD_BLOCK, so that
// the library can repeat lost flights and the deadline is checked again. After the deadline it
// returns an error, which ends the conversation.
int readFromSocket(void*, int fd, char* buffer, int length, void*) {
    if (Clock::now() > endOfPatience) {
        ADD_FAILURE() << "the peer sends nothing more";
        return -1;
    }
    pollfd ready{fd, POLLIN, 0};
    return poll(&ready, 1, 100) > 0 ? static_cast<int>(recv(fd, buffer, static_cast<std::size_t>(length), 0)) : ZVT_IO_WOULD_BLOCK;
}
// The socket has been connected to the peer, so no address is needed here.
int writeToSocket(void*, int fd, char* buffer, int length, void*) {
    return static_cast<int>(send(fd, buffer, static_cast<std::size_t>(length), 0));
}

sockaddr_in loopbackPort(int port) {
    return {.sin_family = AF_INET, .sin_port = htons(static_cast<std::uint16_t>(port)), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
}

// Returns the socket and its port.
std::pair<int, int> bindAnyPort() {
    // With port 0 the kernel chooses a free one, and getsockname tells which.
    const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = loopbackPort(0);
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(fd, reinterpret_cast<sockaddr*>(&address), size), 0);
    getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size);
    return {fd, ntohs(address.sin_port)};
}

// UDP has no accept, so only the kernel's table shows that a server is there.
bool isPortTaken(int port) {
    std::ostringstream wanted, table;
    // The table shows local ports in uppercase hexadecimal, followed by the remote address, which
    // is zero while a socket is not connected. For port 4444 the text is ":115C 00000000". The
    // longer zero address of IPv6 begins with the same digits.
    wanted << ':' << std::uppercase << std::hex << port << " 00000000";
    // Reads both tables, because the server may listen on an IPv6 socket that also takes IPv4.
    table << std::ifstream("/proc/net/udp").rdbuf() << std::ifstream("/proc/net/udp6").rdbuf();
    return table.str().find(wanted.str()) != std::string::npos;
}

class DatagramPeers : public ::testing::TestWithParam<DatagramCase> {
protected:
    const Authority& authority = Authority::get();
    const DatagramCase& row = GetParam();
    const pki::Identity& identity = row.largeChain ? largeLeaf() : authority.rsa;  // both ends have the same key
    const pki::Folder folder;
    const std::string keyFile = folder.write("key.pem", identity.keyPEM() + identity.certificatePEM());
    // Goes to the library as well as to the tools. With 256 bytes, a large chain has to be cut
    // into many fragments.
    const std::string mtu = std::to_string(row.largeChain ? smallMtu : 1400);

    static const pki::Identity& largeLeaf() {
        // Made once and shared by all rows that need it.
        static const pki::Identity leaf = makeLargeLeaf(Authority::get().root);
        return leaf;
    }

    // The row's suite may not exist in DTLS 1.0, as with GCM. Rows that expect 1.2 therefore give
    // a CBC suite for 1.0. Each extension is switched by the same flag for both roles, so one
    // function serves clients and servers.
    Environment makeEnvironment(int sessionType) const {
        return Environment(sessionType, pki::keyring({{identity, "own"}}, {authority.root}),
                           {{ZVT_KEYRING_LABEL, "own"},
                            {ZVT_PROTOCOL_DTLSV10, row.own != only12},
                            {ZVT_PROTOCOL_DTLSV12, row.own != only10},
                            {ZVT_DTLSV12_CIPHER_SPECS_EX, row.suite},
                            {ZVT_DTLSV10_CIPHER_SPECS_EX, row.isVersion12() ? "TLS_RSA_WITH_AES_128_CBC_SHA" : row.suite},
                            {ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE, row.encryptThenMac},
                            {ZVT_SSL_EXTN_ENCRYPTTHENMAC_SERVER_ENABLE, row.encryptThenMac},
                            {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE, row.extendedMasterSecret},
                            {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_SERVER_ENABLE, row.extendedMasterSecret},
                            {ZVT_SSL_EXTN_ENCRYPTTHENMAC_CRITICAL, row.encryptThenMac},
                            {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CRITICAL, row.extendedMasterSecret},
                            {ZVT_DTLS_PMTU, std::stoi(mtu)}});
    }
    // The option -dtls leaves the version open, the others fix it. Security level 0 is needed
    // because newer versions of OpenSSL refuse the SHA-1 signatures of DTLS 1.0 at higher levels.
    // The certificate is given in both roles; a client shows it only if asked.
    Arguments opensslOptions() const {
        const char* const version = row.peer == both ? "-dtls" : row.peer == only12 ? "-dtls1_2" : "-dtls1";
        return {version, "-cipher", "ALL:@SECLEVEL=0", "-mtu", mtu, "-cert", keyFile, "-CAfile", authority.rootFile, "-verify_return_error"};
    }
    Arguments gnutlsOptions() const {
        // All versions are removed from the priority string first, then the wanted ones are added.
        // A peer with both gets ":+VERS-DTLS1.2:+VERS-DTLS1.0".
        const std::string versions = std::string(row.peer != only10 ? ":+VERS-DTLS1.2" : "") + (row.peer != only12 ? ":+VERS-DTLS1.0" : "");
        // GnuTLS gives up if one of its own flights has more than some thirty records. So it may send larger ones, but what it receives is still cut
        // into small pieces.
        return {"--udp",
                "--mtu",
                row.largeChain ? std::to_string(2 * smallMtu) : mtu,
                "--priority",
                "NORMAL:+RSA:-VERS-ALL" + versions,
                "--x509certfile",
                keyFile,
                "--x509keyfile",
                keyFile,
                "--x509cafile",
                authority.rootFile};
    }

    // The callback reports every 100 ms without a datagram as blocking, so the read is repeated.
    // The loop cannot run for ever, because the callback fails after endOfPatience.
    static std::string readDatagram(Connection& connection) {
        char text[100];
        int count = 0, code;
        do
            code = zvt_secure_soc_read(connection.handle, text, sizeof text, &count);
        while (code == ZVT_WOULD_BLOCK);
        EXPECT_OK(code);
        return {text, static_cast<std::size_t>(count)};
    }

    // Runs the whole conversation on a socket that is already connected to the peer. If the peer
    // echoes, the library's own text must come back. Otherwise the text goes through the peer's
    // input to the library, and a reply must appear in the peer's output.
    void converse(int sessionType, int fd, Process& peer, bool echoes) {
        const Environment environment = makeEnvironment(sessionType);
        // One deadline covers the handshake and the data after it. It has to be set first, because
        // the callbacks read it.
        endOfPatience = Clock::now() + std::chrono::seconds(patience());
        Connection connection(environment, fd);
        DtlsIoCallbackRecord callbacks{ZVT_DTLS_IO_VERSION, readFromSocket, writeToSocket};
        // Must come before the handshake, whose datagrams already pass through these callbacks.
        ASSERT_OK(zvt_attribute_set_callback(connection.handle, ZVT_DTLS_IO_CALLBACK, &callbacks));
        ASSERT_OK(connection.handshake()) << peer.output();
        EXPECT_EQ(getText(connection.handle, ZVT_CONNECT_CIPHER_SPEC_EX), row.suite);
        EXPECT_EQ(getEnum(connection.handle, ZVT_PROTOCOL_USED), row.isVersion12() ? ZVT_PROTOCOL_USED_DTLSV12 : ZVT_PROTOCOL_USED_DTLSV10);
        if (echoes)
            EXPECT_OK(connection.write("over here\n"));
        else
            peer.send("over here\n");
        EXPECT_EQ(readDatagram(connection), "over here\n") << peer.output();
        if (!echoes) {
            EXPECT_OK(connection.write("and back\n"));
            EXPECT_TRUE(peer.waitFor("and back\n")) << peer.output();
        }
        EXPECT_OK(connection.shutdown());
    }

    void beClient(const std::function<Arguments(const std::string& port)>& command, bool echoes) {
        // This socket keeps its port while the next one is reserved, so the two ports differ.
        const int fd = bindAnyPort().first;
        const auto [reserved, port] = bindAnyPort();
        // The tools need a port number on their command line. A free one is found by binding it,
        // and is released here so that the server can take it.
        close(reserved);
        Process server(command(std::to_string(port)));
        for (int waited = 0; !isPortTaken(port); ++waited) {
            // Each turn waits 10 ms, so patience() * 100 turns make patience() seconds.
            ASSERT_LT(waited, patience() * 100) << "nobody listens: " << server.output();
            poll(nullptr, 0, 10);
        }
        const sockaddr_in address = loopbackPort(port);
        // Connects only now that the server listens. A datagram to a closed port would come back
        // as an error on the connected socket.
        ASSERT_EQ(connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        converse(ZVT_CLIENT_SESSION, fd, server, echoes);
    }

    void beServer(const std::function<Arguments(const std::string& port)>& command) {
        // Bound before the client starts, so its first datagram waits in the queue.
        const auto [fd, port] = bindAnyPort();
        Process client(command(std::to_string(port)));
        pollfd ready{fd, POLLIN, 0};
        ASSERT_EQ(poll(&ready, 1, patience() * 1000), 1) << "nobody sends: " << client.output();
        sockaddr_in address{};
        socklen_t size = sizeof address;
        char first;
        // Learns the client's address from its first datagram. MSG_PEEK leaves the datagram in the
        // queue for the library; a normal read of one byte would discard the rest of it.
        ASSERT_EQ(recvfrom(fd, &first, 1, MSG_PEEK, reinterpret_cast<sockaddr*>(&address), &size), 1);
        // From here on the kernel delivers only datagrams from this client, and send needs no
        // address.
        ASSERT_EQ(connect(fd, reinterpret_cast<sockaddr*>(&address), size), 0);
        converse(row.clientCertificate ? ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL : ZVT_SERVER_SESSION, fd, client, false);
    }
};

TEST_P(DatagramPeers, clientOfOpenssl) {
    // Without -Verify the server does not ask for a certificate, although the library always has
    // one.
    const Arguments demand = row.clientCertificate ? Arguments{"-Verify", "2"} : Arguments{};
    beClient(
        [&](const std::string& port) {
            return Arguments{"openssl", "s_server", "-accept", "127.0.0.1:" + port} + opensslOptions() + demand;
        },
        false);
}

TEST_P(DatagramPeers, serverOfOpenssl) {
    // The client gets no option for its certificate here: whether it is asked for depends on the
    // session type that beServer chooses.
    beServer([&](const std::string& port) { return Arguments{"openssl", "s_client", "-connect", "127.0.0.1:" + port} + opensslOptions(); });
}

TEST_P(DatagramPeers, clientOfGnutls) {
    const Arguments demand = {row.clientCertificate ? "--require-client-cert" : "--disable-client-cert"};
    // With --echo the server returns what it receives, so converse gets true and does not type
    // into the peer.
    beClient([&](const std::string& port) { return Arguments{"gnutls-serv", "--echo", "--port", port} + gnutlsOptions() + demand; }, true);
}

TEST_P(DatagramPeers, serverOfGnutls) {
    beServer([&](const std::string& port) {
        // The tool connects to an address, but the certificate in authority.rsa is made out to
        // localhost, so the name to check is given separately.
        return Arguments{"gnutls-cli", "--port", port, "--verify-hostname", "localhost"} + gnutlsOptions() + Arguments{"127.0.0.1"};
    });
}

INSTANTIATE_TEST_SUITE_P(Cases, DatagramPeers, ::testing::ValuesIn(datagramCases), [](const auto& test) { return std::string(test.param.name); });

}  // namespace
