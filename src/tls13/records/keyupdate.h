#pragma once

#include "codec/tls13/messages.h"

class SSLHandle;
class tls13ProtocolProcessor;

// Sends and answers KeyUpdate messages once the handshake is over.
class tls13KeyUpdateProcessor {
public:
    tls13KeyUpdateProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine) : d_engine(engine), d_owner(owner) {}

    void decode(const TLSV13KeyUpdate& message);  // moves the read key; an answer is queued and sent, and a blocked socket leaves it queued
    void encode(TLSV13KeyUpdate& message);        // queues it and moves the write key behind it; the caller flushes
    void encode();                                // one that asks the peer for its own update

private:
    SSLHandle* d_engine;
    tls13ProtocolProcessor* d_owner;
    bool d_hasUpdated = false;  // this side has sent one
};
