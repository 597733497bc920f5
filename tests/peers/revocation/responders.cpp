// OCSP: `openssl ocsp` as the responder, and the tests' own responders that misbehave.

#include <openssl/ocsp.h>

#include <cstring>
#include <map>

#include "cms/revocation/responders.h"
#include "cms/trust/ocspnonce.h"
#include "peers/hostile/rawpeer.h"
#include "peers/revocation/judge.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/registry.h"
#include "support/bytes.h"
#include "support/clock.h"

namespace {

using pki::Identity;
const Settings askingNamed = {{ZVT_OCSP_ENABLE, 1}};

std::string urlAt(int port) {
    return "http://127.0.0.1:" + std::to_string(port);
}

// Runs the tool with an index of the certificates of one issuer. The constructor returns only
// after the tool has answered a first question, so the tests can ask at once. Without a delegate,
// the issuer itself signs the answers.
class OpensslResponder {
public:
    OpensslResponder(int port, const Identity& issuer, const std::vector<Identity>& good, const std::vector<Identity>& revoked,
                     const Identity* delegate = nullptr)
        : d_process({"openssl", "ocsp", "-port", std::to_string(port), "-ignore_err", "-ndays", "1", "-CA",
                     d_folder.write("issuer.pem", issuer.certificatePEM()), "-rsigner", writeSigner(delegate != nullptr ? *delegate : issuer),
                     "-index", d_folder.write("index", lines("V", "", good) + lines("R", "200101000000Z", revoked))}) {
        // Only an answer shows whether the tool is ready: a connection without a question would keep it busy.
        const std::string question = questionAbout(issuer);
        // The content of the answer does not matter, only that there is one. Otherwise the output
        // of the tool goes into the exception, as the only hint at what went wrong.
        const raw::Peer responder(connectTo(port));
        responder.send("POST / HTTP/1.0\r\nContent-Type: application/ocsp-request\r\nContent-Length: " + std::to_string(question.size()) +
                       "\r\n\r\n" + question);
        if (responder.readToEnd().empty())
            throw std::runtime_error("openssl ocsp does not answer: " + d_process.output());
    }

private:
    // The folder stands before the process because the process's arguments are made by writing
    // files into it. In the other direction, the process ends before its files go.
    pki::Folder d_folder;
    Process d_process;

