/*
 * Sends each request either through libcurl or through the application's own callback, lets
 * d_silent watch over it, and accepts nothing but status 200.
 */
#include "cms/revocation/http.h"

#include "cms/base/exception.h"
#include "cms/crypto/utility.h"
#include "cms/revocation/curl.h"

// Tests d_settings, because the parameter has been moved from. With an agent, libcurl is not
// loaded at all.
ZVTHttpClient::ZVTHttpClient(ZVTHttpSettings settings)
    : d_settings(std::move(settings)), d_curl(d_settings.agent ? nullptr : std::make_shared<const ZVTCurl>(d_settings.libraryName)) {}

void ZVTHttpClient::prepare(const ZVTString& server, ZVTAllowance& allowance) const {
    // Comes first, so that a server given up as silent uses up none of the allowance.
    d_silent->get().demandHope(server);
    allowance.takeQuestion();
}

ZVTBuffer ZVTHttpClient::fetch(const ZVTHttpRequest& request, const std::stop_token& stop) const {
    constexpr long ok = 200;
    ZVTHttpResponse response = d_silent->get().ask(request.server, getTimeout(), stop,
                                                   [&] { return d_curl ? d_curl->transfer(d_settings, request, stop) : askApplication(request); });
    if (response.status != ok)
        throwError(ZVTError::Chain::revocationUndetermined, "HTTP status " + std::to_string(response.status));
    return std::move(response.body);
}

ZVTHttpResponse ZVTHttpClient::askApplication(const ZVTHttpRequest& request) const {
    // The callback gets the body as Base64 text, and requestFlag tells it whether there is one.
    ZVTCURLAgent::Transfer transfer{.request1 = request.url,
                                    .request2 = d_settings.proxy,
                                    .requestFlag = !request.body.empty(),
                                    .request3 = request.contentType,
                                    .request4 = ZVTString(ZVTKRYUtility::encodeData_BASE64(request.body)),
                                    .maxLength = d_settings.maxResponseSize};
    if (const int failure = (*d_settings.agent)(transfer); failure != 0)
        throwError(ZVTError::Chain::revocationUndetermined, "The HTTP callback failed with " + std::to_string(failure));
    // Reached only if the callback returned 0; the HTTP status is still judged by fetch.
    return {transfer.resultCode, std::move(transfer.response)};
}
