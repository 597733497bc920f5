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

class SignedBytes {
public:
    SignedBytes(EVP_PKEY* key, bool pss) : d_key(key), d_pss(pss) {}
    void sign() {
        const DigestContext context(EVP_MD_CTX_new());
        EVP_PKEY_CTX* parameters = nullptr;
        check(EVP_DigestSignInit(context.get(), &parameters, EVP_sha256(), nullptr, d_key) == 1);
        setPadding(parameters);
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

    void setPadding(EVP_PKEY_CTX* parameters) const {
        if (d_pss)
            check(EVP_PKEY_CTX_set_rsa_padding(parameters, RSA_PKCS1_PSS_PADDING) == 1 && EVP_PKEY_CTX_set_rsa_pss_saltlen(parameters, 32) == 1);
    }
};

Key makeKeyPair(Version version) {
    return Key(version == Version::TLS13 ? EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519") : EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"));
}

void agree(EVP_PKEY* own, EVP_PKEY* peer) {
    std::array<unsigned char, 32> secret{};
    std::size_t length = secret.size();
    const KeyContext context(EVP_PKEY_CTX_new(own, nullptr));
    check(EVP_PKEY_derive_init(context.get()) == 1 && EVP_PKEY_derive_set_peer(context.get(), peer) == 1 &&
          EVP_PKEY_derive(context.get(), secret.data(), &length) == 1);
}

// In the process's default context, which knows every algorithm at once.
std::shared_ptr<EVP_PKEY> reload(const pki::Identity& identity) {
    const std::string pem = identity.keyPEM();
    const Owned<BIO, BIO_free_all> in(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
    return {PEM_read_bio_PrivateKey(in.get(), nullptr, nullptr, nullptr), EVP_PKEY_free};
}

}  // namespace

Work publicKeyWork(const Task& task, const Identities& identities) {
    const std::shared_ptr<EVP_PKEY> serverKey = reload(identities.server), rootKey = reload(identities.root);
    SignedBytes certificate(rootKey.get(), false);
    certificate.sign();
    SignedBytes handshake(serverKey.get(), task.version == Version::TLS13 && task.key == pki::KeyKind::RSA);
    return [=, version = task.version, resumes = task.resumes, keys = std::pair(serverKey, rootKey)]() mutable {
        const Key client = makeKeyPair(version), server = makeKeyPair(version);
        agree(client.get(), server.get());
        agree(server.get(), client.get());
        if (resumes)
            return;
        handshake.sign();
        handshake.verify();
        certificate.verify();
    };
}

// The sealed record goes through the same wire as those of the libraries. Nothing else is copied.
Work recordWork(const std::string& suite, int length) {
    const EVP_CIPHER* const cipher = suite.find("CHACHA20") != std::string::npos ? EVP_chacha20_poly1305() : EVP_aes_128_gcm();
    struct State {
        CipherContext sealer{EVP_CIPHER_CTX_new()}, opener{EVP_CIPHER_CTX_new()};
        std::vector<unsigned char> text, sealed;
        Pipe pipe;
        std::array<unsigned char, 32> key{};
        std::array<unsigned char, 12> nonce{};
    };
    constexpr int headerLength = 5, tagLength = 16;
    const auto state = std::make_shared<State>();
    state->text.resize(static_cast<std::size_t>(length));
    state->sealed.resize(static_cast<std::size_t>(headerLength + length + tagLength));
    check(EVP_EncryptInit_ex(state->sealer.get(), cipher, nullptr, state->key.data(), state->nonce.data()) == 1);
    check(EVP_DecryptInit_ex(state->opener.get(), cipher, nullptr, state->key.data(), state->nonce.data()) == 1);
    return [state, length] {
        State& s = *state;
        unsigned char *const header = s.sealed.data(), *const body = header + headerLength, *const tag = body + length;
        int done = 0;
        ++s.nonce[0];
        EVP_EncryptInit_ex(s.sealer.get(), nullptr, nullptr, nullptr, s.nonce.data());
        EVP_EncryptUpdate(s.sealer.get(), nullptr, &done, header, headerLength);
        EVP_EncryptUpdate(s.sealer.get(), body, &done, s.text.data(), length);
        EVP_EncryptFinal_ex(s.sealer.get(), nullptr, &done);
        EVP_CIPHER_CTX_ctrl(s.sealer.get(), EVP_CTRL_AEAD_GET_TAG, tagLength, tag);

        s.pipe.write(reinterpret_cast<char*>(s.sealed.data()), s.sealed.size());
        s.pipe.read(reinterpret_cast<char*>(s.sealed.data()), s.sealed.size());

        EVP_DecryptInit_ex(s.opener.get(), nullptr, nullptr, nullptr, s.nonce.data());
        EVP_DecryptUpdate(s.opener.get(), nullptr, &done, header, headerLength);
        EVP_DecryptUpdate(s.opener.get(), s.text.data(), &done, body, length);
        EVP_CIPHER_CTX_ctrl(s.opener.get(), EVP_CTRL_AEAD_SET_TAG, tagLength, tag);
        check(EVP_DecryptFinal_ex(s.opener.get(), nullptr, &done) == 1);
    };
}
