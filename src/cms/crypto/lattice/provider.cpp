// The functions that libcrypto expects of a provider; see provider-decoder(7), provider-keymgmt(7) and provider-signature(7).

#include "cms/crypto/lattice/provider.h"

#include <openssl/core_dispatch.h>
#include <openssl/core_names.h>
#include <openssl/core_object.h>
#include <openssl/objects.h>
#include <openssl/provider.h>

#include <algorithm>
#include <list>
#include <string>
#include <variant>

#include "cms/crypto/lattice/keyformats.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/utility.h"

namespace mldsa {
namespace {

// Exceptions must not pass through libcrypto's stack frames.
template <class Work>
int succeeds(Work work) noexcept {
    try {
        return work() ? 1 : 0;
    } catch (...) {
        return 0;
    }
}

template <class Function>
OSSL_DISPATCH entry(int id, Function* function) {
    return {id, reinterpret_cast<void (*)()>(function)};
}

// ---- Keys ----

struct Key {
    std::variant<PublicKey, PrivateKey> value;

    const PrivateKey* privateKey() const { return std::get_if<PrivateKey>(&value); }
    const PublicKey& publicKey() const { return privateKey() != nullptr ? privateKey()->publicKey() : *std::get_if<PublicKey>(&value); }
};

// libcrypto passes on the reference that decodeKey has delivered: the address of the pointer that owns the key.
Key* loadKey(std::unique_ptr<Key>* owner, std::size_t) {
    return owner->release();
}

void freeKey(Key* key) {
    std::default_delete<Key>()(key);
}

int hasParts(const Key* key, int selection) {
    return key != nullptr && ((selection & OSSL_KEYMGMT_SELECT_PRIVATE_KEY) == 0 || key->privateKey() != nullptr);
}

int keysMatch(const Key* a, const Key* b, int) {
    return ZVTASNCBuffer(a->publicKey().encoding()) == ZVTASNCBuffer(b->publicKey().encoding());
}

const OSSL_PARAM* listFigures(void*) {
    static const OSSL_PARAM figures[] = {OSSL_PARAM_int(OSSL_PKEY_PARAM_BITS, nullptr), OSSL_PARAM_int(OSSL_PKEY_PARAM_SECURITY_BITS, nullptr),
                                         OSSL_PARAM_int(OSSL_PKEY_PARAM_MAX_SIZE, nullptr), OSSL_PARAM_END};
    return figures;
}

int tellFigures(const Key* key, OSSL_PARAM questions[]) {
    const auto tell = [&](const char* name, unsigned value) {
        OSSL_PARAM* const question = OSSL_PARAM_locate(questions, name);
        return question == nullptr || OSSL_PARAM_set_uint(question, value) == 1;
    };
    const Parameters& set = key->publicKey().parameters();
    return tell(OSSL_PKEY_PARAM_BITS, 8 * set.publicKeyLength) && tell(OSSL_PKEY_PARAM_SECURITY_BITS, set.lambda) &&
           tell(OSSL_PKEY_PARAM_MAX_SIZE, set.signatureLength);
}

// ---- Decoders ----

// The context of the provider, and of each of its decoders.
struct Core {
    OSSL_FUNC_BIO_read_ex_fn* read = nullptr;
};

Core* newDecoder(Core* core) {
    return core;
}

void freeDecoder(Core*) {}

ZVTBuffer readInput(const Core& core, OSSL_CORE_BIO* input) {
    constexpr unsigned longestKey = 8192;  // with room for the attributes of a key file
    ZVTBuffer der = lattice::secretBytes(longestKey);
    std::size_t length = 0;
    core.read(input, der.getValue(), longestKey, &length);
    der.truncate(static_cast<unsigned>(length));
    return der;
}

// Finding no key is no failure: libcrypto then tries the next decoder.
template <auto readKey>
int decodeKey(Core* core, OSSL_CORE_BIO* input, int, OSSL_CALLBACK* deliver, void* receiver, OSSL_PASSPHRASE_CALLBACK*, void*) {
    return succeeds([&] {
        auto value = readKey(readInput(*core, input));
        if (!value)
            return true;
        auto key = std::make_unique<Key>(Key{std::move(*value)});
        int objectType = OSSL_OBJECT_PKEY;
        const OSSL_PARAM description[] = {
            OSSL_PARAM_construct_int(OSSL_OBJECT_PARAM_TYPE, &objectType),
            OSSL_PARAM_construct_utf8_string(OSSL_OBJECT_PARAM_DATA_TYPE, const_cast<char*>(key->publicKey().parameters().name), 0),
            OSSL_PARAM_construct_octet_string(OSSL_OBJECT_PARAM_REFERENCE, &key, sizeof key), OSSL_PARAM_construct_end()};
        return deliver(description, receiver) == 1;
    });
}

// ---- Signatures ----

struct Operation {
    const Key* key = nullptr;
};

Operation* newOperation(Core*, const char*) {
    return new (std::nothrow) Operation;
}

void freeOperation(Operation* operation) {
    std::default_delete<Operation>()(operation);
}

// ML-DSA signs the data itself, so a caller that specifies a digest wants a different signature.
int startOperation(Operation* operation, const char* digest, const Key* key, const OSSL_PARAM[]) {
    operation->key = key;
    return key != nullptr && (digest == nullptr || *digest == '\0');
}

ZVTASNCBuffer viewOf(const unsigned char* bytes, std::size_t length) {
    return {bytes, static_cast<unsigned>(cryptoLength(length))};
}

int signData(Operation* operation, unsigned char* out, std::size_t* outLength, std::size_t room, const unsigned char* data, std::size_t length) {
    return succeeds([&] {
        const PrivateKey* const key = operation->key->privateKey();
        *outLength = operation->key->publicKey().parameters().signatureLength;
        if (out == nullptr)
            return true;  // only the length was asked for
        if (key == nullptr || room < *outLength)
            return false;
        const ZVTBuffer signature = key->sign(viewOf(data, length), ZVTKRYUtility::generateRandomData(randomLength));
        std::ranges::copy(ZVTASNCBuffer(signature), out);
        return true;
    });
}

int verifyData(Operation* operation, const unsigned char* signature, std::size_t signatureLength, const unsigned char* data, std::size_t length) {
    return succeeds([&] { return operation->key->publicKey().verify(viewOf(data, length), viewOf(signature, signatureLength)); });
}

// ---- The provider ----

// libcrypto's tables end with an empty row.
template <class Row>
class Table {
public:
    Table(std::initializer_list<Row> rows = {}) : d_rows(rows) { d_rows.emplace_back(); }
    void add(const Row& row) { d_rows.insert(d_rows.end() - 1, row); }
    operator const Row*() const { return d_rows.data(); }

private:
    std::vector<Row> d_rows;
};

template <auto readKey>
Table<OSSL_DISPATCH> decoderFunctions() {
    return {entry(OSSL_FUNC_DECODER_NEWCTX, newDecoder), entry(OSSL_FUNC_DECODER_FREECTX, freeDecoder),
            entry(OSSL_FUNC_DECODER_DECODE, decodeKey<readKey>)};
}

// Registers the object identifier that an ML-DSA key and its signatures share, and returns the names by which libcrypto will request them. The
// identifier comes first, because libcrypto asks the application's engines for the first name, and none of them uses an identifier.
std::string introduce(const Parameters& set) {
    const std::string oid(set.oid);
    int number = OBJ_txt2nid(oid.c_str());
    if (number == NID_undef) {
        number = OBJ_create(oid.c_str(), set.name, set.name);
        if (number == NID_undef && OBJ_sn2nid(set.name) == NID_undef)  // the name was free, so memory ran out
            throw std::bad_alloc();
    }
    if (number != NID_undef && OBJ_find_sigid_algs(number, nullptr, nullptr) != 1 && OBJ_add_sigid(number, NID_undef, number) != 1)
        throw std::bad_alloc();
    const char* const knownName = number != NID_undef ? OBJ_nid2sn(number) : nullptr;  // null also if memory ran out while it was being registered
    return oid + ':' + set.name + ':' + (knownName != nullptr ? knownName : set.name);
}

const OSSL_ALGORITHM* findAlgorithms(Core*, int operation, int* mayNotBeKept);

// To libcrypto, each parameter set is an algorithm of its own. A key knows its set, so all three share the same functions.
struct Provider {
    const Table<OSSL_DISPATCH> functions = {entry(OSSL_FUNC_PROVIDER_QUERY_OPERATION, findAlgorithms)};
    const Table<OSSL_DISPATCH> keyFunctions = {
        entry(OSSL_FUNC_KEYMGMT_LOAD, loadKey),
        entry(OSSL_FUNC_KEYMGMT_FREE, freeKey),
        entry(OSSL_FUNC_KEYMGMT_HAS, hasParts),
        entry(OSSL_FUNC_KEYMGMT_MATCH, keysMatch),
        entry(OSSL_FUNC_KEYMGMT_GETTABLE_PARAMS, listFigures),
        entry(OSSL_FUNC_KEYMGMT_GET_PARAMS, tellFigures),
    };
    const Table<OSSL_DISPATCH> signatureFunctions = {
        entry(OSSL_FUNC_SIGNATURE_NEWCTX, newOperation),
        entry(OSSL_FUNC_SIGNATURE_FREECTX, freeOperation),
        entry(OSSL_FUNC_SIGNATURE_DIGEST_SIGN_INIT, startOperation),
        entry(OSSL_FUNC_SIGNATURE_DIGEST_SIGN, signData),
        entry(OSSL_FUNC_SIGNATURE_DIGEST_VERIFY_INIT, startOperation),
        entry(OSSL_FUNC_SIGNATURE_DIGEST_VERIFY, verifyData),
    };
    const Table<OSSL_DISPATCH> publicDecoder = decoderFunctions<readSubjectPublicKeyInfo>(), privateDecoder = decoderFunctions<readPrivateKeyInfo>();

