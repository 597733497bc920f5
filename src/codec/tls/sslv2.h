/*
 * Describes the SSL 2.0 messages as lists of members, from which the base classes derive decoding
 * and encoding. Messages whose lengths stand apart from their bytes use SSLV2Message, which passes
 * each decoded length on to its bytes and computes the lengths again before encoding. The others
 * derive from Message directly and have at most one part of variable size, which comes last and
 * has no length of its own. The initial values of msg_type serve new messages.
 */
#pragma once

#include "codec/numbers.h"
#include "codec/tls/hello.h"

// The messages of SSL 2.0 after the CLIENT-HELLO, which is in hello.h. Each one fills a record.

// SSL 2.0 messages start with all lengths, followed by the bytes. T::parts pairs each length with its bytes; encode sets the lengths.
template <class T>
class SSLV2Message : public Message<T> {
public:
    // Works only if T::fields puts each length before its bytes. All expected lengths are
    // refreshed after each field, so by the time a byte field is reached, its own length has been
    // read. Until then it may hold a value from earlier use of the object, which is replaced in
    // time.
    void decode(zvtsslData& data) override {
        const auto decodeField = [&](zvtsslDissector& field) {
            field.decode(data);
            eachPart([](auto& length, auto& bytes) { bytes.setExpectedLength(length.get()); });
        };
        // The members are pointers to members, and the comma fold runs from left to right, so the
        // order in T::fields is the order on the wire.
        std::apply([&](auto... members) { (decodeField(self().*members), ...); }, T::fields);
    }
    void encode(zvtsslData& data) override {
        // Overwrites whatever the caller has put into the length fields. This must come before
        // Message::encode, which writes the lengths ahead of the bytes.
        eachPart([](auto& length, auto& bytes) { length.set(bytes.value.getLength()); });
        Message<T>::encode(data);
    }

private:
    // The cast is valid only because T derives from SSLV2Message<T>. A new message must pass its
    // own class as T.
    T& self() { return static_cast<T&>(*this); }
    template <class F>
    void eachPart(F f) {
        // Calls f once for each pair, with references to the length and the bytes, so f can change
        // both.
        std::apply([&](auto... part) { (f(self().*part.first, self().*part.second), ...); }, T::parts);
    }
};

// Has a fixed size of 3 bytes, so it needs no `parts`.
class SSLV2Error : public Message<SSLV2Error> {
public:
    zvtsslDissector_8Bits msg_type{SSLV2MessageType::error};
    zvtsslDissector_16Bits code;
    static constexpr auto fields = list(&SSLV2Error::msg_type, &SSLV2Error::code);
};

// The fixed part takes 11 bytes: three single bytes and four 16-bit numbers. With a certificate of
// 500 bytes, 6 bytes of cipher specs and a connection ID of 16, the message has 11 + 522 = 533
// bytes.
class SSLV2ServerHello : public SSLV2Message<SSLV2ServerHello> {
    using Self = SSLV2ServerHello;

public:
    zvtsslDissector_8Bits msg_type{SSLV2MessageType::serverHello}, session_ID_hit, certificate_type{SSLV2Number::x509Certificate};
    zvtsslDissector_16Bits server_version{SSLV2Number::version}, certificate_length, cipher_specs_length, connection_ID_length;
    zvtsslDissector_Opaque certificate, cipher_specs, connection_ID;
    static constexpr auto fields =
        list(&Self::msg_type, &Self::session_ID_hit, &Self::certificate_type, &Self::server_version, &Self::certificate_length,
             &Self::cipher_specs_length, &Self::connection_ID_length, &Self::certificate, &Self::cipher_specs, &Self::connection_ID);
    // A length that is missing here would not be set by encode, and decode would not pass it on to
    // its bytes.
    static constexpr auto parts =
        list(std::pair(&Self::certificate_length, &Self::certificate), std::pair(&Self::cipher_specs_length, &Self::cipher_specs),
             std::pair(&Self::connection_ID_length, &Self::connection_ID));
};

class SSLV2ClientMasterKey : public SSLV2Message<SSLV2ClientMasterKey> {
    using Self = SSLV2ClientMasterKey;

public:
    zvtsslDissector_8Bits msg_type{SSLV2MessageType::clientMasterKey};
    SSLV2SingleCipherSpec cipher_kind;
    zvtsslDissector_16Bits clear_key_length, encrypted_key_length, key_arg_length;
    zvtsslDissector_Opaque clear_key, encrypted_key, key_arg;
    // All three lengths come before the first key byte. With an empty clear_key, 128 bytes of
    // encrypted_key and 8 of key_arg, encode writes the lengths 0, 128 and 8.
    static constexpr auto fields = list(&Self::msg_type, &Self::cipher_kind, &Self::clear_key_length, &Self::encrypted_key_length,
                                        &Self::key_arg_length, &Self::clear_key, &Self::encrypted_key, &Self::key_arg);
    static constexpr auto parts =
        list(std::pair(&Self::clear_key_length, &Self::clear_key), std::pair(&Self::encrypted_key_length, &Self::encrypted_key),
             std::pair(&Self::key_arg_length, &Self::key_arg));
};

// SERVER-VERIFY carries the challenge, CLIENT-FINISHED the connection ID, SERVER-FINISHED the session ID.
template <SSLV2MessageType::Value Type>
class SSLV2OneValue : public Message<SSLV2OneValue<Type>> {
public:
    zvtsslDissector_8Bits msg_type{Type};
    zvtsslDissector_Opaque content;
    static constexpr std::tuple fields{&SSLV2OneValue::msg_type, &SSLV2OneValue::content};
};
using SSLV2ServerVerify = SSLV2OneValue<SSLV2MessageType::serverVerify>;
using SSLV2ClientFinished = SSLV2OneValue<SSLV2MessageType::clientFinished>;
using SSLV2ServerFinished = SSLV2OneValue<SSLV2MessageType::serverFinished>;

class SSLV2RequestCertificate : public Message<SSLV2RequestCertificate> {
    using Self = SSLV2RequestCertificate;

public:
    zvtsslDissector_8Bits msg_type{SSLV2MessageType::requestCertificate}, authentication_type{SSLV2Number::md5WithRSA};
    // Has no length field, so it must stay the last member in `fields`.
    zvtsslDissector_Opaque challenge;
    static constexpr auto fields = list(&Self::msg_type, &Self::authentication_type, &Self::challenge);
};

class SSLV2ClientCertificate : public SSLV2Message<SSLV2ClientCertificate> {
    using Self = SSLV2ClientCertificate;

public:
    zvtsslDissector_8Bits msg_type{SSLV2MessageType::clientCertificate}, certificate_type{SSLV2Number::x509Certificate};
    // These lengths end a fixed part of 6 bytes. With a certificate of 700 bytes, the response
    // starts at offset 706.
    zvtsslDissector_16Bits certificate_length, response_length;
    zvtsslDissector_Opaque certificate, response;
    static constexpr auto fields =
        list(&Self::msg_type, &Self::certificate_type, &Self::certificate_length, &Self::response_length, &Self::certificate, &Self::response);
    static constexpr auto parts = list(std::pair(&Self::certificate_length, &Self::certificate), std::pair(&Self::response_length, &Self::response));
};
