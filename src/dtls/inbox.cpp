/*
 * Keeps the pieces of each handshake message under its number, and releases the message at d_next
 * once it can be reassembled. add ignores numbers outside a short window that begins at d_next,
 * and take moves that window on through expect. A message already taken lies behind the window, so
 * its repetitions are dropped.
 */
#include "dtls/inbox.h"

#include <algorithm>

#include "cms/base/trace.h"
#include "record/codes.h"

bool HandshakeInbox::isAwaited(unsigned messageNumber) const {
    // With d_next at 3, the numbers 3 to 7 are accepted.
    constexpr unsigned longestFlight = 5;
    return messageNumber >= d_next && messageNumber < d_next + longestFlight;
}

void HandshakeInbox::expect(unsigned messageNumber) {
    d_next = messageNumber;
    std::erase_if(d_unfinished, [this](const auto& entry) { return !isAwaited(entry.first); });
}

void HandshakeInbox::add(const DTLSV10HandshakeFragment& fragment, std::uint64_t recordNumber) {
    const unsigned number = fragment.message_seq.get();
    const bool isTooLarge = fragment.length.get() > d_largestMessage;
    // Only the message that is due ends the handshake here. A later one that is too large is
    // dropped before it gets an entry.
    if (isTooLarge && number == d_next)
        throwRecord(Code::Engine::badMessage, "Length for reading handshake message was greater than application limit", Alert::decodeError);
    if (isTooLarge || !isAwaited(number))
        return;
    Unfinished& unfinished = d_unfinished[number];
    // If two fragments contradict each other, the later one wins. So the peer's next repetition replaces a forged one.
    if (!unfinished.pieces.agreesWith(fragment))
        unfinished = {};
    unfinished.pieces.setExpectedMessageSeq(number);
    unfinished.pieces.store(fragment);
    unfinished.recordNumber = std::max(unfinished.recordNumber, recordNumber);
}

std::optional<ArrivedMessage> HandshakeInbox::take() {
    const auto found = d_unfinished.find(d_next);
    if (found == d_unfinished.end())
        return std::nullopt;
    traceMessage([&](std::ostream& out) { out << "d_readHandshakeSequenceNumber: " << d_next; });
    if (!found->second.pieces.reassemble()) {
        traceMessage("SSL_ERROR_NEED_READ");
        return std::nullopt;
    }
    ArrivedMessage arrived{std::move(found->second.pieces), found->second.recordNumber};
    // The pieces have been moved out, and expect also erases their emptied entry.
    expect(d_next + 1);
    return arrived;
}
