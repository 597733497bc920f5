// Revocation lists in directories: slapd, and servers that only pretend to be directories.

#include "cms/revocation/directories.h"

#include <sys/resource.h>

#include <fstream>

#include "cms/base/exception.h"
#include "peers/revocation/judge.h"
#include "peers/revocation/slapd.h"
#include "peers/revocation/systemcalls.h"
#include "support/clock.h"

namespace {

using namespace std::chrono_literals;

ZVTDIRManager directoryAt(int port, int timeout = 0) {
    ZVTDIRConnectInfo info;
    info.server = "127.0.0.1";
    info.port = port;
    info.searchTimeout = timeout;
    return ZVTDIRManager(info);
}

class Directories : public testing::Test {
protected:
    const pki::Identity peer = pki::makeLeaf("peer", testRoot());
    // The two lists differ in their verdict on the peer, so the verdict tells which directory has
    // answered: 0 means the one with the empty list, revokedCode the other.
    const std::string emptyList = pki::revocationList(testRoot()), listWithPeer = pki::revocationList(testRoot(), {.revoked = {peer}});
    // Server settings that follow this index belong to the second directory, so it has to stand
    // between the settings of the two.
    const Settings second = {{ZVT_LDAP_SERVER_INDEX, 2}};

    void SetUp() override {
        // Skipping here keeps the test body from running. The tests of FalseDirectories do not use
        // this fixture and need no slapd.
        if (!Slapd::isThere())
            GTEST_SKIP() << "scripts/packages has not unpacked slapd";
    }

    // Returns the code of the initialization alone. The callback is set after the open and before
    // the init, and the environment is closed whether or not the init succeeds.
    static int codeOfInit(const Settings& settings, zvt_ldapInitCallback callback = nullptr) {
        void* environment = nullptr;
        EXPECT_OK(zvt_environment_open(&environment));
        for (const Setting& setting : settings + Settings{{ZVT_KEYRING_DATA, Authority::get().trust}})
            EXPECT_OK(setting.apply(environment));
        if (callback != nullptr) {
            EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_LDAP_INIT, reinterpret_cast<void*>(callback)));
        }
        const int code = zvt_environment_init(environment);
        zvt_environment_close(&environment);
        return code;
    }

    // Whether the peer is accepted before the usual period ends.
    bool passesSoon(const Judge& judge) const {
        // The deadline is looked at only after a failed handshake, so there is at least one
        // attempt, and the last one may end a little late.
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(patience());
        while (judge.reasonFor(peer) != 0) {
            if (std::chrono::steady_clock::now() > deadline)
                return false;
        }
        return true;
    }

    // The trace is stopped before the file is read, so the text returned covers just the action.
    static std::string traceOf(const std::function<void()>& action) {
        const pki::Folder folder;
        zvt_start_trace(folder.path("trace").c_str(), ZVT_TRACE_COMPONENT_SSL, ZVT_TRACE_LEVEL_INFORMATION | ZVT_TRACE_LEVEL_FAILURE);
        action();
        zvt_stop_trace();
        std::ifstream file(folder.path("trace"));
        return {std::istreambuf_iterator<char>(file), {}};
    }
};

TEST_F(Directories, ListsAndAuthorityListsByTheNameOfTheIssuer) {
    // These certificates name no address, which leaves the name of the issuer as the only way to a
    // list.
    const Family family([](const std::string&) { return pki::Options(); });
    // The root's entry has an empty ordinary list, and its real one is the authority list. That
    // one revokes the fallen authority, but cannot decide about the peer, a leaf directly below
    // the root.
    const Slapd slapd({{"Test Root", "", pki::revocationList(testRoot(), {.revoked = {family.fallen}})},
                       {"middle", pki::revocationList(family.middle, {.revoked = {family.revoked}})},
                       {"fallen", pki::revocationList(family.fallen)}});
    family.expectVerdicts(slapd.settings());
    EXPECT_EQ(Judge(slapd.settings()).reasonFor(peer), noListCode) << "an authority list says nothing about an end entity";
    EXPECT_EQ(Judge(slapd.settings() + Settings{{ZVT_INHIBIT_LDAP_CRL, 1}}).meet(family.revoked, {family.middle}).code, 0);
}

