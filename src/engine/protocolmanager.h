#pragma once

#include <memory>
#include <vector>

#include "engine/protocol.h"
#include "engine/sslv2engine.h"

// Chooses the protocol object of a connection, replaces it when the hellos have settled the version, and forwards the connection's operations to the
// current one. Replaced objects live until the connection ends, because one of them may still be running.
class SSLProtocolManager {
public:
    // Creates the object for one bit of a protocol mask. The caller passes this function, because the versions build on this folder.
    using Maker = std::shared_ptr<SSLProtocol> (*)(std::uint32_t versionBit, SSLHandle*, SSLProtocolManager*);

    // Starts with the highest version that is enabled in `handle`. With DTLS alone, there is no protocol object yet. Throws ZVT_ERROR_NO_CIPHERS if
    // no version is enabled.
    static std::shared_ptr<SSLProtocolManager> Create(SSLHandle* handle, Maker make);
    virtual ~SSLProtocolManager() = default;

    int Receive(std::uint8_t* buffer, int length) { return current().Receive(buffer, length); }
    int Peek(std::uint8_t* buffer, int length) { return current().Peek(buffer, length); }
    int Send(const std::uint8_t* data, int length) { return current().Send(data, length); }
    int Handshake() { return current().Handshake(); }
    int Handshake(int how) { return current().Handshake(how); }
    int ReHandshake() { return current().ReHandshake(); }
    int Close() { return current().Close(); }
    int KeyUpdate() { return current().KeyUpdate(); }
    int SendTicket() { return current().SendTicket(); }
    int SendPostHskCertificateRequest() { return current().SendPostHskCertificateRequest(); }
    ZVTFastBuffer getAllHSTraffic() { return current().getAllHSTraffic(); }

    void resetInitialProtocol(std::uint32_t protocolMask);
    int setProtocol(ProtocolVersion version);  // agrees on a version, given the peer's; narrows the mask, and switches the object
    std::shared_ptr<SSLProtocol> getProtocol() const { return d_protocol; }
    int getRetiredProtocolCount() const { return static_cast<int>(d_retired.size()); }
    [[noreturn]] void refuseVersion(ProtocolVersion offered);  // tells the peer that there is no common version

    // For servers up to TLS 1.2: sets `version` to the first one in the client's supported_versions that this side allows too. Refuses the client if
    // there is none. Returns false if the hello has no such extension.
    bool getTLSSupportedVersionExtn(ProtocolVersion& version);

    // setProtocol never chooses SSL 2.0, because a hello in the format of later versions cannot lead to it. The following functions do.
    void standBy(std::shared_ptr<SSLProtocol> protocol, SSLV2Engine& engine);  // keeps SSL 2.0 ready; both arguments are the same object
    SSLV2Engine* getSSLV2Engine() const;                                       // null if SSL 2.0 can no longer be agreed, or never could
    bool knowsLaterVersion(ProtocolVersion offered) const;                     // whether setProtocol would agree
    SSLV2Engine& changeToSSLV2();

    void useProtocol(std::shared_ptr<SSLProtocol> protocol) { d_protocol = std::move(protocol); }  // for DTLS, which chooses by itself, and tests

protected:
    SSLProtocolManager(SSLHandle* handle, Maker make) : d_handle(handle), d_make(make) {}

private:
    SSLProtocol& current() const;  // throws ZVTError::invalidPointer when there is none
    std::shared_ptr<SSLProtocol> makeProtocol(std::uint32_t protocolMask);
    void pushProtocol(std::shared_ptr<SSLProtocol> protocol);

    SSLHandle* d_handle;
    Maker d_make;
    std::shared_ptr<SSLProtocol> d_protocol;
    std::shared_ptr<SSLProtocol> d_sslv2Protocol;
    SSLV2Engine* d_sslv2 = nullptr;
    std::vector<std::shared_ptr<SSLProtocol>> d_retired;
};
