// Checks the verdict on a peer's chain, on every path that leads to one.

#include <gtest/gtest.h>

#include "certificate/peerchain.h"
#include "certificate/testers.h"
#include "cms/asn1/utility.h"
#include "cms/crypto/utility.h"
#include "site.h"
#include "state/environment/chains.h"
#include "state/validation.h"

namespace {

// Short names for the tables below. The last one is the code for a chain that the application
// itself has turned down.
constexpr int badChain = Code::validationFailed, outOfDate = Code::outOfDate, byApplication = Code::noCertificate;

// What the application was shown, and what it returns.
int shownStatus, applicationAnswer;
ZVTBuffer shownChain;

// The application gets the chain behind a total length of three bytes, high byte first: 00 03 e8
// announces 1000 bytes. Only what follows is kept, so that it can be compared directly with the
// output of chainOf().
int judgeChain(unsigned char* list, int status) {
    const unsigned length = unsigned{list[0]} << 16 | unsigned{list[1]} << 8 | list[2];
    shownChain.assign(length, list + 3);
    shownStatus = status;
    return applicationAnswer;
}

struct PeerChain : testing::Test {
    // The order of declaration matters, because each authority must exist before it signs. The
    // stranger has the same subject as the leaf, so only its issuer can tell them apart.
    const pki::Identity root = pki::makeAuthority("Root"), middle = pki::makeAuthority("Middle", {}, &root),
                        leaf = pki::makeLeaf("localhost", middle), stranger = pki::makeLeaf("localhost", pki::makeAuthority("Stranger"));
    // The root is the only trust point, and the middle authority is not stored. A chain must
    // therefore bring the middle one along.
    Site site{pki::keyring({}, {root})};
    const ZVTBuffer good = chainOf({leaf, middle}), bad = chainOf({stranger});

