// A peer that shows a certificate and lies in one message of its proof, in a handshake or after it. The library must never report that certificate to
// the application.

#include <fcntl.h>
#include <poll.h>

#include <atomic>
#include <thread>

#include "support/questions.h"
#include "tls13/hostile/peer.h"

namespace {

// The part that the lying peer plays. clientLater finishes an ordinary handshake first and shows
// its certificate only when asked afterwards.
enum class Role { server, client, clientLater };
// What happens to the one message at the chosen position: nothing, the flight ends before it, it
// is left out, it is sent twice, or its last byte is changed.
enum class Lie { none, stops, skips, repeats, spoils };

// The liar makes blocking calls. Meanwhile, the honest end continues its handshake: as far as possible, or to the end.
void meanwhile(Connection& connection, bool toTheEnd, const std::function<void()>& liar) {
    // Atomic, because this thread sets it while the other one reads it.
    std::atomic<bool> isDone = false;
    std::thread other([&] {
        pollfd waiting{connection.fd, POLLIN, 0};
        // With toTheEnd the loop runs until the handshake returns something other than WANT_READ.
        // Otherwise it also stops once the liar has finished, and the caller continues the
        // handshake itself. The timeout of one millisecond lets the loop notice isDone even when
        // no bytes arrive.
        while (connection.handshake() == ZVT_EVENT_IO_WANT_READ && (toTheEnd || !isDone))
            poll(&waiting, 1, 1);
    });
    liar();
    isDone = true;
    other.join();
}

void expectEnded(Connection& connection) {
    EXPECT_EQ(connection.readCode(), ZVT_INVALID_STATE);
    EXPECT_EQ(connection.write("x"), ZVT_INVALID_STATE);
    EXPECT_EQ(zvt_secure_soc_misc(connection.handle, ZVT_SOC_FORGET_SESSION), ZVT_INVALID_STATE);
}

class LiarTLS13 : public ::testing::TestWithParam<Role> {
protected:
    const TestKeys& keys = TestKeys::get();
    const Role role = GetParam();
    const bool isServer = role == Role::server;
    // The honest end takes the opposite role. It demands a client certificate during the handshake
    // only from Role::client; for clientLater it starts as a plain server and asks later. I/O
    // events make handshake return WANT_READ instead of waiting.
    const Environment environment{isServer               ? ZVT_CLIENT_SESSION
                                  : role == Role::client ? ZVT_SERVER_SESSION_WITH_CL_AUTH
                                                         : ZVT_SERVER_SESSION,
                                  isServer ? keys.trust : keys.serverKeys, onlyTLS13({{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}})};

