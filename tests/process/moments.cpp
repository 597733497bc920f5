// A connection and its environment are closed at every moment of their life: once in each call of an application's function, while that call still
// runs and other threads use the connection. After that, the peer is silent. In a second test, the calling thread ends itself at each such moment.

#include <poll.h>
#include <sys/wait.h>

#include <atomic>
#include <semaphore>
#include <thread>

#include "peers/tokens/token.h"
#include "process/ends.h"
#include "support/lists.h"

namespace {

// With environmentAlone, the test never closes the connection itself, only the environment that it
// belongs to.
enum class Way { connectionFirst, environmentAlone };

// The end under test plays the role that isServer tells, and the peer takes the other one. With
// hasWorkers, the handshake runs with events, and the validation service replaces the validation
// callback.
struct Scene {
    const char* name;
    int version;
    bool isServer, hasWorkers;
    Way way;
    // The label of the key. A value other than "own" makes the test set up a token and log in to
    // it.
    const char* key = "own";
};
// GoogleTest finds this function by its name, and PrintToStringParamName turns the output into a
// part of the test's name. So the names of scenes must be unique within a suite, and may not
// contain spaces or punctuation.
void PrintTo(const Scene& scene, std::ostream* out) {
    *out << scene.name;
}

// The data shared by the threads of one run.
class Stage {
public:
    static constexpr int mostLateCalls = 20000;  // after these, the peer breaks off, because a close that does not succeed would hang the test

    const std::string key;

    // Most callbacks get no pointer that could lead to the stage, so they find it through
    // `current`. Hence only one stage can be in use at a time in a process.
    Stage(int moment, const std::string& ownKey) : key(ownKey), d_moment(moment) { current = this; }
    ~Stage() {
        // The clock's loop ends only when it sees this flag, so the flag must be set before the
        // join.
        isOver = true;
        d_clock.join();
    }
    Stage(const Stage&) = delete;
    Stage& operator=(const Stage&) = delete;
    static inline Stage* current;

    // The time since the last call of an application's function. On a busy machine, where threads wait long for their turn, these milliseconds are
    // longer.
    int quietMilliseconds() const { return d_now - d_lastReturn; }

    // Every function that the library calls begins with such an object. It counts the call, and starts the close if this is the chosen moment.
    struct Visit {
        Visit() { current->pass(); }
        // Runs when the function of the application returns, so the quiet time covers only what
        // the library does between two calls.
        ~Visit() { current->d_lastReturn = current->d_now.load(); }
        Visit(const Visit&) = delete;
        Visit& operator=(const Visit&) = delete;
    };

    // Called by the chosen call, or by the speaker when its conversation has ended, so the waiting
    // thread wakes in both cases. The quiet time starts anew here. The flag is set before the
    // release, so readWithCare is already silent when the close begins.
    void startClose() {
        isClosing = true;
        d_lastReturn = d_now.load();
        d_start.release();
    }
    // The wait is limited, so that a conversation that hangs makes the test fail and does not
    // block it forever.
    bool awaitStart() { return d_start.try_acquire_for(std::chrono::seconds(patience())); }
    // Asking has a side effect: once the close has begun, each question counts as a late call.
    bool isSilent() { return isClosing && ++lateCalls > 0; }
    // Moments are numbered from 0. For moment 3, this becomes true with the fourth call, when
    // d_calls goes from 3 to 4.
    bool hasCome() const { return d_calls > d_moment; }

    // These three follow one another: the close has been asked for, the connection's close has
    // returned, and the peer and the clock shall stop.
    std::atomic<bool> isClosing{false}, isClosed{false}, isOver{false};
    std::atomic<int> callsAfterClose{0}, lateCalls{0};
    bool endsThread = false;

private:
    const int d_moment;
    std::atomic<int> d_calls{0};
    // May be released twice, by the chosen call and by the end of the conversation. Only one
    // release is awaited.
    std::counting_semaphore<> d_start{0};
    std::atomic<int> d_now{0}, d_lastReturn{0};
    // Must stay the last member: the thread starts while the stage is being constructed, and reads
    // isOver and d_now, which have to be initialised by then.
    std::thread d_clock{[this] {
        for (; !isOver; ++d_now)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }};

