// How the initialisation of an environment treats drivers, tokens and PINs.

#include <p11-kit/pkcs11.h>

#include <fstream>

#include "peers/tokens/token.h"

namespace {

// Initialises environments against drivers, tokens and PINs in many states, and checks the codes
// and the number of logins. codeOfInit() opens, sets up, initialises and closes one environment,
// while tests that need a living server build an Environment and use serve(). OwnSession plays an
// application that uses the same driver and shares its login state with the library. It has to be
// declared before the environments, so that it is destroyed after them.
class TokenSetup : public TokenTest {
protected:
    // Tries twice, as an application may, and returns the first code.
    int codeOfInit(const Settings& settings) const {
        void* handle = nullptr;
        EXPECT_OK(zvt_environment_open(&handle));
        for (const Setting& setting : Settings{{ZVT_KEYRING_DATA, authority.trust}} + settings)
            EXPECT_OK(setting.apply(handle));
        const int code = zvt_environment_init(handle);
        if (code != 0) {
            // The second try must fail too, though its code may differ. Tests that count logins
            // rely on it: a wrong PIN must not be sent again here.
            EXPECT_NE(zvt_environment_init(handle), 0);
        }
        EXPECT_OK(zvt_environment_close(&handle));
        return code;
    }
    // The setting comes after those of loggedIn(), so it replaces the value that they gave for the
    // same attribute.
    int codeWith(int id, const std::string& text) const { return codeOfInit(loggedIn() + Settings{{id, text}}); }
    int serve(const Environment& server) const { return connect(Environment(ZVT_CLIENT_SESSION, authority.trust, speak(TLS13)), server).second; }

    // The application uses the driver too, from before the first environment until after the last.
    struct OwnSession {
        CK_FUNCTION_LIST* driver = nullptr;
        CK_SESSION_HANDLE handle = CK_INVALID_HANDLE;

