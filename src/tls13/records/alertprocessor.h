#pragma once

#include <cstdint>

#include "codec/tls/records.h"

class SSLHandle;
class tls13ProtocolProcessor;

// Every alert of a TLS 1.3 connection passes through here. Sending or receiving one ends the operation, by a ZVTSSLException:
// Code::alertQueued when this side's alert is queued, Code::alertEnded when the peer's ended the connection. What the application is told then is
// getError(). Only user_canceled is noted and read past: some peers say so before they close, and what comes behind it decides.
class tls13AlertProcessor {
public:
    tls13AlertProcessor(tls13ProtocolProcessor* owner, SSLHandle* connection) : d_connection(connection), d_owner(owner) {}

    void decode(ZVTASNCBuffer fragment);                            // of an alert record
    void decode(const SSLV3Alert& alert);                           // one that was received; answers a close_notify
    [[noreturn]] void encode(const SSLV3Alert& alert);              // queues it
    [[noreturn]] void encode(unsigned description, int errorCode);  // the refusal of every other processor
    int alertToError(const SSLV3Alert& alert) const;                // internal code of a received alert

    bool isSendAllowed() const { return !d_alertSent && !d_closing; }
    bool isReceiveAllowed() const { return !d_alertReceived && !d_refused; }
    bool isAlertSent() const { return d_alertSent; }
    bool hasRefused() const { return d_refused; }  // this side has ended the connection; its close_notify only ends the sending
    bool isAlertReceived() const { return d_alertReceived; }
    int getError() const { return d_error; }

private:
    SSLHandle* d_connection;
    tls13ProtocolProcessor* d_owner;
    bool d_alertReceived = false, d_closing = false, d_alertSent = false, d_refused = false;
    int d_error = 0;

    static void trace(const SSLV3Alert& alert);
    [[noreturn]] void answerClose(const SSLV3Alert& alert);
};
