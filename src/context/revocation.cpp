// Where the context asks whether certificates have been revoked.

#include <algorithm>

#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "cms/revocation/listsource.h"
#include "cms/revocation/responders.h"
#include "context/agents.h"
#include "context/steps.h"

namespace {

bool usesOcsp(const EnvironmentHandle& environment) {
    return environment.ocspEnable || !environment.ocspUrl.empty();
}

ZVTString proxyOf(const ZVTString& host, int port) {
    constexpr int usualPort = 80;
    if (host.empty())
        return {};
    const bool isIPv6 = std::ranges::count(host, ':') > 1 && !host.starts_with('[');
    return (isIPv6 ? '[' + host + ']' : std::string(host)) + ':' + std::to_string(port != 0 ? port : usualPort);
}

void noteTimeout(ZVTContext& context, int seconds) {
    context.longestQuestion = std::max(context.longestQuestion, std::chrono::seconds(seconds));
}

ZVTHttpSettings getHttpSettings(ZVTContext& context, int maxResponseSize, int timeout, ZVTString proxy) {
    constexpr int fewestFollows = 2, mostFollows = 10;
    noteTimeout(context, timeout);
    const EnvironmentHandle& environment = *context.environment;
    const int follows = environment.ocspMaxFollows;
    return {.agent = environment.curlAgent,
            .libraryName = environment.libcurlName,
            .maxResponseSize = maxResponseSize,
            .timeout = timeout,
            .connectTimeout = environment.httpConnectTimeout,
            .maxFollows = follows >= fewestFollows && follows <= mostFollows ? follows : 0,
            .poll = environment.httpPollEnable,
            .proxy = std::move(proxy)};
}

// ---- Directories ----

bool standsForCertificates(const LDAPServerEntry& entry) {
    return entry.server == LDAPServerEntry::namedByCertificates;
}

// An entry without a name ends the list.
std::vector<LDAPServerEntry> getNamedEntries(const EnvironmentHandle& environment) {
    std::vector<LDAPServerEntry> entries;
    for (const LDAPServerEntry& entry : environment.ldapServers.entries()) {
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
    const bool isStrangerWithoutLimit = entry.searchTimeout == 0 && standsForCertificates(entry);
    const int searchTimeout = isStrangerWithoutLimit ? environment.httpCdpTimeout : entry.searchTimeout;
    noteTimeout(context, std::max(entry.connectTimeout, searchTimeout));
    const auto onOpen = [&environment](const ZVTString& server, int port) {
        return environment.ldapInitCallback != nullptr ? ZVTLDAPInitCallBackAgent(environment, server, port)() : 0;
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

// A directory that is down may come back. A wrong user or password stays wrong, and ends the initialisation.
bool isReachable(const EnvironmentHandle& environment, const LDAPServerEntry& entry, const ZVTDIRManager& directory) {
    const auto trace = [&](const char* outcome) {
        traceMessage([&](std::ostream& out) {
            out << "Server: " << entry.server << ",Port: " << entry.port << ",Search timeout (zero means none): " << entry.searchTimeout
                << ",Version: " << entry.version << ",User: " << entry.user << ",Init call back set " << (environment.ldapInitCallback != nullptr)
                << ",Tracing full CRL? " << entry.traceFullCRL << outcome;
        });
    };
    try {
        directory.checkConnection();
    } catch (const ZVTException& failure) {
        trace(".  connection failed\n");
        failure.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        if (failure.getError() == ZVTError::noSuchDirectoryObject || failure.getError() == ZVTError::directoryRefusedLogin)
            throw;
        return false;
    }
    trace(".  connection succeed\n");
    return true;
}

std::unique_ptr<LDAPDataSource> openDirectories(ZVTContext& context, const std::vector<LDAPServerEntry>& entries) {
    const EnvironmentHandle& environment = *context.environment;
    std::vector<ZVTDIRManager> servers;
    bool anyReachable = false;
    for (const LDAPServerEntry& entry : entries) {
        if (standsForCertificates(entry))
            continue;
        servers.push_back(makeDirectory(context, entry));
        anyReachable |= isReachable(environment, entry, servers.back());
    }
    if (!anyReachable && environment.ldapRequiredAtInit == ZVT_INIT_CRL_LDAP_REQUIRED_ON)
        throwError<ZVTDIRException>(ZVTError::noDirectory, "No LDAP server available");
    return servers.empty() ? nullptr : std::make_unique<LDAPDataSource>(std::move(servers), environment.ldapFailoverReconnectPeriod);
}

std::optional<ZVTOcspSettings::Signer> findRequestSigner(const ZVTContext& context) {
    constexpr int withMD5 = 1;
    const EnvironmentHandle& environment = *context.environment;
    if (environment.ocspRequestSigKeyLabel.empty())
        return std::nullopt;
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTContext::setOCSPRequestSigning");
    const ZVTKeyRecord* const key = context.GetKeyByLabel(environment.ocspRequestSigKeyLabel, true);
    if (key == nullptr)
        return std::nullopt;
    return {{key->GetPrivateKey(), key->certificate, environment.ocspRequestSigAlg == withMD5}};
}

}  // namespace

void makeListSource(ZVTContext& context) {
    constexpr int usualCacheSize = 32;
    const EnvironmentHandle& environment = *context.environment;
    const std::vector<LDAPServerEntry> entries = getNamedEntries(environment);
    if (entries.empty())
        return;
    ZVTListSettings settings;
    settings.useAddresses = !environment.uriCdpDisable;
    settings.useLDAP = !environment.inhibitLdapCrl;
    settings.directories = openDirectories(context, entries);
    const auto uri = std::ranges::find_if(entries, standsForCertificates);
    if (uri != entries.end() && settings.useAddresses && settings.useLDAP)
        settings.namedServers = makeDirectory(context, *uri);
    // Who names directories and nothing else need not have libcurl.
    if (settings.useAddresses && (uri != entries.end() || usesOcsp(environment) || environment.curlAgent || !environment.libcurlName.empty())) {
        settings.http.emplace(getHttpSettings(context, environment.httpCdpMaxResponseSize, environment.httpCdpTimeout,
                                              proxyOf(environment.httpProxyServerName, environment.httpProxyPort)));
    }
    const bool hasLifetimeAlone = environment.crlCacheSize == 0 && environment.crlCacheEntryLifetime != 0;
    settings.ldapCacheSize = static_cast<std::size_t>(hasLifetimeAlone ? usualCacheSize : environment.crlCacheSize);
    settings.ldapCacheLifetime = environment.crlCacheEntryLifetime;
    settings.httpCacheSize = static_cast<std::size_t>(environment.httpCrlCacheSize);
    context.listSource = std::make_shared<ZVTListSource>(std::move(settings));
}

void makeOcspClient(ZVTContext& context) {
    EnvironmentHandle& environment = *context.environment;
    if (environment.ocspNonceCheckEnable)
        environment.ocspNonceGenerationEnable = true;
    if (!usesOcsp(environment))
        return;
    ZVTOcspSettings settings{.url = environment.ocspUrl,
                             .useAIA = environment.ocspEnable,
                             .checkAIAFirst = environment.ocspCheckAiaFirst,
                             .usePost = environment.ocspUsePost,
                             .getViaHeader = environment.ocspGetViaHeader,
                             .generateNonce = environment.ocspNonceGenerationEnable,
                             .checkNonce = environment.ocspNonceCheckEnable,
                             .nonceSize = environment.ocspNonceSize,
                             .cacheSize = static_cast<std::size_t>(environment.ocspClientCacheSize),
                             .signer = findRequestSigner(context),
                             .factory = context.algorithmFactory};
    const ZVTString proxy = proxyOf(environment.ocspProxyServerName, environment.ocspProxyPort);
    context.ocspClient = std::make_shared<ZVTOcspClient>(std::move(settings),
                                                         getHttpSettings(context, environment.ocspMaxResponseSize, environment.ocspTimeout, proxy));
}
