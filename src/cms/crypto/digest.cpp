// The providers of libcrypto 3.0 allocate memory for each new digest, and twice for each HMAC. Records and key derivations need thousands of them, so
// they use the plain hash functions, whose state is a struct.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "cms/crypto/digest.h"

#include <openssl/core_names.h>
#include <openssl/md5.h>
#include <openssl/params.h>
#include <openssl/sha.h>

#include <array>

#include "cms/base/memory.h"
#include "cms/crypto/libcrypto.h"

namespace {
using Engine = ZVTKRYDigestAlgorithm::Engine;

// Gives the C functions of one hash a common shape, fixed at compile time. The state must remain a
// plain struct, because PlainEngine saves and restores it by assignment and wipes it as raw bytes.
// The block length determines the padding of HMAC keys.
template <class S, auto initialise, auto absorb, auto finish, unsigned digestLength, unsigned blockLength>
struct Hash {
    using State = S;
    static constexpr unsigned length = digestLength, block = blockLength;
    static void start(S& state) { initialise(&state); }
    static void update(S& state, ZVTASNCBuffer data) { absorb(&state, data.getValue(), data.getLength()); }
    static void end(S& state, unsigned char* value) { finish(value, &state); }
};
using HashMD5 = Hash<MD5_CTX, MD5_Init, MD5_Update, MD5_Final, 16, 64>;
using HashSHA1 = Hash<SHA_CTX, SHA1_Init, SHA1_Update, SHA1_Final, 20, 64>;
using HashSHA256 = Hash<SHA256_CTX, SHA256_Init, SHA256_Update, SHA256_Final, 32, 64>;
using HashSHA384 = Hash<SHA512_CTX, SHA384_Init, SHA384_Update, SHA384_Final, 48, 128>;

// A digest has one initial state. An HMAC has two, which have absorbed the padded key: one for the message, and one for the message's digest.
template <class H>
class PlainEngine final : public Engine {
public:
    PlainEngine() {
        H::start(d_first);
        d_now = d_first;
    }
    explicit PlainEngine(ZVTASNCBuffer key) : d_keyed(true) {
        std::array<unsigned char, H::block> pad{};
        // A key longer than a block is replaced by its digest, and the rest of the pad stays zero.
        // With SHA-256, a key of 100 bytes becomes 32 bytes of digest and 32 zeros, while one of
        // 64 bytes is used as it is. d_now is only scratch space here.
        if (key.getLength() > H::block) {
            H::start(d_now);
            H::update(d_now, key);
            H::end(d_now, pad.data());
        } else {
            std::copy(key.begin(), key.end(), pad.begin());
        }
        absorbPad(d_first, pad, 0x36);
        // absorbPad changes the pad itself, so this mask removes the 0x36 of the first call and
        // applies 0x5c. A key byte 0x01 is 0x37 after the first call and 0x37 ^ 0x6a = 0x5d after
        // this one, which equals 0x01 ^ 0x5c. The two calls must keep their order.
        absorbPad(d_second, pad, 0x36 ^ 0x5c);
        zvt_memset(pad.data(), 0, pad.size());
        d_now = d_first;
    }
    ~PlainEngine() override {
        // The keyed states are as secret as the key, since they are enough to compute HMACs
        // without it.
        for (typename H::State* state : {&d_first, &d_second, &d_now})
            zvt_memset(state, 0, sizeof *state);
    }
    unsigned length() const override { return H::length; }
    // Copying the saved state spares an HMAC from hashing its padded key again for each message.
    void start() override { d_now = d_first; }
    void absorb(ZVTASNCBuffer data) override { H::update(d_now, data); }
    void finish(unsigned char* value) override {
        H::end(d_now, value);
        // For an HMAC, `value` first holds the digest of the message, which the second state
        // absorbs before the final result overwrites it. The caller's buffer thus doubles as
        // scratch space.
        if (d_keyed) {
            d_now = d_second;
            H::update(d_now, ZVTASNCBuffer(value, H::length));
            H::end(d_now, value);
        }
        d_now = d_first;
    }

private:
    typename H::State d_first{}, d_second{}, d_now{};
    bool d_keyed = false;

