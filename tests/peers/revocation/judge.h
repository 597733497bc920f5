#pragma once

#include "peers/programs.h"
#include "peers/revocation/webserver.h"
#include "support/lists.h"

constexpr int revokedCode = ZVTVAL_ERROR_REVOKED_CERT, undeterminedCode = ZVTVAL_ERROR_REVOCATIONSTATUS_UNDETERMINED,
              noListCode = ZVTVAL_ERROR_NO_CRLS_FOR_CRL_DIST_PTS, noSourceCode = ZVTVAL_ERROR_NO_AVAILABLE_CRL_DATASOURCE;

inline const pki::Identity& testRoot() {
    return Authority::get().root;
}
inline pki::Options namingResponder(const std::string& url) {
    return {.extensions = {{"authorityInfoAccess", "OCSP;URI:" + url}}};
}
inline pki::Options namingList(const std::string& url) {
    return {.extensions = {{"crlDistributionPoints", "URI:" + url}}};
}
inline const Settings followingPoints = {{ZVT_LDAP_SERVER, "URI"}};

// An environment that trusts the test authority, and checks revocation according to the settings.
class Judge : public Environment {
public:
    explicit Judge(const Settings& settings, const Version& version = TLS13, bool isServer = false);

    struct Verdict {
        int code, reason, warning;  // of the handshake, the last validation error, and the one with warnings
        std::string unknownSubject, subjectWithoutResponder;
    };
    Verdict meet(const pki::Identity& peer, const std::vector<pki::Identity>& intermediates = {}) const;  // runs a handshake with this peer
    int reasonFor(const pki::Identity& peer) const;                                                       // 0 only if the handshake succeeds

private:
    const Version& d_version;
    bool d_isServer;
};

// Two authorities under the test root, one of them revoked, and peers below them.
struct Family {
    using Naming = std::function<pki::Options(const std::string& issuer)>;  // "root", "middle" or "fallen"
    explicit Family(const Naming& naming);
    pki::Identity middle, fallen, good, revoked, orphan;

    void expectVerdicts(const Settings& settings) const;  // in both roles, with TLS 1.2 and 1.3
};

// Servers that never deliver `content` in a valid way.
struct BadTransfer {
    const char* what;
    WebServer::Handler handler;
    int timeout = 0;  // s; 0: must be detected without a time-out
};
std::vector<BadTransfer> badTransfers(const std::string& content, int sizeLimit);
