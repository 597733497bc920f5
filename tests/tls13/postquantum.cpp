// The post-quantum mode between two ends of the library, and with an attacker between them.

#include <thread>

#include "codec/numbers.h"
#include "engine/protocolmanager.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/chains.h"
#include "state/registry.h"
#include "support/latticepki.h"
#include "support/memoryend.h"
#include "support/process.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/messages/ends.h"
#include "tls13/messages/messageprocessor.h"
#include "tls13/protocol.h"

namespace {

using pki::Holder;

// The order of the labels counts: the first one names the certificate that an end shows as its
// ordinary one.
Settings labels(const char* list) {
    return {{ZVT_KEYRING_LABEL_EX, std::string(list)}};
}
const Settings mode = {{ZVT_PQCDEMO_ENABLE, 1}}, boundPair = labels("curve,lattice");

// Two authorities with the same name, one for each kind of key, and the keys of one holder. The other root and the stranger are for bad pairs.
struct HybridKeys {
    // Later members are issued from earlier ones, so the order of the declarations must stay. The
    // two roots share the name "Root" and differ in their keys.
    Holder curveRoot = pki::reissue(pki::makeAuthority("Root"), pki::keyOfDraft),
           latticeRoot = pki::reissue(pki::makeAuthority("Root"), pki::mlDsa65);
    Holder otherRoot = pki::reissue(pki::makeAuthority("Other root"), pki::mlDsa44);
    // The last argument binds a certificate to a partner: lattice names curve, and together they
    // are the good pair.
    Holder curve = issue("localhost", pki::keyOfDraft, curveRoot), lattice = issue("localhost", pki::mlDsa44, latticeRoot, &curve);
    // The certificate unbound names no partner. The certificate twin does name curve, but has a
    // classical key itself, so the two are no pair of different kinds.
    Holder unbound = issue("localhost", pki::mlDsa44, latticeRoot), twin = issue("localhost", pki::keyOfDraft, curveRoot, &curve);
    std::string roots = curveRoot.certificatePEM() + latticeRoot.certificatePEM() + otherRoot.certificatePEM();
    // Each bad partner for curve differs from lattice in one point: no binding, another name,
    // another issuer or another purpose. The RSA certificate names unbound, so that "rsa,unbound"
    // is a good pair bound in the other direction.
    std::string all =
        unbound.keyringEntry("unbound") + curve.keyringEntry("curve") + lattice.keyringEntry("lattice") +
        issue("localhost", pki::keyOfDraft, curveRoot, &unbound, {.key = pki::KeyKind::RSA}).keyringEntry("rsa") + twin.keyringEntry("twin") +
        issue("stranger", pki::mlDsa44, latticeRoot, &curve).keyringEntry("otherName") +
        issue("localhost", pki::mlDsa44, otherRoot, &curve).keyringEntry("otherIssuer") +
        issue("localhost", pki::mlDsa44, latticeRoot, &curve, {.extensions = {{"extendedKeyUsage", "codeSigning"}}}).keyringEntry("code") + roots;
    // Has the classical key alone, so an end with this keyring can take part in the mode but
    // cannot show a pair.
    std::string plain = curve.keyringEntry("curve") + roots;

