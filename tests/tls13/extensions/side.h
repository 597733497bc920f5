#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"
#include "support/bytes.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/messages/hellos.h"
#include "tls13/records/alertprocessor.h"
#include "tls13/records/recordprocessor.h"

// One side of a TLS 1.3 handshake without sockets. The tests deliver the messages, and may change them on the way.
struct Side {
    explicit Side(bool isServer);
    ~Side();

    std::shared_ptr<EnvironmentHandle> environment;
    std::shared_ptr<ZVTContext> context;
    std::shared_ptr<SecureSocHandle> connection;
    std::unique_ptr<tls13ProtocolProcessor> processor;

    void connect();  // a new connection of the same environment
    SSLHandle& shp() { return *connection->sslHandle; }
    SecureSocSettings& settings() { return connection->settings; }

    template <class Message>
    TLSV13Handshake send() {
        TLSV13Handshake message;
        Message(processor.get(), &shp()).encode(message);
        processor->getRecordProcessor()->transcript.add(message);
        return message;
    }
    // Returns 0, the alert that the message has caused, or the code of another failure.
    template <class Message>
    int receive(TLSV13Handshake message) {
        processor->getRecordProcessor()->transcript.add(message);
        return outcomeOf([&] { Message(processor.get(), &shp()).decode(message); });
    }
    template <class Call>
    int outcomeOf(Call call) {
        const int code = errorOf(call);
        return code == Code::alertQueued ? static_cast<int>(connection->getEnding().sentAlert.value().description) : code;
    }
};

enum Outcome : int { accepted = 0, wrongState = Code::wrongState, fallsBack = Code::fallbackSignal, asksForRetry = Code::retrySignal };

// A client and a server that trust each other's authority.
class Hellos : public ::testing::Test {
protected:
    Side client{false}, server{true};

    int exchange();      // all hellos, including those of a retry; 0 if both ends have the same handshake keys
    void issueTicket();  // gives the client a ticket, as after a handshake
    void reconnect();
};

std::vector<unsigned> typesOf(const TLSV13ExtensionList& list);
// Returns a message with a changed extension block.
template <class Change>
TLSV13Handshake changeHello(const TLSV13Handshake& message, Change change) {
    TLSV13Handshake changed = message;
    TLSV13ClientHello hello;
    readBody(changed, hello);
    change(hello.extensions.list);
    writeBody(changed, 1, hello);
    return changed;
}
