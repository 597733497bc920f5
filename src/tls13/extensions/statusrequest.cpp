// status_request: one side requests an OCSP answer about the other's certificate, which is sent together with the certificate.

#include "certificate/staples.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/environment/hellos.h"
#include "state/environment/revocation.h"
#include "tls13/extensions/processors.h"

// ---- The request ----

void tls13ClientHelloStatusRequest::encode(TLSV13SingleExtension& extension) {
    if (environment().hellos->certStatusRequestEnable)
        writeWhole(extension, tls13SharedMethod<TLSExtnMethod::CSR>(owner, engine).getExtensionRequest());
}

// The request of a server has an empty body, because clients may refuse anything else (RFC 8446, 4.4.2.1).
void tls13CertificateRequestStatusRequest::encode(TLSV13SingleExtension& extension) {
    if (!environment().hellos->certStatusRequestEnable)
        return;
    extension = TLSV13SingleExtension(ExtensionType::statusRequest, {});
    engine.session->statusRequestOffered = engine.statusRequestSent = true;
    // Set by hand, because the extension is built directly here and not through write.
    present = true;
}

void tls13ClientHelloStatusRequest::decode(TLSV13SingleExtension& extension) {
    // Cleared before the early return, so that tls13CertificateEntryStatusRequest::encode does not
    // answer on the strength of an earlier request.
    engine.statusRequestAccepted = false;
    // The request is ignored, not refused, if status requests are off or there is no source for an
    // answer. Either ocspEnable or a configured URL is enough as a source.
    if (!environment().hellos->certStatusRequestEnable || (!environment().revocation->ocspEnable && environment().revocation->ocspUrl.empty()))
        return;
    const std::optional<SSLV3Extension_CSR> request = TLSExtnMethod::tryDecode<SSLV3Extension_CSR>(TLSExtnMethod::encodeExtension(extension));
    if (!request) {
        traceMessage("CSR Not valid");
        refuse(Alert::decodeError, Code::badMessage);
    }
    // On a client, statusRequestExtensions belongs to its own request, and is needed to check the server's answer.
    ZVTBuffer& extensions = engine.isServer ? engine.statusRequestExtensions : owner.d_requestedStatusExtensions;
    // The choice by isServer must match the one in tls13CertificateEntryStatusRequest::encode,
    // which reads these bytes back from the same place.
    extensions = request->request.request_extensions.getValue();
    if (!TLSExtnMethod::areOCSPRequestExtensions(extensions)) {
        traceMessage("CSR Length Not valid");
        refuse(Alert::decodeError, Code::badMessage);
    }
    // Reached only when the whole request was well formed. The first flag outlives this processor
    // and later permits the answer.
    engine.statusRequestAccepted = present = true;
}

// ---- The answer ----

void tls13CertificateEntryStatusRequest::encode(TLSV13SingleExtension& extension) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CertificateEntryStatusRequest::encode");
    if (!engine.statusRequestAccepted)
        return;
    TLSV13Extension_StatusRequest_CertificateEntry answer;
    answer.status.status_type.set(StatusType::ocsp);
    tls13SharedMethod<TLSExtnMethod::CSR>(owner, engine)
        .generateOCSPResponse(answer.status, engine.isServer ? engine.statusRequestExtensions : owner.d_requestedStatusExtensions);
    // If no OCSP response could be had, the certificate is sent without the extension, not with an
    // empty one.
    if (answer.status.response.length != 0)
        write(extension, answer);
}

void tls13CertificateEntryStatusRequest::decode(TLSV13SingleExtension& extension) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CertificateEntryStatusRequest::decode");
    auto answer = read<TLSV13Extension_StatusRequest_CertificateEntry>(extension);
    try {
        // Checks the response against the certificate in entry, so staples and entry must be set
        // for that certificate before decode is called.
        staples->check(entry, answer.status.response.getValue());
    } catch (const ZVTSSLException& failure) {
        failure.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        // A non-zero extra value is the alert to send: 113 would go out as
        // bad_certificate_status_response. Zero means that the failure names no alert, so the
        // exception is passed on unchanged.
        if (failure.getExtra() == 0)
            throw;
        refuse(static_cast<unsigned>(failure.getExtra()), Code::Engine::badMessage);
    }
    present = true;
}
