/*
 * Tests session tickets, which carry a whole session in sealed form to the client and back. seal
 * and open are the two ends of that path, and the TicketKeys they share decide whether a ticket
 * still opens. Those keys change by use: sealing makes a key if there is none and replaces an
 * expired one, while the key before it remains for opening. The tests let keys age either by
 * moving a clock or by setting keyExpiry directly.
 */
#include <gtest/gtest.h>

#include "cms/base/clock.h"
#include "cms/crypto/utility.h"
#include "session/sessionrecord.h"
#include "session/ticket.h"
#include "support/clock.h"

namespace {

ZVTBuffer bytes(std::string_view text) {
    return ZVTBuffer(ZVTASNCBuffer(text));
}

ZvtSSLSession makeSession() {
    ZvtSSLSession session(true, bytes("peer"));
    session.masterSecret = bytes("master secret");
    session.majorVersion = session.minorVersion = 3;
    return session;
}

// Not free of effects: a call may create or rotate the key in `keys`. The result is empty if no
// ticket could be given.
ZVTBuffer seal(TicketKeys& keys) {
    ZvtSSLSession session = makeSession();
    zvtsslData out;
    sslNewSessionTicket(keys, session).encode(out);
    return out.getBuffer();
}

// Returns "opened", or the reason for the refusal.
ZVTString open(TicketKeys& keys, const ZVTBuffer& ticket) {
    // Begins with another peer and no secret, so that the checks after a refusal would notice a
    // session that was filled in part.
    ZvtSSLSession session(true, bytes("other"));
    zvtsslData in{ZVTASNCBuffer(ticket)};
    try {
        sslNewSessionTicket(keys, session).decode(in);
    } catch (const ZVTException& refusal) {
        EXPECT_EQ(session.peerId, bytes("other"));
        EXPECT_TRUE(session.masterSecret.empty());
        return refusal.getMessage();
    }
    return session.masterSecret == bytes("master secret") ? "opened" : "another session";
}

void expire(TicketKeys& keys, int secondsAgo = 1) {
    keys.keyExpiry = ZVTClock::getSteadyTime() - secondsAgo;
}

}  // namespace

TEST(SessionTicket, KeysAgeWhateverTheClockShows) {
    const ClockStandIn clock;
    TicketKeys keys;
    const ZVTBuffer ticket = seal(keys);
    clock.set(-5000);
    EXPECT_EQ(open(keys, ticket), "opened");
    // With a lifetime of 300 s this is 902 s, just beyond the three lifetimes for which a key can
    // open tickets.
    clock.pass(3 * keys.keyLifetime + 2);
    EXPECT_EQ(open(keys, ticket), "sessionticketKey Expired");
}

TEST(SessionTicket, SealsAndOpensInBothForms) {
    TicketKeys keys;
    EXPECT_EQ(open(keys, seal(keys)), "opened");
    EXPECT_EQ(keys.keyName.getLength(), 16u);
    EXPECT_EQ(keys.key.getLength(), 64u);
    EXPECT_NEAR(static_cast<double>(keys.keyExpiry - ZVTClock::getSteadyTime()), 300, 2);

    const ZVTBuffer body = seal(keys);
    // The body is a lifetime of four bytes, a length of two and then the bare ticket, hence the 6.
    const ZVTASNCBuffer bare = ZVTASNCBuffer(body).sub(6, body.getLength() - 6);
    EXPECT_EQ(ZVTASNCBuffer(body).sub(0, 4), ZVTASNCBuffer(std::string_view("\0\0\x01\x2C", 4)));  // 300 s
    EXPECT_EQ(body[4] * 256u + body[5], bare.getLength());
    // Only the first 15 of the 16 bytes of the name are compared, and they begin after the first
    // byte of the ticket.
    EXPECT_EQ(bare.sub(1, 15), ZVTASNCBuffer(keys.keyName).sub(0, 15));
    EXPECT_TRUE(isBareTicket(bare));
    EXPECT_FALSE(isBareTicket(body));
    EXPECT_EQ(open(keys, ZVTBuffer(bare)), "opened");
    // The same session under the same key must not give the same bytes twice.
    EXPECT_NE(seal(keys), body);

    // Only servers of this library get the whole body back.
    EXPECT_EQ(ticketToPresent(body), ZVTASNCBuffer(body));
    // Has lifetime 1 and length 3. For a ticket of another maker only the three bytes after the
    // header go back.
    const ZVTBuffer foreign = bytes(std::string_view("\0\0\0\1\0\3abc", 9));
    EXPECT_EQ(ticketToPresent(foreign), ZVTASNCBuffer("abc"));
    EXPECT_TRUE(ticketToPresent(bytes(std::string_view("\0\0\0\0\0\0", 6))).empty());
}

