/*
 * Hashes byte strings with libcrypto's SHA-3 and SHAKE into buffers marked sensitive. Each of the
 * four hash functions fetches its algorithm once, on its first call, and hands it to hash, which
 * feeds in the parts in order. Stream keeps the joined input to compute a longer output later.
 */
#include "cms/crypto/lattice/keccak.h"

#include "cms/crypto/libcrypto.h"

namespace lattice {
namespace {
const EVP_MD* fetch(const char* name) {
    const EVP_MD* const function = EVP_MD_fetch(cryptoLibrary(), name, nullptr);
    checkCrypto<ZVTKRYException>(function != nullptr, ZVTError::notOffered, "No provider offers SHA-3");
    return function;
}

ZVTBuffer hash(const EVP_MD* function, Parts input, unsigned length) {
    ZVTBuffer output = secretBytes(length);
    const ZVTHandle<EVP_MD_CTX> context(EVP_MD_CTX_new());
    bool succeeded = context && EVP_DigestInit_ex2(context.get(), function, nullptr) == 1;
    for (const Bytes part : input)
        succeeded = succeeded && EVP_DigestUpdate(context.get(), part.getValue(), part.getLength()) == 1;
    // The fixed-length functions write their own digest size whatever length says, so the caller
    // must pass exactly that: 256 / 8 = 32 bytes for SHA3-256.
    if ((EVP_MD_get_flags(function) & EVP_MD_FLAG_XOF) != 0)
        succeeded = succeeded && EVP_DigestFinalXOF(context.get(), output.getValue(), length) == 1;
    else
        succeeded = succeeded && EVP_DigestFinal_ex(context.get(), output.getValue(), nullptr) == 1;
    checkCrypto<ZVTKRYException>(succeeded, ZVTError::cryptoFailed, "SHA-3 failed");
    return output;
}
}  // namespace

ZVTBuffer secretBytes(unsigned length) {
    ZVTBuffer bytes;
    bytes.setSensitiveData();
    bytes.resize(length);
    return bytes;
}

ZVTBuffer joined(Parts parts) {
    ZVTBuffer bytes = secretBytes(0);
    for (const Bytes part : parts)
        bytes.append(part);
    return bytes;
}

ZVTBuffer sha3_256(Parts input) {
    static const EVP_MD* const function = fetch("SHA3-256");
    return hash(function, input, 256 / 8);
}

ZVTBuffer sha3_512(Parts input) {
    static const EVP_MD* const function = fetch("SHA3-512");
    return hash(function, input, 512 / 8);
}

ZVTBuffer shake128(Parts input, unsigned length) {
    static const EVP_MD* const function = fetch("SHAKE-128");
    return hash(function, input, length);
}

ZVTBuffer shake256(Parts input, unsigned length) {
    static const EVP_MD* const function = fetch("SHAKE-256");
    return hash(function, input, length);
}

// Needs a function whose longer output begins with the shorter one, as with SHAKE: after 168
// bytes, squeeze computes 336 and goes on at offset 168. firstLength must be at least the largest
// count squeezed, or doubling may fall short.
Stream::Stream(Function function, Parts input, unsigned firstLength)
    : d_function(function), d_input(joined(input)), d_output(function(input, firstLength)) {}

}  // namespace lattice
