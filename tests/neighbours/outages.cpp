// A token, its driver or its daemon fails for a moment. After that, all processes that use the token must work again.

#include <dlfcn.h>
#include <p11-kit/pkcs11.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <thread>

#include "peers/tokens/token.h"

namespace {

class Outage : public TokenTest {
protected:
    const Settings way = speak(TLS13);

    void SetUp() override {
        TokenTest::SetUp();
        if (IsSkipped())
            return;
        void* const memory = mmap(nullptr, sizeof *logins, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        ASSERT_NE(memory, MAP_FAILED);
        front->loginsOfAll = logins = new (memory) std::atomic<int>(0);
    }
    void TearDown() override {
        if (logins != nullptr) {
            front->loginsOfAll = nullptr;
            munmap(logins, sizeof *logins);
        }
    }

    Settings withDriver(const std::string& path) const { return withKey("p256") + way + Settings{{ZVT_PKCS11_DRIVER_PATH, path}}; }
    int serve(const Environment& server, const Settings& how) const {
        return connect(Environment(ZVT_CLIENT_SESSION, authority.trust, how), server).second;
    }
    int serve(const Environment& server) const { return serve(server, way); }
    bool isServedInTheEnd(const Environment& server) const {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(patienceSeconds / 2);
        while (serve(server) != 0) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        return true;
    }

    // Runs the work in a child, which has no login at first, and ends with the result of the work.
    template <class Work>
    static pid_t start(Work work) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(patienceSeconds);
            pullToken();
            front->tokenIsAway = false;
            _exit(work());
        }
        return child;
    }
    static int await(pid_t child) {
        int status = -1;
        waitpid(child, &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -status;
    }

    std::atomic<int>* logins = nullptr;  // of this process and its children
};

// The application has logged in by itself, so at first no process knows whether the PIN of the library is right. The login of one worker proves it
// for the next.
TEST_F(Outage, thatIsLongEndsNoWorkerWhosePinAnotherHasProven) {
    CK_FUNCTION_LIST* driver = nullptr;
    CK_SLOT_ID slot = 0;
    CK_ULONG room = 1;
    CK_SESSION_HANDLE session = CK_INVALID_HANDLE;
    std::string pin = SoftToken::pin;
    ASSERT_EQ(reinterpret_cast<CK_C_GetFunctionList>(driverFunction("C_GetFunctionList"))(&driver), CKR_OK);
    driver->C_Initialize(nullptr);
    ASSERT_EQ(driver->C_GetSlotList(CK_TRUE, &slot, &room), CKR_OK);
    ASSERT_EQ(driver->C_OpenSession(slot, CKF_SERIAL_SESSION, nullptr, nullptr, &session), CKR_OK);
    ASSERT_EQ(driver->C_Login(session, CKU_USER, reinterpret_cast<CK_BYTE*>(pin.data()), pin.size()), CKR_OK);

    const Environment server(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + way);
    EXPECT_EQ(await(start([&] { return serve(server) != 0; })), 0);
    EXPECT_EQ(await(start([&] {
                  front->failingLogins = 2;
                  return !isServedInTheEnd(server);
              })),
              0);
    EXPECT_EQ(driver->C_CloseSession(session), CKR_OK);
}

TEST_F(Outage, ofAChangedPinCostsOneTryForAllGenerationsOfWorkers) {
    int gate[2];
    ASSERT_EQ(pipe(gate), 0);
    std::unique_ptr<Environment> server;
    std::vector<pid_t> workers;
    for (int generation = 0; generation < 3; ++generation) {
        auto next = std::make_unique<Environment>(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + way);
        workers.push_back(start([&] {
            char none = 0;
            ::close(gate[1]);
            front->refusesPins = true;
            return ::read(gate[0], &none, 1) == 0 && serve(*next) == ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD ? 0 : 1;
        }));
        server = std::move(next);
    }
    *logins = 0;
    ::close(gate[1]);
    for (const pid_t worker : workers)
        EXPECT_EQ(await(worker), 0);
    ::close(gate[0]);
    EXPECT_EQ(*logins, 1);

    // This process is still logged in, so the token does not check the PIN here. But a worker has seen its refusal, and the token still shows failed
    // tries.
    front->shownFlags = CKF_USER_PIN_COUNT_LOW;
    EXPECT_EQ(codeOfInit(authority.trust, loggedIn()), ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD);
    front->shownFlags = 0;  // somebody has reset the PIN
    const Environment repaired(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + way);
    *logins = 0;
    EXPECT_EQ(await(start([&] { return serve(repaired); })), 0);
    EXPECT_EQ(*logins, 1);
}

TEST_F(Outage, ofAPinThatWasMistypedOnAKeypadEndsWithTheNextOne) {
    front->shownFlags = CKF_PROTECTED_AUTHENTICATION_PATH;
    front->typedPin = SoftToken::pin;
    const Settings keypad = driverOnly() + Settings{{ZVT_PKCS11_TOKEN_LABEL, "tok"}, {ZVT_KEYRING_LABEL, "tok:p256"}} + way;
    const Environment before(ZVT_SERVER_SESSION, authority.trust, keypad);
    EXPECT_EQ(await(start([&] {
                  front->refusesPins = true;
                  return serve(before) != ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD;
              })),
              0);
    front->shownFlags = CKF_PROTECTED_AUTHENTICATION_PATH | CKF_USER_PIN_COUNT_LOW;
    const Environment after(ZVT_SERVER_SESSION, authority.trust, keypad);
    EXPECT_EQ(await(start([&] { return serve(after); })), 0);
}

TEST_F(Outage, afterWhichTheTokenIsInAnotherSlotKeepsItsEnvironmentsTogether) {
    const Environment before(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + way);
    pullToken();
    front->tokenIsAway = false;
    front->slotShift = 1;
    EXPECT_OK(serve(before));
    const Environment after(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + way);
    EXPECT_OK(serve(after));
    pullToken();
    front->tokenIsAway = false;
    front->refusesPins = true;
    *logins = 0;
    for (const Environment* server : {&before, &after})
        EXPECT_NE(serve(*server), 0);
    EXPECT_EQ(*logins, 1);
}

// A login can hang if its token was switched off, and the driver waits for an answer. The other processes wait for this login only a few seconds.
// Then they log in one by one, because the PIN may have been changed meanwhile.
TEST_F(Outage, inWhichOneLoginHangsLeavesTheOthersTheirTurns) {
    static int sessions = 0;
    static int hung[2];
    ASSERT_EQ(pipe(hung), 0);
    const Environment server(ZVT_SERVER_SESSION, authority.trust, withKey("p256") + way);
    pullToken();
    front->tokenIsAway = false;
    sessions = front->sessions;
    const pid_t worker = start([&] {
        front->visitor = [] {
            if (front->sessions != sessions && ::write(hung[1], "", 1) == 1)  // the next step is the login
                for (;;)
                    pause();
        };
        return serve(server);
    });
    char none = 1;
    ASSERT_EQ(::read(hung[0], &none, 1), 1);
    *logins = 0;
    std::vector<pid_t> others;
    for (int i = 0; i < 3; ++i)
        others.push_back(start([&] {
            front->refusesPins = true;
            front->visitor = [] { std::this_thread::sleep_for(std::chrono::milliseconds(100)); };
            return serve(server) == ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD ? 0 : 1;
        }));
    for (const pid_t other : others)
        EXPECT_EQ(await(other), 0);
    EXPECT_EQ(*logins, 1);
    EXPECT_EQ(kill(worker, SIGKILL), 0);
    EXPECT_EQ(await(worker), -SIGKILL);
    for (const int fd : hung)
        ::close(fd);
}

TEST_F(Outage, inTheMiddleOfAnOperationSpoilsOneHandshake) {
    const Settings decrypting = speak(TLS12) + Settings{{TLS12.suites, "TLS_RSA_WITH_AES_128_GCM_SHA256"}};
    for (const auto& [key, how] : {std::pair{"p256", way}, {"rsa", decrypting}}) {
        for (const int room : {0, 1}) {
            SCOPED_TRACE(key + std::to_string(room));
            const Environment server(ZVT_SERVER_SESSION, authority.trust, withKey(key) + how);
            front->sessionLimit = room;
            EXPECT_OK(serve(server, how));
            front->brokenOperations = 1;
            EXPECT_NE(serve(server, how), 0);
            for (int i = 0; i < 2; ++i)
                EXPECT_OK(serve(server, how));
            front->sessionLimit = 0;
        }
    }
}

// The token's key for a cipher exists only in its session. After the session has been replaced, the number of the key may belong to another
// connection's key.
TEST_F(Outage, ofACipherNeverLeavesARecordToAnothersKey) {
    const Environment server(ZVT_SERVER_SESSION, authority.rsaServer,
                             driverOnly() + way + Settings{{ZVT_PKCS11_ACCELERATOR_MODE, ZVT_PKCS11_SYMMETRIC_CIPHER_ON}});
    front->brokenOperations = 1;
    for (int i = 0; i < 2; ++i)
        EXPECT_OK(serve(server));
    EXPECT_EQ(front->brokenOperations, 0);
    EXPECT_NE(front->encryptions, 0);
    EXPECT_EQ(front->voidKeys, 0);
}

// Several keys on the token have the identifier of this certificate, and test signatures show which one belongs to it. If such a signature fails
// because of the token, the library must not keep a wrong key.
TEST_F(Outage, duringTheChoiceOfAKeyLeavesNoWrongOneBehind) {
    const Environment server(ZVT_SERVER_SESSION, authority.trust, withKey("b-ec2") + way);
    pullToken();
    front->tokenIsAway = false;
    front->brokenOperations = 1;
    serve(server);
    EXPECT_EQ(front->brokenOperations, 0);
    for (int i = 0; i < 2; ++i)
        EXPECT_OK(serve(server));
}

// These tests load a copy of the driver's file. To the process, it is another driver, which the library has not initialised yet.
class DaemonOutage : public Outage {
protected:
    const pki::Folder folder;
    const std::string path = folder.path("driver.so");
    FrontControls* daemon = nullptr;

