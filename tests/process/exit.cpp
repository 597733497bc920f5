// A process that ends while its threads are in the library.

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/wait.h>

#include <chrono>
#include <cstdlib>
#include <mutex>
#include <thread>

#include "cms/base/presence.h"
#include "peers/tokens/token.h"
#include "process/ends.h"
#include "support/coroutine.h"
#include "support/datagramend.h"
#include "support/process.h"

namespace {

// The "late handler" of the tests below: an exit handler of the application. It is registered before any use of libcrypto, so it runs after the exit
// handlers of libcrypto and of this library.
std::function<void()> farewell;
[[maybe_unused]] const int registered = std::atexit([] {
    if (farewell)
        farewell();
});

// Returns the status of a child that ends after `work`, and leaves its threads where they are.
int endAfter(const std::function<void()>& work) {
    const bool hadFailed = ::testing::Test::HasFailure();
    const pid_t child = fork();
    if (child == 0) {
        alarm(patienceSeconds);
        work();
        if (::testing::Test::HasFailure() && !hadFailed)
            std::_Exit(1);
        std::exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    return status;
}

// The object is never destroyed, because threads still use the environment while the process ends.
const Environment& makeEnvironment(int role) {
    return *new Environment(role, keyringOfBothEnds(), speaking(ZVT_PROTOCOL_TLSV13));
}

// The threads that run these functions may outlive GoogleTest, which does not survive exit(). So the functions use nothing of it.
int shakeHandsOnce(const Environment& end, int fd) {
    void* soc = nullptr;
    int code = zvt_secure_soc_open(end.handle, &soc);
    if (code == 0)
        code = zvt_attribute_set_numeric_value(soc, ZVT_FD, fd);
    if (code == 0)
        code = zvt_secure_soc_init(soc);
    if (code == 0)
        code = zvt_secure_soc_close(&soc);
    ::close(fd);
    return code;
}
void shakeHandsToTheEnd(const Environment& client, const Environment& server, std::atomic<int>& handshakes) {
    for (int code = 0, peersCode = 0; code != ZVT_INVALID_HANDLE && peersCode != ZVT_INVALID_HANDLE; ++handshakes) {
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0)
            std::_Exit(3);
        std::thread peer([&] { peersCode = shakeHandsOnce(server, ends[0]); });
        code = shakeHandsOnce(client, ends[1]);
        peer.join();
    }
}

TEST(Exit, duringHandshakesIsClean) {
    constexpr int pairs = 4, runs = 12;
    for (int run = 0; run < runs; ++run) {
        EXPECT_EQ(endAfter([&] {
                      static std::atomic<int> handshakes{0};
                      static const Environment &client = makeEnvironment(ZVT_CLIENT_SESSION), &server = makeEnvironment(ZVT_SERVER_SESSION);
                      for (int pair = 0; pair < pairs; ++pair)
                          std::thread([] { shakeHandsToTheEnd(client, server, handshakes); }).detach();
                      while (handshakes < 4 * pairs + run)
                          std::this_thread::yield();
                      farewell = [] { std::_Exit(0); };  // on a slow machine, memory that these threads still hold would count as a leak
                  }),
                  0);
    }
}

// A thread waits for a lock while the process ends, and holds another lock meanwhile. It must not stop there, because others may need the lock that
// it holds.
TEST(Exit, leavesNoLockWithWhoWaitsForAThreadAtWork) {
    EXPECT_EQ(endAfter([] {
                  makeEnvironment(ZVT_SERVER_SESSION);
                  static ZVTMutex& awaited = *new ZVTMutex;  // the threads outlive the program's global objects
                  static std::mutex heldMeanwhile;
                  static std::atomic<int> begun{0};
                  std::thread([] {
                      const ZVTPresence presence(ZVTPresence::working);
                      const std::scoped_lock guard(awaited);
                      ++begun;
                      std::this_thread::sleep_for(std::chrono::milliseconds(300));
                  }).detach();
                  while (begun != 1)
                      std::this_thread::yield();
                  std::thread([] {
                      const ZVTPresence presence(ZVTPresence::working);
                      const std::scoped_lock guard(heldMeanwhile);
                      ++begun;
                      const std::scoped_lock behindIt(awaited);
                  }).detach();
                  while (begun != 2)
                      std::this_thread::yield();
                  farewell = [] { std::_Exit(heldMeanwhile.try_lock() ? 0 : 2); };
              }),
              0);
}

// Another thread has stopped inside the connection. The close must not wait for it.
TEST(Exit, aLateHandlerCanCloseWhatOthersWaitIn) {
    EXPECT_EQ(endAfter([] {
                  static void *soc = nullptr, *env = nullptr;
                  const auto [near, far] = socketPair();
                  EXPECT_OK(zvt_environment_open(&env));
                  for (const Setting& setting :
                       speaking(ZVT_PROTOCOL_TLSV12, {{ZVT_KEYRING_DATA, keyringOfBothEnds()}, {ZVT_VALIDATION_SERVICE_ENABLE, 1}}))
                      EXPECT_OK(setting.apply(env));
                  EXPECT_OK(zvt_environment_init(env));
                  EXPECT_OK(zvt_secure_soc_open(env, &soc));
                  EXPECT_OK(zvt_attribute_set_numeric_value(soc, ZVT_FD, near));
                  std::thread([] { zvt_secure_soc_init(soc); }).detach();
                  char hello = 0;
                  EXPECT_EQ(::read(far, &hello, 1), 1);
                  farewell = [] {
                      if (zvt_secure_soc_close(&soc) != 0 || zvt_environment_close(&env) != 0)
                          std::_Exit(2);
                  };
              }),
              0);
}

// Without session protection, a thread keeps the connection locked while it waits for the peer. The handler must be able to join this thread, and
// another one that waits for the lock.
TEST(Exit, aLateHandlerCanWakeWhoKeepsAConnection) {
    EXPECT_EQ(endAfter([] {
                  static const auto ends = socketPair();
                  static void* soc = nullptr;
                  static int code = 0;
                  static const Environment& client =
                      *new Environment(ZVT_CLIENT_SESSION, keyringOfBothEnds(),
                                       speaking(ZVT_PROTOCOL_TLSV12, {{ZVT_USE_SESSION_PROTECTION_IO, ZVT_USE_SESSION_PROTECTION_IO_OFF}}));
                  EXPECT_OK(zvt_secure_soc_open(client.handle, &soc));
                  EXPECT_OK(zvt_attribute_set_numeric_value(soc, ZVT_FD, ends.second));
                  static std::thread& waiter = *new std::thread([] { code = zvt_secure_soc_init(soc); });
                  char hello = 0;
                  EXPECT_EQ(::read(ends.first, &hello, 1), 1);
                  static int askersCode = 0;
                  static std::atomic<bool> isAsking{false};
                  static std::thread& asker = *new std::thread([] {
                      int value = 0;
                      isAsking = true;
                      askersCode = zvt_attribute_get_numeric_value(soc, ZVT_FD, &value);
                  });
                  while (!isAsking)
                      std::this_thread::yield();
                  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // by then, it usually waits for the connection
                  farewell = [] {
                      ::shutdown(ends.second, SHUT_RDWR);
                      waiter.join();
                      asker.join();
                      const bool haveLeft = code == ZVT_INVALID_HANDLE && askersCode == ZVT_INVALID_HANDLE;
                      std::_Exit(haveLeft && zvt_secure_soc_close(&soc) == 0 ? 0 : 2);
                  };
              }),
              0);
}

// A callback may call the library itself, for example to ask another server about the peer's certificate. If the process ends while it waits there,
// the call around the callback must end too.
TEST(Exit, aCallbackThatWaitsInTheLibraryEndsTheCallAroundIt) {
    EXPECT_EQ(endAfter([] {
                  static const auto ends = socketPair(), otherEnds = socketPair();
                  static int code = 0;
                  static void* soc = nullptr;
                  static const Environment& server = makeEnvironment(ZVT_SERVER_SESSION);
                  static const Environment& client =
                      *new Environment(ZVT_CLIENT_SESSION, keyringOfBothEnds(), speaking(ZVT_PROTOCOL_TLSV13), [](void* environment) {
                          const auto judge = [](unsigned char*, int) {
                              Connection(makeEnvironment(ZVT_CLIENT_SESSION), otherEnds.first).handshake();
                              return 0;
                          };
                          CertValidationCallbackRecord record{judge, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_VALIDATION_CHAIN_RECEIVED};
                          EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_CERT_VALIDATION_CALLBACK, &record));
                      });
                  std::thread([] { Connection(server, ends.first).handshake(); }).detach();
                  EXPECT_OK(zvt_secure_soc_open(client.handle, &soc));
                  EXPECT_OK(zvt_attribute_set_numeric_value(soc, ZVT_FD, ends.second));
                  static std::thread& caller = *new std::thread([] { code = zvt_secure_soc_init(soc); });
                  char hello = 0;
                  EXPECT_EQ(::read(otherEnds.second, &hello, 1), 1);
                  farewell = [] {
                      ::shutdown(otherEnds.second, SHUT_RDWR);
                      caller.join();
                      std::_Exit(code == ZVT_INVALID_HANDLE && zvt_secure_soc_close(&soc) == 0 ? 0 : 2);
                  };
              }),
              0);
}

