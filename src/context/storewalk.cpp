// Takes from the key store what an environment needs: own keys, trusted certificates, and the parameters of some key exchanges.

#include "certificate/agents.h"
#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/memory.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "cms/token/token.h"
#include "context/steps.h"
#include "state/environment/algorithms.h"
#include "state/environment/chains.h"
#include "state/environment/keys.h"
#include "state/validation.h"

namespace {

using namespace ZVTASNUtility;

void traceItem(const char* what, const ZVTStoreItem& item) {
    traceMessage([&](std::ostream& out) { out << what << item.label; });
    traceMessage([&](std::ostream& out) { out << "Subject = " << getRFC2253String(item.certificate.subject()); });
}

// Decides between trust point and intermediate for both the store and the token. The signature
// check uses the context's own algorithm factory.
bool isRoot(const ZVTContext& context, const ZVTASNx509Certificate& certificate) {
    return zvtTryTwice([&] { return ZVTKRYUtility::isSelfSigned(certificate, &context.algorithmFactory); });
}

// Called for certificates that come without a private key, so a match with the configured key
// label means that the wanted key is missing. An empty setting matches nothing, not even an item
// without a label.
void traceMissingKey(const EnvironmentHandle& environment, const ZVTString& label) {
    if (!label.empty() && label == environment.connectionSettings.keyLabel)
        traceMessage([&](std::ostream& out) { out << "ERROR:ZVT_KEYRING_LABEL:\"" << label << "\": has no private key for SSL"; });
}

// In a CertificateRequest, the list and its length may take 65535 bytes. Names that do not fit are omitted.
void nameAuthority(ZVTContext& context, const ZVTBuffer& name) {
    // 65535 less the 2 bytes of the list's own length.
    constexpr std::size_t longestList = 65533;
    const unsigned length = name.getLength();
    // Each name costs 2 bytes more than its encoding. With 65400 bytes in the list, a name of 131
    // bytes just fits, and one of 132 is left out. A shorter name may still be added later.
    if (std::size_t{context.caNameList.getLength()} + 2 + length > longestList)
        return;
    // High byte first: a length of 300 is written as 1, 44. The check above keeps the length
    // within 16 bits, so the casts lose nothing.
    context.caNameList.append(static_cast<unsigned char>(length >> 8));
    context.caNameList.append(static_cast<unsigned char>(length));
    context.caNameList.append(name);
}

// A single pass over one store. Parameters go into the environment's algorithm settings, keys into
// the context, and certificates into d_found, which run() moves out at the end. So an object
// serves for one run, and the context and the store must outlive it.
class StoreWalk {
public:
    StoreWalk(ZVTContext& context, const ZVTDataStore& store) : d_context(context), d_own(*context.environment->algorithms), d_store(store) {}

    TrustMaterial run() {
        const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTContext::walkDB");
        traceMessage([&](std::ostream& out) { out << d_store.getClassName(); });
        findInitialPolicy();
        findDHParameters();
        findDSSParameters();
        findPreSharedKey();
        for (const ZVTCertItem& item : d_store.getCertItems())
            takeCertificate(item);
        for (const ZVTKeyCertItem& item : d_store.getKeyCertItems())
            takeKey(item);
        // Signed, because a store without keys gives -1. Three keys give 2.
        d_context.lastKeyIndex = static_cast<std::int32_t>(d_context.keyVector.size()) - 1;
        // d_found is a member, so without the move it would be copied.
        return std::move(d_found);
    }

private:
    ZVTContext& d_context;
    AlgorithmSettings& d_own;
    const ZVTDataStore& d_store;
    // Read once, so that all expiry reports of a walk are judged by the same moment.
    const ZVTVariantTime d_now = ZVTVariantTime::now();
    TrustMaterial d_found;

    void findInitialPolicy() {
        if (!d_context.environment->chains->userInitialPolicySetEnabled)
            return;
        // A missing certificate is only traced. The validators are then built without an initial
        // policy.
        d_found.initialPolicy = ZVTUtility::FindInitialPolicyCert(d_store, d_context.environment->chains->userInitialPolicySet);
        traceMessage(d_found.initialPolicy ? "InitialPolicy found" : "InitialPolicy not found");
    }