    // Drafts a leaf with the name of its issuer, and then issues it again with the wanted kind of
    // key. Without a partner the result is bound to nothing.
    static Holder issue(const char* name, const mldsa::Parameters* set, const Holder& issuer, const Holder* partner = nullptr,
                        const pki::Options& options = {}) {
        return pki::reissue(pki::makeLeaf(name, issuer.draft, options), set, &issuer, partner);
    }
    static const HybridKeys& get() {
        static const HybridKeys instance;
        return instance;
    }
};

struct Side {
    std::string keyring;
    Settings settings;
};

// The values of ZVT_PQCDEMO_NEGOTIATED, _CERTFALLBACK and _PQCCERTNEGOTIATED.
using Flags = std::array<int, 3>;
// The first flag says that both ends use the mode, the second that a direction had to do without a
// pair, the third that a pair was shown. A plain server alone gives 1, 1, 0. If the server shows a
// pair and the client a single certificate, or none when asked, the result is 1, 1, 1. A resumed
// handshake shows no certificates and gives 1, 0, 0.
constexpr Flags ordinary{0, 0, 0}, plainOnly{1, 1, 0}, pairsOnly{1, 0, 1}, pairAndPlain{1, 1, 1}, noCertificates{1, 0, 0};
Flags flagsOf(void* end) {
    return {getEnum(end, ZVT_PQCDEMO_NEGOTIATED), getEnum(end, ZVT_PQCDEMO_CERTFALLBACK), getEnum(end, ZVT_PQCDEMO_PQCCERTNEGOTIATED)};
}

// Two ends in one thread. The flights are numbered from the first ClientHello on.
class Talk {
public:
    // Even numbers are flights of the client, odd ones of the server. shakeHands() and the choice
    // of the hello type in ChangedHellosEndInAnAlert depend on this.
    enum Flight { firstHello, retryRequest, secondHello, serverFlight, clientFlight };

    Talk(const Side& clientSide, const Side& serverSide, int serverType = ZVT_SERVER_SESSION)
        : d_clientSide(ZVT_CLIENT_SESSION, clientSide.keyring, clientSide.settings + events),
          d_serverSide(serverType, serverSide.keyring, serverSide.settings + events) {
        connectAnew();
    }

    // Replaces the connections but keeps their environments, so that tickets from an earlier
    // connection can be used. Bytes left over from the old connections must go, or the new ones
    // would read them.
    void connectAnew() {
        for (const auto& [end, side] : {std::pair{&client, &d_clientSide}, {&server, &d_serverSide}}) {
            end->close();
            end->input.clear();
            end->output.clear();
            EXPECT_OK(end->open(side->handle));
        }
        // The setting belongs to the handle, and each open() brings a new one.
        EXPECT_OK((Setting{ZVT_PEER_ID, std::string("server")}.apply(client.handle)));
    }

    // Returns the codes of client and server.
    std::pair<int, int> shakeHands(Flight changed = firstHello, const std::function<void(std::string&)>& change = {}) {
        // More than the five named flights, so that an alert raised late still reaches the other
        // end.
        constexpr int mostFlights = 8;
        int codes[2] = {ZVT_EVENT_IO_WANT_READ, ZVT_EVENT_IO_WANT_READ};
        for (int flight = 0; flight < mostFlights; ++flight) {
            MemoryEnd &end = flight % 2 == 0 ? client : server, &peer = flight % 2 == 0 ? server : client;
            // An end that has finished or failed keeps its code and is not called again. Its
            // output is still delivered below, which is how the peer learns of an alert.
            if (int& code = codes[flight % 2]; code == ZVT_EVENT_IO_WANT_READ)
                code = step(end);
            // Runs when the flight is complete but not yet delivered. The sender's keys for it
            // exist by now, which changeProof() needs.
            if (change && flight == changed)
                change(end.output);
            end.deliverTo(peer);
        }
        return {codes[0], codes[1]};
    }

    // The server speaks first. Whatever it sent before, such as a request for a certificate, thus
    // reaches the client ahead of the client's turn, and the answer arrives together with the
    // client's word.
    void exchangeWords() {
        for (const auto& [from, to] : {std::pair{&server, &client}, {&client, &server}}) {
            EXPECT_OK(from->write("word"));
            from->deliverTo(*to);
            std::string heard;
            EXPECT_OK(to->read(heard));
            EXPECT_EQ(heard, "word");
        }
    }

private:
    static inline const Settings events = {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}};
    Environment d_clientSide, d_serverSide;

