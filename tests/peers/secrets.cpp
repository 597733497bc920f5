// Even with every trace level on, the trace file must contain no secrets.

#include <openssl/bn.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>

#include <fstream>
#include <sstream>

#include "peers/programs.h"

namespace {

std::string hexDigits(const std::string& bytes) {
    std::string text;
    for (const char byte : bytes) {
        constexpr char digits[] = "0123456789abcdef";
        // The cast keeps a negative `char` from giving a negative index: the byte 0xE5 must give
        // 14 and then 5, thus "e5".
        text += digits[static_cast<unsigned char>(byte) >> 4];
        text += digits[byte & 15];
    }
    return text;
}

// Returns only the letters and digits of the trace, in lower case. Dumps have spaces between the digits, and an offset before each line. So the bytes
// of one line become one piece of text.
std::string compact(const std::string& trace) {
    std::string text;
    for (const char byte : trace) {
        // `isalnum` is defined only for values of `unsigned char` and EOF, and a trace may hold
        // any byte.
        if (std::isalnum(static_cast<unsigned char>(byte)) != 0)
            text += static_cast<char>(std::tolower(byte));
    }
    return text;
}

std::string privateExponentOf(const pki::Identity& identity) {
    // OpenSSL allocates the number because the pointer is null, so it has to be freed here;
    // `BN_clear_free` also wipes it. The result is big-endian and has no leading zero bytes.
    BIGNUM* number = nullptr;
    EXPECT_EQ(EVP_PKEY_get_bn_param(identity.key.get(), OSSL_PKEY_PARAM_RSA_D, &number), 1);
    std::string bytes(static_cast<std::size_t>(BN_num_bytes(number)), '\0');
    BN_bn2bin(number, reinterpret_cast<unsigned char*>(bytes.data()));
    BN_clear_free(number);
    return bytes;
}

TEST(Trace, holdsNoSecrets) {
    const Authority& authority = Authority::get();
    const std::string file = authority.folder.path("trace.txt"), keys = authority.folder.path("keys.txt");
    const std::string password = "Correct-Horse-Battery", ticketKey = "ticket-key-of-64-bytes-ticket-key-of-64-bytes-ticket-key-of-64-b";
    const std::string text = "What nobody else may read";
    // Sets all bits of both masks, so the search below covers as much output as the library can be
    // told to write.
    ASSERT_EQ(zvt_start_trace(file.c_str(), 0xFFFFFFFF, 0xFFFFFFFF), ZVT_TRACE_STARTED);
    {
        // With RSA key exchange, the server decrypts the client's secret with its private key. So
        // this one connection uses the key, the password of the keyring, the ticket key and the
        // application data while the trace runs.
        const Settings settings = speak(TLS12) + Settings{{ZVT_KEYRING_PW, password},
                                                          {ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, 1},
                                                          {ZVT_SSL_EXTN_SESSIONTICKET_KEY, ticketKey.substr(0, 64)},
                                                          {ZVT_TLSV12_CIPHER_SPECS_EX, std::string("TLS_RSA_WITH_AES_128_CBC_SHA")}};
        const Environment environment(ZVT_SERVER_SESSION, pki::keyring({{authority.rsa, "rsa"}}, {authority.root}, password), settings);
        const Listener listener;
        OpensslClient client(TLS12, listener, {"-keylogfile", keys});
        Connection connection(environment, listener.accept());
        ASSERT_OK(connection.handshake()) << client.output();
        client.send(text + "\n");
        EXPECT_EQ(connection.read(text.size() + 1), text + "\n");
        EXPECT_OK(connection.write(text));
        EXPECT_TRUE(client.waitFor(text));
        EXPECT_OK(connection.shutdown());
    }
    // The block has ended by now, so the trace also covers the end of the connection and of the
    // environment.
    EXPECT_EQ(zvt_stop_trace(), ZVT_TRACE_STOPPED);

    std::stringstream trace, log;
    trace << std::ifstream(file).rdbuf();
    log << std::ifstream(keys).rdbuf();
    const std::string plain = trace.str(), digits = compact(plain);
    // An empty or missing trace would pass all searches below. A function name that must appear
    // proves that there is something to search.
    ASSERT_NE(plain.find("zvt_secure_soc_init"), std::string::npos);

    std::string master;  // the file has lines of the form "CLIENT_RANDOM <random> <master secret>"
    for (std::string word; log >> word && word != "CLIENT_RANDOM";) {
    }
    // The first read takes the random value, the second replaces it with the master secret: 48
    // bytes, thus 96 digits.
    log >> master >> master;
    ASSERT_EQ(master.size(), 96U);
    constexpr std::size_t piece = 16;  // digits: eight bytes fit on one line of every dump
    const struct {
        const char* name;
        std::string digits;
    } secrets[] = {
        {"master secret", master},
        {"private key", hexDigits(privateExponentOf(authority.rsa))},
        {"password", hexDigits(password)},
        {"ticket key", hexDigits(ticketKey.substr(0, 64))},
        {"application data", hexDigits(text)},
    };
    for (const auto& secret : secrets) {
        // Searches for each run of eight whole bytes, so that a partial leak is found too. The
        // password has 21 bytes, thus 42 digits, and gives 14 pieces, from digit 0 to digit 26.
        // The step of 2 keeps the pieces on byte boundaries.
        for (std::size_t at = 0; at + piece <= secret.digits.size(); at += 2)
            ASSERT_EQ(digits.find(secret.digits.substr(at, piece)), std::string::npos) << secret.name << " from digit " << at;
    }
    // The loop above finds only hexadecimal output. This one finds secrets that were written as
    // readable text.
    for (const std::string& secret : {password, ticketKey.substr(0, 20), text})
        EXPECT_EQ(plain.find(secret), std::string::npos) << secret;
}

}  // namespace