    // ---- Parameters of key exchanges: those already in the environment are kept ----

    static ZVTString labelOr(const ZVTString& configured, const char* usual) { return configured.empty() ? ZVTString(usual) : configured; }

    // Tries three sources in order: parameters already set, freshly generated ones, and the
    // store's entry. Having none is no error, but an entry with too short a prime ends the walk
    // with an exception.
    void findDHParameters() {
        if (d_own.dhParams)
            return;
        const int minimum = d_own.dhParamsMinimumBits;
        ZVTASNDHParms parameters;
        if (d_own.dhParamsEphemeral) {
            // The key pair serves only as a source of parameters. They are taken from its public
            // key by way of their DER encoding, and the pair itself is dropped.
            const ZVTKRYKeyPair pair = ZVTKRYUtility::generateKeyPair_DH(minimum);
            setDEREncoding(parameters, getDEREncoding(ZVTKRYUtility::convertPublicKey(pair.getPublicKey()).algorithm.parameters));
            d_own.dhParams = parameters;
            return;
        }
        const ZVTString label = labelOr(d_own.dhParamsLabel, "defaultDhParams");
        const std::optional<ZVTBuffer> blob = d_store.getExtensionBlob(label, ZVTASNOID::VALUE_ZVT_DiffieHellmanParms);
        if (!blob)
            return;
        const bool readable = decode(parameters, *blob, "bad DhParams - ", label);
        // An unreadable entry counts as 0 bits, so any positive minimum refuses it just like a
        // short prime. With a minimum of 2048, a prime of 1024 bits throws.
        const int bits = readable ? ZVTKRYUtility::getZVTASNIntegerBits(parameters.prime) : 0;
        if (bits < minimum) {
            traceMessage([&](std::ostream& out) { out << "minimal_dh_param_bits:" << minimum << " > " << bits; }, ZVTTraceMask::failure);
            throwError(ZVTError::badArgument, "invalid DH prams");
        }
        d_own.dhParams = parameters;
    }

    // More lenient than the DH case: an unreadable entry is traced and the setting stays unset,
    // without an exception.
    void findDSSParameters() {
        if (d_own.dssParams)
            return;
        const ZVTString label = labelOr(d_own.dssParamsLabel, "defaultDssParams");
        const std::optional<ZVTBuffer> blob = d_store.getExtensionBlob(label, ZVTASNOID::VALUE_ZVT_DSAParms);
        ZVTASNDssParms parameters;
        if (blob && decode(parameters, *blob, "bad DssParams - ", label))
            d_own.dssParams = parameters;
    }

    // A key set beforehand wins over the one in the store. No entry means no pre-shared key, while
    // an entry shorter than the minimum throws: with a minimum of 16, one of 15 bytes is refused.
    void findPreSharedKey() {
        if (!d_own.preSharedKey.empty())
            return;
        const ZVTString label = labelOr(d_own.preSharedKeyLabel, "defaultPsk");
        const std::optional<ZVTBuffer> blob = d_store.getExtensionBlob(label, ZVTASNOID::VALUE_ZVT_EncryptedSymmetricKey);
        if (!blob)
            return;
        const unsigned length = blob->getLength(), minimum = static_cast<unsigned>(d_own.minPreSharedKeyLength);
        traceMessage([&](std::ostream& out) { out << "using PSK - " << label << " - size: " << length; });
        if (length < minimum) {
            traceMessage([&](std::ostream& out) { out << "minimal_psk_size:" << minimum << " > " << length; }, ZVTTraceMask::failure);
            throwError(ZVTError::badArgument, "invalid PSK length");
        }
        d_own.preSharedKey.setSensitiveData();
        d_own.preSharedKey = *blob;
    }

    // read() returns 0 on success. Failure is only traced here, and the caller decides whether it
    // is fatal.
    static bool decode(ZVTASNObject& object, ZVTASNCBuffer bytes, const char* failure, const ZVTString& label) {
        if (object.read(bytes) == 0)
            return true;
        traceMessage([&](std::ostream& out) { out << failure << label; });
        return false;
    }

    // ---- Certificates and keys ----