    void SetUp() override {
        Outage::SetUp();
        if (IsSkipped())
            return;
        std::filesystem::copy(ZVT_FRONT_DRIVER, path);
        void* const driver = dlopen(path.c_str(), RTLD_NOW);
        ASSERT_NE(driver, nullptr) << dlerror();
        daemon = reinterpret_cast<decltype(&frontControls)>(dlsym(driver, "frontControls"))();
        pull = reinterpret_cast<decltype(&frontPullToken)>(dlsym(driver, "frontPullToken"));
        daemon->daemon = 1;
        daemon->loginsOfAll = logins;
    }
    void becomeDaemon(int number) const {
        pull();
        daemon->tokenIsAway = false;
        daemon->daemon = number;
    }

private:
    decltype(&frontPullToken) pull = nullptr;
};

TEST_F(DaemonOutage, endsWithItsRestart) {
    const Environment server(ZVT_SERVER_SESSION, authority.trust, withDriver(path));
    for (int restart = 2; restart < 4; ++restart) {
        EXPECT_OK(serve(server));
        becomeDaemon(FrontControls::awayDaemon);
        EXPECT_EQ(serve(server), ZVT_ERROR_PKCS11_DEVICE_SEVERE);
        const pid_t worker = start([&] {
            const bool isLost = serve(server) != 0;
            daemon->daemon = restart;
            return isLost && isServedInTheEnd(server) ? 0 : 1;
        });
        EXPECT_EQ(await(worker), 0);
        becomeDaemon(restart);
        EXPECT_TRUE(isServedInTheEnd(server));
        EXPECT_OK(serve(Environment(ZVT_SERVER_SESSION, authority.trust, withDriver(path))));
    }
}

TEST_F(DaemonOutage, withAChangedPinCostsOneTryForAllEnvironments) {
    std::list<Environment> servers;
    for (int i = 0; i < 3; ++i)
        servers.emplace_back(ZVT_SERVER_SESSION, authority.trust, withDriver(path));
    EXPECT_EQ(daemon->lists, 1);
    becomeDaemon(1);
    daemon->refusesPins = true;
    *logins = 0;
    for (const Environment& server : servers)
        EXPECT_NE(serve(server), 0);
    EXPECT_EQ(*logins, 1);
}

}  // namespace
