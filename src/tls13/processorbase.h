#pragma once

class SSLHandle;
class tls13ProtocolProcessor;

// What the processors of messages, of extension blocks and of single extensions share: whom they work for, and how they give up.
class tls13ProcessorBase {
public:
    tls13ProcessorBase(tls13ProtocolProcessor* processor, SSLHandle* engine);  // Code::wrongState without a connection
    tls13ProcessorBase(const tls13ProcessorBase&) = delete;
    tls13ProcessorBase& operator=(const tls13ProcessorBase&) = delete;
    virtual ~tls13ProcessorBase() = default;

protected:
    tls13ProtocolProcessor& owner;
    SSLHandle& engine;

    [[noreturn]] void refuse(unsigned alert, int code) const;  // tells the peer
    void demandServer(const char* text) const;                 // Code::wrongState with this text on a client, and the other way round
    void demandClient(const char* text) const;
};
