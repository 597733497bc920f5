// The decoders of ML-KEM and ML-DSA.

#include <cstdlib>

#include "cms/crypto/lattice/keyformats.h"
#include "cms/crypto/lattice/mldsaparts.h"
#include "cms/crypto/lattice/mlkem.h"
#include "support/latticepki.h"

namespace {
using lattice::Bytes;

// Works in builds with NDEBUG too, where assert would vanish.
void demand(bool holds) {
    if (!holds)
        std::abort();
}

// A key has a single encoding, so whatever is accepted must come out again byte for byte. The
// unused parameter set gives all readers the signature that the decoder table needs.
void readKEMKey(const mldsa::Parameters&, Bytes bytes) {
    if (const auto key = mlkem::PublicKey::decode(bytes))
        demand(Bytes(key->encoding()) == bytes);
}

const mlkem::PrivateKey& kemKey() {
    static const mlkem::PrivateKey key(lattice::secretBytes(mlkem::seedLength));
    return key;
}
// Only a wrong length is refused. ML-KEM answers an altered ciphertext of the right length with a
// secret as well, just not the sender's, so a value must come back here.
void readCiphertext(const mldsa::Parameters&, Bytes bytes) {
    demand(kemKey().decapsulate(bytes).has_value() == (bytes.getLength() == mlkem::ciphertextLength));
}

// Valid values of one parameter set.
struct Samples {
    // The order of these members matters: the key is made from the seed, and the signature from
    // both.
    const ZVTBuffer seed = lattice::secretBytes(mldsa::seedLength);
    const mldsa::PrivateKey key;
    ZVTBuffer signature, publicKeyInfo, expandedKeyInfo, bothFormsInfo;

    explicit Samples(const mldsa::Parameters& set) : key(*mldsa::PrivateKey::fromSeed(set, seed)), signature(key.sign({}, seed)) {
        ZVTASNSubjectPublicKeyInfo info;
        info.algorithm = ZVTASNAlgorithmID(set.oid);
        info.subjectPublicKey = key.publicKey().encoding();
        publicKeyInfo = ZVTASNUtility::getDEREncoding(info);
        expandedKeyInfo = pki::latticeKey(set, pki::expandedForm(key.encode())).getKeyBlob();
        bothFormsInfo = pki::latticeKey(set, pki::bothForms(seed, key.encode())).getKeyBlob();
    }
    static const Samples& of(const mldsa::Parameters& set) {
        static const Samples all[] = {Samples(*pki::mlDsa44), Samples(*pki::mlDsa65), Samples(*pki::mlDsa87)};
        // The index is the distance from the start of the library's array. So the set must be an
        // element of that array, not a copy, and the list above must have the same order.
        return all[&set - mldsa::parameterSets];
    }
};

void readSignature(const mldsa::Parameters& set, Bytes bytes) {
    if (const auto signature = mldsa::sigDecode(set, bytes))
        demand(Bytes(mldsa::sigEncode(set, *signature)) == bytes);
    // Of all inputs, only the signature made in Samples may verify for the empty message. One
    // flipped bit must make it fail, and the unchanged value must pass.
    demand(Samples::of(set).key.publicKey().verify({}, bytes) == (bytes == Bytes(Samples::of(set).signature)));
}

// Both readers get every input, whether it holds a public or a private key. Results are not
// compared; the calls only have to return. The key that was read may belong to another parameter
// set than the signature.
void readKeyInfo(const mldsa::Parameters& set, Bytes bytes) {
    if (const auto key = mldsa::readSubjectPublicKeyInfo(bytes))
        (void)key->verify({}, Samples::of(set).signature);
    (void)mldsa::readPrivateKeyInfo(bytes);
}

// Random input would hardly ever have the right length. So the input is also used as a list of changes to a valid value: two bytes for the position,
// one for the bits to flip.
ZVTBuffer changed(ZVTBuffer good, Bytes changes) {
    // The length never changes, and one or two bytes at the end are ignored. For a value of 100
    // bytes, the change 01 02 80 gives 258 % 100 = 58 and flips the top bit of byte 58.
    for (unsigned at = 0; at + 3 <= changes.getLength(); at += 3) {
        const unsigned place = static_cast<unsigned>(changes[at] << 8 | changes[at + 1]) % good.getLength();
        good.assignAt(place, good[place] ^ changes[at + 2]);
    }
    return good;
}
}  // namespace

// The first byte selects the parameter set, the second the decoder.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* bytes, std::size_t size) {
    if (size < 2)
        return 0;
    const mldsa::Parameters& set = mldsa::parameterSets[bytes[0] % std::size(mldsa::parameterSets)];
    const Samples& samples = Samples::of(set);
    static const ZVTBuffer ciphertext = kemKey().publicKey().encapsulate(samples.seed).ciphertext;
    const struct {
        void (*read)(const mldsa::Parameters&, Bytes);
        // Refers to the samples instead of copying them for each input. A temporary bound in the
        // braces below lives as long as the table.
        const ZVTBuffer& good;
    } decoders[] = {
        {readKEMKey, kemKey().publicKey().encoding()}, {readCiphertext, ciphertext},           {readSignature, samples.signature},
        {readKeyInfo, samples.publicKeyInfo},          {readKeyInfo, samples.expandedKeyInfo}, {readKeyInfo, samples.bothFormsInfo},
    };
    const auto& decoder = decoders[bytes[1] % std::size(decoders)];
    const Bytes rest(bytes + 2, static_cast<unsigned>(size - 2));
    // The same bytes serve twice, first as the encoding itself, then as changes. An input of just
    // two bytes thus decodes an empty value and then the unchanged valid one.
    decoder.read(set, rest);
    decoder.read(set, changed(decoder.good, rest));
    return 0;
}
