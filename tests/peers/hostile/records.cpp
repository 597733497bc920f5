// An attacker on the wire inserts his own records into an established connection.

#include "peers/hostile/rawpeer.h"

namespace {

using namespace raw;

struct Case {
    const char* name;
    int alert;
    int code;
    std::string bytes;
    // Rows that leave this out get the value of code, so a difference is stated only where the
    // cipher matters.
    int cbcCode = code;  // the code if a CBC record is refused for its length
};

// AES-CBC works on blocks of 16 bytes. The 64 bytes of forgedData fill four blocks and get as far
// as the MAC, while the 71 of dataWithOddBlock can be refused by length. Both end in alert 20, so
// the peer cannot tell the two apart; only the local code differs.
const std::vector<Case> cases = {
    {"forgedData", 20, ZVT_ERROR_BAD_MAC, record(applicationData, std::string(64, 'x'))},
    {"shortData", 20, ZVT_ERROR_BAD_MAC, record(applicationData, "x"), ZVT_ERROR_BAD_MESSAGE},
    {"dataWithOddBlock", 20, ZVT_ERROR_BAD_MAC, record(applicationData, std::string(71, 'x')), ZVT_ERROR_BAD_MESSAGE},
    {"closeInClear", 20, ZVT_ERROR_BAD_MAC, record(alert, std::string("\x01\x00", 2)), ZVT_ERROR_BAD_MESSAGE},
    {"helloInClear", 20, ZVT_ERROR_BAD_MAC, messageRecord(clientHello, clientHelloWith({0x9C}).body()), ZVT_ERROR_BAD_MESSAGE},
    {"changeCipherSpec", 10, ZVT_ERROR_BAD_MESSAGE, record(changeCipherSpec, std::string(48, 'x'))},
    {"emptyRecord", 20, ZVT_ERROR_BAD_MESSAGE, record(applicationData, "")},
    {"unknownType", 10, ZVT_ERROR_BAD_MESSAGE, record(77, std::string(48, 'x'))},
    {"otherVersion", 70, ZVT_ERROR_PROTOCOL_MISMATCH, record(applicationData, std::string(48, 'x'), 0x0300)},
    {"half", 0, ZVT_ERROR_SOCKET_CLOSED, record(applicationData, std::string(64, 'x')).substr(0, 40)},
};

struct Protection {
    const char* name;
    const Version& version;
    const char* suite;
    // True for CBC with the MAC inside the encryption. With encrypt-then-MAC the MAC covers the
    // ciphertext, and bad lengths give the same code as with AEAD.
    bool encryptThenMac, isPlainCBC;
};
const Protection protections[] = {
    {"AEAD", TLS12, "TLS_RSA_WITH_AES_128_GCM_SHA256", false, false},
    {"CBC", TLS12, "TLS_RSA_WITH_AES_128_CBC_SHA", false, true},
    {"EncryptThenMac", TLS12, "TLS_RSA_WITH_AES_128_CBC_SHA", true, false},
    {"OldCBC", TLS10, "TLS_RSA_WITH_AES_128_CBC_SHA", false, true},
};

class HostileRecord : public ::testing::TestWithParam<Protection> {};

TEST_P(HostileRecord, endsTheConnection) {
    const Protection& protection = GetParam();
    const Settings settings = speak(protection.version) + Settings{{protection.version.suites, std::string(protection.suite)},
                                                                   {ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE, protection.encryptThenMac ? 1 : 0}};
    const Environment clients(ZVT_CLIENT_SESSION, Authority::get().trust, settings),
        servers(ZVT_SERVER_SESSION, Authority::get().rsaServer, settings);
    // Each row ruins its connection and so gets a new one; the two environments serve all rows.
    for (const Case& row : cases) {
        SCOPED_TRACE(row.name);
        const auto [one, other] = socketPair();
        Connection client(clients, one), server(servers, other);
        ASSERT_EQ(shakeHands(client, server), std::pair(0, 0));
        // Proves that the keys work in this direction before the foreign record arrives.
        EXPECT_OK(client.write("before"));
        EXPECT_EQ(server.read(6), "before");

        std::string bytes = row.bytes;
        // Byte 2 is the minor version in the record header. Under TLS 1.0 it becomes 1, or the
        // record would be refused for its version instead of its content. The row otherVersion has
        // 0 there and keeps it.
        if (bytes[2] == 3)
            bytes[2] = protection.version.enable == ZVT_PROTOCOL_TLSV12 ? 3 : 1;
        // Writes to the socket directly, past the library, so the bytes go out unencrypted.
        ASSERT_EQ(::send(client.fd, bytes.data(), bytes.size(), 0), static_cast<ssize_t>(bytes.size()));
        ::shutdown(client.fd, SHUT_WR);
        const int code = server.readCode();
        EXPECT_EQ(code, protection.isPlainCBC ? row.cbcCode : row.code) << zvt_strerror(code);
        EXPECT_NE(server.write("x"), 0);
        ::shutdown(server.fd, SHUT_WR);
        // Without an alert there is nothing for the client to receive.
        if (row.alert == 0)
            continue;
        int value = 0;
        EXPECT_NE(client.readCode(), 0);  // the alert itself is sent under good keys
        EXPECT_OK(zvt_attribute_get_numeric_value(client.handle, ZVT_TLS_ALERT_VALUE_RECEIVED, &value));
        EXPECT_EQ(value >> 8, row.alert);
    }
}

INSTANTIATE_TEST_SUITE_P(Kinds, HostileRecord, ::testing::ValuesIn(protections), [](const auto& test) { return std::string(test.param.name); });

}  // namespace
