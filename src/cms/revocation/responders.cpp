/*
 * Asks OCSP responders about certificates, both for answers about any certificate and for staples
 * of our own ones. Both ways lead to askInTurn, which tries the responders until one gives a known
 * answer, and traces the failures. For staples, a record per certificate decides under the mutex
 * of `Common` whether a request may be sent now or the last response must do. StapleQuestion frees
 * that mutex during the request, and takes it again to note the outcome.
 */
#include "cms/revocation/responders.h"

#include <algorithm>

#include "cms/asn1/utility.h"
#include "cms/base/clock.h"
#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "cms/crypto/utility.h"
#include "cms/revocation/address.h"
#include "cms/revocation/ocsprequest.h"
#include "cms/trust/freshness.h"
#include "cms/trust/ocspnonce.h"

namespace {

// Escapes the three base64 characters that have a special meaning in a path.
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

// A request that we sign must not carry arbitrary data from a peer. So keep only the nonce, and only if it is too short for a message or a hash
// collision.
ZVTASNx509Extensions keepShortNonce(const ZVTASNx509Extensions& extensions) {
    // The value is itself a DER octet string, with a tag and a length byte before the nonce. So a
    // nonce of 32 bytes makes 34 and is kept. One of 33 bytes is dropped, not shortened, and the
    // result is then empty.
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

constexpr std::int64_t aMinute = 60;

// At least a minute, even if less or nothing is left: 90 s give 60, not 45. So callers that need a
// time before the end must limit the result themselves.
std::int64_t getHalfOfTimeLeft(const ZVTRevocationAnswer& answer) {
    return std::max((answer.until - ZVTClock::getDate()) / 2, aMinute);
}

// A good response with a next update is renewed when half of its time is over, but not after its end. All others are renewed after a minute.
std::int64_t getRenewalOfStaple(const ZVTRevocationAnswer& answer) {
    const std::int64_t now = ZVTClock::getDate();
    // With 3600 s left, renewal is due in 1800 s. With 40 s left, the half is raised to 60 s, and
    // the minimum below brings it back to the end, 40 s from now.
    const bool isMadeAhead = answer.status == ZVTError::Chain::good && answer.hasNextUpdate && answer.until > now;
    return isMadeAhead ? std::min(now + getHalfOfTimeLeft(answer), answer.until) : now + aMinute;
}

ZVTHttpSettings hurry(ZVTHttpSettings settings) {
    constexpr int longest = 6;  // s; if a question to a name server is lost, the system repeats it after five seconds
    // 0 stands for no time-out, so it must not win the comparison: 0 and 30 both become 6, while 3
    // stays 3.
    settings.timeout = settings.timeout != 0 ? std::min(settings.timeout, longest) : longest;
    return settings;
}

// The key of an answer in the cache. `ask` and `remembersRevocation` must both use it unchanged,
// or a remembered revocation is not found.
ZVTString identify(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer) {
    return ZVTString(ZVTASNUtility::getDEREncoding(zvtGetOcspCertID(certificate, issuer)));
}

}  // namespace

// Counts a request for as long as this object lives. The lock is free meanwhile.
class ZVTOcspClient::StapleQuestion {
public:
    bool isAnswered = false;  // by a responder

