// Settings that shape the context: providers, revocation, validators, callbacks.

#include "context/agents.h"
#include "context/revocation.h"
#include "place.h"

namespace {

const pki::Identity& root() {
    static const pki::Identity identity = pki::makeAuthority("Test Root");
    return identity;
}
const std::string& trustStore() {
    static const std::string store = pki::keyring({}, {root()});
    return store;
}

struct Setting {
    const char* what;
    void (*change)(EnvironmentHandle&);
    int result;
};

TEST(ContextSettings, WhatIsNotThereIsRefused) {
    constexpr Setting cases[] = {
        {"token driver", [](EnvironmentHandle& e) { e.pkcs11DriverPath = "driver.so"; }, ZVTError::driverNotLoaded},
        {"BSAFE", [](EnvironmentHandle& e) { e.baseCryptoLibrary = ZVT_BASE_CRYPTO_RSA; }, ZVTError::notSupported},
        {"LDAP version",
         [](EnvironmentHandle& e) {
             e.ldapServers.current().server = "ldap.example";
             e.ldapServers.current().version = 4;
         },
         ZVTError::badArgument},
        {"LDAP required",
         [](EnvironmentHandle& e) {
             e.ldapServers.current().server = "ldap.example";
             e.ldapRequiredAtInit = ZVT_INIT_CRL_LDAP_REQUIRED_ON;
         },
         ZVTError::noDirectory},
        {"accelerator", [](EnvironmentHandle& e) { e.ncipherAcceleratorMode = ZVT_ACCELERATOR_NCIPHER_NF_ON; }, 0},
    };
    for (const Setting& row : cases) {
        Place place(trustStore());
        row.change(*place.environment);
        EXPECT_EQ(place.errorOfBuild(), row.result) << row.what;
    }
}

TEST(ContextSettings, RevocationThatCannotBeAskedRefusesPeers) {
    constexpr Setting cases[] = {
        {"nothing asked", [](EnvironmentHandle&) {}, 0},
        {"LDAP", [](EnvironmentHandle& e) { e.ldapServers.current().server = "ldap.example"; }, 575044},
        {"LDAP, second server without a name",
         [](EnvironmentHandle& e) {
             e.ldapServers.current().server = "ldap.example";
             e.ldapServers.setIndex(2);
         },
         575044},
        {"OCSP", [](EnvironmentHandle& e) { e.ocspEnable = true; }, 575061},
        {"responder", [](EnvironmentHandle& e) { e.ocspUrl = "http://ocsp.example"; }, 575061},
        {"PKIX alone", [](EnvironmentHandle& e) { e.pkixCertValidationMode = true; }, 0},
        {"extended key usage", [](EnvironmentHandle& e) { e.validateExtendedKeyUsage = true; }, 575062},
    };
    const pki::Identity peer = pki::makeLeaf("peer", root(), {.extensions = {{"extendedKeyUsage", "clientAuth"}}});
    for (const Setting& row : cases) {
        Place place(trustStore());
        row.change(*place.environment);
        EXPECT_EQ(place.build().valManager->create()->validate(toCertificate(peer)), row.result) << row.what;
    }
}

TEST(ContextSettings, AcceleratorsThatFailAreSwitchedOff) {
    struct {
        std::uint32_t sessionType;
        bool defaulted;
        std::uint32_t mode;
    } constexpr cases[] = {
        {ZVT_CLIENT_SESSION, true, ZVT_ACCELERATOR_RAINBOW_CS_ON},  // not even tried
        {ZVT_CLIENT_SESSION, false, ZVT_ACCELERATOR_RAINBOW_CS_OFF},
        {ZVT_SERVER_SESSION, true, ZVT_ACCELERATOR_RAINBOW_CS_OFF},
    };
    for (const auto& row : cases) {
        Place place(trustStore());
        place.environment->connectionSettings.sessionType = row.sessionType;
        place.environment->rainbowAcceleratorMode = ZVT_ACCELERATOR_RAINBOW_CS_ON;
        place.environment->rainbowAcceleratorModeDefaulted = row.defaulted;
        place.build();
        EXPECT_EQ(place.environment->rainbowAcceleratorMode, row.mode);
    }
}

TEST(ContextSettings, ClientsForRevocationDataKnowTheirSettings) {
    Place place(trustStore());
    place.environment->httpProxyServerName = "proxy";
    place.environment->httpProxyPort = 3128;
    const ZVTContext& context = place.build();
    EXPECT_EQ(context.ocspClient->getSettings().libraryName, ZVTHttpClient::noLibrary);
    EXPECT_EQ(context.ocspClient->getSettings().maxResponseSize, 20480);
    EXPECT_EQ(context.crlClient->getSettings().proxyHost, "proxy");
    EXPECT_EQ(errorOf([&] { context.crlClient->transfer("http://crl.example"); }), ZVTError::notSupported);

    place.environment->ocspUrl = "http://ocsp.example";
    EXPECT_EQ(place.build().ocspClient->getSettings().libraryName, "");
}

TEST(ContextSettings, InitialPolicyReachesEveryValidator) {
    const pki::Identity policy = pki::makeAuthority("Policy", {.extensions = {{"certificatePolicies", "1.2.3.4"}}});
    Place place(pki::keyring({}, {policy}));
    place.environment->userInitialPolicySet = "Policy";
    for (const bool enabled : {false, true}) {
        place.environment->userInitialPolicySetEnabled = enabled;
        for (const ZVTValidator& validator : place.build().valManager->getValidators())
            EXPECT_EQ(!validator.initialPolicy.empty(), enabled);
    }
}

TEST(ContextSettings, KeyThatSignsOCSPRequests) {
    Place place(pki::keyring({{pki::makeLeaf("signer", root(), {.key = pki::KeyKind::RSA}), "signer"}}, {root()}));
    place.environment->ocspRequestSigKeyLabel = "signer";
    place.build();
    ASSERT_TRUE(place.environment->ocspSigningKey);
    EXPECT_EQ(place.environment->ocspSigningKey->getAlgorithm(), ZVTKRYKey::RSA);
    EXPECT_TRUE(place.environment->ocspSigningAlgorithm->algorithm == "1.2.840.113549.1.1.5");
}

TEST(ContextSettings, SelfTestPasses) {
    Place place(trustStore());
    EXPECT_NO_THROW(place.build().selftestKRY());
}

// The server named last stands in the record, whichever one is opened.
TEST(ContextAgents, LDAPCallbackLeavesItsResults) {
    EnvironmentHandle environment;
    environment.ldapServers.current().server = "first";
    environment.ldapServers.setIndex(2);
    environment.ldapServers.current().server = "second";
    environment.ldapServers.current().port = 636;
    ZVTLDAPInitCallBackAgent agent(environment);

    environment.ldapInitCallback = [](void* env, LdapInitRecord* record, int* size) {
        record->result2 = 5;
        record->result1 = 9;
        const bool complete = static_cast<EnvironmentHandle*>(env)->ldapServers.getIndex() == 2 && *size == int{sizeof *record};
        return complete && record->server == ZVTString("second") && record->port == 636 ? 7 : 0;
    };
    EXPECT_EQ(agent(), 7);
    environment.ldapInitCallback = [](void*, LdapInitRecord*, int*) -> int { throw 1; };
    EXPECT_EQ(agent(), ZVTError::callbackThrew);  // and the results stay
    int second = 0;
    EXPECT_EQ(agent.getFirstResult(), 9);
    EXPECT_EQ(agent.getSecondResult(&second), 5);
    EXPECT_EQ(second, 5);
    EXPECT_EQ(agent.getStatus(), 7);
}

TEST(ContextAgents, ProviderCallbacksGetTheArgument) {
    EnvironmentHandle environment;
    environment.qorAttrSetCallback = [](int value) { return value + 1; };
    environment.qorAttrGetCallback = [](int value) -> int { throw value; };
    ZVTQORSetCallBackAgent set(environment);
    EXPECT_EQ(set(), 1);
    EXPECT_EQ(set(41), 42);
    EXPECT_EQ(set.getStatus(), 42);
    EXPECT_EQ(ZVTQORGetCallBackAgent(environment)(), ZVTError::callbackThrew);
}

}  // namespace
