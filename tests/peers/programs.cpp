/*
 * Starts the command-line tools as child processes with matching options, and supplies the
 * conversations and waiting loops that the peer tests share. The constructors turn a version or a
 * priority into arguments, with the port of a listener or a free one. Once a test has finished its
 * handshake, the talk functions prove that data passes in both directions. The handshake helper
 * runs both ends at once, and uses the same event loop for each.
 */
#include "peers/programs.h"

#include <fcntl.h>
#include <poll.h>

#include <cstdio>
#include <thread>

Settings speak(const Version& version) {
    Settings settings = {{ZVT_PROTOCOL_SSLV2, ZVT_PROTOCOL_SSLV2_OFF}, {ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_SSLV3_OFF}, {ZVT_SSLV2HELLO_ENABLE, 0}};
    // Every version gets an explicit value: speak(TLS12) sets 1 for TLS12 and 0 for the other
    // three.
    for (const Version* each : {&TLS10, &TLS11, &TLS12, &TLS13})
        settings.push_back({each->enable, each->enable == version.enable ? 1 : 0});
    return settings;
}

// Takes the port as a parameter, so that the tool and d_port get the same number from a single
// call of freePort().
OpensslServer::OpensslServer(const Arguments& arguments, int port)
    : Process(Arguments{"openssl", "s_server", "-accept", std::to_string(port)} + arguments), d_port(port) {}
OpensslServer::OpensslServer(const Version& version, const Arguments& more, const std::string& keyFile)
    : OpensslServer(version.openssl + Arguments{"-cert", keyFile} + more, freePort()) {}

OpensslClient::OpensslClient(const Version& version, const Listener& listener, const Arguments& more)
    : Process(Arguments{"openssl", "s_client", "-connect", "127.0.0.1:" + std::to_string(listener.port()), "-CAfile", Authority::get().rootFile,
                        "-verify_return_error"} +
              version.openssl + more) {}

GnutlsServer::GnutlsServer(const std::string& priority, const Arguments& more, int port)
    : Process(Arguments{"gnutls-serv", "--echo", "--port", std::to_string(port), "--priority", "NORMAL:-VERS-ALL:" + priority, "--x509certfile",
                        Authority::get().rsaFile, "--x509keyfile", Authority::get().rsaFile} +
              more),
      d_port(port) {}

// The address is numeric, so the name to verify is given separately. The host is a positional
// argument and comes last.
GnutlsClient::GnutlsClient(const std::string& priority, const Listener& listener, const Arguments& more)
    : Process(Arguments{"gnutls-cli", "--port", std::to_string(listener.port()), "--priority", "NORMAL:-VERS-ALL:" + priority, "--x509cafile",
                        Authority::get().rootFile, "--verify-hostname", "localhost"} +
              more + Arguments{"127.0.0.1"}) {}

void talkBackwards(Connection& connection) {
    EXPECT_OK(connection.write("olleh\n"));
    EXPECT_EQ(connection.read(6), "hello\n");
}

void talk(Connection& connection, Process& client) {
    client.send("over here\n");
    EXPECT_EQ(connection.read(10), "over here\n");
    // The tool may have shown this line before, so one more occurrence is awaited, not just any.
    const int before = client.countOf("and back\n");
    EXPECT_OK(connection.write("and back\n"));
    EXPECT_TRUE(client.waitForCount("and back\n", before + 1)) << client.output();
}

bool waitForAlert(Process& openssl, int level, int description) {
    char bytes[16];
    // Level 1 and description 100 give a line of four spaces and "01 64". The line breaks around
    // it exclude longer messages that contain these bytes.
    std::snprintf(bytes, sizeof bytes, "\n    %02x %02x\n", level, description);
    return openssl.waitFor(bytes);
}

int waitAndRepeat(const Connection& connection, const std::function<int()>& call) {
    for (;;) {
        const int code = call();
        if (code != ZVT_EVENT_IO_WANT_READ && code != ZVT_EVENT_IO_WANT_WRITE)
            return code;
        pollfd ready{connection.fd, static_cast<short>(code == ZVT_EVENT_IO_WANT_READ ? POLLIN : POLLOUT), 0};
        // After a timeout or a failed poll, the caller gets the event code, which is not 0 and so
        // counts as a failed call.
        if (poll(&ready, 1, patience() * 1000) <= 0)
            return code;  // no test waits for ever
    }
}

void makeNonBlocking(int fd) {
    // Keeps the descriptor's other flags.
    fcntl(fd, F_SETFL, fcntl(fd, F_GETFL) | O_NONBLOCK);
}

std::pair<int, int> shakeHands(Connection& client, Connection& server) {
    const auto run = [](Connection& end) {
        const int code = waitAndRepeat(end, [&] { return end.handshake(); });
        if (code != 0)
            ::shutdown(end.fd, SHUT_RDWR);  // the other end must not wait for one that has given up
        return code;
    };
    int serverCode = -1;
    std::thread other([&] { serverCode = run(server); });
    const int clientCode = run(client);
    // serverCode may be read only after the join.
    other.join();
    return {clientCode, serverCode};
}
