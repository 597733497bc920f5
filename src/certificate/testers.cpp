/*
 * Tests certificates for properties that a handshake depends on: key usage, signature algorithms,
 * RSA key sizes, named curves and certain extensions. The testers for a certificate list return
 * nonzero if it passes and stop at the first certificate that fails.
 * SSLLocalCertificateChangedTester differs: nonzero means a change, and the call updates the
 * session. Malformed extensions or parameters are not counted as a failed test; decoding them
 * throws.
 */
#include "certificate/testers.h"

#include <algorithm>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "state/context.h"
#include "state/handle.h"
#include "state/keyrecord.h"

namespace {

constexpr std::string_view refusedSignatures[] = {
    ZVTASNOID::VALUE_MD5WithRSASignature,      ZVTASNOID::VALUE_SHA224WithRSASignature,   ZVTASNOID::VALUE_EC_ecdsa_with_SHA224,
    ZVTASNOID::VALUE_SHA1WithDSASignature,     ZVTASNOID::VALUE_SHA224WithDSASignature,   ZVTASNOID::VALUE_SHA256WithDSASignature,
    ZVTASNOID::VALUE_SHA384WithDSASignature,   ZVTASNOID::VALUE_SHA512WithDSASignature,   ZVTASNOID::VALUE_SHA3_224WithDSASignature,
    ZVTASNOID::VALUE_SHA3_256WithDSASignature, ZVTASNOID::VALUE_SHA3_512WithDSASignature,
};

bool isRefused(const ZVTASNObjectID& signature) {
    return std::any_of(std::begin(refusedSignatures), std::end(refusedSignatures), [&](std::string_view refused) { return signature == refused; });
}

bool namesCurve(const ZVTASNAlgorithmID& algorithm) {
    // Index of the named curve among the alternatives of ECParameters, where it comes first.
    // Explicit curve parameters select another alternative.
    constexpr int named = 0;
    ZVTASNECParameters parameters;
    ZVTASNUtility::setDEREncoding(parameters, algorithm.parameters);
    return parameters.selected() == named;
}

}  // namespace

int SSLCertificateKeyUsageTester::operator()() {
    const ZVTASNx509Extension* const extension =
        ZVTASNUtility::getExtension(certificateList.getCertificate(0).extensions(), ZVTASNOID::VALUE_KeyUsage);
    // Without the extension, the key's use is not restricted.
    if (extension == nullptr)
        return true;
    ZVTASNXKeyUsage usage;
    ZVTASNUtility::setDEREncoding(usage, extension->extnValue);
    // One common bit is enough: a mask of binary 101 passes for a certificate that allows only
    // 100. A caller that needs several usages at once has to test them one by one.
    return (usage.getNumber() & keyUsage) != 0;
}

int SSLCertificateTLS13CompliantTester::operator()() {
    if (!tls13Enabled)
        return true;
    // An empty list gives 0 here, so the loop is skipped and the test passes.
    const unsigned tested = wholeChain ? certificateList.count() : std::min(certificateList.count(), 1U);
    for (unsigned i = 0; i < tested; ++i) {
        const ZVTASNx509Certificate& certificate = certificateList.getCertificate(i);
        // In a chain of three, only index 2 qualifies. A single certificate never does, even if
        // self-signed, because it is the peer's own.
        const bool mayBeRoot = i != 0 && i + 1 == certificateList.count();  // recognising a root is costly, so only the last can be one
        // The order matters for cost: the self-signed check runs only for a refused algorithm in
        // the last place. A root is exempt since its own signature adds no trust.
        if (isRefused(certificate.signatureAlgorithm().algorithm) && !(mayBeRoot && ZVTKRYUtility::isSelfSigned(certificate)))
            return false;
    }
    return true;
}