    void pass() {
        if (isClosed)
            ++callsAfterClose;
        // The increment is atomic, so of several threads that call at once, exactly one gets the
        // chosen number and starts the close.
        if (d_calls++ == d_moment) {
            startClose();
            // The close has to be started before this, because pthread_exit does not return. The
            // destructor of Visit plays no part in waking the waiting thread.
            if (endsThread)
                pthread_exit(nullptr);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));  // for the close to begin
        }
    }
};

// After the close has begun, returns at least every few milliseconds, like an application's function whose socket was shut down.
int readWithCare(int fd, char* buffer, int length, void*) {
    Stage& stage = *Stage::current;
    // Comes before the loop, so if this is the chosen call, isClosing is already set at the first
    // look, and the call returns without touching the socket.
    const Stage::Visit visit;
    for (;;) {
        if (stage.isSilent()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            // Up to the limit, the library hears that there is nothing to read yet, so the close
            // must succeed without help from the peer. At the limit, the error makes the
            // connection fail.
            return stage.lateCalls < Stage::mostLateCalls ? ZVT_IO_WOULD_BLOCK : -1;
        }
        // Neither this nor the short poll below blocks for long. So a call that is waiting when
        // the close begins notices it after about 5 ms.
        const ssize_t count = recv(fd, buffer, static_cast<std::size_t>(length), MSG_DONTWAIT);
        if (count >= 0)
            return static_cast<int>(count);
        pollfd wanted{fd, POLLIN, 0};
        poll(&wanted, 1, 5);
    }
}
int writeWithCare(int fd, char* buffer, int length, void*) {
    const Stage::Visit visit;
    // Unlike reading, writing goes on after the close has begun. MSG_NOSIGNAL turns a write to a
    // closed socket into an error, where a SIGPIPE would end the whole test program.
    return static_cast<int>(send(fd, buffer, static_cast<std::size_t>(length), MSG_NOSIGNAL | MSG_DONTWAIT));
}
int tryAgain(void*, int, int, time_t, int, int) {
    const Stage::Visit visit;
    return 0;
}
int readDatagram(void*, int fd, char* buffer, int length, void* userData) {
    // Has no Visit of its own, because readWithCare makes one, and the call would otherwise count
    // twice. The same holds for writeDatagram.
    return readWithCare(fd, buffer, length, userData);
}
int writeDatagram(void*, int fd, char* buffer, int length, void* userData) {
    return writeWithCare(fd, buffer, length, userData);
}
// The functions of the peer make no Visit, because only calls from the end under test are numbered
// as moments.
int readOfPeer(void*, int fd, char* buffer, int length, void*) {
    pollfd wanted{fd, POLLIN, 0};
    poll(&wanted, 1, 50);  // the timer of DTLS needs its turn
    // Looked at after the poll, so the peer hears of the end within about 50 ms even if no data
    // come.
    if (Stage::current->isOver)
        return 0;
    return static_cast<int>(recv(fd, buffer, static_cast<std::size_t>(length), MSG_DONTWAIT));
}
int writeOfPeer(void*, int fd, char* buffer, int length, void*) {
    return static_cast<int>(send(fd, buffer, static_cast<std::size_t>(length), MSG_NOSIGNAL | MSG_DONTWAIT));
}
int acceptChain(unsigned char*, int) {
    const Stage::Visit visit;
    return 0;
}
int chooseKey(void* soc) {
    const Stage::Visit visit;
    // The callback gets only the handle of the connection, so the label comes from the stage.
    return zvt_attribute_set_buffer(soc, ZVT_KEYRING_LABEL, Stage::current->key.c_str(), 0);
}
void noteEvent(void*, void*) {
    const Stage::Visit visit;
}
// Called through the visitor of the token's driver, so moments also fall into calls that the
// library makes to the driver.
void noteCallOfDriver() {
    const Stage::Visit visit;
}
void noteKeys(void*) {
    const Stage::Visit visit;
}
sessionRecordBuffer* findNoSession(const unsigned char*, int, int) {
    const Stage::Visit visit;
    return nullptr;
}
void takeSession(sessionRecordBuffer*, const unsigned char*, int, int) {
    const Stage::Visit visit;
}
void dropSession(const unsigned char*, int, int) {
    const Stage::Visit visit;
}
// Since findNoSession never returns a record, there is nothing to free, and the call is not
// counted.
void freeNoSession(sessionRecordBuffer*) {}