TEST_F(Directories, AddressesInCertificates) {
    // The port is chosen before slapd starts, because the addresses in the certificates contain
    // it.
    const int port = freePort();
    const Family family([&](const std::string& issuer) {
        // The entries are called "of root" and so on, unlike the issuers themselves, so a search
        // by the issuer's name would not find them.
        return namingList("ldap://127.0.0.1:" + std::to_string(port) + "/cn=of%20" + issuer + "?certificateRevocationList;binary");
    });
    const pki::Identity hostless = pki::makeLeaf("hostless", testRoot(), namingList("ldap:///cn=of%20root"));
    const Slapd slapd({{"of root", pki::revocationList(testRoot(), {.revoked = {family.fallen, hostless}})},
                       {"of middle", pki::revocationList(family.middle, {.revoked = {family.revoked}})},
                       {"of fallen", pki::revocationList(family.fallen)}},
                      "", port);
    family.expectVerdicts(followingPoints + Settings{{ZVT_LDAP_SERVER_VERSION, 3}});
    // The address of this certificate has no host, so the path is looked up in the directory from
    // the settings.
    EXPECT_EQ(Judge(slapd.settings()).reasonFor(hostless), revokedCode);
}

TEST_F(Directories, NamesAreEscaped) {
    // The name is full of characters with a meaning in distinguished names (comma, equals, plus)
    // or in search filters (asterisk, parentheses). Unescaped, they would lead to another entry or
    // a broken filter. The entry below spells the comma, the equals sign and the plus as \2C, \3D
    // and \2B.
    const pki::Identity odd = pki::makeAuthority("x,cn=*)(+", {}, &testRoot()), below = pki::makeLeaf("below", odd);
    const Slapd slapd({{"Test Root", emptyList}, {"x\\2Ccn\\3D*)(\\2B", pki::revocationList(odd, {.revoked = {below}})}});
    EXPECT_EQ(Judge(slapd.settings()).meet(below, {odd}).reason, revokedCode);
}

TEST_F(Directories, FailOverToTheSecondAndBack) {
    Slapd one({{"Test Root", emptyList}}), two({{"Test Root", listWithPeer}});
    const Settings both = one.settings() + second + two.settings();
    // One judge keeps the usual period before it returns to a failed directory, the other has a
    // period of 0 and may return at once.
    const Judge patient(both), eager(both + Settings{{ZVT_LDAP_FAILOVER_RECONNECTION_PERIOD, 0}});
    const auto reasons = [&] { return std::pair(patient.reasonFor(peer), eager.reasonFor(peer)); };
    EXPECT_EQ(reasons(), std::pair(0, 0));
    one.stop();
    EXPECT_EQ(reasons(), std::pair(revokedCode, revokedCode));
    // With both directories gone the reason is a missing source. When the first is back, the eager
    // judge must accept the peer at once, while the patient one is given some time.
    two.stop();
    EXPECT_EQ(reasons(), std::pair(noSourceCode, noSourceCode));
    one.start();
    EXPECT_EQ(eager.reasonFor(peer), 0);
    EXPECT_TRUE(passesSoon(patient)) << "the period counts only while another directory can be used";
}

