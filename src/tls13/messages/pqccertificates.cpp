// Certificate and CertificateVerify in the post-quantum mode. A side with two key labels sends each message twice in one: first for its post-quantum
// key, then for its classical one. All others send the plain messages. In each direction, the Certificate determines the form.

#include <algorithm>
#include <utility>

#include "certificate/keys.h"
#include "cms/asn1/utility.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment/chains.h"
#include "state/states.h"
#include "tls13/messages/certificates.h"

namespace {

// Whether the serial number is the hash of the other certificate: either its exact bytes, or the positive number that they represent.
bool namesBySerialNumber(const ZVTASNx509Certificate& naming, const ZVTASNx509Certificate& named) {
    const ZVTBuffer digest = ZVTKRYUtility::digestData_SHA256(named.getDER());
    const ZVTASNCBuffer serialNumber = naming.tbsCertificate().serialNumber.getValue();
    return serialNumber == ZVTASNCBuffer(digest) || serialNumber == ZVTASNCBuffer(ZVTASNInteger::fromUnsigned(digest).getValue());
}

// Whether both certificates name the same holder and issuer, and the serial number of one of them is the hash of the other. This shows that the
// issuer has intended them as a pair.
bool areBound(const ZVTASNx509Certificate& a, const ZVTASNx509Certificate& b) {
    using ZVTASNUtility::getRFC2253String;
    return getRFC2253String(a.subject()) == getRFC2253String(b.subject()) && getRFC2253String(a.issuer()) == getRFC2253String(b.issuer()) &&
           (namesBySerialNumber(a, b) || namesBySerialNumber(b, a));
}

ZVTASNx509Certificate leafOf(TLSV13Certificate& part) {
    return ZVTASNx509Certificate(part.certificate_entries.list.at(0).cert_data.getValue());
}

bool hasEmptyPart(TLSV13PQCCertificate& both) {
    return both.PQCcertificate.certificate_entries.list.empty() || both.certificate.certificate_entries.list.empty();
}

// A client's callback may have chosen another key, or none.
bool isPairChosen(const SSLHandle& engine) {
    if (engine.isServer || engine.connection->environment->chains->clientCertCallback == nullptr)
        return true;
    const ZVTKeyRecord* const chosen = engine.localKeyRecord;
    return chosen != nullptr && std::ranges::any_of(engine.connection->settings.keyLabelList,
                                                    [&](std::string_view label) { return label == std::string_view(chosen->label); });
}

// Two classical keys prove no more than one, so such a pair is reported as a fallback. Otherwise the application could believe that both sides have
// signed with ML-DSA, although only one has.
void noteKindOfPair(SSLHandle& engine, const ZVTKRYKey& postQuantumKey) {
    if (postQuantumKey.getAlgorithm() != ZVTKRYKey::Dilithium)
        engine.connection->settings.pqcDemoCertFallback = true;
}

// The classical signature also covers the post-quantum one, as if that were another message of the transcript.
ZVTBuffer asTranscriptEntry(TLSV13CertificateVerify& part) {
    TLSV13Handshake message;
    writeBody(message, HandshakeType::messageHash, part);
    zvtsslData encoded;
    message.encode(encoded);
    return encoded.takeBuffer();
}

}  // namespace

bool hasHybridKeys(const SSLHandle& engine) {
    return engine.connection->settings.keyLabelList.size() == 2;
}

int selectHybridKey(SSLHandle& engine, HybridKey which) {
    const ZVTString label(std::string_view(engine.connection->settings.keyLabelList[static_cast<std::size_t>(which)]));
    const int code = cms_setSSLKey(label, KeyRole::server, engine);  // with KeyRole::client, a missing key would be no failure
    if (code != 0)
        traceMessage("bad label?", ZVTTraceMask::failure);
    return code;
}

// ---- Certificate ----

void tls13PQCCertificate::encodePart(HybridKey key, TLSV13Certificate& part) {
    if (const int code = selectHybridKey(engine, key); code != 0)
        refuse(Alert::handshakeFailure, code);
    TLSV13Handshake single;
    tls13Certificate(&owner, &engine).encode(single);
    readBody(single, part);
}

