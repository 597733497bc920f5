// Tests what a context finds in key stores, and how it treats bad ones.

#include "cms/base/errors.h"
#include "place.h"
#include "state/environment/algorithms.h"
#include "state/environment/keys.h"
#include "support/clock.h"

namespace {

const pki::Identity& root() {
    static const pki::Identity identity = pki::makeAuthority("Test Root");
    return identity;
}
// Signed by the shared root, so a store needs that root as well to complete the chain of this key.
const pki::Identity& server() {
    static const pki::Identity identity = pki::makeLeaf("localhost", root());
    return identity;
}

// Wraps Base64 text in the BEGIN and END lines of a PEM block. The text stays on one line, which
// suits the short values used here.
std::string pem(const std::string& type, const std::string& base64) {
    return "-----BEGIN " + type + "-----\n" + base64 + "\n-----END " + type + "-----\n";
}

TEST(KeyStores, PKCS12FileGivesKeyChainAndAnchors) {
    // Both ways of writing the PKCS#12 file must lead to the same key, chain and anchors.
    for (const bool legacy : {false, true}) {
        Place place(pki::pkcs12({{server(), "web"}}, {root()}, "secret", legacy), "secret");
        ZVTContext& context = place.build();
        // This is an index, not a count: one key gives 0, and a context without keys has -1.
        ASSERT_EQ(context.lastKeyIndex, 0);
        const ZVTKeyRecord& key = *context.keyVector[0];
        EXPECT_EQ(key.label, "web");
        EXPECT_EQ(key.status, 0);
        // The chain runs from the key's own certificate up to the root, which was found among the
        // other certificates of the store.
        EXPECT_EQ(key.chainSubjects, (std::vector<ZVTString>{"CN=localhost", "CN=Test Root"}));
        EXPECT_TRUE(key.getIsPasswordValid("secret"));

        // The stranger's issuer has the same name as the trusted root but another key. Its refusal
        // shows that an anchor is matched by more than its name.
        const pki::Identity peer = pki::makeLeaf("peer", root()), stranger = pki::makeLeaf("peer", pki::makeAuthority("Test Root"));
        EXPECT_EQ(context.valManager->create()->validate(toCertificate(peer)), 0);
        EXPECT_NE(context.valManager->create()->validate(toCertificate(stranger)), 0);
    }
}

// Many people begin with a self-signed certificate for their server. It must work without a separate root.
TEST(KeyStores, SelfSignedServerTrustsItself) {
    // The list of other certificates is empty, so the server's certificate is the end of its own
    // chain, which therefore has one entry.
    Place place(pki::pkcs12({{pki::makeAuthority("localhost"), "web"}}, {}, "secret"), "secret");
    const ZVTKeyRecord* const key = place.build().GetKeyByLabel("", true);
    ASSERT_NE(key, nullptr);
    EXPECT_EQ(key->status, 0);
    EXPECT_EQ(key->chainSubjects.size(), 1u);
}

TEST(KeyStores, KeyWithoutItsRootCannotBeUsed) {
    Place place(pki::pkcs12({{server(), "web"}}, {}, "secret"), "secret");
    // The key is still found under its label, and its status carries the failure. A caller that
    // checks for null alone would take it for usable.
    EXPECT_NE(place.build().GetKeyByLabel("web", true)->status, 0);
}

TEST(KeyStores, KeyringInMemoryWinsOverTheFile) {
    // The file holds text that is no key store and would fail with badFormat if it were read.
    // Success therefore shows that the data in memory was used.
    Place place("no key store");
    place.environment->keys->keyringData = ZVTBuffer(text(pki::keyring({{server(), "web"}}, {root()})));
    EXPECT_EQ(place.build().GetKeyByLabel("web", false)->status, 0);
}

TEST(KeyStores, FailuresSayWhatIsWrong) {
    const std::string p12 = pki::pkcs12({{server(), "web"}}, {root()}, "secret");
    const std::string open = pki::keyring({{server(), "web"}}, {root()}), sealed = pki::keyring({{server(), "web"}}, {root()}, "secret");
    // The same wrong password gives different errors: wrongPKCS12Password for PKCS#12 by default,
    // and wrongPassword for a keyring or with strict errors. A strong store refuses open keys with
    // wrongPassword too, even though the password itself is not at fault.
    struct {
        const char* what;
        std::string store, password;
        bool strictErrors, strongStore;
        int error;
    } const cases[] = {
        {"PKCS#12, wrong password", p12, "wrong", false, false, ZVTError::wrongPKCS12Password},
        {"PKCS#12, no password", p12, "", false, false, ZVTError::wrongPKCS12Password},
        {"PKCS#12, strict errors", p12, "wrong", true, false, ZVTError::wrongPassword},
        {"keyring, wrong password", sealed, "wrong", false, false, ZVTError::wrongPassword},
        {"keyring, right password", sealed, "secret", false, true, 0},
        {"keyring, open key in a strong store", open, "secret", false, true, ZVTError::wrongPassword},
        {"PKCS#12, open key", pki::openPKCS12(root()), "secret", false, false, 0},
        {"PKCS#12, open key in a strong store", pki::openPKCS12(root()), "secret", false, true, ZVTError::wrongPassword},
        {"PKCS#12, sealed key in a strong store", p12, "secret", false, true, 0},
        {"neither PKCS#12 nor a keyring", "Hello", "secret", false, false, ZVTError::badFormat},
        {"empty", "", "secret", false, false, ZVTError::badFormat},
    };
    for (const auto& row : cases) {
        Place place(row.store, row.password);
        // The switches are set between the constructor and the build, since the store is read when
        // the context is made.
        place.environment->keys->strictKeyfileErrors = row.strictErrors;
        place.environment->keys->ccEnforceStrongKdb = row.strongStore;
        EXPECT_EQ(place.errorOfBuild(), row.error) << row.what;
    }
    // The steps below use one environment and build on each other: a path where no file is, then
    // no path at all, then no path but mscapiEnable set. The last one succeeds with a context that
    // has no keys, so a lookup gives null.
    Place missing("");
    missing.environment->keys->keyringFile += ".gone";
    EXPECT_EQ(missing.errorOfBuild(), ZVTError::fileNotFound);
    missing.environment->keys->keyringFile.clear();
    EXPECT_EQ(missing.errorOfBuild(), ZVTError::badArgument);
    missing.environment->keys->mscapiEnable = true;
    EXPECT_EQ(missing.errorOfBuild(), 0);
    EXPECT_EQ(missing.context->lastKeyIndex, -1);
    EXPECT_EQ(missing.context->GetKeyByLabel("", true), nullptr);
}

TEST(KeyStores, AKeyringInMemoryIsHeldToTheStrongStoreSwitch) {
    for (const bool isStrong : {false, true}) {
        Place place("");
        // The root's own key is stored without a password, so it counts as open and the strong
        // store switch must refuse it.
        place.environment->keys->keyringData = ZVTBuffer(ZVTASNCBuffer(std::string_view(pki::keyring({{root(), "own"}}, {}))));
        place.environment->keys->ccEnforceStrongKdb = isStrong;
        EXPECT_EQ(place.errorOfBuild(), isStrong ? ZVTError::wrongPassword : 0);
    }
}

TEST(KeyStores, DatesAreReportedAndLoseNothing) {
    // Days count from now, so the first period ended ten days ago, the second ends in ten days and
    // the third has not begun.
    const pki::Options past{.fromDays = -20, .toDays = -10}, soon{.fromDays = -20, .toDays = 10}, future{.fromDays = 5, .toDays = 10};
    const pki::Identity expiredRoot = pki::makeAuthority("Expired Root", past), soonRoot = pki::makeAuthority("Soon Root", soon),
                        futureRoot = pki::makeAuthority("Future Root", future), expiredLeaf = pki::makeLeaf("old", root(), past);
    Place place(pki::keyring({{expiredLeaf, "old"}}, {root(), expiredRoot, soonRoot, futureRoot}));

    // The callbacks are plain function pointers, so their lambdas cannot capture anything and need
    // a static list. It outlives a run of the test, which is why it is cleared first when the test
    // is repeated in one process.
    static std::vector<std::string> calls;
    calls.clear();
    place.environment->certExpiryCallback = [](void*, const char* label) { calls.push_back(label); };
    place.environment->certPendingExpiryCallback = [](void*, const char* label, int days) {
        EXPECT_TRUE(days == 9 || days == 10) << days;  // the certificate was made a moment ago, so the last day is no longer whole
        calls.push_back(label + std::string(" soon"));
    };
    ZVTContext& context = place.build();
    // Future Root is reported as expiring soon although it is not valid yet, because its end is
    // within ten days. The valid Test Root is not reported, and neither is the expired leaf "old".
    EXPECT_EQ(calls, (std::vector<std::string>{"Expired Root", "Soon Root soon", "Future Root soon"}));
    // All four authorities stay trust points, including the expired one and the one that is not
    // valid yet.
    EXPECT_EQ(context.valManager->getValidators().front().trustPoints->size(), 4u);
    const ZVTKeyRecord* const key = context.GetKeyByLabel("old", false);
    ASSERT_NE(key, nullptr);
    // An expired certificate leaves the status at 0. Code that cares about the dates has to ask
    // getIsMyCertValid.
    EXPECT_EQ(key->status, 0);
    EXPECT_FALSE(key->getIsMyCertValid());
}

// Machines without a battery start with a date long past, and may set their clock only after the environment has been initialised. So the dates of an
// authority count at the time of each check.
TEST(KeyStores, TrustFollowsTheClock) {
    const pki::Options dates{.fromDays = 5, .toDays = 10};
    const pki::Identity authority = pki::makeAuthority("Later", dates), peer = pki::makeLeaf("peer", authority, dates);
    Place place(pki::keyring({}, {authority}));
    const ZVTContext& context = place.build();
    // The context is built before the clock is replaced, so the results below cannot come from
    // dates that were judged during the build.
    const ClockStandIn clock;
    const std::pair<int, int> steps[] = {{0, ZVTError::Chain::notYetValid}, {7, 0}, {7, ZVTError::Chain::expired}};
    for (const auto& [days, status] : steps) {
        // The clock takes seconds, and a day has 86400. Seven days ahead lies inside the validity
        // of day 5 to day 10.
        clock.set(days * 86400);
        EXPECT_EQ(context.valManager->create()->validate(toCertificate(peer)), status);
    }
}

TEST(KeyStores, AuthorityNamesFitIntoACertificateRequest) {
    std::vector<pki::Identity> authorities;
    // 64 characters are the most that X.509 allows for an organisational unit. Thirteen of them
    // encode to 975 bytes, so a whole name takes nearly 1000 and 80 names take about 79000, more
    // than the list can hold.
    const std::string part(64, 'x');
    for (int i = 0; i < 80; ++i) {
        std::string name;
        for (int j = 0; j < 13; ++j)
            name += "/OU=" + part;
        authorities.push_back(pki::makeAuthority(name + "/CN=" + std::to_string(i)));
    }
    authorities.push_back(pki::makeAuthority("Small"));
    Place place(pki::keyring({}, authorities));
    const ZVTBuffer& names = place.build().caNameList;
    EXPECT_LE(names.getLength(), 65533u);
    EXPECT_GT(names.getLength(), 64000u);
    const ZVTString all{ZVTASNCBuffer(names)};
    EXPECT_TRUE(all.ends_with("Small"));  // the list leaves out long names that do not fit, but not the short one after them
    // Each name follows its length in two bytes, high byte first, and starts with 0x30, the tag of
    // a sequence. If the first length is 991, the next length is at index 993 and the next tag at
    // 995.
    const unsigned first = static_cast<unsigned>(names[0]) << 8 | names[1];
    EXPECT_EQ(names[2], 0x30);
    EXPECT_EQ(names[2 + first + 2], 0x30);
}

constexpr const char* smallGroup = "MAYCAQcCAQM=";  // the prime 7 and the base 3

TEST(KeyStores, SharedKeysAndGroupsMustBeLongEnough) {
    // The shortest shared key that is accepted has 16 bytes. Parameters for DH that are too small
    // or cannot be read stop the build, while damaged DSS parameters are passed over.
    struct {
        const char* what;
        std::string block;
        int error;
    } const cases[] = {
        {"16 bytes", pem("PRE-SHARED KEY", "MDEyMzQ1Njc4OWFiY2RlZg=="), 0},
        {"15 bytes", pem("PRE-SHARED KEY", "MDEyMzQ1Njc4OWFiY2Rl"), ZVTError::badArgument},
        {"a prime of 3 bits", pem("DH PARAMETERS", smallGroup), ZVTError::badArgument},
        {"no group at all", pem("DH PARAMETERS", "MDEyMzQ1"), ZVTError::badArgument},
        {"damaged DSS parameters", pem("DSA PARAMETERS", smallGroup), 0},
    };
    for (const auto& row : cases) {
        Place place(row.block + pki::keyring({}, {root()}));
        EXPECT_EQ(place.errorOfBuild(), row.error) << row.what;
        // Neither a refused group nor a damaged one may stay behind in the environment, where a
        // later build would find it.
        EXPECT_FALSE(place.environment->algorithms->dhParams || place.environment->algorithms->dssParams);
    }

    // The block is given a label of its own here. The first build succeeds without taking the key,
    // and the second one, on the same environment, takes it once the label is asked for.
    Place place("Bag Attributes\n    friendlyName: mine\n" + cases[0].block);
    place.build();
    EXPECT_TRUE(place.environment->algorithms->preSharedKey.empty());  // the key has another label
    place.environment->algorithms->preSharedKeyLabel = "mine";
    place.build();
    EXPECT_EQ(place.environment->algorithms->preSharedKey, text("0123456789abcdef"));
    EXPECT_TRUE(place.environment->algorithms->preSharedKey.isSensitiveData());
}

TEST(KeyStores, GroupsAreFoundOrMade) {
    Place small(pem("DH PARAMETERS", smallGroup));
    // The prime 7 is 111 in binary, so a minimum of 3 bits just lets it pass. With the default
    // minimum the same block is refused.
    small.environment->algorithms->dhParamsMinimumBits = 3;
    small.build();
    ASSERT_TRUE(small.environment->algorithms->dhParams);
    EXPECT_EQ(small.environment->algorithms->dhParams->prime.getNumber(), 7);
    small.environment->algorithms->dhParamsMinimumBits = 2048;  // the group that is already there is kept
    EXPECT_EQ(small.errorOfBuild(), 0);

    Place fresh(pki::keyring({}, {root()}));
    // The keyring contains no group, so the build has to make one. Its prime of 256 bytes has 2048
    // bits.
    fresh.environment->algorithms->dhParamsEphemeral = true;
    fresh.build();
    ASSERT_TRUE(fresh.environment->algorithms->dhParams);
    EXPECT_EQ(fresh.environment->algorithms->dhParams->prime.getUnsigned().getLength(), 256u);
}

}  // namespace