// The handler may be the destructor of a global object that owns the threads. It would hang if a stopped thread kept a lock or never returned.
TEST(Exit, aLateHandlerCanJoinThreadsAndTakeTheirLocks) {
    EXPECT_EQ(endAfter([] {
                  static const auto ends = socketPair();
                  static std::atomic<bool> isConnected{false}, isOver{false};
                  static std::mutex& lock = *new std::mutex;
                  static std::thread& reader = *new std::thread([] {
                      Connection connection(makeEnvironment(ZVT_SERVER_SESSION), ends.first);
                      connection.handshake();
                      connection.readCode();
                  });
                  static std::thread& asker = *new std::thread([] {
                      Connection connection(makeEnvironment(ZVT_CLIENT_SESSION), ends.second);
                      connection.handshake();
                      for (isConnected = true; !isOver;) {
                          const std::scoped_lock taken(lock);
                          int value = 0;
                          zvt_attribute_get_numeric_value(connection.handle, ZVT_FD, &value);
                      }
                  });
                  while (!isConnected)
                      std::this_thread::yield();
                  farewell = [] {
                      lock.lock();
                      lock.unlock();
                      isOver = true;
                      ::shutdown(ends.first, SHUT_RDWR);
                      reader.join();
                      asker.join();
                      std::_Exit(0);  // memory that these threads have taken from libcrypto after its end would count as a leak
                  };
              }),
              0);
}

