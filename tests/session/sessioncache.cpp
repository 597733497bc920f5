/*
 * Tests the manager that stores sessions for resumption, first with its own memory and then on top
 * of callbacks that an application supplies. Insert sets the expiry time by protocol version and
 * stores the session, and Find completes a session that has little more than role, version and
 * key. With callbacks, sessions travel as encoded records, whose master secret is encrypted if the
 * manager has a password. Whatever goes wrong with a record or a callback has to end as a miss,
 * and each record handed out has to be given back once.
 */
#include "session/sessioncache.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "cms/base/clock.h"
#include "session/sessionrecord.h"
#include "support/clock.h"
#include "support/process.h"

namespace {

ZVTBuffer bytes(std::string_view text) {
    return ZVTBuffer(ZVTASNCBuffer(text));
}

// As long as a real one, and easy to find.
const ZVTBuffer masterSecret = bytes("master secret, which has forty-eight bytes, here");

// Puts the key where the role looks for it: in the session ID for a server, in the peer ID for a
// client. The other field gets a fixed text. The hash is computed last, since it depends on the
// key.
ZvtSSLSession makeSession(bool server, std::string_view key, std::uint32_t majorVersion = 3) {
    ZvtSSLSession session(server, bytes(server ? "peer" : key));
    session.sessionId = bytes(server ? key : "some ID");
    session.majorVersion = majorVersion;
    session.masterSecret = masterSecret;
    session.rehash();
    return session;
}

// A cache as an application might write it.
struct ApplicationCache {
    using Key = std::pair<int, ZVTString>;  // type and key
    std::map<Key, ZVTString> records;
    int freed = 0, deleted = 0;
    bool throwing = false;

    // Searches the raw records, which shows whether a secret was stored in readable form.
    bool holds(const char* text) const {
        return std::any_of(records.begin(), records.end(), [text](const auto& record) { return record.second.find(text) != ZVTString::npos; });
    }
    void mayThrow() const {
        if (throwing)
            throw 42;
    }
    // The callbacks are plain functions without an object. They get theirs back through the
    // context pointer that callbacks() hands over.
    static ApplicationCache& of(void* context) { return *static_cast<ApplicationCache*>(context); }
    static Key keyOf(const unsigned char* key, int length, int type) { return {type, ZVTString(ZVTASNCBuffer(key, static_cast<unsigned>(length)))}; }

    static sessionRecordBuffer* get(const unsigned char* key, int length, int type, void* context) {
        of(context).mayThrow();
        const auto found = of(context).records.find(keyOf(key, length, type));
        if (found == of(context).records.end())
            return nullptr;
        auto* data = reinterpret_cast<unsigned char*>(found->second.data());
        // The new header points into the string in the map and does not own the bytes. The record
        // must therefore be released before its entry is changed or erased, or at least not be
        // read after that.
        return new sessionRecordBuffer{static_cast<std::uint32_t>(found->second.size()), data};
    }
    static void put(sessionRecordBuffer* record, const unsigned char* key, int length, int type, void* context) {
        of(context).mayThrow();
        of(context).records[keyOf(key, length, type)] = ZVTString(ZVTASNCBuffer(record->data, record->length));
    }
    static void remove(const unsigned char* key, int length, int type, void* context) {
        // Counts before it may throw, so that a failing call is counted as well.
        ++of(context).deleted;
        of(context).mayThrow();
        of(context).records.erase(keyOf(key, length, type));
    }
    static void release(sessionRecordBuffer* record, void* context) {
        ++of(context).freed;
        // Frees the header only, because the bytes still belong to the map.
        delete record;
    }
    // Stores the address of this object, which therefore must outlive the manager and must not
    // move.
    SidCacheCallbackRecordEx callbacks() { return {get, put, remove, release, this}; }
};

ZVTSIDCacheManager managerOver(ApplicationCache& application, const ZVTPasswordEncryptor& password = {}) {
    // The empty argument stands in the place of the plain callbacks, so only the extended ones are
    // set.
    return ZVTSIDCacheManager(100, 86400, 256, 512, 0, {}, application.callbacks(), password);
}

}  // namespace