TEST_F(Directories, TheFirstIsAskedAgainAfterThePeriod) {
    Slapd one({{"Test Root", emptyList}}), two({{"Test Root", listWithPeer}});
    LDAPDataSource source({directoryAt(one.port()), directoryAt(two.port())}, 3600);
    // The time is handed to getLists, so the test moves ahead without waiting. The period is 3600
    // seconds: after 40 minutes the second directory still answers, after 61 the first one is
    // asked again, and at 62 it is still in use.
    const auto listIn = [&](int minutes) {
        return ZVTString(source.getLists("CN=Test Root", {}, LDAPDataSource::Clock::now() + std::chrono::minutes(minutes)).at(0).der);
    };
    one.stop();
    EXPECT_EQ(listIn(0), listWithPeer);
    one.start();
    EXPECT_EQ(listIn(40), listWithPeer);
    EXPECT_EQ(listIn(61), emptyList);
    EXPECT_EQ(listIn(62), emptyList);
}

// The first directory has restarted, and the second one lacks this authority's list.
TEST_F(Directories, OneThatIsBackHelpsWhereTheOthersKnowNothing) {
    Slapd one({{"Test Root", emptyList}});
    // This directory knows the entry "middle" but has no list in it. It is alive, so the question
    // about the root's list ends with noListCode, not with noSourceCode.
    const Slapd two({{"middle"}});
    const Judge judge(one.settings() + second + two.settings());
    EXPECT_EQ(judge.reasonFor(peer), 0);
    one.stop();
    EXPECT_EQ(judge.reasonFor(peer), noListCode);
    one.start();
    EXPECT_TRUE(passesSoon(judge));
}

// While one caller asks the first directory, all others continue with the second one, both before and after the end of the period.
TEST_F(Directories, OneThatIsLeftAloneIsTriedByOneCaller) {
    const Slapd two({{"Test Root", listWithPeer}});
    // The period is two hours, so one hour lies before its end and three hours after it.
    for (const std::chrono::hours later : {1h, 3h}) {
        int calls = 0;
        std::function<void()> meanwhile = [] {};
        ZVTDIRConnectInfo dead;
        dead.onOpen = [&](const ZVTString&, int) {
            ++calls;
            // The action is taken out before it runs. Otherwise a nested question that reached
            // this directory would start it again, without end.
            std::exchange(meanwhile, [] {})();
            return 1;
        };
        LDAPDataSource source({ZVTDIRManager(dead), directoryAt(two.port())}, 7200);
        const auto count = [&](const ZVTString& entry, std::chrono::hours ahead) {
            return source.getLists(entry, {}, LDAPDataSource::Clock::now() + ahead).size();
        };
        EXPECT_EQ(count("CN=Test Root", 0h), 1u);
        // An hour back lies before the failure, so no time has passed since then, and even a
        // question without an answer must not lead back to the dead directory.
        EXPECT_EQ(count("CN=nobody", -1h), 0u);
        EXPECT_EQ(calls, 1) << "nobody asks the dead directory again so soon after its failure";
        // These two questions run inside the opening of the dead directory, on the same thread. A
        // source that held a plain mutex during the opening would hang here. Both have to be
        // answered by the second directory alone.
        meanwhile = [&] {
            EXPECT_EQ(count("CN=nobody", later), 0u);
            EXPECT_EQ(count("CN=Test Root", later), 1u);
        };
        // Before the end of the period, only a question that the second directory cannot answer
        // leads back to the first, hence the unknown name. This makes the second call, and the
        // nested questions add none.
        EXPECT_EQ(count("CN=nobody", later), 0u);
        EXPECT_EQ(calls, 2);
    }
}

// An event loop stands still while it asks the directory.
TEST_F(Directories, OneThatIsLeftAloneTakesLittleOfTheTime) {
    const Slapd two({{"Test Root", emptyList}});
    int calls = 0;
    ZVTDIRConnectInfo dead;
    dead.onOpen = [&](const ZVTString&, int) {
        ++calls;
        // Each attempt costs 100 ms. If every question led to one, the loop would make about ten
        // in its second. At most two are allowed, so at most about 200 ms are lost.
        std::this_thread::sleep_for(100ms);
        return 1;
    };
    LDAPDataSource source({ZVTDIRManager(dead), directoryAt(two.port())}, LDAPDataSource::usualPeriod);
    const auto end = std::chrono::steady_clock::now() + 1s;
    while (std::chrono::steady_clock::now() < end)
        EXPECT_TRUE(source.getLists("CN=nobody").empty());
    EXPECT_LE(calls, 2);
}

