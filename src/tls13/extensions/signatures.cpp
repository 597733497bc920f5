// signature_algorithms, signature_algorithms_cert and certificate_authorities: the signatures and certificates that a side accepts.

#include <algorithm>

#include "certificate/keys.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "state/context.h"
#include "state/environment/algorithms.h"
#include "state/environment/hellos.h"
#include "tls13/extensions/processors.h"

namespace {

using Scheme = TLSV13Extension_Signature_Schemes::Signature_Scheme;
using Schemes = std::vector<Scheme>;

bool contains(const Schemes& schemes, std::uint32_t code) {
    return std::ranges::any_of(schemes, [code](const Scheme& scheme) { return scheme.get() == code; });
}

// A server that chooses TLS 1.2 reads signature_algorithms too, but expects pairs of hash and signature there. They have the form of schemes, so
// pairs that are missing from the list are added at its end.
void addOlderPairs(const SSLHandle& engine, Schemes& schemes) {
    if ((engine.enabledProtocols & ProtocolMask::TLSV12) == 0)
        return;
    // The pairs are compared with the schemes that were there on entry, so the list can grow
    // during the loop without affecting the test.
    const Schemes own = schemes;
    ZVTSigAlgList::Values pairs;
    engine.connection->environment->algorithms->sigAlgList.getSigAlgListValues(pairs);
    for (const auto& [hash, signature] : pairs) {
        // The hash becomes the high byte and the signature the low byte: hash 4 and signature 3
        // give 0x0403, the same code as the scheme ecdsa_secp256r1_sha256.
        if (const std::uint32_t code = hash << 8 | signature; !contains(own, code))
            schemes.emplace_back(code);
    }
}

// The schemes of the peer's list that this side accepts, in the peer's order.
Schemes filter(const Schemes& received, const ZVTTLSV13SignatureSchemeList& accepted) {
    Schemes own, common;
    accepted.getSigSchemeListValues(own);
    // Walking the received list keeps the peer's preference: received 0x0804, 0x0403, 0x0401 and
    // accepted 0x0401, 0x0804 give 0x0804, 0x0401. The result is empty if nothing matches, which
    // the callers must check.
    std::ranges::copy_if(received, std::back_inserter(common), [&](const Scheme& scheme) { return contains(own, scheme.get()); });
    return common;
}

}  // namespace

// ---- Schemes ----

void tls13ClientHelloSignatureSchemes::encode(TLSV13SingleExtension& extension) {
    TLSV13Extension_Signature_Schemes offer;
    environment().algorithms->sigSchemes.getSigSchemeListValues<Scheme>(offer.schemes);
    // An empty list here is an error of the local settings, unlike in
    // tls13ClientHelloSignatureSchemesCert::encode, where it just omits the extension.
    if (offer.schemes.empty())
        throwError<ZVTSSLException>(Code::wrongState, "Signature scheme list from api was empty");
    addOlderPairs(engine, offer.schemes);
    // This encode also runs for a second ClientHello, which would otherwise append its pairs to
    // those of the first.
    engine.offeredSignatureAlgorithms.clear();
    for (const Scheme& scheme : offer.schemes)  // for a server that chooses TLS 1.2
        engine.offeredSignatureAlgorithms.emplace_back(scheme.get() >> 8, scheme.get() & 0xFF);
    write(extension, offer);
}

void tls13ClientHelloSignatureSchemes::decode(TLSV13SingleExtension& extension) {
    const auto offer = read<TLSV13Extension_Signature_Schemes>(extension);
    if (offer.schemes.empty())
        refuse(Alert::illegalParameter, Code::badMessage);
    // An empty offer is malformed and was refused above. A proper offer without a common scheme is
    // a failed negotiation, so it gets handshake_failure instead.
    owner.d_peerSignatureSchemes = filter(offer.schemes, environment().algorithms->sigSchemesAllowed);
    if (owner.d_peerSignatureSchemes.empty())
        refuse(Alert::handshakeFailure, Code::unsupported);
    // The peer's list also applies to certificates, unless signature_algorithms_cert follows. Certificates may be signed with schemes from either
    // list of this side.
    owner.d_peerCertSignatureSchemes = filter(offer.schemes, environment().algorithms->sigSchemesCertAllowed);
    // Appending makes the list non-empty even if no certificate scheme matched. Schemes that are
    // in both lists appear twice: with 0x0403 accepted for certificates and 0x0403, 0x0804 for
    // signatures, an offer of these two gives 0x0403, 0x0403, 0x0804.
    std::ranges::copy(owner.d_peerSignatureSchemes, std::back_inserter(owner.d_peerCertSignatureSchemes));
    present = true;
}