TEST(SessionCache, StoresAndFindsByRoleAndKey) {
    // Runs everything with and without buckets, as both must behave alike.
    for (std::uint32_t buckets : {0u, 4u}) {
        ZVTSIDCacheManager manager(100, 86400, 256, 512, buckets);
        for (std::uint32_t version : {2u, 3u}) {
            ZvtSSLSession stored = makeSession(true, "key", version);
            EXPECT_TRUE(manager.Insert(stored));
            // Insert writes the expiry time into the caller's session. Version 2 gets the first
            // time-out, 100, and version 3 the second, 86400. The tolerance allows for time that
            // passes during the test.
            EXPECT_NEAR(static_cast<double>(stored.expiryTime - ZVTClock::getSteadyTime()), version == 2 ? 100 : 86400, 2);
            EXPECT_FALSE(manager.Insert(stored));

            // Holds just what a server knows when a client offers an ID: role, version and the ID.
            // The secret has to come from the cache.
            ZvtSSLSession wanted(true);
            wanted.majorVersion = version;
            wanted.sessionId = bytes("key");
            wanted.rehash();
            ASSERT_TRUE(manager.Find(wanted));
            EXPECT_EQ(wanted.masterSecret, masterSecret);
            EXPECT_TRUE(wanted.masterSecret.isSensitiveData());

            ZvtSSLSession client = makeSession(false, "key", version);  // the same key in the other role
            EXPECT_FALSE(manager.Find(client));
            manager.Delete(stored);
            EXPECT_FALSE(manager.Find(wanted));
        }
    }
}

TEST(SessionCache, SessionsAgeWhateverTheClockShows) {
    const ClockStandIn clock;
    ZVTSIDCacheManager manager(100, 1000, 256, 512, 0);
    ZvtSSLSession session = makeSession(true, "key");
    manager.Insert(session);
    for (const int step : {-5000, 10000}) {  // somebody sets the clock, and then corrects it
        clock.set(step);
        EXPECT_TRUE(manager.Find(session)) << step;
    }
    // One second more than the time-out of 1000. Setting the clock back afterwards must not bring
    // the session to life again.
    clock.pass(1001);
    clock.set(-5000);
    EXPECT_FALSE(manager.Find(session));
}

TEST(SessionCache, AMissGivesAServerANewID) {
    ZVTSIDCacheManager manager(100, 0, 256, 512, 0);  // time-out 0: keeps nothing
    ZvtSSLSession server = makeSession(true, "offered"), client = makeSession(false, "peer");
    manager.Insert(server);
    // After a miss a server needs an ID for the session it is about to make, so Find replaces the
    // offered one with 32 new bytes. A client keeps its ID.
    EXPECT_FALSE(manager.Find(server));
    EXPECT_EQ(server.sessionId.getLength(), 32u);
    EXPECT_FALSE(manager.Find(client));
    EXPECT_EQ(client.sessionId, bytes("some ID"));
    // An empty ID stays empty after a miss, so a caller can rely on Find not to invent one.
    server.sessionId.clear();
    EXPECT_FALSE(manager.Find(server));
    EXPECT_TRUE(server.sessionId.empty());
    EXPECT_EQ(manager.getStatistics(), "");

    // Major version 0 belongs to neither kind of session. Both calls fail, and this time the
    // offered ID is left alone.
    ZvtSSLSession unknown = makeSession(true, "offered", 0);
    EXPECT_FALSE(manager.Insert(unknown) || manager.Find(unknown));
    EXPECT_EQ(unknown.sessionId, bytes("offered"));
}

TEST(SessionCache, ExpiryOfTicketSessionsAndResumedOnes) {
    ZVTSIDCacheManager manager(100, 1000, 256, 512, 0);
    const std::int64_t now = ZVTClock::getSteadyTime();
    // A new session gets the full time-out, whatever was set before. There are two exceptions that
    // keep their time: a ticket session whose expiry time is already set, and a session that is
    // not new. Otherwise each resumption would prolong the life of the same secret.
    struct {
        bool newSession, ticketSession;
        std::int64_t before, after;
    } const rows[] = {
        {true, false, 5, now + 1000}, {true, true, now + 50, now + 50}, {true, true, 0, now + 1000}, {false, false, now + 50, now + 50}};
    for (const auto& row : rows) {
        ZvtSSLSession session = makeSession(false, "peer");
        session.newSession = row.newSession;
        session.ticketSession = row.ticketSession;
        session.expiryTime = row.before;
        EXPECT_TRUE(manager.Insert(session));
        EXPECT_NEAR(static_cast<double>(session.expiryTime), static_cast<double>(row.after), 2);
        // All rows use the same key, so the next Insert would be refused as a duplicate without
        // this.
        manager.Delete(session);
    }
    ZvtSSLSession session = makeSession(false, "peer");
    // Without an ID a client could offer this session only by a ticket, so it is worth storing
    // only once it has one.
    session.sessionId.clear();
    EXPECT_FALSE(manager.Insert(session));  // neither ID nor ticket
    session.ticket = bytes("ticket");
    EXPECT_TRUE(manager.Insert(session));
}

