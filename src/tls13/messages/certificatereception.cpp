// The certificates of the peer.

#include <algorithm>

#include "certificate/peerchain.h"
#include "certificate/staples.h"
#include "certificate/testers.h"
#include "cms/base/errors.h"
#include "cms/trust/path.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment/algorithms.h"
#include "state/environment/chains.h"
#include "state/environment/hellos.h"
#include "tls13/extensions/blocks.h"
#include "tls13/flightprocessor.h"
#include "tls13/keys/schemes.h"
#include "tls13/messages/certificates.h"

// During the handshake, the context is empty. Afterwards it identifies the request, and each request may be answered only once.
void tls13Certificate::checkContext(ZVTASNCBuffer context) {
    // Only a server with an open post-handshake run goes on to the list of requests. For a client,
    // and for a server still in the handshake, any non-empty context ends the connection.
    if (!engine.isServer || !owner.getFlightProcessor()->isPostHandshakeRunOpen()) {
        if (!context.empty())
            refuse(Alert::illegalParameter, Code::badMessage);
        return;
    }
    // tls13CertificateRequest::encodeContext adds an entry for each request it numbers. The
    // comparison is by content, so the answers may arrive in any order.
    std::vector<ZVTBuffer>& pending = engine.connection->pendingCertRequestContexts;
    const auto answered = std::ranges::find_if(pending, [&](const ZVTBuffer& sent) { return context == ZVTASNCBuffer(sent); });
    if (answered == pending.end())
        refuse(Alert::illegalParameter, Code::badMessage);
    // Removing the entry is what makes a second answer with the same context fail the search
    // above. It also frees a place under maxPendingCertRequests for the next request.
    pending.erase(answered);
}

// An empty list is acceptable only from a client whose certificate is optional. The engine is
// reset before that decision, so a chain from an earlier certificate does not remain in either
// case.
void tls13Certificate::takeEmptyList() {
    engine.certificateOwed = false;
    engine.clientCertificateReceived = false;
    engine.peerCertificateChain.clear();
    // A client does not return here: in TLS 1.3 a server must send at least one certificate, so
    // its empty list is refused below.
    if (engine.isServer && !engine.clientAuthRequired)
        return;
    if (engine.isServer)
        traceMessage("Client cert chain is empty and server client auth critical");
    refuse(Alert::badCertificate, Code::noCertificate);
}

// Joins the certificates in the order of the message and lets readPeerChain parse them as one
// list. The extensions of the entries are left to takeStaples.
SSLCertificateList tls13Certificate::takeEntries(TLSV13Certificate& certificate) {
    TLSV13Certificate::CertificateEntryList& entries = certificate.certificate_entries.list;
    // The length is checked before any certificate is copied or parsed. A count equal to the limit
    // passes: with a limit of 10, 10 entries are read and 11 are refused.
    if (entries.count() > static_cast<unsigned>(engine.connection->environment->chains->validationMaxChainLength)) {
        traceMessage("chain count > val_max_chain_len");
        noteChainRefusal(*engine.connection, ZVTError::Chain::invalidChain);
        refuse(Alert::badCertificate, Code::noCertificate);
    }
    zvtsslData chain;
    for (unsigned i = 0; i < entries.count(); ++i)
        entries.at(i).cert_data.encode(chain);
    // This is set before the chain is validated, so it says only that a client sent a non-empty
    // list, not that the certificate was accepted.
    engine.clientCertificateReceived = engine.isServer;
    return readPeerChain(engine, chain.getBuffer());
}

// A single StapleCheck serves all entries, and setEntry tells it which one the next extensions
// belong to. It therefore has to be called before each decode.
void tls13Certificate::takeStaples(TLSV13Certificate& certificate, const SSLCertificateList& chain) {
    TLSV13Certificate::CertificateEntryList& entries = certificate.certificate_entries.list;
    // The nonce of the ClientHello is for the server's staple. A CertificateRequest brings no nonce for the client's.
    const ZVTBuffer ownRequest = engine.isServer ? ZVTBuffer() : engine.statusRequestExtensions;
    StapleCheck staples(engine, chain, ownRequest);
    for (unsigned i = 0; i < entries.count(); ++i) {
        tls13CertificateEntryExtns extensions(&owner, &engine);
        extensions.setEntry(staples, i);
        extensions.decode(entries.at(i).extensions.list);
    }
}

// Returns 0 if the chain is accepted. The rules depend on whether a post-handshake run is open,
// the same test that take uses to decide where the results are stored.
int tls13Certificate::validate(const SSLCertificateList& chain) {
    const bool isLate = owner.getFlightProcessor()->isPostHandshakeRunOpen();
    return validatePeerChain(engine, chain, isLate ? PeerChainRules::afterHandshake : PeerChainRules::TLS13);
}

// The status and the certificate are noted first, because refuse does not return.
void tls13Certificate::refuseChain(int status, const ZVTASNx509Certificate& certificate) {
    noteChainRefusal(*engine.connection, status, certificate);
    refuse(Alert::badCertificate, Code::certificateRefused);
}

// Used for received chains and for the own chain in encode. The caller passes the error code,
// which tells the two cases apart, while the alert is the same.
void tls13Certificate::checkKeySizes(const SSLCertificateList& chain, int code) {
    if (!hasLongRSAKeys(*engine.connection, chain))
        refuse(Alert::badCertificate, code);
}

