#pragma once

#include "cms/revocation/http.h"

// HTTP transfers through libcurl.
class ZVTCurl {
public:
    explicit ZVTCurl(const ZVTString& libraryName);  // throws libraryNotLoaded
    ~ZVTCurl();
    // Throws Chain::revocationUndetermined unless a complete response arrives.
    ZVTHttpResponse transfer(const ZVTHttpSettings& settings, const ZVTHttpRequest& request, const std::stop_token& stop) const;

private:
    struct Functions;
    class Transfer;
    std::unique_ptr<const Functions> d_functions;
};