    // Repeats the handshake as long as it stops for a validation and not for bytes of the peer. So
    // one step yields a whole flight, whichever way the certificates are validated.
    int step(MemoryEnd& end) {
        constexpr int mostEvents = 20;
        int code = end.handshake();
        for (int i = 0; i < mostEvents && (code == ZVT_EVENT_WANT_VALIDATE || code == ZVT_EVENT_WANT_HANDSHAKE); ++i) {
            // Only the event after a successful validation counts. The one that announces a
            // pending validation adds nothing.
            goodVerdicts += code == ZVT_EVENT_WANT_HANDSHAKE;
            code = end.handshake();
        }
        return code;
    }

public:
    // Members are destroyed in reverse order, so these two must stay below the environments.
    MemoryEnd client, server;  // closed before their environments
    int goodVerdicts = 0;
};

constexpr std::pair<int, int> bothShaken{0, 0};

// The alert's description stands above the lowest 8 bits. For decrypt_error, which is 51, the
// values from 13056 to 13311 all give 51.
int alertSentBy(const MemoryEnd& end) {
    int value = 0;
    EXPECT_OK(zvt_attribute_get_numeric_value(end.handle, ZVT_TLS_ALERT_VALUE_SENT, &value));
    return value >> 8;
}
// Reaches the library's own object behind a handle. The end must be open, because the result of
// the lookup is used without a check.
SecureSocHandle& inside(const MemoryEnd& end) {
    return *HandleRegistry::instance().connection(end.handle);
}

// The anonymous side only trusts the roots, the plain one has a single certificate, and the hybrid
// one has the bound pair. A server that asks accepts a client without a certificate, one that
// needs it does not.
struct PostQuantum : testing::Test {
    const HybridKeys& keys = HybridKeys::get();
    const Side anonymous{keys.roots, mode}, plain{keys.plain, mode}, hybrid{keys.all, mode + boundPair};
    static constexpr int asksForCertificate = ZVT_SERVER_SESSION_WITH_CL_AUTH, needsCertificate = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL;
};

TEST_F(PostQuantum, EachDirectionFollowsItsOwnCertificate) {
    // Here the binding runs the other way, from the RSA certificate to its partner. The second
    // side names two classical keys, which must count as a single certificate.
    const Side namedByRSA{keys.all, mode + labels("rsa,unbound")}, classicalTwice{keys.all, mode + labels("curve,twin")};
    const struct {
        const char* what;
        const Side &client, &server;
        int serverType;
        Flags flags;
    } rows[] = {
        {"plain server", anonymous, plain, ZVT_SERVER_SESSION, plainOnly},
        {"both plain", plain, plain, needsCertificate, plainOnly},
        {"hybrid server", anonymous, hybrid, ZVT_SERVER_SESSION, pairsOnly},
        {"the classical certificate names the other", anonymous, namedByRSA, ZVT_SERVER_SESSION, pairsOnly},
        {"both hybrid", hybrid, hybrid, needsCertificate, pairsOnly},
        {"server alone", plain, hybrid, needsCertificate, pairAndPlain},
        {"client alone", hybrid, plain, needsCertificate, pairAndPlain},
        {"a client without a certificate", anonymous, hybrid, asksForCertificate, pairAndPlain},
        {"a client whose second key is classical too", classicalTwice, hybrid, needsCertificate, pairAndPlain},
        {"a server whose second key is classical too", hybrid, classicalTwice, needsCertificate, pairAndPlain},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        Talk talk(row.client, row.server, row.serverType);
        EXPECT_EQ(talk.shakeHands(), bothShaken);
        talk.exchangeWords();
        // Both ends must report the same, although each sees one direction as its own and the
        // other as its peer's.
        EXPECT_EQ(flagsOf(talk.client.handle), row.flags);
        EXPECT_EQ(flagsOf(talk.server.handle), row.flags);
    }
}

