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
        bool withMD5 = false;  // an RSA key only; else SHA-1
    };

    ZVTString url;                               // the responder for all certificates; empty: none
    bool useAIA = false, checkAIAFirst = false;  // the responders that a certificate names; before that one
    bool usePost = true, getViaHeader = false;
    bool generateNonce = false, checkNonce = false;
    int nonceSize = 0;  // 0: the usual one
    std::size_t cacheSize = 0;
    std::optional<Signer> signer;
    ZVTKRYAlgorithmFactory factory;
};

// Asks OCSP responders, one after the other until one knows the certificate.
class ZVTOcspClient final : public ZVTRevocationSource {
public:
    ZVTOcspClient(ZVTOcspSettings settings, ZVTHttpSettings http);

    bool isNamedFor(const ZVTASNx509Certificate& certificate) const override;
    ZVTRevocationAnswer ask(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, ZVTAllowance& allowance) override;
    // Whether the cache has an answer that says "revoked" and is no older. Nobody is asked.
    bool remembersRevocation(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, std::int64_t from) const;

    struct Response : ZVTRevocationAnswer {
        ZVTBuffer der = {};        // as the responder has signed it
        std::int64_t renewal = 0;  // when a new one is to be fetched
    };
    // For a staple of an own certificate. What a peer wants in the request makes the response one for that peer alone, which the cache does not see.
    // While a responder keeps somebody waiting for longer than the allowance's patience, all others get the last good response, or none.
    // One whose next update is due is given to nobody: peers do not forgive that. So with a cache, or in a loop, a new one is sought from half of the
    // time on that the last one had left when it came.
    //
    // In a loop, the thread that asks keeps everybody waiting. So it asks for all peers at once, while the last response needs no renewal not at
    // all, and otherwise for a thirtieth of its time at most.
    Response getStaple(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer, const ZVTASNx509Extensions& peersExtensions,
                       ZVTAllowance& allowance, bool isInLoop = false);

    ZVTString getStatistics() const;  // empty without a cache

private:
    using Clock = ZVTAllowance::Clock;

    static Response noResponse() { return {{ZVTError::Chain::revocationUndetermined, 0}}; }

    struct Staple {
        Response last;  // a good one, without the wishes of a peer; it counts for its keeping time
        ZVTKeepingTime keepingTime, renewal;
        ZVTKeepingTime pause;    // nobody asks before while the last one counts, since a renewal has failed
        unsigned questions = 0;  // under way, and put since the last answer: older ones may be lost
        unsigned answers = 0;    // from responders
        Clock::time_point waitingSince;
        Clock::duration longestWait{};  // for one answer; then it counts as lost, and the next question is put
        Clock::time_point rest;         // nobody asks before: a responder was silent, or a loop has worked enough for now
    };
    class StapleQuestion;
    // What the threads that ask have in common. A fork copies none of them, and so their questions must not go on in the child.
    struct Common {
        explicit Common(std::size_t cacheSize) : answers(cacheSize) {}
        ZVTFetchCache<Response> answers;
        std::mutex mutex;                     // for the next
        std::map<ZVTString, Staple> staples;  // there are as many as own certificates
    };
    const ZVTOcspSettings d_settings;
    const ZVTHttpClient d_http, d_hastyHttp;  // the second asks for own staples: a handshake can do without
    mutable zvtPerProcess<Common> d_common;

    std::vector<ZVTString> getResponders(const ZVTASNx509Certificate& certificate) const;
    Response getResponse(const ZVTString& key, const std::function<Response()>& fetch, ZVTAllowance& allowance);
    Response askInTurn(const ZVTHttpClient& http, const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer,
                       const ZVTASNx509Extensions& extensions, ZVTAllowance& allowance) const;
    ZVTHttpRequest wrap(const ZVTString& server, const ZVTString& url, const ZVTBuffer& request) const;
};
