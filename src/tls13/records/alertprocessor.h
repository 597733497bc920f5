#pragma once

#include <cstdint>

#include "codec/tls/records.h"

class SSLHandle;
class tls13ProtocolProcessor;

// Handles every alert of a TLS 1.3 connection. Sending or receiving one ends the operation with a ZVTSSLException: Code::alertQueued if this side's
// alert has been queued, Code::alertEnded if the peer's has ended the connection, or if no alert may follow this side's close_notify. getError() then
// returns the code for the application. A received warning is only recorded.
class tls13AlertProcessor {
public:
    tls13AlertProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine) : d_engine(engine), d_owner(owner) {}

    void decode(ZVTASNCBuffer fragment);                            // the content of an alert record
    void decode(const SSLV3Alert& alert);                           // a received alert
    [[noreturn]] void encode(const SSLV3Alert& alert);              // queues it
    [[noreturn]] void encode(unsigned description, int errorCode);  // used by all other processors for refusals

    bool isSendAllowed() const;
    int getError() const { return d_error; }

private:
    SSLHandle* d_engine;
    tls13ProtocolProcessor* d_owner;
    int d_error = 0;
};
