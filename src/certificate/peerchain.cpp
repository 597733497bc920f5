// Checks a peer's certificates on the caller's thread.

#include "certificate/peerchain.h"

#include <algorithm>

#include "certificate/allowance.h"
#include "certificate/peerinquestion.h"
#include "certificate/testers.h"
#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/stream/fields.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/chains.h"
#include "state/frame.h"
#include "state/handle.h"

namespace {

// A key of absurd size would occupy the thread for a long time. ML-DSA keys are long, but have fixed sizes.
const ZVTASNx509Certificate* findUnbearableKey(const SSLCertificateList& chain) {
    constexpr int longest = 8192;
    for (unsigned i = 0; i < chain.count(); ++i) {
        const ZVTKRYKey key(chain.getCertificate(i));
        // Exactly 8192 bits is still accepted. Reading the key decodes the certificate, so this
        // throws for an entry that is no certificate.
        if (key.getKeySizeInBits() > longest && key.getAlgorithm() != ZVTKRYKey::Dilithium)
            return &chain.getCertificate(i);
    }
    return nullptr;
}

// Each validator that was used has left an entry. Keeps the one that matches the outcome.
void keepLog(SecureSocHandle& connection, int status) {
    // The "[" at the end closes the error text. Without it, an outcome would also match an entry
    // whose error text merely starts the same way.
    const ZVTString outcome = "[Error=]" + (status == 0 ? ZVTString("0") : ZVTUtility::getErrorString(status)) + "[";
    // Used if no validator's last entry fits, so that each call adds exactly one entry to the
    // connection's log.
    ZVTString entry = outcome + "Info=][Subject=][";
    bool found = false;
    for (ZVTValidator& validator : connection.d_valManagerPtr->getValidators()) {
        if (!found && !validator.log.empty() && validator.log.back().starts_with(outcome)) {
            entry = validator.log.back();
            found = true;
        }
        // Cleared for each validator, also after the match, because an entry left here could be
        // taken for the result of the next chain.
        validator.log.clear();
    }
    connection.validationLog.push_back(entry);
}

// The log is limited, because a peer may present many chains.
void shortenLog(std::vector<ZVTString>& log) {
    constexpr std::size_t mostBytes = 8 * 1024;
    std::size_t bytes = 0;
    // Adds up the sizes from the newest entry back and stops at the first one that exceeds the
    // limit; that entry and all older ones go. With sizes 5000, 3000 and 4000, oldest first, the
    // sums are 4000, 7000 and 12000, so only the oldest is erased. If everything fits, base() is
    // begin() and nothing is erased.
    const auto tooOld = std::ranges::find_if(log.rbegin(), log.rend(), [&](const ZVTString& entry) { return (bytes += entry.size()) > mostBytes; });
    log.erase(log.begin(), tooOld.base());
}

// Runs the validators and records the outcome on the connection. The status is returned, not
// thrown; exceptions come only from a missing manager or from the validation itself.
int judge(SSLHandle& engine, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers, ZVTAllowance& allowance) {
    SecureSocHandle& connection = *engine.connection;
    if (!connection.d_valManagerPtr)
        throwError(ZVTError::missingObject, "no validation manager");
    ZVTVALManager manager = *connection.d_valManagerPtr;  // a copy: other threads may use the connection during requests to responders
    for (ZVTValidator& validator : manager.getValidators())
        validator.peerIsClient = engine.isServer;
    int status;
    // The copy goes back to the connection on both ways out, so that what the validators have
    // recorded is kept even if validation throws.
    try {
        status = manager.validate(endEntity, helpers, allowance);
    } catch (...) {
        *connection.d_valManagerPtr = std::move(manager);
        throw;
    }
    *connection.d_valManagerPtr = std::move(manager);
    // Must follow the move back, because keepLog reads and clears the logs of the connection's
    // manager, not those of the copy.
    keepLog(connection, status);
    connection.lastValidationError = status;
    return status;
}

// The chain that the application wants to see, in chain form. If it has selected none, it sees the chain as received: its callback must be called in
// any case, because it may compare the certificate with a pinned one.
ZVTBuffer selectChain(SSLHandle& engine, const SSLCertificateList& chain, const ZVTASNCertificateContainer& helpers, std::uint32_t kind) {
    switch (kind) {
        case ZVT_VALIDATION_CHAIN_LEAF:
            return SSLCertificateTruncator(chain).get();
        case ZVT_VALIDATION_CHAIN_BUILT: {
            ZVTASNCertificateContainer path;
            // The peer's other certificates may serve as links of the path. If no path can be
            // built, the exception ends the judgement before the application is asked.
            if (const int error = engine.connection->d_valManagerPtr->buildChain(chain.getCertificate(0), path, &helpers); error != 0) {
                traceMessage([&](std::ostream& out) { out << "Failed to build cert chain, err = " << error << "."; }, ZVTTraceMask::failure);
                throwError<ZVTVALException>(error);
            }
            return encodeBuiltPath(path);
        }
        default:
            return chain.getChain();
    }
}

}  // namespace

