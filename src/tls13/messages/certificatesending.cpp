// The certificates that this side sends.

#include "certificate/keys.h"
#include "certificate/testers.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/resumable.h"
#include "state/connection.h"
#include "state/environment.h"
#include "tls13/extensions/blocks.h"
#include "tls13/keys/schemes.h"
#include "tls13/messages/certificates.h"

// Whether the peer accepts the signatures on this chain. If not, a client sends an empty list, and a server gives up.
bool tls13Certificate::isChainFit(const SSLCertificateList& chain) {
    std::vector<std::uint32_t> schemes;
    for (const auto& scheme : owner.d_peerCertSignatureSchemes)
        schemes.push_back(scheme.get());
    // Nonzero means that the chain passed.
    if (tls13CheckCertificateSignatureScheme(chain, std::move(schemes), engine)() != 0)
        return true;
    traceMessage("tls13CheckCertificateSignatureScheme test failed");
    return false;
}

void tls13Certificate::addEntries(TLSV13Certificate& certificate, const SSLCertificateList& chain) {
    // The flags are set on a copy, because the caller's list is const and is still needed in full
    // for the self-signed test below.
    SSLCertificateList shown = chain;
    shown.includeRoot = !engine.connection->settings.certificateMessageNoRoot;
    shown.includeChain = !engine.connection->settings.certificateMessageNoChain;
    ZVTBuffer bytes;
    shown.encode(bytes);
    // Encoding applies the two flags, and reading the result back yields just the certificates to
    // send. If the root is left out of a chain of three, the loop sees two.
    const SSLCertificateList sent(bytes);
    for (unsigned i = 0; i < sent.count(); ++i) {
        auto& entry = certificate.certificate_entries.list.addChild(TLSV13Certificate::CertificateEntry());
        entry.cert_data.setValue(sent.getDER(i));
        // Only the first entry, the own certificate, can carry a staple. A self-signed certificate
        // gets none, as it has no separate issuer to vouch for its status.
        if (i != 0 || !engine.statusRequestAccepted || ZVTKRYUtility::isSelfSigned(chain.getCertificate(0)))
            continue;
        tls13CertificateEntryExtns extensions(&owner, &engine);
        extensions.setStatusWanted();
        extensions.encode(entry.extensions.list);
    }
}

void tls13Certificate::encode(TLSV13Handshake& message) {
    TLSV13Certificate certificate;
    ZVTASNCBuffer own;
    // The bytes in `own` serve only for this test. The chain that is sent comes from the key
    // record.
    const bool hasChain = cms_getMyCertChain(engine, own) == 0 && !own.empty();
    // Only a server fails here. A client without a certificate goes on and sends an empty list,
    // which is how TLS 1.3 lets it decline.
    if (!hasChain && engine.isServer) {
        traceMessage("Server cert chain is empty or not available");
        refuse(Alert::badCertificate, Code::noCertificate);
    }
    bool isShown = hasChain;
    if (hasChain) {
        const SSLCertificateList chain(*engine.localKeyRecord);
        isShown = isChainFit(chain);
        if (!isShown && engine.isServer)
            refuse(Alert::badCertificate, Code::noCertificate);
        checkKeySizes(chain, Code::unusableCertificate);
        if (engine.isServer)
            checkKeyUsage(chain, Code::noCertificate);
        if (isShown)
            addEntries(certificate, chain);
    }
    if (!isShown)
        traceMessage("NO CERTIFICATE.");
    const SecureSocHandle& soc = *engine.connection;
    if (!engine.isServer) {
        // In TLS 1.3 a CertificateVerify follows only a non-empty list, so this must reflect what
        // was really put into the message, not whether a chain exists.
        engine.certificateOwed = isShown;
        // Returns the context that tls13CertificateRequest::decodeContext stored. The server looks
        // it up in checkContext, so a changed value would be refused.
        if (soc.settings.postHandshakeAuthEnable)
            certificate.certificate_request_context.setValue(soc.certRequestContext);
        noteCertificateAnswer(engine);
    } else {
        engine.session->localCertificateDigest = getLocalCertificateDigest(engine);
    }
    writeBody(message, HandshakeType::certificate, certificate);
}