// The other threads are in the middle of handshakes, but libcrypto has gone. So their calls must end without using it.
TEST(Exit, othersLeaveWhileALateHandlerWaits) {
    EXPECT_EQ(endAfter([] {
                  constexpr int pairs = 4;
                  static std::atomic<int> handshakes{0}, leavers{0};
                  static const Environment &client = makeEnvironment(ZVT_CLIENT_SESSION), &server = makeEnvironment(ZVT_SERVER_SESSION);
                  for (int pair = 0; pair < pairs; ++pair) {
                      std::thread([] {
                          shakeHandsToTheEnd(client, server, handshakes);
                          ++leavers;
                      }).detach();
                  }
                  while (handshakes < 4 * pairs)
                      std::this_thread::yield();
                  farewell = [] {
                      while (leavers < pairs)
                          std::this_thread::yield();
                      std::_Exit(0);
                  };
              }),
              0);
}

// A close waits for a reader. When the process ends, the reader stops and cannot wake the close, which must return all the same.
TEST(Exit, aLateHandlerCanJoinACloseThatWaits) {
    EXPECT_EQ(endAfter([] {
                  static const auto ends = socketPair();
                  static const Environment &client = makeEnvironment(ZVT_CLIENT_SESSION), &server = makeEnvironment(ZVT_SERVER_SESSION);
                  static Connection &near = *new Connection(client, ends.first), &far = *new Connection(server, ends.second);
                  static void* const handle = near.handle;
                  static std::atomic<bool> isConnected{false}, isReading{false};
                  IoCallbackRecord transport{};
                  transport.ioRead = [](int fd, char* buffer, int length, void*) {
                      isReading = isConnected.load();
                      return static_cast<int>(::recv(fd, buffer, static_cast<std::size_t>(length), 0));
                  };
                  EXPECT_OK(zvt_attribute_set_callback(handle, ZVT_IO_CALLBACK, &transport));
                  std::thread([] { far.handshake(); }).detach();
                  EXPECT_OK(near.handshake());
                  isConnected = true;
                  static std::thread& reader = *new std::thread([] { near.readCode(); });
                  while (!isReading)
                      std::this_thread::yield();
                  static std::thread& closer = *new std::thread([] { zvt_secure_soc_close(&near.handle); });
                  int written = 0;
                  while (zvt_secure_soc_write(handle, "", 0, &written) != ZVT_INVALID_HANDLE)
                      std::this_thread::yield();
                  farewell = [] {
                      ::shutdown(ends.first, SHUT_RDWR);
                      reader.join();
                      closer.join();
                      std::_Exit(0);
                  };
              }),
              0);
}