    // Key and certificate share one file, because the tool reads the key from the file of -rsigner
    // if there is no -rkey.
    std::string writeSigner(const Identity& signer) const { return d_folder.write("signer.pem", signer.keyPEM() + signer.certificatePEM()); }
    static std::string questionAbout(const Identity& identity) {
        const std::shared_ptr<OCSP_REQUEST> request(OCSP_REQUEST_new(), OCSP_REQUEST_free);
        // The request takes over the identifier, so it is not freed here. The issuer stands in for
        // both the certificate and its issuer, which will do for a question that only tests the
        // connection.
        OCSP_request_add0_id(request.get(), OCSP_cert_to_id(nullptr, identity.certificate.get(), identity.certificate.get()));
        // The first call only returns the length. The second writes the bytes and moves the
        // pointer it is given, which is why it gets a pointer of its own.
        std::string der(static_cast<std::size_t>(i2d_OCSP_REQUEST(request.get(), nullptr)), '\0');
        auto* at = reinterpret_cast<unsigned char*>(der.data());
        i2d_OCSP_REQUEST(request.get(), &at);
        return der;
    }
    // Writes the index in the format of `openssl ca`: state, end, time of revocation, serial
    // number, file and subject, with tabs between them. A line for a good certificate starts with
    // "V" and leaves the third field empty. The serial number is also used as the name, so each
    // subject is different.
    static std::string lines(const std::string& state, const std::string& revokedAt, const std::vector<Identity>& identities) {
        std::string text;
        for (const Identity& identity : identities) {
            const ASN1_INTEGER* const serial = X509_get0_serialNumber(identity.certificate.get());
            // Two digits for each byte and a closing zero: 64 characters are enough for a serial
            // number of 31 bytes. The separator '\0' means that nothing is put between the bytes.
            char digits[64];
            OPENSSL_buf2hexstr_ex(digits, sizeof digits, nullptr, ASN1_STRING_get0_data(serial), static_cast<std::size_t>(ASN1_STRING_length(serial)),
                                  '\0');
            text += state + "\t491231000000Z\t" + revokedAt + "\t" + digits + "\tunknown\t/CN=" + digits + "\n";
        }
        return text;
    }
};

// The pointer is null if the text cannot be decoded. Decoding moves `at`, so it is a copy of the
// address.
std::shared_ptr<OCSP_REQUEST> decodeRequest(const std::string& der) {
    auto* at = reinterpret_cast<const unsigned char*>(der.data());
    return {d2i_OCSP_REQUEST(nullptr, &at, static_cast<long>(der.size())), OCSP_REQUEST_free};
}

// Returns the bare nonce, or an empty string if the request has none. The value of the extension
// is an octet string in itself, with one byte for the tag and one for the length. A nonce of 20
// bytes is a value of 22, from which the first 2 are cut. This holds for nonces of up to 127
// bytes, whose length fits into one byte.
std::string nonceOf(const std::string& der) {
    constexpr int header = 2;
    const auto request = decodeRequest(der);
    const int at = OCSP_REQUEST_get_ext_by_NID(request.get(), NID_id_pkix_OCSP_Nonce, -1);
    if (at < 0)
        return {};
    const ASN1_OCTET_STRING* const value = X509_EXTENSION_get_data(OCSP_REQUEST_get_ext(request.get(), at));
    const unsigned char* const data = ASN1_STRING_get0_data(value);
    return {data + header, data + ASN1_STRING_length(value)};
}

TEST(OpensslOcsp, ResponderThatTheCertificateNames) {
    // The ports are chosen before anything listens on them, because the certificates have to name
    // them and the responders need the finished certificates.
    const std::map<std::string, int> ports = {{"root", freePort()}, {"middle", freePort()}, {"fallen", freePort()}};
    const Family family([&](const std::string& issuer) { return namingResponder(urlAt(ports.at(issuer))); });
    const Identity delegate = pki::makeLeaf("delegate", family.middle, {.extensions = {{"extendedKeyUsage", "OCSPSigning"}}});
    // The middle's responder signs with the delegate's key, the other two with the key of the
    // issuer. The last one calls `orphan` good, although the root's responder reports its issuer
    // `fallen` as revoked.
    const OpensslResponder ofRoot(ports.at("root"), testRoot(), {family.middle}, {family.fallen}),
        ofMiddle(ports.at("middle"), family.middle, {family.good}, {family.revoked}, &delegate),
        ofFallen(ports.at("fallen"), family.fallen, {family.orphan}, {});
    family.expectVerdicts(askingNamed);
}

TEST(OpensslOcsp, ConfiguredResponderInEveryManner) {
    const int port = freePort();
    const Identity good = pki::makeLeaf("good", testRoot()), revoked = pki::makeLeaf("revoked", testRoot());
    const OpensslResponder responder(port, testRoot(), {good}, {revoked});
    // The library's defaults, requests by GET, a nonce that must come back, and transfers without
    // polling. All of them have to lead to the same three verdicts.
    const Settings manners[] = {{}, {{ZVT_OCSP_RETRIEVE_VIA_GET, 1}}, {{ZVT_OCSP_NONCE_CHECK_ENABLE, 1}}, {{ZVT_HTTP_POLL_ENABLE, 0}}};
    for (const Settings& manner : manners) {
        SCOPED_TRACE(&manner - manners);
        const Judge judge(Settings{{ZVT_OCSP_URL, urlAt(port)}} + manner);
        EXPECT_EQ(judge.reasonFor(good), 0);
        EXPECT_EQ(judge.reasonFor(revoked), revokedCode);
        // This certificate is not in the tool's index, so the tool cannot call it good or revoked.
        // That leaves the status undetermined.
        EXPECT_EQ(judge.reasonFor(pki::makeLeaf("never issued", testRoot())), undeterminedCode);
    }
}

TEST(OpensslOcsp, ServerStaplesWhatItFetches) {
    const int port = freePort();
    const Identity own = pki::makeLeaf("localhost", testRoot(), namingResponder(urlAt(port)));
    const OpensslResponder responder(port, testRoot(), {own}, {});
    const Settings stapling = askingNamed + Settings{{ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, 1}};
    for (const Version* version : {&TLS12, &TLS13}) {
        const Environment server(ZVT_SERVER_SESSION, pki::keyring({{own, "own"}}, {testRoot()}), speak(*version) + stapling);
        const Listener listener;
        // With -status the client asks for a staple and prints what it gets. Its output is the
        // evidence, so the answer has gone from the responder through the server to a foreign
        // client.
        OpensslClient client(*version, listener, {"-status"});
        Connection connection(server, listener.accept());
        ASSERT_OK(connection.handshake());
        talk(connection, client);
        EXPECT_TRUE(client.waitFor("Cert Status: good")) << client.output();
    }
}

// A server that is the responder of `peer`, with a good answer ready. The order of the members
// matters: the certificate needs the server's address, and the answer needs the certificate.
class Responders : public testing::Test {
protected:
    WebServer web;
    const Identity peer = pki::makeLeaf("peer", testRoot(), namingResponder(web.url()));
    const std::string good = answer({});

