/*
 * Checks, stores and returns lists of signature algorithms and schemes. All list classes share the
 * code of ZVTSigAlgList and differ in the SignatureCatalogue they are constructed with, which sets
 * the accepted names, the initial codes and the rules for a valid list. Names are checked against
 * it and stored as codes in order of preference; readers get a copy of the codes taken under the
 * lock and turn it into names, pairs or fields. The static functions use only the constant tables
 * and need no lock.
 */
#include "catalogue/signatures.h"

#include "catalogue/tables.h"
#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "codec/numbers.h"
#include "zvtssl.h"

// Both tables are sorted by name, because lists of all accepted names are returned that way.

// TLS 1.2: a code is hash * 256 + signature.
static constexpr NamedCode algorithms[] = {
    {"ZVT_TLS_SIGALG_DSA_WITH_SHA1", SignatureScheme::dsaSha1},
    {"ZVT_TLS_SIGALG_ECDSA_WITH_SHA1", SignatureScheme::ecdsaSha1},
    {"ZVT_TLS_SIGALG_ECDSA_WITH_SHA224", SignatureScheme::ecdsaSha224},
    {"ZVT_TLS_SIGALG_ECDSA_WITH_SHA256", SignatureScheme::ecdsaP256Sha256},
    {"ZVT_TLS_SIGALG_ECDSA_WITH_SHA384", SignatureScheme::ecdsaP384Sha384},
    {"ZVT_TLS_SIGALG_ECDSA_WITH_SHA512", SignatureScheme::ecdsaP521Sha512},
    {"ZVT_TLS_SIGALG_RSA_WITH_MD5", SignatureScheme::rsaPkcs1Md5},
    {"ZVT_TLS_SIGALG_RSA_WITH_SHA1", SignatureScheme::rsaPkcs1Sha1},
    {"ZVT_TLS_SIGALG_RSA_WITH_SHA224", SignatureScheme::rsaPkcs1Sha224},
    {"ZVT_TLS_SIGALG_RSA_WITH_SHA256", SignatureScheme::rsaPkcs1Sha256},
    {"ZVT_TLS_SIGALG_RSA_WITH_SHA384", SignatureScheme::rsaPkcs1Sha384},
    {"ZVT_TLS_SIGALG_RSA_WITH_SHA512", SignatureScheme::rsaPkcs1Sha512},
};

// TLS 1.3. The last two stand outside that order: they have names, but no list accepts them.
static constexpr NamedCode schemes[] = {
    {"ZVT_TLS_SIG_SCHEME_ECDSA_SECP256R1_SHA256", SignatureScheme::ecdsaP256Sha256},
    {"ZVT_TLS_SIG_SCHEME_ECDSA_SECP384R1_SHA384", SignatureScheme::ecdsaP384Sha384},
    {"ZVT_TLS_SIG_SCHEME_ECDSA_SECP521R1_SHA512", SignatureScheme::ecdsaP521Sha512},
    {"ZVT_TLS_SIG_SCHEME_ECDSA_SHA1", SignatureScheme::ecdsaSha1},
    {"ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA1", SignatureScheme::rsaPkcs1Sha1},
    {"ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA256", SignatureScheme::rsaPkcs1Sha256},
    {"ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA384", SignatureScheme::rsaPkcs1Sha384},
    {"ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA512", SignatureScheme::rsaPkcs1Sha512},
    {"ZVT_TLS_SIG_SCHEME_RSA_PSS_PSS_SHA256", SignatureScheme::rsaPssPssSha256},
    {"ZVT_TLS_SIG_SCHEME_RSA_PSS_PSS_SHA384", SignatureScheme::rsaPssPssSha384},
    {"ZVT_TLS_SIG_SCHEME_RSA_PSS_PSS_SHA512", SignatureScheme::rsaPssPssSha512},
    {"ZVT_TLS_SIG_SCHEME_RSA_PSS_RSAE_SHA256", SignatureScheme::rsaPssRsaeSha256},
    {"ZVT_TLS_SIG_SCHEME_RSA_PSS_RSAE_SHA384", SignatureScheme::rsaPssRsaeSha384},
    {"ZVT_TLS_SIG_SCHEME_RSA_PSS_RSAE_SHA512", SignatureScheme::rsaPssRsaeSha512},
    {"ZVT_TLS_SIG_SCHEME_ED25519", SignatureScheme::ed25519},
    {"ZVT_TLS_SIG_SCHEME_ED448", SignatureScheme::ed448},
};
// Cuts off the two Ed schemes at the end of the table. A new scheme that lists should accept must
// go into the sorted part before them, and this number must grow with it.
static constexpr auto allowedSchemes = std::span(schemes).first(14);