TEST_F(Directories, OneThatHasNothingIsAlive) {
    const pki::Identity middle = pki::makeAuthority("middle", {}, &testRoot()), lost = pki::makeAuthority("lost", {}, &testRoot());
    // Neither directory has a list for "lost", and only the second has one for "middle".
    const Slapd one({{"Test Root", emptyList}}), two({{"Test Root", listWithPeer}, {"middle", pki::revocationList(middle)}});
    const Judge judge(one.settings() + second + two.settings() + Settings{{ZVT_LDAP_SERVER_INDEX, 3}});  // index 3 gets no server
    EXPECT_EQ(judge.meet(pki::makeLeaf("a", lost), {lost}).reason, noListCode);
    EXPECT_EQ(judge.meet(pki::makeLeaf("b", middle), {middle}).warning, 0);
    // The first directory must still be preferred after two questions it could not answer. Had it
    // counted as failed, the second one's list would revoke the peer.
    EXPECT_EQ(judge.meet(peer).warning, 0);
}

TEST_F(Directories, OneThatWithholdsAnEntryIsAlive) {
    const pki::Identity secret = pki::makeAuthority("secret", {}, &testRoot());
    const pki::Folder files;
    // The additional database makes slapd refuse searches below cn=secret with an error. That has
    // to end as a missing list, and the directory must remain in use for the root's list.
    const Slapd slapd({{"Test Root", emptyList}}, "database ldif\nsuffix cn=secret\nrestrict search\ndirectory \"" + files.path(".") + "\"");
    const Judge judge(slapd.settings() + Settings{{ZVT_LDAP_FAILOVER_RECONNECTION_PERIOD, 3600}});
    EXPECT_EQ(judge.meet(pki::makeLeaf("a", secret), {secret}).reason, noListCode);
    EXPECT_EQ(judge.reasonFor(peer), 0);
}

// Whatever goes wrong on our side, the library asks the first directory again. The second one has another list, so the list shows who has answered.
TEST_F(Directories, OneIsNotToBlameForWhatWentWrongOnOurSide) {
    const Slapd one({{"Test Root", emptyList}}), two({{"Test Root", listWithPeer}});
    LDAPDataSource source({directoryAt(one.port()), directoryAt(two.port())}, 3600);
    const ZVTString root = "CN=Test Root";
    EXPECT_THROW(source.getLists("CN=" + std::string(300000, 'a')), ZVTDIRException) << "no directory is asked for such a long name";
    EXPECT_EQ(ZVTString(source.getLists(root).at(0).der), emptyList);

    rlimit descriptors{};
    getrlimit(RLIMIT_NOFILE, &descriptors);
    // dup returns the lowest free descriptor. With that number as the limit, no further one can be
    // opened: if it is 7, only 0 to 6 are allowed, and all of them are taken. The hard limit stays
    // as it is, so the soft one can be raised again afterwards.
    const int next = dup(0);
    close(next);
    const rlimit noneLeft{static_cast<rlim_t>(next), descriptors.rlim_max};
    setrlimit(RLIMIT_NOFILE, &noneLeft);
    EXPECT_THROW(source.getLists(root), ZVTDIRException);
    // The limit is restored before anything else is asked. The check above is an EXPECT, so a
    // failure there does not skip this line.
    setrlimit(RLIMIT_NOFILE, &descriptors);
    EXPECT_EQ(ZVTString(source.getLists(root).at(0).der), emptyList);
}