    Core core;
    std::list<std::string> names;
    Table<OSSL_ALGORITHM> keys, signatures, decoders;

    Provider() {
        for (const Parameters& set : parameterSets) {
            const char* const name = names.emplace_back(introduce(set)).c_str();
            keys.add({name, "provider=zvt", keyFunctions, nullptr});
            signatures.add({name, "provider=zvt", signatureFunctions, nullptr});
            decoders.add({name, "provider=zvt,input=der,structure=SubjectPublicKeyInfo", publicDecoder, nullptr});
            decoders.add({name, "provider=zvt,input=der,structure=PrivateKeyInfo", privateDecoder, nullptr});
        }
    }

    static Provider& instance() {
        static Provider& provider = *new Provider;  // never destroyed, like the context that it serves
        return provider;
    }
};

const OSSL_ALGORITHM* findAlgorithms(Core*, int operation, int* mayNotBeKept) {
    *mayNotBeKept = 0;
    switch (operation) {
        case OSSL_OP_KEYMGMT:
            return Provider::instance().keys;
        case OSSL_OP_SIGNATURE:
            return Provider::instance().signatures;
        case OSSL_OP_DECODER:
            return Provider::instance().decoders;
        default:
            return nullptr;
    }
}

int startProvider(const OSSL_CORE_HANDLE*, const OSSL_DISPATCH* services, const OSSL_DISPATCH** functions, void** context) {
    Provider& provider = Provider::instance();
    for (; services->function_id != 0; ++services) {
        if (services->function_id == OSSL_FUNC_BIO_READ_EX)
            provider.core.read = OSSL_FUNC_BIO_read_ex(services);
    }
    *functions = provider.functions;
    *context = &provider.core;
    return provider.core.read != nullptr;
}

}  // namespace

void loadProvider(OSSL_LIB_CTX* library) {
    Provider::instance();  // created here, where an exception is allowed
    if (OSSL_PROVIDER_add_builtin(library, "zvt", startProvider) != 1 || OSSL_PROVIDER_load(library, "zvt") == nullptr)
        throw std::bad_alloc();
}

}  // namespace mldsa