    std::string answer(const pki::Answer& content) const { return pki::ocspResponse(peer, testRoot(), content); }
    // Makes a new signed answer for each request, with the nonce of that request. A fixed content
    // cannot satisfy a judge that insists on its nonce.
    void echoNonces() {
        web.setHandler([this](const WebServer::Request& request) { request.answer(answer({.nonce = nonceOf(request.body)})); });
    }
    void SetUp() override { web.serve(good); }
};

TEST_F(Responders, BadTransfersRefuseTheChain) {
    for (const BadTransfer& row : badTransfers(good, 20480)) {
        SCOPED_TRACE(row.what);
        web.setHandler(row.handler);
        // The row brings both the behaviour of the server and the time that the judge bears it.
        // The subject below shows that the refusal is about the peer itself.
        const Judge::Verdict verdict = Judge(askingNamed + Settings{{ZVT_OCSP_TIMEOUT, row.timeout}, {ZVT_OCSP_MAX_FOLLOWS, 3}}).meet(peer);
        EXPECT_EQ(verdict.reason, undeterminedCode);
        EXPECT_TRUE(verdict.unknownSubject.starts_with("CN=peer"));
    }
}

TEST_F(Responders, BadAnswersRefuseTheChainAndAreAskedForOnce) {
    // The sibling has the right issuer but not the extended key usage of a delegate. The stranger
    // is an authority outside the chain.
    const Identity sibling = pki::makeLeaf("sibling", testRoot()), stranger = pki::makeAuthority("Test Root");
    // A row without settings uses the defaults together with those that all rows share. In the
    // last row, the limit is one byte less than the size of the good answer.
    const struct {
        const char* what;
        std::string answer;
        Settings settings = {};
    } rows[] = {
        {"signed by a stranger", answer({.signer = &stranger})},
        {"signed by one who is no delegate", answer({.signer = &sibling})},
        {"about another certificate", pki::ocspResponse(sibling, testRoot())},
        {"stale", answer({.fromDays = -9, .toDays = -1})},
        {"from the future", answer({.fromDays = 1})},
        {"unknown", answer({.status = pki::Revocation::unknown})},
        {"try later", std::string("\x30\x03\x0A\x01\x03")},
        {"another nonce", answer({.nonce = "replayed"}), {{ZVT_OCSP_NONCE_GENERATION_ENABLE, 1}}},
        {"no nonce", good, {{ZVT_OCSP_NONCE_CHECK_ENABLE, 1}}},
        {"one byte over the limit", good, {{ZVT_OCSP_MAX_RESPONSE_SIZE, static_cast<int>(good.size()) - 1}}},
    };
    for (const auto& row : rows) {
        web.serve(row.answer);
        const Judge judge(askingNamed + row.settings + Settings{{ZVT_OCSP_CLIENT_CACHE_SIZE, 4}});
        EXPECT_EQ(judge.reasonFor(peer), undeterminedCode) << row.what;
        // One request means that the judge does not try the same address again after a bad answer.
        EXPECT_EQ(web.takeRequests().size(), 1u) << row.what;
    }
    // The counterpart to two of the rows: a limit of exactly the answer's size is enough, and a
    // nonce that was sent but not returned is accepted unless its check is switched on.
    const Settings justEnough = {{ZVT_OCSP_MAX_RESPONSE_SIZE, static_cast<int>(good.size())}, {ZVT_OCSP_NONCE_GENERATION_ENABLE, 1}};
    EXPECT_EQ(Judge(askingNamed + justEnough).reasonFor(peer), 0);
}

// Returns the same answer with one more extension, in the response or in its entry.
std::string extended(const std::string& der, bool inEntry, const char* name, const char* value) {
    auto* at = reinterpret_cast<const unsigned char*>(der.data());
    const std::shared_ptr<OCSP_RESPONSE> draft(d2i_OCSP_RESPONSE(nullptr, &at, static_cast<long>(der.size())), OCSP_RESPONSE_free);
    // `get1` hands over an object that the caller has to free, hence the deleter. The same holds
    // for the extension: the answer takes a copy of it.
    const std::shared_ptr<OCSP_BASICRESP> basic(OCSP_response_get1_basic(draft.get()), OCSP_BASICRESP_free);
    const std::shared_ptr<X509_EXTENSION> extension(X509V3_EXT_nconf(nullptr, nullptr, name, value), X509_EXTENSION_free);
    EXPECT_TRUE(inEntry ? OCSP_SINGLERESP_add_ext(OCSP_resp_get0(basic.get(), 0), extension.get(), -1)
                        : OCSP_BASICRESP_add_ext(basic.get(), extension.get(), -1));
    // The extension is part of what is signed, so the old signature no longer fits. No certificate
    // is added, because the signer is the issuer itself, which the judge knows.
    EXPECT_TRUE(OCSP_basic_sign(basic.get(), testRoot().certificate.get(), testRoot().key.get(), EVP_sha256(), nullptr, OCSP_NOCERTS));
    const std::shared_ptr<OCSP_RESPONSE> response(OCSP_response_create(OCSP_RESPONSE_STATUS_SUCCESSFUL, basic.get()), OCSP_RESPONSE_free);
    std::string result(static_cast<std::size_t>(i2d_OCSP_RESPONSE(response.get(), nullptr)), '\0');
    auto* out = reinterpret_cast<unsigned char*>(result.data());
    i2d_OCSP_RESPONSE(response.get(), &out);
    return result;
}

TEST_F(Responders, AnUnknownCriticalExtensionSpoilsOnlyAGoodAnswer) {
    // A new judge for each content, so that no earlier answer can take part in the verdict.
    const auto reasonWith = [&](const std::string& content) {
        web.serve(content);
        return Judge(askingNamed).reasonFor(peer);
    };
    for (const bool inEntry : {false, true}) {
        SCOPED_TRACE(inEntry);
        // Without the critical flag, the extension is passed over. With it, the good answer no
        // longer counts, but a revocation still does: an answer that is not fully understood may
        // refuse a certificate, not vouch for it.
        EXPECT_EQ(reasonWith(extended(good, inEntry, "1.2.3.4", "DER:0500")), 0);
        EXPECT_EQ(reasonWith(extended(good, inEntry, "1.2.3.4", "critical,DER:0500")), undeterminedCode);
        EXPECT_EQ(reasonWith(extended(answer({.status = pki::Revocation::revoked}), inEntry, "1.2.3.4", "critical,DER:0500")), revokedCode);
    }
    // The nonce is an extension that the library knows, so the critical flag does no harm. It does
    // not matter that the judge has not sent one.
    EXPECT_EQ(reasonWith(extended(good, false, ocspNonceOID.data(), "critical,DER:040101")), 0);
}

TEST_F(Responders, AStolenKeyCannotVouchForItself) {
    // The usage OCSPSigning makes the holder a delegate of its issuer, whose answers count for the
    // issuer's certificates.
    const pki::Options signsAnswers = {.extensions = {{"extendedKeyUsage", "serverAuth,OCSPSigning"}}};
    const Identity stolen = pki::makeLeaf("stolen", testRoot(), signsAnswers), fallen = pki::makeAuthority("fallen", signsAnswers, &testRoot());
    const Judge judge({{ZVT_OCSP_URL, web.url()}});
    web.serve(answer({.signer = &stolen}));
    EXPECT_EQ(judge.reasonFor(peer), 0) << "a delegate may answer for other certificates";
    // The same key that was accepted for the peer now speaks about its own certificate. If that
    // counted, whoever holds a revoked key could declare it good.
    web.serve(pki::ocspResponse(stolen, testRoot(), {.signer = &stolen}));
    EXPECT_EQ(judge.reasonFor(stolen), undeterminedCode);
    web.serve(pki::ocspResponse(fallen, testRoot(), {.signer = &fallen}));
    // The same rule for an authority: the refusal names `fallen`, not the certificate below it.
    EXPECT_TRUE(judge.meet(pki::makeLeaf("made by the thief", fallen), {fallen}).unknownSubject.starts_with("CN=fallen"));
}

TEST_F(Responders, NothingIsFetchedForAPathThatIsBadAnyway) {
    const Judge judge(askingNamed + followingPoints);
    // Both kinds of source point to `web`, so a request of either kind would show up in the last
    // check.
    pki::Options options = {.extensions = namingResponder(web.url()).extensions + namingList(web.url()).extensions};
    const Identity stranger = pki::makeAuthority("Stranger");
    EXPECT_EQ(judge.meet(pki::makeLeaf("foreign", stranger, options), {stranger}).reason, ZVTVAL_ERROR_NO_CHAIN_BUILT);

    WebServer ofRoot;
    const Identity fallen = pki::makeAuthority("fallen", namingResponder(ofRoot.url()), &testRoot());
    // Only the root's responder knows about the revocation, and it has a server of its own. As
    // `fallen` is revoked, there is no point in asking about what it has signed, and `web` must
    // not see a request.
    ofRoot.serve(pki::ocspResponse(fallen, testRoot(), {.status = pki::Revocation::revoked}));
    EXPECT_EQ(judge.meet(pki::makeLeaf("made by the thief", fallen, options), {fallen}).reason, revokedCode);
    EXPECT_TRUE(web.takeRequests().empty());
}

TEST_F(Responders, NoSourceIsAWarningAndAnUnusableOneARefusal) {
    const Judge judge(askingNamed + followingPoints);
    // A certificate that names no source passes, and the warning and the subject tell the
    // application what could not be checked. The two certificates below name a source that cannot
    // be used, and they are refused.
    const Judge::Verdict verdict = judge.meet(pki::makeLeaf("plain", testRoot()));
    EXPECT_EQ(verdict.code, 0);
    EXPECT_EQ(verdict.warning, undeterminedCode);
    EXPECT_EQ(verdict.subjectWithoutResponder, "CN=plain");
    EXPECT_EQ(judge.reasonFor(pki::makeLeaf("odd", testRoot(), namingResponder("gopher" + web.url().substr(4)))), undeterminedCode);
    EXPECT_EQ(judge.reasonFor(pki::makeLeaf("odd", testRoot(), namingList("file:///dev/zero"))), noSourceCode);
}

TEST_F(Responders, OrderOfTheConfiguredOneAndTheCertificates) {
    WebServer configured;
    const Settings both = askingNamed + Settings{{ZVT_OCSP_URL, configured.url()}};
    // The two responders contradict each other: this one says "revoked", the one that the
    // certificate names says "good". So the verdict shows which was asked first.
    configured.serve(answer({.status = pki::Revocation::revoked}));
    EXPECT_EQ(Judge(both).reasonFor(peer), revokedCode);
    EXPECT_EQ(Judge(both + Settings{{ZVT_OCSP_CHECK_AIA_FIRST, 1}}).reasonFor(peer), 0);
    configured.serve(answer({.status = pki::Revocation::unknown}));
    // An answer of "unknown" does not settle anything, so the next responder is asked. In the line
    // after it there is no next one, as the judge does not use the address in the certificate.
    EXPECT_EQ(Judge(both).reasonFor(peer), 0);
    EXPECT_EQ(Judge({{ZVT_OCSP_URL, configured.url()}}).reasonFor(peer), undeterminedCode);
}

TEST_F(Responders, RedirectsAreFollowedAsFarAsAllowed) {
    // Each redirect adds an "x": from / to /x, /xx and /xxx, where the answer is. So 3 follows are
    // just enough and 2 are not. The last request has to be a POST like the first, or it is
    // redirected again.
    web.setHandler([this](const WebServer::Request& request) {
        if (request.target == "/xxx" && request.method == "POST")
            return request.answer(good);
        request.answer("", "302 Found", "Location: " + request.target + "x\r\n");
    });
    for (const auto& [follows, reason] : {std::pair{0, undeterminedCode}, {2, undeterminedCode}, {3, 0}, {11, undeterminedCode}})
        EXPECT_EQ(Judge(askingNamed + Settings{{ZVT_OCSP_MAX_FOLLOWS, follows}}).reasonFor(peer), reason) << follows;
}

TEST_F(Responders, RequestsLookAsTheSettingsSay) {
    echoNonces();
    const Judge withNonces(askingNamed + Settings{{ZVT_OCSP_NONCE_CHECK_ENABLE, 1}, {ZVT_OCSP_NONCE_SIZE, 20}});
    EXPECT_EQ(withNonces.reasonFor(peer) + withNonces.reasonFor(peer), 0);
    std::vector<WebServer::Request> requests = web.takeRequests();
    // Two verdicts cost two requests, each with a nonce of its own. The sizes and the difference
    // are checked on what was really sent.
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_NE(requests[0].head.find("Content-Type: application/ocsp-request\r\n"), std::string::npos);
    EXPECT_EQ(nonceOf(requests[0].body).size(), 20u);
    EXPECT_NE(nonceOf(requests[0].body), nonceOf(requests[1].body));

    web.serve(good);
    EXPECT_EQ(Judge(askingNamed + Settings{{ZVT_OCSP_RETRIEVE_VIA_GET, 1}, {ZVT_OCSP_GET_VIA_HEADER, 1}}).reasonFor(peer), 0);
    requests = web.takeRequests();
    EXPECT_EQ(requests.at(0).method, "GET");
    // The search begins at 1 because the target itself starts with a slash. After that, the base64
    // text may not contain these characters unless they are escaped.
    EXPECT_EQ(requests.at(0).target.find_first_of("+/=", 1), std::string::npos);
    // A request is a DER sequence and starts with the byte 0x30. Its upper six bits are 12, which
    // base64 writes as "M".
    EXPECT_NE(requests.at(0).head.find("OCSP-Request: M"), std::string::npos);
}

TEST_F(Responders, RequestsAreSigned) {
    // `setting` is what the application asks for, `algorithm` what has to appear in the request.
    // With the same setting 0, the result depends on the type of the key.
    const struct {
        const Identity& key;
        int setting, algorithm;
    } rows[] = {{Authority::get().rsa, 0, NID_sha1WithRSAEncryption},
                {Authority::get().rsa, 1, NID_md5WithRSAEncryption},
                {Authority::get().p256, 0, NID_ecdsa_with_SHA256}};
    for (const auto& row : rows) {
        const Environment signing(ZVT_CLIENT_SESSION, pki::keyring({{row.key, "signer"}}, {testRoot()}),
                                  askingNamed + Settings{{ZVT_OCSP_REQUEST_SIGKEYLABEL, "signer"}, {ZVT_OCSP_REQUEST_SIGALG, row.setting}});
        const std::string der = peer.der();
        // The certificate is validated without a handshake, so the connection needs a descriptor
        // but no peer. It gets a duplicate, so that standard input stays open when the connection
        // closes its own.
        EXPECT_OK(zvt_validate_certificate_chain(Connection(signing, dup(0)).handle, der.data(), static_cast<int>(der.size())));
        const std::string body = web.takeRequests().at(0).body;
        // OCSP_NOVERIFY leaves out the chain of the signer, which is not the point here. The
        // signature itself is still checked.
        EXPECT_EQ(OCSP_request_verify(decodeRequest(body).get(), nullptr, nullptr, OCSP_NOVERIFY), 1) << row.algorithm;
        const ASN1_OBJECT* const algorithm = OBJ_nid2obj(row.algorithm);
        // The signer's certificate is attached to the request and contains identifiers of
        // algorithms too. So only a match before the part that the certificate can fill counts as
        // the request's own. If nothing is found, npos is larger than this limit and the check
        // fails.
        const std::size_t signedPart = body.size() - row.key.der().size();
        EXPECT_LT(body.find(reinterpret_cast<const char*>(OBJ_get0_data(algorithm)), 0, OBJ_length(algorithm)), signedPart) << row.algorithm;
    }
}

TEST_F(Responders, OfAPeersExtensionsOnlyAShortNonceIsSigned) {
    // Without a signature, both extensions go on to the responder. With one, the unknown extension
    // is dropped, and the nonce stays up to 32 bytes: at 33 nothing is left.
    const struct {
        bool isSigned;
        std::size_t nonceSize;
        int extensionsSent;
    } rows[] = {{false, 33, 2}, {true, 32, 1}, {true, 33, 0}};
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        const Environment stapler(ZVT_CLIENT_SESSION, pki::keyring({{Authority::get().p256, "signer"}}, {testRoot()}),
                                  row.isSigned ? askingNamed + Settings{{ZVT_OCSP_REQUEST_SIGKEYLABEL, "signer"}} : askingNamed);
        // The value of the extension is an octet string: tag, length in one byte, then the nonce.
        // For 33 bytes that makes 35.
        const std::string nonce(row.nonceSize, 'n'), value = std::string{V_ASN1_OCTET_STRING, static_cast<char>(nonce.size())} + nonce;
        ZVTASNx509Extensions wanted;
        for (const std::string_view name : {std::string_view("1.2.3.4"), ocspNonceOID}) {
            ZVTASNx509Extension& extension = *wanted.add_child();
            extension.extnID = name;
            extension.extnValue = ZVTBuffer(text(value));
        }
        // Takes the client out of the environment, so that the test can hand over extensions as if
        // a peer had sent them.
        ZVTOcspClient& responders = *HandleRegistry::instance().environment(stapler.handle)->securityContext->ocspClient;
        const ZVTASNx509Certificate own(text(peer.der())), issuer(text(testRoot().der()));
        ZVTAllowance allowance;
        EXPECT_EQ(responders.getStaple(own, issuer, wanted, allowance).status, 0);
        const std::string body = web.takeRequests().at(0).body;
        EXPECT_EQ(OCSP_REQUEST_get_ext_count(decodeRequest(body).get()), row.extensionsSent);
        EXPECT_EQ(nonceOf(body), row.extensionsSent != 0 ? nonce : "");
    }
}