TEST_F(Directories, ALateListIsKeptForNoLongerThanItsLifetime) {
    // The list was due for renewal a minute ago, yet it is still accepted and cached.
    Slapd slapd({{"Test Root", pki::revocationList(testRoot(), {.toMinutes = -1})}});
    const Judge judge(slapd.settings() + Settings{{ZVT_CRL_CACHE_ENTRY_LIFETIME, 10}});
    const ClockStandIn clock;
    EXPECT_EQ(judge.reasonFor(peer), 0);
    slapd.stop();
    clock.pass(5);
    EXPECT_EQ(judge.reasonFor(peer), 0);
    // Now 5 + 6 = 11 have passed, more than the lifetime of 10. The entry is gone and slapd no
    // longer runs, so there is no source left.
    clock.pass(6);
    EXPECT_EQ(judge.reasonFor(peer), noSourceCode);
}

// When a server named in certificates is back, another issuer's peers are accepted at once.
TEST_F(Directories, SilenceIsAboutOneIssuer) {
    // The system completes connections to a listening socket even if nobody accepts them, so the
    // judge connects and then waits in vain until the search times out. The optional allows the
    // listener to be destroyed early, which frees the port for slapd.
    std::optional<Listener> silent(std::in_place);
    const int port = silent->port();
    const std::string url = "ldap://127.0.0.1:" + std::to_string(port) + "/cn=of%20root";
    const pki::Identity middle = pki::makeAuthority("middle", {}, &testRoot());
    const Judge judge(followingPoints + Settings{{ZVT_LDAP_SERVER_VERSION, 3}, {ZVT_LDAP_SEARCH_TIMEOUT, 5}});
    EXPECT_EQ(judge.meet(pki::makeLeaf("below", middle, namingList(url)), {middle}).reason, noSourceCode);
    silent.reset();
    const Slapd slapd({{"of root", emptyList}}, "", port);
    EXPECT_EQ(judge.reasonFor(pki::makeLeaf("another", testRoot(), namingList(url))), 0);
}

TEST_F(Directories, AnAddressWithoutAServerNeedsANamedDirectory) {
    // These settings only tell the judge to follow the addresses in certificates, and this address
    // has no host to turn to.
    EXPECT_EQ(Judge(followingPoints).reasonFor(pki::makeLeaf("hostless", testRoot(), namingList("ldap:///cn=of%20root"))), noSourceCode);
}

TEST_F(Directories, TheCacheSparesTheDirectory) {
    Slapd slapd({{"Test Root", listWithPeer}});
    const Judge judge(slapd.settings() + Settings{{ZVT_CRL_CACHE_ENTRY_LIFETIME, 3600}}), without(slapd.settings());
    EXPECT_EQ(judge.reasonFor(peer), revokedCode);
    slapd.stop();
    // Another peer of the same issuer needs the same list, which now comes from the cache. The
    // first question was the one miss, this one is the one hit.
    EXPECT_EQ(judge.reasonFor(pki::makeLeaf("other", testRoot())), 0);
    EXPECT_STREQ(getText(judge.handle, ZVT_CRLCACHE_SOURCES).c_str(), "CRL cache via LDAP server: size=32 entries=1 hits=1 misses=1 expired=0\n");
    EXPECT_EQ(without.reasonFor(peer), noSourceCode);
}

TEST_F(Directories, LoginAndVersion) {
    // Anonymous users may only log in and read nothing, so without a user the list seems to be
    // missing. Version 2 logins have to be allowed explicitly.
    const Slapd slapd({{"Test Root", listWithPeer}}, "allow bind_v2\naccess to * by users read by * auth");
    const Settings user = slapd.settings() + Settings{{ZVT_LDAP_USER, Slapd::user}}, right = {{ZVT_LDAP_USER_PW, Slapd::password}};
    const std::string trace = traceOf([&] { EXPECT_EQ(Judge(user + right + Settings{{ZVT_TRACE_FULL_CRL, 1}}).reasonFor(peer), revokedCode); });
    EXPECT_EQ(trace.find(Slapd::password), std::string::npos);
    EXPECT_EQ(Judge(user + right + Settings{{ZVT_LDAP_SERVER_VERSION, 2}}).reasonFor(peer), revokedCode);
    EXPECT_EQ(Judge(slapd.settings()).reasonFor(peer), noListCode);
    EXPECT_EQ(codeOfInit(user + Settings{{ZVT_LDAP_USER_PW, "wrong"}}), ZVT_ERROR_LDAP_INVALID_CREDENTIALS);
}

