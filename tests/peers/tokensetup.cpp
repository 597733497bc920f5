// What the initialisation of an environment makes of drivers, tokens and PINs.

#include <p11-kit/pkcs11.h>

#include <fstream>

#include "peers/token.h"

namespace {

class TokenSetup : public TokenTest {
protected:
    // Tries twice, as an application may, and answers the first code.
    int codeOfInit(const Settings& settings) const {
        // This uses the plain C calls because the tests need the code of an initialisation that
        // fails. The second attempt must fail as well: a failed one may not leave an environment
        // that then passes as ready.
        void* handle = nullptr;
        EXPECT_OK(zvt_environment_open(&handle));
        for (const Setting& setting : Settings{{ZVT_KEYRING_DATA, authority.trust}} + settings)
            EXPECT_OK(setting.apply(handle));
        const int code = zvt_environment_init(handle);
        if (code != 0) {
            EXPECT_NE(zvt_environment_init(handle), 0);
        }
        EXPECT_OK(zvt_environment_close(&handle));
        return code;
    }
    // The extra setting is applied last. With the label "to", for example, the environment first
    // gets "tok" and then "to".
    int codeWith(int id, const std::string& text) const { return codeOfInit(loggedIn() + Settings{{id, text}}); }
};

TEST_F(TokenSetup, eachTroubleHasItsCode) {
    EXPECT_EQ(codeWith(ZVT_PKCS11_DRIVER_PATH, "/no/such/driver.so"), ZVT_ERROR_PKCS11_LIBRARY_NOTLOADED);
    // This library can be loaded, but it has no PKCS #11 functions. It gives the same code as a
    // missing file.
    EXPECT_EQ(codeWith(ZVT_PKCS11_DRIVER_PATH, "libz.so.1"), ZVT_ERROR_PKCS11_LIBRARY_NOTLOADED);
    // The beginning of a label is not enough for a match.
    EXPECT_EQ(codeWith(ZVT_PKCS11_TOKEN_LABEL, "to"), ZVT_ERROR_PKCS11_TOKEN_LABELMISMATH);
    front->tokenIsAway = true;
    EXPECT_EQ(codeOfInit(loggedIn()), ZVT_ERROR_PKCS11_TOKEN_LABELMISMATH);
    front->noSlots = true;
    EXPECT_EQ(codeOfInit(loggedIn()), ZVT_ERROR_PKCS11_TOKEN_NOTPRESENT);
    // The driver still reports no slots here, but without a label or PIN that is no error.
    EXPECT_OK(codeOfInit(driverOnly()));
}

TEST_F(TokenSetup, aWrongPinCostsOneTryAndNoPinNone) {
    EXPECT_EQ(codeWith(ZVT_PKCS11_TOKEN_PWD, "not the PIN"), ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD);
    EXPECT_EQ(codeOfInit(driverOnly() + Settings{{ZVT_PKCS11_TOKEN_LABEL, "tok"}}), ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD);
    // Each call of codeOfInit initialises twice, yet one login is counted for all four attempts.
    // So a repeated attempt does not send the wrong PIN again, which could lock a real token.
    EXPECT_EQ(front->logins, 1);
}

TEST_F(TokenSetup, environmentsShareADriverButNotTheirLogin) {
    auto first = std::make_unique<Environment>(ZVT_SERVER_SESSION, authority.trust, loggedIn());
    EXPECT_EQ(codeWith(ZVT_PKCS11_TOKEN_PWD, "not the PIN"), ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD);
    {
        const Environment second(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + speak(TLS13));
        // The second environment must keep the driver alive after the first has gone. Only the end
        // of the last one finalises it.
        first.reset();
        EXPECT_EQ(connect(Environment(ZVT_CLIENT_SESSION, authority.trust, speak(TLS13)), second), std::pair(0, 0));
        EXPECT_EQ(front->finalisations, 0);
    }
    EXPECT_EQ(front->finalisations, 1);
}

TEST_F(TokenSetup, theApplicationKeepsADriverThatItHasInitialised) {
    CK_FUNCTION_LIST* driver = nullptr;
    ASSERT_EQ(reinterpret_cast<CK_C_GetFunctionList>(driverFunction("C_GetFunctionList"))(&driver), CKR_OK);
    ASSERT_EQ(driver->C_Initialize(nullptr), CKR_OK);
    EXPECT_OK(codeOfInit(loggedIn()));
    // CKR_OK shows that the library has not finalised the driver; otherwise the answer would be
    // CKR_CRYPTOKI_NOT_INITIALIZED.
    EXPECT_EQ(driver->C_Finalize(nullptr), CKR_OK);
}

TEST_F(TokenSetup, rootsOnTheTokenAreTrustedAsTheSettingSays) {
    const SoftToken& token = SoftToken::get();
    for (const pki::Identity* root : {&token.marked, &token.unmarked}) {
        const Environment server(ZVT_SERVER_SESSION, pki::keyring({{pki::makeLeaf("localhost", *root), "own"}}, {*root}), speak(TLS13));
        for (const bool onlyTrusted : {false, true}) {
            const Environment client(ZVT_CLIENT_SESSION, authority.trust,
                                     loggedIn() + speak(TLS13) + Settings{{ZVT_PKCS11_ONLY_TRUSTED, onlyTrusted}});
            // Three of the four combinations connect. Only the unmarked root fails, and only if
            // the setting demands trusted ones.
            EXPECT_EQ(connect(client, server).first == 0, !onlyTrusted || root == &token.marked);
        }
    }
}

TEST_F(TokenSetup, thePinIsInNoTrace) {
    const pki::Folder folder;
    zvt_start_trace(folder.path("trace").c_str(), ~0U, ~0U);
    EXPECT_OK(codeOfInit(loggedIn()));
    zvt_stop_trace();
    std::ifstream file(folder.path("trace"));
    const std::string trace(std::istreambuf_iterator<char>(file), {});
    // Shows that the trace did record the token. Otherwise an empty file would pass the next
    // check.
    EXPECT_NE(trace.find("p11 key - tok:rsa"), std::string::npos);
    EXPECT_EQ(trace.find(SoftToken::pin), std::string::npos);
}

}  // namespace
