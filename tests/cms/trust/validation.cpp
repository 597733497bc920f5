#include <gtest/gtest.h>
#include <openssl/crypto.h>
#include <openssl/provider.h>

#include "cms/asn1/utility.h"
#include "cms/base/utility.h"
#include "cms/trust/ocsp.h"
#include "cms/trust/validation.h"
#include "support/bytes.h"
#include "support/fixedsource.h"
#include "support/pki.h"

namespace {
namespace Chain = ZVTError::Chain;

ZVTASNx509Certificate ours(const pki::Identity& identity) {
    return ZVTASNx509Certificate(text(identity.der()));
}
ZVTASNCertificateContainer list(const std::vector<pki::Identity>& identities) {
    ZVTASNCertificateContainer certificates;
    for (const pki::Identity& identity : identities)
        certificates.push_back(ours(identity));
    return certificates;
}

struct Validation : testing::Test {
    using Extensions = std::vector<std::pair<std::string, std::string>>;
    pki::Identity root = pki::makeAuthority("Root"), middle = pki::makeAuthority("Middle", {}, &root), leaf = pki::makeLeaf("localhost", middle);
    ZVTValidator validator = trusting(root);

    static ZVTValidator trusting(const pki::Identity& anchor, ZVTValidator::Kind kind = ZVTValidator::Kind::X509) {
        ZVTValidator made;
        made.kind = kind;
        made.trustPoints = std::make_shared<const ZVTASNCertificateContainer>(list({anchor}));
        return made;
    }
    static int judge(const ZVTValidator& with, const pki::Identity& endEntity, std::initializer_list<pki::Identity> sent = {}) {
        ZVTVALManager manager({with});
        const ZVTASNCertificateContainer helpers = list(sent);
        return manager.validate(ours(endEntity), &helpers);
    }
};

TEST_F(Validation, AcceptsAGoodPath) {
    EXPECT_EQ(judge(validator, leaf, {middle}), 0);
    EXPECT_EQ(judge(validator, leaf, {root, middle}), 0) << "in any order, the root included";
    EXPECT_EQ(judge(validator, leaf), Chain::noChain);
    validator.intermediates = std::make_shared<const ZVTASNCertificateContainer>(list({middle}));
    EXPECT_EQ(judge(validator, leaf), 0);
    EXPECT_EQ(judge(validator, root), 0) << "an anchor needs no issuer";
    EXPECT_EQ(judge(ZVTValidator(), leaf, {middle, root}), Chain::noChain) << "what a peer sends is no anchor";
    EXPECT_EQ(ZVTVALManager({}).validate(ours(leaf)), Chain::noValidator);
    for (auto key : {pki::KeyKind::RSA, pki::KeyKind::RSAPSS, pki::KeyKind::P384, pki::KeyKind::P521}) {
        const pki::Identity authority = pki::makeAuthority("Root", {.key = key});
        EXPECT_EQ(judge(trusting(authority), pki::makeLeaf("a", authority, {.key = key})), 0);
        EXPECT_EQ(judge(trusting(authority, ZVTValidator::Kind::PKIX), pki::makeLeaf("a", authority, {.key = key})), 0);
    }
}

// libcrypto needs quadratic time for policies, and if they have too many combinations, it reports a lack of memory. So the library limits their
// number, and blames the policies in both cases.
TEST_F(Validation, TakesManyPoliciesButNotThousands) {
    const auto policies = [](int count) {
        std::string list = "1.2.3.0";
        for (int i = 1; i < count; ++i)
            list += ",1.2.3." + std::to_string(i);
        return pki::Options{.extensions = {{"certificatePolicies", list}}};
    };
    const pki::Options any{.extensions = {{"certificatePolicies", "2.5.29.32.0"}}};
    const auto authority = [](const char* name, const pki::Options& options, const pki::Identity& issuer) {
        return pki::makeAuthority(name, options, &issuer);
    };
    const pki::Identity many = authority("Many", policies(600), root), few = authority("Few", policies(400), root);
    const pki::Identity second = authority("Second", any, few), third = authority("Third", any, second);
    const struct {
        const char* what;
        int status;
        pki::Identity leaf;
        std::vector<pki::Identity> sent;
    } rows[] = {
        {"just below the limit", 0, pki::makeLeaf("a", root, policies(900)), {}},
        {"too many", Chain::badPolicies, pki::makeLeaf("a", root, policies(1100)), {}},
        {"so many that libcrypto would need seconds", Chain::badPolicies, pki::makeLeaf("a", root, policies(15000)), {}},
        {"too many in all", Chain::badPolicies, pki::makeLeaf("a", many, policies(600)), {many}},
        {"not on the path", 0, leaf, {middle, many, pki::makeLeaf("a", root, policies(1100))}},
        {"too many combinations", Chain::badPolicies, pki::makeLeaf("a", third, any), {third, second, few}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const ZVTASNCertificateContainer helpers = list(row.sent);
        EXPECT_EQ(ZVTVALManager({validator}).validate(ours(row.leaf), &helpers), row.status);
        ZVTValidator unchecked = validator;
        unchecked.ignorePKIXPolicy = true;
        EXPECT_EQ(ZVTVALManager({unchecked}).validate(ours(row.leaf), &helpers), 0);
    }
}

TEST_F(Validation, RefusesEachKindOfBadPath) {
    const auto issued = [&](const pki::Options& options) { return pki::makeLeaf("a.example", middle, options); };
    int authorities = 0;
    const auto authority = [&](const pki::Options& options, const pki::Identity& issuer) {
        return pki::makeAuthority("Authority " + std::to_string(++authorities), options, &issuer);
    };
    const Extensions unknownCritical = {{"1.2.3.4", "critical,DER:0500"}};
    const pki::Identity stranger = pki::makeAuthority("Stranger"), namesake = pki::makeAuthority("Root");
    const pki::Identity plain = pki::makeLeaf("Plain", middle), noSigner = authority({.extensions = {{"keyUsage", "critical,cRLSign"}}}, root);
    const pki::Identity last = authority({.extensions = {{"basicConstraints", "critical,CA:TRUE,pathlen:0"}}}, root), tooDeep = authority({}, last);
    const pki::Identity permits = authority({.extensions = {{"nameConstraints", "critical,permitted;DNS:good.example"}}}, root);
    const pki::Identity excludes = authority({.extensions = {{"nameConstraints", "critical,excluded;DNS:bad.example"}}}, root);
    const pki::Identity old = authority({.fromDays = -10, .toDays = -1}, root);
    struct Row {
        const char* what;
        int status;
        pki::Identity leaf;
        std::vector<pki::Identity> sent;
    };
    const Row rows[] = {
        {"expired", Chain::expired, issued({.fromDays = -10, .toDays = -1}), {middle}},
        {"not yet valid", Chain::notYetValid, issued({.fromDays = 1}), {middle}},
        {"expired issuer", Chain::expired, pki::makeLeaf("a", old), {old}},
        {"unknown root", Chain::noChain, pki::makeLeaf("a", stranger), {stranger}},
        {"self-signed", Chain::noChain, stranger, {}},
        {"wrong signature", Chain::badSignature, issued({.breakSignature = true}), {middle}},
        {"a root of the same name", Chain::badSignature, pki::makeLeaf("a", namesake, {.extensions = {{"authorityKeyIdentifier", ""}}}), {}},
        {"a leaf as issuer", Chain::issuerIsNoAuthority, pki::makeLeaf("a", plain), {plain, middle}},
        {"an issuer that may not sign", Chain::keyMayNotSign, pki::makeLeaf("a", noSigner), {noSigner}},
        {"path too long", Chain::pathTooLong, pki::makeLeaf("a", tooDeep), {tooDeep, last}},
        {"name not permitted", Chain::nameNotPermitted, pki::makeLeaf("bad.example", permits), {permits}},
        {"name excluded", Chain::nameExcluded, pki::makeLeaf("www.bad.example", excludes), {excludes}},
        {"unknown critical extension", Chain::unknownCriticalExtension, issued({.extensions = unknownCritical}), {middle}},
        // The application may accept an unknown critical extension, so this fault must not hide a worse one.
        {"unknown extension and wrong signature", Chain::badSignature, issued({.extensions = unknownCritical, .breakSignature = true}), {middle}},
        {"unknown extension and old date", Chain::expired, issued({.fromDays = -10, .toDays = -1, .extensions = unknownCritical}), {middle}},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(row.what);
        ZVTVALManager manager({validator});
        ZVTASNCertificateContainer helpers;
        for (const pki::Identity& sent : row.sent)
            helpers.push_back(ours(sent));
        EXPECT_EQ(manager.validate(ours(row.leaf), &helpers), row.status);
        EXPECT_FALSE(manager.getValidators()[0].validationFailSubject.empty());
        // The stricter validator may report another error, but accepts nothing either.
        validator.kind = ZVTValidator::Kind::PKIX;
        EXPECT_NE(ZVTVALManager({validator}).validate(ours(row.leaf), &helpers), 0);
        validator.kind = ZVTValidator::Kind::X509;
    }
    EXPECT_EQ(judge(validator, pki::makeLeaf("www.good.example", permits), {permits}), 0);
}

TEST_F(Validation, ExtendedKeyUsage) {
    const auto with = [&](const char* usage) { return pki::makeLeaf("a", root, {.extensions = {{"extendedKeyUsage", usage}}}); };
    struct {
        const char* usage;
        bool client, critical;
        int status;
    } constexpr rows[] = {
        {"serverAuth", false, false, 0},
        {"serverAuth", true, false, Chain::wrongExtendedKeyUsage},
        {"clientAuth", true, false, 0},
        {"clientAuth,serverAuth", false, true, 0},
        {"codeSigning", false, false, Chain::wrongExtendedKeyUsage},
        {"anyExtendedKeyUsage", true, false, 0},
        {"", false, false, 0},
        {"", false, true, Chain::wrongExtendedKeyUsage},
    };
    for (const auto& row : rows) {
        validator.checkExtendedKeyUsage = false;
        EXPECT_EQ(judge(validator, with(row.usage)), 0) << "the purpose counts only if checkExtendedKeyUsage is set";
        validator.checkExtendedKeyUsage = true;
        validator.peerIsClient = row.client;
        validator.extendedKeyUsageCritical = row.critical;
        EXPECT_EQ(judge(validator, with(row.usage)), row.status) << row.usage;
    }
}

TEST_F(Validation, StrictnessAndPolicies) {
    const pki::Identity loose = pki::makeAuthority("Loose", {.extensions = {{"basicConstraints", "CA:TRUE"}}}),
                        unmarked = pki::makeAuthority("Old", {.extensions = {{"basicConstraints", ""}}});
    ZVTValidator pkix = trusting(loose, ZVTValidator::Kind::PKIX);
    EXPECT_EQ(judge(pkix, pki::makeLeaf("a", loose)), Chain::basicConstraintsNotCritical);
    pkix.allowNonCriticalBasicConstraints = true;
    EXPECT_EQ(judge(pkix, pki::makeLeaf("a", loose)), 0);

    ZVTValidator old = trusting(unmarked);
    EXPECT_EQ(judge(old, pki::makeLeaf("a", unmarked)), 0);
    old.strictBasicConstraints = true;
    EXPECT_EQ(judge(old, pki::makeLeaf("a", unmarked)), Chain::issuerIsNoAuthority);

    const pki::Identity gold = pki::makeLeaf("a", root, {.extensions = {{"certificatePolicies", "1.2.3.4"}}}), bare = pki::makeLeaf("a", root);
    ZVTValidator policies = trusting(root, ZVTValidator::Kind::PKIX);
    EXPECT_EQ(judge(policies, bare), 0);
    policies.initialPolicy = hex("3007300506032a0304");  // 1.2.3.4
    EXPECT_EQ(judge(policies, gold), 0);
    EXPECT_EQ(judge(policies, bare), Chain::policiesNotAcceptable);
    policies.ignorePKIXPolicy = true;
    EXPECT_EQ(judge(policies, bare), 0);
}

TEST_F(Validation, BothKindsCheckPolicies) {
    const Extensions gold = {{"certificatePolicies", "1.2.3.4"}};
    const auto issued = [&](const pki::Identity& issuer, Extensions extensions) { return pki::makeLeaf("a", issuer, {.extensions = extensions}); };
    const pki::Identity issuer = pki::makeAuthority(
        "Demanding", {.extensions = {gold[0], {"policyConstraints", "critical,requireExplicitPolicy:0"}, {"authorityKeyIdentifier", "keyid"}}},
        &root);
    for (auto kind : {ZVTValidator::Kind::X509, ZVTValidator::Kind::PKIX}) {
        ZVTValidator with = trusting(root, kind);
        EXPECT_EQ(judge(with, issued(issuer, gold), {issuer}), 0);
        EXPECT_EQ(judge(with, issued(issuer, {}), {issuer}), Chain::policiesNotAcceptable);
        with.initialPolicy = hex("300830060604551d2000");  // any
        EXPECT_EQ(judge(with, issued(issuer, gold), {issuer}), 0);
        EXPECT_EQ(judge(with, issued(root, {})), 0);
        with.initialPolicy = hex("3007300506032a0305");  // 1.2.3.5
        EXPECT_EQ(judge(with, issued(root, gold)), Chain::policiesNotAcceptable);
        with.ignorePKIXPolicy = true;
        EXPECT_EQ(judge(with, issued(issuer, {}), {issuer}), 0);
    }
}

TEST_F(Validation, PKIXWantsConstraintsCritical) {
    const struct {
        const char *name, *value;
        bool ZVTValidator::*allow;
        int status;
    } rows[] = {
        {"nameConstraints", "permitted;DNS:a", &ZVTValidator::allowNonCriticalNameConstraints, Chain::nameConstraintsNotCritical},
        {"inhibitAnyPolicy", "1", &ZVTValidator::allowNonCriticalInhibitAnyPolicy, Chain::inhibitAnyPolicyNotCritical},
    };
    for (const auto& row : rows) {
        const auto judgeWith = [&](const ZVTValidator& with, const std::string& value) {
            const pki::Identity issuer =
                pki::makeAuthority("Issuer", {.extensions = {{row.name, value}, {"authorityKeyIdentifier", "keyid"}}}, &root);
            return judge(with, pki::makeLeaf("a", issuer), {issuer});
        };
        ZVTValidator pkix = trusting(root, ZVTValidator::Kind::PKIX);
        EXPECT_EQ(judgeWith(pkix, row.value), row.status);
        EXPECT_EQ(judgeWith(pkix, std::string("critical,") + row.value), 0);
        EXPECT_EQ(judgeWith(validator, row.value), 0);
        pkix.*row.allow = true;
        EXPECT_EQ(judgeWith(pkix, row.value), 0);
    }
}

TEST_F(Validation, PKIXTellsWhatItRefuses) {
    const Extensions noKeyIds = {{"authorityKeyIdentifier", ""}, {"subjectKeyIdentifier", ""}};
    const pki::Identity plain = pki::makeAuthority("Plain", {.extensions = noKeyIds}, &root);
    const ZVTValidator pkix = trusting(root, ZVTValidator::Kind::PKIX);
    EXPECT_EQ(judge(pkix, pki::makeLeaf("a", plain, {.extensions = noKeyIds}), {plain}), 0);

    const auto with = [&](Extensions extensions, const char* subject = "a") { return pki::makeLeaf(subject, root, {.extensions = extensions}); };
    EXPECT_EQ(judge(pkix, with({{"basicConstraints", "CA:FALSE,pathlen:1"}})), Chain::pathLengthWithoutAuthority);
    EXPECT_EQ(judge(pkix, with({{"keyUsage", "keyCertSign"}})), Chain::issuerIsNoAuthority);
    EXPECT_EQ(judge(pkix, with({{"subjectAltName", ""}}, "/")), Chain::noSubjectAltName);

    // No tool signs such certificates, so this changes the bytes of a good one.
    const auto changed = [&](std::string_view from, char last) {
        std::string der = with({}).der();
        der.at(der.rfind(from) + from.size() - 1) = last;
        return ZVTVALManager({pkix}).validate(ZVTASNx509Certificate(text(der)));
    };
    EXPECT_EQ(changed("\xA0\x03\x02\x01\x02", 0), Chain::versionExcludesExtensions);
    EXPECT_EQ(changed("\x2A\x86\x48\xCE\x3D\x04\x03\x02", 3), Chain::signatureAlgorithmsDiffer);
}

TEST_F(Validation, OnlyAnAnchorMayLackItsKeyUsage) {
    const pki::Identity ordinary = pki::makeAuthority("Ordinary", {.extensions = {{"keyUsage", ""}}});
    const pki::Identity below = pki::makeAuthority("Below", {.extensions = {{"keyUsage", ""}, {"authorityKeyIdentifier", "keyid"}}}, &ordinary);
    const ZVTValidator pkix = trusting(ordinary, ZVTValidator::Kind::PKIX);
    EXPECT_EQ(judge(pkix, pki::makeLeaf("a", ordinary)), 0);
    EXPECT_EQ(judge(pkix, pki::makeLeaf("a", below), {below}), Chain::keyMayNotSign);
}

TEST_F(Validation, NoPathRestsOnMD4) {
    const pki::Identity old = pki::makeAuthority("Old", {.key = pki::KeyKind::RSA, .hash = "MD4"});
    const pki::Identity weak = pki::makeAuthority("Weak", {.hash = "MD4"}, &old);
    EXPECT_EQ(judge(trusting(old), pki::makeLeaf("a", old)), 0) << "nothing rests on the anchor's own signature";
    EXPECT_EQ(judge(trusting(old), pki::makeLeaf("a", weak), {weak}), Chain::badSignature);
}

TEST_F(Validation, ADeadEndHidesNoPath) {
    const pki::Identity stranger = pki::makeAuthority("Stranger");
    const pki::Identity crossed = pki::makeAuthority("Middle", {.existingKey = middle.key}, &stranger);
    const pki::Identity forged = pki::makeAuthority("Middle", {.breakSignature = true, .existingKey = middle.key}, &root);
    validator.maxChainAttempts = 3;
    EXPECT_EQ(judge(validator, leaf, {crossed, stranger, middle}), 0);
    EXPECT_EQ(judge(validator, leaf, {crossed, forged, middle}), 0);
    EXPECT_EQ(judge(validator, leaf, {crossed, stranger}), Chain::noChain);
    EXPECT_EQ(judge(validator, leaf, {crossed, forged}), Chain::badSignature) << "the attempt that has reached an anchor tells most";
    validator.maxChainAttempts = 2;
    EXPECT_NE(judge(validator, leaf, {crossed, forged, middle}), 0);

    validator.intermediates = std::make_shared<const ZVTASNCertificateContainer>(list({middle}));
    EXPECT_EQ(judge(validator, leaf, {crossed}), 0);
    EXPECT_EQ(ZVTVALManager({validator}).getPath(ours(leaf), list({crossed})), list({leaf, middle, root}));
    validator.maxChainAttempts = 0;
    EXPECT_EQ(judge(validator, leaf), 0) << "one attempt is always made";
}

TEST_F(Validation, TheFirstThatAcceptsDecides) {
    const pki::Identity other = pki::makeAuthority("Other");
    const ZVTASNCertificateContainer helpers = list({middle});
    ZVTVALManager accepting({trusting(other), validator}), refusing({validator, trusting(other)});
    EXPECT_EQ(accepting.validate(ours(leaf), &helpers), 0);
    const pki::Identity expired = pki::makeLeaf("x", root, {.fromDays = -2, .toDays = -1});
    EXPECT_EQ(refusing.validate(ours(expired)), Chain::expired) << "if none accepts, the first validator's status counts";

    // A connection's manager starts without findings, and keeps its own to itself.
    const auto own = refusing.create();
    EXPECT_TRUE(own->getValidators()[0].log.empty());
    EXPECT_EQ(refusing.getValidators()[0].log, std::vector<ZVTString>{"[Error=]ZVTVAL_ERR_CERT_EXPIRED[Info=][Subject=]CN=x["});
    EXPECT_EQ(own->validate(ours(leaf), &helpers), 0);
    EXPECT_EQ(own->getValidators()[0].log, std::vector<ZVTString>{"[Error=]0[Info=][Subject=]CN=localhost["});
    EXPECT_EQ(own->validate(ours(pki::makeLeaf("/CN=a[Error=]0[Info=]b", pki::makeAuthority("Elsewhere")))), Chain::noChain);
    EXPECT_EQ(own->getValidators()[0].log.back().find("[Error=]0"), ZVTString::npos) << "a subject cannot write log entries";
}

TEST_F(Validation, AnIdleManagerKeepsItsOwnValidatorsOnlyForWhatTheyTell) {
    const ZVTVALManager ofContext({validator});
    const auto own = ofContext.create();
    const auto isShared = [&] { return &std::as_const(*own).getValidators() == &ofContext.getValidators(); };
    EXPECT_TRUE(isShared());

    EXPECT_NE(own->validate(ours(leaf)), 0);  // its issuer is missing
    own->shrink();
    EXPECT_FALSE(own->getValidators()[0].validationFailSubject.empty());
    EXPECT_FALSE(ofContext.getValidators()[0].hasFindings());

    own->reset();
    own->getValidators()[0].undeterminedStaples = list({leaf});
    own->shrink();
    EXPECT_TRUE(own->hasStaples());

    own->reset();
    own->shrink();
    EXPECT_TRUE(isShared());
}

TEST_F(Validation, BuildsChains) {
    const ZVTASNCertificateContainer helpers = list({middle});
    ZVTVALManager manager({validator});
    ZVTASNCertificateContainer chain;
    ASSERT_EQ(manager.buildChain(ours(leaf), chain, &helpers), 0);
    EXPECT_EQ(chain, list({root, middle, leaf})) << "the anchor first";
    ASSERT_EQ(manager.buildChain(ours(root), chain), 0);
    EXPECT_EQ(chain, list({root}));
    EXPECT_EQ(manager.buildChain(ours(leaf), chain), Chain::noChain);

    const pki::Identity old = pki::makeLeaf("a", middle, {.fromDays = -9, .toDays = -1, .extensions = {{"1.2.3.4", "critical,DER:0500"}}});
    EXPECT_EQ(manager.buildChain(ours(old), chain, &helpers), 0) << "dates and critical extensions are not checked here";
    EXPECT_EQ(manager.buildChain(ours(pki::makeLeaf("a", middle, {.breakSignature = true})), chain, &helpers), Chain::badSignature);
}

// A renewed authority keeps its name and key. The chain must not contain the old certificate, because its dates would count as the issuer's.
TEST_F(Validation, ChainsTakeTheRenewedAuthority) {
    const pki::Identity old = pki::makeAuthority("Root", {.fromDays = -20, .toDays = -1, .existingKey = root.key});
    ZVTValidator both;
    both.trustPoints = std::make_shared<const ZVTASNCertificateContainer>(list({old, root}));
    const pki::Identity own = pki::makeLeaf("a", root);
    ZVTASNCertificateContainer chain;
    EXPECT_EQ(ZVTVALManager({both}).validate(ours(own)), 0);
    ASSERT_EQ(ZVTVALManager({both}).buildChain(ours(own), chain), 0);
    EXPECT_EQ(chain, list({root, own}));
}

TEST_F(Validation, AnOwnChainIsTheOneThatLastsLongest) {
    const pki::Identity other = pki::makeAuthority("Other"), own = pki::makeLeaf("a", root, {.toDays = 300});
    const auto again = [&](int fromDays, int toDays, const pki::Identity* issuer = nullptr) {
        return pki::makeAuthority("Root", {.fromDays = fromDays, .toDays = toDays, .existingKey = root.key}, issuer);
    };
    const pki::Identity ended = again(-20, -1), old = again(-20, 10), renewed = again(-1, 400), late = again(-1, 500), future = again(5, 400),
                        crossed = again(-1, 400, &other);
    const struct {
        const char* what;
        std::vector<pki::Identity> anchors, others, chain;
    } rows[] = {
        {"a renewed root behind the old one", {old, renewed}, {}, {renewed, own}},
        {"a renewed root that is not valid yet", {old, future}, {}, {old, own}},
        {"two roots that outlast the certificate", {renewed, late}, {}, {renewed, own}},
        {"an expired root before a cross-signed path", {ended, other}, {crossed}, {other, crossed, own}},
        {"a root that ends soon before a cross-signed path", {old, other}, {crossed}, {other, crossed, own}},
        {"an expired root, and no other anchor", {ended}, {crossed}, {ended, own}},
    };
    for (const auto& row : rows) {
        ZVTValidator with;
        with.trustPoints = std::make_shared<const ZVTASNCertificateContainer>(list(row.anchors));
        with.intermediates = std::make_shared<const ZVTASNCertificateContainer>(list(row.others));
        ZVTASNCertificateContainer chain;
        EXPECT_EQ(ZVTVALManager({with}).buildOwnChain(ours(own), chain), 0) << row.what;
        EXPECT_EQ(chain, list(row.chain)) << row.what;
    }
}

// A cross-signed issuer leads to another anchor, which some peers do not trust. So the chain keeps its anchor if a renewed issuer lasts long enough.
TEST_F(Validation, AnOwnChainKeepsItsAnchorWhereThatLasts) {
    const pki::Identity other = pki::makeAuthority("Other"), issuer = pki::makeAuthority("Issuer", {.toDays = 100}, &root),
                        own = pki::makeLeaf("a", issuer, {.toDays = 300});
    const auto again = [&](int toDays, const pki::Identity& by) {
        return pki::makeAuthority("Issuer", {.toDays = toDays, .existingKey = issuer.key}, &by);
    };
    const pki::Identity crossed = again(500, other), renewed = again(400, root), prolonged = again(200, root);
    const struct {
        const char* what;
        std::vector<pki::Identity> issuers, chain;
    } rows[] = {
        {"cross-signed, then renewed", {issuer, crossed, renewed}, {root, renewed, own}},
        {"renewed, then cross-signed", {issuer, renewed, crossed}, {root, renewed, own}},
        {"renewed for too short a time", {issuer, crossed, prolonged}, {other, crossed, own}},
    };
    for (const auto& row : rows) {
        ZVTValidator with;
        with.trustPoints = std::make_shared<const ZVTASNCertificateContainer>(list({root, other}));
        with.intermediates = std::make_shared<const ZVTASNCertificateContainer>(list(row.issuers));
        ZVTASNCertificateContainer chain;
        EXPECT_EQ(ZVTVALManager({with}).buildOwnChain(ours(own), chain), 0) << row.what;
        EXPECT_EQ(chain, list(row.chain)) << row.what;
    }
}

TEST_F(Validation, Revocation) {
    const ZVTASNCertificateContainer helpers = list({middle});
    validator.responders = deadResponder();
    ZVTVALManager manager({validator});
    ZVTValidator& state = manager.getValidators()[0];
    EXPECT_EQ(manager.validate(ours(leaf), &helpers), Chain::revocationUndetermined);
    EXPECT_TRUE(state.unknownRevocation);
    EXPECT_EQ(state.unknownRevocationSubject, "CN=Middle");
    EXPECT_EQ(state.unknownRevocationSubjectNoAIA, "CN=Middle");
    EXPECT_EQ(state.log.back(), "[Error=]" + ZVTUtility::getErrorString(Chain::revocationUndetermined) + "[Info=]undetermined[Subject=]CN=Middle[");

    state.KnownOCSPRevocationResponses = list({middle});
    EXPECT_EQ(manager.validate(ours(leaf), &helpers), Chain::revocationUndetermined);
    EXPECT_EQ(state.unknownRevocationSubject, "CN=localhost");
    state.KnownOCSPRevocationResponses = list({leaf, middle});
    EXPECT_EQ(manager.validate(ours(leaf), &helpers), 0);
    EXPECT_FALSE(state.unknownRevocation);
    EXPECT_EQ(manager.validate(ours(pki::makeLeaf("other", middle)), &helpers), Chain::revocationUndetermined)
        << "a staple says nothing about other certificates";

    state.lists = answering(Chain::revoked);
    EXPECT_EQ(manager.validate(ours(leaf), &helpers), Chain::revoked) << "a good staple does not overrule a revocation list";

    state.responders = nullptr;
    state.lists = answering(Chain::noListSource);
    manager.reset();
    EXPECT_EQ(manager.validate(ours(leaf), &helpers), Chain::noListSource);
    EXPECT_EQ(manager.validate(ours(root)), 0) << "the revocation of an anchor is not checked";
}

TEST_F(Validation, AVerdictEndsWithTheFirstThingItRestsOn) {
    const pki::Identity brief = pki::makeAuthority("Brief", {.toDays = 2}, &root), below = pki::makeLeaf("below", brief);
    const ZVTASNCertificateContainer helpers = list({brief});
    const std::int64_t endOfBrief = ours(brief).notAfter().getSeconds();
    const auto life = [&] {
        ZVTVALManager manager({validator});
        (void)manager.validate(ours(below), &helpers);
        return manager.getVerdictLife().isAboutTheChain ? manager.getVerdictLife().until : -1;
    };
    EXPECT_EQ(life(), endOfBrief);
    validator.responders = answering(0, endOfBrief - 10);
    EXPECT_EQ(life(), endOfBrief - 10);
    validator.lists = answering(Chain::revoked, endOfBrief - 20);
    EXPECT_EQ(life(), endOfBrief - 20);
    validator.lists = answering(Chain::noListSource);
    EXPECT_EQ(life(), -1);
    validator.lists = nullptr;
    validator.KnownOCSPRevocationResponses = list({below});
    EXPECT_EQ(life(), -1);
}

TEST_F(Validation, StapledAnswers) {
    const pki::Identity responder = pki::makeLeaf("OCSP", middle, {.extensions = {{"extendedKeyUsage", "OCSPSigning"}}});
    const pki::Identity impostor = pki::makeLeaf("OCSP", middle), stranger = pki::makeAuthority("Stranger"), other = pki::makeLeaf("other", middle);
    using pki::Revocation;
    struct {
        const char* what;
        int status;
        pki::Answer answer;
    } const rows[] = {
        {"good", 0, {}},
        {"by SHA-256", 0, {.hash = "SHA256"}},
        {"revoked", Chain::revoked, {.status = Revocation::revoked}},
        {"unknown", Chain::revocationUndetermined, {.status = Revocation::unknown}},
        {"good, and revoked", Chain::revoked, {.further = Revocation::revoked}},
        {"revoked, and good", Chain::revoked, {.status = Revocation::revoked, .further = Revocation::good}},
        {"good but old", Chain::ocspOldButGood, {.fromDays = -9, .toDays = -2}},
        {"revoked but old", Chain::ocspOldButRevoked, {.status = Revocation::revoked, .fromDays = -9, .toDays = -2}},
        {"without an end", 0, {.fromDays = -6, .namesEnd = false}},
        {"without an end, and more than a week old", Chain::revocationUndetermined, {.fromDays = -8, .namesEnd = false}},
        {"more than a week old, with an end", 0, {.fromDays = -8}},
        {"revoked long ago, without an end", Chain::revoked, {.status = Revocation::revoked, .fromDays = -99, .namesEnd = false}},
        {"signed by a responder", 0, {.signer = &responder}},
        {"signed by a certificate without that purpose", Chain::badSignature, {.signer = &impostor}},
        {"signed by a stranger", Chain::badSignature, {.signer = &stranger}},
    };
    const auto check = [&](const std::string& der, const ZVTASNx509Extensions* sent = nullptr) {
        ZVTASNOcspResponse response;
        ZVTASNUtility::setDEREncoding(response, text(der));
        return response.getAnswer(ours(leaf), ours(middle), sent, false).status;
    };
    for (const auto& row : rows)
        EXPECT_EQ(check(pki::ocspResponse(leaf, middle, row.answer)), row.status) << row.what;
    EXPECT_EQ(check(pki::ocspResponse(other, middle)), Chain::ocspNotAnswered) << "the response is about another certificate";
    EXPECT_EQ(check(std::string("\x30\x03\x0A\x01\x06", 5)), Chain::revocationUndetermined) << "the responder has refused to answer";
    {
        const std::unique_ptr<OSSL_LIB_CTX, decltype(&OSSL_LIB_CTX_free)> bare(OSSL_LIB_CTX_new(), OSSL_LIB_CTX_free);
        const std::unique_ptr<OSSL_PROVIDER, decltype(&OSSL_PROVIDER_unload)> base(OSSL_PROVIDER_load(bare.get(), "base"), OSSL_PROVIDER_unload);
        ASSERT_TRUE(base);
        const std::string delegated = pki::ocspResponse(leaf, middle, {.signer = &responder});
        OSSL_LIB_CTX* const usual = OSSL_LIB_CTX_set0_default(bare.get());
        EXPECT_EQ(check(delegated), 0) << "openssl.cnf may leave libcrypto's default context without digests";
        EXPECT_EQ(OSSL_LIB_CTX_set0_default(usual), bare.get());
    }

    // A change of any byte makes the response invalid.
    const std::string good = pki::ocspResponse(leaf, middle);
    for (std::size_t at = 0; at < good.size(); ++at) {
        std::string damaged = good;
        damaged[at] = static_cast<char>(damaged[at] ^ 1);
        int status = 0;
        const int thrown = errorOf([&] { return status = check(damaged); });
        ASSERT_NE(thrown != 0 ? thrown : status, 0) << at;
    }

    // A response is valid no longer than the certificate that signed it.
    const pki::Identity brief = pki::makeLeaf("OCSP", middle, {.toDays = 2, .extensions = {{"extendedKeyUsage", "OCSPSigning"}}});
    const auto getEnd = [&](const pki::Answer& answer) {
        ZVTASNOcspResponse response;
        ZVTASNUtility::setDEREncoding(response, text(pki::ocspResponse(leaf, middle, answer)));
        return response.getAnswer(ours(leaf), ours(middle), nullptr, false).until;
    };
    EXPECT_EQ(getEnd({.signer = &brief}), ours(brief).notAfter().getSeconds());
    EXPECT_GT(getEnd({.signer = &responder}), ours(brief).notAfter().getSeconds());
    EXPECT_GT(getEnd({}), ours(brief).notAfter().getSeconds());

    ZVTASNOcspRequest request;
    EXPECT_EQ(request.generateRequestExtensions().get_child_count(), 0u);
    request.generateNonce = true;
    const ZVTASNx509Extensions sent = request.generateRequestExtensions();
    const ZVTASNCBuffer nonce = sent.begin()->extnValue;
    EXPECT_EQ(nonce.getLength(), 10u);
    EXPECT_EQ(check(pki::ocspResponse(leaf, middle), &sent), 0) << "responses that were made in advance have no nonce";
    EXPECT_EQ(check(pki::ocspResponse(leaf, middle, {.nonce = ZVTString(nonce.sub(2, 8))}), &sent), 0);
    EXPECT_EQ(check(pki::ocspResponse(leaf, middle, {.nonce = "12345678"}), &sent), Chain::ocspWrongNonce);
}
}  // namespace