TEST_F(Directories, InitTellsWhichOneItOpensAndHowThatWent) {
    const Slapd slapd({{"Test Root", emptyList}});
    const Settings dead = {{ZVT_LDAP_SERVER, "localhost"}, {ZVT_LDAP_SERVER_PORT, 1}, {ZVT_LDAP_REQUIRED_AT_INIT, ZVT_INIT_CRL_LDAP_REQUIRED_ON}};
    // The callback is a plain function pointer, so its lambda cannot capture anything. A static
    // variable can be used without a capture, but keeps its text when the test is repeated, hence
    // the clear().
    static std::string opened;
    opened.clear();
    const zvt_ldapInitCallback note = [](void*, LdapInitRecord* record, int*) {
        opened += record->server + (":" + std::to_string(record->port)) + " ";
        return 0;
    };
    const std::string trace = traceOf([&] { EXPECT_EQ(codeOfInit(dead + second + slapd.settings(), note), 0); });
    EXPECT_EQ(opened, "localhost:1 127.0.0.1:" + std::to_string(slapd.port()) + " ");
    // A text that is not found yields npos, the largest value. The comparison therefore fails if
    // the failure is missing, but would hold if the success were missing, which is why the next
    // line checks that separately.
    EXPECT_LT(trace.find(".  connection failed"), trace.find(".  connection succeed"));
    EXPECT_NE(trace.find(".  connection succeed"), std::string::npos);
    EXPECT_EQ(codeOfInit(dead), ZVT_ERROR_LDAP);
    // Here the callback refuses each directory, so the init fails although slapd is running.
    EXPECT_EQ(codeOfInit(dead + second + slapd.settings(), [](void*, LdapInitRecord*, int*) { return 1; }), ZVT_ERROR_LDAP);
}

TEST_F(Directories, ASignalIsNoFailureOfOne) {
    const Slapd slapd({{"Test Root", listWithPeer}});
    const Judge judge(slapd.settings());
    const InterruptedPolls polls;
    EXPECT_EQ(judge.reasonFor(peer), revokedCode);
    // Without at least one interrupted poll, the verdict above would prove nothing.
    EXPECT_GT(polls.count(), 0);
}

using namespace std::string_literals;
// The messages contain zero bytes. The suffix s keeps their full length, where a conversion from a
// plain literal would stop at the first zero.
const std::string loggedIn = "\x30\x0C\x02\x01\x01\x61\x07\x0A\x01\x00\x04\x00\x04\x00"s,
                  noSuchEntry = "\x30\x0C\x02\x01\x02\x65\x07\x0A\x01\x20\x04\x00\x04\x00"s,
                  busy = "\x30\x0C\x02\x01\x02\x65\x07\x0A\x01\x33\x04\x00\x04\x00"s, beginningOfAList = "\x30\x82\x10\x00\x02\x01\x02\x64"s,
                  tooLarge = "\x30\x84\x7F\xFF\xFF\xF0"s;