    static void absorbPad(typename H::State& state, std::array<unsigned char, H::block>& pad, unsigned char mask) {
        for (unsigned char& byte : pad)
            byte ^= mask;
        H::start(state);
        H::update(state, ZVTASNCBuffer(pad.data(), H::block));
    }
};

class ProviderDigest final : public Engine {
public:
    explicit ProviderDigest(const EVP_MD* digest) : d_digest(digest), d_context(EVP_MD_CTX_new()) { start(); }
    unsigned length() const override { return static_cast<unsigned>(EVP_MD_get_size(d_digest)); }
    void start() override {
        checkCrypto<ZVTKRYException>(EVP_DigestInit_ex2(d_context.get(), d_digest, nullptr) == 1, ZVTError::cryptoFailed, "Digest");
    }
    void absorb(ZVTASNCBuffer data) override {
        checkCrypto<ZVTKRYException>(EVP_DigestUpdate(d_context.get(), data.getValue(), data.getLength()) == 1, ZVTError::cryptoFailed, "Digest");
    }
    void finish(unsigned char* value) override {
        checkCrypto<ZVTKRYException>(EVP_DigestFinal_ex(d_context.get(), value, nullptr) == 1, ZVTError::cryptoFailed, "Digest");
        // libcrypto accepts no more data after the final call until the context is initialised
        // again.
        start();
    }

private:
    const EVP_MD* d_digest;
    ZVTHandle<EVP_MD_CTX> d_context;
};

class ProviderHMAC final : public Engine {
public:
    ProviderHMAC(const EVP_MD* digest, ZVTASNCBuffer key, bool fips) : d_length(static_cast<unsigned>(EVP_MD_get_size(digest))) {
        // The context keeps its own reference to the fetched algorithm, so `mac` may be released
        // at the end of the constructor.
        ZVTOwned<EVP_MAC, EVP_MAC_free> mac(EVP_MAC_fetch(cryptoLibrary(fips), "HMAC", providerQuery(fips)));
        d_context.reset(mac ? EVP_MAC_CTX_new(mac.get()) : nullptr);
        char* name = const_cast<char*>(EVP_MD_get0_name(digest));
        // A length of 0 makes libcrypto measure the name itself. It only reads the name, so the
        // cast above is harmless.
        OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, name, 0), OSSL_PARAM_construct_end()};
        // A null key would mean "the same key as before", so even an empty key needs an address.
        const unsigned char none = 0;
        checkCrypto<ZVTKRYException>(
            d_context && EVP_MAC_init(d_context.get(), key.empty() ? &none : key.getValue(), key.getLength(), parameters) == 1,
            ZVTError::cryptoFailed, "HMAC");
    }
    unsigned length() const override { return d_length; }
    // Here the null key is intended: it restarts the computation with the key given in the
    // constructor.
    void start() override { checkCrypto<ZVTKRYException>(EVP_MAC_init(d_context.get(), nullptr, 0, nullptr) == 1, ZVTError::cryptoFailed, "HMAC"); }
    void absorb(ZVTASNCBuffer data) override {
        checkCrypto<ZVTKRYException>(EVP_MAC_update(d_context.get(), data.getValue(), data.getLength()) == 1, ZVTError::cryptoFailed, "HMAC");
    }
    void finish(unsigned char* value) override {
        std::size_t written = 0;
        checkCrypto<ZVTKRYException>(EVP_MAC_final(d_context.get(), value, &written, d_length) == 1, ZVTError::cryptoFailed, "HMAC");
        start();
    }

private:
    ZVTOwned<EVP_MAC_CTX, EVP_MAC_CTX_free> d_context;
    unsigned d_length;
};

// Collects the data, so that a session of the device is needed only for a moment, and libcrypto can still take over at the end.
class DeviceDigest final : public Engine {
public:
    // `spare` must not be null, because even length() relies on it.
    DeviceDigest(int hash, std::shared_ptr<const ZVTKRYAccelerator> device, std::unique_ptr<Engine> spare)
        : d_hash(hash), d_device(std::move(device)), d_spare(std::move(spare)) {
        d_data.setSensitiveData();
    }
    unsigned length() const override { return d_spare->length(); }
    void start() override { d_data.clear(); }
    void absorb(ZVTASNCBuffer data) override { d_data.append(data); }
    void finish(unsigned char* value) override {
        if (!d_device->digest(d_hash, d_data, {value, length()})) {
            // The spare engine has absorbed nothing until now, and its finish returns it to the
            // initial state. It therefore sees exactly the data of this one value, however often
            // the device refuses.
            d_spare->absorb(d_data);
            d_spare->finish(value);
        }
        start();
    }

private:
    int d_hash;
    std::shared_ptr<const ZVTKRYAccelerator> d_device;
    std::unique_ptr<Engine> d_spare;
    ZVTBuffer d_data;
};