    // Runs the connection up to the point where the peer's Certificate is due.
    void begin(Connection& connection, HostilePeer& peer) const {
        // A later proof needs a finished handshake on both ends, so the honest end must run to its
        // end here. In the other roles it is left waiting in the middle.
        meanwhile(connection, role == Role::clientLater, [&] { role == Role::clientLater ? peer.shakeHands() : peer.greet(); });
        // In TLS 1.3 a server's EncryptedExtensions come before its Certificate, so this honest
        // message must go out before the lies start.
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
        // Only the honest end is non-blocking. From here on both ends take turns in one thread,
        // and a blocking read would stop the test.
        EXPECT_EQ(fcntl(ours, F_SETFL, O_NONBLOCK), 0);
        Connection connection(environment, ours);
        HostilePeer peer(theirs, isServer, isServer ? keys.serverKeys : keys.clientKeys);
        begin(connection, peer);
        // With clientLater the finished handshake already has answers, and a failed proof must not
        // add to them.
        const Answers before = role == Role::clientLater ? Answers(connection.handle) : Answers();

        int code = ZVT_EVENT_IO_WANT_READ;
        // Lets the honest end process what has arrived. Once code is something other than
        // WANT_READ it is final and is kept. While the peer lies, the answers may only stay as
        // they were before or become empty.
        const auto takeTurn = [&] {
            if (code == ZVT_EVENT_IO_WANT_READ)
                code = role == Role::clientLater ? connection.readCode() : connection.handshake();
            const Answers now(connection.handle);
            EXPECT_TRUE(lie == Lie::none || now == before || now == Answers()) << now;
        };
        // Lie positions index this table, so its order must agree with the constants in the test
        // below: 0 is Certificate, 1 CertificateVerify, 2 Finished.
        constexpr ZVTBuffer (HostilePeer::*messages[])() = {&HostilePeer::make<tls13Certificate>, &HostilePeer::make<tls13CertificateVerify>,
                                                            &HostilePeer::make<tls13Finished>};
        for (int i = 0; i < 3 && !(lie == Lie::stops && i == position); ++i) {
            const Lie now = i == position ? lie : Lie::none;
            // A skipped message is not even made, so it is missing from the peer's transcript too.
            // With skips at 1, the Finished is therefore correct for a handshake without a
            // CertificateVerify, and only the gap itself can give the lie away.
            if (now == Lie::skips)
                continue;
            ZVTBuffer message = (peer.*messages[i])();
            // Changed after make, so the peer's transcript keeps the good message. The flipped bit
            // lies in the signature or in the verify data.
            if (now == Lie::spoils)
                message.assignAt(message.getLength() - 1, message[message.getLength() - 1] ^ 1);
            peer.say(now == Lie::repeats ? message + message : message);
            takeTurn();
        }
        if (lie != Lie::none) {
            ::shutdown(theirs, SHUT_WR);
            // The end of the stream has to turn a proof that is still waiting, as after stops,
            // into a failure.
            takeTurn();
            EXPECT_NE(code, 0);
            expectEnded(connection);
        }
        return Answers(connection.handle);
    }
};

TEST_P(LiarTLS13, isNeverReported) {
    // Without this honest run, the empty certificates below could just mean that none is ever
    // reported.
    EXPECT_FALSE(run(Lie::none, 0).certificate.empty());
    constexpr int certificate = 0, signature = 1, finished = 2;
    // Skipping the Finished is not listed, because nothing follows it and the result would equal
    // stopping there.
    constexpr std::pair<Lie, int> lies[] = {{Lie::stops, signature},  {Lie::stops, finished},      {Lie::skips, certificate},
                                            {Lie::skips, signature},  {Lie::repeats, certificate}, {Lie::repeats, signature},
                                            {Lie::spoils, signature}, {Lie::spoils, finished}};
    for (const auto& [lie, position] : lies)
        EXPECT_TRUE(run(lie, position).certificate.empty());
}

INSTANTIATE_TEST_SUITE_P(Peers, LiarTLS13, ::testing::Values(Role::server, Role::client, Role::clientLater));

// ---- A resumed handshake: the ticket names a certificate, and the Finished proves it ----

class ResumingLiarTLS13 : public ::testing::TestWithParam<Role> {
protected:
    // The first four values index the table in make. spoiltFinished must stay last, so that
    // std::min maps 4 to 3 and an ordinary Finished is built before it is spoilt.
    enum Word { extensions, certificate, signature, finished, spoiltFinished };
    using Flight = std::vector<Word>;

    const TestKeys& keys = TestKeys::get();
    const bool isServer = GetParam() == Role::server;
    const Settings named = {{ZVT_PEER_ID, std::string("server")}};

    static Settings tickets(const std::string& label) {
        return onlyTLS13({{ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE, 1}, {ZVT_USE_IO_EVENTS_HANDSHAKE, 1}, {ZVT_KEYRING_LABEL, label}});
    }
    static ZVTBuffer make(HostilePeer& peer, Word word) {
        constexpr ZVTBuffer (HostilePeer::*makers[])() = {&HostilePeer::make<tls13EncryptedExtensions>, &HostilePeer::make<tls13Certificate>,
                                                          &HostilePeer::make<tls13CertificateVerify>, &HostilePeer::make<tls13Finished>};
        ZVTBuffer message = (peer.*makers[std::min(word, finished)])();
        if (word == spoiltFinished)
            message.assignAt(message.getLength() - 1, message[message.getLength() - 1] ^ 1);
        return message;
    }

