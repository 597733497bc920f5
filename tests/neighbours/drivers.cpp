// A process loads each PKCS#11 driver only once. Other components use it too, and may finalise it although the library still needs it.

#include <dlfcn.h>
#include <p11-kit/pkcs11.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "peers/tokens/token.h"

namespace {

class SharedDriver : public TokenTest {
protected:
    const Settings way = speak(TLS13);

    Environment serverOf(const std::string& key) const { return Environment(ZVT_SERVER_SESSION, authority.trust, withKey(key) + way); }
    int serve(const Environment& server) const { return connect(Environment(ZVT_CLIENT_SESSION, authority.trust, way), server).second; }
    static const CK_FUNCTION_LIST& driver() {
        CK_FUNCTION_LIST* functions = nullptr;
        EXPECT_EQ(reinterpret_cast<CK_C_GetFunctionList>(driverFunction("C_GetFunctionList"))(&functions), CKR_OK);
        return *functions;
    }
};

TEST_F(SharedDriver, aServerGoesOnWhenSomebodyHasFinalisedIt) {
    const Environment server = serverOf("p256");
    for (int round = 0; round < 2; ++round) {
        EXPECT_OK(serve(server));
        EXPECT_EQ(driver().C_Finalize(nullptr), CKR_OK);
    }
    EXPECT_OK(serve(server));
    EXPECT_EQ(driver().C_Finalize(nullptr), CKR_OK);
    EXPECT_OK(serve(serverOf("rsa")));
    EXPECT_OK(serve(server));
}

// After the neighbour has initialised the driver again, its new sessions get numbers that the library knows as its own. The library must neither use
// nor close them.
TEST_F(SharedDriver, aNeighbourThatBeginsAnewHasItsSessionsForItself) {
    CK_C_INITIALIZE_ARGS locks{};
    locks.flags = CKF_OS_LOCKING_OK;
    driver().C_Finalize(nullptr);
    ASSERT_EQ(driver().C_Initialize(&locks), CKR_OK);
    std::optional<Environment> server(std::in_place, ZVT_SERVER_SESSION, authority.trust, withKey("p256") + way);
    EXPECT_OK(serve(*server));

    ASSERT_EQ(driver().C_Finalize(nullptr), CKR_OK);
    ASSERT_EQ(driver().C_Initialize(&locks), CKR_OK);
    CK_SLOT_ID slots[8];
    CK_ULONG slotCount = std::size(slots);
    ASSERT_EQ(driver().C_GetSlotList(CK_TRUE, slots, &slotCount), CKR_OK);
    CK_SESSION_HANDLE sessions[8];
    for (CK_SESSION_HANDLE& session : sessions) {
        ASSERT_EQ(driver().C_OpenSession(slots[0], CKF_SERIAL_SESSION, nullptr, nullptr, &session), CKR_OK);
        ASSERT_EQ(driver().C_FindObjectsInit(session, nullptr, 0), CKR_OK);
    }
    EXPECT_OK(serve(*server));
    server.reset();
    for (const CK_SESSION_HANDLE session : sessions) {
        EXPECT_EQ(driver().C_FindObjectsFinal(session), CKR_OK) << session;
        EXPECT_EQ(driver().C_CloseSession(session), CKR_OK) << session;
    }
}

TEST_F(SharedDriver, aForkedChildOpensSessionsOfItsOwn) {
    const Environment server = serverOf("p256");
    EXPECT_OK(serve(server));
    const int before = front->sessions;
    const pid_t child = fork();
    ASSERT_GE(child, 0);
    if (child == 0) {
        alarm(patienceSeconds);
        const bool isServed = serve(server) == 0;
        _exit(isServed && front->sessions > before ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_OK(serve(server));
    EXPECT_EQ(front->sessions, before);
}

// After the PIN has been changed, only one of all forked children may try the old one. The token counts the tries of all processes, and locks after a
// few.
TEST_F(SharedDriver, forkedChildrenSendAChangedPinOnce) {
    const Environment server = serverOf("p256");
    pullToken();
    front->tokenIsAway = false;
    front->refusesPins = true;
    front->logins = 0;
    std::vector<pid_t> children;
    for (int i = 0; i < 6; ++i) {
        children.push_back(fork());
        if (children.back() == 0) {
            alarm(patienceSeconds);
            _exit(serve(server) == ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD ? front->logins.load() : 100);
        }
    }
    int logins = 0;
    for (const pid_t child : children) {
        int status = -1;
        waitpid(child, &status, 0);
        ASSERT_TRUE(WIFEXITED(status));
        logins += WEXITSTATUS(status);
    }
    EXPECT_EQ(logins, 1);
}

// Parent and children log in one after the other. If a child dies while it has its turn, the others must still get theirs.
TEST_F(SharedDriver, aChildThatDiesInItsLoginHoldsUpNobody) {
    void* list = nullptr;
    std::size_t length = 0;
    if (syscall(SYS_get_robust_list, 0, &list, &length) != 0)
        GTEST_SKIP() << "This system does not release the locks of dead processes (qemu does not)";
    const Environment server = serverOf("p256");
    pullToken();
    front->tokenIsAway = false;
    static int sessions = 0;
    sessions = front->sessions;
    const pid_t child = fork();
    if (child == 0) {
        alarm(patienceSeconds);
        front->visitor = [] {
            if (front->sessions != sessions)  // the next step is the login
                _exit(7);
        };
        serve(server);
        _exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    ASSERT_EQ(status, 7 << 8);
    EXPECT_OK(serve(server));
}

// The functions of GnuTLS that are needed to make it use a token.
class Gnutls {
public:
    explicit Gnutls(void* library) : d_library(library) {
        EXPECT_EQ(call<int(unsigned, const char*)>("gnutls_pkcs11_init")(0, nullptr), 0);  // 0: only modules that are named
        EXPECT_EQ(call<int(const char*, const char*)>("gnutls_pkcs11_add_provider")(ZVT_FRONT_DRIVER, nullptr), 0);
    }
    ~Gnutls() { call<void()>("gnutls_pkcs11_deinit")(); }
    Gnutls(const Gnutls&) = delete;
    Gnutls& operator=(const Gnutls&) = delete;

    int askForToken() const {
        unsigned flags = 0;
        return call<int(const char*, unsigned*)>("gnutls_pkcs11_token_get_flags")("pkcs11:token=tok", &flags);
    }

private:
    void* d_library;
    template <class Function>
    Function* call(const char* name) const {
        return reinterpret_cast<Function*>(dlsym(d_library, name));
    }
};

TEST_F(SharedDriver, gnutlsAndTheLibraryLeaveItToEachOther) {
    void* const library = dlopen("libgnutls.so.30", RTLD_NOW);
    if (library == nullptr)
        GTEST_SKIP() << "There is no GnuTLS for this build";
    driver().C_Finalize(nullptr);
    std::optional<Gnutls> gnutls(library);
    {
        const Environment server = serverOf("p256");
        EXPECT_OK(serve(server));
        gnutls.reset();  // GnuTLS was the first, so it finalises the driver
        EXPECT_OK(serve(server));
        gnutls.emplace(library);
        EXPECT_EQ(gnutls->askForToken(), 0);
    }
    EXPECT_EQ(gnutls->askForToken(), 0);
}

// Some objects of the library live as long as the process, so its code must stay even after the last dlclose.
TEST(Plugin, isNeverUnloaded) {
    void* const library = dlopen(ZVT_LIBRARY, RTLD_NOW);
    ASSERT_NE(library, nullptr) << dlerror();
    dlclose(library);
    EXPECT_NE(dlopen(ZVT_LIBRARY, RTLD_NOW | RTLD_NOLOAD), nullptr);
}

}  // namespace
