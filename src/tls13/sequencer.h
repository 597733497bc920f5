#pragma once

#include <bitset>
#include <memory>

#include "codec/tls13/messages.h"

class SSLHandle;
class tls13HandshakeMessageProcessor;
class tls13ProtocolProcessor;

// Decides which handshake message a connection handles next. The flight processor calls it whenever messages have come or may be due; it takes
// what is there, queues what this side has to say, and returns. Every message is handled once: the next call goes on behind the last one.
class tls13SequencerProcessor {
public:
    explicit tls13SequencerProcessor(SSLHandle* engine) : d_engine(engine) {}

    void execute(tls13ProtocolProcessor& owner);
    bool isHandshakeOver() const { return d_isHandshakeOver; }  // every message of the handshake has been handled
    void executePostHandshake(tls13ProtocolProcessor& owner);   // a client certificate that was asked for after the handshake
    void armPostHandshake() { d_later = {}; }                   // a new exchange begins

    // The processor of a message. Second hellos have types of their own.
    static constexpr int secondHello = 0x100;
    std::unique_ptr<tls13HandshakeMessageProcessor> factory(int type, tls13ProtocolProcessor& owner) const;

private:
    struct Progress {
        std::bitset<64> received, sent;  // by the type of the message
    };

    SSLHandle* d_engine;
    Progress d_handshake, d_later;
    bool d_isHandshakeOver = false;
    int d_helloRetryMask = 0;  // secondHello from a HelloRetryRequest on

    class Run;
};
