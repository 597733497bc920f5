/*
 * Runs the bare libcrypto operations that a handshake and a stream of records need, with no TLS
 * library around them. Both entry points do the setup first, such as loading keys, signing a
 * certificate or setting cipher keys, and return a closure with only the repeated operations. Each
 * closure owns or shares what it uses, so it does not depend on the lifetime of the arguments it
 * was made from.
 */
#include "primitives.h"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <array>
#include <stdexcept>

namespace {

template <class T, void (*release)(T*)>
struct Release {
    void operator()(T* object) const { release(object); }
};
template <class T, void (*release)(T*)>
using Owned = std::unique_ptr<T, Release<T, release>>;
using Key = Owned<EVP_PKEY, EVP_PKEY_free>;
using KeyContext = Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;
using DigestContext = Owned<EVP_MD_CTX, EVP_MD_CTX_free>;
using CipherContext = Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;

void check(bool succeeded) {
    if (!succeeded)
        throw std::runtime_error("a bare primitive failed");
}

// Signs and checks a fixed block of 130 bytes with a borrowed key, which must outlive the object.
// sign() has to run before verify(), which reads the signature and length it left; a copy of the
// object takes both along.
class SignedBytes {
public:
    SignedBytes(EVP_PKEY* key, bool pss) : d_key(key), d_pss(pss) {}
    void sign() {
        const DigestContext context(EVP_MD_CTX_new());
        EVP_PKEY_CTX* parameters = nullptr;
        check(EVP_DigestSignInit(context.get(), &parameters, EVP_sha256(), nullptr, d_key) == 1);
        setPadding(parameters);
        // The length goes in as the room available and comes out as the size of the signature.
        // ECDSA signatures vary by a few bytes, so the value left by an earlier call could be too
        // small for the next.
        d_length = d_signature.size();
        check(EVP_DigestSign(context.get(), d_signature.data(), &d_length, d_bytes.data(), d_bytes.size()) == 1);
    }
    void verify() const {
        const DigestContext context(EVP_MD_CTX_new());
        EVP_PKEY_CTX* parameters = nullptr;
        check(EVP_DigestVerifyInit(context.get(), &parameters, EVP_sha256(), nullptr, d_key) == 1);
        setPadding(parameters);
        check(EVP_DigestVerify(context.get(), d_signature.data(), d_length, d_bytes.data(), d_bytes.size()) == 1);
    }

private:
    EVP_PKEY* d_key;
    bool d_pss;
    std::array<unsigned char, 130> d_bytes{};
    std::array<unsigned char, 512> d_signature{};
    std::size_t d_length = 0;

    // Without the flag the default stays, which for RSA is PKCS #1 v1.5. The flag must be false
    // for an EC key, which has no RSA padding to set. The salt is as long as a SHA-256 digest.
    void setPadding(EVP_PKEY_CTX* parameters) const {
        if (d_pss)
            check(EVP_PKEY_CTX_set_rsa_padding(parameters, RSA_PKCS1_PSS_PADDING) == 1 && EVP_PKEY_CTX_set_rsa_pss_saltlen(parameters, 32) == 1);
    }
};

Key makeKeyPair(Version version) {
    return Key(version == Version::TLS13 ? EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519") : EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"));
}

// Without libcrypto's full check of the peer's key: on P-256 that is a second multiplication, which no handshake needs.
void agree(EVP_PKEY* own, EVP_PKEY* peer) {
    // X25519 and P-256 both give a shared secret of 32 bytes.
    std::array<unsigned char, 32> secret{};
    std::size_t length = secret.size();
    const KeyContext context(EVP_PKEY_CTX_new(own, nullptr));
    check(EVP_PKEY_derive_init(context.get()) == 1 && EVP_PKEY_derive_set_peer_ex(context.get(), peer, 0) == 1 &&
          EVP_PKEY_derive(context.get(), secret.data(), &length) == 1);
}