// Certificates whose revocation list is first looked for in a directory, which is dead, and then on the web.
struct Papers {
    const pki::Identity root = pki::makeAuthority("Root");
    const pki::Options named = {
        .extensions = {{"crlDistributionPoints", "URI:ldap://directory.test/cn=list?certificateRevocationList,URI:http://web.test/list"}}};
    const std::string keyring = pki::keyring({{pki::makeLeaf("localhost", root, named), "own"}}, {root, Authority::get().root});
    const std::string list = pki::revocationList(root);

    // The papers are made once, at the first use, and then shared by all scenes. The fixture asks
    // for them in its constructor, so a child that is forked later inherits them ready-made.
    static const Papers& get() {
        static const Papers papers;
        return papers;
    }
};
int refuseDirectory(void*, LdapInitRecord*, int*) {
    const Stage::Visit visit;
    return 1;
}
int fetchList(void*, const char*, const char*, int, const char*, const char*, char* buffer, int* length, int* status) {
    const Stage::Visit visit;
    const std::string& list = Papers::get().list;
    *status = 200;
    *length = static_cast<int>(list.size());
    // Without a buffer, only the status and the length are reported.
    if (buffer != nullptr)
        list.copy(buffer, list.size());
    return 0;
}

// These codes ask for the same call again. Any other code, 0 included, ends the loop in `repeat`.
bool isWait(int code) {
    constexpr int waits[] = {ZVT_EVENT_IO_WANT_READ, ZVT_EVENT_IO_WANT_WRITE, ZVT_EVENT_WANT_VALIDATE, ZVT_EVENT_WANT_HANDSHAKE, ZVT_WOULD_BLOCK};
    return std::ranges::find(waits, code) != std::end(waits);
}
// Has no limit of its own: it goes on until the call returns something other than a wait. When a
// close has begun, this is what lets the speaker's thread end.
template <class Call>
int repeat(Call call) {
    int code = 0;
    while (isWait(code = call()))
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return code;
}

// One end of the conversation. All functions return a code.
struct End {
    void* const handle;

    // After the handshake come four rounds, each with one message in both directions: plain, after
    // a renegotiation, after a request for a certificate, and plain again. The two ends must be
    // called with opposite values of speaksFirst, so that one writes while the other reads. Here
    // it is the client that speaks first.
    int converse(bool speaksFirst) const {
        int code = repeat([&] { return zvt_secure_soc_init(handle); });
        for (const int operation : {0, speaksFirst ? ZVT_SOC_RENEGOTIATE : 0, ZVT_SOC_REQUEST_CERTIFICATE, 0}) {
            if (code == 0 && operation != 0)  // not all ends support this
                repeat([&] { return zvt_secure_soc_misc(handle, operation); });
            // The end that speaks first gets {true, false}, so it writes and then reads; the other
            // gets {false, true}. After the first failure, the code is kept and no further call is
            // made.
            for (const bool speaks : {speaksFirst, !speaksFirst})
                code = code != 0 ? code : speaks ? write() : read();
        }
        return code;
    }

private:
    int write() const {
        int written = 0;
        return repeat([&] { return zvt_secure_soc_write(handle, "ping", 4, &written); });
    }
    int read() const {
        // Exactly as long as the "ping" of the other end.
        char data[4];
        int count = 0;
        return repeat([&] { return zvt_secure_soc_read(handle, data, sizeof data, &count); });
    }
};

