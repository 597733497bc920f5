// A peer that shows a certificate and lies at one message of its proof, in a handshake or after it. At no moment is the application told of it.

#include <fcntl.h>
#include <poll.h>

#include <atomic>
#include <thread>

#include "support/questions.h"
#include "tls13/hostile/peer.h"

namespace {

enum class Role { server, client, clientLater };
enum class Lie { none, stops, skips, repeats, spoils };

class LiarTLS13 : public ::testing::TestWithParam<Role> {
protected:
    const TestKeys& keys = TestKeys::get();
    const Role role = GetParam();
    const bool isServer = role == Role::server;
    const Environment environment{isServer               ? ZVT_CLIENT_SESSION
                                  : role == Role::client ? ZVT_SERVER_SESSION_WITH_CL_AUTH
                                                         : ZVT_SERVER_SESSION,
                                  isServer ? keys.trust : keys.serverKeys, onlyTLS13({{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}})};

    // Takes the connection to where the peer's Certificate is due.
    void begin(Connection& connection, HostilePeer& peer) const {
        std::atomic<bool> isDone = false;
        std::thread other([&] {
            pollfd waiting{connection.fd, POLLIN, 0};
            while (connection.handshake() == ZVT_EVENT_IO_WANT_READ && (role == Role::clientLater || !isDone))
                poll(&waiting, 1, 1);
        });
        role == Role::clientLater ? peer.shakeHands() : peer.greet();
        isDone = true;
        other.join();
        if (isServer)
            peer.say(peer.make<tls13EncryptedExtensions>());
        if (role == Role::clientLater) {
            ASSERT_OK(zvt_secure_soc_misc(connection.handle, ZVT_SOC_REQUEST_CERTIFICATE));
            peer.hearRequest();
        }
        peer.useKey(isServer ? "server" : "client");
    }

    Answers run(Lie lie, int position) const {
        SCOPED_TRACE("lie " + std::to_string(static_cast<int>(lie)) + " at message " + std::to_string(position));
        const auto [ours, theirs] = socketPair();
        EXPECT_EQ(fcntl(ours, F_SETFL, O_NONBLOCK), 0);
        Connection connection(environment, ours);
        HostilePeer peer(theirs, isServer, isServer ? keys.serverKeys : keys.clientKeys);
        begin(connection, peer);
        const Answers before = role == Role::clientLater ? Answers(connection.handle) : Answers();

        int code = ZVT_EVENT_IO_WANT_READ;
        const auto takeTurn = [&] {
            if (code == ZVT_EVENT_IO_WANT_READ)
                code = role == Role::clientLater ? connection.readCode() : connection.handshake();
            const Answers now(connection.handle);
            EXPECT_TRUE(lie == Lie::none || now == before || now == Answers()) << now;
        };
        constexpr ZVTBuffer (HostilePeer::*messages[])() = {&HostilePeer::make<tls13Certificate>, &HostilePeer::make<tls13CertificateVerify>,
                                                            &HostilePeer::make<tls13Finished>};
        for (int i = 0; i < 3 && !(lie == Lie::stops && i == position); ++i) {
            const Lie now = i == position ? lie : Lie::none;
            if (now == Lie::skips)
                continue;
            ZVTBuffer message = (peer.*messages[i])();
            if (now == Lie::spoils)
                message.assignAt(message.getLength() - 1, message[message.getLength() - 1] ^ 1);
            peer.say(now == Lie::repeats ? message + message : message);
            takeTurn();
        }
        if (lie != Lie::none) {
            ::shutdown(theirs, SHUT_WR);
            takeTurn();
            EXPECT_NE(code, 0);
            EXPECT_EQ(connection.readCode(), ZVT_INVALID_STATE);
            EXPECT_EQ(connection.write("x"), ZVT_INVALID_STATE);
            EXPECT_EQ(zvt_secure_soc_misc(connection.handle, ZVT_SOC_FORGET_SESSION), ZVT_INVALID_STATE);
        }
        return Answers(connection.handle);
    }
};

TEST_P(LiarTLS13, isNeverReported) {
    EXPECT_FALSE(run(Lie::none, 0).certificate.empty());
    constexpr int certificate = 0, signature = 1, finished = 2;
    constexpr std::pair<Lie, int> lies[] = {{Lie::stops, signature},  {Lie::stops, finished},      {Lie::skips, certificate},
                                            {Lie::skips, signature},  {Lie::repeats, certificate}, {Lie::repeats, signature},
                                            {Lie::spoils, signature}, {Lie::spoils, finished}};
    for (const auto& [lie, position] : lies)
        EXPECT_TRUE(run(lie, position).certificate.empty());
}

INSTANTIATE_TEST_SUITE_P(Peers, LiarTLS13, ::testing::Values(Role::server, Role::client, Role::clientLater));

}  // namespace