// To be called before a new chain is checked. The log is shortened here and not when an entry is
// added, so the entries of the current chain stay complete until the next one begins.
void beginPeerChain(SecureSocHandle& connection) {
    shortenLog(connection.validationLog);
    if (connection.d_valManagerPtr)
        connection.d_valManagerPtr->reset();
}

ZVTASNCertificateContainer getHelpers(const SSLCertificateList& chain) {
    ZVTASNCertificateContainer helpers;
    // Starts at 1 because entry 0 is the certificate to be judged. Each helper is decoded here,
    // unless it was before, so a bad one makes this throw.
    for (unsigned i = 1; i < chain.count(); ++i)
        helpers.push_back(chain.getCertificate(i));
    traceMessage(helpers.empty() ? "Helper Certs !Present" : "Helper Certs Present");
    return helpers;
}

// Records a refusal that was decided outside the validators in the same places as a validation
// result. Without a manager only the last error is set.
void noteChainRefusal(SecureSocHandle& connection, int status, const ZVTASNx509Certificate& certificate) {
    connection.lastValidationError = status;
    if (!connection.d_valManagerPtr)
        return;
    // Comes before keepLog, which takes its entry from the validators' logs and then empties them.
    connection.d_valManagerPtr->noteRefusal(status, certificate);
    keepLog(connection, status);
}

// Decodes the certificates now, so that a bad one is reported here and not in a later check. The
// returned list shares them, and later checks do not decode them again.
SSLCertificateList readPeerChain(const SSLHandle& engine, ZVTASNCBuffer bytes) {
    SecureSocHandle& connection = *engine.connection;
    try {
        const SSLCertificateList chain(bytes);
        const auto longest = static_cast<unsigned>(connection.environment->chains->validationMaxChainLength);
        // With a limit of 10, a chain of 12 has its first 10 certificates decoded; the other two
        // stay undecoded until something asks for them.
        for (unsigned i = 0; i < std::min(chain.count(), longest); ++i)  // a handshake refuses longer chains without reading them
            chain.getCertificate(i);
        return chain;
    } catch (const ZVTException&) {
        // With pass-through the chain is not judged, so no validation error is recorded. The
        // exception still reaches the caller.
        if (!engine.clientAuthPassThrough)
            noteChainRefusal(connection, ZVTError::Chain::badEncoding);
        throw;
    }
}

bool hasNamedCurves(SecureSocHandle& connection, const SSLCertificateList& chain) {
    // The testers return nonzero for a pass, unlike the functions that return 0 for success.
    if (SSLCertificateValidECPublicKeyTester(chain)() != 0)
        return true;
    traceMessage("SSLCertificateValidECPublicKeyTester test failed");
    // The refusal names the first certificate, whichever one of the chain failed the test.
    noteChainRefusal(connection, ZVTError::Chain::incorrectCurve, chain.getCertificate(0));
    return false;
}

