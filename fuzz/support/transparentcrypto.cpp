// No fuzzer finds a valid MAC or signature, so it would never get past the change of keys. In the fuzz programs, and nowhere else, the linker
// replaces functions of libcrypto with these: ciphers leave the text as it is, every MAC and signature is valid, and random bytes are always the
// same. The library's own code is the code that is shipped.

#include <openssl/evp.h>

#include <cstring>

extern "C" {

int __wrap_EVP_CipherUpdate(EVP_CIPHER_CTX*, unsigned char* out, int* written, const unsigned char* in, int length) {
    if (out != nullptr && in != nullptr)
        std::memmove(out, in, static_cast<std::size_t>(length));
    *written = length;
    return 1;
}

int __wrap_EVP_CipherFinal_ex(EVP_CIPHER_CTX*, unsigned char*, int* written) {
    *written = 0;
    return 1;
}

int __wrap_EVP_DigestVerify(EVP_MD_CTX*, const unsigned char*, std::size_t, const unsigned char*, std::size_t) {
    return 1;
}

int __wrap_CRYPTO_memcmp(const void*, const void*, std::size_t) {
    return 0;
}

int __wrap_RAND_bytes_ex(OSSL_LIB_CTX*, unsigned char* bytes, std::size_t count, unsigned) {
    std::memset(bytes, 'R', count);
    return 1;
}
}
