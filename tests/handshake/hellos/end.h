#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "codec/tls/handshake.h"
#include "engine/alerts.h"
#include "handshake/versions.h"
#include "session/sessioncache.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"
#include "support/bytes.h"

// A protocol for tests of the hellos alone. The test decides on extensions, certificates and keys.
class HelloProtocol : public TLSV12Protocol {
public:
    using TLSV12Protocol::TLSV12Protocol;

    std::string flight;        // what followed the hello: one letter for each message or step
    ZVTBuffer ownExtensions;   // for the hello or its answer
    ZVTBuffer peerExtensions;  // as they were received
    std::uint32_t prunedExtension = 0;
    std::function<void()> onExtensions = [] {};  // their effects on connection and session

    ZVTBuffer getRequestExtensions() override { return ownExtensions; }
    ZVTBuffer parseRequestExtensions(ZVTASNCBuffer block) override { return take(block), ownExtensions; }
    int parseReplyExtensions(ZVTASNCBuffer block) override { return block.empty() ? TLSV12Protocol::parseReplyExtensions(block) : (take(block), 0); }
    ZVTBuffer pruneReplyExtensions(ZVTASNCBuffer, std::uint32_t type) override { return prunedExtension = type, ZVTBuffer(); }
    int SendCertificate() override { return step('C'); }
    int SendServerKeyExchange() override { return step('S'); }
    int SendCertificateRequest() override { return step('R'); }
    int SendClientKeyExchange() override { return step('K'); }
    int SendCertificateVerify() override { return step('V'); }
    int SendServerDone() override { return step('D'); }
    int SendChangeCipherSpec() override { return step('F'); }

private:
    void take(ZVTASNCBuffer block) {
        peerExtensions = ZVTBuffer(block);
        onExtensions();
    }
    int step(char letter) {
        flight += letter;
        return 1;
    }
};

class HelloEnd {
public:
    explicit HelloEnd(bool isServer, std::uint32_t protocols = ProtocolMask::TLSV12);
    ~HelloEnd();

    std::shared_ptr<EnvironmentHandle> environment;
    std::shared_ptr<SecureSocHandle> connection;
    std::shared_ptr<SSLHandle> engine;
    std::shared_ptr<HelloProtocol> protocol;
    SSLHandle& shp() { return *engine; }
    ZvtSSLSession& session() { return *engine->session; }

    void giveMessage(unsigned type, ZVTASNCBuffer body);      // as if it had just been read
    void giveRecord(std::uint8_t type, ZVTASNCBuffer bytes);  // as if this record had just been read
    void giveInput(ZVTASNCBuffer bytes);                      // for the socket, which returns it slowly
    int runServer(SSLV3ClientHello& hello);
    int runClient(SSLV3ServerHello& hello);

    ZVTBuffer takeSent();  // all that was written since the last call
    template <class Hello>
    Hello takeSentHello() {  // from a record of its own
        const ZVTBuffer record = takeSent();
        zvtsslData data(ZVTASNCBuffer(record).sub(5, record.getLength() - 5));
        SSLV3Handshake message;
        message.decode(data);
        zvtsslData body(message.hs_body.getValue());
        Hello hello;
        hello.decode(body);
        return hello;
    }
    int alert() const { return connection->getEnding().sentAlert ? static_cast<int>(connection->getEnding().sentAlert.value().description) : -1; }
};

SSLV3ClientHello makeClientHello(std::string_view suites = "009C", std::string_view sessionId = {});
SSLV3ServerHello makeServerHello(std::uint32_t suite = 0x009C, std::string_view sessionId = {});
ZvtSSLSession makeSession(bool isServer);  // a TLS 1.2 session with suite 00 9C that a cache accepts