void tls13ClientHelloSignatureSchemesCert::encode(TLSV13SingleExtension& extension) {
    TLSV13Extension_Signature_Schemes_Certificate offer;
    environment().algorithms->sigSchemesCert.getSigSchemeListValues<Scheme>(offer.schemes);
    // The extension is optional. Without it, the peer applies signature_algorithms to certificates
    // too.
    if (offer.schemes.empty())
        return;
    addOlderPairs(engine, offer.schemes);
    write(extension, offer);
}

void tls13ClientHelloSignatureSchemesCert::decode(TLSV13SingleExtension& extension) {
    const auto offer = read<TLSV13Extension_Signature_Schemes_Certificate>(extension);
    if (offer.schemes.empty())
        refuse(Alert::illegalParameter, Code::badMessage);
    // Replaces the list that tls13ClientHelloSignatureSchemes::decode has derived. This step must
    // therefore run after that one, or its result would be overwritten.
    owner.d_peerCertSignatureSchemes = filter(offer.schemes, environment().algorithms->sigSchemesCertAllowed);
    if (owner.d_peerCertSignatureSchemes.empty())
        refuse(Alert::handshakeFailure, Code::unsupported);
    present = true;
}

// ---- Authorities ----

void tls13CertificateRequestCertificateAuthorities::encode(TLSV13SingleExtension& extension) {
    const ZVTBuffer names = environment().hellos->certReqDnListEnable ? engine.context->caNameList : ZVTBuffer();
    traceMessage(
        [&](std::ostream& out) { out << "tls13CertificateRequestCertificateAuthorities::encode dnlist size = " << names.getLength() << '\n'; });
    // All extensions of a message share 65535 bytes. Names that do not fit are omitted.
    constexpr unsigned longestList = 64000, lengthSize = 2;
    unsigned length = 0;
    TLSV13Extension_CertificateAuthorities request;
    // Each pass takes one name off the data, including names that are then skipped, so the loop
    // ends when the list is used up.
    for (zvtsslData data(names); data.getRemaining() != 0;) {
        TLSV13Extension_CertificateAuthorities::DistinguishedName authority;
        authority.decode(data);
        // Two bytes for the length prefix are counted with each name. With 63950 bytes used, a
        // name of 98 bytes needs 100 and is skipped, but a later one of 48 bytes needs 50 and
        // still fits, giving exactly 64000.
        const unsigned size = lengthSize + authority.name.length;
        if (length + size > longestList)
            continue;
        length += size;
        request.authorities.push_back(std::move(authority));
    }
    // The extension must not carry an empty list, so without names it is left out.
    if (!request.authorities.empty())
        write(extension, request);
}

// Collects the names from the certificate_authorities extensions of the request into one buffer
// and lets cms_processServerIssuersList work on it. That call is also made when there are no
// names, with an empty buffer.
void tls13CertificateRequestCertificateAuthorities::chooseCertificate(TLSV13ExtensionList& request) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, traceNames.decode);
    zvtsslData names;
    for (unsigned i = 0; i < request.count(); ++i) {
        if (request.at(i).extension_type.get() != ExtensionType::certificateAuthorities)
            continue;
        auto sent = read<TLSV13Extension_CertificateAuthorities>(request.at(i));
        if (sent.authorities.empty())
            traceMessage("Empty DN List");
        for (auto& authority : sent.authorities)
            authority.encode(names);
    }
    const int result = cms_processServerIssuersList(engine, names.getBuffer());
    // This code is tested before the general one so that it is reported as certificateRefused.
    // Other non-zero results become wrongState, and the alert is the same for both.
    if (result == Code::badCertificate)
        refuse(Alert::handshakeFailure, Code::certificateRefused);
    if (result != 0)
        refuse(Alert::handshakeFailure, Code::wrongState);
}