TEST_F(PostQuantum, TheCallbackOfAClientDecidesWhatItShows) {
    // The server shows a pair in every row, so the third flag stays 1, and only the second depends
    // on the client. An error from the callback means no certificate, 0 keeps the configured pair,
    // and a label selects anew: curve still brings its partner along, twin goes alone.
    const struct {
        int (*callback)(void*);
        ZVTBuffer shown;
        Flags flags;
    } rows[] = {
        {[](void*) { return ZVT_ERROR_NO_CERTIFICATE; }, {}, pairAndPlain},
        {[](void*) { return 0; }, keys.curve.certificate.getDER(), pairsOnly},
        {[](void* soc) { return zvt_attribute_set_buffer(soc, ZVT_KEYRING_LABEL, "curve", 0); }, keys.curve.certificate.getDER(), pairsOnly},
        {[](void* soc) { return zvt_attribute_set_buffer(soc, ZVT_KEYRING_LABEL, "twin", 0); }, keys.twin.certificate.getDER(), pairAndPlain},
    };
    for (const auto& row : rows) {
        // The server only asks, because the first row must complete without a certificate.
        Talk talk(hybrid, hybrid, asksForCertificate);
        // Must be in place before the handshake, since the server's request arrives during it.
        inside(talk.client).environment->chains->clientCertCallback = row.callback;
        ASSERT_EQ(talk.shakeHands(), bothShaken);
        EXPECT_TRUE(inside(talk.server).sslHandle->session->peerCertificate == row.shown);
        EXPECT_EQ(flagsOf(talk.server.handle), row.flags);
    }
}

TEST_F(PostQuantum, WorksOverBlockingSockets) {
    const Environment clientSide(ZVT_CLIENT_SESSION, keys.all, hybrid.settings), serverSide(needsCertificate, keys.all, hybrid.settings);
    const auto [first, second] = socketPair();
    Connection client(clientSide, first), server(serverSide, second);
    // Without events each handshake waits for its peer, so the ends need two threads here.
    std::thread other([&] { EXPECT_OK(server.handshake()); });
    EXPECT_OK(client.handshake());
    other.join();
    EXPECT_EQ(flagsOf(server.handle), pairsOnly);
    const std::string chain = getText(client.handle, ZVT_PEER_CERT_CHAIN);
    const ZVTASNCBuffer classical = keys.curve.certificate.getDER();
    EXPECT_NE(chain.find(std::string(classical.begin(), classical.end())), chain.npos) << "the application sees the classical chain";
}

TEST_F(PostQuantum, ATicketResumesOrIsDeclined) {
    const Settings tickets = {{ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE, 1}};
    const Side side{keys.all, hybrid.settings + tickets};
    Talk talk(side, side, needsCertificate);
    // The first connection runs in full, and the next two resume. The last connectAnew() leaves
    // fresh connections, on which the server then gets other labels.
    for (const int first : {ZVT_SID_IS_FIRST, ZVT_SID_NOT_FIRST, ZVT_SID_NOT_FIRST}) {
        ASSERT_EQ(talk.shakeHands(), bothShaken);
        talk.exchangeWords();
        EXPECT_EQ(getEnum(talk.server.handle, ZVT_SID_FIRST), first);
        // A resumed handshake shows no certificates, so only the mode itself is reported.
        EXPECT_EQ(flagsOf(talk.client.handle), first == ZVT_SID_IS_FIRST ? pairsOnly : noCertificates);
        talk.connectAnew();
    }
    EXPECT_OK(labels("NONE")[0].apply(talk.server.handle));
    EXPECT_OK(labels("rsa,unbound")[0].apply(talk.server.handle));  // the ticket belongs to another certificate
    ASSERT_EQ(talk.shakeHands(), bothShaken);
    // The ticket is declined without an error: the handshake succeeds, but in full.
    EXPECT_EQ(getEnum(talk.server.handle, ZVT_SID_FIRST), ZVT_SID_IS_FIRST);
}

