// Sets up the context's sources of revocation information.

#include <algorithm>

#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "cms/revocation/listsource.h"
#include "cms/revocation/responders.h"
#include "context/agents.h"
#include "context/steps.h"
#include "state/environment/revocation.h"

namespace {

// Either source is enough: the addresses in the certificates, which ocspEnable allows, or a fixed
// responder from the settings.
bool usesOcsp(const RevocationSettings& settings) {
    return settings.ocspEnable || !settings.ocspUrl.empty();
}

// Joins host and port: `proxy` with port 0 becomes `proxy:80`. An empty host gives an empty
// string, meaning no proxy.
ZVTString proxyOf(const ZVTString& host, int port) {
    constexpr int usualPort = 80;
    if (host.empty())
        return {};
    // More than one colon can only be an IPv6 address. It needs brackets, or its last part could
    // not be told from the port; a host that already has them is left alone.
    const bool isIPv6 = std::ranges::count(host, ':') > 1 && !host.starts_with('[');
    return (isIPv6 ? '[' + host + ']' : std::string(host)) + ':' + std::to_string(port != 0 ? port : usualPort);
}

// Keeps the longest timeout of all the sources: after 10, 30 and 20 seconds, longestQuestion is
// 30, provided that it started lower.
void noteTimeout(ZVTContext& context, int seconds) {
    context.longestQuestion = std::max(context.longestQuestion, std::chrono::seconds(seconds));
}

// Used for revocation lists and for OCSP, which differ in size limit, timeout and proxy and share
// the rest. Besides building the settings, it records the timeout in the context.
ZVTHttpSettings getHttpSettings(ZVTContext& context, int maxResponseSize, int timeout, ZVTString proxy) {
    constexpr int fewestFollows = 2, mostFollows = 10;
    noteTimeout(context, timeout);
    const RevocationSettings& settings = *context.environment->revocation;
    // A number outside the range is not moved to the nearest limit but becomes 0: 5 stays 5, while
    // 1 and 11 both give 0.
    const int follows = settings.ocspMaxFollows;
    return {.agent = settings.curlAgent,
            .libraryName = settings.libcurlName,
            .maxResponseSize = maxResponseSize,
            .timeout = timeout,
            .connectTimeout = settings.httpConnectTimeout,
            .maxFollows = follows >= fewestFollows && follows <= mostFollows ? follows : 0,
            .poll = settings.httpPollEnable,
            .proxy = std::move(proxy)};
}

// ---- Directories ----

bool standsForCertificates(const LDAPServerEntry& entry) {
    // Such an entry is no server of its own. It holds the settings for the servers that
    // certificates name.
    return entry.server == LDAPServerEntry::namedByCertificates;
}

// An entry without a name ends the list.
std::vector<LDAPServerEntry> getNamedEntries(const RevocationSettings& settings) {
    // Entries behind the first nameless one are neither returned nor checked, so a wrong version
    // there does no harm.
    std::vector<LDAPServerEntry> entries;
    for (const LDAPServerEntry& entry : settings.ldapServers.entries()) {
        if (entry.server.empty())
            break;
        if (entry.version != 2 && entry.version != 3)
            throwError(ZVTError::badArgument, "ldapInfoPtr->version");
        entries.push_back(entry);
    }
    return entries;
}

ZVTDIRManager makeDirectory(ZVTContext& context, const LDAPServerEntry& entry) {
    EnvironmentHandle& environment = *context.environment;
    // A search timeout of 0 means no limit. That is accepted for a directory that the application
    // has named, but a server named by a certificate could then hold up a validation forever, so
    // httpCdpTimeout takes the place of the 0.
    const bool isStrangerWithoutLimit = entry.searchTimeout == 0 && standsForCertificates(entry);
    const int searchTimeout = isStrangerWithoutLimit ? environment.revocation->httpCdpTimeout : entry.searchTimeout;
    // Takes the larger of the two: with 5 seconds to connect and 30 to search, 30 is recorded.
    noteTimeout(context, std::max(entry.connectTimeout, searchTimeout));
    // Holds a reference to the environment, which must therefore outlive the directory. The
    // callback is looked up at each opening, and without one the result is 0, as if it had
    // succeeded.
    const auto onOpen = [&environment](const ZVTString& server, int port) {
        return environment.revocation->ldapInitCallback != nullptr ? ZVTLDAPInitCallBackAgent(environment, server, port)() : 0;
    };
    return ZVTDIRManager({.server = entry.server,
                          .port = entry.port,
                          .version = entry.version,
                          .user = entry.user,
                          .password = entry.password,
                          .connectTimeout = entry.connectTimeout,
                          .searchTimeout = searchTimeout,
                          .traceFullCRL = entry.traceFullCRL,
                          .driverPath = entry.driverPath,
                          .onOpen = onOpen});
}

// A directory that is down may come back. But a wrong user or password stays wrong, and makes the initialisation fail.
bool isReachable(const EnvironmentHandle& environment, const LDAPServerEntry& entry, const ZVTDIRManager& directory) {
    // Both outcomes are traced with the same details of the server; only the ending differs. The
    // password is left out.
    const auto trace = [&](const char* outcome) {
        traceMessage([&](std::ostream& out) {
            out << "Server: " << entry.server << ",Port: " << entry.port << ",Search timeout (zero means none): " << entry.searchTimeout
                << ",Version: " << entry.version << ",User: " << entry.user << ",Init call back set "
                << (environment.revocation->ldapInitCallback != nullptr) << ",Tracing full CRL? " << entry.traceFullCRL << outcome;
        });
    };
    try {
        directory.checkConnection();
    } catch (const ZVTException& failure) {
        trace(".  connection failed\n");
        failure.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        // A login under an unknown user shows up as noSuchDirectoryObject, so it is treated like a
        // refused one.
        if (failure.getError() == ZVTError::noSuchDirectoryObject || failure.getError() == ZVTError::directoryRefusedLogin)
            throw;
        return false;
    }
    trace(".  connection succeed\n");
    return true;
}

// Opens the directories that the application names and tests each of them. The result is null if
// there are none, for example if the only entry stands for the certificates.
std::unique_ptr<LDAPDataSource> openDirectories(ZVTContext& context, const std::vector<LDAPServerEntry>& entries) {
    const EnvironmentHandle& environment = *context.environment;
    std::vector<ZVTDIRManager> servers;
    bool anyReachable = false;
    for (const LDAPServerEntry& entry : entries) {
        if (standsForCertificates(entry))
            continue;
        // Added before the test, so a directory that is down now stays in the list and can be used
        // later.
        servers.push_back(makeDirectory(context, entry));
        // With |= the test runs for each directory, even after one has answered. A
        // short-circuiting || would skip the rest, and a wrong password in the second entry would
        // go unnoticed.
        anyReachable |= isReachable(environment, entry, servers.back());
    }
    // The entry for the certificates was skipped above and does not count as reachable, so on its
    // own it cannot satisfy this setting.
    if (!anyReachable && environment.revocation->ldapRequiredAtInit == ZVT_INIT_CRL_LDAP_REQUIRED_ON)
        throwError<ZVTDIRException>(ZVTError::noDirectory, "No LDAP server available");
    return servers.empty() ? nullptr : std::make_unique<LDAPDataSource>(std::move(servers), environment.revocation->ldapFailoverReconnectPeriod);
}

// Without a result the requests go out unsigned. This is so if no label is set, and also if no key
// has that label.
std::optional<ZVTOcspSettings::Signer> findRequestSigner(const ZVTContext& context) {
    constexpr int withMD5 = 1;
    const RevocationSettings& settings = *context.environment->revocation;
    if (settings.ocspRequestSigKeyLabel.empty())
        return std::nullopt;
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTContext::setOCSPRequestSigning");
    // The keys must have been loaded by now, which is why the context makes its OCSP client after
    // walking the key store and the token.
    const ZVTKeyRecord* const key = context.GetKeyByLabel(settings.ocspRequestSigKeyLabel, true);
    if (key == nullptr)
        return std::nullopt;
    return {{key->GetPrivateKey(), key->certificate, settings.ocspRequestSigAlg == withMD5}};
}

}  // namespace

