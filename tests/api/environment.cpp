/*
 * Takes environments through opening, initialisation, miscellaneous operations, reset and closing
 * by the public calls, and looks at the settings behind the handle to see what each call did. An
 * environment opened with false is left uninitialised, so that a test can change its settings and
 * call zvt_environment_init itself, often several times on the same object. Some tests alter
 * things that belong to the whole process, namely random numbers, resource limits, the default
 * thread size and environment variables, and must put them back for the tests that follow.
 */
#include <dlfcn.h>
#include <openssl/evp.h>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <cstdint>
#include <cstdlib>

#include "api/environmentcalls.h"
#include "api/interface.h"
#include "session/sessioncache.h"
#include "state/context.h"
#include "state/environment/algorithms.h"
#include "state/environment/chains.h"
#include "state/environment/hellos.h"
#include "state/environment/keys.h"
#include "state/environment/revocation.h"
#include "state/environment/sessions.h"

namespace {

// Holds for the whole process, so a test that sets it must clear it before anything else needs
// random bytes.
bool isRandomRefused = false;

}  // namespace

// Replaces libcrypto's function. If isRandomRefused is set, it fails, as libcrypto's own does in a sandbox that refuses random bytes.
extern "C" __attribute__((visibility("default"))) int EVP_RAND_generate(EVP_RAND_CTX* generator, unsigned char* bytes, std::size_t length,
                                                                        unsigned strength, int fresh, const unsigned char* input,
                                                                        std::size_t inputLength) {
    // RTLD_NEXT searches the libraries after this definition and so finds libcrypto's function and
    // not this one, which would call itself without end. The static makes the search happen once.
    static const auto real = reinterpret_cast<decltype(&EVP_RAND_generate)>(dlsym(RTLD_NEXT, "EVP_RAND_generate"));
    // Zero is how this function reports failure, and libcrypto passes it on to its callers.
    return isRandomRefused ? 0 : real(generator, bytes, length, strength, fresh, input, inputLength);
}

TEST(Environment, OpensWithItsDefaults) {
    EXPECT_EQ(zvt_environment_open(nullptr), ZVT_INVALID_HANDLE);
    const OpenEnvironment environment(false);
    EXPECT_EQ(environment.get().state, 0);
    EXPECT_EQ(environment.get().versionText, ZVTSSL_FILE_VERSION);
    EXPECT_FALSE(environment.get().libraryPath.empty());
    ZVTSigAlgList::Values allowed;
    environment.get().algorithms->sigAlgAllowedList.getSigAlgListValues(allowed);
    EXPECT_EQ(allowed.size(), 11u);
}

TEST(Environment, VersionIsFoundInTheInfo) {
    EXPECT_EQ(findFileVersion("Name: x\nFileVersion: \t3.1.4.1 \nmore"), "3.1.4.1");
    EXPECT_EQ(findFileVersion("FileVersion:1.2"), "1.2");
    for (const char* text : {"", "Version: 1.2", "FileVersion:", "FileVersion:  ", "FileVersion: v1"})
        EXPECT_EQ(findFileVersion(text), "0.0.0.0") << text;
}

TEST(Environment, DeadAndForeignHandlesAreRefused) {
    void* environment = nullptr;
    ASSERT_EQ(zvt_environment_open(&environment), 0);
    void* stale = environment;
    EXPECT_EQ(zvt_environment_close(&environment), 0);
    EXPECT_EQ(environment, nullptr);

    // Ordinary memory of the application that happens to begin with readable text. A handle counts
    // only if the library gave it out, whatever the memory behind it holds.
    char foreign[4096] = "ZVTENV";
    for (void* bad : {stale, static_cast<void*>(foreign), static_cast<void*>(nullptr)}) {
        // Close and the miscellaneous calls take the address of the caller's variable and may
        // change it, so each round works on a copy.
        void* copy = bad;
        // Not null at first, so that the check at the end of the round shows that the refused open
        // cleared it.
        void* soc = &copy;
        EXPECT_EQ(zvt_environment_close(&copy), ZVT_INVALID_HANDLE);
        EXPECT_EQ(zvt_environment_init(bad), ZVT_INVALID_HANDLE);
        EXPECT_EQ(zvt_environment_misc(&copy, ZVT_ENV_RESET), ZVT_INVALID_HANDLE);
        EXPECT_EQ(zvt_environment_misc_ex(&copy, ZVT_ENV_FORGET_CLIENT_SESSION, "1234", 4), ZVT_INVALID_HANDLE);
        EXPECT_EQ(zvt_secure_soc_open(bad, &soc), ZVT_INVALID_HANDLE);
        EXPECT_EQ(soc, nullptr);
    }
}

