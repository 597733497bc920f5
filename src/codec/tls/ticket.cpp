/*
 * Encodes and decodes session tickets and the next-protocol message. Encoding fills in the
 * versions, lengths and padding that follow from other members, and decoding checks the version or
 * the message type. A zvtNewSessionTicket is handled in two steps, first lifetime and length
 * through Message, then the nested ticket.
 */
#include "codec/tls/ticket.h"
#include "codec/numbers.h"

namespace {
constexpr unsigned keyNameLength = 15;

// Setting and matching both use this form, so names that agree in their first 15 bytes count as
// equal.
ZVTFastBuffer normalisedKeyName(ZVTASNCBuffer name) {
    ZVTFastBuffer normalised(name);
    normalised.resize(keyNameLength);
    return normalised;
}
}  // namespace

void zvtNewSessionTicket::myticket::decode(zvtsslData& data) {
    Message::decode(data);
    if (version.get() != 1)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "wrong version");
}

void zvtNewSessionTicket::myticket::encode(zvtsslData& data) {
    version.set(1);
    Message::encode(data);
}

void zvtNewSessionTicket::myticket::encodeForMac(zvtsslData& data) {
    // Repeats the order of `fields` without `mac`. A new field must be added here too, or the MAC
    // will not cover it.
    data.clear();
    key_name.encode(data);
    version.encode(data);
    iv.encode(data);
    encrypted_state.encode(data);
}

void zvtNewSessionTicket::myticket::setKeyName(ZVTASNCBuffer name) {
    key_name.setValue(normalisedKeyName(name));
}

bool zvtNewSessionTicket::myticket::matchesKeyName(ZVTASNCBuffer name) const {
    return key_name.value.compare(normalisedKeyName(name)) == 0;
}

void zvtNewSessionTicket::decode(zvtsslData& data) {
    Message::decode(data);
    ticket.decode(data);
}

void zvtNewSessionTicket::encode(zvtsslData& data) {
    // The ticket is encoded separately because its length precedes it. 65535 bytes still fit;
    // 65536 throw before `data` is touched.
    zvtsslData body;
    ticket.encode(body);
    if (body.getLength() > 0xFFFF)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "content does not fit its length");
    ticket_length.set(body.getLength());
    Message::encode(data);
    data.append(body);
}

void SSLV3Handshake_NP::decode(zvtsslData& data) {
    Message::decode(data);
    if (msg_type.get() != HandshakeType::nextProtocol)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "wrong handshake_type");
}

void SSLV3Handshake_NP::encode(zvtsslData& data) {
    constexpr unsigned block = 32, lengthBytes = 2;
    // Counts the protocol and the length bytes of both vectors, but not the message header. A
    // protocol of 8 bytes gives 10 and 22 bytes of padding; one of 30 gives 32 and another 32.
    const unsigned used = selected_protocol.length + lengthBytes;
    ZVTFastBuffer zeros;
    zeros.resize(block - used % block);  // adds a whole block rather than nothing
    padding.setValue(std::move(zeros));
    msg_type.set(HandshakeType::nextProtocol);
    msg_length.set(used + padding.length);
    Message::encode(data);
}