// Without a single named directory entry the context gets no list source at all, so lists are not
// fetched over HTTP either.
void makeListSource(ZVTContext& context) {
    constexpr int usualCacheSize = 32;
    const RevocationSettings& wanted = *context.environment->revocation;
    const std::vector<LDAPServerEntry> entries = getNamedEntries(wanted);
    if (entries.empty())
        return;
    ZVTListSettings settings;
    settings.useAddresses = !wanted.uriCdpDisable;
    settings.useLDAP = !wanted.inhibitLdapCrl;
    settings.directories = openDirectories(context, entries);
    // The first entry of this kind counts; further ones have no effect.
    const auto uri = std::ranges::find_if(entries, standsForCertificates);
    // Servers named by certificates need both permissions: to follow the addresses in
    // certificates, and to use LDAP for lists.
    if (uri != entries.end() && settings.useAddresses && settings.useLDAP)
        settings.namedServers = makeDirectory(context, *uri);
    // If the application has set none of these, it needs only its directories, and no libcurl.
    if (settings.useAddresses && (uri != entries.end() || usesOcsp(wanted) || wanted.curlAgent || !wanted.libcurlName.empty())) {
        settings.http.emplace(getHttpSettings(context, wanted.httpCdpMaxResponseSize, wanted.httpCdpTimeout,
                                              proxyOf(wanted.httpProxyServerName, wanted.httpProxyPort)));
    }
    // A lifetime without a size shows that a cache is wanted: size 0 with lifetime 3600 gives 32
    // entries, while 0 with 0 leaves the cache at size 0.
    const bool hasLifetimeAlone = wanted.crlCacheSize == 0 && wanted.crlCacheEntryLifetime != 0;
    settings.ldapCacheSize = static_cast<std::size_t>(hasLifetimeAlone ? usualCacheSize : wanted.crlCacheSize);
    settings.ldapCacheLifetime = wanted.crlCacheEntryLifetime;
    settings.httpCacheSize = static_cast<std::size_t>(wanted.httpCrlCacheSize);
    context.listSource = std::make_shared<ZVTListSource>(std::move(settings));
}