// The callback of one call starts another call on a separate stack, and continues before that call has ended. When the process ends, the first call
// must leave on its own stack, not on the other one.
TEST(Exit, eachCallLeavesOnItsOwnStack) {
    EXPECT_EQ(endAfter([] {
                  static std::atomic<bool> isInside{false}, isOver{false};
                  static const Environment& server = makeEnvironment(ZVT_SERVER_SESSION);
                  static const auto shakeHands = [](zvt_ioRead read) {
                      void* soc = nullptr;
                      IoCallbackRecord transport{};
                      transport.ioRead = read;
                      if (zvt_secure_soc_open(server.handle, &soc) != 0 || zvt_attribute_set_callback(soc, ZVT_IO_CALLBACK, &transport) != 0)
                          std::_Exit(4);
                      return zvt_secure_soc_init(soc);
                  };
                  // Static, so that its stack is below that of the thread: if a call begins above another one, the thread sanitizer forgets the jump
                  // target of the other one.
                  static Coroutine second([] {
                      shakeHands([](int, char*, int, void*) {
                          second.pause();
                          return 0;
                      });
                      std::_Exit(3);
                  });
                  static int code = 0;
                  static std::thread& thread = *new std::thread([] {
                      code = shakeHands([](int, char*, int, void*) {
                          second.resume();
                          isInside = true;
                          while (!isOver)
                              std::this_thread::yield();
                          return 0;
                      });
                  });
                  while (!isInside)
                      std::this_thread::yield();
                  farewell = [] {
                      isOver = true;
                      thread.join();
                      std::_Exit(code == ZVT_INVALID_HANDLE ? 0 : 2);
                  };
              }),
              0);
}

// ---- Beside a token's driver ----

// The driver makes its objects after the library has first used libcrypto. So exit() destroys them before libcrypto's, and the library must not call
// the driver after that.
class ExitWithToken : public TokenTest {
protected:
    void SetUp() override {
        if (!std::filesystem::exists(ZVT_SOFTHSM))
            GTEST_SKIP() << "There is no SoftHSM2 for this build: " ZVT_SOFTHSM;
        SoftToken::get();
    }
    static const Environment& makeServer(const Settings& more = {}) {
        return *new Environment(ZVT_SERVER_SESSION, Authority::get().trust, speaking(ZVT_PROTOCOL_TLSV13) + withKey("p256") + more);
    }
    static const Environment& makeClient() { return *new Environment(ZVT_CLIENT_SESSION, Authority::get().trust, speak(TLS13)); }
};

TEST_F(ExitWithToken, duringHandshakesIsClean) {
    constexpr int pairs = 4, runs = 8;
    for (int run = 0; run < runs; ++run) {
        EXPECT_EQ(endAfter([&] {
                      static std::atomic<int> handshakes{0};
                      static const Environment &server = makeServer(), &client = makeClient();
                      for (int pair = 0; pair < pairs; ++pair)
                          std::thread([] { shakeHandsToTheEnd(client, server, handshakes); }).detach();
                      while (handshakes < 4 * pairs + run)
                          std::this_thread::yield();
                      farewell = [] { std::_Exit(0); };
                  }),
                  0);
    }
}