void tls13PQCCertificate::encode(TLSV13Handshake& message) {
    owner.d_ownPqcKeyRecord = nullptr;
    if (hasHybridKeys(engine) && isPairChosen(engine)) {
        TLSV13PQCCertificate both;
        encodePart(HybridKey::postQuantum, both.PQCcertificate);
        ZVTKeyRecord* const postQuantumKey = engine.localKeyRecord;
        encodePart(HybridKey::classical, both.certificate);  // this key remains the current one
        if (!hasEmptyPart(both)) {                           // a client omits a chain that the server would not accept
            owner.d_ownPqcKeyRecord = postQuantumKey;
            noteKindOfPair(engine, postQuantumKey->privateKey);
            traceMessage([&](std::ostream& out) { both.display(out, 0, " "); }, ZVTTraceMask::dump);
            writeBody(message, HandshakeType::certificate, both);
            return;
        }
    }
    traceMessage("not configured for dilithium?", ZVTTraceMask::failure);
    engine.connection->settings.pqcDemoCertFallback = true;
    tls13Certificate(&owner, &engine).encode(message);
}

void tls13PQCCertificate::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::certificate);
    tls13Certificate plain(&owner, &engine);
    TLSV13PQCCertificate both;
    try {
        readBody(message, both);
    } catch (const ZVTException&) {
        engine.connection->settings.pqcDemoCertFallback = true;
        plain.decode(message);
        return;
    }
    const ZVTASNCBuffer context = both.certificate.certificate_request_context.getValue();
    if (hasEmptyPart(both) || !(context == ZVTASNCBuffer(both.PQCcertificate.certificate_request_context.getValue())))
        refuse(Alert::illegalParameter, Code::badMessage);
    plain.checkContext(context);
    // If an event interrupts the check of the second chain, this message is processed again. The first chain then keeps its verdict.
    if (!owner.d_peerPqcPublicKey) {
        plain.take(both.PQCcertificate);
        owner.d_peerPqcPublicKey = engine.peerPublicKey;
        noteKindOfPair(engine, *owner.d_peerPqcPublicKey);
    }
    plain.take(both.certificate);
    owner.d_arePeerCertificatesBound = areBound(leafOf(both.PQCcertificate), leafOf(both.certificate));
}

// ---- CertificateVerify ----

void tls13PQCCertificateVerify::encode(TLSV13Handshake& message) {
    tls13CertificateVerify plain(&owner, &engine);
    if (owner.d_ownPqcKeyRecord == nullptr) {
        plain.encode(message);
        return;
    }
    TLSV13PQCCertificateVerify both;
    ZVTKeyRecord* const classicalKey = std::exchange(engine.localKeyRecord, owner.d_ownPqcKeyRecord);
    plain.prove(both.PQCverifyData, HybridKey::postQuantum);
    engine.localKeyRecord = classicalKey;
    plain.prove(both.verifyData, HybridKey::classical, asTranscriptEntry(both.PQCverifyData));
    traceMessage([&](std::ostream& out) { both.display(out, 0, " "); }, ZVTTraceMask::dump);
    writeBody(message, HandshakeType::certificateVerify, both);
}

// Each half is verified with the key of its own certificate, so that one stolen key is not sufficient.
void tls13PQCCertificateVerify::decode(TLSV13Handshake& message) {
    tls13CertificateVerify plain(&owner, &engine);
    if (!owner.d_peerPqcPublicKey) {
        plain.decode(message);
        return;
    }
    demandType(message, HandshakeType::certificateVerify);
    TLSV13PQCCertificateVerify both;
    readBody(message, both);

    std::optional<ZVTKRYKey> other = std::exchange(owner.d_peerPqcPublicKey, std::nullopt);  // a later Certificate starts anew
    engine.peerPublicKey.swap(other);
    const bool isFirstGood = plain.isProven(both.PQCverifyData, HybridKey::postQuantum);
    traceMessage(isFirstGood ? " PQC hash did     match" : " PQC hash did not match", ZVTTraceMask::failure);
    engine.peerPublicKey.swap(other);
    const bool isSecondGood = plain.isProven(both.verifyData, HybridKey::classical, asTranscriptEntry(both.PQCverifyData));
    traceMessage(isSecondGood ? "~PQC hash did     match" : "~PQC hash did not match", ZVTTraceMask::failure);

    if (isFirstGood && isSecondGood && owner.d_arePeerCertificatesBound)
        return;
    traceMessage(" A PQC hash or check did not match", ZVTTraceMask::failure);
    refuse(Alert::decryptError, Code::badPeer);
}