    void takeCertificate(const ZVTCertItem& item) {
        traceItem("ZVTContext::walkDB() walking label - ", item);
        traceMissingKey(*d_context.environment, item.label);
        // An untrusted certificate from the store is dropped altogether and does not even help to
        // build paths. walkToken differs here: it keeps such certificates as intermediates.
        if (!item.trusted)
            return;
        reportExpiry(*d_context.environment, item.label, item.certificate.notAfter(), d_now);
        trust(item, "trustPoint - ");
    }

    // An expired key is kept: its owner is informed when it is used.
    void takeKey(const ZVTKeyCertItem& item) {
        traceItem("ZVTContext::walkDB() walking key - ", item);
        if (item.trusted) {
            reportExpiry(*d_context.environment, item.label, item.certificate.notAfter(), d_now);
            trust(item, "trust point  - ");
        }
        if (item.isDefault) {
            // The size before the push is the index that the new record will get: after two keys,
            // the default gets index 2. If several items are marked as default, the last one wins.
            d_context.defaultKeyIndex = static_cast<std::uint32_t>(d_context.keyVector.size());
            traceMessage("found default");
        }
        d_context.keyVector.push_back(std::make_unique<ZVTKeyRecord>(item, item.label, d_context.environment->keys->keyringPassword));
    }

    // Ignores the dates: the clock may be wrong today, and they are checked whenever a chain is judged.
    void trust(const ZVTStoreItem& item, const char* anchorText) {
        // The subject is offered to peers even if the certificate is not self-signed and so
        // becomes only an intermediate.
        nameAuthority(d_context, getDEREncoding(item.certificate.subject()));
        const bool isAnchor = isRoot(d_context, item.certificate);
        (isAnchor ? d_found.trustPoints : d_found.intermediates).push_back(item.certificate);
        if (isAnchor)
            traceMessage([&](std::ostream& out) { out << anchorText << item.label; });
    }
};

// Few tools set a token's mark of trust, so it counts only if the application has set pkcs11OnlyTrusted.
void takeTokenCertificate(const ZVTContext& context, const ZVTStoreItem& item, TrustMaterial& material) {
    // With pkcs11OnlyTrusted off, an unmarked certificate counts as trusted. With it on, the same
    // certificate can only become an intermediate.
    const bool isTrusted = item.trusted || !context.environment->keys->pkcs11OnlyTrusted;
    if (!isTrusted)
        traceMessage("TrustedCertificate = false");
    // The self-signed test is skipped for an untrusted certificate, since the result could not
    // make it an anchor.
    const bool isAnchor = isTrusted && isRoot(context, item.certificate);
    (isAnchor ? material.trustPoints : material.intermediates).push_back(item.certificate);
    if (isAnchor)
        traceMessage([&](std::ostream& out) { out << "p11 trustPoint - " << item.label; });
}

}  // namespace

TrustMaterial walkDB(ZVTContext& context, const ZVTDataStore& store) {
    return StoreWalk(context, store).run();
}

// Needs the tokenStore that connectToken sets, and does nothing without it. Keys are appended
// behind those of the key store, so a defaultKeyIndex found by walkDB still points to the same
// record.
void walkToken(ZVTContext& context, TrustMaterial& material) {
    if (!context.tokenStore)
        return;
    ZVTPKCS11Token::Items items = context.tokenStore->getItems();
    for (const ZVTCertItem& item : items.certificates) {
        traceItem("ZVTContext::walkDB() p11 walking label - ", item);
        traceMissingKey(*context.environment, context.tokenStore->nameOf(item));
        nameAuthority(context, getDEREncoding(item.certificate.subject()));
        takeTokenCertificate(context, item, material);
    }
    for (ZVTKeyCertItem& item : items.keys) {
        // Replaced before the item is traced and recorded, so that the key record carries the name
        // given by the token store.
        item.label = context.tokenStore->nameOf(item);
        traceItem("ZVTContext::walkDB() p11 key - ", item);
        // Unlike a key from the key store, this one is recorded without the keyring password.
        context.keyVector.push_back(std::make_unique<ZVTKeyRecord>(item, item.label));
        takeTokenCertificate(context, item, material);
    }
    // The value set by walkDB is out of date once token keys have been appended.
    context.lastKeyIndex = static_cast<std::int32_t>(context.keyVector.size()) - 1;
}