// Runs in a thread of its own, to have queries under way while the handle is closed. Their results
// do not matter. The loop ends only when the handle has become invalid.
void askAround(void* handle) {
    cms_cert_data_elem_t* elements = nullptr;
    int count = 0, value = 0;
    while (zvt_attribute_get_enum(handle, ZVT_PROTOCOL_USED, &value) != ZVT_INVALID_HANDLE) {
        zvt_attribute_get_cert_info(handle, ZVT_CERT_INFO_PEER, &elements, &count);
        zvt_get_cert_by_label(handle, "", &elements, &count);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

int typeOf(bool isServer) {
    return isServer ? ZVT_SERVER_SESSION_WITH_CL_AUTH : ZVT_CLIENT_SESSION;
}

// Holds what all moments of a scene share: the settings of both ends and the environment of the
// peer. The environment under test, the connections and the sockets are made anew for each moment.
// The members depend on each other in the order of their declaration.
class Closes : public TokenTest, public ::testing::WithParamInterface<Scene> {
protected:
    const Scene& scene = GetParam();
    const bool hasToken = std::string_view(scene.key) != "own";
    const Settings common = speaking(scene.version, {{ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}});
    const Environment peers{typeOf(!scene.isServer), Papers::get().keyring, common};

    void SetUp() override {
        // The scenes without a token skip the setup of the base class, and visitDriver checks the
        // same flag before it touches `front`.
        if (hasToken)
            TokenTest::SetUp();
    }
    void visitDriver(void (*visitor)()) const {
        if (hasToken)
            front->visitor = visitor;
    }

    void* openEnvironment() const {
        void* environment = nullptr;
        EXPECT_OK(zvt_environment_open(&environment));
        EXPECT_OK(zvt_attribute_set_enum(environment, ZVT_SESSION_TYPE, typeOf(scene.isServer)));
        EXPECT_OK((Setting{ZVT_KEYRING_DATA, Papers::get().keyring}.apply(environment)));
        Settings settings = common;
        settings.push_back({ZVT_LDAP_SERVER, "URI"});
        if (hasToken)
            settings = settings + loggedIn() + Settings{{ZVT_KEYRING_LABEL, scene.key}};
        // With these settings, the library has work to do outside the calls of the speaker, so the
        // close also meets validations that are under way.
        if (scene.hasWorkers) {
            settings.insert(settings.end(), {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1},
                                             {ZVT_VALIDATION_STATUS_CACHE_SIZE, 10},
                                             {ZVT_USE_VALIDATION_EVENTS, 1},
                                             {ZVT_VALIDATION_SERVICE_ENABLE, 1}});
        }
        // The number of the setting goes into the message, because a failure in a loop would not
        // tell which one it was.
        for (const Setting& setting : settings)
            EXPECT_TRUE(succeeded(std::to_string(setting.id).c_str(), setting.apply(environment)));
        IoCallbackRecord transport{readWithCare, writeWithCare, nullptr, nullptr, tryAgain};
        DtlsIoCallbackRecord datagrams{ZVT_DTLS_IO_VERSION, readDatagram, writeDatagram};
        CertValidationCallbackRecord judge{acceptChain, ZVT_VALIDATION_AFTER_LIBRARY, ZVT_VALIDATION_CHAIN_RECEIVED};
        SidCacheCallbackRecord sessions{findNoSession, takeSession, dropSession, freeNoSession};
        const std::pair<int, void*> callbacks[] = {{ZVT_IO_CALLBACK, &transport},
                                                   {ZVT_SID_CACHE_CALLBACK, &sessions},
                                                   {ZVT_LDAP_INIT, reinterpret_cast<void*>(refuseDirectory)},
                                                   {ZVT_CURL_CALLBACK, reinterpret_cast<void*>(fetchList)},
                                                   {ZVT_DTLS_IO_CALLBACK, &datagrams},
                                                   {ZVT_CLIENT_CERT_CALLBACK, reinterpret_cast<void*>(chooseKey)},
                                                   {ZVT_PEER_CERT_READY_CALLBACK, reinterpret_cast<void*>(noteEvent)},
                                                   {ZVT_VALIDATION_DONE_CALLBACK, reinterpret_cast<void*>(noteEvent)},
                                                   {ZVT_CIPHER_SESSION_RESET, reinterpret_cast<void*>(noteKeys)}};
        for (const auto& [id, callback] : callbacks)
            EXPECT_TRUE(succeeded(std::to_string(id).c_str(), zvt_attribute_set_callback(environment, id, callback)));
        // With workers, the validation is left to the service that was enabled above, so this
        // callback is not set.
        if (!scene.hasWorkers) {
            EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_CERT_VALIDATION_CALLBACK, &judge));
        }
        EXPECT_OK(zvt_environment_init(environment));
        return environment;
    }

    // Closes during the call with this number, counted over all functions of the application. Returns false if the conversation has fewer calls.
    bool closeAt(int moment) const {
        // Declared first, because the callbacks registered below look it up through
        // Stage::current, and so that it is destroyed last, after the peer's connection.
        Stage stage(moment, scene.key);
        int sockets[2];
        EXPECT_EQ(socketpair(AF_UNIX, isDatagram() ? SOCK_DGRAM : SOCK_STREAM, 0, sockets), 0);
        void *environment = openEnvironment(), *own = nullptr;
        Connection peer(peers, sockets[0]);
        DtlsIoCallbackRecord datagrams{ZVT_DTLS_IO_VERSION, readOfPeer, writeOfPeer};
        EXPECT_OK(zvt_attribute_set_callback(peer.handle, ZVT_DTLS_IO_CALLBACK, &datagrams));
        EXPECT_OK(zvt_secure_soc_open(environment, &own));
        EXPECT_OK(zvt_attribute_set_numeric_value(own, ZVT_FD, sockets[1]));

        // Set only now, so that what the driver did while the environment was opened does not
        // count as a moment.
        visitDriver(noteCallOfDriver);
        int code = -1;
        std::thread partner([&] { End{peer.handle}.converse(scene.isServer); });
        // The handle is captured by value, because the main thread passes the address of `own` to
        // the close while this thread still uses the handle.
        std::thread speaker([&, handle = own] {
            code = End{handle}.converse(!scene.isServer);
            // Wakes the main thread if the conversation ended before the chosen moment came. Then
            // the close meets an idle connection.
            stage.startClose();
        });
        std::thread asker(askAround, own);
        EXPECT_TRUE(stage.awaitStart());
        // The close is the argument, so it has returned before this body runs. The limit is not
        // for its whole duration, but for the time since a function of the application last
        // returned, or since the close was started.
        const auto expectPromptness = [&](int result) {
            EXPECT_LT(stage.quietMilliseconds(), 1000) << moment;
            EXPECT_OK(result);
        };
        if (scene.way == Way::connectionFirst)
            expectPromptness(zvt_secure_soc_close(&own));
        expectPromptness(zvt_environment_close(&environment));
        // If only the environment was closed, a late call is not held against the library, so the
        // flag stays false and pass() counts nothing.
        stage.isClosed = scene.way == Way::connectionFirst;
        speaker.join();
        // Returns only if the closes above have made the handle invalid, also where the
        // environment was closed alone.
        asker.join();
        // Only now may the peer learn of the end, since until here the library had to manage with
        // a silent one. Without this and the flag, the partner could wait forever for data.
        shutdown(sockets[1], SHUT_RDWR);
        stage.isOver = true;
        partner.join();
        // The stage is gone after the return, and a later call of the driver would reach it
        // through Stage::current.
        visitDriver(nullptr);
        ::close(sockets[1]);
        EXPECT_EQ(stage.callsAfterClose, 0) << moment;
        EXPECT_LT(stage.lateCalls, Stage::mostLateCalls) << moment;
        // An error is allowed only if the close came in the middle. A conversation with fewer
        // calls must have run to its end with 0.
        EXPECT_TRUE(code == 0 || stage.hasCome()) << moment << ": " << code;
        return stage.hasCome();
    }
    bool isDatagram() const { return scene.version == ZVT_PROTOCOL_DTLSV12; }

    // Runs the conversation in a child, and ends the thread that makes the call with this number. Returns the status of the child: 0, or an exit with
    // 1 if the conversation has fewer calls.
    int endThreadAt(int moment) const {
        // The child is needed because the ended thread may leave locks or memory behind, and
        // because a crash must not take the test program with it.
        const pid_t child = fork();
        if (child == 0) {
            // If the child hangs, SIGALRM ends it, and the parent sees a status other than 0 and
            // 256.
            alarm(patienceSeconds);
            // This and the peer's connection are never deleted, because the detached threads use
            // them until the process ends. For the same reason, the child leaves only through
            // _Exit, which runs no destructors.
            Stage& stage = *new Stage(moment, scene.key);
            stage.endsThread = true;
            int sockets[2];
            void* own = nullptr;
            if (socketpair(AF_UNIX, isDatagram() ? SOCK_DGRAM : SOCK_STREAM, 0, sockets) != 0 || zvt_secure_soc_open(openEnvironment(), &own) != 0 ||
                zvt_attribute_set_numeric_value(own, ZVT_FD, sockets[1]) != 0)
                std::_Exit(2);
            Connection& peer = *new Connection(peers, sockets[0]);
            DtlsIoCallbackRecord datagrams{ZVT_DTLS_IO_VERSION, readOfPeer, writeOfPeer};
            zvt_attribute_set_callback(peer.handle, ZVT_DTLS_IO_CALLBACK, &datagrams);
            std::thread([&] { End{peer.handle}.converse(scene.isServer); }).detach();
            // The references stay valid, since the main thread of the child does not leave this
            // block before _Exit. If this thread is ended at the chosen moment, pass() has already
            // called startClose.
            std::thread([&] {
                End{own}.converse(!scene.isServer);
                stage.startClose();
            }).detach();
            const bool isInTime = stage.awaitStart();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));  // if the stack were unwound, the process could crash now
            // The child exits with 3 if nothing started the close in time, with 0 if the chosen
            // call came, and with 1 if the conversation ended before it.
            std::_Exit(!isInTime ? 3 : stage.hasCome() ? 0 : 1);
        }
        int status = -1;
        waitpid(child, &status, 0);
        return status;
    }
};