TEST_F(PostQuantum, AClientShowsItsPairAfterTheHandshake) {
    const Settings later = {{ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}};
    // The default type of server does not ask during the handshake, so the client's pair can only
    // come from the later requests.
    Talk talk({keys.all, hybrid.settings + later}, {keys.plain, mode + later});
    ASSERT_EQ(talk.shakeHands(), bothShaken);
    for (int i = 0; i < 2; ++i) {
        ASSERT_OK(talk.server.operate(ZVT_SOC_REQUEST_CERTIFICATE));
        // Carries the request to the client and the certificates back. Only after this can the
        // server's flags and session show them.
        talk.exchangeWords();
        EXPECT_EQ(flagsOf(talk.server.handle), pairAndPlain);
        EXPECT_EQ(inside(talk.server).sslHandle->session->peerCertificate, keys.curve.certificate.getDER());
    }
}

TEST_F(PostQuantum, OneEndAloneShakesHandsAsUsual) {
    // The second set allows the server only secp384r1. A client whose first hello has a share for
    // another group must then send a second hello, and the return to the usual handshake has to
    // survive that too.
    for (const Settings& retry :
         {Settings{}, Settings{{ZVT_TLS_EXTN_SUPPORTED_GROUPS_ALLOWED, std::string("ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP384R1")}}}) {
        for (const bool isClient : {true, false}) {
            // The flag tells which end has the mode. The other end gets the classical key alone
            // and TLS 1.3 without the mode.
            Talk talk(isClient ? hybrid : Side{keys.plain, onlyTLS13()},
                      isClient ? Side{keys.plain, onlyTLS13(retry)} : Side{keys.all, hybrid.settings + retry}, needsCertificate);
            EXPECT_EQ(talk.shakeHands(), bothShaken);
            talk.exchangeWords();
            EXPECT_EQ(flagsOf(talk.client.handle), ordinary);
            EXPECT_EQ(flagsOf(talk.server.handle), ordinary);
            EXPECT_EQ(getEnum(talk.client.handle, ZVT_PQCDEMO_FALLBACK), !isClient);
        }
    }
}

TEST_F(PostQuantum, EachChainGetsItsOwnVerdict) {
    const Settings purposes = {{ZVT_VALIDATE_EXTENDEDKEYUSAGE_ENABLE, 1}};
    // The lattice chain is judged first, although its label stands second. With only curveRoot
    // trusted, the lattice chain fails and there are 0 good verdicts. With only latticeRoot
    // trusted, it passes, then the curve chain fails, and the count is 1.
    const struct {
        const char *what, *shown;
        std::string trusted;
        int goodVerdicts, code;
    } rows[] = {
        {"both good", "curve,lattice", keys.roots, 2, 0},
        {"the first of nobody known", "curve,lattice", keys.curveRoot.certificatePEM(), 0, ZVT_ERROR_BAD_CERT},
        {"the first for another purpose", "curve,code", keys.roots, 0, ZVT_ERROR_BAD_CERT},
        {"the second of nobody known", "curve,lattice", keys.latticeRoot.certificatePEM(), 1, ZVT_ERROR_BAD_CERT},
    };
    const Settings events = {{ZVT_USE_VALIDATION_EVENTS, 1}}, cache = {{ZVT_VALIDATION_STATUS_CACHE_SIZE, 8}};
    for (const auto& row : rows) {
        // The result must be the same whether the library validates within the call, through
        // events, or through events with a cache.
        for (const Settings& route : {Settings{}, events, events + cache}) {
            SCOPED_TRACE(row.what);
            Talk talk({row.trusted, mode + purposes + route}, {keys.all, mode + labels(row.shown)});
            EXPECT_EQ(talk.shakeHands().first, row.code);
            // Without events step() sees no verdicts, so the count stays 0 even when both chains
            // are good.
            EXPECT_EQ(talk.goodVerdicts, route.empty() ? 0 : row.goodVerdicts);
        }
    }
}

