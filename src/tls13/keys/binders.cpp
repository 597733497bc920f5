// The binders of a ClientHello tie its tickets to this handshake. They are the last bytes of the message, and cover everything before them, exactly
// as on the wire.

#include <algorithm>

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/recordprocessor.h"

namespace {

[[noreturn]] void refuse(const char* text) {
    throwError<ZVTSSLException>(Code::wrongState, text);
}

// The position is that of the binder's first byte, just after its one-byte length, so the binder
// can be compared or overwritten there directly.
struct Binder {
    unsigned position, length;  // inside the message body
};

struct OfferedBinders {
    unsigned identities = 0;
    std::vector<Binder> binders;
    unsigned start = 0;  // start of the whole field in the message body, including its length

    explicit OfferedBinders(TLSV13Handshake& message);
    void demandPairs() const;
};

// Peeking does not move the position, so the advance must cover the length field as well as the
// contents. A two-byte prefix holding 6 advances by 8.
void skipVector(zvtsslData& data, unsigned prefixBytes) {
    data.advance(prefixBytes + peekNumber(data, prefixBytes));
}

// Moves to the last extension of a hello, without copying anything.
void seekLastExtension(zvtsslData& hello) {
    constexpr unsigned versionAndRandom = 2 + 32, extensionType = 2;
    hello.advance(versionAndRandom);
    for (const unsigned prefixBytes : {1U, 2U, 1U})  // session ID, suites, compression methods
        skipVector(hello, prefixBytes);
    // The extension list must fill the rest of the body exactly. An empty list is refused too, so
    // the loop below runs at least once and sets the position of the last extension.
    if (hello.getRemaining() <= 2 || peekNumber(hello, 2) != hello.getRemaining() - 2)
        refuse("bad message");
    hello.advance(2);
    unsigned last = 0;
    while (hello.getRemaining() != 0) {
        last = hello.getPosition();
        hello.advance(extensionType);
        skipVector(hello, 2);
    }
    // Goes back to the type field, because the caller peeks at the type and then decodes the
    // extension from there.
    hello.setPosition(last);
}

OfferedBinders::OfferedBinders(TLSV13Handshake& message) {
    if (message.hs_msg_type.get() != HandshakeType::clientHello)
        refuse("wrong message");
    zvtsslInnerData body(message.hs_body.value);
    seekLastExtension(body);
    if (peekNumber(body, 2) != ExtensionType::preSharedKey)
        refuse("wrong extension");
    TLSV13Extension_PreSharedKey_ClientHello extension;
    extension.decode(body);
    identities = static_cast<unsigned>(extension.identities.size());

    // Two bytes for the length of the whole field, and one for the length of each binder. Binders
    // of 32 and 48 bytes give 2 + 33 + 49 = 84.
    unsigned size = 2;
    for (const auto& entry : extension.binders)
        size += 1 + entry.binder.length;
    if (size > body.getLength())
        refuse("bad message");
    // Counts back from the end, where the binders lie. The check above keeps this subtraction from
    // wrapping. With a body of 500 bytes and a size of 84, the field starts at 416, and the
    // binders are at 419 and 452.
    unsigned position = start = body.getLength() - size;
    position += 2;
    for (const auto& entry : extension.binders) {
        binders.push_back({position + 1, entry.binder.length});
        position += 1 + entry.binder.length;
    }
}

void OfferedBinders::demandPairs() const {
    if (identities == 0)
        refuse("no identities");
    if (binders.empty())
        refuse("no binders");
    if (binders.size() != identities)
        refuse("binders != identities");
}

}  // namespace

bool tls13CryptoProcessor::binderVerify(TLSV13Handshake& message, unsigned index, bool verify) {
    if (keySchedule.getStage() == tls13CryptoKeySchedule::Stage::none)
        refuse("no early secrets");
    const OfferedBinders offered(message);
    if (offered.identities == 0)
        refuse("no identities");
    if (index >= offered.binders.size())
        refuse("no binders");
    const Binder place = offered.binders[index];
    // No suite is consulted here: 32 bytes select SHA256, and every other length selects SHA384.
    const std::uint32_t hashKind = place.length == 32 ? tls13CipherSuite::SHA256 : tls13CipherSuite::SHA384;

    ZVTFastBuffer messages = d_owner->getRecordProcessor()->transcript.getBinderHSTraffic(d_engine->isServer);
    const unsigned bodyLength = message.hs_body.value.getLength();
    // The header states the length of the full body, although the hashed part stops before the
    // binders. A body of 500 bytes is written as 0, 1, 244.
    const std::uint8_t header[] = {HandshakeType::clientHello, static_cast<std::uint8_t>(bodyLength >> 16),
                                   static_cast<std::uint8_t>(bodyLength >> 8), static_cast<std::uint8_t>(bodyLength)};
    messages.append(sizeof header, header);
    // Since no binder is part of the hash input, writing one does not change the value of the
    // others.
    messages.append(offered.start, message.hs_body.value.getValue());

    const ZVTBuffer hash = tls13Digest(hashKind, messages, algorithmFactory);
    const ZVTBuffer binder = tls13HMAC(hashKind, binderFinishedKey(), hash, algorithmFactory);
    // The comparison must not reveal by its timing how many leading bytes match.
    if (verify)
        return equalInConstantTime(ZVTASNCBuffer(message.hs_body.value).sub(place.position, place.length), binder);
    // A placeholder of 20 bytes selects SHA384, whose 48 bytes would overwrite what follows, so it
    // is refused here. The lengths in the message are already fixed at this point.
    if (place.length != binder.getLength())
        refuse("binder has another length");
    std::ranges::copy(ZVTASNCBuffer(binder), message.hs_body.value.getValue() + place.position);
    return true;
}

void tls13CryptoProcessor::bindersEncode(TLSV13Handshake& message) {
    if (keySchedule.getStage() == tls13CryptoKeySchedule::Stage::none)
        refuse("no early secrets");
    const OfferedBinders offered(message);
    offered.demandPairs();
    // Each call parses the message again. That works because a binder replaces a placeholder of
    // equal length, so no position moves.
    for (unsigned i = 0; i < offered.binders.size(); ++i)
        binderVerify(message, i, false);
}
