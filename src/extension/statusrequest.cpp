// status_request and status_request_v2: a client asks the server to staple OCSP answers about its certificates.

#include "cms/asn1/utility.h"
#include "cms/trust/ocsp.h"
#include "extension/methods.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/hellos.h"
#include "state/environment/revocation.h"

namespace TLSExtnMethod {

namespace {

// The extensions of the request, which are also stored to check the answer's nonce. Empty if nonces are switched off.
ZVTBuffer makeRequestExtensions(const SSLHandle& shp) {
    const EnvironmentHandle& environment = *shp.connection->environment;
    if (!environment.revocation->ocspNonceGenerationEnable)
        return {};
    ZVTASNOcspRequest request;
    request.generateNonce = true;
    if (environment.revocation->ocspNonceSize != 0)
        request.nonceSize = environment.revocation->ocspNonceSize;
    return ZVTASNUtility::getDEREncoding(request.generateRequestExtensions(&shp.context->algorithmFactory));
}

bool isStaplingServer(const SSLHandle& shp, bool isEnabled) {
    const EnvironmentHandle& environment = *shp.connection->environment;
    return shp.session->newSession && isEnabled && (environment.revocation->ocspEnable || !environment.revocation->ocspUrl.empty());
}

}  // namespace

bool areOCSPRequestExtensions(ZVTASNCBuffer der) {
    if (der.empty())
        return true;
    try {
        ZVTASNx509Extensions extensions;
        ZVTASNUtility::setDEREncoding(extensions, der);
        return true;
    } catch (const ZVTException&) {
        return false;
    }
}

// ---- One answer, for the server's own certificate ----

ZVTBuffer CSR::getExtensionRequest() {
    shp.statusRequestAcknowledged = false;
    if (!(session().newSession ? environment().hellos->certStatusRequestEnable : session().statusRequestOffered))
        return {};
    shp.statusRequestExtensions = makeRequestExtensions(shp);
    SSLV3Extension_CSR extension;
    extension.request.request_extensions.setValue(shp.statusRequestExtensions);
    session().statusRequestOffered = shp.statusRequestSent = true;
    return encodeExtension(extension);
}

void CSR::parseExtensionReply(ZVTASNCBuffer extension) {
    checkEmptyReply<SSLV3Extension_CSR>(extension, "CSR Not valid", "CSR Length Not valid as it must be an empty reply");
    shp.statusRequestAcknowledged = true;
}

ZVTBuffer CSR::parseExtensionRequest(ZVTASNCBuffer extension) {
    shp.statusRequestAccepted = false;
    if (!isStaplingServer(shp, environment().hellos->certStatusRequestEnable))
        return {};
    const auto request = decode<SSLV3Extension_CSR>(extension, "CSR Not valid");
    shp.statusRequestExtensions = request.request.request_extensions.getValue();
    if (!areOCSPRequestExtensions(shp.statusRequestExtensions))
        refuse(Alert::decodeError, "CSR Length Not valid");
    shp.statusRequestAccepted = true;
    return encodeExtension(type);
}

// ---- One answer for each certificate of the chain ----

ZVTBuffer MCSR::getExtensionRequest() {
    shp.statusRequestV2Acknowledged = false;
    if (!(session().newSession ? environment().hellos->multipleCertStatusRequestEnable : session().statusRequestOffered))
        return {};
    shp.multiStatusRequestExtensions = makeRequestExtensions(shp);
    constexpr unsigned bothLengths = 4;
    SSLV3Extension_CSRV2 extension;
    CertificateStatusRequestItemV2& item = extension.list.addChild(CertificateStatusRequestItemV2());
    item.request_length.set(bothLengths + shp.multiStatusRequestExtensions.getLength());
    item.request_extensions.setValue(shp.multiStatusRequestExtensions);
    session().statusRequestOffered = shp.statusRequestSent = true;
    return encodeExtension(extension);
}

void MCSR::parseExtensionReply(ZVTASNCBuffer extension) {
    if (!readBody(extension, "MCSR Length Not valid as it must be an empty reply").empty())
        refuse(Alert::decodeError, "MCSR Length Not valid as it must be an empty reply");
    shp.statusRequestV2Acknowledged = true;
}

ZVTBuffer MCSR::parseExtensionRequest(ZVTASNCBuffer extension) {
    shp.statusRequestV2Accepted = false;
    if (!isStaplingServer(shp, environment().hellos->multipleCertStatusRequestEnable))
        return {};
    const auto request = decode<SSLV3Extension_CSRV2>(extension, "CSR Not valid");
    if (request.list.empty())
        refuse(Alert::decodeError, "MCSR certificateStatusRequestListV2 size is 0");
    shp.multiStatusRequestExtensions = request.list.at(0).request_extensions.getValue();
    if (!areOCSPRequestExtensions(shp.multiStatusRequestExtensions))
        refuse(Alert::decodeError, "CSR Length Not valid");
    shp.statusRequestV2Accepted = true;
    return encodeExtension(type);
}

}  // namespace TLSExtnMethod
