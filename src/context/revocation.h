#pragma once

#include <memory>

#include "cms/base/agent.h"
#include "cms/base/buffer.h"
#include "cms/base/text.h"
#include "state/forward.h"

struct HttpClientSettings {
    std::shared_ptr<ZVTCURLAgent> agent;  // the application's own transfer function; null: none
    ZVTString libraryName;                // of the HTTP library; empty: the usual one
    int maxResponseSize = 0;              // bytes
    int timeout = 0, connectTimeout = 0;  // s
    bool poll = true;
    ZVTString proxyHost;  // empty: none
    int proxyPort = 0;
};

// Fetches revocation data. It knows how to, but transfers are not offered yet: every one is refused, and so is whoever depends on it.
class ZVTHttpClient {
public:
    static constexpr const char* noLibrary = "__THINCURL__NOLOAD__";  // library name: nothing in the settings needs HTTP

    explicit ZVTHttpClient(HttpClientSettings settings) : d_settings(std::move(settings)) {}
    const HttpClientSettings& getSettings() const { return d_settings; }
    ZVTBuffer transfer(const ZVTString& url, ZVTASNCBuffer body = {}) const;  // throws 571004

private:
    HttpClientSettings d_settings;
};

class ZVTOcspClient : public ZVTHttpClient {
public:
    ZVTOcspClient(HttpClientSettings settings, bool post, bool viaHeader)
        : ZVTHttpClient(std::move(settings)), usePost(post), getViaHeader(viaHeader) {}

    const bool usePost, getViaHeader;
};

class ZVTHttpCRLClient : public ZVTHttpClient {
public:
    using ZVTHttpClient::ZVTHttpClient;
};
