/*
 * Runs real handshakes inside one process to see how an environment judges a peer's certificate. A
 * judge is one end of a socket pair, and for each meeting a fresh environment in the opposite role
 * presents the peer's key and chain at the other end. The family uses such judges in both roles to
 * check one set of certificates against any source of revocation lists or answers. Separate from
 * this, a table of misbehaving web servers supplies the failures that a download has to survive.
 */
#include "peers/revocation/judge.h"

// As a server the judge demands a certificate from the client, as otherwise there would be none to
// check. The base is built before the members, so it takes its role from the parameter.
Judge::Judge(const Settings& settings, const Version& version, bool isServer)
    : Environment(isServer ? ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL : ZVT_CLIENT_SESSION,
                  isServer ? Authority::get().p256Server : Authority::get().trust, speak(version) + settings),
      d_version(version),
      d_isServer(isServer) {}

Judge::Verdict Judge::meet(const pki::Identity& peer, const std::vector<pki::Identity>& intermediates) const {
    const Environment other(d_isServer ? ZVT_CLIENT_SESSION : ZVT_SERVER_SESSION,
                            pki::keyring({{peer, "peer"}}, intermediates + std::vector{testRoot()}), speak(d_version));
    const auto [near, far] = socketPair();
    Connection own(*this, near), theirs(other, far);
    Verdict verdict{};
    // shakeHands takes the client first and returns the codes in the same order, so the judge's
    // own code is the second one when it is the server.
    verdict.code = d_isServer ? shakeHands(theirs, own).second : shakeHands(own, theirs).first;
    verdict.reason = zvt_get_last_validation_error(own.handle);
    EXPECT_EQ(verdict.code == 0, verdict.reason == 0) << "handshake " << verdict.code << ", validation " << verdict.reason;
    EXPECT_OK(zvt_attribute_get_numeric_value(own.handle, ZVT_LAST_VALIDATION_ERROR_INCLUDING_WARNINGS, &verdict.warning));
    verdict.unknownSubject = getText(own.handle, ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT).c_str();
    verdict.subjectWithoutResponder = getText(own.handle, ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT_NOAIA).c_str();
    return verdict;
}

int Judge::reasonFor(const pki::Identity& peer) const {
    return meet(peer).reason;
}

// Members are initialized in the order of their declaration, so both authorities exist before the
// leaves they sign.
Family::Family(const Naming& naming)
    : middle(pki::makeAuthority("middle", naming("root"), &testRoot())),
      fallen(pki::makeAuthority("fallen", naming("root"), &testRoot())),
      good(pki::makeLeaf("good", middle, naming("middle"))),
      revoked(pki::makeLeaf("revoked", middle, naming("middle"))),
      orphan(pki::makeLeaf("orphan", fallen, naming("fallen"))) {}

void Family::expectVerdicts(const Settings& settings) const {
    for (const Version* version : {&TLS12, &TLS13}) {
        for (const bool isServer : {false, true}) {
            SCOPED_TRACE(std::string(version->name) + (isServer ? " server" : " client"));
            const Judge judge(settings, *version, isServer);
            // The good peer must not even cause a warning. The orphan falls with its issuer, which
            // the root has revoked.
            EXPECT_EQ(judge.meet(good, {middle}).warning, 0);
            EXPECT_EQ(judge.meet(revoked, {middle}).reason, revokedCode);
            EXPECT_EQ(judge.meet(orphan, {fallen}).reason, revokedCode);
        }
    }
}

std::vector<BadTransfer> badTransfers(const std::string& content, int sizeLimit) {
    using Request = WebServer::Request;
    const auto endless = [](const std::string& start, const std::string& again, int pause = 0) {
        // The handlers are called after this function has returned, so they capture copies.
        return [=](const Request& request) { request.sendUntilClosed(start, again, pause); };
    };
    const auto redirect = [](const std::string& to) {
        return [=](const Request& request) { request.answer("", "302 Found", "Location: " + to + "\r\n"); };
    };
    // The folder is static because the file has to exist when the last redirect is followed later.
    static const pki::Folder folder;
    return {
        {"silent", endless("", "", 1000), 1},
        {"dripping", endless("HTTP/1.1 200 OK\r\n\r\n", "0", 1000), 2},
        {"closes", [](const Request&) {}},
        {"endless", endless("HTTP/1.1 200 OK\r\n\r\n", std::string(4096, '0'))},
        {"endless head", endless("HTTP/1.1 200 OK\r\n", "More: lines\r\n")},
        {"too large", [=](const Request& request) { request.answer(content + std::string(static_cast<std::size_t>(sizeLimit), '\0')); }},
        {"cut short", [=](const Request& request) { request.send("HTTP/1.1 200 OK\r\nContent-Length: 9999\r\n\r\n" + content); }},
        {"empty", [](const Request& request) { request.answer(""); }},
        {"garbage", [](const Request& request) { request.answer("<html>"); }},
        {"bytes behind it", [=](const Request& request) { request.answer(content + "more"); }},
        {"status 500", [=](const Request& request) { request.answer(content, "500 Sorry"); }},
        {"redirect loop", redirect("/again")},
        {"redirect to a file", redirect("file://" + folder.write("content", content))},
    };
}