// In TLS 1.3, a certificate must allow digital signatures, whatever the suite.
void tls13Certificate::checkKeyUsage(const SSLCertificateList& chain, int code) {
    if (!engine.connection->environment->chains->strictEeKeyUsageCheck)
        return;
    // The testers return nonzero for a pass, whereas validatePeerChain and cms_getCertPublicKey
    // return 0 for success. Take care not to swap the comparisons.
    if (SSLCertificateKeyUsageTester(chain, SSLCertificateKeyUsageTester::digitalSignature)() != 0)
        return;
    engine.lastReceivedType = HandshakeType::certificate;
    noteChainRefusal(*engine.connection, ZVTError::Chain::invalidChain, chain.getCertificate(0));
    refuse(Alert::badCertificate, code);
}

// Key sizes and signature schemes are checked on the completed chain, but the search for a broken
// link and for the path starts from the chain as the peer sent it. Key usage is checked only by a
// client, on the server's certificate.
void tls13Certificate::checkChain(const SSLCertificateList& chain) {
    const EnvironmentHandle& environment = *engine.connection->environment;
    if (!engine.isServer)
        checkKeyUsage(chain, Code::certificateRefused);
    const SSLCertificateList complete = completePeerChain(engine, chain);
    checkKeySizes(complete, Code::certificateRefused);
    if (const auto* const broken = environment.chains->checkPeerCertChain ? findBrokenLink(*engine.connection, chain) : nullptr)
        refuseChain(ZVTError::Chain::invalidChain, *broken);
    // This replaces the key of an earlier certificate. tls13CertificateVerify::isProven reads it,
    // so it must be set before the CertificateVerify is decoded.
    engine.peerPublicKey.emplace();
    if (cms_getCertPublicKey(chain.getDER(0), *engine.peerPublicKey) != 0)
        refuse(Alert::badCertificate, Code::certificateRefused);
    if (!engine.clientAuthPassThrough)
        checkSignatures(complete, findPeerPath(engine, chain));
}

// Unless the environment is strict, only the peer's own certificate must match the lists of schemes. But a signature over a broken hash is refused
// everywhere on the path.
void tls13Certificate::checkSignatures(const SSLCertificateList& chain, const ZVTASNCertificateContainer& path) {
    const EnvironmentHandle& environment = *engine.connection->environment;
    std::vector<std::uint32_t> schemes;
    environment.algorithms->sigSchemesCert.getSigSchemeListValues(schemes);
    // TLS 1.3 has the same fallback: without signature_algorithms_cert, signature_algorithms
    // applies to certificates too.
    if (schemes.empty())
        environment.algorithms->sigSchemes.getSigSchemeListValues(schemes);
    if (tls13CheckCertificateSignatureScheme(chain, std::move(schemes), engine)() == 0) {
        traceMessage("tls13CheckCertificateSignatureScheme test failed");
        refuseChain(ZVTError::Chain::incorrectSignatureAlgorithm, chain.getCertificate(0));
    }
    // The last certificate of the path is not tested: of 3 certificates, those at 0 and 1 are.
    // Adding 1 to the index, instead of subtracting it from the unsigned size, keeps an empty path
    // from wrapping around.
    for (std::size_t i = 0; i + 1 < path.size(); ++i) {
        if (isSignedOverBrokenHash(path[i]))
            refuseChain(ZVTError::Chain::badSignature, path[i]);
    }
}

void tls13Certificate::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::certificate);
    TLSV13Certificate certificate;
    readBody(message, certificate);
    checkContext(certificate.certificate_request_context.getValue());
    take(certificate);
}

// After the handshake, the session refers to the peer's previous certificate until the new one has been proven. While a responder is asked about the
// new one, other threads may issue tickets for the session.
void tls13Certificate::take(TLSV13Certificate& certificate) {
    // Cleared first, so that an empty or refused answer does not leave the unproven certificate of
    // an earlier one behind.
    owner.d_unprovenPeerCertificate.clear();
    traceMessage([&](std::ostream& out) { certificate.display(out, 0, " "); }, ZVTTraceMask::dump);
    if (certificate.certificate_entries.list.empty()) {
        takeEmptyList();
        return;
    }
    beginPeerChain(*engine.connection);
    const SSLCertificateList chain = takeEntries(certificate);
    if (!hasNamedCurves(*engine.connection, chain))
        refuse(Alert::badCertificate, Code::noCertificate);
    takeStaples(certificate, chain);
    // Determined once takeStaples has decoded the extensions, but acted upon only after the chain
    // checks. A bad chain is thus reported as such, and not as a missing staple.
    const bool lacksStaple = engine.connection->environment->hellos->certStatusRequestEnable && !hasGoodStaple(engine, chain.getCertificate(0));
    if (validate(chain) != 0)
        refuse(Alert::badCertificate, Code::certificateRefused);
    checkChain(chain);
    if (lacksStaple && insistsOnStaple(engine, chain.getCertificate(0)))
        refuse(Alert::handshakeFailure, Code::Engine::badPeer);
    // The results are stored only after all checks above have passed. The peer's public key is not
    // held back like them: checkChain has already replaced it, since the new CertificateVerify
    // must be verified with the new key.
    const bool isProvenLater = owner.getFlightProcessor()->isPostHandshakeRunOpen();
    ZvtSSLSession& session = *engine.session;
    (isProvenLater ? owner.d_unprovenHostConstraints : session.peerHostConstraints) = findHostConstraints(engine, chain);
    (isProvenLater ? owner.d_unprovenPeerChain : engine.peerCertificateChain) = chain.getChain();
    (isProvenLater ? owner.d_unprovenPeerCertificate : session.peerCertificate) = ZVTBuffer(chain.getDER(0));
}