    // This goes through the rules of the protocol version, the settings and the callback, while
    // check() below calls the chain check directly.
    int verdict(const ZVTBuffer& chain, PeerChainRules rules = PeerChainRules::beforeTLS13) { return validatePeerChain(site.handle(), chain, rules); }
    int check(const ZVTBuffer& chain) { return cms_validateCertChain(site.handle(), chain); }
    // Also resets what was recorded. A status of -1 and an empty chain afterwards mean that the
    // callback was not called.
    void askApplication(std::uint32_t mode, std::uint32_t kind, int answer) {
        site.environment->chains->certValidationCallback = {judgeChain, mode, kind};
        applicationAnswer = answer;
        shownStatus = -1;
        shownChain.clear();
    }
};

TEST_F(PeerChain, IsRefusedUnlessItLeadsToATrustPoint) {
    // These leaves are signed by the root itself, so a chain of one is complete and only the given
    // options can spoil it.
    const auto issued = [&](const pki::Options& options) { return chainOf({pki::makeLeaf("a", root, options)}); };
    const struct {
        ZVTBuffer chain;
        int code, reason;
    } cases[] = {
        {good, 0, 0},
        {chainOf({leaf}), badChain, ZVTError::Chain::noChain},
        {bad, badChain, ZVTError::Chain::noChain},
        {issued({.fromDays = -9, .toDays = -1}), outOfDate, ZVTError::Chain::expired},
        {issued({.fromDays = 1}), outOfDate, ZVTError::Chain::notYetValid},
        {issued({.breakSignature = true}), badChain, ZVTError::Chain::badSignature},
        {issued({.extensions = {{"1.2.3.4", "critical,DER:0500"}}}), badChain, ZVTError::Chain::unknownCriticalExtension},
        {issued({.extensions = {{"1.2.3.4", "critical,DER:0500"}}, .breakSignature = true}), badChain, ZVTError::Chain::badSignature},
    };
    // Several faults share a return code, so the reason is compared as well. In the last row two
    // faults meet, and the bad signature is reported rather than the unknown extension.
    for (const auto& row : cases) {
        EXPECT_EQ(check(row.chain), row.code) << row.reason;
        EXPECT_EQ(site.connection->lastValidationError, row.reason);
    }
    // Every check adds one entry, the successful one too. Index 3 is therefore the expired
    // certificate in the fourth row.
    ASSERT_EQ(site.connection->validationLog.size(), std::size(cases));
    EXPECT_EQ(site.connection->validationLog.front(), "[Error=]0[Info=][Subject=]CN=localhost[");
    EXPECT_TRUE(site.connection->validationLog[3].starts_with("[Error=]ZVTVAL_ERR_CERT_EXPIRED[")) << site.connection->validationLog[3];
}

TEST_F(PeerChain, HasEachCertificateSignedByTheNext) {
    // Gives the subject of the certificate where the chain breaks, or an empty string if it holds.
    // The name is read while the parsed chain still exists.
    const auto blamed = [&](std::initializer_list<pki::Identity> sent) {
        const SSLCertificateList chain(chainOf(sent));
        const ZVTASNx509Certificate* const broken = findBrokenLink(*site.connection, chain);
        return broken != nullptr ? ZVTASNUtility::getRFC2253String(broken->subject()) : ZVTString();
    };
    // The last certificate may leave its issuer out if the store has it, as it has the root here.
    EXPECT_EQ(blamed({leaf, middle}), "");
    EXPECT_EQ(blamed({leaf, middle, root}), "");
    EXPECT_EQ(blamed({leaf, root, middle}), "CN=Root");
    EXPECT_EQ(blamed({leaf}), "CN=localhost") << "the issuer is neither in the chain nor in the store";
}

TEST_F(PeerChain, MalformedInputDoesNotPass) {
    // Leaves a success behind, so the malformed input that follows must earn its own error.
    check(good);
    ZVTBuffer cut = good;
    // Without its last byte the final certificate is shorter than its length announces.
    cut.truncate(cut.getLength() - 1);
    EXPECT_EQ(check(cut), Code::unknown);
    EXPECT_EQ(check(ZVTBuffer(text("xx"))), Code::unknown);
    // The length fits the two bytes behind it, but they are no certificate. The fault lies in the
    // content here, not in the list as above.
    EXPECT_NE(check(hex("0000023000")), 0);
    EXPECT_EQ(site.connection->lastValidationError, ZVTError::Chain::badEncoding);
    EXPECT_EQ(check({}), 0) << "callers refuse an empty chain themselves";

    // With this setting the chain is passed on without a verdict, so neither a cut list nor an
    // unknown issuer matters.
    site.handle().clientAuthPassThrough = true;
    EXPECT_EQ(check(cut), 0);
    EXPECT_EQ(verdict(bad), 0);
    site.connection->lastValidationError = 0;
    // Reading a chain still needs proper certificates, even with the setting on, and reports the
    // fault with an exception.
    EXPECT_THROW(readPeerChain(site.handle(), hex("0000023000")), ZVTException);
    EXPECT_EQ(site.connection->lastValidationError, 0) << "the chain has not been judged";
}

TEST_F(PeerChain, TheApplicationHasTheLastWord) {
    const ZVTBuffer critical = chainOf({pki::makeLeaf("a", root, {.extensions = {{"1.2.3.4", "critical,DER:0500"}}})});
    askApplication(ZVT_VALIDATION_AFTER_LIBRARY, ZVT_VALIDATION_CHAIN_RECEIVED, 0);
    EXPECT_EQ(verdict(good), 0);
    EXPECT_TRUE(shownChain == good);
    EXPECT_EQ(shownStatus, 0);
    EXPECT_EQ(verdict(critical), 0) << "the application may accept this fault";
    EXPECT_EQ(shownStatus, ZVTError::Chain::unknownCriticalExtension);
    // Set back by hand, so that a call of the callback for the next chain would be noticed.
    shownStatus = -1;
    EXPECT_EQ(verdict(bad), badChain) << "the application is not asked about this fault";
    EXPECT_EQ(shownStatus, -1);

    askApplication(ZVT_VALIDATION_AFTER_LIBRARY, ZVT_VALIDATION_CHAIN_BUILT, 1);
    // The library accepts the chain, but the application's refusal wins and has a code of its own.
    EXPECT_EQ(verdict(good), byApplication);
    // The built chain includes the root from the store, which the peer did not send.
    EXPECT_TRUE(shownChain == chainOf({leaf, middle, root}));
    askApplication(ZVT_VALIDATION_AFTER_LIBRARY, ZVT_VALIDATION_CHAIN_LEAF, 0);
    EXPECT_EQ(verdict(good), 0);
    EXPECT_TRUE(shownChain == chainOf({leaf}));
    askApplication(ZVT_VALIDATION_AFTER_LIBRARY, 0, 0);
    EXPECT_EQ(verdict(critical), 0);
    askApplication(ZVT_VALIDATION_AFTER_LIBRARY, 0, 1);
    EXPECT_EQ(verdict(good), byApplication) << "the application is asked even if it has not chosen a form of the chain";
    EXPECT_TRUE(shownChain == good);
}

TEST_F(PeerChain, TheApplicationMayJudgeAlone) {
    askApplication(ZVT_VALIDATION_BY_APPLICATION, ZVT_VALIDATION_CHAIN_RECEIVED, 0);
    // In this mode the library does not judge, so even a chain from an unknown issuer passes. The
    // callback gets the mode itself as status, since there is no result to show.
    EXPECT_EQ(verdict(bad), 0);
    EXPECT_TRUE(shownChain == bad);
    EXPECT_EQ(shownStatus, ZVT_VALIDATION_BY_APPLICATION);
    site.handle().peerCertificateChain = bad;
    EXPECT_EQ(validateKeptPeerChain(site.handle()), 0) << "the application has already judged the chain";
    applicationAnswer = 1;
    EXPECT_EQ(verdict(good), byApplication);
    // A callback that throws counts as a refusal. The return type is spelled out because the body
    // never returns a value and would otherwise be taken as void.
    site.environment->chains->certValidationCallback.validateCertificate = [](unsigned char*, int) -> int { throw 1; };
    EXPECT_NE(verdict(good), 0);
}

TEST_F(PeerChain, ATruncatedChainIsItsLeafAlone) {
    const pki::Identity direct = pki::makeLeaf("a", root);
    // One chain has a good leaf followed by a certificate that does not belong to it, the other a
    // leaf that depends on the second certificate. Cutting off everything after the leaf saves the
    // first and breaks the second.
    const ZVTBuffer wrongCompany = chainOf({direct, stranger}), needsCompany = good;
    site.environment->chains->truncatePeerCertChain = true;
    EXPECT_EQ(verdict(wrongCompany), 0);
    EXPECT_EQ(verdict(needsCompany), badChain);
}

TEST_F(PeerChain, APromisedStaplePutsTheCheckOff) {
    // Before TLS 1.3 the stapled status comes in a message after the certificate, so the chain is
    // accepted for now. In TLS 1.3 it comes with the certificate, and there is nothing to wait
    // for.
    site.handle().statusRequestAcknowledged = true;
    EXPECT_EQ(verdict(bad), 0);
    EXPECT_EQ(verdict(bad, PeerChainRules::TLS13), badChain);

    // The postponed check reads the chain kept in the handle, and this is where the bad one is
    // refused after all.
    site.handle().peerCertificateChain = bad;
    EXPECT_EQ(validateKeptPeerChain(site.handle()), badChain);
}

TEST_F(PeerChain, OneCertificateAlone) {
    const pki::Identity direct = pki::makeLeaf("a", root);
    site.connection->settings.useValidationEvents = true;
    // Under these rules the verdict is returned directly, although validation events are switched
    // on.
    EXPECT_EQ(verdict(chainOf({direct}), PeerChainRules::SSLV2), 0);
    EXPECT_EQ(verdict(chainOf({leaf}), PeerChainRules::SSLV2), badChain);
    EXPECT_EQ(site.connection->lastValidationError, ZVTError::Chain::noChain);
    ZVTKRYKey key;
    EXPECT_NE(cms_getCertPublicKey(text("x"), key), 0);
    // A failed call must not leave half a key behind.
    EXPECT_TRUE(key.empty());
    EXPECT_EQ(cms_getCertPublicKey(text(leaf.der()), key), 0);
    EXPECT_EQ(key.getKeySizeInBits(), 256);
}

// ---- Validation events ----

struct AwaitedChains : PeerChain {
    // Adds a cache for verdicts and a queue for checks and switches events on, so that a check can
    // interrupt the handshake instead of returning its result at once.
    AwaitedChains() {
        site.context().valStatusCache = std::make_shared<ZVTValStatusCache>(100);
        site.context().chainChecks.get().queue = std::make_shared<ZVTValQueue>();
        site.connection->settings.useValidationEvents = true;
    }
    // Returns the event that interrupts the call, or its verdict.
    int step(const ZVTBuffer& chain, PeerChainRules rules = PeerChainRules::TLS13) {
        // Events arrive as exceptions. Turning them into their codes lets a test list the steps in
        // order; another exception still ends the test.
        try {
            return verdict(chain, rules);
        } catch (const ZVTSSLIOEventException& event) {
            return event.getPublicCode();
        }
    }
};

TEST_F(AwaitedChains, AVerdictCountsForItsOwnChainAndOnce) {
    // A check takes several calls with the same chain. The first asks the caller to wait, and the
    // next fetches the verdict. A good one asks to continue the handshake and then returns 0,
    // while a bad one is returned straight away.
    EXPECT_EQ(step(good), ZVT_EVENT_WANT_VALIDATE);
    EXPECT_EQ(step(good), ZVT_EVENT_WANT_HANDSHAKE);
    EXPECT_EQ(step(bad), ZVT_EVENT_WANT_VALIDATE) << "an accepted chain says nothing about the next one";
    EXPECT_EQ(step(bad), badChain);
    // The second round starts with waiting again, because the verdict of the first was used up
    // when the call returned 0.
    for (int time = 0; time < 2; ++time) {
        EXPECT_EQ(step(good), ZVT_EVENT_WANT_VALIDATE);
        EXPECT_EQ(step(good), ZVT_EVENT_WANT_HANDSHAKE);
        EXPECT_EQ(step(good), 0);
    }
    // No check is left waiting in the quick lane.
    EXPECT_TRUE(site.context().chainChecks.get().queue->pop(ZVTValLane::quick).isEmpty());
}

TEST_F(AwaitedChains, WhatIsAcceptedUnseenIsNoVerdict) {
    site.handle().clientAuthPassThrough = true;
    EXPECT_EQ(step(bad), 0);
    // If the acceptance were stored, a later connection that does check could take it for a real
    // verdict.
    EXPECT_FALSE(site.context().valStatusCache->getValidationStatus(bad, site.handle().isServer));
}

}  // namespace