TEST_F(Responders, ProxiesComeFromTheSettingsAlone) {
    WebServer proxy;
    proxy.serve(answer({.status = pki::Revocation::revoked}));
    // libcurl reads this variable by itself. The proxy would answer "revoked", so a good verdict
    // shows that the library did not let it. The variable belongs to the whole process and has to
    // be removed again for the tests that follow.
    setenv("http_proxy", proxy.url().c_str(), 1);
    EXPECT_EQ(Judge(askingNamed).reasonFor(peer), 0);
    unsetenv("http_proxy");

    // The opposite case: this value tells libcurl to use no proxy at all, and the one from the
    // settings must be used nevertheless.
    setenv("no_proxy", "*", 1);
    const Settings throughProxy = {{ZVT_OCSP_PROXY_SERVER_NAME, "127.0.0.1"}, {ZVT_OCSP_PROXY_SERVER_PORT, proxy.port()}};
    EXPECT_EQ(Judge(askingNamed + throughProxy).reasonFor(peer), revokedCode);
    unsetenv("no_proxy");
    // A client that speaks to a proxy puts the whole address into the request line. As this is the
    // proxy's first request, the earlier verdict did not touch it either.
    EXPECT_EQ(proxy.takeRequests().at(0).target, web.url());
}

TEST_F(Responders, TheApplicationMayMakeTheTransfers) {
    // A function pointer cannot carry captures, so the callback and the test share these static
    // variables.
    static std::string content, seen;
    static int status;
    const zvt_curlCallback transfer = [](void*, const char* url, const char* proxy, int isPost, const char* type, const char* body, char* buffer,
                                         int* length, int* resultCode) {
        seen = std::string(url) + " " + proxy + " " + std::to_string(isPost) + " " + type + " " + body;
        *resultCode = status;
        *length = static_cast<int>(content.size()) + (buffer == nullptr ? 100 : 0);
        if (buffer != nullptr)
            std::memcpy(buffer, content.data(), content.size());
        return 0;
    };
    void *environment = nullptr, *connection = nullptr;
    ASSERT_OK(zvt_environment_open(&environment));
    // A library of this name cannot be loaded, so no transfer can succeed except through the
    // callback. All settings and the callback are given between the opening and the initialisation
    // of the environment.
    for (const Setting& setting : askingNamed + Settings{{ZVT_KEYRING_DATA, Authority::get().trust},
                                                         {ZVT_LIBCURLNAME, "missing.so"},
                                                         {ZVT_OCSP_PROXY_SERVER_NAME, "proxy"},
                                                         {ZVT_OCSP_PROXY_SERVER_PORT, 3128}})
        EXPECT_OK(setting.apply(environment));
    EXPECT_OK(zvt_attribute_set_callback(environment, ZVT_CURL_CALLBACK, reinterpret_cast<void*>(transfer)));
    ASSERT_OK(zvt_environment_init(environment));
    ASSERT_OK(zvt_secure_soc_open(environment, &connection));
    const auto passes = [&](const std::string& given, int givenStatus) {
        content = given;
        status = givenStatus;
        const std::string der = peer.der();
        return zvt_validate_certificate_chain(connection, der.data(), static_cast<int>(der.size())) == 0;
    };
    EXPECT_TRUE(passes(good, 200));
    // The callback sees the address, the proxy with its port, 1 for a POST, the content type and
    // the body. The body is base64 text, so it begins with "M".
    EXPECT_TRUE(seen.starts_with(web.url() + " proxy:3128 1 application/ocsp-request M")) << seen;
    // The same good answer is worth nothing if the status of the transfer is 500.
    EXPECT_FALSE(passes(good, 500));
    EXPECT_FALSE(passes(answer({.status = pki::Revocation::revoked}), 200));
    EXPECT_TRUE(web.takeRequests().empty());
    EXPECT_OK(zvt_secure_soc_close(&connection));
    EXPECT_OK(zvt_environment_close(&environment));
}