TEST_F(PostQuantum, CertificatesThatAreNotBoundAreRefused) {
    // All issuers are among the trusted roots, so each chain is valid by itself. What has to fail
    // is the binding: the partner names nobody, belongs to another holder or comes from another
    // issuer.
    for (const char* shown : {"curve,unbound", "curve,otherName", "curve,otherIssuer"}) {
        SCOPED_TRACE(shown);
        const Side liar{keys.all, mode + labels(shown)};
        // Both roles are tried, because each end checks the pair of its peer with its own code
        // path through the handshake.
        Talk asServer(anonymous, liar), asClient(liar, hybrid, needsCertificate);
        EXPECT_EQ(asServer.shakeHands().first, ZVT_ERROR_BAD_PEER);
        EXPECT_EQ(alertSentBy(asServer.client), Alert::decryptError);
        EXPECT_EQ(asClient.shakeHands().second, ZVT_ERROR_BAD_PEER);
        EXPECT_EQ(alertSentBy(asClient.server), Alert::decryptError);
    }
}

TEST_F(PostQuantum, ALabelThatCannotBeSelectedEndsTheHandshake) {
    // Either half may be the missing one. An end must report its own wrong label and must not go
    // on with the half that it does have.
    for (const char* shown : {"curve,missing", "missing,lattice"}) {
        const Side careless{keys.all, mode + labels(shown)};
        EXPECT_EQ(Talk(anonymous, careless).shakeHands().second, ZVT_ERROR_BAD_KEYFILE_LABEL) << shown;
        EXPECT_EQ(Talk(careless, hybrid, asksForCertificate).shakeHands().first, ZVT_ERROR_BAD_KEYFILE_LABEL) << shown;
    }
}

TEST_F(PostQuantum, OneStolenKeyDoesNotPassForBoth) {
    // Each row names the key that is not at hand and the holder whose key has to stand in for it.
    const struct {
        const char* missing;
        const Holder& stolen;
    } rows[] = {{"curve", keys.lattice}, {"lattice", keys.curve}};
    for (const auto& row : rows) {
        Talk talk(anonymous, hybrid);
        // Changes the record within the server's own context. Each row makes a new Talk with a new
        // environment, so the next row starts with the right keys.
        ZVTKeyRecord& record = *inside(talk.server).context->GetKeyByLabel(row.missing, true);
        record.privateKey = row.stolen.key;
        // Holds only for the second row, where the classical key replaces the lattice key.
        if (row.stolen.key.getAlgorithm() != ZVTKRYKey::Dilithium) {  // determines the choice of the scheme; the chain that is sent stays the same
            record.certificate = row.stolen.certificate;
            record.keySizeInBits = row.stolen.key.getKeySizeInBits();
        }
        EXPECT_EQ(talk.shakeHands().first, ZVT_ERROR_BAD_PEER) << row.missing;
        EXPECT_EQ(alertSentBy(talk.client), Alert::decryptError);
    }
}

// ---- An attacker between the ends ----

constexpr unsigned recordHeader = 5;

// The length is in bytes 3 and 4 of the header, the higher one first, and does not include the
// header: 0x01 and 0x2C give 300. The casts keep bytes from 0x80 on from becoming negative.
std::size_t lengthOfRecord(const std::string& flight, std::size_t at) {
    return static_cast<std::size_t>(static_cast<unsigned char>(flight[at + 3]) << 8 | static_cast<unsigned char>(flight[at + 4]));
}
// The content goes first, because lengthOfRecord() must still find the old length in the header.
// The new length has to fit into two bytes.
void replaceRecord(std::string& flight, std::size_t at, ZVTASNCBuffer content) {
    flight.replace(at + recordHeader, lengthOfRecord(flight, at), std::string(content.begin(), content.end()));
    flight[at + 3] = static_cast<char>(content.getLength() >> 8);
    flight[at + 4] = static_cast<char>(content.getLength());
}

using Change = void (*)(TLSV13SingleExtension&);

