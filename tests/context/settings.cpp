// Settings that shape the context: providers, revocation, validators, callbacks.

#include <cstdlib>

#include "context/agents.h"
#include "place.h"
#include "state/environment/chains.h"
#include "state/environment/keys.h"
#include "state/environment/revocation.h"

namespace {

const pki::Identity& root() {
    static const pki::Identity identity = pki::makeAuthority("Test Root");
    return identity;
}
// The keyring is made once and shared, since the tests that use it need a trusted root but no key
// of their own.
const std::string& trustStore() {
    static const std::string store = pki::keyring({}, {root()});
    return store;
}

bool hasRightsOfItsOwn = false;  // whether this program has rights that its user lacks

// One row of a table: a change to a fresh environment and the code expected from it. The change is
// a plain function pointer, so its lambda captures nothing and the tables can be constexpr.
struct Setting {
    const char* what;
    void (*change)(EnvironmentHandle&);
    int result;
};

TEST(ContextSettings, WhatIsNotThereIsRefused) {
    constexpr Setting cases[] = {
        {"token driver", [](EnvironmentHandle& e) { e.keys->pkcs11DriverPath = "driver.so"; }, ZVTError::driverNotLoaded},
        {"BSAFE", [](EnvironmentHandle& e) { e.keys->baseCryptoLibrary = ZVT_BASE_CRYPTO_RSA; }, ZVTError::notSupported},
        {"LDAP version",
         [](EnvironmentHandle& e) {
             e.revocation->ldapServers.current().server = "127.0.0.1";
             e.revocation->ldapServers.current().version = 4;
         },
         ZVTError::badArgument},
        {"LDAP required",
         [](EnvironmentHandle& e) {
             e.revocation->ldapServers.current().server = "127.0.0.1";
             e.revocation->ldapRequiredAtInit = ZVT_INIT_CRL_LDAP_REQUIRED_ON;
         },
         ZVTError::noDirectory},
        {"libcurl",
         [](EnvironmentHandle& e) {
             // The library is looked for only when something needs it. The same missing name fails
             // here, where OCSP is on, and does no harm in the row below that leaves OCSP off.
             e.revocation->ocspEnable = true;
             e.revocation->libcurlName = "missing.so";
         },
         ZVTError::libraryNotLoaded},
        {"libcurl that nothing needs", [](EnvironmentHandle& e) { e.revocation->libcurlName = "missing.so"; }, 0},
        {"LDAP driver that is none",
         [](EnvironmentHandle& e) {
             // zlib is a real library but has none of the LDAP functions, so finding and opening
             // the file is not enough to pass.
             e.revocation->ldapServers.current().server = "127.0.0.1";
             e.revocation->ldapServers.current().driverPath = "libz.so.1";
         },
         ZVTError::libraryNotLoaded},
        {"accelerator", [](EnvironmentHandle& e) { e.keys->ncipherAcceleratorMode = ZVT_ACCELERATOR_NCIPHER_NF_ON; }, 0},
    };
    for (const Setting& row : cases) {
        Place place(trustStore());
        // Set before the row's change, so that a row may still choose another port.
        place.environment->revocation->ldapServers.current().port = 1;  // no server listens there
        row.change(*place.environment);
        EXPECT_EQ(place.errorOfBuild(), row.result) << row.what;
    }
}

// Some environment variables make libcurl and libldap write files or load libraries. In a program with rights that its user lacks, this would happen
// with these rights. So the library does not load them there while such a variable is set.
TEST(ContextSettings, DriversTakeNoOrdersWithTheRightsOfOthers) {
    // Here the change makes the context need the driver. The result in these rows is not used, as
    // the expected code depends on the step below.
    constexpr Setting drivers[] = {
        {"libcurl", [](EnvironmentHandle& e) { e.revocation->ocspEnable = true; }, 0},
        {"LDAP driver", [](EnvironmentHandle& e) { e.revocation->ldapServers.current().server = "127.0.0.1"; }, 0},
    };
    // Each call makes a new environment and context, so no settings carry over from one step to
    // the next.
    const auto build = [](const Setting& driver) {
        Place place(trustStore());
        driver.change(*place.environment);
        return place.errorOfBuild();
    };
    for (const Setting& driver : drivers) {
        for (const char* const variable : {"SSLKEYLOGFILE", "SASL_PATH"}) {
            SCOPED_TRACE(driver.what + std::string(", ") + variable);
            // The first build must run without the variable, and the test removes it at the end,
            // which would lose a value that was set outside.
            ASSERT_EQ(std::getenv(variable), nullptr);
            // The four builds show that both conditions are needed: extra rights without the
            // variable pass, both together are refused, and the variable without extra rights
            // passes again.
            hasRightsOfItsOwn = true;
            EXPECT_EQ(build(driver), 0);
            // The builds may really load the libraries while the variable is set, so it names a
            // place where written data vanishes.
            setenv(variable, "/dev/null", 1);
            EXPECT_EQ(build(driver), ZVTError::libraryNotLoaded);
            hasRightsOfItsOwn = false;
            EXPECT_EQ(build(driver), 0);
            // The next round, with the other variable or driver, relies on finding the environment
            // as it was.
            unsetenv(variable);
        }
    }
}

TEST(ContextSettings, RevocationThatCannotBeAskedRefusesPeers) {
    constexpr Setting cases[] = {
        {"nothing asked", [](EnvironmentHandle&) {}, 0},
        {"LDAP", [](EnvironmentHandle& e) { e.revocation->ldapServers.current().server = "127.0.0.1"; }, ZVTError::Chain::noListSource},
        {"LDAP, second server without a name",
         [](EnvironmentHandle& e) {
             e.revocation->ldapServers.current().server = "127.0.0.1";
             // Makes another entry the current one and leaves it without a name. The first server
             // still counts, so the result is the same as with one server.
             e.revocation->ldapServers.setIndex(2);
         },
         ZVTError::Chain::noListSource},
        {"OCSP, and no responder named", [](EnvironmentHandle& e) { e.revocation->ocspEnable = true; }, 0},
        {"responder", [](EnvironmentHandle& e) { e.revocation->ocspUrl = "http://127.0.0.1:1"; }, ZVTError::Chain::revocationUndetermined},
        {"PKIX alone", [](EnvironmentHandle& e) { e.chains->pkixCertValidationMode = true; }, 0},
        {"extended key usage", [](EnvironmentHandle& e) { e.chains->validateExtendedKeyUsage = true; }, ZVTError::Chain::wrongExtendedKeyUsage},
    };
    // The certificate is limited to clientAuth. This matters just for the last row, which switches
    // the check of that extension on.
    const pki::Identity peer = pki::makeLeaf("peer", root(), {.extensions = {{"extendedKeyUsage", "clientAuth"}}});
    for (const Setting& row : cases) {
        Place place(trustStore());
        place.environment->revocation->ldapServers.current().port = 1;  // no server listens there
        row.change(*place.environment);
        // The build itself succeeds in all rows. The trouble shows when a peer is checked, as a
        // validation status.
        EXPECT_EQ(place.build().valManager->create()->validate(toCertificate(peer)), row.result) << row.what;
    }
}

TEST(ContextSettings, AcceleratorsThatFailAreSwitchedOff) {
    // A mode that turns to OFF was tried and failed, while ON means that it was left alone. A
    // server tries even a defaulted accelerator, and a client tries one that was set explicitly.
    struct {
        std::uint32_t sessionType;
        bool defaulted;
        std::uint32_t mode;
    } constexpr cases[] = {
        {ZVT_CLIENT_SESSION, true, ZVT_ACCELERATOR_RAINBOW_CS_ON},  // clients do not try an accelerator that the application has not asked for
        {ZVT_CLIENT_SESSION, false, ZVT_ACCELERATOR_RAINBOW_CS_OFF},
        {ZVT_SERVER_SESSION, true, ZVT_ACCELERATOR_RAINBOW_CS_OFF},
    };
    for (const auto& row : cases) {
        Place place(trustStore());
        place.environment->connectionSettings.sessionType = row.sessionType;
        place.environment->keys->rainbowAcceleratorMode = ZVT_ACCELERATOR_RAINBOW_CS_ON;
        place.environment->keys->rainbowAcceleratorModeDefaulted = row.defaulted;
        place.build();
        EXPECT_EQ(place.environment->keys->rainbowAcceleratorMode, row.mode);
    }
}

TEST(ContextSettings, InitialPolicyReachesEveryValidator) {
    // The policy set below refers to this authority by its name, and the certificate supplies the
    // policy number.
    const pki::Identity policy = pki::makeAuthority("Policy", {.extensions = {{"certificatePolicies", "1.2.3.4"}}});
    Place place(pki::keyring({}, {policy}));
    place.environment->chains->userInitialPolicySet = "Policy";
    for (const bool enabled : {false, true}) {
        // The name stays set in both rounds, so this switch alone decides whether validators get a
        // policy. The context is built anew each time to pick it up.
        place.environment->chains->userInitialPolicySetEnabled = enabled;
        for (const ZVTValidator& validator : place.build().valManager->getValidators())
            EXPECT_EQ(!validator.initialPolicy.empty(), enabled);
    }
}

TEST(ContextSettings, SelfTestPasses) {
    Place place(trustStore());
    EXPECT_NO_THROW(place.build().selftestKRY());
}

TEST(ContextAgents, LDAPCallbackSeesItsServer) {
    EnvironmentHandle environment;
    // The agent is given the name and port that the callback must find in its record.
    ZVTLDAPInitCallBackAgent agent(environment, "second", 636);

    environment.revocation->ldapInitCallback = [](void* env, LdapInitRecord* record, int* size) {
        // The callback answers 7 only if the server index, the record size, the name and the port
        // all fit. Getting 7 back thus proves the arguments and also that the agent hands on the
        // callback's own answer.
        const bool complete = static_cast<EnvironmentHandle*>(env)->revocation->ldapServers.getIndex() == 1 && *size == int{sizeof *record};
        return complete && record->server == ZVTString("second") && record->port == 636 ? 7 : 0;
    };
    EXPECT_EQ(agent(), 7);
    // The exception must not leave the agent: the caller gets an error code instead.
    environment.revocation->ldapInitCallback = [](void*, LdapInitRecord*, int*) -> int { throw 1; };
    EXPECT_EQ(agent(), ZVTError::callbackThrew);
}

TEST(ContextAgents, ProviderCallbacksAnswerOrAreCaught) {
    EnvironmentHandle environment;
    // The agent passes 0, so the answer is 1. The other callback throws, which has to come back as
    // callbackThrew.
    environment.keys->qorAttrSetCallback = [](int value) { return value + 1; };
    environment.keys->qorAttrGetCallback = [](int value) -> int { throw value; };
    ZVTQORSetCallBackAgent set(environment);
    EXPECT_EQ(set(), 1);
    EXPECT_EQ(ZVTQORGetCallBackAgent(environment)(), ZVTError::callbackThrew);
}

}  // namespace

// Replaces the C library's function, which hides all variables from a program with rights that its user lacks.
extern "C" char* secure_getenv(const char* name) noexcept {
    // Null is what the real function returns for a program with extra rights. Otherwise the plain
    // getenv answers, as calling secure_getenv here would lead straight back to this function.
    return hasRightsOfItsOwn ? nullptr : std::getenv(name);
}
