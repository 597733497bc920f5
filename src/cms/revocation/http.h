#pragma once

#include <memory>
#include <stop_token>

#include "cms/base/agent.h"
#include "cms/revocation/silence.h"
#include "cms/trust/allowance.h"

struct ZVTHttpSettings {
    std::shared_ptr<const ZVTCURLAgent> agent;  // the application's own transfers; null: libcurl's
    ZVTString libraryName;                      // empty: the system's libcurl
    int maxResponseSize = 0;                    // bytes
    int timeout = 0, connectTimeout = 0;        // s, 0: none; `timeout` is for the whole transfer, with name lookup and redirects
    int maxFollows = 0;                         // redirects
    bool poll = true;                           // a stop wakes the transfer at once; otherwise it is noticed within a second
    ZVTString proxy;                            // host:port; empty: none
};

struct ZVTHttpRequest {
    ZVTString server;  // the name under which silence is remembered
    ZVTString url;
    ZVTString contentType = {};
    ZVTBuffer body = {};    // empty: GET
    ZVTString header = {};  // one more line, or empty
};

struct ZVTHttpResponse {
    long status = 0;
    ZVTBuffer body;
};

class ZVTCurl;

// Fetches revocation data. All threads may use one client at the same time: each transfer has its own state and connection.
class ZVTHttpClient {
public:
    explicit ZVTHttpClient(ZVTHttpSettings settings);  // throws libraryNotLoaded when libcurl is needed and cannot be loaded

    // Call this before each request to a server. Throws Chain::revocationUndetermined if the server was silent lately, or the allowance is spent.
    void prepare(const ZVTString& server, ZVTAllowance& allowance) const;
    // Returns the body of a response with status 200. Anything else throws Chain::revocationUndetermined, with the reason as its message.
    ZVTBuffer fetch(const ZVTHttpRequest& request, const std::stop_token& stop) const;
    std::chrono::seconds getTimeout() const { return std::chrono::seconds(d_settings.timeout); }  // of one request; 0: none

private:
    ZVTHttpSettings d_settings;
    std::shared_ptr<const ZVTCurl> d_curl;  // null with an agent
    std::shared_ptr<ZVTSilentAddressesOfProcess> d_silent = std::make_shared<ZVTSilentAddressesOfProcess>();

    ZVTHttpResponse askApplication(const ZVTHttpRequest& request) const;
};
