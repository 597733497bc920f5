#pragma once

class SSLHandle;
class tls13ProtocolProcessor;

// Common to the processors of messages, of extension blocks and of single extensions: the connection that they work for, and how they refuse.
class tls13ProcessorBase {
public:
    tls13ProcessorBase(tls13ProtocolProcessor* processor, SSLHandle* engine);  // throws Code::wrongState without a connection
    tls13ProcessorBase(const tls13ProcessorBase&) = delete;
    tls13ProcessorBase& operator=(const tls13ProcessorBase&) = delete;
    virtual ~tls13ProcessorBase() = default;

protected:
    tls13ProtocolProcessor& owner;
    SSLHandle& engine;

    [[noreturn]] void refuse(unsigned alert, int code) const;  // sends the alert to the peer
    void demandServer(const char* text) const;                 // throws Code::wrongState with this text on a client; demandClient does the opposite
    void demandClient(const char* text) const;
};