bool hasLongRSAKeys(SecureSocHandle& connection, const SSLCertificateList& chain) {
    const std::int32_t minimum = connection.settings.minRsaKeySize;
    if (SSLCertificateMinRSAKeySizeTester(chain, static_cast<std::uint32_t>(minimum))() != 0)
        return true;
    traceMessage([&](std::ostream& out) {
        out << "SSLCertificateMinRSAKeySizeTester test failed : " << minimum
            << "\nZVT_LAST_VALIDATION_ERROR value set to : ZVTVAL_ERROR_INCORRECT_KEYSIZE(" << ZVTError::Chain::incorrectKeySize << ")";
    });
    noteChainRefusal(connection, ZVTError::Chain::incorrectKeySize, chain.getCertificate(0));
    return false;
}

// Returns null if the chain holds together, otherwise the certificate to blame, which lives as
// long as the list or a copy of it. The chain must not be empty, and the connection needs a
// validation manager unless the last certificate is self-signed.
const ZVTASNx509Certificate* findBrokenLink(const SecureSocHandle& connection, const SSLCertificateList& chain) {
    const auto report = [](const char* text, int number, const ZVTASNx509Certificate& certificate, unsigned level = ZVTTraceMask::failure) {
        traceMessage(
            [&](std::ostream& out) {
                out << text << number << ' ';
                certificate.display(out);
            },
            level);
        return &certificate;
    };
    traceMessage("check_peer_cert_chain - on");
    // Three certificates need two checks: 0 signed by 1, and 1 signed by 2. A failure is blamed on
    // the supposed issuer, not on the certificate that it should have signed.
    for (unsigned i = 1; i < chain.count(); ++i) {
        if (!ZVTKRYUtility::isSignedBy(chain.getCertificate(i - 1), chain.getCertificate(i)))
            return report("bad peer cert chain at ", static_cast<int>(i), chain.getCertificate(i), ZVTTraceMask::information);
    }
    const ZVTASNx509Certificate& last = chain.getCertificate(chain.count() - 1);
    // A self-signed certificate completes the chain. For any other, the rest of the path must come
    // from the validation manager, which gets no helpers here.
    if (!ZVTKRYUtility::isSelfSigned(last)) {
        ZVTASNCertificateContainer path;
        if (const int error = connection.d_valManagerPtr->buildChain(last, path); error != 0)
            return report("Peer supplied cert chain not valid, err = ", error, last);
        // At most the last certificate and its anchor are allowed. A path of three, with an
        // intermediate between them, means that the peer has left out a certificate.
        if (path.empty() || path.size() > 2)
            return report("Bad peer supplied chain length = ", static_cast<int>(path.size()), last);
    }
    traceMessage("check_peer_cert_chain - complete", ZVTTraceMask::failure);
    return nullptr;
}

// Returns an empty path without a manager, without certificates or with a key that is too long, so
// callers must be ready for an empty result.
ZVTASNCertificateContainer findPeerPath(const SSLHandle& engine, const SSLCertificateList& chain) {
    const SecureSocHandle& connection = *engine.connection;
    // If truncated, the path has to be found without the peer's other certificates, since
    // getHelpers then returns none.
    const SSLCertificateList judged =
        connection.environment->chains->truncatePeerCertChain ? SSLCertificateList(SSLCertificateTruncator(chain).get()) : chain;
    if (!connection.d_valManagerPtr || judged.empty() || findUnbearableKey(judged) != nullptr)
        return {};
    return connection.d_valManagerPtr->getPath(judged.getCertificate(0), getHelpers(judged));
}

