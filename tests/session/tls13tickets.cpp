#include <gtest/gtest.h>

#include "cms/base/clock.h"
#include "session/tls13ticket.h"
#include "support/process.h"

namespace {

ZVTBuffer bytes(std::string_view text) {
    return ZVTBuffer(ZVTASNCBuffer(text));
}

zvtsslDissector_96Bits nonce(std::uint32_t low) {
    zvtsslDissector_96Bits value;
    value.set(1, 2, low);
    return value;
}

ZVTBuffer seal(TicketKeys& keys, bool forwardSecrecy = false) {
    TLSV13ServerSideNewSessionTicket ticket(keys, forwardSecrecy);
    ticket.sessionData.setValue(bytes("session!"));
    ticket.ticketNonce = keys.nextNonce();
    zvtsslData out;
    ticket.encode(out);
    return out.getBuffer();
}

// Returns the session data, or the reason why the ticket does not open.
ZVTString open(TicketKeys& keys, const ZVTBuffer& sealed, bool forwardSecrecy = false) {
    TLSV13ServerSideNewSessionTicket ticket(keys, forwardSecrecy);
    zvtsslData in{ZVTASNCBuffer(sealed)};
    try {
        ticket.decode(in);
        return ZVTString(ZVTASNCBuffer(ticket.sessionData.getValue()));
    } catch (const ZVTException& refusal) {
        return refusal.getMessage();
    }
}

}  // namespace

TEST(TLS13Ticket, SealedAndPlain) {
    TicketKeys keys;
    const ZVTBuffer sealed = seal(keys);
    EXPECT_EQ(sealed.getLength(), 12u + 30u + 16u);
    ZVTBuffer iv;
    keys.nonceCounter.getBytes(iv);
    EXPECT_EQ(ZVTASNCBuffer(sealed).sub(0, 12), ZVTASNCBuffer(iv));
    EXPECT_EQ(open(keys, sealed), "session!");
    EXPECT_EQ(keys.keyName.getLength(), 32u);
    EXPECT_EQ(keys.key.getLength(), 64u);  // tickets of older TLS versions need all of it
    for (unsigned length = 1; length < sealed.getLength(); ++length)
        EXPECT_EQ(open(keys, ZVTBuffer(ZVTASNCBuffer(sealed).sub(0, length))), "bad ticket") << length;
    EXPECT_EQ(open(keys, {}), "");

    TicketKeys untouched;
    const ZVTBuffer plain = seal(untouched, true);
    EXPECT_EQ(plain.getLength(), 30u);
    EXPECT_TRUE(untouched.key.empty());
    EXPECT_EQ(open(untouched, plain, true), "session!");
    EXPECT_EQ(open(untouched, bytes("short"), true), "more data is required");
}

TEST(TLS13Ticket, KeysRotate) {
    TicketKeys keys;
    const ZVTBuffer first = seal(keys);
    keys.keyExpiry = ZVTClock::getSteadyTime() - 1;
    const ZVTBuffer second = seal(keys);
    EXPECT_EQ(open(keys, first), "session!");
    keys.keyExpiry = ZVTClock::getSteadyTime() - 1;
    keys.keySetByApplication = true;
    EXPECT_TRUE(seal(keys).empty());
    EXPECT_EQ(open(keys, first), "bad ticket");
    EXPECT_EQ(open(keys, second), "session!");
    keys.keyExpiry = ZVTClock::getSteadyTime() - 602;
    EXPECT_EQ(open(keys, second), "sessionticketKey Expired");
}

TEST(TLS13Ticket, NoncesNeverRepeat) {
    TicketKeys keys;
    keys.nextNonce();
    keys.nonceCounter.set(7, 0xFFFFFFFF, 0xFFFFFFFE);
    std::uint32_t high, middle, low;
    keys.nextNonce().get(high, middle, low);
    EXPECT_TRUE(high == 7 && middle == 0xFFFFFFFF && low == 0xFFFFFFFF);
    keys.nextNonce().get(high, middle, low);
    EXPECT_TRUE(high == 8 && middle == 0 && low == 0);
    ZVTBuffer a, b;
    TicketKeys().nextNonce().getBytes(a);
    TicketKeys().nextNonce().getBytes(b);
    EXPECT_NE(a, b);  // each environment begins with a random nonce
}

// Parent and child continue with the same key, so they must not use the same nonces.
TEST(TLS13Ticket, AForkedCopyCountsOnItsOwn) {
    TicketKeys keys;
    keys.nextNonce();
    ZVTBuffer own;
    const std::string childs = answerOfChild([&] {
        ZVTBuffer nonce;
        keys.nextNonce().getBytes(nonce);
        return ZVTString(ZVTASNCBuffer(nonce));
    });
    keys.nextNonce().getBytes(own);
    ASSERT_EQ(childs.size(), own.getLength());
    EXPECT_NE(own, bytes(childs));
}

TEST(ResumptionSecrets, TheNewestStayAndAreFoundByNonce) {
    TLSV13MasterSecrets list(3);
    for (std::uint32_t id = 1; id <= 4; ++id)
        EXPECT_EQ(list.addSecret(bytes("secret " + std::to_string(id)), nonce(id)), std::min(id, 3u));
    const ZVTBuffer stored = list.encode();
    EXPECT_TRUE(stored.isSensitiveData());

    TLSV13MasterSecrets read;
    ZVTBuffer secret;
    ZVTBuffer wrongCount = stored;
    wrongCount.assignAt(3, 7);
    read.decode(wrongCount);
    EXPECT_EQ(read.findSecret(secret, nonce(1)), -1);
    EXPECT_EQ(read.takeSecret(secret, nonce(3)), 1);
    EXPECT_EQ(secret, bytes("secret 3"));
    EXPECT_TRUE(secret.isSensitiveData());
    EXPECT_EQ(read.findSecret(secret, nonce(3)), -1);
    EXPECT_EQ(read.entries.size(), 2u);

    read.decode({});
    EXPECT_TRUE(read.entries.empty());
    EXPECT_THROW(read.decode(ZVTASNCBuffer(stored).sub(0, stored.getLength() - 1)), zvtsslDissectorException);
    EXPECT_EQ(read.entries.size(), 2u);
}

TEST(ClientTickets, TheThreeNewestInOrder) {
    TLSV13ClientSideNewSessionTicket store;
    for (std::uint32_t i = 1; i <= 4; ++i) {
        hsSessionTicket ticket;
        ticket.receivedSeconds.set(i);
        ticket.newSessionTicket.hs_msg_type.set(4);
        ticket.resumptionSecret.setValue(bytes("secret"));
        store.addTicket(ticket);
    }
    TLSV13ClientSideNewSessionTicket read;
    read.decode(store.encode());
    hsSessionTicket oldest;
    for (std::uint32_t i = 2; i <= 4; ++i) {
        EXPECT_EQ(read.takeFirstTicket(oldest), 4 - i);
        EXPECT_EQ(oldest.receivedSeconds.get(), i);
        EXPECT_EQ(oldest.newSessionTicket.hs_msg_type.get(), 4u);
        EXPECT_EQ(oldest.resumptionSecret.getValue(), bytes("secret"));
    }
    EXPECT_THROW(read.takeFirstTicket(oldest), std::out_of_range);
}