// The driver has gone when the handler runs. So if the token has encrypted the records, libcrypto must encrypt the closing alert.
TEST_F(ExitWithToken, aLateHandlerCanSayGoodbyeAndCloseAll) {
    for (const int mode : {ZVT_PKCS11_SYMMETRIC_CIPHER_OFF, ZVT_PKCS11_SYMMETRIC_CIPHER_ON}) {
        EXPECT_EQ(
            endAfter([&] {
                static const auto ends = socketPair();
                static void* environment = makeServer({{ZVT_PKCS11_ACCELERATOR_MODE, mode}}).handle;
                static Connection& client = *new Connection(makeClient(), ends.first);
                static void* soc = nullptr;
                EXPECT_OK(zvt_secure_soc_open(environment, &soc));
                EXPECT_OK(zvt_attribute_set_numeric_value(soc, ZVT_FD, ends.second));
                std::thread peer([] { EXPECT_OK(client.handshake()); });
                EXPECT_OK(zvt_secure_soc_init(soc));
                peer.join();
                farewell = [] {
                    const int codes[] = {zvt_secure_soc_misc(soc, ZVT_SOC_SHUTDOWN), zvt_secure_soc_close(&soc), zvt_environment_close(&environment)};
                    char record[3] = {};
                    const bool isSealed = ::recv(ends.first, record, sizeof record, MSG_DONTWAIT) > 0;
                    std::_Exit(isSealed && codes[0] + codes[1] + codes[2] == 0 ? 0 : 2);
                };
            }),
            0);
    }
}

// Parent and children log in one by one. A process may get its turn after its driver has gone, and must not call it then.
TEST_F(ExitWithToken, whileAnotherProcessLogsInLeavesTheDriverAlone) {
    EXPECT_EQ(endAfter([] {
                  static const Environment &server = makeServer(), &client = makeClient();
                  static FrontControls& controls = *reinterpret_cast<decltype(&frontControls)>(driverFunction("frontControls"))();
                  static const auto ends = socketPair();
                  static std::atomic<int> handshakes{0};
                  static std::atomic<bool> hasDriverGone{false};
                  static int sessions = 0;
                  char none = 0;
                  pullToken();
                  controls.tokenIsAway = false;
                  sessions = controls.sessions;
                  if (fork() == 0) {
                      alarm(patienceSeconds);
                      ::close(ends.first);
                      controls.visitor = [] {
                          char end = 0;
                          if (controls.sessions != sessions && ::send(ends.second, "", 1, MSG_NOSIGNAL) == 1)  // this child may log in now
                              ::recv(ends.second, &end, 1, 0);
                      };
                      connect(client, server);
                      std::_Exit(0);
                  }
                  ::close(ends.second);
                  EXPECT_EQ(::recv(ends.first, &none, 1, 0), 1);
                  controls.visitor = [] {
                      if (hasDriverGone)
                          std::_Exit(3);
                  };
                  std::thread([] { shakeHandsToTheEnd(client, server, handshakes); }).detach();
                  while (controls.sessions == sessions)
                      std::this_thread::yield();
                  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // for the wait to begin
                  farewell = [] {
                      hasDriverGone = true;
                      ::close(ends.first);  // ends the other login
                      std::this_thread::sleep_for(std::chrono::milliseconds(200));
                      std::_Exit(0);
                  };
              }),
              0);
}

// ---- After the end of libcrypto ----

TEST(Exit, aLateHandlerIsToldThatNoHandshakeCanBegin) {
    for (const int version : {ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13}) {
        EXPECT_EQ(endAfter([&] {
                      static const auto ends = socketPair();
                      static void* soc = nullptr;
                      static const Environment& client = *new Environment(ZVT_CLIENT_SESSION, keyringOfBothEnds(), speaking(version));
                      farewell = [] {
                          const bool isOpen =
                              zvt_secure_soc_open(client.handle, &soc) == 0 && zvt_attribute_set_numeric_value(soc, ZVT_FD, ends.first) == 0;
                          const int code = zvt_secure_soc_init(soc);
                          std::_Exit(isOpen && code == ZVT_INVALID_STATE && zvt_secure_soc_close(&soc) == 0 ? 0 : 2);
                      };
                  }),
                  0);
    }
}

