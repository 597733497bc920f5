#pragma once

#include <optional>

#include "certificate/list.h"
#include "codec/codes.h"
#include "codec/tls/sslv2.h"
#include "handshake/versions.h"
#include "sslv2/records.h"

// The handshake of SSL 2.0. It runs to its end in a single call, so it needs a socket that waits. It throws on failure.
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

// Both start with the peer's hello as the current message.
void V2ServerHandshake(SSLV3Protocol& protocol, SSLV2RecordReader& reader);
void V2ClientHandshake(SSLV3Protocol& protocol, SSLV2RecordReader& reader, std::optional<ZvtSSLSession> offered);

// The steps that both roles use.
class SSLV2Handshake {
protected:
    SSLV2Handshake(SSLV3Protocol& protocol, SSLV2RecordReader& reader) : shp(*protocol.shp), d_protocol(protocol), d_reader(reader) {}

    static constexpr unsigned longestSessionId = 32;
    static bool isNonce(ZVTASNCBuffer bytes);  // long and short enough for a challenge or a connection ID
    ZVTBuffer makeNonce() const;

    [[noreturn]] static void fail(const char* reason, int code = Code::Engine::badPeer);
    [[noreturn]] void refuse(SSLV2ErrorCode::Value error, const char* reason, int code = Code::Engine::badPeer);  // sends the peer an error
    [[noreturn]] void failAsPeerSays(std::uint32_t error, const char* reason);

    void send(zvtsslDissector& message, const char* failure);  // protected as soon as there are keys
    // Makes the next message the current one, and returns its type.
    std::uint8_t receive(const char* failure, int code = Code::Engine::ioFailed);
    [[nodiscard]] bool decode(zvtsslDissector& message) const;  // false if the current message is too short or too long; does not check its type
    std::uint32_t readError() const;                            // the code of the current ERROR message

    void makeKeys(const char* failure);

    ZVTBuffer getOwnCertificate();  // DER; empty without an RSA key
    // Refuses certificates that the settings do not accept. Stores the key in peerPublicKey, although the peer has not proven yet that it owns it.
    SSLCertificateList checkCertificate(ZVTASNCBuffer certificate);
    void keepCertificate(const SSLCertificateList& certificate);

    void complete();  // call this when the peer has proven its identity

    SSLHandle& shp;
    ZVTBuffer challenge, connectionId;

private:
    SSLV3Protocol& d_protocol;
    SSLV2RecordReader& d_reader;
};
