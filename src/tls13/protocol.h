#pragma once

#include "engine/protocol.h"
#include "state/states.h"
#include "tls13/protocolprocessor.h"

// The protocol object for TLS 1.3. It passes the operations to its processor, and converts exceptions to the engine's results. If the
// peer does not support TLS 1.3, it hands the current handshake over to the object of an older version.
class TLSV13Protocol : public SSLProtocol {
public:
    TLSV13Protocol(SSLHandle* engine, SSLProtocolManager* owner);

    int Receive(std::uint8_t* buffer, int length) override { return Receive(buffer, length, false); }
    int Peek(std::uint8_t* buffer, int length) override { return Receive(buffer, length, true); }
    int Receive(std::uint8_t* buffer, int length, bool peek);
    int Send(const std::uint8_t* data, int length) override;
    int Handshake() override;
    int Handshake(int how) override;
    int Close() override;
    int SendAlert(std::uint8_t level, std::uint8_t description) override;
    int KeyUpdate() override;
    int SendTicket() override;
    int SendPostHskCertificateRequest() override;
    ZVTFastBuffer getAllHSTraffic() override;

    ZVTString getClassName() const override { return "TLSV13Protocol"; }
    int getVersionId() const override { return VersionId::TLS13; }

    tls13ProtocolProcessor& getProcessor() const { return *d_processor; }

private:
    std::shared_ptr<tls13ProtocolProcessor> d_processor;

    std::shared_ptr<SSLProtocol> useOlderVersion();
};

// Creates the object for one bit of a protocol mask, from SSLv2 to TLS 1.3.
std::shared_ptr<SSLProtocol> makeStreamProtocol(std::uint32_t versionBit, SSLHandle* engine, SSLProtocolManager* manager);
// Creates an engine for these versions. Throws ZVT_ERROR_NO_CIPHERS if the mask has none of them.
std::shared_ptr<SSLHandle> makeStreamEngine(std::uint32_t protocolMask, SecureSocHandle* connection, bool isServer);
