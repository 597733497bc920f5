#pragma once

#include "codec/tls13/messages.h"

class SSLHandle;
class tls13ProtocolProcessor;

// Sends and answers KeyUpdate messages after the handshake.
class tls13KeyUpdateProcessor {
public:
    tls13KeyUpdateProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine) : d_engine(engine), d_owner(owner) {}

    void decode(const TLSV13KeyUpdate& message);  // changes the read key; queues and sends an answer, which stays queued if the socket blocks
    void encode(TLSV13KeyUpdate& message);        // queues it, and then changes the write key; the caller flushes
    void encode();                                // also asks the peer to update its key

private:
    SSLHandle* d_engine;
    tls13ProtocolProcessor* d_owner;
    bool d_hasUpdated = false;  // this side has sent an update
};
