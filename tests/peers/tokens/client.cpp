// A client whose user inserts a token, enters its PIN and chooses a key on it.

#include <cstring>
#include <set>

#include "peers/tokens/token.h"

namespace {

// Gives a client environment its key through callbacks for the token, the PIN and the key, and
// asks whether a server that demands a certificate accepts it. The callbacks are plain functions,
// so isServed() points the static user at its argument before it registers them; they read their
// script there and write down what they were shown. A test prepares front, runs isServed() and
// then compares that record and the number of logins. As user is shared, no two calls of
// isServed() may overlap.
class TokenClient : public TokenTest {
protected:
    struct User {
        int insertions = 1;
        std::vector<std::string> pins = {};   // what the user types, one at each prompt
        std::vector<std::string> found = {};  // the content of the buffer at each prompt
        // A multiset keeps duplicates, so a label that is offered twice makes the comparison with
        // allKeys fail.
        std::multiset<std::string> offered = {};
    };
    static inline User* user = nullptr;

    static int insertToken(void*) {
        // The count drops at each prompt. With the default of 1, the first prompt brings the token
        // and a second one returns 0, which declines.
        if (user->insertions-- <= 0)
            return 0;
        front->tokenIsAway = false;
        return ZVT_PKCS11_PROMPT_DONE;
    }
    static int typePin(const char* label, char* pin, void*) {
        EXPECT_STREQ(label, "tok");
        user->found.emplace_back(pin);
        // The prompt is recorded before this check. With no pins, the first prompt gives 1 > 0 and
        // is declined, but it still counts in found.
        if (user->found.size() > user->pins.size())
            return 0;
        const std::string& typed = user->pins[user->found.size() - 1];
        // The final zero is copied too if there is room. A PIN of ZVT_PKCS11_PIN_SIZE characters
        // needs one byte more, so it fills the buffer and leaves it without an end.
        std::memcpy(pin, typed.c_str(), std::min<std::size_t>(typed.size() + 1, ZVT_PKCS11_PIN_SIZE));
        return ZVT_PKCS11_PROMPT_DONE;
    }
    static int chooseKey(void* soc) {
        void* list = nullptr;
        zvt_attribute_get_data(soc, ZVT_DATA_ACCEPTABLE_KEY_LABELS, &list);
        for (auto* entry = static_cast<ssl_strList*>(list); entry != nullptr; entry = entry->next)
            user->offered.insert(entry->text);
        return user->offered.empty() ? ZVT_ERROR_NO_CERTIFICATE : zvt_attribute_set_buffer(soc, ZVT_KEYRING_LABEL, "tok:client", 0);
    }

    // Whether a server that requires a certificate has accepted this user.
    bool isServed(User& who, const Version& version) const {
        user = &who;
        void* environment = nullptr;
        Pkcs11CallbackRecord prompts{insertToken, typePin};
        EXPECT_OK(zvt_environment_open(&environment));
        for (const Setting& setting :
             Settings{{ZVT_SESSION_TYPE, ZVT_CLIENT_SESSION}, {ZVT_KEYRING_DATA, authority.trust}} + driverOnly() + speak(version))
            EXPECT_OK(setting.apply(environment));
        EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_PKCS11_CALLBACK, &prompts));
        EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_CLIENT_CERT_CALLBACK, reinterpret_cast<void*>(chooseKey)));
        EXPECT_OK(zvt_environment_init(environment));

        OpensslServer server(version, {"-rev", "-Verify", "2", "-verify_return_error", "-CAfile", authority.rootFile});
        const int fd = connectTo(server.port());
        void* soc = nullptr;
        char answer = 0;
        int length = 0;
        EXPECT_OK(zvt_secure_soc_open(environment, &soc));
        EXPECT_OK(zvt_attribute_set_numeric_value(soc, ZVT_FD, fd));
        // In TLS 1.3, the client finishes its handshake before the server has judged the
        // certificate, so a good init proves nothing yet. Only the answer to a line does, and its
        // first byte is enough.
        const bool served =
            zvt_secure_soc_init(soc) == 0 && zvt_secure_soc_write(soc, "x\n", 2, &length) == 0 && zvt_secure_soc_read(soc, &answer, 1, &length) == 0;
        zvt_secure_soc_close(&soc);
        ::close(fd);
        EXPECT_OK(zvt_environment_close(&environment));
        return served;
    }

    const std::multiset<std::string>& allKeys = SoftToken::get().keys;
};

TEST_F(TokenClient, goesThroughBothPromptsWithAPinThatIsFirstWrong) {
    for (const Version* version : {&TLS10, &TLS12, &TLS13}) {
        front->tokenIsAway = true;
        front->logins = 0;
        User clumsy{.pins = {"wrong PIN", SoftToken::pin}};
        EXPECT_TRUE(isServed(clumsy, *version)) << version->name;
        EXPECT_EQ(clumsy.found, (std::vector<std::string>{"", ZVT_PKCS11_PIN_REFUSED}));
        EXPECT_EQ(clumsy.offered, allKeys);
        // One login for the wrong PIN and one for the right one.
        EXPECT_EQ(front->logins, 2);
    }
}

TEST_F(TokenClient, keysOfEarlierTokensAreListedOnceAfterAnInsertion) {
    front->endsWithEmptySlot = true;
    User hopeful{.insertions = 2, .pins = {SoftToken::pin}};
    EXPECT_TRUE(isServed(hopeful, TLS12));
    EXPECT_EQ(hopeful.offered, allKeys);
}

TEST_F(TokenClient, aPromptThatIsDeclinedOrOverrunSkipsTheToken) {
    // The users in the list are const, so each is a copy that isServed() can change. The first
    // declines the prompt, the second overruns the buffer.
    for (User each : {User{}, User{.pins = {std::string(ZVT_PKCS11_PIN_SIZE, '1')}}}) {
        EXPECT_FALSE(isServed(each, TLS12));
        EXPECT_EQ(each.found.size(), 1U);
        EXPECT_EQ(front->logins, 0);
    }
}

TEST_F(TokenClient, theMarkOfARefusalIsNeverTriedAsAPin) {
    // Three prompts lead to only two logins, because the text in the middle is not sent to the
    // token.
    User hasty{.pins = {"wrong PIN", ZVT_PKCS11_PIN_REFUSED, SoftToken::pin}};
    EXPECT_TRUE(isServed(hasty, TLS13));
    EXPECT_EQ(front->logins, 2);
}

TEST_F(TokenClient, aTokenThatIsAwayHasItsCode) {
    for (const Version* version : {&TLS10, &TLS12, &TLS13}) {
        SCOPED_TRACE(version->name);
        // Both environments are made while the token is in its slot, so the error belongs to the
        // handshake. The same client must work again once the token is back.
        const Environment client(ZVT_CLIENT_SESSION, authority.trust, withKey("client") + speak(*version));
        const Environment server(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, authority.rsaServer, speak(*version));
        pullToken();
        EXPECT_EQ(connect(client, server).first, ZVT_ERROR_PKCS11_TOKEN_NOTPRESENT);
        front->tokenIsAway = false;
        EXPECT_EQ(connect(client, server), std::pair(0, 0));
    }
}

}  // namespace