TEST(SessionTicket, RefusesEverySpoiltByte) {
    TicketKeys keys;
    const ZVTBuffer body = seal(keys);
    for (unsigned i = 0; i < body.getLength(); ++i) {
        ZVTBuffer spoilt = body;
        // Flips one bit, so the byte is certain to differ from the original.
        spoilt.assignAt(i, body[i] ^ 1);
        EXPECT_EQ(open(keys, spoilt) == "opened", i < 6) << i;  // the MAC does not cover lifetime and length
    }
    for (unsigned length = 0; length < body.getLength(); ++length)
        EXPECT_NE(open(keys, ZVTBuffer(ZVTASNCBuffer(body).sub(0, length))), "opened") << length;
    ZVTBuffer version = body;
    version.assignAt(25, 2);
    EXPECT_EQ(open(keys, version), "wrong version");

    TicketKeys foreign;
    EXPECT_EQ(open(foreign, body), "wrong sessionticketName");
    // With the right name the refusal comes one step later, when a key is looked for.
    foreign.keyName = keys.keyName;
    EXPECT_EQ(open(foreign, body), "wrong length");  // there is no key at all
    // Makes a key of its own in `foreign`. A key that does not fit gives the same message as a
    // missing one.
    seal(foreign);
    EXPECT_EQ(open(foreign, body), "wrong length");
}

TEST(SessionTicket, KeysRotateAndTheLastTwoOpen) {
    TicketKeys keys;
    const ZVTBuffer first = seal(keys);
    expire(keys);
    EXPECT_EQ(open(keys, first), "opened");
    // Sealing after the expiry makes a new key, and that of the first ticket becomes the former
    // one.
    const ZVTBuffer second = seal(keys);
    EXPECT_EQ(open(keys, first), "opened");
    EXPECT_EQ(open(keys, second), "opened");
    expire(keys);
    // The second rotation leaves room for the key of the second ticket only, so the first ticket
    // has none any more.
    seal(keys);
    EXPECT_EQ(open(keys, first), "wrong length");
    EXPECT_EQ(open(keys, second), "opened");
    // 602 s is more than two lifetimes of 300 s after the expiry, which ends the former key as
    // well.
    expire(keys, 602);
    EXPECT_EQ(open(keys, second), "sessionticketKey Expired");
}

// A key may have been replaced because others know it, and can make tickets with it. So it must expire, even if the program sets the next key again
// and again.
TEST(SessionTicket, AReplacedKeyEndsHoweverOftenTheNextOneIsSet) {
    const ClockStandIn clock;
    TicketKeys keys;
    const ZVTBuffer former = ZVTKRYUtility::generateRandomData(64), next = ZVTKRYUtility::generateRandomData(64);
    keys.install(former);
    const ZVTBuffer ticket = seal(keys);
    // Each round passes 150 s, so the ticket is tried at ages from 0 to 750 s. After the loop and
    // 2 s more it is 902 s old, and the next install drops the former key.
    for (int i = 0; i < 6; ++i) {
        keys.install(next);
        EXPECT_EQ(open(keys, ticket), "opened") << i;
        clock.pass(keys.keyLifetime / 2);
    }
    clock.pass(2);
    keys.install(next);
    EXPECT_EQ(open(keys, ticket), "wrong length");
    EXPECT_EQ(open(keys, seal(keys)), "opened");
}

TEST(SessionTicket, AKeyOfTheApplication) {
    const ZVTBuffer key = ZVTKRYUtility::generateRandomData(64);
    TicketKeys keys, afterRestart;
    for (TicketKeys* each : {&keys, &afterRestart}) {
        // The name is shorter than the field in the ticket and is filled up with zero bytes, as
        // the check below shows. Both sides must use the same name, or the ticket would be refused
        // before any key is tried.
        each->keyName = bytes("abc");
        each->install(key);
    }
    const ZVTBuffer ticket = seal(keys);
    EXPECT_EQ(ZVTASNCBuffer(ticket).sub(7, 15), ZVTASNCBuffer(std::string_view("abc\0\0\0\0\0\0\0\0\0\0\0\0", 15)));
    EXPECT_EQ(open(afterRestart, ticket), "opened");

    expire(keys);
    EXPECT_TRUE(seal(keys).empty());  // a connection that finds the key expired gets no ticket
    // The call before has given up the expired key, so this one seals under a generated key. The
    // application's key still opens its older ticket.
    EXPECT_EQ(open(keys, seal(keys)), "opened");
    EXPECT_EQ(open(keys, ticket), "opened");

    // Programs that set the key at fixed times usually set the current one again. That must not remove the key before it.
    const ZVTBuffer next = ZVTKRYUtility::generateRandomData(64);
    afterRestart.install(next);
    // Expired first, so that the second install has to renew the lifetime. Otherwise the seal
    // below would give no ticket.
    expire(afterRestart);
    afterRestart.install(next);
    EXPECT_EQ(open(afterRestart, ticket), "opened");
    EXPECT_EQ(open(afterRestart, seal(afterRestart)), "opened") << "a key that is set again has its whole lifetime again";

    // Also takes away the keys that were there, so the old ticket is refused. The next seal then
    // generates a key.
    keys.install(bytes("too short"));  // has the same effect as no key
    EXPECT_EQ(open(keys, ticket), "wrong length");
    EXPECT_EQ(open(keys, seal(keys)), "opened");
}