    // Needs the lock to be held, and releases it as its last step. Nothing may touch the staple
    // from then on until the destructor has the lock again.
    StapleQuestion(Staple& staple, std::unique_lock<std::mutex>& lock, const ZVTOcspClient& client, bool isInLoop)
        : d_staple(staple), d_lock(lock), d_client(client), d_isInLoop(isInLoop) {
        constexpr std::chrono::minutes firstWait{1};
        // The first request since the last answer starts a wait of one minute. If a later one
        // finds that wait over, the earlier request counts as lost, and the next wait is twice as
        // long: 1, 2, 4 minutes and so on. This way a dead responder gets fewer and fewer
        // requests.
        if (d_staple.questions++ == 0) {
            d_staple.waitingSince = d_start;
            d_staple.longestWait = firstWait;
        } else if (d_start - d_staple.waitingSince >= d_staple.longestWait) {
            d_staple.waitingSince = d_start;
            d_staple.longestWait *= 2;
        }
        d_lock.unlock();
    }
    // Also runs when an exception leaves the request, so the caller's lock is held again in that
    // case too.
    ~StapleQuestion() {
        d_lock.lock();
        const bool isOvertaken = d_staple.answers != d_answers;  // a responder has answered another request meanwhile
        if (isAnswered) {
            ++d_staple.answers;
            // Requests still under way are older than this answer, so they no longer count.
            d_staple.questions = 0;
        } else if (!isOvertaken) {
            // After an answer to another request, `questions` has been reset without this one.
            // Counting down then would wrap below zero or remove a newer request.
            --d_staple.questions;
        }
        const Clock::time_point now = Clock::now();
        const Clock::duration length = std::min<Clock::duration>(now - d_start, zvtGetLongestSilence(d_client.d_http.getTimeout()));
        const bool wasSilent = !isOvertaken && length >= d_client.d_hastyHttp.getTimeout();
        // The duration decides, so an answer that took this long causes a rest as well. In an
        // event loop, a request of 2 s is followed by 60 s of rest; elsewhere, a silent one of 6 s
        // also by 60 s.
        const int rest = d_isInLoop ? 30 : wasSilent ? 10 : 0;  // in lengths of this request
        // An overlapping request may have set a later time, which must stay.
        d_staple.rest = std::max(d_staple.rest, now + rest * length);
    }
    StapleQuestion(const StapleQuestion&) = delete;
    StapleQuestion& operator=(const StapleQuestion&) = delete;

private:
    Staple& d_staple;
    std::unique_lock<std::mutex>& d_lock;
    const ZVTOcspClient& d_client;
    const bool d_isInLoop;
    const Clock::time_point d_start = Clock::now();
    // Read while the constructor still holds the lock. It must be declared after `d_staple`, from
    // which it is initialized.
    const unsigned d_answers = d_staple.answers;
};

// `http` is copied for `d_http` before it is moved from. This rests on the order in which the
// members are declared, so `d_http` must stay before `d_hastyHttp`.
ZVTOcspClient::ZVTOcspClient(ZVTOcspSettings settings, ZVTHttpSettings http)
    : d_settings(std::move(settings)), d_http(http), d_hastyHttp(hurry(std::move(http))), d_common([this] { return Common(d_settings.cacheSize); }) {}

bool ZVTOcspClient::isNamedFor(const ZVTASNx509Certificate& certificate) const {
    return !d_settings.url.empty() || (d_settings.useAIA && !zvtGetResponderAddresses(certificate).empty());
}

ZVTRevocationAnswer ZVTOcspClient::ask(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) {
    const auto fetch = [&] { return askInTurn(d_http, certificate, issuer, zvtGetOcspExtensions(d_settings), allowance); };
    Response response = getResponse(identify(certificate, issuer), fetch, allowance);
    // Tells the caller to come back at the time of renewal, not at the end of the answer. This
    // changes our copy; the cached response keeps its own `until`.
    response.until = response.renewal;
    return response;
}

bool ZVTOcspClient::remembersRevocation(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, std::int64_t from) const {
    const ZVTFetchCache<Response>& answers = d_common.get().answers;
    const auto kept = answers.isOn() ? answers.peek(identify(certificate, issuer)) : nullptr;
    return kept && kept->status == ZVTError::Chain::revoked && kept->from >= from;
}

ZVTOcspClient::Response ZVTOcspClient::getResponse(const ZVTString& key, const std::function<Response()>& fetch, ZVTAllowance& allowance) {
    const auto found = d_common.get().answers.get(key, fetch, allowance);
    return found ? *found : noResponse();
}

ZVTOcspClient::Response ZVTOcspClient::getStaple(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer,
                                                 const ZVTASNx509Extensions& peersExtensions, ZVTAllowance& allowance, bool isInLoop) {
    // In an event loop, one response serves all peers, so neither a peer's extensions nor a nonce
    // can go into it.
    const bool isForPeerAlone = !isInLoop && peersExtensions.is_present(), withNonce = !isInLoop && d_settings.generateNonce;
    // The suffix keeps staples apart from the answers that `ask` caches under the bare key,
    // because those have a renewal time computed in another way. It also separates responses with
    // our nonce from those without.
    const ZVTString key = identify(certificate, issuer) + (withNonce ? "staple" : "staple for all");
    Common& common = d_common.get();
    std::unique_lock lock(common.mutex);
    // The reference stays valid while the lock is free: a map does not move its elements, and no
    // staple is ever erased.
    Staple& staple = common.staples[key];
    // The last response may have a nonce of ours, and a peer that has sent its own refuses it.
    const auto getLast = [&] { return staple.keepingTime.isOver() || (isForPeerAlone && withNonce) ? noResponse() : staple.last; };
    // A function, since it is needed again after the request, when the last response may have run
    // out or been replaced by another thread.
    const auto isRenewal = [&] { return (isInLoop || (common.answers.isOn() && !isForPeerAlone)) && !staple.keepingTime.isOver(); };
    const Clock::time_point now = Clock::now();
    const Clock::duration waited = now - staple.waitingSince;
    const bool isEarly = now < staple.rest || (isInLoop && !staple.renewal.isOver());
    const bool hasRenewalFailed = isRenewal() && !staple.pause.isOver();
    // `waited` means something only if a request is under way. With a patience of 2 s and a
    // longest wait of 60 s, a caller goes on without a new response from 2 s to 60 s after the
    // wait began. After that, it sends the next request.
    const bool isResponderSlow = staple.questions != 0 && waited > allowance.getPatience() && waited < staple.longestWait;
    if (isEarly || hasRenewalFailed || isResponderSlow)
        return getLast();
    Response response;
    {
        // The block ends the question, and so retakes the lock, before the staple is used below.
        StapleQuestion question(staple, lock, *this, isInLoop);
        const auto fetch = [&] {
            const ZVTASNx509Extensions own = withNonce ? zvtGetOcspExtensions(d_settings) : ZVTASNx509Extensions(),
                                       theirs = d_settings.signer ? keepShortNonce(peersExtensions) : peersExtensions;
            Response fetched = askInTurn(d_hastyHttp, certificate, issuer, isForPeerAlone ? theirs : own, allowance);
            // Set here and not from the final response, because that may come from the cache
            // without any request. Such a question is simply taken off the count.
            question.isAnswered = fetched.isKnown();
            if (fetched.isKnown())
                fetched.renewal = getRenewalOfStaple(fetched);
            return fetched;
        };
        response = isForPeerAlone ? fetch() : getResponse(key, fetch, allowance);
    }
    if (response.isKnown() && !isForPeerAlone)
        staple.renewal = ZVTKeepingTime(response.renewal);
    if (response.status == ZVTError::Chain::revoked) {
        // The last good response goes at once, even if its time is not over. Otherwise peers would
        // still get it after the revocation is known.
        staple.keepingTime = {};
        return response;
    }
    const ZVTKeepingTime keepingTime(response.until);
    if (keepingTime.isOver()) {  // or there was no good response
        // If the last response has 3600 s left, the next attempt waits 1800 s; if that fails too,
        // 900 s, and so on down to a minute.
        if (isRenewal())
            staple.pause = ZVTKeepingTime(ZVTClock::getDate() + getHalfOfTimeLeft(staple.last));
        return getLast();
    }
    if (!isForPeerAlone) {
        staple.last = response;
        staple.keepingTime = keepingTime;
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
    // The configured address is taken out so that it is not asked twice, and then put in at its
    // own place. If the certificate names B and A, and A is configured, the order is A, B, or B, A
    // with `checkAIAFirst`.
    std::erase_if(urls, [&](const ZVTString& url) { return !isAddressOf("http", url) || url == d_settings.url; });
    if (!d_settings.url.empty())
        urls.insert(d_settings.checkAIAFirst ? urls.end() : urls.begin(), d_settings.url);
    return urls;
}

ZVTOcspClient::Response ZVTOcspClient::askInTurn(const ZVTHttpClient& http, const ZVTASNx509Certificate& certificate,
                                                 const ZVTASNx509Certificate& issuer, const ZVTASNx509Extensions& extensions,
                                                 ZVTAllowance& allowance) const {
    for (const ZVTString& url : getResponders(certificate)) {
        try {
            const ZVTString server = zvtSpokesmanOf(issuer, url);
            http.prepare(server, allowance);
            const ZVTHttpRequest request = wrap(server, url, zvtMakeOcspRequest(zvtGetOcspCertID(certificate, issuer), extensions, d_settings));
            const ZVTBuffer der = http.fetch(request, allowance.getStop().get_token());
            ZVTASNOcspResponse response;
            ZVTASNUtility::setDEREncoding(response, der);
            const ZVTRevocationAnswer answer = response.getAnswer(certificate, issuer, &extensions, d_settings.checkNonce);
            if (answer.isKnown())
                return {answer, der, zvtGetRenewal(answer.until, answer.hasNextUpdate)};
            // An answer that does not settle the status takes the same path as a failed request:
            // it is traced, and the next responder gets its turn.
            throwError(answer.status, ZVTUtility::getErrorString(answer.status));
        } catch (const ZVTException& failure) {
            traceMessage([&](std::ostream& out) { out << "OCSP responder " << url << ": " << failure.getMessage(); }, ZVTTraceMask::failure);
        }
    }
    return noResponse();
}

ZVTHttpRequest ZVTOcspClient::wrap(const ZVTString& server, const ZVTString& url, const ZVTBuffer& request) const {
    if (d_settings.usePost)
        return {.server = server, .url = url, .contentType = "application/ocsp-request", .body = request};
    // Without POST, the request becomes the last part of the path, where it must be escaped. The
    // header is not a path, so it carries the plain base64.
    const ZVTString base64(ZVTKRYUtility::encodeData_BASE64(request));
    return {.server = server,
            .url = url + (url.ends_with('/') ? "" : "/") + escapeForPath(base64),
            .header = d_settings.getViaHeader ? "OCSP-Request: " + base64 : ""};
}