TEST(Exit, aLateHandlerCanCloseATracedEnvironment) {
    const pki::Folder folder;
    EXPECT_EQ(endAfter([&] {
                  static void* environment = makeEnvironment(ZVT_CLIENT_SESSION).handle;
                  zvt_start_trace(folder.path("trace").c_str(), ~0U, ~0U);
                  farewell = [] { std::_Exit(zvt_environment_close(&environment) == 0 ? 0 : 2); };
              }),
              0);
}

// The first call of the library may come when libcrypto has gone already, for example from a destructor. This program has used the library before, so
// the test loads a fresh copy.
TEST(Exit, aLateHandlerIsToldThatNoEnvironmentCanBegin) {
    EXPECT_EQ(endAfter([] {
                  keyringOfBothEnds();  // uses libcrypto, so it is made before
                  static void* const library = dlopen(ZVT_LIBRARY, RTLD_NOW);
                  ASSERT_NE(library, nullptr) << dlerror();
                  farewell = [] {
                      const auto find = [](auto* function, const char* name) { return reinterpret_cast<decltype(function)>(dlsym(library, name)); };
                      const auto open = find(zvt_environment_open, "zvt_environment_open");
                      const auto set = find(zvt_attribute_set_buffer, "zvt_attribute_set_buffer");
                      const auto init = find(zvt_environment_init, "zvt_environment_init");
                      const auto close = find(zvt_environment_close, "zvt_environment_close");
                      void* environment = nullptr;
                      const bool isOpen = open(&environment) == 0 && set(environment, ZVT_KEYRING_FILE, "keys.pem", 0) == 0;
                      std::_Exit(isOpen && init(environment) == ZVT_INVALID_STATE && close(&environment) == 0 ? 0 : 2);
                  };
              }),
              0);
}

// ---- Beside threads that never return ----

// Java freezes threads that return to it while it ends.
std::atomic<bool> isFrozen{false};
void freeze() {
    if (isFrozen.exchange(true))
        return;
    for (;;)
        ::pause();
}

// Runs `call` on a thread that freezes in it. No other thread freezes.
void freezeIn(void (*call)()) {
    std::thread(call).detach();
    while (!isFrozen)
        std::this_thread::yield();
}

TEST(Exit, aLateHandlerCanCloseWhatAFrozenThreadHolds) {
    EXPECT_EQ(endAfter([] {
                  static const auto ends = socketPair();
                  static void *soc = nullptr, *environment = nullptr;
                  static const Environment& server = makeEnvironment(ZVT_SERVER_SESSION);
                  environment = (new Environment(ZVT_CLIENT_SESSION, keyringOfBothEnds(), speaking(ZVT_PROTOCOL_TLSV13), [](void* handle) {
                                    const auto judge = [](unsigned char*, int) {
                                        freeze();
                                        return 0;
                                    };
                                    CertValidationCallbackRecord record{judge, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_VALIDATION_CHAIN_RECEIVED};
                                    EXPECT_OK(zvt_attribute_set_callback(handle, ZVT_CERT_VALIDATION_CALLBACK, &record));
                                }))->handle;
                  std::thread([] { Connection(server, ends.first).handshake(); }).detach();
                  EXPECT_OK(zvt_secure_soc_open(environment, &soc));
                  EXPECT_OK(zvt_attribute_set_numeric_value(soc, ZVT_FD, ends.second));
                  freezeIn([] { zvt_secure_soc_init(soc); });
                  farewell = [] {
                      const bool areTold =
                          zvt_secure_soc_misc(soc, ZVT_SOC_SHUTDOWN) == ZVT_ERROR_TIMEOUT && zvt_secure_soc_close(&soc) == ZVT_ERROR_TIMEOUT;
                      std::_Exit(areTold && zvt_environment_close(&environment) == 0 ? 0 : 2);
                  };
              }),
              0);
}

