// Running transfers must end when another thread stops them.

#include "cms/base/exception.h"
#include "cms/revocation/http.h"
#include "cms/revocation/ldap.h"
#include "peers/revocation/judge.h"

namespace {

// The server stops the transfer when it receives the request, and never answers.
void expectStopped(const std::function<void(int port, std::stop_token)>& transfer) {
    // The transfer runs on the calling thread and the server on its own. The jthread is declared
    // last, so it is joined before the listener and the stop source that it uses are destroyed.
    const Listener listener;
    std::stop_source transfers;
    const std::jthread server([&] {
        const WebServer::Request client{listener.accept(), {}, {}, {}, {}};
        char first;
        // One byte shows that the request is under way, so the stop hits a client that is waiting
        // for an answer.
        EXPECT_EQ(read(client.fd, &first, 1), 1);
        transfers.request_stop();
        // The server still holds its end open here, so the close has to come from the client.
        EXPECT_TRUE(client.waitForClose());
        close(client.fd);
    });
    EXPECT_THROW(transfer(listener.port(), transfers.get_token()), ZVTException);
}

TEST(StoppedTransfers, HTTP) {
    for (const bool poll : {true, false}) {
        expectStopped([&](int port, std::stop_token stop) {
            ZVTHttpSettings settings;
            settings.poll = poll;
            const ZVTString url = "http://127.0.0.1:" + std::to_string(port);
            ZVTHttpClient(settings).fetch({.server = url, .url = url}, stop);
        });
    }
}

TEST(StoppedTransfers, ClosingTheEnvironmentStopsThem) {
    void *environment = nullptr, *connection = nullptr;
    ASSERT_OK(zvt_environment_open(&environment));
    // The handler captures the handle by value, so the environment must be opened before this
    // line. It closes the environment through a local copy while the validation below is waiting
    // for the OCSP answer.
    const WebServer responder([environment](const WebServer::Request& request) {
        void* handle = environment;
        EXPECT_OK(zvt_environment_close(&handle));
        EXPECT_TRUE(request.waitForClose());
    });
    for (const Setting& setting : Settings{{ZVT_KEYRING_DATA, Authority::get().trust}, {ZVT_OCSP_URL, responder.url()}, {ZVT_OCSP_TIMEOUT, 0}})
        EXPECT_OK(setting.apply(environment));
    ASSERT_OK(zvt_environment_init(environment));
    ASSERT_OK(zvt_secure_soc_open(environment, &connection));
    const std::string der = Authority::get().p256.der();
    // Any error code will do; what matters is that the call returns although no answer came.
    EXPECT_NE(zvt_validate_certificate_chain(connection, der.data(), static_cast<int>(der.size())), 0);
}

TEST(StoppedTransfers, LDAP) {
    // The server needs no knowledge of LDAP, because the first byte of whatever the client sends
    // triggers the stop.
    expectStopped([](int port, std::stop_token stop) {
        ZVTDIRConnectInfo info;
        info.server = "127.0.0.1";
        info.port = port;
        ZVTDIRManager(info).getLists("CN=any", stop);
    });
}

}  // namespace