// Decodes a hello, changes one extension and encodes the hello again, so that the lengths around
// the extension are right and only the change itself can be refused. The record must contain
// nothing but the hello, because just this one message is written back.
template <class Hello>
void changeHello(std::string& flight, unsigned type, Change change) {
    std::size_t at = 0;
    // Skips records of other types in front of the hello. If there is no handshake record, at()
    // throws at the end of the flight instead of reading on.
    while (flight.at(at) != ContentType::handshake)
        at += recordHeader + lengthOfRecord(flight, at);
    const std::string record = flight.substr(at + recordHeader, lengthOfRecord(flight, at));
    zvtsslData before(text(record)), after;
    TLSV13Handshake message;
    message.decode(before);
    Hello hello;
    readBody(message, hello);
    // The hello must contain an extension of this type, since the result of the search is used as
    // it is.
    change(*hello.extensions.list.find(type));
    writeBody(message, message.hs_msg_type.get(), hello);
    message.encode(after);
    replaceRecord(flight, at, after.getBuffer());
}

// The last byte belongs to the key material, not to a length, so the extension still decodes. Its
// data must not be empty.
void changeLastBit(TLSV13SingleExtension& extension) {
    ZVTBuffer data = extension.extension_data.getValue();
    data.assignAt(data.getLength() - 1, data[data.getLength() - 1] ^ 1);
    extension.extension_data.setValue(std::move(data));
}
// Works on the decoded share, so that its length field follows the new size: with -1, a value of
// 100 bytes becomes one of 99 that says 99. The receiver must therefore object to the size itself.
template <int by>
void resizeShare(TLSV13SingleExtension& extension) {
    TLSV13Extension_PQCKeyShare share;
    share.assign(extension);
    ZVTBuffer value = share.key_exchange.getValue();
    value.resize(static_cast<unsigned>(static_cast<int>(value.getLength()) + by));
    share.key_exchange.setValue(std::move(value));
    extension.assign(share);
}
// The extension keeps its place and its data, but the receiver finds none of the type that it
// needs.
void disguise(TLSV13SingleExtension& extension) {
    extension.extension_type.set(0x8A8A);
}

TEST_F(PostQuantum, ChangedHellosEndInAnAlert) {
    using namespace ExtensionType;
    // The end that gets a changed message is not always the one that notices. A changed bit of the
    // ciphertext travels to the client, yet the alert comes from the server. A ciphertext of the
    // wrong length, however, is refused by the client at once.
    const struct {
        const char* what;
        Talk::Flight flight;
        unsigned type;
        Change change;
        bool isNoticedByServer;
        int alert;
    } rows[] = {
        {"a bit of the public key", Talk::firstHello, pqcKeyShare, changeLastBit, true, Alert::handshakeFailure},
        {"a short public key", Talk::firstHello, pqcKeyShare, resizeShare<-1>, true, Alert::illegalParameter},
        {"no public key", Talk::firstHello, pqcKeyShare, disguise, true, Alert::missingExtension},
        {"a bit of the ciphertext", Talk::retryRequest, pqcKeyShare, changeLastBit, true, Alert::handshakeFailure},
        {"a long ciphertext", Talk::retryRequest, pqcKeyShare, resizeShare<1>, false, Alert::illegalParameter},
        {"no ciphertext", Talk::retryRequest, pqcKeyShare, disguise, false, Alert::missingExtension},
        {"a bit of the client's sealed share", Talk::secondHello, keyShare, changeLastBit, true, Alert::handshakeFailure},
        {"a bit of the server's sealed share", Talk::serverFlight, keyShare, changeLastBit, false, Alert::handshakeFailure},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        Talk talk(anonymous, plain);
        // In TLS 1.3 a retry request has the format of a ServerHello, so one type serves both odd
        // flights.
        const auto edit = row.flight % 2 == 0 ? changeHello<TLSV13ClientHello> : changeHello<TLSV13ServerHello>;
        const auto [clientCode, serverCode] = talk.shakeHands(row.flight, [&](std::string& flight) { edit(flight, row.type, row.change); });
        EXPECT_EQ(alertSentBy(row.isNoticedByServer ? talk.server : talk.client), row.alert);
        // A code of 0 would mean that an end accepted the change. One that still waits for input
        // would not have learned of the alert.
        for (const int code : {clientCode, serverCode})
            EXPECT_TRUE(code != 0 && code != ZVT_EVENT_IO_WANT_READ) << code;
    }
}