TEST(Environment, InitNeedsAKeySourceAndForgetsThePassword) {
    OpenEnvironment environment(false);
    EnvironmentHandle& settings = environment.get();
    const ZVTBuffer keyring = settings.keys->keyringData;
    settings.keys->keyringData.clear();
    settings.keys->keyringPassword.setPassword(ZVTASNCBuffer(std::string_view("secret")));
    // There is neither key ring data nor a file. The failure keeps state 0, so initialisation can
    // be tried again, and the password is wiped although nothing was opened with it.
    EXPECT_EQ(zvt_environment_init(environment.handle), ZVT_KEYRING_OPEN_ERROR);
    EXPECT_EQ(settings.state, 0);
    EXPECT_FALSE(settings.keys->keyringPassword.hasPassword());

    settings.keys->keyringData = keyring;
    settings.keys->ccEnforceStrongPassword = true;
    // The ring is back, but the password was wiped by the attempt before, so the demand for a
    // strong one cannot be met.
    EXPECT_EQ(zvt_environment_init(environment.handle), ZVT_ERROR_BAD_KEYFILE_PASSWORD);
    settings.keys->ccEnforceStrongPassword = false;

    settings.keys->keyringStashFile = "/no/such/file";
    // A stash file that cannot be read counts as a bad password by default; with
    // strictKeyfileErrors the same file gives the error for a failed opening.
    EXPECT_EQ(zvt_environment_init(environment.handle), ZVT_ERROR_BAD_KEYFILE_PASSWORD);
    settings.keys->strictKeyfileErrors = true;
    EXPECT_EQ(zvt_environment_init(environment.handle), ZVT_KEYRING_OPEN_ERROR);
    // Takes the stash file out of play. Its impossible path stays set, yet the last attempt below
    // succeeds.
    settings.keys->ccDisableStashFile = true;

    settings.traceHookCallback = [](void*, const char*, int) {};
    EXPECT_EQ(zvt_environment_init(environment.handle), ZVT_ERROR_TRACE_CALLBACK_SET);
    settings.traceHookCallback = nullptr;

    settings.algorithms->sigAlgList.setSigAlgString(ZVTSigAlgList::getSecureDefault());
    EXPECT_EQ(zvt_environment_init(environment.handle), 0);
    EXPECT_EQ(settings.connectionSettings.protocolMask, 0x1Eu);  // signature algorithms switch TLS 1.2 on and SSLv2 off
    EXPECT_FALSE(settings.connectionSettings.sslv2HelloEnable);
    // Initialisation works once; a second call after success is an error of state and not a
    // repetition.
    EXPECT_EQ(zvt_environment_init(environment.handle), ZVT_INVALID_STATE);
}

