#include "cms/revocation/responders.h"

#include <algorithm>

#include "cms/asn1/utility.h"
#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "cms/crypto/utility.h"
#include "cms/revocation/address.h"
#include "cms/revocation/ocsprequest.h"
#include "cms/trust/ocspnonce.h"

namespace {

// The three characters of base64 that mean something else in a path.
ZVTString escapeForPath(const ZVTString& base64) {
    ZVTString path;
    for (const char c : base64) {
        if (c == '+' || c == '/' || c == '=')
            path += '%' + ZVTUtility::binaryToHexString(ZVTASNCBuffer(&c, 1));
        else
            path += c;
    }
    return path;
}

// What our key may sign for a stranger: a nonce that is too short to say anything, or to hold a collision of the hash.
ZVTASNx509Extensions keepShortNonce(const ZVTASNx509Extensions& extensions) {
    constexpr unsigned longestNonce = 32, header = 2;
    ZVTASNx509Extensions kept;
    const ZVTASNx509Extension* const theirs = ZVTASNUtility::getExtension(extensions, ocspNonceOID);
    if (theirs != nullptr && ZVTASNCBuffer(theirs->extnValue).getLength() <= header + longestNonce) {
        ZVTASNx509Extension& nonce = *kept.add_child();
        nonce.extnID = ocspNonceOID;
        nonce.extnValue = theirs->extnValue;
    }
    return kept;
}

ZVTString identify(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer) {
    return ZVTString(ZVTASNUtility::getDEREncoding(zvtGetOcspCertID(certificate, issuer)));
}

}  // namespace

// Counts a question while it lives, during which the lock is free.
class ZVTOcspClient::StapleQuestion {
public:
    StapleQuestion(Staple& staple, std::unique_lock<std::mutex>& lock) : d_staple(staple), d_lock(lock) {
        if (d_staple.questions++ == 0)
            d_staple.waitingSince = ZVTAllowance::Clock::now();
        d_lock.unlock();
    }
    ~StapleQuestion() {
        d_lock.lock();
        --d_staple.questions;
    }
    StapleQuestion(const StapleQuestion&) = delete;
    StapleQuestion& operator=(const StapleQuestion&) = delete;

private:
    Staple& d_staple;
    std::unique_lock<std::mutex>& d_lock;
};

ZVTOcspClient::ZVTOcspClient(ZVTOcspSettings settings, ZVTHttpSettings http)
    : d_settings(std::move(settings)), d_http(std::move(http)), d_common([this] { return Common(d_settings.cacheSize); }) {}

bool ZVTOcspClient::isNamedFor(const ZVTASNx509Certificate& certificate) const {
    return !d_settings.url.empty() || (d_settings.useAIA && !zvtGetResponderAddresses(certificate).empty());
}

ZVTRevocationAnswer ZVTOcspClient::ask(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) {
    return getResponse(identify(certificate, issuer), certificate, issuer, allowance);
}

ZVTOcspClient::Response ZVTOcspClient::getResponse(const ZVTString& key, const ZVTASNx509Certificate& certificate,
                                                   const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) {
    const auto found = d_common.get().answers.get(
        key, [&] { return askInTurn(certificate, issuer, zvtGetOcspExtensions(d_settings), allowance); }, allowance);
    return found ? *found : noResponse();
}

ZVTOcspClient::Response ZVTOcspClient::getStaple(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer,
                                                 const ZVTASNx509Extensions& peersExtensions, ZVTAllowance& allowance) {
    const bool isForPeerAlone = peersExtensions.is_present();
    const ZVTString key = identify(certificate, issuer);
    Common& common = d_common.get();
    std::unique_lock lock(common.mutex);
    Staple& staple = common.staples[key];
    // A peer refuses a nonce that is not its own.
    const auto getLast = [&] {
        const bool isUsable = !staple.keepingTime.isOver() && !(isForPeerAlone && d_settings.generateNonce);
        return isUsable ? staple.last : noResponse();
    };
    if (staple.questions != 0 && ZVTAllowance::Clock::now() - staple.waitingSince > allowance.getPatience())
        return getLast();
    Response response;
    {
        const StapleQuestion question(staple, lock);
        response = isForPeerAlone ? askInTurn(certificate, issuer, d_settings.signer ? keepShortNonce(peersExtensions) : peersExtensions, allowance)
                                  : getResponse(key, certificate, issuer, allowance);
    }
    if (!response.isKnown())
        return getLast();
    staple.waitingSince = ZVTAllowance::Clock::now();  // whoever still waits has begun a moment ago
    if (response.status != ZVTError::Chain::good) {
        staple.last = noResponse();
        staple.keepingTime = {};
    } else if (!isForPeerAlone) {
        staple.last = response;
        staple.keepingTime = ZVTKeepingTime(response.until);
    }
    return response;
}

ZVTString ZVTOcspClient::getStatistics() const {
    return d_settings.cacheSize != 0 ? d_common.get().answers.getStatistics() : ZVTString();
}

std::vector<ZVTString> ZVTOcspClient::getResponders(const ZVTASNx509Certificate& certificate) const {
    std::vector<ZVTString> urls;
    if (d_settings.useAIA)
        urls = zvtGetResponderAddresses(certificate);
    std::erase_if(urls, [&](const ZVTString& url) { return !isAddressOf("http", url) || url == d_settings.url; });
    if (!d_settings.url.empty())
        urls.insert(d_settings.checkAIAFirst ? urls.end() : urls.begin(), d_settings.url);
    return urls;
}

ZVTOcspClient::Response ZVTOcspClient::askInTurn(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer,
                                                 const ZVTASNx509Extensions& extensions, ZVTAllowance& allowance) const {
    for (const ZVTString& url : getResponders(certificate)) {
        try {
            d_http.prepare(url, allowance);
            const ZVTHttpRequest request = wrap(url, zvtMakeOcspRequest(zvtGetOcspCertID(certificate, issuer), extensions, d_settings));
            const ZVTBuffer der = d_http.fetch(request, allowance.getStop().get_token());
            ZVTASNOcspResponse response;
            ZVTASNUtility::setDEREncoding(response, der);
            const ZVTRevocationAnswer answer = response.getAnswer(certificate, issuer, &extensions, d_settings.checkNonce);
            if (answer.isKnown())
                return {answer, der};
            throwError(answer.status, ZVTUtility::getErrorString(answer.status));
        } catch (const ZVTException& failure) {
            traceMessage([&](std::ostream& out) { out << "OCSP responder " << url << ": " << failure.getMessage(); }, ZVTTraceMask::failure);
        }
    }
    return noResponse();
}

ZVTHttpRequest ZVTOcspClient::wrap(const ZVTString& url, const ZVTBuffer& request) const {
    if (d_settings.usePost)
        return {.server = url, .url = url, .contentType = "application/ocsp-request", .body = request};
    const ZVTString base64(ZVTKRYUtility::encodeData_BASE64(request));
    return {.server = url,
            .url = url + (url.ends_with('/') ? "" : "/") + escapeForPath(base64),
            .header = d_settings.getViaHeader ? "OCSP-Request: " + base64 : ""};
}