// The child of a fork inherits the lock of a session, but not the thread that would release it. So the child must not wait for it.
TEST(SessionCache, AForkedProcessWaitsForNobodyBeforeIt) {
    ZVTSIDCacheManager manager(100, 100, 100, 100, 0);
    const ZvtSSLSession session(false, bytes("server"));
    // The returned object holds the lock for as long as it lives. It needs a name, as a temporary
    // would let go at the end of the line.
    const auto held = manager.hold(session);
    // The child asks for the same session while the parent still holds it. It can answer only if
    // it does not wait.
    EXPECT_EQ(answerOfChild([&] {
                  const auto heldByChild = manager.hold(session);
                  return std::string("held");
              }),
              "held");
}

TEST(SessionCache, HoldsNoHugeOnes) {
    ZVTSIDCacheManager manager(100, 1000, 256, 512, 0);
    ZvtSSLSession huge = makeSession(false, "other"), session = makeSession(false, "peer");
    huge.peerCertificate.resize(70000);
    EXPECT_FALSE(manager.Insert(huge));
    EXPECT_TRUE(manager.Insert(session));
    ZvtSSLSession grown = session;
    grown.ticket.resize(70000);
    // A refused Replace still changes the cache, so a caller must not take false to mean that the
    // former entry is still there.
    EXPECT_FALSE(manager.Replace(grown));
    EXPECT_FALSE(manager.Peek(session)) << "the older version of the session is outdated, and must go";
}

TEST(ApplicationSessionCache, KeepsSessionsOfAllKinds) {
    ApplicationCache application;
    ZVTSIDCacheManager manager = managerOver(application);
    ZvtSSLSession server = makeSession(true, "id"), client = makeSession(false, "peer"), old = makeSession(true, "id", 2);
    // The version 2 session carries a secret of 16 bytes, where those of version 3 have 48.
    old.masterSecret = bytes("sixteen bytes...");
    for (ZvtSSLSession* session : {&server, &client, &old})
        EXPECT_TRUE(manager.Insert(*session));
    // The type is 30 for version 3 and 20 for version 2, which keeps the two records with the key
    // "id" apart. Client and server share the type 30.
    EXPECT_TRUE(application.records.count({30, "id"}) && application.records.count({30, "peer"}) && application.records.count({20, "id"}));
    EXPECT_TRUE(application.holds("master secret"));

    for (ZvtSSLSession* session : {&server, &client, &old}) {
        ZvtSSLSession wanted = *session;
        // Cleared so that the checks below can succeed only if Find filled the session from the
        // record.
        wanted.masterSecret.clear();
        wanted.newSession = false;
        ASSERT_TRUE(manager.Find(wanted));
        EXPECT_EQ(wanted.masterSecret, session->masterSecret);
        EXPECT_EQ(wanted.majorVersion, session->majorVersion);
        EXPECT_TRUE(wanted.newSession);
    }
    // Three successful finds, three releases. Storing a session hands out no record and so
    // releases none.
    EXPECT_EQ(application.freed, 3);

    const ZVTBuffer changed = bytes("another secret of forty-eight bytes, as needful.");
    server.masterSecret = changed;
    // Insert would refuse a key that is present, whereas Renew overwrites the record.
    EXPECT_TRUE(manager.Renew(server));
    EXPECT_TRUE(manager.Find(server));
    EXPECT_EQ(server.masterSecret, changed);
    manager.Delete(server);
    EXPECT_EQ(application.records.size(), 2u);
}

TEST(ApplicationSessionCache, SealsTheSecretUnderTheKeyStorePassword) {
    ApplicationCache application;
    ZVTSIDCacheManager manager = managerOver(application, ZVTPasswordEncryptor(ZVTASNCBuffer("password")));
    ZvtSSLSession session = makeSession(true, "id");
    EXPECT_TRUE(manager.Insert(session));
    // Encryption must affect the record only. The caller goes on using its session, so the secret
    // in it has to stay readable.
    EXPECT_EQ(session.masterSecret, masterSecret);
    EXPECT_FALSE(application.holds("master secret"));

    // Both copies are made after this, so a secret they have later can come only from the record.
    session.masterSecret.clear();
    ZvtSSLSession inOtherProcess = session, withOtherPassword = session;
    // A second manager with the same password stands for another process. It shares nothing with
    // the first one but the records.
    EXPECT_TRUE(managerOver(application, ZVTPasswordEncryptor(ZVTASNCBuffer("password"))).Find(inOtherProcess));
    EXPECT_EQ(inOtherProcess.masterSecret, masterSecret);
    EXPECT_TRUE(inOtherProcess.masterSecret.isSensitiveData());
    EXPECT_FALSE(managerOver(application, ZVTPasswordEncryptor(ZVTASNCBuffer("Password"))).Find(withOtherPassword));
    // The record that the wrong password could not open was released too.
    EXPECT_EQ(application.freed, 2);
}

