/*
 * Builds the two ends of a TLS 1.3 handshake in memory and carries the hellos between them. A side
 * keeps its environment and context for its whole life, while connect() replaces the connection,
 * the engine and the message processor, so settings in the environment outlast a reconnect and
 * those on the connection do not. exchange() runs the hellos up to the handshake secrets, and
 * issueTicket() relies on the cipher suite that they have settled.
 */
#include "tls13/extensions/side.h"

#include "certificate/testers.h"
#include "state/environment/keys.h"
#include "state/environment/sessions.h"
#include "support/pki.h"
#include "tls13/protocol.h"

namespace {

// Built on the first call and then shared by all sides of the process. Client and server thus have
// the same root, which a keyring made for each side would not give them.
const std::string& getKeyring() {
    static const std::string text = [] {
        const pki::Identity root = pki::makeAuthority("Test Root");
        pki::Options rsa;
        rsa.key = pki::KeyKind::RSA;
        return pki::keyring({{pki::makeLeaf("localhost", root), "p256"}, {pki::makeLeaf("localhost", root, rsa), "rsa"}}, {root});
    }();
    return text;
}

}  // namespace

Side::Side(bool isServer) : environment(std::make_shared<EnvironmentHandle>()) {
    environment->keys->keyringData = ZVTBuffer(text(getKeyring()));
    environment->sessions->newSessionTicketEnable = true;
    environment->connectionSettings.keyLabel = isServer ? "p256" : "";
    environment->connectionSettings.sessionType = isServer ? ZVT_SERVER_SESSION : ZVT_CLIENT_SESSION;
    // The context is made from the environment, so the keyring and settings above have to be in
    // place before it.
    context = std::make_shared<ZVTContext>(*environment);
    connect();
}
Side::~Side() {
    // The processor points to the engine and the engine to the connection, so they are released in
    // that order.
    processor.reset();
    connection->sslHandle.reset();
}

void Side::connect() {
    const bool isServer = environment->connectionSettings.sessionType == ZVT_SERVER_SESSION;
    processor.reset();
    // There is no connection yet when the constructor calls this.
    if (connection)
        connection->sslHandle.reset();
    connection = std::make_shared<SecureSocHandle>(environment, context);
    connection->sslHandle = makeStreamEngine(ProtocolMask::TLSV13, connection.get(), isServer);
    // The text is the same for every connection, so a later one belongs to the same peer as the
    // one that got a ticket.
    shp().session = std::make_unique<ZvtSSLSession>(isServer, ZVTBuffer(text("the same peer...")));
    shp().session->rehash();
    if (isServer)
        shp().localKeyRecord = context->GetKeyByLabel("p256", true);
    processor = std::make_unique<tls13ProtocolProcessor>(&shp());
}

int Hellos::exchange() {
    int outcome = server.receive<tls13ClientHello>(client.send<tls13ClientHello>());
    // Remembered because `outcome` is overwritten below, and the ServerHello after a retry needs
    // another message class.
    const bool isRetried = outcome == asksForRetry;
    if (isRetried) {
        outcome = client.receive<tls13HelloRetryRequest>(server.send<tls13HelloRetryRequest>());
        if (outcome == accepted)
            outcome = server.receive<tls13ClientHelloRetry>(client.send<tls13ClientHelloRetry>());
    }
    if (outcome != accepted)
        return outcome;
    const TLSV13Handshake answer = server.send<tls13ServerHello>();
    outcome = isRetried ? client.receive<tls13ServerHelloRetry>(answer) : client.receive<tls13ServerHello>(answer);
    if (outcome != accepted)
        return outcome;
    for (Side* side : {&client, &server})
        side->processor->d_cryptoProcessor->keySchedule.makeHandshakeSecrets();
    const auto secretOf = [](Side& side) { return ZVTASNCBuffer(side.processor->d_cryptoProcessor->keySchedule.serverHandshakeTrafficSecret); };
    // Failures before this point return their own code, and 1 means that all messages were
    // accepted but the secrets differ.
    return secretOf(client) == secretOf(server) ? accepted : 1;
}

void Hellos::issueTicket() {
    for (Side* side : {&client, &server}) {
        tls13CryptoProcessor& crypto = *side->processor->d_cryptoProcessor;
        // Both ends get the same made-up secret, as long as the hash of the cipher suite, for
        // example 32 bytes with SHA-256. The hellos must have been exchanged before, since they
        // determine that suite.
        const std::vector<std::uint8_t> secret(crypto.cipherSuite.hashLength, 7);
        crypto.keySchedule.resumptionMasterSecret = ZVTBuffer(static_cast<unsigned>(secret.size()), secret.data());
    }
    server.shp().session->localCertificateDigest = getLocalCertificateDigest(server.shp());  // as the Certificate message does
    EXPECT_EQ(client.receive<tls13NewSessionTicket>(server.send<tls13NewSessionTicket>()), 0);
}

void Hellos::reconnect() {
    client.connect();
    server.connect();
}

std::vector<unsigned> typesOf(const TLSV13ExtensionList& list) {
    std::vector<unsigned> types;
    for (unsigned i = 0; i < list.count(); ++i)
        types.push_back(list.at(i).extension_type.get());
    return types;
}
