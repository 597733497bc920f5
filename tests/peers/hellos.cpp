// What hellos negotiate besides version and suite: names and keys, application protocols, extended master secret, encrypt-then-MAC, staples, groups,
// record sizes.

#include "peers/programs.h"

namespace {

const Authority& authority() {
    return Authority::get();
}

// The added zero byte counts towards the size of the string: "second.example" has 14 characters
// and gives a value of 15 bytes.
Setting name(const std::string& host) {
    return {ZVT_SSL_EXTN_SERVERNAME_REQUEST, host + '\0'};
}
// Strips the zeros at the end, so that a value reported with its terminator compares equal to
// plain text. Zeros inside the text stay.
std::string withoutNul(std::string text) {
    while (!text.empty() && text.back() == '\0')
        text.pop_back();
    return text;
}

// ---- As client of openssl ----

struct Case {
    const char* name;
    // A reference, not a copy: rows outlive the function that builds them, so bind it to an object
    // that lives as long as the tests, never to a temporary.
    const Version& version;
    Arguments peer;
    Settings settings;
    // Runs after the handshake and an exchange of data. Leave it empty where these are proof
    // enough.
    std::function<void(Connection&)> check = {};
};
std::ostream& operator<<(std::ostream& out, const Case& row) {
    return out << row.name;
}
// The version is part of the name because rows such as extendedMasterSecret occur under two
// versions, and googletest demands unique names within a suite.
std::string nameOf(const ::testing::TestParamInfo<Case>& test) {
    return std::string(test.param.version.name) + "_" + test.param.name;
}

void expectEnum(Connection& connection, int id, int value) {
    EXPECT_EQ(getEnum(connection.handle, id), value) << "attribute " << id;
}
// Captures by value, as the returned function is kept in a table and runs long after the arguments
// have gone.
std::function<void(Connection&)> hasEnum(int id, int value) {
    return [=](Connection& connection) { expectEnum(connection, id, value); };
}
std::function<void(Connection&)> hasText(int id, const std::string& value) {
    return [=](Connection& connection) { EXPECT_EQ(withoutNul(getText(connection.handle, id)), value) << "attribute " << id; };
}

// Encrypt-then-MAC exists for CBC suites alone. TLS 1.2 could settle on an AEAD suite and leave
// nothing to negotiate, so the TLS 1.2 rows about it name this suite. TLS 1.0 and 1.1 have no AEAD
// suites, and their rows do without.
const Setting cbcSuite = {ZVT_TLSV12_CIPHER_SPECS_EX, std::string("TLS_RSA_WITH_AES_128_CBC_SHA")};
// A group matters only if the key exchange is Diffie-Hellman. Without this limit a connection
// could settle on plain RSA, and the group rows would prove nothing.
const Setting ecdheSuite = {ZVT_TLSV12_CIPHER_SPECS_EX, std::string("TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256")};

class HelloToServer : public ::testing::TestWithParam<Case> {};
class HelloFromClient : public ::testing::TestWithParam<Case> {};

TEST_P(HelloToServer, settles) {
    const Case& row = GetParam();
    // With -rev the server returns lines reversed. It turns to the certificate of -cert2 when the
    // client names second.example.
    OpensslServer server(row.version, Arguments{"-rev", "-cert2", authority().p256File, "-servername", "second.example"} + row.peer);
    const Environment environment(ZVT_CLIENT_SESSION, authority().trust, speak(row.version) + row.settings);
    Connection connection(environment, connectTo(server.port()));
    ASSERT_OK(connection.handshake()) << server.output();
    talkBackwards(connection);
    expectEnum(connection, ZVT_PROTOCOL_USED, row.version.used);
    if (row.check)
        row.check(connection);
}

// The serverName row reads the server's choice of certificate from the suite: an ECDHE_ECDSA suite
// needs an ECDSA key such as the P-256 one behind -cert2, so its use shows that the name arrived
// and was matched.
std::vector<Case> serverCases() {
    const Setting etm = {ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE, 1}, ems = {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE, 1};
    // The client puts h2 first, but the server in the alpn row knows just http/1.1. The expected
    // result is therefore the common protocol, not the client's favourite.
    const Setting alpn = {ZVT_SSL_EXTN_ALPN, std::string("h2,http/1.1")};
    // Written while the table is built, which googletest does before it runs the first test, so
    // the file is there when the row passes its path to the server.
    const std::string staple = authority().folder.write("staple.der", pki::ocspResponse(authority().rsa, authority().root));
    return {
        {"serverName",
         TLS12,
         {},
         {name("second.example"),
          {ZVT_TLSV12_CIPHER_SPECS_EX, std::string("TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256,"
                                                   "TLS_RSA_WITH_AES_128_GCM_SHA256")}},
         hasText(ZVT_CONNECT_CIPHER_SPEC_EX, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256")},
        // The client also offers TLS 1.3, and must still accept the warning that this server sends before its hello.
        {"unknownServerName", TLS12, {}, {{ZVT_PROTOCOL_TLSV13, 1}, name("elsewhere.example")}},
        {"alpn", TLS12, {"-alpn", "http/1.1"}, {alpn}, hasText(ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL, "http/1.1")},
        {"extendedMasterSecret", TLS12, {}, {ems}, hasEnum(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_NEGOTIATED, 1)},
        {"extendedMasterSecret", TLS10, {}, {ems}, hasEnum(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_NEGOTIATED, 1)},
        {"encryptThenMac", TLS12, {}, {etm, cbcSuite}, hasEnum(ZVT_SSL_EXTN_ENCRYPTTHENMAC_NEGOTIATED, 1)},
        {"encryptThenMac", TLS10, {}, {etm}, hasEnum(ZVT_SSL_EXTN_ENCRYPTTHENMAC_NEGOTIATED, 1)},
        {"encryptThenMacDeclined", TLS12, {"-no_etm"}, {etm, cbcSuite}, hasEnum(ZVT_SSL_EXTN_ENCRYPTTHENMAC_NEGOTIATED, 0)},
        {"stapleThatIsNeeded",
         TLS12,
         {"-status_file", staple},
         {{ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, 1}, {ZVT_OCSP_ENABLE, 1}},
         hasText(ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT, "")},
        {"noStaple", TLS12, {}, {{ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, 1}}},
        {"groupP256", TLS12, {"-groups", "P-256"}, {ecdheSuite}},
        {"groupP384", TLS12, {"-groups", "P-384"}, {ecdheSuite}},
        {"groupP521", TLS12, {"-groups", "P-521"}, {ecdheSuite}},
        {"groupX25519", TLS12, {"-groups", "X25519"}, {ecdheSuite, {ZVT_TLSV12_SAFE_CURVES_ENABLE, 1}}},
        {"shortRecords", TLS12, {}, {{ZVT_SSL_EXTN_MAXFRAGMENT_SIZE, 512}}},
        {"shortRecords", TLS11, {}, {{ZVT_SSL_EXTN_MAXFRAGMENT_SIZE, 1024}}},
    };
}
INSTANTIATE_TEST_SUITE_P(Openssl, HelloToServer, ::testing::ValuesIn(serverCases()), nameOf);

// ---- As server, with a name map and two keys ----

TEST_P(HelloFromClient, settles) {
    const Case& row = GetParam();
    // The explicit size of 20 is 14 + 1 + 4 + 1. Without it the string would end at the first zero
    // and lose "p256", the label of the key that belongs to second.example. A client that sends
    // another name, or none, gets the key labelled "rsa".
    const Settings names = {{ZVT_KEYRING_LABEL, std::string("rsa")}, {ZVT_SSL_EXTN_SERVERNAME_LIST, std::string("second.example\0p256\0", 20)}};
    const Environment environment(ZVT_SERVER_SESSION, authority().bothServers, speak(row.version) + names + row.settings);
    const Listener listener;
    // The listener has to exist before the client starts, because the client connects to it;
    // accept() comes last, because it waits for that connection.
    OpensslClient client(row.version, listener, row.peer);
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    talk(connection, client);
    if (row.check)
        row.check(connection);
}

// The rows for extended master secret and encrypt-then-MAC set nothing to turn these on, yet
// expect 1: a server agrees unless a setting with 0 forbids it. The client rows above have to
// enable both.
std::vector<Case> clientCases() {
    // ECDSA stands first, so order alone would favour it. With the RSA key that suite is
    // impossible and the second is taken; with the P-256 key the first is. The suite in use thus
    // tells which key the server chose.
    const Setting both = {ZVT_TLSV12_CIPHER_SPECS_EX, std::string("TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256,TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256")};
    return {
        {"noServerName", TLS12, {"-noservername"}, {both}, hasText(ZVT_CONNECT_CIPHER_SPEC_EX, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256")},
        {"firstName", TLS12, {"-servername", "localhost"}, {both}, hasText(ZVT_CONNECT_CIPHER_SPEC_EX, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256")},
        {"secondName",
         TLS12,
         {"-servername", "second.example"},
         {both},
         hasText(ZVT_CONNECT_CIPHER_SPEC_EX, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256")},
        {"alpn",
         TLS12,
         {"-alpn", "h2,http/1.1"},
         {{ZVT_SSL_EXTN_ALPN, std::string("http/1.1")}},
         hasText(ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL, "http/1.1")},
        {"extendedMasterSecret", TLS12, {}, {}, hasEnum(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_NEGOTIATED, 1)},
        {"extendedMasterSecret", TLS10, {}, {}, hasEnum(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_NEGOTIATED, 1)},
        {"extendedMasterSecretOff",
         TLS12,
         {},
         {{ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_SERVER_ENABLE, 0}},
         hasEnum(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_NEGOTIATED, 0)},
        {"encryptThenMac", TLS12, {}, {cbcSuite}, hasEnum(ZVT_SSL_EXTN_ENCRYPTTHENMAC_NEGOTIATED, 1)},
        {"encryptThenMacDeclined", TLS12, {"-no_etm"}, {cbcSuite}, hasEnum(ZVT_SSL_EXTN_ENCRYPTTHENMAC_NEGOTIATED, 0)},
        {"encryptThenMacOff", TLS11, {}, {{ZVT_SSL_EXTN_ENCRYPTTHENMAC_SERVER_ENABLE, 0}}, hasEnum(ZVT_SSL_EXTN_ENCRYPTTHENMAC_NEGOTIATED, 0)},
        {"groupP384", TLS12, {"-groups", "P-384"}, {ecdheSuite}},
        {"groupP521", TLS12, {"-groups", "P-521"}, {ecdheSuite}},
        {"groupX25519", TLS12, {"-groups", "X25519"}, {ecdheSuite, {ZVT_TLSV12_SAFE_CURVES_ENABLE, 1}}},
        {"shortRecords", TLS12, {"-maxfraglen", "512"}, {{ZVT_SSL_EXTN_MAXFRAGMENT_SIZE, 512}}},
        {"fallbackSignal", TLS12, {"-fallback_scsv"}, {{ZVT_FALLBACK_SCSV_SERVER, 1}}},
    };
}
INSTANTIATE_TEST_SUITE_P(Openssl, HelloFromClient, ::testing::ValuesIn(clientCases()), nameOf);

// A server that has no responder to ask must still answer a client that wants the status of its certificate.
TEST(StatusFromServer, reachesTheClient) {
    const Environment environment(ZVT_SERVER_SESSION, authority().rsaServer,
                                  speak(TLS12) + Settings{{ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, 1}, {ZVT_OCSP_ENABLE, 1}});
    const Listener listener;
    // The last check depends on -msg, which prints the messages in hexadecimal; -status makes the
    // client ask for the status.
    OpensslClient client(TLS12, listener, {"-status", "-msg"});
    Connection connection(environment, listener.accept());
    ASSERT_OK(connection.handshake()) << client.output();
    talk(connection, client);
    // The lengths nest: the body has 9 bytes, which are one byte of status type, three of length
    // and a response of 5. That response is a DER sequence of 3 bytes, holding the enumerated
    // value 6.
    EXPECT_TRUE(client.waitFor("16 00 00 09 01 00 00 05 30 03 0a 01 06")) << client.output();  // CertificateStatus: OCSP, "unauthorized"
}

}  // namespace