// Processes with and without a password may share an application's cache. If one took the other's form of a secret for its own, the handshake would
// fail at its first MAC.
TEST(ApplicationSessionCache, ASealedSecretIsNoneForOthers) {
    for (const std::uint32_t version : {2u, 3u}) {
        ApplicationCache application;
        // The two sessions have different keys, so neither record overwrites the other.
        ZvtSSLSession session = makeSession(true, "id", version), inTheClear = makeSession(true, "clear", version);
        if (version == 2)
            session.masterSecret = inTheClear.masterSecret = bytes("sixteen bytes...");
        ZVTSIDCacheManager sealing = managerOver(application, ZVTPasswordEncryptor(ZVTASNCBuffer("password"))), open = managerOver(application);
        EXPECT_TRUE(sealing.Insert(session) && open.Insert(inTheClear));
        // Each manager must refuse the other's form. This line shows that the plain record itself
        // is usable, so the refusal by the sealing manager is due to the form.
        EXPECT_TRUE(open.Find(inTheClear)) << version;
        EXPECT_FALSE(open.Find(session)) << version;
        EXPECT_FALSE(sealing.Find(inTheClear)) << version;
    }
}

TEST(ApplicationSessionCache, TreatsUnusableRecordsAsMisses) {
    ApplicationCache application;
    ZVTSIDCacheManager manager = managerOver(application);
    const ApplicationCache::Key key{30, "id"};
    // Encodes a session without the manager, so that the test can plant records which Insert would
    // not write like this.
    const auto record = [](const ZvtSSLSession& session) { return ZVTString(ZVTASNCBuffer(encodeSessionRecord(session))); };
    ZvtSSLSession good = makeSession(true, "id");
    good.expiryTime = ZVTClock::getSteadyTime() + 100;
    // Each bad record differs in one respect. "ID" differs from "id" only in case, and the client
    // has "id" as peer ID and as session ID, so that only its role is wrong.
    ZvtSSLSession expired = good, otherKey = makeSession(true, "ID"), otherRole(false, bytes("id"));
    expired.expiryTime = ZVTClock::getSteadyTime() - 1;
    // These two get a valid time, or they would be refused as expired and prove nothing about key
    // or role.
    otherKey.expiryTime = otherRole.expiryTime = good.expiryTime;
    otherRole.sessionId = bytes("id");

    // The expired record has to be the last one, because the loop expects that nothing was deleted
    // before each Find.
    const ZVTString unusable[] = {"", "no record", record(otherKey), record(otherRole), record(expired)};
    int freed = 0;
    for (const ZVTString& bad : unusable) {
        application.records[key] = bad;
        // Made anew for each round, since a miss may give a server session another ID, and the
        // next lookup would then use the wrong key.
        ZvtSSLSession wanted = makeSession(true, "id");
        EXPECT_EQ(application.deleted, 0);
        EXPECT_FALSE(manager.Find(wanted));
        // Also holds for the empty record, which get hands out as a header with length 0 and not
        // as a null pointer.
        EXPECT_EQ(application.freed, ++freed);
    }
    EXPECT_EQ(application.deleted, 1);  // only the expired record
    EXPECT_EQ(application.records.count(key), 0u);

    // The record is usable this time, so the miss below is due to the exception alone.
    application.records[key] = record(good);
    application.throwing = true;
    ZvtSSLSession wanted = makeSession(true, "id");
    EXPECT_FALSE(manager.Insert(wanted));
    // Returns nothing, so the test is that no exception gets out.
    manager.Delete(wanted);
    EXPECT_FALSE(manager.Find(wanted));
    // get threw before it made a record, so there was nothing to release.
    EXPECT_EQ(application.freed, freed);
}

TEST(ApplicationSessionCache, UsesThePlainFunctionsWithoutExtendedOnes) {
    // Has to be static: the plain callbacks have no context, and only lambdas without captures
    // convert to function pointers. It is reset below in case the test runs more than once in a
    // process.
    static int calls;
    calls = 0;
    const SidCacheCallbackRecord plain = {[](const unsigned char*, int, int) -> sessionRecordBuffer* { return ++calls, nullptr; },
                                          [](sessionRecordBuffer*, const unsigned char*, int, int) { ++calls; },
                                          [](const unsigned char*, int, int) { ++calls; }, [](sessionRecordBuffer*) { ++calls; }};
    ZVTSIDCacheManager manager(100, 86400, 256, 512, 0, plain);
    ZvtSSLSession session = makeSession(false, "peer");
    EXPECT_TRUE(manager.Insert(session));
    EXPECT_FALSE(manager.Find(session));
    manager.Delete(session);
    // One call each to store, look up and delete. The lookup returns null, and a null record must
    // not be passed to the release function.
    EXPECT_EQ(calls, 3);
}
