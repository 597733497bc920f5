#pragma once

#include <optional>
#include <vector>

#include "cms/base/process.h"
#include "cms/revocation/cache.h"
#include "cms/revocation/http.h"
#include "cms/trust/ocsp.h"
#include "cms/trust/revocation.h"

struct ZVTOcspSettings {
    struct Signer {
        ZVTKRYKey key;
        ZVTASNx509Certificate certificate;
        bool withMD5 = false;  // an RSA key signs with MD5 in place of SHA-1; other keys always use SHA-256
    };

    ZVTString url;                               // the responder for all certificates; empty: none
    bool useAIA = false, checkAIAFirst = false;  // also ask the responders that a certificate names; ask them before `url`
    bool usePost = true, getViaHeader = false;
    bool generateNonce = false, checkNonce = false;
    int nonceSize = 0;  // 0: the usual one
    std::size_t cacheSize = 0;
    std::optional<Signer> signer;
    ZVTKRYAlgorithmFactory factory;
};

// Asks OCSP responders one after the other, until one of them knows the certificate.
class ZVTOcspClient final : public ZVTRevocationSource {
public:
    ZVTOcspClient(ZVTOcspSettings settings, ZVTHttpSettings http);

    bool isNamedFor(const ZVTASNx509Certificate& certificate) const override;
    ZVTRevocationAnswer ask(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) override;
    // Whether the cache has a "revoked" answer that is at least as recent as `from`. Sends no request.
    bool remembersRevocation(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, std::int64_t from) const;

    struct Response : ZVTRevocationAnswer {
        ZVTBuffer der = {};        // as signed by the responder
        std::int64_t renewal = 0;  // when to fetch a new one
    };
    // Returns a staple for one of our own certificates. If the peer's request has extensions, the response is made for that peer alone, and bypasses
    // the cache. While a responder keeps one request waiting for longer than the allowance's patience, all other callers get the last good response,
    // or none. A response is never used after its next update is due, because peers refuse it then. So with a cache, or in an event loop, renewal
    // starts halfway between the arrival of the response and its next update.
    //
    // In an event loop, a request blocks all connections. So one request serves all peers. No request is sent while the last response needs no
    // renewal, and requests take up a thirtieth of the loop's time at most.
    Response getStaple(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, const ZVTASNx509Extensions& peersExtensions,
                       ZVTAllowance& allowance, bool isInLoop = false);

    ZVTString getStatistics() const;  // empty without a cache

private:
    using Clock = ZVTAllowance::Clock;

    static Response noResponse() { return {{ZVTError::Chain::revocationUndetermined, 0}}; }

    struct Staple {
        Response last;  // the last good one that was made without a peer's extensions; usable during its keeping time
        ZVTKeepingTime keepingTime, renewal;
        ZVTKeepingTime pause;    // a renewal has failed: no new request before this time while `last` is usable
        unsigned questions = 0;  // requests under way that were sent after the last answer; older ones may be lost
        unsigned answers = 0;    // from responders
        Clock::time_point waitingSince;
        Clock::duration longestWait{};  // for one answer; after that it counts as lost, and the next request is sent
        Clock::time_point rest;         // no request before this time: a responder was silent, or an event loop has spent enough time on requests
    };
    class StapleQuestion;
    // Shared by the threads that send requests. A fork does not copy those threads, so the child must not wait for their requests.
    struct Common {
        explicit Common(std::size_t cacheSize) : answers(cacheSize) {}
        ZVTFetchCache<Response> answers;
        std::mutex mutex;                     // guards `staples`
        std::map<ZVTString, Staple> staples;  // for each own certificate: one with our nonce, one without
    };
    const ZVTOcspSettings d_settings;
    const ZVTHttpClient d_http, d_hastyHttp;  // `d_hastyHttp`, with a short time-out, is for own staples: a handshake can do without them
    mutable zvtPerProcess<Common> d_common;

    std::vector<ZVTString> getResponders(const ZVTASNx509Certificate& certificate) const;
    Response getResponse(const ZVTString& key, const std::function<Response()>& fetch, ZVTAllowance& allowance);
    Response askInTurn(const ZVTHttpClient& http, const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer,
                       const ZVTASNx509Extensions& extensions, ZVTAllowance& allowance) const;
    ZVTHttpRequest wrap(const ZVTString& server, const ZVTString& url, const ZVTBuffer& request) const;
};
