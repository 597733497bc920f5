// The programs that newcomers copy: the clients in the README and in the header, and the examples.

#include <poll.h>
#include <sys/socket.h>

#include <atomic>
#include <filesystem>

#include "peers/programs.h"

extern "C" {
#include "datagram.h"

int greet(int fd, const char* host);            // compiled from the text of the README
int greetAsInHeader(int fd, const char* host);  // compiled from the first comment of zvtssl.h

std::atomic<int> routeError{0};  // the system's error while there is no route to the peer
ssize_t sendOverRoute(int fd, const void* bytes, std::size_t length, int flags) {
    return routeError != 0 ? (errno = routeError, -1) : send(fd, bytes, length, flags);
}
}

namespace {

struct WorkingFolder {
    std::filesystem::path before = std::filesystem::current_path();
    explicit WorkingFolder(const std::string& folder) { std::filesystem::current_path(folder); }
    ~WorkingFolder() { std::filesystem::current_path(before); }
};

// Runs one of the clients from README and header, connected to a server on this machine.
class ShownClient : public ::testing::TestWithParam<int (*)(int fd, const char* host)> {
protected:
    const Authority& authority = Authority::get();

    // Returns the client's result; `serve` accepts the connection.
    int greet(const std::function<void(const Listener&)>& serve) {
        const pki::Folder folder;
        folder.write("root.pem", authority.root.certificatePEM());
        const WorkingFolder inside(folder.path(""));
        const Listener listener;
        int answer = -1;
        std::thread client([&] {
            const int fd = connectTo(listener.port());
            answer = GetParam()(fd, "localhost");
            ::close(fd);
        });
        serve(listener);
        client.join();
        return answer;
    }
};

INSTANTIATE_TEST_SUITE_P(Readme, ShownClient, ::testing::Values(greet));
INSTANTIATE_TEST_SUITE_P(Header, ShownClient, ::testing::Values(greetAsInHeader));

// If a client closes its socket while data are unread, the connection is reset, and the server may never see the client's last words. So the clients
// must read to the end.
TEST_P(ShownClient, isHeardByAServerThatSpeaksFirst) {
    const Environment environment(ZVT_SERVER_SESSION, authority.rsaServer, speak(TLS13));
    const int answer = greet([&](const Listener& listener) {
        Connection server(environment, listener.accept());
        EXPECT_OK(server.handshake());
        EXPECT_OK(server.write("welcome"));
        pollfd waiting{server.fd, POLLIN, 0};
        EXPECT_EQ(poll(&waiting, 1, patienceSeconds * 1000), 1);
        std::this_thread::sleep_for(std::chrono::milliseconds(50));  // time for a client to close too early
        EXPECT_OK(server.write("and more"));
        EXPECT_EQ(server.read(6), "hello\n");
        EXPECT_EQ(server.readCode(), ZVT_ERROR_SOCKET_CLOSED);  // the client has sent its closing alert
    });
    EXPECT_EQ(answer, 0);
}

// In TLS 1.3, the refusal comes when the client is already writing, and its write may find the socket closed. The client must still report the
// server's alert.
TEST_P(ShownClient, tellsThatAServerWantsACertificate) {
    for (const Version& version : {TLS12, TLS13, TLS13, TLS13, TLS13}) {
        const Environment environment(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, authority.rsaServer, speak(version));
        const int answer = greet([&](const Listener& listener) {
            Connection server(environment, listener.accept());
            EXPECT_NE(server.handshake(), 0);
        });
        EXPECT_EQ(answer, ZVT_ERROR_OTHER_FATAL_ALERT);
    }
}

TEST(ExampleDatagrams, outliveARouteThatIsAwayForAMoment) {
    const Authority& authority = Authority::get();
    const Settings dtls{{ZVT_PROTOCOL_DTLSV12, 1}};
    const auto prepare = [](void* environment) { EXPECT_OK(use_datagrams(environment)); };
    const Environment ofServer(ZVT_SERVER_SESSION, authority.rsaServer, dtls, prepare), ofClient(ZVT_CLIENT_SESSION, authority.trust, dtls, prepare);
    int listener = open_datagram_listener(0);
    const int fd = open_datagram_listener(0);
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    ASSERT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size), 0);
    ASSERT_EQ(connect(fd, reinterpret_cast<sockaddr*>(&address), size), 0);

    Connection client(ofClient, fd);
    routeError = ENETUNREACH;
    EXPECT_EQ(client.handshake(), ZVT_EVENT_IO_WANT_READ);
    routeError = 0;
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(patienceSeconds);
    const auto shakeHands = [deadline](Connection& end) {
        int code;
        do
            code = end.handshake();
        while (code == ZVT_EVENT_IO_WANT_READ && std::chrono::steady_clock::now() < deadline);
        return code;
    };
    std::thread other([&] { EXPECT_OK(shakeHands(client)); });
    int accepted;
    do
        accepted = accept_datagram_client(&listener);
    while (accepted < 0 && std::chrono::steady_clock::now() < deadline);
    Connection server(ofServer, accepted);
    EXPECT_OK(shakeHands(server));
    other.join();

    for (const int error : {ENETUNREACH, EHOSTUNREACH, ENETDOWN, EPERM}) {
        SCOPED_TRACE(strerror(error));
        routeError = error;
        EXPECT_OK(client.write("lost"));
        routeError = 0;
        EXPECT_OK(client.write("sent"));
        EXPECT_EQ(server.read(4), "sent");
    }
    ::close(listener);
}

