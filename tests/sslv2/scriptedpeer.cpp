#include "sslv2/scriptedpeer.h"

#include <gtest/gtest.h>
#include <openssl/provider.h>
#include <sys/socket.h>
#include <unistd.h>

namespace scripted {
namespace {

const unsigned char* in(const std::string& text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* out(std::string& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}
std::size_t numberAt(const std::string& text, std::size_t position) {
    return static_cast<unsigned char>(text.at(position)) * 256U + static_cast<unsigned char>(text.at(position + 1));
}

std::string md5(const std::string& data) {
    std::string digest(16, '\0');
    EXPECT_EQ(EVP_Digest(data.data(), data.size(), out(digest), nullptr, EVP_md5(), nullptr), 1);
    return digest;
}

std::shared_ptr<EVP_CIPHER_CTX> makeCipher(const char* name, const std::string& key, const std::string& iv, bool seals) {
    static OSSL_LIB_CTX* const library = [] {
        OSSL_LIB_CTX* const made = OSSL_LIB_CTX_new();
        OSSL_PROVIDER_load(made, "default");
        OSSL_PROVIDER_load(made, "legacy");
        return made;
    }();
    const std::shared_ptr<EVP_CIPHER> cipher(EVP_CIPHER_fetch(library, name, nullptr), EVP_CIPHER_free);
    const std::shared_ptr<EVP_CIPHER_CTX> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    EXPECT_EQ(EVP_CipherInit_ex2(context.get(), cipher.get(), in(key), in(iv), seals, nullptr), 1);
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    return context;
}

std::string cipher(EVP_CIPHER_CTX* context, std::string data) {
    int written = 0;
    EXPECT_EQ(EVP_CipherUpdate(context, out(data), &written, in(data), static_cast<int>(data.size())), 1);
    return data;
}

template <class Begin, class Run>
std::string useRsa(const pki::Identity& owner, const std::string& data, Begin begin, Run run) {
    const std::shared_ptr<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(owner.key.get(), nullptr), EVP_PKEY_CTX_free);
    std::string result(512, '\0');
    std::size_t length = result.size();
    EXPECT_TRUE(begin(context.get()) == 1 && run(context.get(), out(result), &length, in(data), data.size()) == 1);
    return result.substr(0, length);
}

std::string sign(const pki::Identity& signer, const std::string& data) {
    const std::shared_ptr<EVP_MD_CTX> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    std::string signature(512, '\0');
    std::size_t length = signature.size();
    EXPECT_EQ(EVP_DigestSignInit(context.get(), nullptr, EVP_md5(), nullptr, signer.key.get()), 1);
    EXPECT_EQ(EVP_DigestSign(context.get(), out(signature), &length, in(data), data.size()), 1);
    return signature.substr(0, length);
}

}  // namespace

std::string u8(std::size_t number) {
    return std::string(1, static_cast<char>(number));
}
std::string u16(std::size_t number) {
    return u8(number >> 8) + u8(number);
}
std::string errorMessage(unsigned code) {
    return u8(0) + u16(code);
}
std::string clientHello(const std::string& kinds, const std::string& sessionId, const std::string& challenge, unsigned version) {
    return u8(1) + u16(version) + u16(kinds.size()) + u16(sessionId.size()) + u16(challenge.size()) + kinds + sessionId + challenge;
}
std::string serverHello(bool hit, const std::string& certificate, const std::string& kinds, const std::string& connectionId) {
    return u8(4) + u8(hit) + u8(1) + u16(2) + u16(certificate.size()) + u16(kinds.size()) + u16(connectionId.size()) + certificate + kinds +
           connectionId;
}
std::string masterKeyMessage(const std::string& kind, const std::string& clear, const std::string& encrypted, const std::string& argument) {
    return u8(2) + kind + u16(clear.size()) + u16(encrypted.size()) + u16(argument.size()) + clear + encrypted + argument;
}

std::string encrypt(const pki::Identity& receiver, const std::string& secret) {
    return useRsa(receiver, secret, EVP_PKEY_encrypt_init, EVP_PKEY_encrypt);
}

Peer::Peer(int fd, bool isServer, Kind chosen) : kind(std::move(chosen)), keyArgument(kind.blockSize, 'v'), d_fd(fd), d_isServer(isServer) {
    for (std::size_t i = 0; i < kind.keySize; ++i)
        masterKey += u8(7 * i + 1);
}

Peer::~Peer() {
    close(d_fd);
}

void Peer::sendBytes(const std::string& bytes) const {
    ::send(d_fd, bytes.data(), bytes.size(), MSG_NOSIGNAL);  // the library may have given up already
}

void Peer::hangUp() const {
    shutdown(d_fd, SHUT_WR);
}

std::string Peer::receiveBytes(std::size_t count) const {
    std::string bytes(count, '\0');
    return count != 0 && recv(d_fd, bytes.data(), count, MSG_WAITALL) == static_cast<ssize_t>(count) ? bytes : std::string();
}

void Peer::sendClear(const std::string& message) {
    ++d_out.sequence;
    sendBytes(u16(0x8000 | message.size()) + message);
}

std::string Peer::seal(const std::string& data) {
    const std::size_t padding = kind.blockSize != 0 ? (8 - data.size() % 8) % 8 : 0;
    const std::string text = data + std::string(padding, 'p');
    const std::string body = cipher(d_out.cipher.get(), md5(d_out.key + text + u16(0) + u16(d_out.sequence++)) + text);
    return (padding != 0 ? u16(body.size()) + u8(padding) : u16(0x8000 | body.size())) + body;
}

std::string Peer::receive() {
    header = receiveBytes(2);
    if (header.empty())
        return "closed";
    const std::size_t first = numberAt(header, 0);
    if (first < 0x8000)
        header += receiveBytes(1);
    const std::string body = receiveBytes(first & 0x7FFF);
    const std::size_t sequence = d_in.sequence++;
    if (!d_in.cipher || body.size() < 16)
        return body;
    const std::string opened = cipher(d_in.cipher.get(), body), text = opened.substr(16);
    if (opened.substr(0, 16) != md5(d_in.key + text + u16(0) + u16(sequence)))
        return "bad MAC";
    return text.substr(0, text.size() - (header.size() == 3 ? static_cast<unsigned char>(header[2]) : 0));
}

void Peer::makeKeys() {
    std::string material;
    for (const char* digit : {"0", "1", "2"})
        material += md5(masterKey + digit + challenge + connectionId);
    (d_isServer ? d_out : d_in).key = material.substr(0, kind.keySize);
    (d_isServer ? d_in : d_out).key = material.substr(kind.keySize, kind.keySize);
    d_in.cipher = makeCipher(kind.cipher, d_in.key, keyArgument, false);
    d_out.cipher = makeCipher(kind.cipher, d_out.key, keyArgument, true);
}

std::string Peer::proof(const std::string& request) const {
    return (d_isServer ? d_out.key + d_in.key : d_in.key + d_out.key) + request.substr(2) + serverCertificate;
}

bool Peer::greet(unsigned version) {
    sendClear(clientHello(kind.code, sessionId, challenge, version));
    const std::string hello = receive();
    const bool hit = hello.at(1) != 0;
    serverCertificate = hello.substr(11, numberAt(hello, 5));
    connectionId = hello.substr(hello.size() - 16);
    EXPECT_EQ(hello, serverHello(hit, hit ? "" : serverCertificate, hit ? "" : kind.code, connectionId));
    return hit;
}

void Peer::sendMasterKey(const pki::Identity& server) {
    sendClear(masterKeyMessage(kind.code, masterKey.substr(0, kind.clearSize), encrypt(server, masterKey.substr(kind.clearSize)), keyArgument));
    makeKeys();
}

void Peer::finish() {
    EXPECT_EQ(receive(), u8(5) + challenge);
    send(u8(3) + connectionId);
}

std::string Peer::certificateMessage(const pki::Identity& shown, const pki::Identity& signer, const std::string& request) const {
    const std::string certificate = shown.der(), response = sign(signer, proof(request));
    return u8(8) + u8(1) + u16(certificate.size()) + u16(response.size()) + certificate + response;
}

void Peer::takeHello() {
    const std::string hello = receive();
    const std::string kinds = hello.substr(9, numberAt(hello, 3));
    sessionId = hello.substr(9 + kinds.size(), numberAt(hello, 5));
    challenge = hello.substr(9 + kinds.size() + sessionId.size());
    const std::string renegotiationSignal = u8(0) + u16(0xFF);  // by default, in every hello of this format
    EXPECT_EQ(hello, clientHello(renegotiationSignal + kind.code, sessionId, challenge));
}

void Peer::sendHelloAndTakeKey(const pki::Identity& own) {
    serverCertificate = own.der();
    sendClear(serverHello(false, serverCertificate, kind.code, connectionId));
    const std::string message = receive();
    const std::string clear = message.substr(10, kind.clearSize), encrypted = message.substr(10 + clear.size(), numberAt(message, 6));
    keyArgument = message.substr(message.size() - kind.blockSize);
    EXPECT_EQ(message, masterKeyMessage(kind.code, clear, encrypted, keyArgument));
    masterKey = clear + useRsa(own, encrypted, EVP_PKEY_decrypt_init, EVP_PKEY_decrypt);
    EXPECT_EQ(masterKey.size(), kind.keySize);
    makeKeys();
}

void Peer::verify() {
    send(u8(5) + challenge);
    EXPECT_EQ(receive(), u8(3) + connectionId);
}

// These signatures have no random part, so the expected message can be made here and compared.
bool Peer::isProvenBy(const std::string& message, const pki::Identity& client, const std::string& request) const {
    return message == certificateMessage(client, client, request);
}

}  // namespace scripted
