// Servers whose keys are on a token, and tokens that encrypt, hash and make keys in place of libcrypto.

#include <openssl/evp.h>
#include <p11-kit/pkcs11.h>

#include <optional>
#include <thread>

#include "peers/hostile/rawpeer.h"
#include "peers/tokens/token.h"

namespace {

using TokenServer = TokenTest;

// Puts server keys, and later other parts of the TLS work, on a token and checks the codes at both
// ends. connect() returns the client's code first and the server's second, so bothContent stands
// for a connection without trouble. Tests steer the driver through front: they set its switches to
// stage a fault, run connections and read its counters. Where a counter is cleared after an
// environment is made, only the connections count. ReturningToken keeps one server while its token
// leaves and returns, and the padding test writes the client's messages by hand.
const std::pair bothContent{0, 0};
const Settings keyTransport = speak(TLS12) + Settings{{TLS12.suites, "TLS_RSA_WITH_AES_128_GCM_SHA256"}};

// The tool must have been started already, as accept() waits for it. Talking twice also covers
// records that follow earlier ones under the same keys. A failed ASSERT_OK leaves only this
// function, so the caller goes on.
void serveTool(const Environment& environment, const Listener& listener, Process& client) {
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    talk(connection, client);
    talk(connection, client);
}

TEST_F(TokenServer, servesBothToolsWithAChainFromTokenAndStore) {
    const struct {
        const char* key;
        const Version& version;
        const char* suite;
    } cases[] = {
        {"rsa", TLS13, "TLS_AES_128_GCM_SHA256"},
        {"p256", TLS13, "TLS_AES_256_GCM_SHA384"},
        {"pss", TLS13, "TLS_AES_128_GCM_SHA256"},
        {"pss384", TLS13, "TLS_AES_128_GCM_SHA256"},
        {"rsa", TLS12, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256"},
        {"p256", TLS12, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256"},
        {"rsa", TLS12, "TLS_RSA_WITH_AES_128_GCM_SHA256"},
        {"rsa", TLS10, "TLS_RSA_WITH_AES_128_CBC_SHA"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.suite);
        const Environment environment(
            ZVT_SERVER_SESSION, authority.trust,
            withKey(row.key) + speak(row.version) + Settings{{row.version.suites, row.suite}, {ZVT_PKCS11_DRIVER_PATH, ZVT_SOFTHSM}});
        const Listener listener;
        OpensslClient openssl(row.version, listener);
        serveTool(environment, listener, openssl);
        // Suites such as TLS_RSA_WITH_AES_128_CBC_SHA need RSA key transport, which is added here
        // to the priorities of the version.
        GnutlsClient gnutls(row.version.gnutls + ":+RSA", listener);
        serveTool(environment, listener, gnutls);
    }
}

TEST_F(TokenServer, aCertificateNeedsItsOwnKey) {
    const Environment client(ZVT_CLIENT_SESSION, authority.trust, speak(TLS13));
    for (const auto& [label, code] : {std::pair{"lonely", ZVT_ERROR_BAD_KEYFILE_LABEL}, {"mismatch", ZVT_ERROR_CERT_VALIDATION}})
        EXPECT_EQ(connect(client, Environment(ZVT_SERVER_SESSION, authority.trust, withKey(label) + speak(TLS13))).second, code) << label;
}

// If the server signed with the key of the other twin, the signature would not fit the certificate
// and the client would refuse it. So two zeros prove that the right key was picked.
TEST_F(TokenServer, keysUnderOneIdentifierAreToldApart) {
    const Environment client(ZVT_CLIENT_SESSION, authority.trust, speak(TLS13));
    for (const std::string& label : SoftToken::get().twins)
        EXPECT_EQ(connect(client, Environment(ZVT_SERVER_SESSION, authority.trust, withKey(label) + speak(TLS13))), bothContent) << label;
}

TEST_F(TokenServer, sixteenThreadsShareOneKey) {
    constexpr int threads = 16;
    for (const int limit : {0, 2}) {
        // No signer has to meet others while the environment is made. The number is set only after
        // that, just before the crowd starts.
        front->sessions = front->signersToMeet = 0;
        front->sessionLimit = limit;
        const Environment server(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + speak(TLS13));
        // Without a session cache each connection needs a full handshake, and so a signature. A
        // resumed one would not sign, and the signers would wait for it in vain.
        const Environment forgetful(ZVT_CLIENT_SESSION, authority.trust, speak(TLS13) + Settings{{ZVT_V3_SIDCACHE_SIZE, 0}});
        front->signersMet = 0;
        // A limit of 2 sessions lets no more than 2 threads sign at once, so only 2 can meet.
        // Without a limit, all 16 must be signing at the same time.
        front->signersToMeet = limit != 0 ? limit : threads;
        std::vector<std::jthread> crowd;
        for (int i = 0; i < threads; ++i)
            crowd.emplace_back([&] { EXPECT_EQ(connect(forgetful, server), bothContent); });
        // Destroying a jthread joins it, so the counter below is read after the last connection.
        crowd.clear();
        // Sessions are opened up to what is needed and then reused: 16 in the first round, but 2
        // in the second, where sixteen threads take turns.
        EXPECT_EQ(front->sessions, front->signersToMeet);
    }
}

TEST_F(TokenServer, aTokenThatWasAwayServesAgain) {
    // In the first two ways the token signs, in the third it decrypts the secret that the client
    // has sent.
    for (const Settings& way : {speak(TLS13), speak(TLS12) + Settings{{TLS12.suites, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256"}}, keyTransport}) {
        const Environment server(ZVT_SERVER_SESSION, authority.trust, withKey("rsa") + way);
        // A new client environment for each call has no session to resume, so the server needs its
        // key each time.
        const auto serve = [&] { return connect(Environment(ZVT_CLIENT_SESSION, authority.trust, way), server).second; };
        EXPECT_OK(serve());
        pullToken();
        EXPECT_EQ(serve(), ZVT_ERROR_PKCS11_TOKEN_NOTPRESENT);
        front->tokenIsAway = false;
        EXPECT_OK(serve());

        // The token returns with another PIN.
        pullToken();
        front->tokenIsAway = false;
        front->refusesPins = true;
        front->logins = 0;
        EXPECT_EQ(serve(), ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD);
        // The refused PIN is not sent again, since each wrong try may bring the token closer to
        // being locked. That is why the code differs and logins stays at 1.
        EXPECT_EQ(serve(), ZVT_ERROR_PKCS11_DEVICE);
        EXPECT_EQ(front->logins, 1);
        front->refusesPins = false;
    }
}

class ReturningToken : public TokenTest {
protected:
    std::optional<Environment> server;

    // The server needs the token that the base class prepares. A skip inside TokenTest::SetUp()
    // leaves only that function, so it has to be asked for here before the environment is made.
    void SetUp() override {
        TokenTest::SetUp();
        if (!IsSkipped())
            server.emplace(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + speak(TLS13));
    }
    int serve() const { return connect(Environment(ZVT_CLIENT_SESSION, authority.trust, speak(TLS13)), *server).second; }
    // Absence ends the login on the token, and the server is not told of it. Clearing logins last
    // makes the counter show only the logins after the return.
    void slipOutAndIn() const {
        pullToken();
        front->tokenIsAway = false;
        front->logins = 0;
    }
    // Slightly more than the pause of one second that the library keeps after a failed login.
    static void letPauseEnd() { std::this_thread::sleep_for(std::chrono::milliseconds(1100)); }
};

// Some drivers of smart cards look at their reader only when they are asked for a slot, and answer everything else from memory. So the library must
// ask for the slot to notice that the card was away.
TEST_F(ReturningToken, isFoundByADriverThatAnswersFromMemory) {
    front->answersFromMemory = true;
    for (int i = 0; i < 3; ++i) {
        EXPECT_OK(serve());
        slipOutAndIn();
    }
    EXPECT_OK(serve());
}

TEST_F(ReturningToken, isServedWhenItsTroubleIsOver) {
    slipOutAndIn();
    front->failingLogins = 2;
    front->loginFault = CKR_DEVICE_ERROR;
    const auto start = std::chrono::steady_clock::now(), end = start + std::chrono::seconds(patienceSeconds);
    // Login 1 fails here. The next call falls into the pause and fails with another code, without
    // a login.
    EXPECT_EQ(serve(), ZVT_ERROR_PKCS11_DEVICE_SEVERE);
    const int next = serve();
    // The pause cannot have begun before start. So if less than a second has passed since then,
    // the second call was surely inside it.
    if (std::chrono::steady_clock::now() < start + std::chrono::seconds(1)) {  // a slow machine may miss the pause
        EXPECT_EQ(next, ZVT_ERROR_PKCS11_DEVICE) << "there was no pause";
    }
    while (serve() != 0 && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_OK(serve());
    // Two failures and one success. The calls during the pauses, and the last one on the restored
    // login, add nothing.
    EXPECT_EQ(front->logins, 3);
}

TEST_F(ReturningToken, getsItsPinOnceMoreWhenItMayHaveRefusedIt) {
    // With 1 failure, the second login works and also carries the last call. With 9, the second
    // one fails too and the library then stops, so both rounds end at 2 logins.
    for (const int failures : {1, 9}) {
        const Environment again(ZVT_SERVER_SESSION, authority.trust, loggedIn());  // gives the PIN again, in case the library has forgotten it
        slipOutAndIn();
        front->loginFault = CKR_FUNCTION_CANCELED;
        front->failingLogins = failures;
        EXPECT_EQ(serve(), ZVT_ERROR_PKCS11_DEVICE);
        for (int i = 0; i < 2; ++i) {
            letPauseEnd();
            EXPECT_EQ(serve(), failures == 1 ? 0 : ZVT_ERROR_PKCS11_DEVICE);
        }
        EXPECT_EQ(front->logins, 2);
        // Of the 9 failures, 7 are still left and would spoil later logins.
        front->failingLogins = 0;
    }
}

TEST_F(ReturningToken, getsNoFurtherPinAfterAFailureThatMayHaveCostATry) {
    slipOutAndIn();
    front->shownFlags = CKF_USER_PIN_COUNT_LOW;  // somebody has mistyped it before
    // The flag was there before the library sent anything, so it does not forbid a login.
    EXPECT_OK(serve());
    slipOutAndIn();
    front->failingLogins = 1;
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(serve(), ZVT_ERROR_PKCS11_DEVICE);
        letPauseEnd();
    }
    // The only staged failure was used up by the first call, so another login would have worked.
    // The count of 1 shows that none was tried: with the flag up, the library cannot tell whether
    // its failure has cost a try.
    EXPECT_EQ(front->logins, 1);
    front->shownFlags = 0;  // somebody has logged in
    EXPECT_OK(serve());
}

TEST_F(ReturningToken, keepsItsLastTryForPeople) {
    for (const CK_FLAGS flag : {CKF_USER_PIN_FINAL_TRY, CKF_USER_PIN_LOCKED}) {
        slipOutAndIn();
        front->shownFlags = flag;
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(serve(), ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD);
        EXPECT_EQ(front->logins, 0);
        // A new environment that is given the PIN does send it, even with the flag up. Only the
        // server that runs on its own holds back.
        const Environment restarted(ZVT_SERVER_SESSION, authority.trust, loggedIn());
        EXPECT_EQ(front->logins, 1);
        front->shownFlags = 0;
        // Sessions of one process share their login, so the one of restarted could serve here as
        // well. Another absence ends it, and the server must log in by itself.
        slipOutAndIn();
        EXPECT_OK(serve());
    }
}

// Sends this key exchange, and a Finished that cannot be right. Returns the alert that the server sends, and its code.
std::pair<int, int> answerToKeyExchange(const Environment& server, const std::string& encrypted) {
    const auto [one, other] = socketPair();
    raw::Peer peer(one);
    Connection connection(server, other);
    // All of this goes out before the server has answered. Key transport allows it, as the client
    // needs only the server's public key, which the test knows.
    peer.send(raw::messageRecord(raw::clientHello, raw::clientHelloWith({0x009C}).body()) +
              raw::messageRecord(raw::clientKeyExchange, raw::sized(2, encrypted)) + raw::record(raw::changeCipherSpec, "\x01") +
              raw::record(raw::handshake, std::string(40, 'f')));
    const int code = connection.handshake();
    ::shutdown(connection.fd, SHUT_WR);
    return {peer.awaitEnd(), code};
}

// The default padding for RSA is that of PKCS #1 v1.5, so the padding is right whatever the
// content is. The result is as long as the modulus, which is why it is not cut to length.
std::string encryptedFor(const pki::Identity& owner, const std::string& content) {
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(EVP_PKEY_CTX_new(owner.key.get(), nullptr), EVP_PKEY_CTX_free);
    std::string encrypted(static_cast<std::size_t>(EVP_PKEY_get_size(owner.key.get())), '\0');
    std::size_t length = encrypted.size();
    EXPECT_EQ(EVP_PKEY_encrypt_init(context.get()), 1);
    EXPECT_EQ(EVP_PKEY_encrypt(context.get(), reinterpret_cast<unsigned char*>(encrypted.data()), &length,
                               reinterpret_cast<const unsigned char*>(content.data()), content.size()),
              1);
    return encrypted;
}

TEST_F(TokenServer, badPaddingLooksAsInSoftware) {
    // A TLS 1.2 client sends 48 bytes that begin with its version, 3 and 3. So this secret is well
    // formed, and only the Finished after it is wrong.
    const std::string wellPadded = encryptedFor(authority.client, std::string(48, '\x03'));
    const std::pair<int, int> expected = answerToKeyExchange(Environment(ZVT_SERVER_SESSION, authority.clientKey, keyTransport), wellPadded);
    // Without an alert, the comparisons below could agree on nothing at all.
    EXPECT_NE(expected.first, 0);
    const struct { bool protection, tokenCan; } cases[] = {{true, true}, {true, false}, {false, true}};
    for (const auto& row : cases) {
        front->lacksRawRSA = !row.tokenCan;
        front->rawDecryptions = 0;
        const Environment server(ZVT_SERVER_SESSION, authority.trust,
                                 withKey("client") + keyTransport + Settings{{ZVT_PKCS11_RSAPADDING_PROTECTION_ENABLE, row.protection}});
        // After the good secret come one of the wrong length, three blocks that were never
        // encrypted, and two that miss the 256 bytes by one. Each must end like the good one,
        // since a different alert or code would tell the peer how the decryption went.
        for (const std::string& encrypted : {wellPadded, encryptedFor(authority.client, "short"), std::string(256, 'k'), std::string(256, '\xFF'),
                                             std::string(256, '\0'), std::string(255, 'k'), std::string(257, 'k')})
            EXPECT_EQ(answerToKeyExchange(server, encrypted), expected);
        // Raw decryption must be used when both are true, and must not be used when either is
        // false.
        EXPECT_EQ(front->rawDecryptions != 0, row.protection && row.tokenCan);
    }
}

TEST_F(TokenServer, mechanismsAreAskedForAsTheSettingsSay) {
    // The questions are counted over two connections: one for each by default, one in all if the
    // answer is kept, and none if the mechanism is used directly.
    const std::pair<Settings, int> cases[] = {{{}, 2}, {{{ZVT_PKCS11_FORCE_CACHE_TOKEN_INFO, 1}}, 1}, {{{ZVT_PKCS11_USE_MECH_DIRECT, 1}}, 0}};
    for (const auto& [settings, questions] : cases) {
        const Environment server(ZVT_SERVER_SESSION, authority.trust, withKey("rsa") + keyTransport + settings);
        // Cleared after the environment is made, so questions during its initialisation do not
        // count.
        front->mechanismQuestions = 0;
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(connect(Environment(ZVT_CLIENT_SESSION, authority.trust, keyTransport), server), bothContent);
        EXPECT_EQ(front->mechanismQuestions, questions);
    }
}

TEST_F(TokenServer, eachSwitchSendsItsOwnWorkToTheToken) {
    const struct {
        int mode;
        std::atomic<int>& counter;
        const char *suite, *shown;
    } cases[] = {
        {ZVT_PKCS11_SYMMETRIC_CIPHER_ON, front->encryptions, "TLS_RSA_WITH_AES_128_GCM_SHA256", "AES-GCM"},
        {ZVT_PKCS11_SYMMETRIC_CIPHER_ON, front->encryptions, "TLS_RSA_WITH_AES_256_CBC_SHA", "AES-CBC"},
        {ZVT_PKCS11_SYMMETRIC_CIPHER_ON, front->encryptions, "TLS_RSA_WITH_3DES_EDE_CBC_SHA", "3DES"},
        {ZVT_PKCS11_DIGEST_ON, front->digests, "TLS_RSA_WITH_AES_128_GCM_SHA256", "SHA256"},
        {ZVT_PKCS11_RANDOMDATAGEN_ON, front->randoms, "TLS_RSA_WITH_AES_128_GCM_SHA256", "RANDOM"},
        {ZVT_PKCS11_PUBLICKEYGEN_ON, front->keyPairs, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", "EC-KEYGEN"},
        {ZVT_PKCS11_PUBLICKEYGEN_ON, front->keyPairs, "TLS_DHE_RSA_WITH_AES_128_GCM_SHA256", "DH-KEYGEN"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.shown);
        const Settings settings = {{ZVT_PKCS11_ACCELERATOR_MODE, row.mode}, {TLS12.suites, row.suite}, {ZVT_SSL_DH_PARAMS_EPHEMERAL, 1}};
        // The certificate and its key are in the key store, not on the token. So the token gets
        // only the work that the switch sends there.
        const Environment server(ZVT_SERVER_SESSION, authority.rsaServer, driverOnly() + speak(TLS12) + settings);
        EXPECT_NE(getText(server.handle, ZVT_FACTORY_IMPL_MAP).find(row.shown + std::string("   PKCS11:tok\n")), std::string::npos);
        const Listener listener;
        // The additions cover the key exchanges and the cipher of the rows. With SECP256R1 as the
        // only group left, the ECDHE row has just one curve to make keys on.
        GnutlsClient client(TLS12.gnutls + ":+RSA:+DHE-RSA:+3DES-CBC:-GROUP-ALL:+GROUP-SECP256R1", listener);
        serveTool(server, listener, client);
        // exchange() reads the counter and clears it. So the sum below shows the work of the other
        // three kinds, which must be 0, and the next row starts from zero.
        EXPECT_NE(row.counter.exchange(0), 0);
        EXPECT_EQ(front->encryptions + front->digests + front->randoms + front->keyPairs, 0);
    }
}

// In TLS 1.0, the first block of a record depends on the last block of the record before it. So token and libcrypto must continue where the other one
// has stopped.
TEST_F(TokenServer, aConnectionOutlivesItsAccelerator) {
    for (const Version* version : {&TLS10, &TLS13}) {
        Settings settings = driverOnly() + speak(*version);
        // One attribute is set four times, and each mode adds to those before it. If the last one
        // replaced the others, no encryption would reach the token.
        for (const int mode : {ZVT_PKCS11_SYMMETRIC_CIPHER_ON, ZVT_PKCS11_DIGEST_ON, ZVT_PKCS11_RANDOMDATAGEN_ON, ZVT_PKCS11_PUBLICKEYGEN_ON})
            settings.push_back({ZVT_PKCS11_ACCELERATOR_MODE, mode});
        const Environment server(ZVT_SERVER_SESSION, authority.rsaServer, settings);
        const Listener listener;
        OpensslClient client(*version, listener);
        Connection connection(server, listener.accept());
        ASSERT_OK(connection.handshake()) << client.output();
        // The handshake is over, so the connection has to go on with keys that it began to use on
        // the token.
        pullToken();
        talk(connection, client);
        front->tokenIsAway = false;
        // Counts only what follows the return, so a number above 0 shows that the same connection
        // has gone back to the token.
        front->encryptions = 0;
        talk(connection, client);
        EXPECT_NE(front->encryptions, 0);
    }
}

}  // namespace