// Calls `use` with the Hash of that number, if there is one.
template <class Use>
void withPlainHash(int hash, Use use) {
    // For a number without a case, `use` is not called and nothing is reported. What the caller
    // set beforehand then stands: a null engine, a length of 0, or a value that is left unwritten.
    // The Hash object passed is empty and only carries its type.
    switch (hash) {
        case 1:
            return use(HashMD5());
        case 2:
            return use(HashSHA1());
        case 4:
            return use(HashSHA256());
        case 5:
            return use(HashSHA384());
    }
}

// Without a key argument this selects the digest constructor of PlainEngine, and with one the HMAC
// constructor. An empty key still makes an HMAC.
template <class... Key>
std::unique_ptr<Engine> plainEngine(int hash, Key... key) {
    std::unique_ptr<Engine> engine;
    withPlainHash(hash, [&]<class H>(H) { engine = std::make_unique<PlainEngine<H>>(key...); });
    return engine;
}

template <class... Key>
void plainValue(int hash, Engine::Parts parts, unsigned char* value, Key... key) {
    withPlainHash(hash, [&]<class H>(H) {
        // The engine lives on the stack, so a single value costs no heap allocation, and its
        // destructor wipes the states. The parts are absorbed in order, as if they were one piece
        // of data.
        PlainEngine<H> engine(key...);
        for (const ZVTASNCBuffer part : parts)
            engine.absorb(part);
        engine.finish(value);
    });
}

std::unique_ptr<Engine> softwareDigest(int hash, bool fips) {
    if (!fips)
        return plainEngine(hash);
    const EVP_MD* digest = ownDigest(hash, true);
    return digest != nullptr ? std::make_unique<ProviderDigest>(digest) : nullptr;
}
}  // namespace

std::unique_ptr<Engine> Engine::digest(int hash, bool fips, const std::shared_ptr<const ZVTKRYAccelerator>& device) {
    std::unique_ptr<Engine> engine = softwareDigest(hash, fips);
    // The device is used only where a software engine exists, since DeviceDigest needs it as its
    // spare. A null result means that the hash is not available.
    if (engine && device && device->takesDigest(hash))
        return std::make_unique<DeviceDigest>(hash, device, std::move(engine));
    return engine;
}

// Returns null if the hash is not available, as digest does, but never involves a device.
std::unique_ptr<Engine> Engine::hmac(int hash, ZVTASNCBuffer key, bool fips) {
    if (!fips)
        return plainEngine(hash, key);
    const EVP_MD* digest = fetchedDigest(hash, true);
    return digest != nullptr ? std::make_unique<ProviderHMAC>(digest, key, true) : nullptr;
}

// Returns 0 for a hash that has no plain implementation, so callers can use it as a test before
// plainDigest or plainHMAC.
unsigned Engine::plainLength(int hash) {
    unsigned length = 0;
    withPlainHash(hash, [&]<class H>(H) { length = H::length; });
    return length;
}

void Engine::plainDigest(int hash, ZVTASNCBuffer data, unsigned char* value) {
    plainValue(hash, {data}, value);
}

// `value` needs room for plainLength(hash) bytes. It stays untouched if that length is 0.
void Engine::plainHMAC(int hash, ZVTASNCBuffer key, Parts parts, unsigned char* value) {
    plainValue(hash, parts, value, key);
}

// The engine must not be null, although Engine::digest and Engine::hmac can return null, so their
// result has to be checked before it gets here. The length is read from d_engine, which must stay
// declared before d_length.
ZVTKRYDigestAlgorithm::ZVTKRYDigestAlgorithm(std::unique_ptr<Engine> engine) : d_engine(std::move(engine)), d_length(d_engine->length()) {}
ZVTKRYDigestAlgorithm::~ZVTKRYDigestAlgorithm() = default;

void ZVTKRYDigestAlgorithm::init() {
    d_engine->start();
}
void ZVTKRYDigestAlgorithm::update(ZVTASNCBuffer data) {
    // Empty data would not change the result, and skipping it means that no engine is handed its
    // address, which might be null.
    if (!data.empty())
        d_engine->absorb(data);
}
void ZVTKRYDigestAlgorithm::finish(unsigned char* value) {
    d_engine->finish(value);
}
ZVTBuffer ZVTKRYDigestAlgorithm::finish() {
    ZVTBuffer value;
    value.resize(d_length);
    finish(value.getValue());
    return value;
}
ZVTBuffer ZVTKRYDigestAlgorithm::process(ZVTASNCBuffer data) {
    // Data from earlier update calls is dropped here, so the result covers only `data`.
    init();
    update(data);
    return finish();
}
