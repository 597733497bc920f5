#pragma once

#include <optional>

#include "certificate/list.h"
#include "codec/codes.h"
#include "codec/tls/sslv2.h"
#include "handshake/versions.h"
#include "sslv2/records.h"

// The handshake of SSL 2.0. It runs to its end in one call, so it needs a socket that waits, and it throws its failure.
//
//   CLIENT-HELLO                   ->
//                                  <-  SERVER-HELLO
//   CLIENT-MASTER-KEY              ->                         new sessions only
//   ------------------------- under the keys -------------------------------
//                                  <-  SERVER-VERIFY
//   CLIENT-FINISHED                ->
//                                  <-  REQUEST-CERTIFICATE    if the server wants one
//   CLIENT-CERTIFICATE, or ERROR   ->
//                                  <-  SERVER-FINISHED

// Both begin with the peer's hello at hand.
void V2ServerHandshake(SSLV3Protocol& protocol, SSLV2RecordReader& reader);
void V2ClientHandshake(SSLV3Protocol& protocol, SSLV2RecordReader& reader, std::optional<ZvtSSLSession> offered);

// The steps that both roles take.
class SSLV2Handshake {
protected:
    SSLV2Handshake(SSLV3Protocol& protocol, SSLV2RecordReader& reader) : shp(*protocol.shp), d_protocol(protocol), d_reader(reader) {}

    static constexpr unsigned longestSessionId = 32;
    static bool isNonce(ZVTASNCBuffer bytes);  // long and short enough for a challenge or a connection ID
    ZVTBuffer makeNonce() const;

    [[noreturn]] static void fail(const char* reason, int code = Code::Engine::badPeer);
    [[noreturn]] void refuse(SSLV2ErrorCode::Value error, const char* reason, int code = Code::Engine::badPeer);  // tells the peer
    [[noreturn]] void failAsPeerSays(std::uint32_t error, const char* reason);

    void send(zvtsslDissector& message, const char* failure);  // protected once there are keys
    // Puts the next message at hand, and answers its type.
    std::uint8_t receive(const char* failure, int code = Code::Engine::ioFailed);
    [[nodiscard]] bool decode(zvtsslDissector& message) const;  // whether the message at hand is that, with no byte missing or left over
    std::uint32_t readError() const;                            // the code of the ERROR at hand

    void makeKeys(const char* failure);

    ZVTBuffer getOwnCertificate();  // DER; empty without an RSA key
    // Refuses what the settings do not accept, and leaves its key in peerPublicKey. It is not yet the peer's.
    SSLCertificateList checkCertificate(ZVTASNCBuffer certificate);
    void keepCertificate(const SSLCertificateList& certificate);

    void complete();  // the peer has proved itself

    SSLHandle& shp;
    ZVTBuffer challenge, connectionId;

private:
    SSLV3Protocol& d_protocol;
    SSLV2RecordReader& d_reader;
};
