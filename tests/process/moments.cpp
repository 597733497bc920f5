// A connection and its environment are closed at every moment of their life: once for each call of an application's function, while that call still
// lasts and other threads use the connection. From then on the peer is silent.

#include <poll.h>

#include <atomic>
#include <semaphore>
#include <thread>

#include "process/ends.h"
#include "support/lists.h"
#include "support/process.h"

namespace {

enum class Way { connectionFirst, environmentAlone };

struct Scene {
    const char* name;
    int version;
    bool isServer, hasWorkers;
    Way way;
};
void PrintTo(const Scene& scene, std::ostream* out) {
    *out << scene.name;
}

// What the threads of one run have in common.
class Stage {
public:
    static constexpr int mostLateCalls = 20000;  // then the peer breaks off, or a close that does not get through would hold the test

    explicit Stage(int moment) : d_moment(moment) { current = this; }
    static inline Stage* current;

    // In every function that the library calls.
    void pass() {
        if (isClosed)
            ++callsAfterClose;
        if (d_calls++ == d_moment) {
            startClose();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));  // for the close to begin
        }
    }
    void startClose() {
        isClosing = true;
        d_start.release();
    }
    bool awaitStart() { return d_start.try_acquire_for(std::chrono::seconds(patience())); }
    bool isSilent() { return isClosing && ++lateCalls > 0; }
    bool hasCome() const { return d_calls > d_moment; }

    std::atomic<bool> isClosing{false}, isClosed{false}, isOver{false};
    std::atomic<int> callsAfterClose{0}, lateCalls{0};

private:
    const int d_moment;
    std::atomic<int> d_calls{0};
    std::counting_semaphore<> d_start{0};
};

// Comes back at least every few milliseconds once the close has begun, as a function of an application does whose socket was shut down.
int readWithCare(int fd, char* buffer, int length, void*) {
    Stage& stage = *Stage::current;
    stage.pass();
    for (;;) {
        if (stage.isSilent()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            return stage.lateCalls < Stage::mostLateCalls ? ZVT_IO_WOULD_BLOCK : -1;
        }
        const ssize_t count = recv(fd, buffer, static_cast<std::size_t>(length), MSG_DONTWAIT);
        if (count >= 0)
            return static_cast<int>(count);
        pollfd wanted{fd, POLLIN, 0};
        poll(&wanted, 1, 5);
    }
}
int writeWithCare(int fd, char* buffer, int length, void*) {
    Stage::current->pass();
    return static_cast<int>(send(fd, buffer, static_cast<std::size_t>(length), MSG_NOSIGNAL | MSG_DONTWAIT));
}
int tryAgain(void*, int, int, time_t, int, int) {
    Stage::current->pass();
    return 0;
}
int readDatagram(void*, int fd, char* buffer, int length, void* userData) {
    return readWithCare(fd, buffer, length, userData);
}
int writeDatagram(void*, int fd, char* buffer, int length, void* userData) {
    return writeWithCare(fd, buffer, length, userData);
}
int readOfPeer(void*, int fd, char* buffer, int length, void*) {
    pollfd wanted{fd, POLLIN, 0};
    poll(&wanted, 1, 50);  // the timer of DTLS needs its turn
    if (Stage::current->isOver)
        return 0;
    return static_cast<int>(recv(fd, buffer, static_cast<std::size_t>(length), MSG_DONTWAIT));
}
int writeOfPeer(void*, int fd, char* buffer, int length, void*) {
    return static_cast<int>(send(fd, buffer, static_cast<std::size_t>(length), MSG_NOSIGNAL | MSG_DONTWAIT));
}
int acceptChain(unsigned char*, int) {
    Stage::current->pass();
    return 0;
}
int chooseKey(void* soc) {
    Stage::current->pass();
    return zvt_attribute_set_buffer(soc, ZVT_KEYRING_LABEL, "own", 0);
}
void noteEvent(void*, void*) {
    Stage::current->pass();
}
void noteKeys(void*) {
    Stage::current->pass();
}
sessionRecordBuffer* findNoSession(const unsigned char*, int, int) {
    Stage::current->pass();
    return nullptr;
}
void takeSession(sessionRecordBuffer*, const unsigned char*, int, int) {
    Stage::current->pass();
}
void dropSession(const unsigned char*, int, int) {
    Stage::current->pass();
}
void freeNoSession(sessionRecordBuffer*) {}

// Certificates whose list of revocations is sought in a directory, which is dead, and then on the web.
struct Papers {
    const pki::Identity root = pki::makeAuthority("Root");
    const pki::Options named = {
        .extensions = {{"crlDistributionPoints", "URI:ldap://directory.test/cn=list?certificateRevocationList,URI:http://web.test/list"}}};
    const std::string keyring = pki::keyring({{pki::makeLeaf("localhost", root, named), "own"}}, {root});
    const std::string list = pki::revocationList(root);

    static const Papers& get() {
        static const Papers papers;
        return papers;
    }
};
int refuseDirectory(void*, LdapInitRecord*, int*) {
    Stage::current->pass();
    return 1;
}
int fetchList(void*, const char*, const char*, int, const char*, const char*, char* buffer, int* length, int* status) {
    Stage::current->pass();
    const std::string& list = Papers::get().list;
    *status = 200;
    *length = static_cast<int>(list.size());
    if (buffer != nullptr)
        list.copy(buffer, list.size());
    return 0;
}

