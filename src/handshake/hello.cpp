/*
 * Provides the steps that the hellos of client and server have in common, with their results kept
 * mainly in the SSLHandle. Before a new hello, the results of the last one are cleared; a client
 * then records what it offers, so that the answer can be compared with it. The key from
 * getLocalKey is what checkSuiteB expects. Failures are reported in different ways: as a returned
 * code by refuseHello and checkSuiteB, as an exception by fillPublicRandom.
 */
#include "handshake/hello.h"

#include "certificate/random.h"
#include "cms/asn1/oid.h"
#include "cms/base/errors.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "extension/groups.h"
#include "handshake/suites.h"
#include "state/connection.h"
#include "state/context.h"

int refuseHello(SSLV3Protocol& protocol, Alert::Description description, int code, const char* text, const char* file, int line) {
    // The file and line default to those of the caller, so the trace shows where the hello was
    // refused and not this function.
    traceMessage(text, ZVTTraceMask::failure, file, line);
    protocol.SendAlert(Alert::fatal, description);
    return code;
}

void clearHelloResults(SSLHandle& shp) {
    shp.context->providerLimits.applyTo(shp.connection->settings);
    // The offered extensions are not cleared here, because noteOffers replaces that list itself.
    shp.emsOffered = shp.emsNegotiated = false;
    shp.etmOffered = shp.etmNegotiated = false;
    shp.ltsOffered = shp.ltsNegotiated = false;
    shp.ticketExtensionReceived = shp.clientTicketExpected = false;
    shp.clientExtendedRandom.clear();
    shp.serverExtendedRandom.clear();
    shp.sharedList.clear();
    shp.peerSignatureAlgorithms.clear();
    shp.certificateRequestAlgorithms.clear();
}

void noteOffers(SSLHandle& shp, ZVTASNCBuffer suites, ZVTASNCBuffer block) {
    // The list describes a single hello, so a second one after a HelloRetryRequest replaces the
    // offers of the first.
    shp.offeredExtensions.clear();
    if (GetIsV3CipherIncluded(SignallingSuite::renegotiation, suites))  // this suite stands for the extension
        shp.offeredExtensions.push_back(ExtensionType::renegotiationInfo);
    if (block.empty())
        return;
    zvtsslData data(block);
    constexpr unsigned typeSize = 2, lengthSize = 2;
    data.advance(lengthSize);
    // Expects a well-formed block. For 00 04 00 17 00 00, the length is skipped, type 0x0017 is
    // recorded, and its length of 0 moves the position by two more bytes to the end.
    while (data.getRemaining() != 0) {
        shp.offeredExtensions.push_back(static_cast<std::uint16_t>(peekNumber(data, typeSize)));
        data.advance(typeSize);
        // The length is only peeked at, so the step must cover the length field as well as the
        // data.
        data.advance(lengthSize + peekNumber(data, lengthSize));
    }
}

void fillPublicRandom(const SSLHandle& shp, std::span<std::uint8_t> out) {
    if (RNG_ProtectedGenRanBytes(shp.context, out.data(), static_cast<unsigned>(out.size())) != 0)
        throwError(ZVTError::missingObject);
}

LocalKey getLocalKey(SSLHandle& shp) {
    LocalKey key;
    std::uint32_t bits = 0;
    shp.getLocalCertificateKeyInfo(key.type, bits, key.curve, key.extensions);
    return key;
}

int checkSuiteB(SSLHandle& shp, const LocalKey& key) {
    const SuiteB suiteB(*shp.connection->environment);
    if (!suiteB.any())
        return 0;
    const char* reason = "Suite b and not an EC Cert";
    int finding = ZVTError::Chain::incorrectSignatureAlgorithm;
    if (key.type == SignatureCode::ECDSA) {
        const ZVTASNObjectID& curve = key.curve.namedCurve;
        // P-384 is accepted in either Suite B mode, P-256 only if is128 is set. Any other curve
        // replaces the finding with incorrectCurve.
        if ((curve == ZVTASNOID::VALUE_EC_NamedCurve_secp256r1 && suiteB.is128) || curve == ZVTASNOID::VALUE_EC_NamedCurve_secp384r1)
            return 0;
        reason = "Suite b incorrect curve";
        finding = ZVTError::Chain::incorrectCurve;
    }
    traceMessage(reason, ZVTTraceMask::failure);
    shp.connection->lastValidationError = finding;
    return Code::Engine::badCertificate;
}

void keepHelloHash(SSLHandle& shp) {
    // Hashes the handshake buffer as it is now, so a later call would include further messages.
    // The hash is SHA-256 whatever the suite.
    shp.client_server_hello_hash = ZVTKRYUtility::digestData_SHA256(shp.handshakeBuffer, &shp.context->algorithmFactory);
}
