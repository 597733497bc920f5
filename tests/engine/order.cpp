// Which message may come when. A message out of order ends the handshake with unexpected_message, before its content is read.

#include <gtest/gtest.h>

#include "codec/numbers.h"
#include "engine/protocolmanager.h"
#include "handshake/versions.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/keys.h"
#include "support/bytes.h"
#include "support/pki.h"
#include "tls13/protocol.h"

namespace {

using namespace HandshakeType;
using Type = std::uint8_t;
// Zero stands for no message at all. For this value, hasReceived marks nothing in receivedTypes.
constexpr Type none = 0;

// Accepts every message that passes the order checks.
template <class Version>
class Taker : public Version {
public:
    using Version::Version;
    bool hasTaken = false;
    // Empties the record as a handler would that has read its message, so that StateMachine finds
    // no further input after it.
    int take() {
        hasTaken = true;
        this->shp->recordLength = 0;
        return 0;
    }
    // Delivers nothing, because the input of these tests is just the record that give has put in
    // place.
    int Receive(std::uint8_t*, int) override { return 0; }
    // Notes the alert without writing it anywhere, as an End has no socket. The method give later
    // reads the description from the ending of the connection.
    int SendAlert(std::uint8_t, std::uint8_t description) override {
        this->shp->noteSentAlert({Alert::fatal, description});
        return 2;
    }
    int RcvClientHello() override { return take(); }
    int RcvServerHello() override { return take(); }
    int RcvCertificate() override { return take(); }
    int RcvCertificateRequest() override { return take(); }
    int RcvServerDone() override { return take(); }
    int RcvServerKeyExchange() override { return take(); }
    int RcvClientKeyExchange() override { return take(); }
    int RcvCertificateVerify() override { return take(); }
    int RcvFinished() override { return take(); }
    int RcvCertificateStatus() override { return take(); }
    int RcvNewSessionTicket() override { return take(); }
};

// One end of a connection without a socket or a peer. A test sets the state, the last messages and
// the key exchange by hand, and then hands over a single message with give, so that a row of a
// table needs no real handshake before it.
class End {
public:
    End(bool isServer, ProtocolVersion version) : environment(std::make_shared<EnvironmentHandle>()) {
        // Made once and shared by all ends, because every row of the tables builds an End of its
        // own and would otherwise generate another key.
        static const std::string keyring = pki::keyring({}, {pki::makeAuthority("Test Root")});
        environment->keys->keyringData = ZVTBuffer(text(keyring));
        environment->connectionSettings.protocolMask = ProtocolMask::TLSV12 | ProtocolMask::SSLV3;
        connection = std::make_shared<SecureSocHandle>(environment, std::make_shared<ZVTContext>(*environment));
        shp = makeStreamEngine(ProtocolMask::TLSV12 | ProtocolMask::SSLV3, connection.get(), isServer);
        shp->session = std::make_unique<ZvtSSLSession>(isServer);
        shp->version = version;
        connection->sslHandle = shp;
    }
    // The engine was made with a plain pointer to the connection, which in turn shares ownership
    // of the engine. Dropping the connection's share here lets the engine go with the member shp,
    // which is destroyed before connection, so the engine never outlives the object it points to.
    ~End() { connection->sslHandle.reset(); }

    void hasReceived(Type type) const {
        // Both notes are set together, since one tells the last message and the other which types
        // have come at all. Earlier messages of the same handshake are not marked: a row with
        // certificateRequest leaves certificate unmarked.
        shp->lastReceivedType = type;
        shp->receivedTypes[type] = type != none;
    }

    // Gives this end a message. Returns "taken", "left" if the message stays in the input, or the number of the alert.
    template <class Version>
    std::string give(std::uint8_t type, std::uint8_t record = 22) {
        const auto protocol = std::make_shared<Taker<Version>>(shp.get(), shp->protocolManager.get());
        shp->protocolManager->useProtocol(protocol);
        // A handshake header with a body length of 2, and a body that holds the version. A
        // clientHello in TLS 1.2 becomes 1, 0, 0, 2, 3, 3. The handlers of Taker do not look at
        // the body.
        const std::uint8_t message[] = {type, 0, 0, 2, 3, shp->version.minor};
        // The record only points to these bytes, so they live in a member and stay valid after
        // give returns.
        input.assign(sizeof message, message);
        shp->recordHeader[0] = record;
        shp->recordData = input.getValue();
        shp->recordLength = input.getLength();
        bool done = false;
        std::uint8_t buffer[10];
        try {
            protocol->StateMachine(buffer, sizeof buffer, done);
        } catch (const ZVTException&) {
            // A refusal comes out of StateMachine as an exception, after SendAlert has noted the
            // alert.
            return std::to_string(connection->getEnding().sentAlert.value().description);
        }
        // An empty record also counts as taken, because StateMachine may use up a message without
        // calling a handler of Taker.
        return protocol->hasTaken || shp->recordLength == 0 ? "taken" : "left";
    }