// The responder delays its answer until another connection of the environment has completed a handshake.
TEST_F(Responders, AHundredHandshakesCauseOneFetchAndHoldNobodyElseUp) {
    constexpr int crowd = 100;
    const Judge judge(askingNamed + Settings{{ZVT_OCSP_CLIENT_CACHE_SIZE, 4}, {ZVT_OCSP_TIMEOUT, 0}});
    WebServer quick;
    const Identity other = pki::makeLeaf("other", testRoot(), namingResponder(quick.url()));
    quick.serve(pki::ocspResponse(other, testRoot()));
    web.setHandler([&](const WebServer::Request& request) {
        // The crowd's question is open while this runs, as its answer comes afterwards. If the
        // judge held a lock during a fetch, this verdict would wait for the handler that is
        // waiting for it.
        EXPECT_EQ(judge.reasonFor(other), 0);
        request.answer(good);
    });
    const Environment server(ZVT_SERVER_SESSION, pki::keyring({{peer, "peer"}}, {testRoot()}), speak(TLS13));
    {
        // The threads are joined where this block ends, so all handshakes are over before the
        // counts are read.
        std::vector<std::jthread> threads;
        for (int i = 0; i < crowd; ++i) {
            threads.emplace_back([&] {
                const auto [near, far] = socketPair();
                Connection own(judge, near), theirs(server, far);
                EXPECT_EQ(shakeHands(own, theirs), std::pair(0, 0));
            });
        }
    }
    EXPECT_EQ(web.takeRequests().size(), 1u);
    // The first of the crowd is a miss and the other 99 are hits. The second miss and the second
    // entry belong to `other`.
    EXPECT_STREQ(getText(judge.handle, ZVT_OCSPCACHE_STATS).c_str(), "size=4 entries=2 hits=99 misses=2 expired=0\n");
}

