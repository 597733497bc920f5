// What a connection reports after a handshake with a real peer.

#include <algorithm>
#include <locale>
#include <thread>

#include "support/endpoint.h"
#include "support/process.h"

namespace {

struct Answer {
    int id;
    std::string text;
};
// One run of the test. The name also ends up in the test's own name, where googletest demands that
// it be unique and made of letters, digits and underscores.
struct Handshake {
    const char* name;
    std::vector<std::string> options;  // of the openssl tool
    Settings settings;
    std::vector<Answer> answers;
    int protocolUsed;
};

// googletest finds this through the namespace of Handshake. Without it, a failing row would be
// printed as raw bytes.
void PrintTo(const Handshake& handshake, std::ostream* out) {
    *out << handshake.name;
}

class Negotiated : public ::testing::TestWithParam<Handshake> {};

TEST_P(Negotiated, ValuesCanBeRead) {
    const Handshake& expected = GetParam();
    const pki::Identity root = pki::makeAuthority("Test Root"), leaf = pki::makeLeaf("server.example", root, {.key = pki::KeyKind::RSA});
    const pki::Folder folder;
    // Key and certificate share one file because s_server looks for the key in the certificate
    // file when no -key is given. The tool uses -cert2 together with -servername.
    const std::string key = folder.write("key.pem", leaf.keyPEM() + leaf.certificatePEM());
    const int port = freePort();
    std::vector<std::string> command = {"openssl", "s_server", "-accept", std::to_string(port), "-cert", key, "-cert2", key};
    command.insert(command.end(), expected.options.begin(), expected.options.end());
    Process server(command);
    // s_server prints ACCEPT once it listens. An earlier connection could be refused.
    ASSERT_TRUE(server.waitFor("ACCEPT")) << server.output();

    const Environment environment(ZVT_CLIENT_SESSION, pki::keyring({}, {root}), expected.settings);
    const std::string host = "server.example";
    // The server name is passed with its terminating zero byte, hence size() + 1. Of the two
    // reference names only the second fits the certificate, and ZVT_HOST_MATCHED_ID below must
    // report that one.
    Connection connection(environment, connectTo(port),
                          {{ZVT_SSL_EXTN_ALPN, "http/1.1,h2"},
                           {ZVT_SSL_EXTN_SERVERNAME_REQUEST, std::string(host.c_str(), host.size() + 1)},
                           {ZVT_HOST_URI_REFID, "another.example"},
                           {ZVT_HOST_URI_REFID, host}});
    ASSERT_OK(connection.handshake()) << server.output();

    for (const Answer& answer : expected.answers)
        EXPECT_EQ(getText(connection.handle, answer.id), answer.text) << answer.id;
    EXPECT_EQ(getEnum(connection.handle, ZVT_PROTOCOL_USED), expected.protocolUsed);
    EXPECT_EQ(getEnum(connection.handle, ZVT_SID_FIRST), ZVT_SID_IS_FIRST);
    EXPECT_EQ(getText(connection.handle, ZVT_HOST_MATCHED_ID), host);
    // Skips the three length bytes that TLS puts before a certificate. The rest must equal the
    // leaf, so nothing may follow it, not even the root.
    EXPECT_EQ(getText(connection.handle, ZVT_PEER_CERT_CHAIN).substr(3), leaf.der());
    EXPECT_EQ(getText(connection.handle, ZVT_HANDSHAKE_TRANSCRIPT).front(), 1);  // begins with the ClientHello

    cms_cert_data_elem_t* elements = nullptr;
    int count = 0;
    EXPECT_OK(zvt_attribute_get_cert_info(connection.handle, ZVT_CERT_INFO_PEER, &elements, &count));
    const auto* const name =
        std::find_if(elements, elements + count, [](const cms_cert_data_elem_t& element) { return element.id == CERT_INFO_SUBJECT_CN; });
    // With no elements, or none of this id, the search returns the end, which the next line must
    // not dereference.
    ASSERT_NE(name, elements + count);
    EXPECT_EQ(name->value, host);
}

// The TLS 1.2 server gets no -alpn, so the client's offer ends in an empty selection, while the
// TLS 1.3 server picks h2, the client's second choice. The short cipher value 2F is just the low
// byte of the suite's code C02F, so the full name is compared too. The client signs nothing, so
// its own signature scheme is NONE.
const Handshake handshakes[] = {
    {"TLSV12",
     {"-tls1_2", "-servername", "server.example"},
     {{ZVT_PROTOCOL_TLSV12, 1}, {ZVT_TLSV12_CIPHER_SPECS_EX, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256"}},
     {{ZVT_CONNECT_SEC_TYPE, "TLSV12"},
      {ZVT_CONNECT_CIPHER_SPEC, "2F"},
      {ZVT_CONNECT_CIPHER_SPEC_EX, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256"},
      {ZVT_CONNECT_COMPRESSION, "NONE"},
      {ZVT_SSL_EXTN_SERVERNAME, "server.example"},
      {ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL, ""},
      {ZVT_TLS_EXTN_SUPPORTED_GROUP_USED, "NONE"}},
     ZVT_PROTOCOL_USED_TLSV12},
    {"TLSV13",
     {"-tls1_3", "-alpn", "h2"},
     {{ZVT_PROTOCOL_TLSV13, 1},
      {ZVT_TLSV13_CIPHER_SPECS_EX, "TLS_CHACHA20_POLY1305_SHA256"},
      {ZVT_TLS_EXTN_SUPPORTED_GROUPS, "ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP256R1"}},
     {{ZVT_CONNECT_SEC_TYPE, "TLSV13"},
      {ZVT_CONNECT_CIPHER_SPEC_EX, "TLS_CHACHA20_POLY1305_SHA256"},
      {ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL, "h2"},
      {ZVT_TLS_EXTN_SUPPORTED_GROUP_USED, "ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP256R1"},
      {ZVT_TLS_EXTN_SIG_SCHEME_USED, "NONE"},
      {ZVT_TLS_EXTN_SIG_SCHEME_PEER_USED, "ZVT_TLS_SIG_SCHEME_RSA_PSS_RSAE_SHA256"}},
     ZVT_PROTOCOL_USED_TLSV13},
};
INSTANTIATE_TEST_SUITE_P(Versions, Negotiated, ::testing::ValuesIn(handshakes), [](const auto& test) { return std::string(test.param.name); });

struct GroupedDigits : std::numpunct<char> {
    // This is the character with value 3, not the digit. It makes groups of three, so 16384 is
    // printed as 16,384.
    std::string do_grouping() const override { return "\3"; }
    char do_thousands_sep() const override { return ','; }
};

TEST(NegotiatedSuite, aConnectionWithoutProtectionSaysSoInAnyLocale) {
    const pki::Identity root = pki::makeAuthority("Root"), leaf = pki::makeLeaf("server.example", root, {.key = pki::KeyKind::RSA});
    const Settings bare = {
        {ZVT_TLSV11_CIPHER_SPECS_EX, "TLS_RSA_WITH_NULL_NULL"}, {ZVT_PROTOCOL_TLSV10, 0}, {ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_SSLV3_OFF}};
    const Environment clients(ZVT_CLIENT_SESSION, pki::keyring({}, {root}), bare),
        servers(ZVT_SERVER_SESSION, pki::keyring({{leaf, "own"}}, {root}), bare);
    const auto [near, far] = socketPair();
    Connection client(clients, near), server(servers, far);
    // Each side waits for messages of the other, so one handshake needs its own thread. It is
    // joined before the server's attributes are read.
    std::thread serving([&] { EXPECT_OK(server.handshake()); });
    EXPECT_OK(client.handshake());
    serving.join();
    EXPECT_EQ(getText(client.handle, ZVT_CONNECT_CIPHER_SPEC_EX), "TLS_RSA_WITH_NULL_NULL");
    EXPECT_EQ(getText(server.handle, ZVT_CONNECT_CIPHER_SPEC_EX), "TLS_RSA_WITH_NULL_NULL");

    const std::string plain = getText(client.handle, ZVT_HANDSHAKE_TRANSCRIPT_TEXT);
    // Streams created from here on take this locale, and a formatter that relies on the default
    // would put commas into its numbers. The locale owns the facet and deletes it.
    const std::locale before = std::locale::global(std::locale(std::locale::classic(), new GroupedDigits));
    EXPECT_EQ(getText(client.handle, ZVT_HANDSHAKE_TRANSCRIPT_TEXT), plain);
    // The global locale belongs to the whole process, so later tests would inherit the grouping.
    std::locale::global(before);
}

}  // namespace
