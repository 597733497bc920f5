/*
 * Tests the session object and the record it is encoded to. The first half covers what identifies
 * a session in each role, how it expires, how it gets its ID, and what is dropped when a
 * resumption is declined. The second half encodes sessions, decodes them into fresh objects and
 * checks which fields travel and which do not. The hash is stored and not computed on demand, so
 * code that sets the key by hand has to call rehash afterwards.
 */
#include "session/session.h"

#include <gtest/gtest.h>

#include <set>

#include "cms/base/clock.h"
#include "session/sessionrecord.h"

namespace {

ZVTBuffer bytes(std::string_view text) {
    return ZVTBuffer(ZVTASNCBuffer(text));
}

// A server session is found by its ID, which is set after construction here. Without the rehash
// its hash would still be that of an empty ID.
ZvtSSLSession serverSession(std::string_view id) {
    ZvtSSLSession session(true, bytes("peer"));
    session.sessionId = bytes(id);
    session.majorVersion = 3;
    session.rehash();
    return session;
}

}  // namespace

TEST(Session, TheKeyFollowsTheRole) {
    EXPECT_EQ(ZvtSSLSession(true).Hash(), 0u);
    // A client takes the hash from the peer ID, a server from the session ID. For these three
    // bytes it is 0x61 * 256 + 0x62 * 16 + 0x63.
    EXPECT_EQ(ZvtSSLSession(false, bytes("abc")).Hash(), 0x6783u);
    EXPECT_EQ(serverSession("abc").Hash(), 0x6783u);

    ZvtSSLSession server = serverSession("abc"), client(false, bytes("peer"));
    client.sessionId = bytes("abc");
    // The operator ignores the role, while Compare requires the same one. The two are not
    // interchangeable in a lookup.
    EXPECT_TRUE(server == client);
    EXPECT_FALSE(server.Compare(client));  // the server that made the session of `client` knows its secret, and must not resume it here
    EXPECT_FALSE(client.Compare(server));
    EXPECT_TRUE(server.Compare(serverSession("abc")));
    EXPECT_FALSE(server.Compare(serverSession("abd")));
}

TEST(Session, ExpiresForGood) {
    ZvtSSLSession session = serverSession("abc");
    // Asks a copy, because a session that has once been found expired stays invalid. Asking the
    // original could spoil the check that follows.
    EXPECT_FALSE(ZvtSSLSession(session).Valid());  // has no expiry time yet
    session.expiryTime = ZVTClock::getSteadyTime() + 100;
    EXPECT_TRUE(session.Valid());
    // A session whose expiry time is the present moment already counts as expired.
    session.expiryTime = ZVTClock::getSteadyTime();
    EXPECT_FALSE(session.Valid());
    // A later expiry time does not revive it, so the first refusal must have been remembered in
    // the object.
    session.expiryTime += 100;
    EXPECT_FALSE(session.Valid());
}

TEST(Session, GeneratesIDs) {
    std::set<ZVTString> seen;
    ZvtSSLSession session = serverSession("abc");
    for (int i = 0; i < 100; ++i) {
        session.generateSessionID();
        EXPECT_EQ(session.sessionId.getLength(), 32u);
        // The insertion reports false for a value the set already holds, so this fails on the
        // first ID that comes twice.
        EXPECT_TRUE(seen.insert(ZVTString(ZVTASNCBuffer(session.sessionId))).second);
    }
    const std::uint32_t before = session.Hash();
    // generateSessionID has to update the hash itself. Computing it once more must therefore
    // change nothing.
    session.rehash();
    EXPECT_EQ(session.Hash(), before);

    // With major version 2 the ID is shorter and has a layout: the peer ID is found at offset 4,
    // and the serial number in the last four bytes, most significant byte first.
    session.majorVersion = 2;
    session.serialNumber = 0x01020304;
    session.generateSessionID();
    ASSERT_EQ(session.sessionId.getLength(), 16u);
    EXPECT_EQ(ZVTASNCBuffer(session.sessionId).sub(4, 4), ZVTASNCBuffer("peer"));
    EXPECT_EQ(ZVTASNCBuffer(session.sessionId).sub(12, 4), ZVTASNCBuffer("\1\2\3\4"));
}

TEST(Session, ADeclinedSessionLeavesNothingBehind) {
    for (bool server : {true, false}) {
        ZvtSSLSession session(server, bytes("peer"));
        session.majorVersion = 3;
        session.sessionId = bytes("found");
        session.masterSecret = bytes("secret");
        session.keyArg = bytes("secret");
        session.ticket = bytes("ticket");
        session.peerCertificate = bytes("somebody else's");
        session.newSession = false;
        session.encryptThenMac = true;  // set by an extension of the same hello
        // The argument replaces the certificate that came with the found session, so that nobody
        // else's identity stays attached to the new one.
        session.forgetResumption(bytes("mine"));
        EXPECT_EQ(session.peerCertificate, bytes("mine"));
        EXPECT_TRUE(session.masterSecret.empty() && session.keyArg.empty() && session.ticket.empty());
        EXPECT_TRUE(session.newSession);
        EXPECT_TRUE(session.encryptThenMac);
        // Only a server drops the ID. A client keeps the one it has.
        EXPECT_EQ(session.sessionId == bytes("found"), !server);
    }
}

TEST(Session, TextOfIDs) {
    ZvtSSLSession session(true, bytes("peer"));
    EXPECT_EQ(session.getSessionIDBase64(), "");
    // The text ends with a zero byte that belongs to its length: eight characters for the four
    // bytes of the ID, and one more. The explicit 9 is needed because a plain literal would stop
    // before it. An empty ID gives no such byte.
    EXPECT_EQ(session.getPeerIDBase64(), ZVTString(std::string_view("cGVlcg==\0", 9)));
}