#ifdef ZVT_EXAMPLE_CLIENT
TEST(ExampleClient, tellsWhatItKnows) {
    const Authority& authority = Authority::get();
    const pki::Identity nameless = pki::makeLeaf("/", authority.root, {.extensions = {{"subjectAltName", "critical,DNS:localhost"}}});
    const Environment environment(ZVT_SERVER_SESSION, pki::keyring({{nameless, "own"}}, {authority.root}), speak(TLS13));
    const Listener listener;
    Process client({ZVT_EXAMPLE_CLIENT, "127.0.0.1", std::to_string(listener.port()), "--name", "localhost", "--ca", authority.rootFile});
    {
        Connection server(environment, listener.accept());
        ASSERT_OK(server.handshake()) << client.output();
        EXPECT_OK(server.write("whole page\n"));
        EXPECT_TRUE(client.waitFor("whole page"));
    }
    EXPECT_EQ(client.wait(), 1) << "this end looks like a cut connection";
    const std::string told = client.output();
    EXPECT_NE(told.find("peer with a certificate that has no subject"), std::string::npos) << told;
    EXPECT_NE(told.find("closed without a goodbye"), std::string::npos) << told;
}

TEST(ExampleClient, namesTheOptionThatHelps) {
    const Authority& authority = Authority::get();
    const struct {
        int role;
        const Version& version;  // the server's
        const char* protocols;   // the client's
        const char* option;
    } cases[] = {{ZVT_SERVER_SESSION, TLS12, "tls1.3", "--protocols"},
                 {ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, TLS12, "tls1.2", "--label"},
                 {ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, TLS13, "tls1.3", "--label"}};
    for (const auto& test : cases) {
        const Environment environment(test.role, authority.rsaServer, speak(test.version));
        const Listener listener;
        Process client({ZVT_EXAMPLE_CLIENT, "localhost", std::to_string(listener.port()), "--ca", authority.rootFile, "--protocols", test.protocols});
        {
            Connection server(environment, listener.accept());
            EXPECT_NE(server.handshake(), 0);
        }
        EXPECT_EQ(client.wait(), 1);
        EXPECT_NE(client.output().find(test.option), std::string::npos) << client.output();
    }
}

TEST(ExampleClient, refusesAShortKeyAlsoWithoutTls13) {
    const Authority& authority = Authority::get();
    const pki::Identity weak = pki::makeLeaf("localhost", authority.root, {.key = pki::KeyKind::RSA, .rsaBits = 1024});
    const Environment environment(ZVT_SERVER_SESSION, pki::keyring({{weak, "own"}}, {authority.root}), speak(TLS12));
    const Listener listener;
    Process client({ZVT_EXAMPLE_CLIENT, "localhost", std::to_string(listener.port()), "--ca", authority.rootFile, "--protocols", "tls1.2"});
    {
        Connection server(environment, listener.accept());
        EXPECT_NE(server.handshake(), 0);
    }
    EXPECT_EQ(client.wait(), 1);
    EXPECT_NE(client.output().find("INCORRECT_KEYSIZE"), std::string::npos) << client.output();
}