// Loads the key in the default context of the process, which finds every algorithm without delay.
std::shared_ptr<EVP_PKEY> reload(const pki::Identity& identity) {
    const std::string pem = identity.keyPEM();
    // The BIO reads from the string without copying it, so the string is declared first and
    // destroyed last.
    const Owned<BIO, BIO_free_all> in(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
    return {PEM_read_bio_PrivateKey(in.get(), nullptr, nullptr, nullptr), EVP_PKEY_free};
}

// Sealed records go through the same wire as those of the libraries. Nothing else is copied.
class BareRecords {
public:
    static constexpr int longestText = 16384;

    explicit BareRecords(const EVP_CIPHER* cipher) {
        const std::array<unsigned char, 32> key{};
        check(EVP_EncryptInit_ex(d_sealer.get(), cipher, nullptr, key.data(), d_sealNonce.data()) == 1);
        check(EVP_DecryptInit_ex(d_opener.get(), cipher, nullptr, key.data(), d_openNonce.data()) == 1);
    }
    // Leaves header, ciphertext and tag in the pipe, at most 5 + 16384 + 16 = 16405 bytes. A text
    // above longestText would not fit into d_record.
    void send(const unsigned char* text, int length) {
        int done = 0;
        ++d_sealNonce[0];
        // With null for cipher and key only the nonce changes, so the key set in the constructor
        // stays in use.
        EVP_EncryptInit_ex(d_sealer.get(), nullptr, nullptr, nullptr, d_sealNonce.data());
        // A null output makes the header additional data, which is authenticated but not
        // encrypted.
        EVP_EncryptUpdate(d_sealer.get(), nullptr, &done, d_record.data(), headerLength);
        EVP_EncryptUpdate(d_sealer.get(), body(), &done, text, length);
        EVP_EncryptFinal_ex(d_sealer.get(), nullptr, &done);
        // The tag exists only after the final call.
        EVP_CIPHER_CTX_ctrl(d_sealer.get(), EVP_CTRL_AEAD_GET_TAG, tagLength, body() + length);
        d_pipe.write(reinterpret_cast<char*>(d_record.data()), static_cast<std::size_t>(headerLength + length + tagLength));
    }
    // Needs the same lengths in the same order as send(), because the pipe keeps no record
    // boundaries and the two nonces advance in step.
    void receive(unsigned char* text, int length) {
        int done = 0;
        ++d_openNonce[0];
        d_pipe.read(reinterpret_cast<char*>(d_record.data()), static_cast<std::size_t>(headerLength + length + tagLength));
        EVP_DecryptInit_ex(d_opener.get(), nullptr, nullptr, nullptr, d_openNonce.data());
        EVP_DecryptUpdate(d_opener.get(), nullptr, &done, d_record.data(), headerLength);
        EVP_DecryptUpdate(d_opener.get(), text, &done, body(), length);
        EVP_CIPHER_CTX_ctrl(d_opener.get(), EVP_CTRL_AEAD_SET_TAG, tagLength, body() + length);
        check(EVP_DecryptFinal_ex(d_opener.get(), nullptr, &done) == 1);
    }

private:
    static constexpr int headerLength = 5, tagLength = 16;
    CipherContext d_sealer{EVP_CIPHER_CTX_new()}, d_opener{EVP_CIPHER_CTX_new()};
    std::array<unsigned char, 12> d_sealNonce{}, d_openNonce{};
    std::array<unsigned char, headerLength + longestText + tagLength> d_record{};
    Pipe d_pipe;

    unsigned char* body() { return d_record.data() + headerLength; }
};

}  // namespace

Work publicKeyWork(const Task& task, const Identities& identities) {
    const std::shared_ptr<EVP_PKEY> serverKey = reload(identities.server), rootKey = reload(identities.root);
    SignedBytes certificate(rootKey.get(), false);
    // Signed once, outside the closure, because a handshake only checks the signature of a
    // certificate.
    certificate.sign();
    SignedBytes handshake(serverKey.get(), task.version == Version::TLS13 && task.key == pki::KeyKind::RSA);
    // The captured SignedBytes hold raw key pointers, so the pair of shared pointers keeps the
    // keys alive. Client certificates mean two rounds, so two signatures and four checks. A
    // resumption runs no round, but still makes both key pairs and both secrets.
    return [=, version = task.version, resumes = task.resumes, proofs = task.strangers == Strangers::clients ? 2 : 1,
            keys = std::pair(serverKey, rootKey)]() mutable {
        const Key client = makeKeyPair(version), server = makeKeyPair(version);
        agree(client.get(), server.get());
        agree(server.get(), client.get());
        for (int proof = 0; !resumes && proof < proofs; ++proof) {
            handshake.sign();
            handshake.verify();
            certificate.verify();
        }
    };
}

Work recordWork(const std::string& suite, int length) {
    // BareRecords holds unique pointers and cannot be copied, so copies of the closure share one
    // object.
    const auto records = std::make_shared<BareRecords>(suite.find("CHACHA20") != std::string::npos ? EVP_chacha20_poly1305() : EVP_aes_128_gcm());
    std::vector<unsigned char> sent(static_cast<std::size_t>(length)), received(sent);
    return [=]() mutable {
        // 20000 bytes become records of 16384 and 3616. All are sent before the first is read: 1
        // MiB makes 64 records with 1049920 bytes in total, which is within what Pipe reserves.
        for (int at = 0; at < length; at += BareRecords::longestText)
            records->send(sent.data() + at, std::min(length - at, BareRecords::longestText));
        for (int at = 0; at < length; at += BareRecords::longestText)
            records->receive(received.data() + at, std::min(length - at, BareRecords::longestText));
    };
}
