/*
 * Records the handshake messages of a connection and returns the parts of them that secrets,
 * signatures and Finished values cover. Messages go through add into one of two lists: the first
 * holds the handshake up to its second Finished, the other what follows. The getters find their
 * end by message type and join the encoded bytes up to there, so the order of the calls to add
 * determines the keys. A first HelloRetryRequest rewrites the start of the list, and shrink keeps
 * both lists within their limits.
 */
#include "tls13/keys/transcript.h"

#include <algorithm>

#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "codec/codes.h"
#include "codec/display/tls13transcript.h"
#include "codec/numbers.h"
#include "codec/tls/hellorandom.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/alertprocessor.h"

namespace {

using namespace HandshakeType;

constexpr unsigned headerLength = TLSV13Handshake::headerSize;

void traceBytes(const ZVTFastBuffer& bytes) {
    traceMessage(
        [&](std::ostream& out) { out << "tls13RecordProcessor::Transcript::add " << bytes.getLength() << " bytes \n"
                                     << ZVTUtility::hexdump(bytes); },
        ZVTTraceMask::dump);
    traceMessage(
        [&](std::ostream& out) {
            try {
                zvtsslData data(bytes);
                TLSV13HandshakeTransscriptDissector messages;
                messages.decode(data);
                messages.display(out, 1, " ");
            } catch (const std::exception&) {  // the message is recorded even if its text form fails
            }
        },
        ZVTTraceMask::dump);
}

}  // namespace

// A HelloRetryRequest has the type of a ServerHello and is recognized by its fixed random value.
// With a header of 4 bytes that value is at offset 6, so the message needs 6 + 32 = 38 bytes. The
// message must not be empty.
bool tls13Transcript::isHelloRetryRequest(ZVTASNCBuffer message) {
    constexpr unsigned randomAt = headerLength + 2;  // after the version
    return message[0] == serverHello && message.getLength() >= randomAt + helloRetryRequestRandom.getLength() &&
           message.sub(randomAt, helloRetryRequestRandom.getLength()) == ZVTASNCBuffer(helloRetryRequestRandom);
}

// The body of a Certificate or CertificateRequest starts with a length byte and the context. A
// message with a header of 4 bytes and a context of 2 needs 4 + 1 + 2 = 7 bytes, and a shorter one
// gives an empty context. The first test also keeps the unsigned subtraction from wrapping.
ZVTASNCBuffer tls13Transcript::Entry::context() const {
    const ZVTASNCBuffer all = bytes;
    if (all.getLength() <= headerLength || all.getLength() - headerLength - 1 < all[headerLength])
        return {};
    return all.sub(headerLength + 1, all[headerLength]);
}

void tls13Transcript::add(TLSV13Handshake& message) {
    zvtsslData encoded;
    message.encode(encoded);
    const auto type = static_cast<std::uint8_t>(message.hs_msg_type.get());
    // The initializers run from left to right, so the buffer is examined before takeBuffer empties
    // it. Tickets and key updates are spare from the start: shrink may drop them first.
    Entry entry{type, isHelloRetryRequest(encoded.getBuffer()), type == newSessionTicket || type == keyUpdate, encoded.takeBuffer()};
    // Chosen before the flags change below, so the second Finished still belongs to the handshake.
    Entries& entries = d_postHandshake ? d_postHandshakeMessages : d_handshakeMessages;
    // Only the first answer to a hello can be a HelloRetryRequest. Later ones are refused when they are processed, and must not affect the keys.
    if (entry.isRetry && !d_postHandshake && find(d_handshakeMessages, serverHello, 1) == d_handshakeMessages.size()) {
        zvtsslData body(message.hs_body.value);
        TLSV13HelloRetryRequest retry;
        retry.decode(body);
        // Must happen before the retry itself is appended, because it clears the list. The retry
        // then follows the hash of the first hello.
        replaceFirstHello(retry.cipher_suite.get());
    }
    // Read here because the entry is moved into the list before the flag is needed.
    const bool isFinished = entry.type == finished;
    traceBytes(entry.bytes);
    entries.push_back(std::move(entry));
    shrink(entries);
    // The first Finished sets d_finishedSeen and the second d_postHandshake. From then on,
    // messages go into the other list.
    if (isFinished && !d_postHandshake)
        (d_finishedSeen ? d_postHandshake : d_finishedSeen) = true;
}