        OwnSession() {
            CK_SLOT_ID slot = 0;
            // There is room for one slot. If more slots held a token, C_GetSlotList would return
            // CKR_BUFFER_TOO_SMALL and the check would fail.
            CK_ULONG room = 1;
            EXPECT_EQ(reinterpret_cast<CK_C_GetFunctionList>(driverFunction("C_GetFunctionList"))(&driver), CKR_OK);
            // The result is ignored, as a driver that is not initialised answers with an error.
            // Without this call, C_Initialize could report that it was initialised already.
            driver->C_Finalize(nullptr);  // the library never does, so it may still be initialised
            EXPECT_EQ(driver->C_Initialize(nullptr), CKR_OK);
            EXPECT_EQ(driver->C_GetSlotList(CK_TRUE, &slot, &room), CKR_OK);
            EXPECT_EQ(driver->C_OpenSession(slot, CKF_SERIAL_SESSION, nullptr, nullptr, &handle), CKR_OK);
        }
        ~OwnSession() { EXPECT_EQ(driver->C_Finalize(nullptr), CKR_OK) << "the library has finalised the driver"; }
    };
};

TEST_F(TokenSetup, eachTroubleHasItsCode) {
    EXPECT_EQ(codeWith(ZVT_PKCS11_DRIVER_PATH, "/no/such/driver.so"), ZVT_ERROR_PKCS11_LIBRARY_NOTLOADED);
    // This library can be loaded, but it has no C_GetFunctionList, so it fails one step later than
    // a missing file.
    EXPECT_EQ(codeWith(ZVT_PKCS11_DRIVER_PATH, "libz.so.1"), ZVT_ERROR_PKCS11_LIBRARY_NOTLOADED);
    // The beginning of a label is not enough, although "tok" starts with "to".
    EXPECT_EQ(codeWith(ZVT_PKCS11_TOKEN_LABEL, "to"), ZVT_ERROR_PKCS11_TOKEN_LABELMISMATH);
    front->tokenIsAway = true;
    EXPECT_EQ(codeOfInit(loggedIn()), ZVT_ERROR_PKCS11_TOKEN_LABELMISMATH);
    front->noSlots = true;
    EXPECT_EQ(codeOfInit(loggedIn()), ZVT_ERROR_PKCS11_TOKEN_NOTPRESENT);
    // There is still no slot, but these settings name no token, so none is missed.
    EXPECT_OK(codeOfInit(driverOnly()));
}

TEST_F(TokenSetup, aWrongPinCostsOneTryAndNoPinNone) {
    EXPECT_EQ(codeWith(ZVT_PKCS11_TOKEN_PWD, "not the PIN"), ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD);
    EXPECT_EQ(codeOfInit(driverOnly() + Settings{{ZVT_PKCS11_TOKEN_LABEL, "tok"}}), ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD);
    // Four calls of zvt_environment_init() have led to one login: the second try with the wrong
    // PIN sent nothing, nor did the two without a PIN.
    EXPECT_EQ(front->logins, 1);
}

TEST_F(TokenSetup, environmentsShareADriverButNotTheirLogin) {
    auto first = std::make_unique<Environment>(ZVT_SERVER_SESSION, authority.trust, loggedIn());
    // The token is logged in through first, but that must not let an environment with a wrong PIN
    // pass.
    EXPECT_EQ(codeWith(ZVT_PKCS11_TOKEN_PWD, "not the PIN"), ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD);
    {
        const Environment second(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + speak(TLS13));
        // The server has to keep its login when the environment that logged in before it is
        // closed.
        first.reset();
        EXPECT_OK(serve(second));
    }
    EXPECT_EQ(front->finalisations, 0);
}

TEST_F(TokenSetup, theApplicationKeepsADriverThatItHasInitialised) {
    // The check is in the destructor, which runs after codeOfInit() has closed its environment.
    const OwnSession own;
    EXPECT_OK(codeOfInit(loggedIn()));
}

TEST_F(TokenSetup, aPinThatTheTokenDidNotNeedAtFirstServesWhenItIsBack) {
    const OwnSession own;
    std::string pin = SoftToken::pin;
    // The application has logged in itself, so the token needs no PIN when the environments below
    // are made, and the wrong one of unchecked goes unnoticed.
    ASSERT_EQ(own.driver->C_Login(own.handle, CKU_USER, reinterpret_cast<CK_BYTE*>(pin.data()), pin.size()), CKR_OK);
    const Environment unchecked(ZVT_SERVER_SESSION, authority.trust, loggedIn() + Settings{{ZVT_PKCS11_TOKEN_PWD, "not the PIN"}});
    const Environment server(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + speak(TLS13));
    pullToken();
    front->tokenIsAway = false;
    // The absence has ended the login. Now a PIN is needed, and the wrong one that came first must
    // not stand in the way of the right one.
    EXPECT_OK(serve(server));
    EXPECT_EQ(codeWith(ZVT_PKCS11_TOKEN_PWD, "not the PIN"), ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD);
}

// Drivers reuse the handles of closed sessions. So before the library sends the PIN, it must check which token is in the slot now.
TEST_F(TokenSetup, anotherTokenInTheSlotIsNotSentThePin) {
    const OwnSession own;
    const Environment server(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + speak(TLS13));
    // A logout ends the login of all sessions of the process but leaves them open. So the next
    // signature needs the PIN again, just when the slot shows another serial number.
    ASSERT_EQ(own.driver->C_Logout(own.handle), CKR_OK);
    front->showsOtherSerial = true;
    front->logins = 0;
    EXPECT_EQ(serve(server), ZVT_ERROR_PKCS11_TOKEN_NOTPRESENT);
    EXPECT_EQ(front->logins, 0);
    front->showsOtherSerial = false;
    EXPECT_OK(serve(server));
}

TEST_F(TokenSetup, rootsOnTheTokenAreTrustedAsTheSettingSays) {
    const SoftToken& token = SoftToken::get();
    for (const pki::Identity* root : {&token.marked, &token.unmarked}) {
        const Environment server(ZVT_SERVER_SESSION, pki::keyring({{pki::makeLeaf("localhost", *root), "own"}}, {*root}), speak(TLS13));
        for (const bool onlyTrusted : {false, true}) {
            // The client's own key store does not hold this root, so trust in it can come only
            // from the token.
            const Environment client(ZVT_CLIENT_SESSION, authority.trust,
                                     loggedIn() + speak(TLS13) + Settings{{ZVT_PKCS11_ONLY_TRUSTED, onlyTrusted}});
            // Of the four cases, only the unmarked root with onlyTrusted set must fail.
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
    // Shows that the trace did record the work with the token. In an empty file, the search for
    // the PIN would prove nothing.
    EXPECT_NE(trace.find("p11 key - tok:rsa"), std::string::npos);
    EXPECT_EQ(trace.find(SoftToken::pin), std::string::npos);
}

}  // namespace