// With --reconnect, the client keeps a copy of its input in a file, and sends it each time. If the disk has no room for all of it, it must send
// nothing.
TEST(ExampleClient, sendsNoPartOfItsInput) {
    const std::string smallFiles = "trap '' XFSZ; ulimit -f 8; head -c 100000 /dev/zero | ";  // to the client, the disk is full
    const std::string command =
        ZVT_EXAMPLE_CLIENT " localhost " + std::to_string(freePort()) + " --ca " + Authority::get().rootFile + " --reconnect 1";
    Process client({"sh", "-c", smallFiles + command});
    EXPECT_EQ(client.wait(), 1);
    EXPECT_NE(client.output().find("temporary file"), std::string::npos) << client.output();
}

TEST(Demonstration, tellsThatItsPortIsTaken) {
    const Listener listener;
    Process demo({ZVT_DEMO, std::filesystem::path(ZVT_EXAMPLE_SERVER).parent_path(), std::to_string(listener.port())});
    EXPECT_EQ(demo.wait(), 1);
    EXPECT_NE(demo.output().find("in use"), std::string::npos) << demo.output();
}

// A server with an expired certificate must not start. Otherwise only its clients would notice.
TEST(ExampleServer, doesNotListenWithACertificateThatHasExpired) {
    const Authority& authority = Authority::get();
    const pki::Identity expired = pki::makeLeaf("localhost", authority.root, {.fromDays = -3, .toDays = -2});
    const pki::Folder folder;
    const std::string file = folder.write("own.pem", pki::keyring({{expired, "own"}}, {authority.root}));
    for (const char* const label : {"", "own"}) {
        Process server({ZVT_EXAMPLE_SERVER, "--keyring", file, "--label", label});
        EXPECT_FALSE(server.waitFor("listening on")) << server.output();
        EXPECT_EQ(server.wait(), 1);
        EXPECT_NE(server.output().find("has expired"), std::string::npos) << server.output();
    }
}

// An expired root in the keyring must not stop the server, because its clients may know another root.
TEST(ExampleServer, listensThoughItsRootHasEnded) {
    const pki::Identity root = pki::makeAuthority("Ended", {.fromDays = -3, .toDays = -2});
    const pki::Folder folder;
    const std::string file = folder.write("own.pem", pki::keyring({{pki::makeLeaf("localhost", root), "own"}}, {root}));
    Process server({ZVT_EXAMPLE_SERVER, "--port", std::to_string(freePort()), "--keyring", file});
    EXPECT_TRUE(server.waitFor("listening on")) << server.output();
}

// While nobody can say whether the server's certificate has been revoked, most clients still accept it.
TEST(ExampleServer, listensThoughItsResponderIsGone) {
    const pki::Folder folder;
    const std::string file = folder.write("own.pem", Authority::get().rsaServer);
    const std::string check = "enum:" + std::to_string(ZVT_OCSP_ENABLE) + "=1";
    const std::string responder = "buffer:" + std::to_string(ZVT_OCSP_URL) + "=http://127.0.0.1:" + std::to_string(freePort());
    Process server({ZVT_EXAMPLE_SERVER, "--port", std::to_string(freePort()), "--keyring", file, "--attribute", check, "--attribute", responder});
    EXPECT_TRUE(server.waitFor("listening on")) << server.output();
}

// If --label names a key, the file must have it. Only without --label may a setting with --attribute select another key, such as one on a token.
TEST(ExampleServer, doesNotListenWithoutTheKeyOfItsLabel) {
    const pki::Folder folder;
    const std::string file = folder.write("own.pem", Authority::get().rsaServer);
    const std::string setting = "enum:" + std::to_string(ZVT_OCSP_ENABLE) + "=0";
    Process server({ZVT_EXAMPLE_SERVER, "--keyring", file, "--label", "other", "--attribute", setting});
    EXPECT_FALSE(server.waitFor("listening on")) << server.output();
    EXPECT_EQ(server.wait(), 1);
    EXPECT_NE(server.output().find("--label"), std::string::npos) << server.output();
}
#endif

}  // namespace