TEST(Environment, InitNamesWhatTheSystemRefuses) {
    const pki::Folder folder;
    const std::string stash = folder.write("keys.sth", "secret");
    chmod(stash.c_str(), 0600);
    // Left uninitialised, because the test makes four attempts on this one environment, the first
    // three under a different shortage each. The stash file and the validation service give the
    // attempts a file to read and threads to start.
    const OpenEnvironment environment(false, [&](EnvironmentHandle& settings) {
        settings.keys->keyringStashFile = stash;
        settings.chains->validationStatusCacheSize = 16;
        settings.connectionSettings.useValidationEvents = settings.chains->validationServiceEnable = true;
    });

    isRandomRefused = true;
    EXPECT_EQ(zvt_environment_init(environment.handle), ZVT_ERROR_CRYPTO);
    isRandomRefused = false;

    rlimit limit{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    // A soft limit of 0 stops new descriptors, while those already open go on working. The hard
    // limit is kept, so that the old soft limit can be restored without privileges.
    const rlimit noDescriptors{0, limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &noDescriptors);
    EXPECT_EQ(zvt_environment_init(environment.handle), ZVT_INSUFFICIENT_STORAGE);
    setrlimit(RLIMIT_NOFILE, &limit);

    pthread_attr_t usual, huge;
    pthread_getattr_default_np(&usual);
    pthread_attr_init(&huge);
    // Three quarters of the address space cannot be reserved for one stack, so starting a thread
    // with the default attributes fails. Only the default changes; running threads are not
    // touched.
    pthread_attr_setstacksize(&huge, SIZE_MAX / 4 * 3);
    ASSERT_EQ(pthread_setattr_default_np(&huge), 0);
    EXPECT_EQ(zvt_environment_init(environment.handle), ZVT_INSUFFICIENT_STORAGE) << "no thread can start";
    pthread_setattr_default_np(&usual);
    // The same environment initialises now, so none of the three failed attempts has left it half
    // finished.
    EXPECT_EQ(zvt_environment_init(environment.handle), 0);
}

TEST(Environment, VersionsWithoutFIPSCiphersGoOff) {
    const auto fips = [](EnvironmentHandle& settings) {
        settings.algorithms->sslFipsMode = ZVT_SSL_FIPS_MODE_PROCESSING_ON;
        settings.connectionSettings.protocolMask = 0x3F;
        for (CipherProtocol protocol : {CipherProtocol::TLSV10, CipherProtocol::TLSV12, CipherProtocol::TLSV13})
            settings.connectionSettings.cipherSuite[protocol].clear();
    };
    OpenEnvironment environment(true, fips);
    // From 0x3F the bits of the three emptied versions go: 0x04 for TLSV10, 0x10 for TLSV12 and
    // 0x20 for TLSV13. That leaves 0x0B, in which 0x08 is TLSV11.
    EXPECT_EQ(environment.get().connectionSettings.protocolMask, 0xBu);  // SSLv2 and SSLv3 stay, because fipsModeProcessing is off

    OpenEnvironment none(false, fips);
    // Now no TLS version has a suite left. Initialisation fails and does not fall back on SSLv2
    // and SSLv3, although their bits are still set.
    none.get().connectionSettings.cipherSuite[CipherProtocol::TLSV11].clear();
    EXPECT_EQ(zvt_environment_init(none.handle), ZVT_CIPHER_INVALID_WHEN_FIPS_MODE_ON);
    EXPECT_EQ(none.get().state, 0);
}

namespace {
// Outside the test, because the callback is a plain function pointer and its lambda cannot capture
// a local counter.
int closeCalls = 0;
}

TEST(Environment, DelayedCloseWaitsForTheLastConnection) {
    closeCalls = 0;
    const auto delayed = [](EnvironmentHandle& settings) {
        // Asks for the delayed close: the environment lives on until its last connection has been
        // closed.
        settings.closeOption = 1;
        settings.environmentCloseCallback = [](void* environment) {
            ++closeCalls;
            void* again = environment;
            EXPECT_EQ(zvt_environment_close(&again), 0);  // the handle is still known, and a second close does no harm
            // An exception from the application's callback must not get out of the library or stop
            // the release. The close that triggers it still returns 0, and the object is gone
            // afterwards.
            throw 1;
        };
    };
    OpenEnvironment environment(true, delayed);
    // Watches the object without keeping it alive, so that the test can see the moment of its
    // release.
    const std::weak_ptr<EnvironmentHandle> alive = HandleRegistry::instance().environment(environment.handle);
    void *first = nullptr, *second = nullptr, *third = nullptr;
    ASSERT_EQ(zvt_secure_soc_open(environment.handle, &first), 0);
    ASSERT_EQ(zvt_secure_soc_open(environment.handle, &second), 0);

    void* const handle = environment.handle;
    EXPECT_EQ(zvt_environment_close(&environment.handle), 0);
    // Unlike an immediate close, a delayed one leaves the caller's variable alone, since the
    // handle is still known. Closing again is accepted, but new connections are refused from here
    // on.
    EXPECT_EQ(environment.handle, handle);
    EXPECT_EQ(zvt_environment_close(&environment.handle), 0);
    EXPECT_EQ(zvt_secure_soc_open(environment.handle, &third), ZVT_INVALID_STATE);
    EXPECT_EQ(zvt_secure_soc_close(&first), 0);
    EXPECT_FALSE(alive.expired());
    EXPECT_EQ(closeCalls, 0);
    // The count of open connections falls from 1 to 0, and this call, made on a connection, runs
    // the callback and releases the environment.
    EXPECT_EQ(zvt_secure_soc_close(&second), 0);
    EXPECT_EQ(closeCalls, 1);
    EXPECT_TRUE(alive.expired());
    EXPECT_EQ(zvt_environment_close(&environment.handle), ZVT_INVALID_HANDLE);
    environment.handle = nullptr;
}

TEST(Environment, CloseTakesOpenConnectionsAlong) {
    OpenEnvironment environment;
    void* soc = nullptr;
    ASSERT_EQ(zvt_secure_soc_open(environment.handle, &soc), 0);
    const std::weak_ptr<SecureSocHandle> connection = HandleRegistry::instance().connection(soc);
    // Without the delay option the environment does not wait: its open connection is destroyed
    // with it. The variable soc still holds the old value, which the calls below must refuse.
    EXPECT_EQ(zvt_environment_close(&environment.handle), 0);
    EXPECT_TRUE(connection.expired());
    EXPECT_EQ(zvt_secure_soc_init(soc), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_secure_soc_close(&soc), ZVT_INVALID_HANDLE);
}

TEST(Environment, ResetStartsAnew) {
    OpenEnvironment environment(false);
    void* const before = environment.handle;
    environment.get().sessions->sslv3SessionTimeout = 7;
    // Reset puts a new environment in place of the old one and writes its handle into the caller's
    // variable. Other copies of the old handle are dead after this, and changed settings such as
    // the timeout return to their defaults.
    EXPECT_EQ(zvt_environment_misc(&environment.handle, ZVT_ENV_RESET), 0);
    EXPECT_NE(environment.handle, before);
    EXPECT_EQ(environment.get().sessions->sslv3SessionTimeout, 86400);
}

TEST(Environment, MiscellaneousOperations) {
    OpenEnvironment opened(false), initialised;
    EXPECT_EQ(zvt_environment_misc(nullptr, ZVT_ENV_RESET), ZVT_INVALID_HANDLE);
    // One operation per row with its result before and after initialisation. Queued validation
    // needs an initialised environment, the unexpected failure an uninitialised one. The unknown
    // 999 is named as such only before initialisation; afterwards the state is judged first.
    struct {
        int operation, whenOpened, whenInitialised;
    } const rows[] = {
        {ZVT_ENV_VALIDATE_QUEUED, ZVT_INVALID_STATE, 0},
        {ZVT_ENV_UNEXPECTED_FAILURE, ZVT_ERROR_UNEXPECTED_INT_EXCEPTION, ZVT_INVALID_STATE},
        {999, ZVT_MISC_INVALID_ID, ZVT_INVALID_STATE},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(zvt_environment_misc(&opened.handle, row.operation), row.whenOpened);
        EXPECT_EQ(zvt_environment_misc(&initialised.handle, row.operation), row.whenInitialised);
    }
}

TEST(Environment, SessionsCanBeForgotten) {
    OpenEnvironment opened(false), environment;
    ZVTSIDCacheManager& cache = *environment.get().securityContext->sidCacheManager;
    // The id of the peer is 16 bytes long, with the four significant ones at the end. This is the
    // form in which the cache has to find it.
    ZvtSSLSession client(false, ZVTBuffer(16, "\0\0\0\0\0\0\0\0\0\0\0\0\1\2\3\4"));
    client.sessionId = ZVTBuffer(1, "x");
    ZvtSSLSession server(true);
    server.generateSessionID();
    // The std::string copies the characters before the temporary result of getSessionIDBase64 is
    // destroyed at the end of the statement.
    const std::string id = server.getSessionIDBase64().c_str();
    for (ZvtSSLSession* session : {&client, &server}) {
        session->majorVersion = 3;
        ASSERT_TRUE(cache.Insert(*session));
    }

    const auto forget = [&](int operation, std::string_view data) {
        return zvt_environment_misc_ex(&environment.handle, operation, data.data(), static_cast<unsigned>(data.size()));
    };
    // Four bytes are enough, because they are put behind zeros up to 16 and then match the client
    // session above. The second call finds nothing, as the first removed the entry.
    EXPECT_EQ(forget(ZVT_ENV_FORGET_CLIENT_SESSION, "\1\2\3\4"), 0);
    EXPECT_EQ(forget(ZVT_ENV_FORGET_CLIENT_SESSION, "\1\2\3\4"), ZVT_INVALID_SESSION);
    EXPECT_EQ(forget(ZVT_ENV_FORGET_SERVER_SESSION, id), 0);
    EXPECT_EQ(forget(ZVT_ENV_FORGET_SERVER_SESSION, id), ZVT_INVALID_SESSION);
    // Text that cannot be decoded is treated like an id that is not in the cache and has no error
    // of its own.
    EXPECT_EQ(forget(ZVT_ENV_FORGET_SERVER_SESSION, "not base64!"), ZVT_INVALID_SESSION);
    // 17 bytes are one too many. The call refuses them, whereas sessionPeerId would cut them to
    // 16.
    EXPECT_EQ(forget(ZVT_ENV_FORGET_CLIENT_SESSION, "12345678901234567"), ZVT_PEERID_LENGTH_ERROR);
    EXPECT_EQ(forget(3, "1"), ZVT_MISC_EX_INVALID_ID);
    EXPECT_EQ(zvt_environment_misc_ex(&environment.handle, ZVT_ENV_FORGET_CLIENT_SESSION, nullptr, 4), ZVT_INVALID_PARAMETER);
    // Wrong in two ways, and the missing initialisation is reported before the excessive length.
    EXPECT_EQ(zvt_environment_misc_ex(&opened.handle, ZVT_ENV_FORGET_CLIENT_SESSION, "12345678901234567", 17), ZVT_INVALID_STATE);
}

TEST(EnvironmentVariables, ConfigureNewEnvironments) {
    // Values of different quality: valid ones, ones out of range and ones that are no number,
    // besides pairs that compete for the same setting. A value that cannot be used leaves the
    // default and does not make the opening fail.
    const std::pair<const char*, const char*> variables[] = {
        {"ZVT_V3_SESSION_TIMEOUT", "77"},
        {"ZVT_OCSP_NONCE_SIZE", "8"},               // too small, so the default stays
        {"ZVT_TRNG_SETTING", "-1"},                 // too small as well
        {"ZVT_V3_SIDCACHE_SIZE", "60k"},            // not a number, so the default stays
        {"ZVT_V2_SESSION_TIMEOUT", "99999999999"},  // does not fit into an int, so the default stays
        {"ZVT_LDAP_PORT", "1389"},
        {"ZVT_LDAP_SERVER_PORT", "636"},
        {"ZVT_KEYRING_STASH_FILE", "by-its-alias"},
        {"ZVT_CIPHER_V2", "ON"},
        {"ZVT_PROTOCOL_SSLV2", "OFF"},
        {"ZVT_OCSP_ENABLE", ""},
        {"ZVT_ALLOW_ABBREVIATED_RENEGOTIATION", "yes"},  // has no effect, because this variable needs capitals
        {"ZVT_OCSP_GET_VIA_HEADER", "True"},
        {"ZVT_ENVIRONMENT_CLOSE_OPTIONS", "ZVT_DELAYED_ENVIRONMENT_CLOSE"},
    };
    for (const auto& [name, value] : variables)
        setenv(name, value, 1);
    {
        // Opened after the variables are set, because opening reads them; initialisation is not
        // needed for it.
        OpenEnvironment environment(false);
        const EnvironmentHandle& settings = environment.get();
        EXPECT_EQ(settings.sessions->sslv3SessionTimeout, 77);
        EXPECT_EQ(settings.sessions->sslv3SidCacheSize, 512);
        EXPECT_EQ(settings.sessions->sslv2SessionTimeout, 100);
        EXPECT_EQ(settings.revocation->ocspNonceSize, 0);
        EXPECT_EQ(settings.keys->qorTrngSelection, 0);
        // Two variables name a port, and ZVT_LDAP_PORT with 1389 wins over ZVT_LDAP_SERVER_PORT
        // with 636.
        EXPECT_EQ(settings.revocation->ldapServers.current().port, 1389);
        EXPECT_EQ(settings.keys->keyringStashFile, "by-its-alias");
        // ZVT_CIPHER_V2 asks for SSLv2 and ZVT_PROTOCOL_SSLV2 forbids it; the prohibition wins.
        EXPECT_EQ(settings.connectionSettings.protocolMask & ProtocolMask::SSLV2, 0u);
        EXPECT_TRUE(settings.revocation->ocspEnable);
        EXPECT_FALSE(settings.hellos->allowAbbreviatedRenegotiation);
        EXPECT_TRUE(settings.revocation->ocspGetViaHeader);
        EXPECT_EQ(settings.closeOption, 1u);

        // The variables are still set, yet the timeout becomes 86400 and not 77: a reset returns
        // to the built-in defaults without reading them again.
        EXPECT_EQ(zvt_environment_misc(&environment.handle, ZVT_ENV_RESET), 0);
        EXPECT_EQ(environment.get().sessions->sslv3SessionTimeout, 86400);
    }
    // Variables left behind would configure each environment that a later test opens.
    for (const auto& [name, value] : variables)
        unsetenv(name);
}
