/*
 * Holds the settings for finding out whether a certificate is revoked: OCSP, lists fetched over
 * HTTP, and LDAP directories. Single values are plain fields with defaults, while the directories
 * form an ordered list that is filled through its last entry. By default OCSP is off and the list
 * has one entry with default values.
 */
#pragma once

#include <string_view>
#include <vector>

#include "state/environment.h"

struct LDAPServerEntry {
    // A marker and not a host name: code that connects to `server` has to compare with it first.
    static constexpr std::string_view namedByCertificates = "URI";  // as `server`: ask the servers that certificates name

    ZVTString server, user, driverPath;
    ZVTBuffer password;
    // 389 is the standard port of LDAP without TLS.
    int port = 389;
    int version = 2;
    int searchTimeout = 0;
    int connectTimeout = 0;
    bool traceFullCRL = false;
};

// The directory servers, in the order in which they are tried. Attributes always address the last one.
class LDAPServerList {
public:
    // Starts with one default entry, because current() calls back(), which is undefined on an
    // empty vector.
    LDAPServerList() : d_entries(1) {}
    // The reference can dangle once setIndex adds an entry, since the vector may then move its
    // elements. Fetch it again after each change of the index.
    LDAPServerEntry& current() { return d_entries.back(); }
    const LDAPServerEntry& current() const { return d_entries.back(); }
    const std::vector<LDAPServerEntry>& entries() const { return d_entries; }
    // Indexes count from 1, so the size is also the index of the last entry: a new list gives 1,
    // and setIndex(2) would then add the second server.
    int getIndex() const { return static_cast<int>(d_entries.size()); }
    int setIndex(int index);  // the next index adds an entry; ZVT_ERROR_BAD_INDEX: nothing has changed

private:
    // Never empty; current() relies on this.
    std::vector<LDAPServerEntry> d_entries;
};

// Which sources to ask whether a certificate is revoked, and how.
struct RevocationSettings {
    bool ocspEnable = false;                   // (426)
    ZVTString ocspUrl, ocspProxyServerName;    // (221, 223)
    std::int32_t ocspProxyPort = 0;            // (312)
    ZVTString ocspRequestSigKeyLabel;          // (222)
    std::int32_t ocspRequestSigAlg = 0;        // (313)
    std::int32_t ocspMaxResponseSize = 20480;  // (315)
    std::int32_t ocspTimeout = 30;             // (318)
    std::int32_t ocspNonceSize = 0;            // (324)
    bool ocspNonceCheckEnable = false;         // (427)
    bool ocspNonceGenerationEnable = false;    // (428)
    std::int32_t ocspClientCacheSize = 0;      // (326)
    std::int32_t ocspMaxFollows = 0;           // (355)
    bool ocspCheckAiaFirst = false;            // (493)
    bool ocspGetViaHeader = false;             // (499)
    bool ocspUsePost = true;                   // inverse of 435
    ZVTString testOcspResponseData;            // for tests: a keyword of ZVT_USER_ENVPTR

    bool uriCdpDisable = false;                    // (429)
    std::int32_t crlCacheEntryLifetime = 0;        // (308)
    std::int32_t crlCacheSize = 0;                 // (309)
    std::int32_t httpCrlCacheSize = 0;             // (327)
    // 204800 bytes are 200 KiB, ten times the limit of 20480 for an OCSP response.
    std::int32_t httpCdpMaxResponseSize = 204800;  // (316)
    std::int32_t httpCdpTimeout = 30;              // (319)
    std::int32_t httpConnectTimeout = 0;           // (336)
    ZVTString httpProxyServerName, libcurlName;    // (225, 2016)
    std::int32_t httpProxyPort = 0;                // (317)
    bool httpPollEnable = true;                    // (4001)
    zvt_curlCallback curlCallback = nullptr;       // (820)
    std::shared_ptr<ZVTCURLAgent> curlAgent;

    LDAPServerList ldapServers;                                         // (209 to 211, 219, 303, 306, 314, 340, 343, 4018)
    std::uint32_t ldapRequiredAtInit = ZVT_INIT_CRL_LDAP_REQUIRED_OFF;  // (412)
    std::int32_t ldapFailoverReconnectPeriod = -1;                      // (307)
    bool inhibitLdapCrl = false;                                        // (4012)
    zvt_ldapInitCallback ldapInitCallback = nullptr;                    // (808)
};