bool isWait(int code) {
    constexpr int waits[] = {ZVT_EVENT_IO_WANT_READ, ZVT_EVENT_IO_WANT_WRITE, ZVT_EVENT_WANT_VALIDATE, ZVT_EVENT_WANT_HANDSHAKE, ZVT_WOULD_BLOCK};
    return std::ranges::find(waits, code) != std::end(waits);
}
template <class Call>
int repeat(Call call) {
    int code = 0;
    while (isWait(code = call()))
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return code;
}

// One end of the conversation. All functions answer a code.
struct End {
    void* const handle;

    int converse(bool speaksFirst) const {
        int code = repeat([&] { return zvt_secure_soc_init(handle); });
        for (const int operation : {0, speaksFirst ? ZVT_SOC_RENEGOTIATE : 0, ZVT_SOC_REQUEST_CERTIFICATE, 0}) {
            if (code == 0 && operation != 0)  // not all ends can do that
                repeat([&] { return zvt_secure_soc_misc(handle, operation); });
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
        char data[4];
        int count = 0;
        return repeat([&] { return zvt_secure_soc_read(handle, data, sizeof data, &count); });
    }
};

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

class Closes : public ::testing::TestWithParam<Scene> {
protected:
    const Scene& scene = GetParam();
    const Settings common = speaking(scene.version, {{ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}});
    const Environment peers{typeOf(!scene.isServer), Papers::get().keyring, common};

    void* openEnvironment() const {
        void* environment = nullptr;
        EXPECT_OK(zvt_environment_open(&environment));
        EXPECT_OK(zvt_attribute_set_enum(environment, ZVT_SESSION_TYPE, typeOf(scene.isServer)));
        EXPECT_OK((Setting{ZVT_KEYRING_DATA, Papers::get().keyring}.apply(environment)));
        Settings settings = common;
        settings.push_back({ZVT_LDAP_SERVER, "URI"});
        if (scene.hasWorkers) {
            settings.insert(settings.end(), {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1},
                                             {ZVT_VALIDATION_STATUS_CACHE_SIZE, 10},
                                             {ZVT_USE_VALIDATION_EVENTS, 1},
                                             {ZVT_VALIDATION_SERVICE_ENABLE, 1}});
        }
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
        if (!scene.hasWorkers) {
            EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_CERT_VALIDATION_CALLBACK, &judge));
        }
        EXPECT_OK(zvt_environment_init(environment));
        return environment;
    }

    // Answers whether the conversation lasts as long as that.
    bool closeAt(int moment) const {
        Stage stage(moment);
        int sockets[2];
        EXPECT_EQ(socketpair(AF_UNIX, isDatagram() ? SOCK_DGRAM : SOCK_STREAM, 0, sockets), 0);
        void *environment = openEnvironment(), *own = nullptr;
        Connection peer(peers, sockets[0]);
        DtlsIoCallbackRecord datagrams{ZVT_DTLS_IO_VERSION, readOfPeer, writeOfPeer};
        EXPECT_OK(zvt_attribute_set_callback(peer.handle, ZVT_DTLS_IO_CALLBACK, &datagrams));
        EXPECT_OK(zvt_secure_soc_open(environment, &own));
        EXPECT_OK(zvt_attribute_set_numeric_value(own, ZVT_FD, sockets[1]));

        int code = -1;
        std::thread partner([&] { End{peer.handle}.converse(scene.isServer); });
        std::thread speaker([&, handle = own] {
            code = End{handle}.converse(!scene.isServer);
            stage.startClose();
        });
        std::thread asker(askAround, own);
        EXPECT_TRUE(stage.awaitStart());
        if (scene.way == Way::connectionFirst) {
            EXPECT_OK(zvt_secure_soc_close(&own));
            EXPECT_OK(zvt_environment_close(&environment));
            stage.isClosed = true;
        } else {
            EXPECT_OK(zvt_environment_close(&environment));
        }
        speaker.join();
        asker.join();
        shutdown(sockets[1], SHUT_RDWR);
        stage.isOver = true;
        partner.join();
        ::close(sockets[1]);
        EXPECT_EQ(stage.callsAfterClose, 0) << moment;
        EXPECT_LT(stage.lateCalls, Stage::mostLateCalls) << moment;
        EXPECT_TRUE(code == 0 || stage.hasCome()) << moment << ": " << code;
        return stage.hasCome();
    }
    bool isDatagram() const { return scene.version == ZVT_PROTOCOL_DTLSV12; }
};

INSTANTIATE_TEST_SUITE_P(Of, Closes,
                         ::testing::Values(Scene{"AServer", ZVT_PROTOCOL_TLSV12, true, false, Way::connectionFirst},
                                           Scene{"AServerOfTLS13", ZVT_PROTOCOL_TLSV13, true, false, Way::connectionFirst},
                                           Scene{"AServerWithWorkers", ZVT_PROTOCOL_TLSV13, true, true, Way::connectionFirst},
                                           Scene{"ADTLSServer", ZVT_PROTOCOL_DTLSV12, true, false, Way::environmentAlone},
                                           Scene{"ADTLSClient", ZVT_PROTOCOL_DTLSV12, false, false, Way::connectionFirst},
                                           Scene{"AClient", ZVT_PROTOCOL_TLSV12, false, false, Way::environmentAlone},
                                           Scene{"AClientOfTLS13", ZVT_PROTOCOL_TLSV13, false, false, Way::connectionFirst},
                                           Scene{"AClientWithWorkers", ZVT_PROTOCOL_TLSV12, false, true, Way::connectionFirst}),
                         ::testing::PrintToStringParamName());

TEST_P(Closes, ComeThroughAtEveryMoment) {
    constexpr int fewest = 10;
    int moment = 0;
    while (closeAt(moment) && !HasFailure())
        ++moment;
    EXPECT_GE(moment, fewest);
}

}  // namespace