// The application gets the certificates with a u24 total length in front, which the chain form
// lacks. Its answer replaces the status: 0 accepts the chain even if status is an error, and any
// other value becomes Code::noCertificate.
int askApplicationAboutChain(const SSLHandle& engine, ZVTASNCBuffer chain, int status, const ZVTBuffer& hostConstraints) {
    zvtsslDissector_Length3ByteVector list;
    list.setValue(ZVTBuffer(chain));
    zvtsslData bytes;
    list.encode(bytes);
    ZVTBuffer copy = bytes.getBuffer();
    const PeerInQuestion shown(engine, chain, hostConstraints);
    int answer = 0;
    // No exception of the application gets through as it is: whatever it throws becomes
    // ZVTError::callbackThrew.
    try {
        const auto judge = engine.connection->environment->chains->certValidationCallback.validateCertificate;
        answer = ZVTPresence::callApplication([&] { return judge(copy.getValue(), status); }, engine.connection->lock.get());
    } catch (...) {
        throwError(ZVTError::callbackThrew, "Caught exception from certificate validation callback");
    }
    return answer == 0 ? 0 : Code::noCertificate;
}

int judgePeerChain(SSLHandle& engine, const SSLCertificateList& chain) {
    LockedAllowance allowance(*engine.connection);
    return judgePeerChain(engine, chain, allowance);
}

// Measures the keys, validates, and then lets the application decide where it may. Pass-through
// and an empty chain count as success, so a caller that requires a certificate must test for an
// empty chain itself.
int judgePeerChain(SSLHandle& engine, const SSLCertificateList& chain, ZVTAllowance& allowance) {
    return exceptionFrame("cms_validateCertChain", [&] {
        if (engine.clientAuthPassThrough || chain.empty())
            return 0;
        // Must come before validation, which would otherwise work with the huge key.
        if (const ZVTASNx509Certificate* const huge = findUnbearableKey(chain)) {
            noteChainRefusal(*engine.connection, ZVTError::Chain::incorrectKeySize, *huge);
            return Code::validationFailed;
        }
        const ZVTASNCertificateContainer helpers = getHelpers(chain);
        const ZVTASNx509Certificate& endEntity = chain.getCertificate(0);
        // Only a client asks this, about the server's certificate. It is set before the judgement,
        // so it says nothing about the result.
        if (!engine.isServer)
            engine.stepUpApproved = approveSSLStepUp(endEntity.tbsCertificate());

        const int status = judge(engine, endEntity, &helpers, allowance);
        SecureSocHandle& connection = *engine.connection;

        const CertValidationCallbackRecord& callback = connection.environment->chains->certValidationCallback;
        // Only these outcomes reach the application. With any other error it is not asked and
        // cannot accept the chain.
        const bool negotiable =
            status == 0 || status == ZVTError::Chain::unknownCriticalExtension || status == ZVTError::Chain::noListForDistributionPoints;
        // The application's answer is final, but lastValidationError keeps the status from judge,
        // even if the application accepts the chain.
        if (callback.validateCertificate != nullptr && negotiable)
            return askApplicationAboutChain(engine, selectChain(engine, chain, helpers, callback.invocationMode), status,
                                            findHostConstraints(engine, chain));
        if (status != 0)
            throwError<ZVTVALException>(status, ZVTASNUtility::getRFC2253String(endEntity.subject()));
        return 0;
    });
}

// Tests for pass-through before reading, so that in this mode even a malformed chain gives 0. The
// outer frame is needed for the exceptions of readPeerChain, which runs before the frame inside
// judgePeerChain is entered.
int cms_validateCertChain(SSLHandle& engine, const ZVTASNCBuffer& chain) {
    if (engine.clientAuthPassThrough)
        return 0;
    return exceptionFrame("cms_validateCertChain(SSLHandle &sslH, const ZVTASNCBuffer& certChain)",
                          [&] { return judgePeerChain(engine, readPeerChain(engine, chain)); });
}

int cms_getCertPublicKey(const ZVTASNCBuffer& certificate, ZVTKRYKey& key) {
    return exceptionFrame("cms_getCertPublicKey", [&] {
        // The new key is complete before it is assigned, so a certificate that cannot be read
        // leaves the caller's key as it was.
        key = ZVTKRYKey(ZVTASNx509Certificate(certificate));
        return 0;
    });
}