// In order of preference. The last one is RSA with MD5.
static constexpr std::uint32_t defaultAlgorithms[] = {
    SignatureScheme::rsaPkcs1Sha224, SignatureScheme::rsaPkcs1Sha256,  SignatureScheme::rsaPkcs1Sha384,  SignatureScheme::rsaPkcs1Sha512,
    SignatureScheme::ecdsaSha224,    SignatureScheme::ecdsaP256Sha256, SignatureScheme::ecdsaP384Sha384, SignatureScheme::ecdsaP521Sha512,
    SignatureScheme::ecdsaSha1,      SignatureScheme::rsaPkcs1Sha1,    SignatureScheme::dsaSha1,         SignatureScheme::rsaPkcs1Md5};
// Leaves out only the twelfth entry, so RSA with MD5 must stay last in the array above.
static constexpr auto secureAlgorithms = std::span(defaultAlgorithms).first(11);

// In order of preference. These are the accepted schemes without the two that use SHA-1, which an
// application has to configure by name.
static constexpr std::uint32_t defaultSchemes[] = {
    SignatureScheme::rsaPkcs1Sha256,   SignatureScheme::rsaPkcs1Sha384,  SignatureScheme::rsaPkcs1Sha512,   SignatureScheme::ecdsaP256Sha256,
    SignatureScheme::ecdsaP384Sha384,  SignatureScheme::ecdsaP521Sha512, SignatureScheme::rsaPssRsaeSha256, SignatureScheme::rsaPssRsaeSha384,
    SignatureScheme::rsaPssRsaeSha512, SignatureScheme::rsaPssPssSha256, SignatureScheme::rsaPssPssSha384,  SignatureScheme::rsaPssPssSha512};

// TLS 1.3 does not sign handshakes with PKCS #1, so a list without any of these schemes is refused.
static constexpr std::uint32_t handshakeSchemes[] = {
    SignatureScheme::ecdsaP256Sha256,  SignatureScheme::ecdsaP384Sha384, SignatureScheme::ecdsaP521Sha512, SignatureScheme::ecdsaSha1,
    SignatureScheme::rsaPssPssSha256,  SignatureScheme::rsaPssPssSha384, SignatureScheme::rsaPssPssSha512, SignatureScheme::rsaPssRsaeSha256,
    SignatureScheme::rsaPssRsaeSha384, SignatureScheme::rsaPssRsaeSha512};

// What distinguishes one kind of list from another. Lists keep a reference to their record, so a
// record must outlive them; the ones below are static for that reason.
struct SignatureCatalogue {
    // Its order is also the order in which `setAllowed` returns the names.
    std::span<const NamedCode> allowed;
    // Copied into a new list without a check against the other fields.
    std::span<const std::uint32_t> atStart;
    std::span<const std::uint32_t> mustHave;  // a list needs one of these; empty: no such rule
    // Applies to lists that are set by name. `clear` empties a list of any kind.
    bool mayBeEmpty;
};

// Starts empty, yet refuses an empty list of names; only `clear` brings it back to the initial
// state.
static constexpr SignatureCatalogue algorithmList{algorithms, {}, {}, false};
// The only kind with a mandatory choice: a list with just RSA_PKCS1_SHA256 is refused here, but
// accepted by the two certificate kinds below.
static constexpr SignatureCatalogue schemeList{allowedSchemes, defaultSchemes, handshakeSchemes, false};
static constexpr SignatureCatalogue certificateSchemeList{allowedSchemes, {}, {}, true};
static constexpr SignatureCatalogue certificateAllowedList{allowedSchemes, defaultSchemes, {}, false};

ZVTSigAlgList::ZVTSigAlgList() : ZVTSigAlgList(algorithmList) {}
ZVTTLSV13SignatureSchemeList::ZVTTLSV13SignatureSchemeList() : ZVTSigAlgList(schemeList) {}
ZVTTLSV13SignatureSchemeCertificateList::ZVTTLSV13SignatureSchemeCertificateList() : ZVTTLSV13SignatureSchemeList(certificateSchemeList) {}
ZVTTLSV13SignatureSchemeCertificateAllowedList::ZVTTLSV13SignatureSchemeCertificateAllowedList()
    : ZVTTLSV13SignatureSchemeList(certificateAllowedList) {}

