#pragma once

#include "codec/tls/certificate.h"
#include "codec/tls/hello.h"
#include "codec/tls/keyexchange.h"
#include "codec/tls/ticket.h"

// The framing of every handshake message up to TLS 1.2. Includes the headers of all these messages.

class SSLV3Handshake : public Message<SSLV3Handshake> {
public:
    ZVT_KINDS("SSLV3Handshake", "zvtsslDissector_Composite")
    static constexpr unsigned headerSize = 4;

    class hs_msg_type : public zvtsslDissector_8Bits {
    public:
        ZVT_KINDS("msg_type", "zvtsslDissector_8Bits")
        using zvtsslDissector_8Bits::zvtsslDissector_8Bits;
        std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
    };
    class hs_body : public zvtsslDissector_Opaque {
    public:
        ZVT_KINDS("body", "zvtsslDissector_Opaque")
        std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
    };

    SSLV3Handshake() = default;
    SSLV3Handshake(unsigned type, ZVTFastBuffer body) : hs_msg_type(type) { setBody(std::move(body)); }

    class hs_msg_type hs_msg_type;
    zvtsslDissector_24Bits length;
    class hs_body hs_body;
    static constexpr auto fields = list(&SSLV3Handshake::hs_msg_type, &SSLV3Handshake::length, &SSLV3Handshake::hs_body);

    void setBody(ZVTFastBuffer body);  // and sets the length

    // Throws ERROR_NEEDMORE if the message is incomplete. The position is then back at its start, so that the same object can decode again when more
    // bytes have arrived.
    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;  // computes the length from the body
    virtual ZVTString getTypeString() const { return nameOf(NameTable::handshakeTypes, hs_msg_type.get()); }
};