    std::shared_ptr<EnvironmentHandle> environment;
    std::shared_ptr<SecureSocHandle> connection;
    std::shared_ptr<SSLHandle> shp;

private:
    ZVTBuffer input;
};

constexpr std::uint32_t RSA = CipherSpec::RSA, ECDHE = CipherSpec::ECDHE_RSA, PSK = CipherSpec::ECDHE_PSK;
// In TLS, alert 10 is unexpected_message. The 40 in some rows for the server is handshake_failure.
const std::string taken = "taken", refused = "10";

struct Case {
    std::uint32_t kea;
    Type lastReceived;
    Type type;
    std::string outcome;
};

TEST(MessageOrder, Client) {
    // The rows come in contrasts. With RSA, serverHelloDone is refused straight after serverHello
    // and taken after certificate, as the client needs the server's key. With PSK, the same
    // message is taken straight after serverHello, and a certificate is refused.
    const Case cases[] = {
        {RSA, none, serverHello, taken},
        {RSA, none, certificate, refused},
        {RSA, serverHello, certificate, taken},
        {RSA, certificate, certificate, refused},
        {RSA, serverHello, serverHelloDone, refused},
        {RSA, certificate, serverHelloDone, taken},
        {RSA, certificate, certificateStatus, taken},
        {RSA, serverHello, certificateStatus, refused},
        {RSA, certificateStatus, certificateRequest, taken},
        {ECDHE, serverHello, serverKeyExchange, refused},
        {ECDHE, certificate, serverKeyExchange, taken},
        {ECDHE, serverHello, certificateRequest, refused},
        {ECDHE, certificateRequest, serverKeyExchange, refused},
        {ECDHE, certificateRequest, certificateRequest, refused},
        // If a client accepted a second hello, a server could send an unsigned key for a PSK suite, and then change to a suite with somebody else's
        // certificate.
        {PSK, serverHello, serverHello, refused},
        {ECDHE, certificate, serverHello, refused},
        {ECDHE, certificateRequest, serverHello, refused},
        // In PSK suites, nothing proves that a certificate is the sender's own.
        {PSK, none, serverKeyExchange, refused},  // the suite is not known yet
        {PSK, none, certificateRequest, refused},
        {PSK, none, serverHelloDone, refused},
        {PSK, certificateRequest, certificateRequest, refused},
        {PSK, serverHello, serverKeyExchange, taken},
        {PSK, serverHello, serverHelloDone, taken},
        {PSK, serverHello, certificate, refused},
        {RSA, serverHello, clientKeyExchange, refused},
    };
    for (const Case& row : cases) {
        // A new end for each row, because give changes the state and the notes about received
        // messages.
        End client(false, {3, 3});
        client.shp->state = 1;
        client.shp->lastSentType = clientHello;
        client.hasReceived(row.lastReceived);
        client.shp->pendingCipherSpec.Kea = row.kea;
        EXPECT_EQ(client.give<TLSV12Protocol>(row.type), row.outcome)
            << int(row.type) << " after " << int(row.lastReceived) << ", key exchange " << row.kea;
    }
}

// With asked, the client may go on without a certificate. With required, it may not.
enum Demand { nothing, asked, required };
struct ServerCase {
    std::uint32_t kea;
    Demand demand;
    Type lastReceived;
    Type type;
    std::string outcome;
};

TEST(MessageOrder, Server) {
    // With RSA, a client that was asked must send a Certificate message before its
    // clientKeyExchange, or the outcome is 10. With required, the missing certificate itself is
    // the reason, and the outcome is 40. With PSK and asked, the client may go straight on to
    // clientKeyExchange.
    const ServerCase cases[] = {
        {RSA, nothing, clientHello, clientKeyExchange, taken},
        {RSA, nothing, clientHello, clientHello, refused},
        {RSA, nothing, clientHello, certificate, refused},
        {RSA, nothing, clientHello, certificateVerify, refused},
        {RSA, nothing, clientKeyExchange, certificateVerify, refused},
        {RSA, asked, clientHello, clientKeyExchange, refused},
        {RSA, asked, clientHello, certificate, taken},
        {RSA, asked, certificate, certificate, refused},
        {RSA, asked, certificate, clientKeyExchange, taken},
        {RSA, asked, clientKeyExchange, certificateVerify, taken},
        {RSA, asked, clientKeyExchange, certificate, refused},
        {RSA, required, clientHello, clientKeyExchange, "40"},
        // A PSK suite has no CertificateVerify, so nothing would prove that the certificate is the sender's own.
        {PSK, nothing, clientHello, certificate, refused},
        {PSK, asked, clientHello, certificate, refused},
        {PSK, asked, clientHello, clientKeyExchange, taken},
        {PSK, required, clientHello, certificate, refused},
        {PSK, required, clientHello, clientKeyExchange, "40"},
    };
    for (const ServerCase& row : cases) {
        End server(true, {3, 3});
        SSLHandle& shp = *server.shp;
        shp.state = 1;
        shp.lastSentType = serverHelloDone;
        server.hasReceived(row.lastReceived);
        shp.pendingCipherSpec.Kea = row.kea;
        shp.certificateRequested = row.demand != nothing;
        // A PSK suite leaves no certificate owed even if one was requested. For the row with PSK
        // and asked, certificateRequested is true and certificateOwed is false, so
        // clientKeyExchange is taken.
        shp.certificateOwed = shp.certificateRequested && row.kea != PSK;
        // This does not depend on the suite, so a PSK client cannot get round the demand for a
        // certificate: that row ends with 40.
        shp.clientAuthRequired = row.demand == required;
        EXPECT_EQ(server.give<TLSV12Protocol>(row.type), row.outcome)
            << int(row.type) << " after " << int(row.lastReceived) << ", key exchange " << row.kea;
    }
}

TEST(MessageOrder, EndOfTheHandshake) {
    // Record type 20 is ChangeCipherSpec, 22 a handshake message and 23 application data. A server
    // refuses finished in state 2, takes it in state 3 and refuses it again in state 4. In state
    // 2, a client takes newSessionTicket and a server refuses it.
    const struct {
        bool isServer;
        std::uint32_t state;
        std::uint8_t record;
        Type type;
        std::string outcome;
    } cases[] = {
        {false, 1, 20, none, refused},  // no ChangeCipherSpec before this side has made its keys
        {true, 1, 20, none, refused},
        {true, 2, 22, finished, refused},
        {false, 2, 22, newSessionTicket, taken},
        {true, 2, 22, newSessionTicket, refused},
        {true, 3, 22, finished, taken},
        {false, 3, 22, nextProtocol, refused},
        {true, 3, 22, nextProtocol, refused},  // the hellos have not agreed on it
        {true, 3, 23, none, refused},
        {true, 4, 22, finished, refused},
        {true, 4, 20, none, refused},
        {false, 4, 22, clientHello, refused},
    };
    for (const auto& row : cases) {
        End end(row.isServer, {3, 3});
        end.shp->state = row.state;
        // The message that comes before the other end's ChangeCipherSpec if no certificate has to
        // be proved.
        end.hasReceived(row.isServer ? clientKeyExchange : serverHelloDone);
        EXPECT_EQ(end.give<TLSV12Protocol>(row.type, row.record), row.outcome)
            << int(row.type) << " in state " << row.state << (row.isServer ? ", server" : ", client");
    }
}

// An SSLv3 client sends a warning if it has no certificate. This must not excuse a client that has shown a certificate from proving it.
TEST(MessageOrder, NoCertificateAlert) {
    const struct {
        std::uint8_t minorVersion;
        Type lastReceived;
        bool isExcused;
    } cases[] = {
        {0, clientHello, true}, {0, certificate, false}, {0, clientKeyExchange, false}, {3, clientHello, false}, {3, clientKeyExchange, false}};
    for (const auto& row : cases) {
        End server(true, {3, row.minorVersion});
        SSLHandle& shp = *server.shp;
        shp.state = 1;
        shp.lastSentType = serverHelloDone;
        server.hasReceived(row.lastReceived);
        // The flags are set beforehand, so that the checks below show whether the warning has
        // cleared them.
        shp.certificateRequested = shp.certificateOwed = shp.clientCertificateReceived = true;
        std::uint8_t warning[] = {1, 41};
        shp.recordData = warning;
        shp.recordLength = sizeof warning;
        // The result is 0 in every row: a warning that excuses nothing is passed over and does not
        // end the handshake.
        EXPECT_EQ(SSLV3Protocol(&shp, shp.protocolManager.get()).ProcessAlertMsg(), 0);
        EXPECT_EQ(shp.certificateOwed, !row.isExcused) << int(row.minorVersion) << " after " << int(row.lastReceived);
        EXPECT_EQ(shp.clientCertificateReceived, !row.isExcused);
        // An excused client counts as one that has sent its Certificate message. Then
        // clientKeyExchange is next in order, as in the table for the server above.
        EXPECT_EQ(shp.lastReceivedType, row.isExcused ? Type{certificate} : row.lastReceived);
    }
}

// SSLv3 has no NextProtocol message. If one stayed in the input, it would be read again and again.
TEST(MessageOrder, NextProtocolInSSLv3) {
    End server(true, {3, 0});
    server.shp->state = 3;
    EXPECT_EQ(server.give<SSLV3Protocol>(nextProtocol), refused);
}

}  // namespace