// The library asks an application's cache while it holds the lock of the session. Another thread may wait for that lock, and an exit handler for that
// thread.
TEST(Exit, aLateHandlerCanForgetASessionThatAFrozenThreadHolds) {
    EXPECT_EQ(endAfter([] {
                  static void* environment = nullptr;
                  environment = (new Environment(ZVT_CLIENT_SESSION, keyringOfBothEnds(), speaking(ZVT_PROTOCOL_TLSV12), [](void* handle) {
                                    SidCacheCallbackRecord cache{};
                                    cache.getSession = [](const unsigned char*, int, int) -> sessionRecordBuffer* {
                                        freeze();
                                        return nullptr;
                                    };
                                    cache.putSession = [](sessionRecordBuffer*, const unsigned char*, int, int) {};
                                    cache.deleteSession = [](const unsigned char*, int, int) {};
                                    cache.freeSession = [](sessionRecordBuffer*) {};
                                    EXPECT_OK(zvt_attribute_set_callback(handle, ZVT_SID_CACHE_CALLBACK, &cache));
                                }))->handle;
                  static const auto forget = [] { return zvt_environment_misc_ex(&environment, ZVT_ENV_FORGET_CLIENT_SESSION, "peer", 4); };
                  freezeIn([] { forget(); });
                  static int code = 0;
                  static std::thread& other = *new std::thread([] { code = forget(); });
                  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // by then, the thread usually waits for the lock
                  farewell = [] {
                      other.join();
                      std::_Exit(code == ZVT_INVALID_HANDLE && forget() == ZVT_INVALID_SESSION ? 0 : 2);
                  };
              }),
              0);
}

// A closing alert has to wait until the write under way is complete, but a frozen thread never completes it. The call must answer an error, because
// programs repeat it for as long as it answers that they should wait.
TEST(Exit, aLateHandlerDoesNotWaitForAFrozenWriter) {
    static Connection *near = nullptr, *far = nullptr;
    void (*const writers[])() = {[] { zvt_secure_soc_misc(near->handle, ZVT_SOC_RENEGOTIATE); },
                                 [] {
                                     int written = 0;
                                     zvt_secure_soc_write(near->handle, "late", 4, &written);
                                 }};
    for (int i = 0; i < 4; ++i) {
        const int hasEvents = i % 2;
        EXPECT_EQ(endAfter([&] {
                      static const auto ends = socketPair();
                      static std::atomic<bool> isConnected{false};
                      const Settings settings = speaking(ZVT_PROTOCOL_TLSV13, {{ZVT_USE_IO_EVENTS, hasEvents}});
                      near = new Connection(*new Environment(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings), ends.first);
                      far = new Connection(makeEnvironment(ZVT_SERVER_SESSION), ends.second);
                      IoCallbackRecord transport{};
                      transport.ioWrite = [](int fd, char* buffer, int length, void*) {
                          if (isConnected)
                              freeze();
                          return static_cast<int>(::send(fd, buffer, static_cast<std::size_t>(length), MSG_NOSIGNAL));
                      };
                      EXPECT_OK(zvt_attribute_set_callback(near->handle, ZVT_IO_CALLBACK, &transport));
                      std::thread peer([] { EXPECT_OK(far->handshake()); });
                      EXPECT_OK(near->handshake());
                      peer.join();
                      isConnected = true;
                      freezeIn(writers[i / 2]);
                      farewell = [] {
                          const bool isTold = near->shutdown() == ZVT_ERROR_IO;
                          std::_Exit(isTold && zvt_secure_soc_close(&near->handle) == 0 ? 0 : 2);
                      };
                  }),
                  0)
            << (i / 2 == 0 ? "renegotiation" : "write") << ", events: " << hasEvents;
    }
}