TEST(SessionRecord, Example) {
    // Compares byte for byte. If encoder and decoder changed together, the round trip below would
    // still pass, but records stored earlier could no longer be read.
    static constexpr unsigned char expected[] = {0x30, 0x41, 0x80, 0x01, 0x03, 0x81, 0x02, 0x01, 0x02, 0x82, 0x02, 0x0A, 0x0B, 0x83, 0x02, 0x00, 0xC8,
                                                 0x84, 0x00, 0x87, 0x03, 0x00, 0x00, 0x2F, 0x88, 0x01, 0xFF, 0x89, 0x01, 0x03, 0x8A, 0x01, 0x03, 0x8B,
                                                 0x02, 0x40, 0x00, 0x8D, 0x01, 0x00, 0x8E, 0x01, 0x00, 0x8F, 0x01, 0x00, 0x90, 0x01, 0x00, 0x92, 0x01,
                                                 0x00, 0x93, 0x01, 0x00, 0x94, 0x01, 0xFF, 0x95, 0x01, 0xFF, 0x96, 0x01, 0x00, 0x98, 0x01, 0x00};
    ZvtSSLSession session(true, bytes("\x0A\x0B"));
    session.sessionId = bytes("\1\2");
    session.expiryTime = 200;
    // Needs the explicit length, since a view made from the literal alone would end at the first
    // zero byte and be empty.
    session.cipherSpec = bytes(std::string_view("\0\0\x2F", 3));
    session.majorVersion = session.minorVersion = 3;
    session.encryptThenMac = session.extendedMasterSecret = true;
    EXPECT_EQ(encodeSessionRecord(session), ZVTASNCBuffer(expected, sizeof expected));
}

TEST(SessionRecord, BringsEveryCarriedFieldBack) {
    ZvtSSLSession session = serverSession("id");
    session.expiryTime = 5'000'000'000;  // after 2038
    session.masterSecret = bytes("master");
    session.keyArg = bytes("keyarg");
    session.peerCertificate = bytes("certificate");
    session.localCertificateDigest = bytes("digest");
    session.cipherSpec = bytes("abc");
    session.minorVersion = 4;
    session.maxFragmentLength = 4096;
    session.requestedServerName = bytes("asked");
    session.serverNameAcknowledged = bytes("agreed");
    session.signatureAlgorithms = bytes("pairs");
    session.extendedRandomSize = 0xFFFFFFFF;
    session.compressionMethod = 1;
    session.ticket = bytes("stays here");
    session.newSession = false;
    bool SSLSessionData::*const flags[] = {&SSLSessionData::serverNameCritical,   &SSLSessionData::extendedRandomCritical,
                                           &SSLSessionData::statusRequestOffered, &SSLSessionData::ticketSession,
                                           &SSLSessionData::tls13TicketSession,   &SSLSessionData::encryptThenMac,
                                           &SSLSessionData::extendedMasterSecret, &SSLSessionData::longTermSupport};
    // Only one flag is set in each round, so two flags that were mixed up in the record would be
    // noticed. The end of the loop clears it again.
    for (auto flag : flags) {
        session.*flag = true;
        const ZVTBuffer record = encodeSessionRecord(session);
        EXPECT_TRUE(record.isSensitiveData());
        // Starts in the other role on purpose: the record itself must bring the role back, or the
        // hash below would not match.
        ZvtSSLSession read(false);
        ASSERT_TRUE(decodeSessionRecord(record, read));
        // Encoding the result again compares every carried field at once, including those without
        // a check of their own.
        EXPECT_EQ(encodeSessionRecord(read), record);
        EXPECT_TRUE(read.*flag);
        EXPECT_EQ(read.Hash(), session.Hash());
        EXPECT_EQ(read.expiryTime, session.expiryTime);
        EXPECT_EQ(read.requestedServerName, bytes("asked"));
        EXPECT_EQ(read.serverNameAcknowledged, bytes("agreed"));
        EXPECT_EQ(read.extendedRandomSize, 0xFFFFFFFF);
        EXPECT_TRUE(read.masterSecret.isSensitiveData() && read.keyArg.isSensitiveData());
        // These do not travel. The source has a ticket and is not new, yet the decoded session has
        // no ticket and counts as new.
        EXPECT_TRUE(read.newSession && read.valid && read.ticket.empty());
        EXPECT_NE(read.serialNumber, session.serialNumber);
        session.*flag = false;
    }
}

TEST(SessionRecord, RefusesWhatIsNoneOfOurs) {
    ZvtSSLSession session = serverSession("id");
    session.masterSecret = bytes("master");
    const ZVTBuffer good = encodeSessionRecord(session);
    ZvtSSLSession target = serverSession("untouched");
    // Tries every proper prefix, beginning with the empty one. The same target is used throughout,
    // so the check of its ID below also shows that no failed attempt wrote to it.
    for (unsigned length = 0; length < good.getLength(); ++length)
        EXPECT_FALSE(decodeSessionRecord(ZVTASNCBuffer(good).sub(0, length), target)) << length;
    ZVTBuffer other = good;
    other.assignAt(4, 2);  // version
    EXPECT_FALSE(decodeSessionRecord(other, target));
    EXPECT_EQ(target.sessionId, bytes("untouched"));

    // An unsuitable fragment length does not spoil the whole record. It is replaced by 16384,
    // while the 4096 of the test above comes back unchanged.
    session.maxFragmentLength = 1000;
    ASSERT_TRUE(decodeSessionRecord(encodeSessionRecord(session), target));
    EXPECT_EQ(target.maxFragmentLength, 16384u);
}
