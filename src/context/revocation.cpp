// Where the context asks whether certificates have been revoked.

#include "context/revocation.h"

#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "context/agents.h"
#include "context/steps.h"

namespace {

// An application that brings its own transfers needs the library named, not the one that a "URI" server would load.
ZVTString chooseLibrary(EnvironmentHandle& environment) {
    if (environment.curlCallback != nullptr && !environment.libcurlName.empty())
        environment.ldapServerIsUri = false;
    const bool needsHttp = environment.ldapServerIsUri || !environment.libcurlName.empty() || environment.ocspEnable || !environment.ocspUrl.empty();
    return needsHttp ? environment.libcurlName : ZVTString(ZVTHttpClient::noLibrary);
}

void requireVersion(const LDAPServerEntry& entry) {
    if (entry.version != 2 && entry.version != 3)
        throwError(ZVTError::badArgument, "ldapInfoPtr->version");
}

}  // namespace

ZVTBuffer ZVTHttpClient::transfer(const ZVTString& url, ZVTASNCBuffer) const {
    throwError(ZVTError::notSupported, "HTTP transfers are not supported: " + url);
}

void makeRevocationClients(ZVTContext& context) {
    EnvironmentHandle& environment = *context.environment;
    HttpClientSettings ocsp;
    ocsp.agent = environment.curlAgent;
    ocsp.libraryName = chooseLibrary(environment);
    ocsp.connectTimeout = environment.httpConnectTimeout;
    ocsp.poll = environment.httpPollEnable;
    HttpClientSettings crl = ocsp;

    ocsp.maxResponseSize = environment.ocspMaxResponseSize;
    ocsp.timeout = environment.ocspTimeout;
    ocsp.proxyHost = environment.ocspProxyServerName;
    ocsp.proxyPort = environment.ocspProxyPort;
    context.ocspClient = std::make_shared<ZVTOcspClient>(std::move(ocsp), environment.ocspUsePost, environment.ocspGetViaHeader);

    crl.maxResponseSize = environment.httpCdpMaxResponseSize;
    crl.timeout = environment.httpCdpTimeout;
    crl.proxyHost = environment.httpProxyServerName;
    crl.proxyPort = environment.httpProxyPort;
    context.crlClient = std::make_shared<ZVTHttpCRLClient>(std::move(crl));
}

// There is no directory client yet, so no server counts as reachable. Who names one still wants no chain accepted without its lists.
bool useDirectories(ZVTContext& context) {
    EnvironmentHandle& environment = *context.environment;
    if (environment.ldapServers.entries().front().server.empty())  // a later one without a name changes nothing
        return false;
    if (environment.ldapInitCallback != nullptr)
        context.ldapInitAgent = std::make_shared<ZVTLDAPInitCallBackAgent>(environment);
    for (const LDAPServerEntry& entry : environment.ldapServers.entries()) {
        if (entry.server.empty())
            break;
        requireVersion(entry);
        traceMessage([&](std::ostream& out) {
            out << "Server: " << entry.server << ",Port: " << entry.port << ",Search timeout (zero means none): " << entry.searchTimeout
                << ",Version: " << entry.version << ",User: " << entry.user << ",Init call back set " << (environment.ldapInitCallback != nullptr)
                << ",Tracing full CRL? " << entry.traceFullCRL << ".  connection failed\n";
        });
    }
    if (environment.ldapRequiredAtInit == ZVT_INIT_CRL_LDAP_REQUIRED_ON)
        throwError<ZVTDIRException>(ZVTError::noDirectory, "No LDAP server available");
    return true;
}