// The judge's own responder cannot be reached, so only a staple can prove the peer's status.
TEST_F(Responders, StaplesCarryTheNonceOfThePeer) {
    echoNonces();
    const struct {
        const Version& version;
        int extension;
        bool clientStaples;
    } rows[] = {{TLS12, ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, false},
                {TLS12, ZVT_SSL_EXTN_MULTIPLECERTSTATUSREQ_ENABLE, false},
                {TLS13, ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, false},
                {TLS13, ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        // The stapler is the server in the first three rows and the client in the last one. The
        // judge is always on the other side.
        const Environment stapler(row.clientStaples ? ZVT_CLIENT_SESSION : ZVT_SERVER_SESSION, pki::keyring({{peer, "peer"}}, {testRoot()}),
                                  speak(row.version) + askingNamed + Settings{{row.extension, 1}, {ZVT_OCSP_CLIENT_CACHE_SIZE, 4}});
        const Judge judge({{row.extension, 1}, {ZVT_OCSP_URL, urlAt(1)}, {ZVT_OCSP_NONCE_GENERATION_ENABLE, 1}}, row.version, row.clientStaples);
        // The second round matters because the stapler has a cache: a staple that was fetched for
        // the first nonce does not fit the second one.
        for (int round = 0; round < 2; ++round) {
            const auto [near, far] = socketPair();
            Connection own(judge, near), theirs(stapler, far);
            // The client's side comes first in both calls.
            EXPECT_EQ(row.clientStaples ? shakeHands(theirs, own) : shakeHands(own, theirs), std::pair(0, 0));
        }
        EXPECT_EQ(nonceOf(web.takeRequests().at(0).body).empty(), row.clientStaples);  // a CertificateRequest brings no nonce
    }
}

// The nonce of a ClientHello is for the server's staple. The client's own staple has another one.
TEST_F(Responders, ClientStapleIsNotHeldAgainstTheNonceOfItsHello) {
    echoNonces();
    const Settings stapling = {{ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, 1}};
    const Environment client(ZVT_CLIENT_SESSION, pki::keyring({{peer, "peer"}}, {testRoot()}),
                             speak(TLS13) + askingNamed + stapling + Settings{{ZVT_OCSP_NONCE_GENERATION_ENABLE, 1}});
    const Judge server(stapling + Settings{{ZVT_OCSP_URL, urlAt(1)}}, TLS13, true);  // no responder is there, so the staple has to count
    const auto [near, far] = socketPair();
    Connection own(server, near), theirs(client, far);
    EXPECT_EQ(shakeHands(theirs, own), std::pair(0, 0));
    // Makes sure that the client's own question did have a nonce. Without one, there would be
    // nothing that the library could confuse with the nonce of the hello.
    EXPECT_FALSE(nonceOf(web.takeRequests().at(0).body).empty());
}

// The responder's answer names an end that is later than the end of the responder's certificate. Later, the responder has a new certificate.
TEST_F(Responders, AStapleIsNotGivenBeyondTheCertificateThatSignedIt) {
    const Settings stapling = {{ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, 1}};
    const Environment server(ZVT_SERVER_SESSION, pki::keyring({{peer, "peer"}}, {testRoot()}),
                             speak(TLS13) + askingNamed + stapling + Settings{{ZVT_OCSP_CLIENT_CACHE_SIZE, 4}});
    const Judge judge(stapling + Settings{{ZVT_OCSP_URL, urlAt(1)}});  // no responder is there, so the staple has to count
    const ClockStandIn clock;
    for (const int days : {0, 2}) {
        // The clock moves before the signer is made, so that the new certificate is valid at the
        // new time. The first one lasts for 1 day and has ended after 2 days, or 172800 seconds.
        clock.pass(days * 86400);
        const Identity signer = pki::makeLeaf("signer", testRoot(), {.toDays = 1, .extensions = {{"extendedKeyUsage", "OCSPSigning"}}});
        web.serve(answer({.signer = &signer}));
        const auto [near, far] = socketPair();
        Connection own(judge, near), theirs(server, far);
        EXPECT_EQ(shakeHands(own, theirs), std::pair(0, 0)) << days;
        // In the second round, the cached staple may not be used any more although its own end is
        // still ahead. So the server has to ask again.
        EXPECT_EQ(web.takeRequests().size(), 1u) << days;
    }
}

// A responder may have made a good staple before the revocation. So a revocation that the judge remembers wins, unless the staple is newer.
TEST_F(Responders, ARevocationThatIsKnownOutlivesAGoodStaple) {
    const Settings stapling = {{ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, 1}};
    const Environment server(ZVT_SERVER_SESSION, pki::keyring({{peer, "peer"}}, {testRoot()}), speak(TLS13) + askingNamed + stapling);
    for (const bool isKnown : {false, true}) {
        const Judge judge(askingNamed + stapling + Settings{{ZVT_OCSP_CLIENT_CACHE_SIZE, 4}});
        web.serve(answer({.status = pki::Revocation::revoked}));
        // Lets the judge ask the responder itself, and its cache then holds the revocation. In the
        // other round, the judge meets the good staple with no such knowledge.
        if (isKnown) {
            EXPECT_EQ(judge.reasonFor(peer), revokedCode);
        }
        web.serve(good);
        const auto [near, far] = socketPair();
        Connection own(judge, near), theirs(server, far);
        EXPECT_EQ(shakeHands(own, theirs).first == 0, !isKnown);
        // This answer starts today, which makes it newer than the revocation that the judge may
        // remember. It counts in both rounds.
        web.serve(answer({.fromDays = 0}));
        const auto [nearAgain, farAgain] = socketPair();
        Connection later(judge, nearAgain), theirsLater(server, farAgain);
        EXPECT_OK(shakeHands(later, theirsLater).first) << "a newer answer has lifted the revocation";
    }
}

// The staples of a server that has a cache, or runs in an event loop without one. The first answer is valid for two days.
class RenewedStaples : public Responders, public testing::WithParamInterface<bool> {
protected:
    const ClockStandIn clock;
    const std::string first = answer({.toDays = 2});
    // Has to stand above `responders`, because makeClient reads it.
    const bool isInLoop = GetParam();
    ZVTOcspClient responders = makeClient();

    ZVTOcspClient makeClient() const {
        ZVTHttpSettings transfers;
        transfers.maxResponseSize = 20480;
        ZVTOcspSettings settings;
        settings.useAIA = true;
        // In the loop, the client has no cache to help it, so what it keeps of a staple has to
        // come from elsewhere.
        settings.cacheSize = isInLoop ? 0 : 4;
        return {settings, transfers};
    }
    // Returns whether there is a staple after so many minutes, and how often the responder was asked for it.
    std::pair<bool, std::size_t> later(int minutes) {
        clock.pass(60 * minutes);
        ZVTAllowance allowance;
        const ZVTASNx509Certificate own(text(peer.der())), issuer(text(testRoot().der()));
        // The pause in the loop is measured in real time, which the shifted clock does not move.
        // So it has to be waited for.
        const auto start = std::chrono::steady_clock::now();
        const bool isThere = responders.getStaple(own, issuer, {}, allowance, isInLoop).status == 0;
        if (isInLoop)  // no request is sent for thirty times as long as the last one took
            std::this_thread::sleep_for(31 * (std::chrono::steady_clock::now() - start));
        // The record is emptied by each call, so the number covers the requests since the call
        // before.
        return {isThere, web.takeRequests().size()};
    }
};
INSTANTIATE_TEST_SUITE_P(IsInLoop, RenewedStaples, testing::Bool());

TEST_P(RenewedStaples, AreSoughtFromHalfOfTheirTimeOn) {
    using Result = std::pair<bool, std::size_t>;
    web.serve(first);
    // The staple ends at hour 48. It is fetched at hour 0 and left alone at hour 23, which is
    // before half of its time, and at hour 25 a new one is sought.
    EXPECT_EQ(later(0), Result(true, 1));
    EXPECT_EQ(later(23 * 60), Result(true, 0));
    EXPECT_EQ(later(2 * 60), Result(true, 1));
    // Hour 36. When the answer was fetched again at hour 25, 23 hours were left. Half of them have
    // passed at hour 36.5, so no request is due yet.
    EXPECT_EQ(later(11 * 60), Result(true, 0)) << "the same answer, fetched again, counts as new";
    web.setHandler([](const WebServer::Request& request) { request.answer("", "500 Sorry"); });
    // Hour 37. The search is due and fails, and the staple that is still valid stays in use.
    EXPECT_EQ(later(60), Result(true, 1));
    EXPECT_EQ(later(0), Result(true, 0)) << "the responder is not asked again at once";
    // Hour 47.5. The pause after the failure is long over, so the responder is asked again. It
    // fails again, and the staple has half an hour left.
    EXPECT_EQ(later(10 * 60 + 30), Result(true, 1));
    // Two minutes past hour 48. Now the failure leaves the server without a staple.
    EXPECT_EQ(later(32), Result(false, 1)) << "the staple's next update is due";
    // The responder works again, but its answer is the one that has ended.
    web.serve(first);
    EXPECT_FALSE(later(0).first) << "it has ended, even if clients still accept it for a few minutes";
    // This answer ends later than the first, so the server has a staple again.
    web.serve(good);
    EXPECT_TRUE(later(2).first);
}

}  // namespace