// After a retry, TLS 1.3 replaces the first ClientHello by a message that contains its hash, made
// with the hash of the suite that the retry selects. The hello is copied out first, since reset
// deletes the original.
void tls13Transcript::replaceFirstHello(std::uint32_t suite) {
    const ZVTFastBuffer hello = getCHTraffic();
    ZVTFastBuffer hash;
    try {
        const tls13CipherSuite selected(suite);
        hash = tls13Digest(selected.hashKind, hello, nullptr);
    } catch (const ZVTSSLException&) {  // no TLS 1.3 suite
        if (d_owner == nullptr)
            throw;
        d_owner->d_alertProcessor->encode(Alert::illegalParameter, Code::badMessage);
    }
    if (d_owner != nullptr)
        d_owner->createCryptoProcessor(suite);
    reset();
    TLSV13Handshake message(messageHash, std::move(hash));
    zvtsslData encoded;
    message.encode(encoded);
    d_handshakeMessages.push_back({messageHash, false, false, encoded.takeBuffer()});
}

// Clears the flags with the lists, as they describe what has been recorded.
void tls13Transcript::reset() {
    d_handshakeMessages.clear();
    d_postHandshakeMessages.clear();
    d_finishedSeen = d_postHandshake = false;
}

// Removes the oldest spare messages first. Other messages are removed only because of their number: there are separate limits for their bytes.
void tls13Transcript::shrink(Entries& entries) {
    const auto hasTooManyBytes = [&] {
        std::size_t bytes = 0;
        for (const Entry& entry : entries)
            bytes += entry.bytes.getLength();
        // The limit for bytes is only for the messages after the handshake.
        return &entries == &d_postHandshakeMessages && bytes > maxLaterBytes;
    };
    while (entries.size() > maxMessages || hasTooManyBytes()) {
        const auto leaving = std::ranges::find_if(entries, &Entry::isSpare);
        // Too many bytes alone never remove a message that is not spare. If there are too many
        // messages and none is spare, the oldest one goes.
        if (leaving == entries.end() && entries.size() <= maxMessages)
            return;
        traceMessage("Transcript size reached max depth");
        entries.erase(leaving != entries.end() ? leaving : entries.begin());
    }
}

// The count may be larger than the list. The callers rely on this: they pass the result of find
// plus 1, and if the message is missing, they get the whole list.
ZVTFastBuffer tls13Transcript::join(const Entries& entries, std::size_t count) {
    const std::span joined = std::span(entries).first(std::min(count, entries.size()));
    unsigned length = 0;
    for (const Entry& entry : joined)
        length += entry.bytes.getLength();
    ZVTFastBuffer all;
    all.reserve(length);
    for (const Entry& entry : joined)
        all.append(entry.bytes);
    return all;
}

// Counts from 1 and returns the size of the list if there are fewer messages of the type. In a
// handshake where both sides send a Certificate, number 1 is the server's and number 2 the
// client's.
std::size_t tls13Transcript::find(const Entries& entries, std::uint8_t type, int number) {
    for (std::size_t i = 0; i < entries.size(); ++i) {
        if (entries[i].type == type && --number == 0)
            return i;
    }
    return entries.size();
}

// Returns a count that includes the ServerHello, or the limit if there is none before it. A
// HelloRetryRequest is passed over. The limit must not exceed the size of the list.
std::size_t tls13Transcript::findServerHello(std::size_t limit) const {
    for (std::size_t i = 0; i < limit; ++i) {
        if (d_handshakeMessages[i].type == serverHello && !d_handshakeMessages[i].isRetry)
            return i + 1;
    }
    return limit;
}

// A HelloRetryRequest has the type of a ServerHello and ends this part too.
ZVTFastBuffer tls13Transcript::getCHTraffic() const {
    return join(d_handshakeMessages, find(d_handshakeMessages, serverHello, 1));
}
ZVTFastBuffer tls13Transcript::getHSTraffic() const {
    return join(d_handshakeMessages, findServerHello(d_handshakeMessages.size()));
}
ZVTFastBuffer tls13Transcript::getServerCertVerify() const {
    return join(d_handshakeMessages, find(d_handshakeMessages, certificate, 1) + 1);
}
// Ends before the first Finished, recorded or not, so the server gets the same bytes before it
// records its message as the client does afterwards.
ZVTFastBuffer tls13Transcript::getServerFinishedVerify() const {
    return join(d_handshakeMessages, find(d_handshakeMessages, finished, 1));
}
ZVTFastBuffer tls13Transcript::getAPTraffic() const {
    return join(d_handshakeMessages, find(d_handshakeMessages, finished, 1) + 1);
}

