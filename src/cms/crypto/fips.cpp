/*
 * Sets up a separate libcrypto context for the FIPS provider, once per process, and derives keys
 * with it. loadFipsProvider first configures and loads the module in a working context, then
 * builds the context that callers get, whose providers relay to the first. After that,
 * cryptoLibrary(true) returns this context, and the HKDF and PRF functions fetch their algorithms
 * from it. They throw if the provider has not been loaded.
 */
#include "cms/crypto/fips.h"

#include <openssl/conf.h>
#include <openssl/core_names.h>
#include <openssl/kdf.h>
#include <openssl/provider.h>

#include <atomic>
#include <mutex>
#include <string>

#include "cms/base/relay.h"
#include "cms/base/seeds.h"
#include "cms/base/wholelibrary.h"
#include "cms/crypto/libcrypto.h"

namespace {

// Both are written once, under the lock of loadFipsProvider, and read without it. The module is
// stored before the library, so whoever sees a library also finds the module.
std::atomic<OSSL_LIB_CTX*> fipsLibrary{nullptr};
std::atomic<OSSL_PROVIDER*> fipsModule{nullptr};

// Applies only the module's own section of the system's configuration: its checksum, and the checks chosen at its installation.
bool configureFipsModule(OSSL_LIB_CTX* library, const std::string& file) {
    // The included file supplies the section fips_sect. Since it ends inside a section of its own,
    // [default] must be opened again before the entry that leads to the provider.
    const std::string text = ".include " + file +
                             "\n[default]\nzvt = zvt_modules\n"
                             "[zvt_modules]\nproviders = zvt_providers\n"
                             "[zvt_providers]\nfips = fips_sect\n";
    // The BIO reads from `text` without copying it, so the string must outlive it.
    const ZVTOwned<BIO, BIO_free> source(BIO_new_mem_buf(text.data(), cryptoLength(text.size())));
    const ZVTOwned<CONF, NCONF_free> settings(NCONF_new_ex(library, nullptr));
    long badLine = 0;
    return source && settings && NCONF_load_bio(settings.get(), source.get(), &badLine) == 1 && CONF_modules_load(settings.get(), "zvt", 0) == 1;
}

constexpr char fipsRelay[] = "zvt-fips", baseRelay[] = "zvt-base";

// The oldest error in libcrypto's queue tells the cause, unless it is one that the application has left there.
ZVTString describeFailure(const std::string& file, bool isFirstErrorOurs) {
    const ZVTString what = "The FIPS provider, set up by " + file + ", cannot be used";
    const char* details = "";
    int flags = 0;
    // Peeking leaves the queue as it is. `details` is text only if the flag ERR_TXT_STRING is set.
    const unsigned long error = isFirstErrorOurs ? ERR_peek_error_all(nullptr, nullptr, nullptr, &details, &flags) : 0;
    if (error == 0)
        return libcryptoError(what.c_str());
    char reason[256];
    ERR_error_string_n(error, reason, sizeof reason);
    return what + ": " + reason + ", " + ((flags & ERR_TXT_STRING) != 0 ? details : "");
}

// The base provider encodes and decodes keys. It computes nothing, so it may be used in FIPS mode.
OSSL_LIB_CTX* makeFipsLibrary() {
    // Must be read before the first call that can fail; afterwards, errors of our own could be
    // taken for the application's.
    const bool isQueueEmpty = ERR_peek_error() == 0;
    ZVTErrorQueueGuard guard;
    const std::string file = std::string(OPENSSL_info(OPENSSL_INFO_CONFIG_DIR)) + "/fipsmodule.cnf";
    ZVTOwnedLibrary working(checkAllocated(OSSL_LIB_CTX_new()), OSSL_LIB_CTX_free);
    // The configuration must come before the load, because the module compares itself with the
    // checksum given there.
    OSSL_PROVIDER* const fips = configureFipsModule(working.get(), file) ? OSSL_PROVIDER_load(working.get(), "fips") : nullptr;
    OSSL_PROVIDER* const base = fips != nullptr ? OSSL_PROVIDER_load(working.get(), "base") : nullptr;
    // A failed configuration or a failed load of the first provider also leaves `base` null, so
    // this one test covers all three steps. The working context is then freed by its owner.
    if (base == nullptr)
        throwError<ZVTKRYException>(ZVTError::notSupported, describeFailure(file, isQueueEmpty));
    const auto *const ofFips = new ZVTOffer(fips), *const ofBase = new ZVTOffer(base);
    ZVTOwnedLibrary library = makeWholeLibrary(kindsInUse, [&](OSSL_LIB_CTX* fresh) {
        if (!ZVTRelay<fipsRelay>::load(fresh, ofFips) || !ZVTRelay<baseRelay>::load(fresh, ofBase))
            throw std::bad_alloc();
    });
    zvtKeepSeeded(library.get());
    fipsModule = fips;
    working.release();  // the new context relays to its providers, so both are never freed
    return library.release();
}

// The parameter holds only the address, so the bytes must live until the derivation is done. The
// cast is needed because OSSL_PARAM has no const pointer; the derivation only reads them.
OSSL_PARAM octetsParameter(const char* name, ZVTASNCBuffer bytes) {
    static unsigned char none;  // even empty values need an address
    return OSSL_PARAM_construct_octet_string(name, bytes.empty() ? &none : const_cast<unsigned char*>(bytes.getValue()), bytes.getLength());
}

OSSL_PARAM hashParameter(const char* hash) {
    // A size of 0 makes libcrypto measure the string itself.
    return OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, const_cast<char*>(hash), 0);
}