    // Returns what the honest end reports after a full handshake and a resumption with this flight.
    Answers run(const Flight& flight, bool isHonest) const {
        SCOPED_TRACE(::testing::PrintToString(flight));
        const Environment clients(ZVT_CLIENT_SESSION, keys.clientKeys, tickets("client"));
        const Environment servers(ZVT_SERVER_SESSION_WITH_CL_AUTH, keys.serverKeys, tickets("server"));
        const auto [first, second] = socketPair();
        Connection client(clients, first, named), server(servers, second);
        meanwhile(server, true, [&] { EXPECT_OK(client.handshake()); });
        // TLS 1.3 sends tickets after the handshake, so the client meets them only while it reads.
        // Without this exchange it would have nothing to resume with.
        EXPECT_OK(server.write("tickets"));
        EXPECT_EQ(client.read(7), "tickets");

        const auto [ours, theirs] = socketPair();
        EXPECT_EQ(fcntl(ours, F_SETFL, O_NONBLOCK), 0);
        Connection connection(isServer ? clients : servers, ours, isServer ? named : Settings());
        // Takes over the state of the earlier connection that had the peer's role, while the
        // honest end opens a new connection from the environment it used before.
        HostilePeer peer(theirs, isServer ? server : client);
        meanwhile(connection, false, [&] { peer.greet(); });
        peer.useKey(isServer ? "server" : "client");
        int code = ZVT_EVENT_IO_WANT_READ;
        for (const Word word : flight) {
            // Checked before each message and not after it, because the last message of an honest
            // flight is the one that makes the answers appear.
            EXPECT_EQ(Answers(connection.handle), Answers());
            peer.say(make(peer, word));
            if (code == ZVT_EVENT_IO_WANT_READ)
                code = connection.handshake();
        }
        if (!isHonest) {
            EXPECT_EQ(Answers(connection.handle), Answers());
            ::shutdown(theirs, SHUT_WR);
            // A handshake that still waits gets one more call, which meets the end of the stream.
            // One that has already failed keeps its code.
            EXPECT_NE(code == ZVT_EVENT_IO_WANT_READ ? connection.handshake() : code, 0);
            expectEnded(connection);
        }
        return Answers(connection.handle);
    }
};

TEST_P(ResumingLiarTLS13, isNeverReported) {
    const Answers told = run(isServer ? Flight{extensions, finished} : Flight{finished}, true);
    // Shows that the ticket was really accepted; otherwise the flights below would test a full
    // handshake.
    EXPECT_TRUE(told.isResumed);
    EXPECT_EQ(told.certificate, (isServer ? keys.server : keys.client).der());

    // make adds every message to the transcript, so each unspoilt Finished matches its own flight.
    // Even the last flight, a complete and correct proof by certificate, must fail, because it has
    // no place in a resumed handshake.
    const std::vector<Flight> ofServers = {{},
                                           {extensions},
                                           {finished},
                                           {extensions, extensions, finished},
                                           {extensions, spoiltFinished},
                                           {extensions, certificate, finished},
                                           {extensions, certificate, signature, finished}};
    // In the third flight a good Finished after a bad one must not repair the connection.
    const std::vector<Flight> ofClients = {{}, {spoiltFinished}, {spoiltFinished, finished}, {certificate, finished}};
    for (const Flight& flight : isServer ? ofServers : ofClients)
        EXPECT_EQ(run(flight, false), Answers());
}

INSTANTIATE_TEST_SUITE_P(Peers, ResumingLiarTLS13, ::testing::Values(Role::server, Role::client));

}  // namespace
