#pragma once

#include "cms/revocation/http.h"

// HTTP as libcurl speaks it.
class ZVTCurl {
public:
    explicit ZVTCurl(const ZVTString& libraryName);  // throws 571011
    ~ZVTCurl();
    ZVTHttpResponse transfer(const ZVTHttpSettings& settings, const ZVTHttpRequest& request) const;  // throws 575061 without a whole answer

private:
    struct Functions;
    class Transfer;
    std::unique_ptr<const Functions> d_functions;
};