void makeOcspClient(ZVTContext& context) {
    RevocationSettings& wanted = *context.environment->revocation;
    // A nonce can be checked only if one was sent, so checking switches generation on. This is
    // written to the environment's settings, even if OCSP turns out not to be used.
    if (wanted.ocspNonceCheckEnable)
        wanted.ocspNonceGenerationEnable = true;
    if (!usesOcsp(wanted))
        return;
    // The fixed responder and the addresses in certificates can both be active; checkAIAFirst then
    // sets which is asked first.
    ZVTOcspSettings settings{.url = wanted.ocspUrl,
                             .useAIA = wanted.ocspEnable,
                             .checkAIAFirst = wanted.ocspCheckAiaFirst,
                             .usePost = wanted.ocspUsePost,
                             .getViaHeader = wanted.ocspGetViaHeader,
                             .generateNonce = wanted.ocspNonceGenerationEnable,
                             .checkNonce = wanted.ocspNonceCheckEnable,
                             .nonceSize = wanted.ocspNonceSize,
                             .cacheSize = static_cast<std::size_t>(wanted.ocspClientCacheSize),
                             .signer = findRequestSigner(context),
                             .factory = context.algorithmFactory};
    const ZVTString proxy = proxyOf(wanted.ocspProxyServerName, wanted.ocspProxyPort);
    context.ocspClient =
        std::make_shared<ZVTOcspClient>(std::move(settings), getHttpSettings(context, wanted.ocspMaxResponseSize, wanted.ocspTimeout, proxy));
}
