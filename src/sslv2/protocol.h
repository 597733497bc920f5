#pragma once

#include <optional>

#include "engine/sslv2engine.h"
#include "handshake/versions.h"
#include "sslv2/records.h"

// A connection with SSL 2.0. The protocol has no alerts, no closing message and no second handshake.
class SSLV2Protocol : public SSLV3Protocol, public SSLV2Engine {
public:
    explicit SSLV2Protocol(SSLHandle& handle) : SSLV3Protocol(&handle, handle.protocolManager.get()), d_reader(handle) {}
    ZVTString getClassName() const override { return "SSLV2Protocol"; }

    ZVTBuffer offerSession() override;
    void takeOver() override;

    using SSLV3Protocol::Receive;
    int Receive(std::uint8_t* buffer, int length) override;
    int Send(const std::uint8_t* data, int length) override;
    int SendAlert(std::uint8_t, std::uint8_t) override { return 0; }

private:
    SSLV2RecordReader d_reader;
    std::optional<ZvtSSLSession> d_offered;  // separate from the connection's own session, which a later version may still use for a full handshake
};
