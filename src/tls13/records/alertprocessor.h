#pragma once

#include <cstdint>

#include "codec/tls/records.h"

class SSLHandle;
class tls13ProtocolProcessor;

// Every alert of a TLS 1.3 connection passes through here. Sending or receiving one ends the operation, by a ZVTSSLException:
// Code::alertQueued when this side's alert is queued, Code::alertEnded when the peer's ended the connection. What the application is told then is
// getError(). A warning is noted and read past: what comes behind it decides.
class tls13AlertProcessor {
public:
    tls13AlertProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine) : d_engine(engine), d_owner(owner) {}

    void decode(ZVTASNCBuffer fragment);                            // of an alert record
    void decode(const SSLV3Alert& alert);                           // one that was received
    [[noreturn]] void encode(const SSLV3Alert& alert);              // queues it
    [[noreturn]] void encode(unsigned description, int errorCode);  // the refusal of every other processor

    bool isSendAllowed() const;
    int getError() const { return d_error; }

private:
    SSLHandle* d_engine;
    tls13ProtocolProcessor* d_owner;
    int d_error = 0;
};
