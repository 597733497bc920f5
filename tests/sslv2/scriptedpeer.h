#pragma once

#include <openssl/evp.h>

#include <memory>
#include <string>

#include "support/pki.h"

// A peer that speaks SSL 2.0 one message at a time, and lies when it is told to. No current tool speaks this protocol. So the peer shares no code
// with the library: a mistake that our client and our server had in common would not show between them.
namespace scripted {

struct Kind {
    const char* digit;  // for ZVT_V2_CIPHER_SPECS
    std::string code;
    const char* cipher;
    std::size_t keySize, clearSize, blockSize;
};
inline const Kind rc4{"1", {"\x01\x00\x80", 3}, "RC4", 16, 0, 0}, rc4Export{"2", {"\x02\x00\x80", 3}, "RC4", 16, 11, 0},
    rc2{"3", {"\x03\x00\x80", 3}, "RC2-CBC", 16, 0, 8}, rc2Export{"4", {"\x04\x00\x80", 3}, "RC2-CBC", 16, 11, 8},
    des{"6", {"\x06\x00\x40", 3}, "DES-CBC", 8, 0, 8}, tripleDes{"7", {"\x07\x00\xC0", 3}, "DES-EDE3-CBC", 24, 0, 8};
inline const Kind allKinds[] = {rc4, rc4Export, rc2, rc2Export, des, tripleDes};

std::string u8(std::size_t number);
std::string u16(std::size_t number);
std::string errorMessage(unsigned code);
std::string clientHello(const std::string& kinds, const std::string& sessionId, const std::string& challenge, unsigned version = 2);
std::string serverHello(bool hit, const std::string& certificate, const std::string& kinds, const std::string& connectionId);
std::string masterKeyMessage(const std::string& kind, const std::string& clear, const std::string& encrypted, const std::string& argument);

std::string encrypt(const pki::Identity& receiver, const std::string& secret);

class Peer {
public:
    Peer(int fd, bool isServer, Kind kind);  // owns the descriptor
    ~Peer();
    Peer(const Peer&) = delete;
    Peer& operator=(const Peer&) = delete;

    Kind kind;
    std::string challenge = std::string(16, 'c'), connectionId = std::string(16, 'i'), masterKey, keyArgument, sessionId, serverCertificate;
    std::string header;  // of the last record received

    void sendBytes(const std::string& bytes) const;
    void sendClear(const std::string& message);
    std::string seal(const std::string& data);
    void send(const std::string& data) { sendBytes(seal(data)); }
    void hangUp() const;
    std::string receive();  // returns "closed" or "bad MAC" if there is no message

    // A client's steps
    bool greet(unsigned version = 2);  // returns whether the session is resumed
    void sendMasterKey(const pki::Identity& server);
    void finish();  // also reads SERVER-VERIFY
    std::string certificateMessage(const pki::Identity& shown, const pki::Identity& signer, const std::string& request) const;

    // A server's steps
    void takeHello();
    void sendHelloAndTakeKey(const pki::Identity& own);
    void verify();  // also reads CLIENT-FINISHED
    bool isProvenBy(const std::string& message, const pki::Identity& client, const std::string& request) const;

    void makeKeys();

private:
    struct Direction {
        std::string key;
        std::shared_ptr<EVP_CIPHER_CTX> cipher;
        std::size_t sequence = 0;
    };
    int d_fd;
    bool d_isServer;
    Direction d_in, d_out;

    std::string receiveBytes(std::size_t count) const;
    std::string proof(const std::string& request) const;
};

}  // namespace scripted