INSTANTIATE_TEST_SUITE_P(Of, Closes,
                         ::testing::Values(Scene{"AServer", ZVT_PROTOCOL_TLSV12, true, false, Way::connectionFirst},
                                           Scene{"AServerOfTLS13", ZVT_PROTOCOL_TLSV13, true, false, Way::connectionFirst},
                                           Scene{"AServerWithWorkers", ZVT_PROTOCOL_TLSV13, true, true, Way::connectionFirst},
                                           Scene{"ADTLSServer", ZVT_PROTOCOL_DTLSV12, true, false, Way::environmentAlone},
                                           Scene{"ADTLSClient", ZVT_PROTOCOL_DTLSV12, false, false, Way::connectionFirst},
                                           Scene{"AClient", ZVT_PROTOCOL_TLSV12, false, false, Way::environmentAlone},
                                           Scene{"AClientOfTLS13", ZVT_PROTOCOL_TLSV13, false, false, Way::connectionFirst},
                                           Scene{"AClientWithWorkers", ZVT_PROTOCOL_TLSV12, false, true, Way::connectionFirst},
                                           Scene{"AServerWithAToken", ZVT_PROTOCOL_TLSV12, true, false, Way::connectionFirst, "tok:rsa"},
                                           Scene{"AClientWithAToken", ZVT_PROTOCOL_TLSV13, false, false, Way::environmentAlone, "tok:client"}),
                         ::testing::PrintToStringParamName());