// Opens the server's records with its own secret, and changes one bit of its CertificateVerify.
void changeProof(std::string& flight, const MemoryEnd& server, bool inFirstHalf) {
    // The secret is taken from the running connection, so this works only once the server has made
    // its flight.
    auto& protocol = dynamic_cast<TLSV13Protocol&>(*inside(server).sslHandle->protocolManager->getProtocol());
    const tls13CryptoProcessor& crypto = *protocol.getProcessor().d_cryptoProcessor;
    const tls13CryptoHKDF secret(crypto.cipherSuite.hashKind, crypto.keySchedule.serverHandshakeTrafficSecret, nullptr);
    // Derives the key as TLS 1.3 does for its records. The fixed 32 bytes suit cipher suites with
    // AES-256-GCM, so the two ends must have agreed on one.
    const ZVTKRYKey key(ZVTKRYKey::secretKey, ZVTKRYKey::AES, ZVTKRYKey::raw, secret.expandLabel("key", {}, 32));
    // Counts the encrypted records only. Records in the clear, such as the ServerHello, do not
    // take a number.
    unsigned char number = 0;
    for (std::size_t at = 0; at < flight.size(); at += recordHeader + lengthOfRecord(flight, at)) {
        if (flight[at] != ContentType::applicationData)
            continue;
        // The nonce is the derived IV, combined by XOR with the record's number. It is derived
        // anew for each record, because the next line changes it. The third encrypted record has
        // the number 2, and only the last byte differs, which is enough for 256 records.
        ZVTBuffer nonce = secret.expandLabel("iv", {}, 12);
        nonce.assignAt(11, nonce[11] ^ number++);
        const std::string header = flight.substr(at, recordHeader), sealed = flight.substr(at + recordHeader, lengthOfRecord(flight, at));
        ZVTBuffer content = ZVTKRYUtility::decryptData_AESGCM(key, nonce, text(header), text(sealed));
        // One record may hold several messages. After the last one only the byte with the inner
        // content type remains, which is too short for a header and ends the loop. No message may
        // be split between records.
        for (unsigned start = 0, end = 0; start + TLSV13Handshake::headerSize < content.getLength(); start = end) {
            // Uses the lower two of the three bytes of the length, so messages must be shorter
            // than 65536 bytes. With 1 and 44 there, the next message starts 300 bytes after this
            // header.
            end = start + TLSV13Handshake::headerSize + static_cast<unsigned>(content[start + 2] << 8 | content[start + 3]);
            if (content[start] != HandshakeType::certificateVerify)
                continue;
            // Byte 100 lies behind the fields at the start of the message, within the first
            // signature. The last byte of the message belongs to the last signature.
            const unsigned place = inFirstHalf ? start + 100 : end - 1;
            content.assignAt(place, content[place] ^ 1);
            // The length is unchanged, so the old header still fits as authenticated data. With
            // the same key and nonce the client can open the record, and only its check of the
            // signature can notice the change.
            return replaceRecord(flight, at, ZVTKRYUtility::encryptData_AESGCM(key, nonce, text(header), content));
        }
    }
    ADD_FAILURE() << "no CertificateVerify";
}

TEST_F(PostQuantum, AChangedSignatureEndsInAnAlert) {
    // A pair has two signatures, and each must be checked, so both halves are tried. The plain
    // server has one signature, for which the last byte is enough.
    for (const auto& [server, inFirstHalf] : {std::pair{&hybrid, true}, {&hybrid, false}, {&plain, false}}) {
        Talk talk(anonymous, *server);
        // Refers to the server and does not copy its state, because the secret exists only when
        // shakeHands() calls this.
        const auto change = [&, first = inFirstHalf](std::string& flight) { changeProof(flight, talk.server, first); };
        EXPECT_EQ(talk.shakeHands(Talk::serverFlight, change).first, ZVT_ERROR_BAD_PEER) << "any other code means that the signature was not checked";
        EXPECT_EQ(alertSentBy(talk.client), Alert::decryptError);
    }
}

}  // namespace