TEST(Exit, aLateHandlerDoesNotWaitForAFrozenWriterOfDatagrams) {
    EXPECT_EQ(endAfter([] {
                  static DatagramEnd &near = *new DatagramEnd, &far = *new DatagramEnd;
                  const Settings settings = speaking(ZVT_PROTOCOL_DTLSV12, {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
                  EXPECT_OK(near.open((new Environment(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings))->handle));
                  EXPECT_OK(far.open((new Environment(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings))->handle));
                  int codes[] = {-1, -1};
                  for (int turn = 0; turn < 100 && (codes[0] != 0 || codes[1] != 0); ++turn) {
                      DatagramEnd &own = turn % 2 == 0 ? near : far, &other = turn % 2 == 0 ? far : near;
                      int& code = codes[turn % 2];
                      code = code != 0 ? own.handshake() : 0;
                      own.deliverTo(other);
                  }
                  EXPECT_EQ(std::pair(codes[0], codes[1]), std::pair(0, 0));
                  near.whenWriting = [](int length) {
                      freeze();
                      return length;
                  };
                  freezeIn([] { near.write("late"); });
                  farewell = [] {
                      const bool isTold = near.operate(ZVT_SOC_SHUTDOWN) == ZVT_ERROR_IO;
                      std::_Exit(isTold && zvt_secure_soc_close(&near.handle) == 0 ? 0 : 2);
                  };
              }),
              0);
}

// If a closing alert followed, the peer would mistake the incomplete data for the whole.
TEST(Exit, aLateHandlerSaysNoGoodbyeBehindHalfAWrite) {
    EXPECT_EQ(endAfter([] {
                  static const auto ends = socketPair();
                  static Connection &near = *new Connection(makeEnvironment(ZVT_CLIENT_SESSION), ends.first),
                                    &far = *new Connection(makeEnvironment(ZVT_SERVER_SESSION), ends.second);
                  std::thread peer([] { EXPECT_OK(far.handshake()); });
                  EXPECT_OK(near.handshake());
                  peer.join();
                  EXPECT_EQ(fcntl(ends.first, F_SETFL, O_NONBLOCK), 0);
                  std::thread([] {
                      const std::string data(8 << 20, 'x');
                      int written = 0;
                      EXPECT_EQ(zvt_secure_soc_write(near.handle, data.data(), static_cast<int>(data.size()), &written), ZVT_WOULD_BLOCK);
                  }).join();
                  farewell = [] { std::_Exit(near.shutdown() == ZVT_ERROR_IO && zvt_secure_soc_close(&near.handle) == 0 ? 0 : 2); };
              }),
              0);
}

TEST(Exit, aLateHandlerCanCloseTheEnvironmentOfAFrozenHook) {
    for (const int id : {ZVT_TRACE_HOOK, ZVT_YCAP_CALLBACK}) {
        EXPECT_EQ(endAfter([&] {
                      static void* environment = nullptr;
                      makeEnvironment(ZVT_CLIENT_SESSION);
                      EXPECT_OK(zvt_environment_open(&environment));
                      EXPECT_OK(zvt_attribute_set_callback(environment, id, reinterpret_cast<void*>(freeze)));
                      zvt_start_trace(nullptr, ~0U, ~0U);
                      freezeIn([] {
                          void* other = environment;
                          zvt_environment_misc(&other, ZVT_ENV_UNEXPECTED_FAILURE);
                      });
                      farewell = [] { std::_Exit(zvt_environment_close(&environment) == 0 ? 0 : 2); };
                  }),
                  0);
    }
}

// A hook may end its thread, as Python does with daemon threads shortly before exit(). The thread must stay in the hook, because the library's state
// would not survive the unwinding of its stack. moments.cpp tests the other functions of the application.
TEST(Exit, threadsThatEndInAHookStayThere) {
    for (const int id : {ZVT_TRACE_HOOK, ZVT_YCAP_CALLBACK, ZVT_ENVIRONMENT_CLOSE_CALLBACK}) {
        EXPECT_EQ(endAfter([&] {
                      static void* environment = nullptr;
                      static std::atomic<bool> isInside{false};
                      void (*const leave)() = [] {
                          isInside = true;
                          pthread_exit(nullptr);
                      };
                      EXPECT_OK(zvt_environment_open(&environment));
                      EXPECT_OK(zvt_attribute_set_callback(environment, id, reinterpret_cast<void*>(leave)));
                      zvt_start_trace(nullptr, ~0U, ~0U);
                      std::thread([] {
                          void* other = environment;
                          zvt_environment_misc(&other, ZVT_ENV_UNEXPECTED_FAILURE);
                          zvt_environment_close(&other);
                      }).detach();
                      while (!isInside)
                          std::this_thread::yield();
                      std::this_thread::sleep_for(std::chrono::milliseconds(20));  // if the stack were unwound, the process could crash now
                      farewell = [] { std::_Exit(0); };
                  }),
                  0);
    }
}

}  // namespace
