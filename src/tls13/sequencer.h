#pragma once

#include <bitset>
#include <memory>

#include "codec/tls13/messages.h"

class SSLHandle;
class tls13HandshakeMessageProcessor;
class tls13ProtocolProcessor;

// Decides which handshake message a connection processes next. The flight processor calls it whenever messages have arrived or may have to be sent.
// It processes what is available, queues this side's messages, and returns. Every message is processed once: the next call continues after the last
// one.
class tls13SequencerProcessor {
public:
    explicit tls13SequencerProcessor(SSLHandle* engine) : d_engine(engine) {}

    void execute(tls13ProtocolProcessor& owner);
    bool isHandshakeOver() const { return d_isHandshakeOver; }  // every message of the handshake has been processed
    void executePostHandshake(tls13ProtocolProcessor& owner);   // sends or receives a client certificate after the handshake
    void armPostHandshake() { d_later = {}; }                   // starts a new exchange

    // Creates the processor of a message. For the hellos after a HelloRetryRequest, add secondHello to the type.
    static constexpr int secondHello = 0x100;
    std::unique_ptr<tls13HandshakeMessageProcessor> factory(int type, tls13ProtocolProcessor& owner) const;

private:
    struct Progress {
        std::bitset<64> received, sent;  // by message type
    };

    SSLHandle* d_engine;
    Progress d_handshake, d_later;
    bool d_isHandshakeOver = false;
    int d_helloRetryMask = 0;  // secondHello after a HelloRetryRequest

    class Run;
};