// After a retry, the client has the hash message and the retry, and gets both. The server has the
// second ClientHello as a third entry; with excludeLast the limit is 3 - 1 = 2, and it gets the
// same two.
ZVTFastBuffer tls13Transcript::getBinderHSTraffic(bool excludeLast) const {
    const std::size_t count = d_handshakeMessages.size();
    return join(d_handshakeMessages, findServerHello(excludeLast && count != 0 ? count - 1 : count));
}

ZVTFastBuffer tls13Transcript::getAllHSTraffic() const {
    ZVTFastBuffer all = join(d_handshakeMessages, d_handshakeMessages.size());
    all.append(join(d_postHandshakeMessages, d_postHandshakeMessages.size()));
    return all;
}

ZVTFastBuffer tls13Transcript::getPostHSClientFinished() const {
    ZVTFastBuffer all = join(d_handshakeMessages, d_handshakeMessages.size());
    for (const Entry& entry : d_postHandshakeMessages) {
        // These types are left out wherever they are in the list, so tickets and key updates
        // between the other messages do not affect the result.
        if (entry.type != newSessionTicket && entry.type != keyUpdate && entry.type != certificateRequest)
            all.append(entry.bytes);
    }
    return all;
}

// The pointers lead into d_postHandshakeMessages and are valid until that list changes. A null
// pointer means that the message was not found.
struct tls13Transcript::Exchange {
    const Entry *request = nullptr, *certificate = nullptr, *verify = nullptr;

    void appendTo(ZVTFastBuffer& out, bool withVerify) const {
        // The order is fixed here and does not depend on the order in which the messages were
        // recorded.
        for (const Entry* entry : {request, certificate, withVerify ? verify : nullptr}) {
            if (entry != nullptr)
                out.append(entry->bytes);
        }
    }
};

// Finds the last Certificate, the request with the same context, and the CertificateVerify after it.
tls13Transcript::Exchange tls13Transcript::findExchange() const {
    Exchange exchange;
    for (const Entry& entry : d_postHandshakeMessages) {
        if (entry.type == HandshakeType::certificate) {
            exchange.certificate = &entry;
            // A newer Certificate starts a new exchange, so a CertificateVerify that came before
            // it does not belong to it.
            exchange.verify = nullptr;
        } else if (entry.type == certificateVerify) {
            exchange.verify = &entry;
        }
    }
    if (exchange.certificate == nullptr)
        return {};
    for (const Entry& entry : d_postHandshakeMessages) {
        // The server can have several requests open at once, and the context tells which one is
        // answered. If more than one matches, the last is taken.
        if (entry.type == certificateRequest && entry.context() == exchange.certificate->context())
            exchange.request = &entry;
    }
    return exchange;
}

// Makes the messages of a completed exchange removable. On the server, requests that are still
// unanswered stay, because a later Certificate will need them; on the client everything becomes
// spare. The shrink comes last, as it can erase the entry that `answered` points to.
void tls13Transcript::endExchange(bool isServer) {
    const Entry* const answered = findExchange().request;
    for (Entry& entry : d_postHandshakeMessages)
        entry.isSpare = entry.isSpare || !isServer || entry.type != certificateRequest || &entry == answered;
    shrink(d_postHandshakeMessages);
}

ZVTFastBuffer tls13Transcript::getClientCertVerify() const {
    // During the handshake, this ends with the second Certificate, which is the client's when the
    // server has sent one as well.
    if (!getIsPostHandshake())
        return join(d_handshakeMessages, find(d_handshakeMessages, certificate, 2) + 1);
    ZVTFastBuffer all = join(d_handshakeMessages, d_handshakeMessages.size());
    // Leaves out the CertificateVerify, because a signature cannot cover itself.
    findExchange().appendTo(all, false);
    return all;
}

ZVTFastBuffer tls13Transcript::getClientFinishedVerify() const {
    // Ends with the second CertificateVerify, the client's. If the client sent none, find returns
    // the size and join gives all that is recorded, so this has to be called before the client's
    // Finished is added.
    if (!d_postHandshake)
        return join(d_handshakeMessages, find(d_handshakeMessages, certificateVerify, 2) + 1);
    const Exchange exchange = findExchange();
    // Without a request, this is for the Finished of the handshake itself. It is already recorded, as the last message, but does not cover itself.
    ZVTFastBuffer all = join(d_handshakeMessages, d_handshakeMessages.size() - (exchange.request != nullptr ? 0 : 1));
    exchange.appendTo(all, true);
    return all;
}