int SSLCertificateMinRSAKeySizeTester::operator()() {
    if (minKeySize == 0)
        return true;
    for (unsigned i = 0; i < certificateList.count(); ++i) {
        const ZVTASNx509Certificate& certificate = certificateList.getCertificate(i);
        const ZVTASNObjectID& kind = certificate.subjectPublicKeyInfo().algorithm.algorithm;
        // Keys of other kinds are skipped, because their sizes cannot be compared with an RSA
        // minimum.
        if (!(kind == ZVTASNOID::VALUE_RSA || kind == ZVTASNOID::VALUE_RSASSAPSSSignature))
            continue;
        const auto bits = static_cast<std::uint32_t>(ZVTKRYKey(certificate).getKeySizeInBits());
        // The minimum itself passes: with 2048 required, 2048 bits are accepted and 2047 are not.
        if (bits < minKeySize) {
            traceMessage([&](std::ostream& out) {
                out << "SSLCertificateMinRSAKeySizeTester failed : " << ZVTASNUtility::getRFC2253String(certificate.subject()) << " keysize " << bits
                    << " < " << minKeySize;
            });
            return false;
        }
    }
    return true;
}

int SSLCertificateValidECPublicKeyTester::operator()() {
    for (unsigned i = 0; i < certificateList.count(); ++i) {
        const ZVTASNAlgorithmID& algorithm = certificateList.getCertificate(i).subjectPublicKeyInfo().algorithm;
        // The algorithm is compared first, since only the parameters of an EC key can be decoded
        // as ECParameters.
        if (algorithm.algorithm == ZVTASNOID::VALUE_EC_ecPublicKey && !namesCurve(algorithm))
            return false;
    }
    return true;
}

// Reports each change once: the new digest replaces the stored one, so a second call returns
// false. Needs a session. A certificate that was removed also counts as a change, because its
// digest is then empty.
int SSLLocalCertificateChangedTester::operator()() {
    ZVTBuffer digest = getLocalCertificateDigest(d_engine);
    if (ZVTASNCBuffer(digest) == ZVTASNCBuffer(d_engine.session->localCertificateDigest))
        return false;
    traceMessage("local certificate changed");
    d_engine.session->localCertificateDigest = std::move(digest);
    return true;
}

ZVTBuffer getLocalCertificateDigest(const SSLHandle& engine) {
    const ZVTKeyRecord* const own = engine.localKeyRecord;
    // Having no certificate yields an empty digest, which equals a stored empty one and so means
    // no change.
    if (own == nullptr || !own->certificate.is_present())
        return {};
    return ZVTKRYUtility::digestData_SHA256(own->certificate.getContentOctets(), &engine.context->algorithmFactory);
}

bool approveSSLStepUp(const ZVTASNTBSCertificate& certificate) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "approveSSLStepUp");
    bool approved = false;
    for (const ZVTASNx509Extension& extension : *certificate.extensions) {
        if (!(extension.extnID == ZVTASNOID::VALUE_ExtendedKeyUsage))
            continue;
        ZVTASNSequenceOf<ZVTASNObjectID> purposes;
        ZVTASNUtility::setDEREncoding(purposes, extension.extnValue);
        // An earlier approval skips only this search; later extensions of the same kind are still
        // decoded and can still throw.
        approved = approved || std::any_of(purposes.begin(), purposes.end(),
                                           [](const ZVTASNObjectID& purpose) { return purpose == ZVTASNOID::VALUE_SSLStepUpApproval; });
    }
    return approved;
}

bool hasTLSFeatureStatusRequest(const ZVTASNx509Certificate& certificate) {
    const ZVTASNx509Extension* const extension = ZVTASNUtility::getExtension(certificate.extensions(), ZVTASNOID::VALUE_TLSFeature);
    if (extension == nullptr)
        return false;
    try {
        ZVTASNSequenceOf<ZVTASNInteger> features;
        ZVTASNUtility::setDEREncoding(features, extension->extnValue);
        return std::any_of(features.begin(), features.end(),
                           [](const ZVTASNInteger& feature) { return feature.getNumber() == ExtensionType::statusRequest; });
    } catch (const ZVTException&) {
        // A malformed extension is an error, not an absent one; otherwise damage to it would
        // silently cancel the demand for a staple.
        throwError<ZVTSSLException>(Code::Engine::badCertificate, "tlsFeature ASN error");
    }
}
