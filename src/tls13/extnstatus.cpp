// status_request: one side asks for an OCSP answer about the other's certificate, which comes beside the certificate.

#include "certificate/list.h"
#include "cms/base/trace.h"
#include "cms/trust/validation.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/protocolmanager.h"
#include "extension/methods.h"
#include "tls13/extnprocessors.h"

namespace {

constexpr const char* wrongType = "Extn type was not a status_request type.";

TLSExtnMethod::CSR makeMethod(SSLHandle& connection) {
    return {&connection, connection.protocolManager->getProtocol().get()};
}

// An answer is judged for the first certificate of the handle's chain. For another one the chain begins there for a moment, and what was found out
// about the others stays.
class ChainFrom {
public:
    // Takes copies of the chain and of each validator's flags, but only a reference to the
    // validators. Their number must not grow while this object lives, because the destructor uses
    // their index for d_known too.
    ChainFrom(SSLHandle& connection, unsigned entry)
        : d_connection(connection), d_chain(connection.peerCertificateChain), d_validators(connection.connection->d_valManagerPtr->getValidators()) {
        for (const ZVTValidator& validator : d_validators)
            d_known.push_back(validator.KnownOCSPRevocationResponses);
        zvtsslData rest(d_chain);
        // Each certificate in the chain has a three-byte length before it, so decoding one skips
        // it: with entry 2, two are skipped and the third comes first. The connection gets the
        // shortened chain last; if decoding throws, no destructor runs, but nothing has been
        // changed yet.
        for (unsigned i = 0; i < entry; ++i)
            zvtsslDissector_Length3ByteVector().decode(rest);
        connection.peerCertificateChain = rest.readRest();
    }
    ~ChainFrom() {
        d_connection.peerCertificateChain = std::move(d_chain);
        for (std::size_t i = 0; i < d_validators.size(); ++i) {
            std::vector<bool>& found = d_validators[i].KnownOCSPRevocationResponses;
            // Verification may leave a shorter or a longer list than before. The flags are joined,
            // so {1, 0} from before and {0, 0, 1} from now give {1, 0, 1}.
            found.resize(std::max(found.size(), d_known[i].size()));
            for (std::size_t k = 0; k < d_known[i].size(); ++k)
                found[k] = found[k] || d_known[i][k];
        }
    }
    ChainFrom(const ChainFrom&) = delete;
    ChainFrom& operator=(const ChainFrom&) = delete;

private:
    SSLHandle& d_connection;
    ZVTBuffer d_chain;
    std::vector<ZVTValidator>& d_validators;
    std::vector<std::vector<bool>> d_known;
};

}  // namespace

// ---- The request ----

void tls13ClientHelloStatusRequest::encode(TLSV13SingleExtension& extension) {
    if (!environment().certStatusRequestEnable)
        return;
    const ZVTBuffer request = makeMethod(connection).getExtensionRequest();
    if (request.empty())
        return;
    // The request arrives as a complete encoded extension, so it is decoded into place instead of
    // being written from fields.
    zvtsslData data(request);
    extension.decode(data);
    present = true;
}

// Some clients refuse anything but an empty body.
void tls13CertificateRequestStatusRequest::encode(TLSV13SingleExtension& extension) {
    if (!environment().certStatusRequestEnable)
        return;
    extension = TLSV13SingleExtension(ExtensionType::statusRequest, {});
    connection.session->statusRequestOffered = true;
    present = true;
}

void tls13ClientHelloStatusRequest::decode(TLSV13SingleExtension& extension) {
    if (extension.extension_type.get() != ExtensionType::statusRequest)
        throwError<ZVTSSLException>(Code::wrongState, wrongType);
    // Cleared first, so that the early exits below leave it false even if an earlier hello had set
    // it. The encoder for certificate entries answers only if it is true.
    connection.statusRequestAccepted = false;
    // Without a source for OCSP answers the request is ignored before it is parsed, so a malformed
    // one is not refused either.
    if (!environment().certStatusRequestEnable || (!environment().ocspEnable && environment().ocspUrl.empty()))
        return;
    const std::optional<SSLV3Extension_CSR> request = TLSExtnMethod::tryDecode<SSLV3Extension_CSR>(TLSExtnMethod::encodeExtension(extension));
    if (!request) {
        traceMessage("CSR Not valid");
        refuse(Alert::decodeError, Code::badMessage);
    }
    // A client keeps those of its own request, to check the server's answer.
    ZVTBuffer& extensions = connection.isServer ? connection.statusRequestExtensions : owner.d_requestedStatusExtensions;
    extensions = request->request.request_extensions.getValue();
    if (!TLSExtnMethod::areOCSPRequestExtensions(extensions)) {
        traceMessage("CSR Length Not valid");
        refuse(Alert::decodeError, Code::badMessage);
    }
    connection.statusRequestAccepted = present = true;
}

// ---- The answer ----

void tls13CertificateEntryStatusRequest::encode(TLSV13SingleExtension& extension) {
    if (!connection.statusRequestAccepted)
        return;
    TLSV13Extension_StatusRequest_CertificateEntry answer;
    answer.status.status_type.set(StatusType::ocsp);
    makeMethod(connection).generateOCSPResponse(answer.status);
    // Without a response the extension is left out, and the certificate goes without it.
    if (answer.status.response.length != 0)
        write(extension, answer);
}

void tls13CertificateEntryStatusRequest::decode(TLSV13SingleExtension& extension) {
    auto answer = read<TLSV13Extension_StatusRequest_CertificateEntry>(extension, wrongType);
    try {
        if (entry == 0) {
            makeMethod(connection).verifyOCSPResponse(answer.status);
        } else {
            // Needs a name: a temporary object would put the whole chain back before the
            // verification. It is destroyed before the handler below runs, so an alert finds the
            // connection restored.
            const ChainFrom chain(connection, entry);
            makeMethod(connection).verifyOCSPResponse(answer.status);
        }
    } catch (const ZVTSSLException& failure) {
        failure.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        // The extra value is the number of the alert to send; with 0 there is none, and the
        // exception passes on unchanged.
        if (failure.getExtra() == 0)
            throw;
        refuse(static_cast<unsigned>(failure.getExtra()), Code::Engine::badMessage);
    }
    present = true;
}
