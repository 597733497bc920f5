// Transfers that are under way end when another thread says so.

#include "cms/base/exception.h"
#include "cms/revocation/http.h"
#include "cms/revocation/ldap.h"
#include "peers/revocation/judge.h"

namespace {

// The server stops the transfer once it has heard of it, and never answers. No time-out is set.
void expectStopped(const std::function<void(int port, std::stop_token)>& transfer) {
    const Listener listener;
    std::stop_source transfers;
    const std::jthread server([&] {
        const WebServer::Request client{listener.accept(), {}, {}, {}, {}};
        char first;
        EXPECT_EQ(read(client.fd, &first, 1), 1);
        transfers.request_stop();
        EXPECT_TRUE(client.waitForClose(patienceSeconds * 1000));
        close(client.fd);
    });
    EXPECT_THROW(transfer(listener.port(), transfers.get_token()), ZVTException);
}

TEST(StoppedTransfers, HTTP) {
    for (const bool poll : {true, false}) {
        expectStopped([&](int port, std::stop_token stop) {
            ZVTHttpSettings settings;
            settings.poll = poll;
            settings.stop = stop;
            ZVTHttpClient(settings).fetch({"http://127.0.0.1:" + std::to_string(port)});
        });
    }
}

TEST(StoppedTransfers, LDAP) {
    expectStopped([](int port, std::stop_token stop) {
        ZVTDIRConnectInfo info;
        info.server = "127.0.0.1";
        info.port = port;
        info.stop = stop;
        ZVTDIRManager(info).checkConnection();
    });
}

}  // namespace