// The public constructors all end here, each with its own record. No lock is needed, as no other
// thread can know the object yet.
ZVTSigAlgList::ZVTSigAlgList(const SignatureCatalogue& catalogue)
    : d_catalogue(catalogue), d_codes(catalogue.atStart.begin(), catalogue.atStart.end()) {}

bool ZVTSigAlgList::isValid(const SigAlgNameList& list) const {
    // Must come first, because `isSelectionOf` refuses an empty list whatever the catalogue says.
    if (list.empty())
        return d_catalogue.mayBeEmpty;
    if (!isSelectionOf(namesOf(d_catalogue.allowed), list))
        return false;
    // Each name is known at this point, so the codes contain no noCode. The search below then
    // looks for any code that is also in `mustHave`; one is enough, at any position.
    const std::vector<std::uint32_t> codes = codesOf(d_catalogue.allowed, list);
    return d_catalogue.mustHave.empty() || std::ranges::find_first_of(codes, d_catalogue.mustHave) != codes.end();
}

// Traces names that are unknown or repeated.
static void tellRefusedNames(std::ostream& out, SigAlgNameList list, std::span<const NamedCode> allowed) {
    // If only the `mustHave` rule is broken, nothing follows "difference:", since each name is
    // known and occurs once.
    out << (list.empty() ? "empty" : "difference:");
    // Sorting puts equal names next to each other, so a comparison with the previous one finds
    // repetitions. `list` is a copy, and the caller's order of preference is not disturbed.
    std::sort(list.begin(), list.end());
    for (auto name = list.begin(); name != list.end(); ++name)
        if (codeOf(allowed, *name) == noCode || (name != list.begin() && *name == name[-1]))
            out << std::string_view(*name) << ',';
}

void ZVTSigAlgList::setSigAlgString(const SigAlgNameList& list) {
    if (!isValid(list)) {
        traceMessage([&](std::ostream& out) { tellRefusedNames(out, list, d_catalogue.allowed); });
        throwError(ZVT_INVALID_PARAMETER);
    }
    // Converted before locking, so that other threads wait only for the move. A refused list has
    // already thrown, and the old codes are still in place.
    std::vector<std::uint32_t> codes = codesOf(d_catalogue.allowed, list);
    std::scoped_lock lock(d_mutex);
    d_codes = std::move(codes);
}

void ZVTSigAlgList::clear() {
    std::scoped_lock lock(d_mutex);
    d_codes.clear();
}

ZVTString ZVTSigAlgList::getAPIBuffer() const {
    // `d_codes` holds only codes of the allowed table, so no name is missing from the text.
    return write(namesOf(d_catalogue.allowed, getCodes()));
}

std::vector<std::uint32_t> ZVTSigAlgList::getCodes() const {
    // The copy lets callers go through the codes without the lock while another thread replaces
    // the list.
    std::scoped_lock lock(d_mutex);
    return d_codes;
}

// Splits each code into its high and low byte: 0x0403 becomes the pair (4, 3). Earlier contents of
// `values` are dropped.
static void assignPairs(ZVTSigAlgList::Values& values, std::span<const std::uint32_t> codes) {
    values.clear();
    for (std::uint32_t code : codes)
        values.emplace_back(code >> 8, code & 0xFF);
}

void ZVTSigAlgList::getSigAlgListValues(Values& values) const {
    assignPairs(values, getCodes());
}
void ZVTSigAlgList::getDefaultSigAlgListValues(Values& values) {
    assignPairs(values, defaultAlgorithms);
}
void ZVTSigAlgList::getSecureSigAlgListValues(Values& values) {
    assignPairs(values, secureAlgorithms);
}
SigAlgNameList ZVTSigAlgList::getSecureDefault() {
    // The names come in order of preference, not sorted, and form a list that `setSigAlgString` of
    // a ZVTSigAlgList accepts.
    return namesOf(algorithms, secureAlgorithms);
}

void ZVTSigAlgList::setAllowed(SigAlgNameList& list) {
    list = namesOf(algorithms);
}
// Hides the function of the same name in the base class. Both are static, so the class named in
// the call decides which table is used.
void ZVTTLSV13SignatureSchemeList::setAllowed(SigAlgNameList& list) {
    list = namesOf(allowedSchemes);
}

ZVTConstString ZVTTLSV13SignatureSchemeList::getAPIBuffer(std::uint32_t signatureScheme) {
    // Searches the whole table, not `allowedSchemes`, so the Ed schemes are named here too
    // although no list accepts them.
    const std::string_view name = nameOf(schemes, signatureScheme);
    return ZVTConstString::ofStatic(name.empty() ? "NONE" : name);
}