TEST(FalseDirectories, NoneHoldsAQuestionBeyondTheTimeOut) {
    const std::string emptyEntry = "\x30\x09\x02\x01\x02\x64\x04\x04\x00\x30\x00"s, forNobody = "\x30\x09\x02\x01\x63\x64\x04\x04\x00\x30\x00"s;
    // The server sends start once, and then again after each pause until the client closes. The
    // dripping row pauses for 500 ms with a time-out of 1 s, so a time-out that began anew with
    // each byte would never end the question.
    const struct {
        const char* what;
        std::string start, again;
        int pause;  // ms
    } rows[] = {{"silent", "", "", 1000},
                {"silent after the login", loggedIn, "", 1000},
                {"dripping", loggedIn + beginningOfAList, "0", 500},
                {"entries without end", loggedIn, emptyEntry, 0},
                {"messages for nobody without end", loggedIn, forNobody, 0},
                {"too large", loggedIn + tooLarge, std::string(4096, '0'), 0},
                {"garbage", "HTTP/1.1 400 Bad Request\r\n\r\n", "", 1000}};
    for (const auto& row : rows) {
        const Listener listener;
        // The thread is joined at the end of each round, before the listener goes away. It ends
        // only when the client has closed its connection.
        const std::jthread server([&] {
            const WebServer::Request client{listener.accept(), {}, {}, {}, {}};
            client.sendUntilClosed(row.start, row.again, row.pause);
            close(client.fd);
        });
        EXPECT_THROW(directoryAt(listener.port(), 1).getLists("CN=a"), ZVTDIRException) << row.what;
    }
}

// One authority's list is too large for us. The lists of the others may still be available.
TEST(FalseDirectories, AnAnswerThatHasBegunIsASignOfLife) {
    const struct {
        const char* what;
        std::string start, again;
        int pause;  // ms
    } rows[] = {{"dripping", beginningOfAList, "0", 500}, {"too large", tooLarge, std::string(4096, '0'), 0}, {"busy", busy, "", 1000}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const Listener listener;
        const std::jthread server([&] {
            // The first connection gets the bad answer, the second a proper one that says there is
            // no such entry. The only directory must thus be asked again at once, in spite of the
            // period of an hour.
            for (const bool isGood : {false, true}) {
                const WebServer::Request client{listener.accept(), {}, {}, {}, {}};
                char question[1024];
                // The first read takes the login and the second the search, so the answer never
                // comes before its question.
                if (read(client.fd, question, sizeof question) > 0 && client.send(loggedIn) && read(client.fd, question, sizeof question) > 0)
                    client.sendUntilClosed(isGood ? noSuchEntry : row.start, isGood ? "" : row.again, isGood ? 1000 : row.pause);
                close(client.fd);
            }
        });
        LDAPDataSource source({directoryAt(listener.port(), 2)}, 3600);
        EXPECT_THROW(source.getLists("CN=large"), ZVTDIRException);
        EXPECT_NO_THROW(source.getLists("CN=other"));
    }
}

TEST(FalseDirectories, AreLeftAloneForAsLongAsTheirSilenceTook) {
    using Clock = LDAPDataSource::Clock;
    const Listener silent;
    // Both directories are the same silent port, and each costs its time-out of 1 s, so a round
    // takes about 2 s.
    LDAPDataSource source({directoryAt(silent.port(), 1), directoryAt(silent.port(), 1)}, 3600);
    const auto getFailure = [&](Clock::time_point now) -> std::string {
        try {
            source.getLists("CN=a", {}, now);
        } catch (const ZVTDIRException& failure) {
            return failure.getMessage();
        }
        return "none";
    };
    // The two messages differ only in the space between "LDAP" and "servers". That difference is
    // all that shows whether a directory was asked, so both spellings matter.
    const std::string asked = "Ran out of LDAPservers to query.", notAsked = "Ran out of LDAP servers to query.";
    const Clock::time_point start = Clock::now();
    EXPECT_EQ(getFailure(start), asked);
    const Clock::duration took = Clock::now() - start;
    // The first round ends about 2 s after the start, and the rest lasts as long again, until
    // about 4 s. So 3.9 s is too early, and twice the measured time is late enough.
    EXPECT_EQ(getFailure(start + std::chrono::milliseconds(3900)), notAsked);
    EXPECT_EQ(getFailure(start + 2 * took), asked);
}

}  // namespace