TEST_P(Closes, ComeThroughAtEveryMoment) {
    constexpr int fewest = 10;
    int moment = 0;
    // If the conversation has 37 calls, the moments 0 to 36 return true, 37 returns false, and
    // `moment` ends at 37. The first failure stops the loop, so that its message is not buried
    // under similar ones.
    while (closeAt(moment) && !HasFailure())
        ++moment;
    // Guards against a test that passes because the functions of the application were hardly
    // called.
    EXPECT_GE(moment, fewest);
}

// A class of its own, so that these tests can run with a smaller set of scenes.
class ThreadEnds : public Closes {};
INSTANTIATE_TEST_SUITE_P(Of, ThreadEnds,
                         ::testing::Values(Scene{"AServerWithWorkers", ZVT_PROTOCOL_TLSV13, true, true, Way::connectionFirst},
                                           Scene{"ADTLSServer", ZVT_PROTOCOL_DTLSV12, true, false, Way::connectionFirst},
                                           Scene{"AClient", ZVT_PROTOCOL_TLSV12, false, false, Way::connectionFirst}),
                         ::testing::PrintToStringParamName());

// A function of the application may end its thread, as Python does with threads that return to it while it ends. The process must survive that.
TEST_P(ThreadEnds, ComeThroughAtEveryMoment) {
    constexpr int fewest = 10;
    int moment = 0, status = 0;
    while ((status = endThreadAt(moment)) == 0)
        ++moment;
    // waitpid puts the exit code into the second byte, so an exit with 1 reads as 256. An exit
    // with 2 or 3 would give 512 or 768, and a signal a number below 256.
    EXPECT_EQ(status, 1 << 8) << moment;
    EXPECT_GE(moment, fewest);
}

}  // namespace
