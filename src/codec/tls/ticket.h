#pragma once

#include "codec/stream/fields.h"

// Session tickets up to TLS 1.2, and the NextProtocol message.

// NewSessionTicket as a client reads it: the ticket is opaque.
class TLSV10NewSessionTicket : public Message<TLSV10NewSessionTicket> {
public:
    ZVT_KINDS("TLSV10NewSessionTicket", "zvtsslDissector_Composite")
    zvtsslDissector_32Bits lifetime_hint;
    zvtsslDissector_Length2ByteVector ticket;
    static constexpr auto fields = list(&TLSV10NewSessionTicket::lifetime_hint, &TLSV10NewSessionTicket::ticket);
};

// NewSessionTicket as a server of this library writes it, with the parts of the ticket. A derived class seals and opens the session in it.
//
// Clients of this library send back the whole message body, which this class decodes. Other clients send only the ticket, which `myticket` decodes.
class zvtNewSessionTicket : public Message<zvtNewSessionTicket> {
public:
    ZVT_KINDS("zvtNewSessionTicket", "zvtsslDissector_Composite")

    class myticket : public Message<myticket> {
    public:
        zvtsslDissector_Length1ByteVector key_name;
        zvtsslDissector_32Bits version{1};
        zvtsslDissector_Length1ByteVector iv;
        zvtsslDissector_Length2ByteVector encrypted_state;
        zvtsslDissector_Length1ByteVector mac;
        static constexpr auto fields = list(&myticket::key_name, &myticket::version, &myticket::iv, &myticket::encrypted_state, &myticket::mac);

        void decode(zvtsslData& data) override;  // throws ERROR_VALUE for another version
        void encode(zvtsslData& data) override;
        void encodeForMac(zvtsslData& data);  // replaces the content of the stream with everything except the MAC
        void setKeyName(ZVTASNCBuffer name);  // truncated or padded with zero bytes to 15
        bool matchesKeyName(ZVTASNCBuffer name) const;
    };

    zvtsslDissector_32Bits lifetime_hint;
    zvtsslDissector_16Bits ticket_length;  // set by encode, ignored by decode
    myticket ticket;
    static constexpr auto fields = list(&zvtNewSessionTicket::lifetime_hint, &zvtNewSessionTicket::ticket_length);

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;  // appends the ticket at the END of the stream: pass a new one
};

// A complete handshake message of type 67, including its header: the protocol that a client has chosen, padded to a multiple of 32 bytes.
class SSLV3Handshake_NP : public Message<SSLV3Handshake_NP> {
public:
    ZVT_KINDS("SSLV3Handshake_NP", "zvtsslDissector_Composite")
    zvtsslDissector_8Bits msg_type;
    zvtsslDissector_24Bits msg_length;
    zvtsslDissector_Length1ByteVector selected_protocol;
    zvtsslDissector_Length1ByteVector padding;
    static constexpr auto fields =
        list(&SSLV3Handshake_NP::msg_type, &SSLV3Handshake_NP::msg_length, &SSLV3Handshake_NP::selected_protocol, &SSLV3Handshake_NP::padding);

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;  // sets everything except the protocol
};