void deriveWith(const char* name, const OSSL_PARAM* parameters, std::span<unsigned char> out) {
    ZVTErrorQueueGuard guard;
    const ZVTOwned<EVP_KDF, EVP_KDF_free> function(EVP_KDF_fetch(cryptoLibrary(true), name, providerQuery(true)));
    const ZVTOwned<EVP_KDF_CTX, EVP_KDF_CTX_free> context(function ? EVP_KDF_CTX_new(function.get()) : nullptr);
    // An empty output needs no derivation, but the function must still be available. The name also
    // serves as the text of the error.
    checkCrypto<ZVTKRYException>(context && (out.empty() || EVP_KDF_derive(context.get(), out.data(), out.size(), parameters) == 1),
                                 ZVTError::cryptoFailed, name);
}

ZVTBuffer deriveWithHKDF(int mode, const char* hash, ZVTASNCBuffer secret, OSSL_PARAM saltOrInfo, unsigned length) {
    // The secret is the input keying material when extracting and the pseudorandom key when
    // expanding; both go into the same parameter. When extracting, `length` must be that of the
    // hash, such as 32 for SHA-256.
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_int(OSSL_KDF_PARAM_MODE, &mode), hashParameter(hash),
                                     octetsParameter(OSSL_KDF_PARAM_KEY, secret), saltOrInfo, OSSL_PARAM_construct_end()};
    ZVTBuffer derived;
    // Marked before the secret is written into it.
    derived.setSensitiveData();
    derived.resize(length);
    deriveWith(OSSL_KDF_NAME_HKDF, parameters, derived.span());
    return derived;
}

}  // namespace

void loadFipsProvider() {
    static std::mutex oneAtATime;
    const std::lock_guard lock(oneAtATime);
    // A second thread waits for the lock and then finds the provider loaded. If loading throws,
    // the pointer stays null, which is why a later call can try again.
    if (!isFipsProviderLoaded())
        fipsLibrary = makeFipsLibrary();
}

bool isFipsProviderLoaded() {
    return fipsLibrary != nullptr;
}

bool isFipsSwitchOn(const char* name) {
    ZVTErrorQueueGuard guard;
    unsigned int isOn = 0;  // stays 0 if the module is older than the check
    OSSL_PARAM parameters[] = {OSSL_PARAM_construct_uint(name, &isOn), OSSL_PARAM_construct_end()};
    return OSSL_PROVIDER_get_params(fipsModule, parameters) == 1 && isOn != 0;
}

OSSL_LIB_CTX* cryptoLibrary(bool fips) {
    if (!fips)
        return cryptoLibrary();
    if (!isFipsProviderLoaded())  // null would mean the application's context
        throwError<ZVTKRYException>(ZVTError::notSupported, "The FIPS provider is not loaded");
    return fipsLibrary;
}

ZVTBuffer fipsExtractHKDF(const char* hash, ZVTASNCBuffer salt, ZVTASNCBuffer secret, unsigned hashLength) {
    return deriveWithHKDF(EVP_KDF_HKDF_MODE_EXTRACT_ONLY, hash, secret, octetsParameter(OSSL_KDF_PARAM_SALT, salt), hashLength);
}

ZVTBuffer fipsExpandHKDF(const char* hash, ZVTASNCBuffer secret, ZVTASNCBuffer info, unsigned length) {
    return deriveWithHKDF(EVP_KDF_HKDF_MODE_EXPAND_ONLY, hash, secret, octetsParameter(OSSL_KDF_PARAM_INFO, info), length);
}

void fipsComputePRF(const char* hash, ZVTASNCBuffer secret, std::initializer_list<ZVTASNCBuffer> seeds, std::span<unsigned char> out) {
    ZVTBuffer seed;
    // The provider gets one joined seed. A label of 13 bytes and two random values of 32 bytes
    // become 77 bytes, in the order given.
    for (const ZVTASNCBuffer part : seeds)
        seed.append(part);
    const OSSL_PARAM parameters[] = {hashParameter(hash), octetsParameter(OSSL_KDF_PARAM_SECRET, secret), octetsParameter(OSSL_KDF_PARAM_SEED, seed),
                                     OSSL_PARAM_construct_end()};
    deriveWith(OSSL_KDF_NAME_TLS1_PRF, parameters, out);
}
