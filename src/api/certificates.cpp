#include "api/connectioncalls.h"
#include "attribute/target.h"
#include "certificate/keys.h"
#include "certificate/peerchain.h"
#include "certificate/verdicts.h"
#include "codec/tls/certificate.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/peer.h"
#include "state/registry.h"
#include "state/states.h"

namespace {

bool isChain(ZVTASNCBuffer bytes) {
    try {
        zvtsslData data(bytes);
        SSLV3ASN1CertificateList().decode(data);
        return true;
    } catch (const ZVTException&) {
        return false;
    }
}

ZVTBuffer chainOfOne(ZVTASNCBuffer certificate) {
    SSLV3ASN1Cert entry;
    entry.setValue(ZVTBuffer(certificate));
    zvtsslData chain;
    entry.encode(chain);
    return chain.getBuffer();
}

}  // namespace

int validateChain(SecureSocHandle& connection, ZVTASNCBuffer chain, ChainOwner owner) {
    ZVTSSLSOCLocker locker(&connection);
    const bool isServer = connection.settings.sessionType != ZVT_CLIENT_SESSION;
    SSLHandle engine(ProtocolMask::TLSV12, &connection, owner == ChainOwner::peer ? isServer : !isServer);  // judges the chain; runs no handshake
    beginPeerChain(connection);
    if (!isChain(chain))
        return old2newerr(cms_validateCertChain(engine, chainOfOne(chain)));
    if (!hasNamedCurves(connection, readPeerChain(engine, chain)))
        return ZVT_ERROR_BAD_CERTIFICATE;
    return old2newerr(judgeThroughCache(engine, SSLCertificateList(chain)));
}

int zvt_validate_certificate_chain(void* soc, const void* buffer, int length) {
    return guardedCall("zvt_validate_certificate_chain", Failures::traced, [&]() -> int {
        traceHandle(soc);
        const auto connection = HandleRegistry::instance().connection(soc);
        if (!connection)
            return ZVT_INVALID_HANDLE;
        if (buffer == nullptr || length <= 0)
            return ZVT_INVALID_PARAMETER;
        return answerBesideClose(connection.get(), validateChain(*connection, {buffer, static_cast<unsigned>(length)}, ChainOwner::peer));
    });
}

int zvt_get_last_validation_error(void* soc) {
    return guardedCall("zvt_get_last_validation_error", Failures::silent, [&]() -> int {
        traceHandle(soc);
        const auto connection = HandleRegistry::instance().connection(soc);
        return connection ? connection->lastValidationError.load() : ZVT_INVALID_HANDLE;
    });
}

int zvt_get_cert_by_label(void* handle, const char* label, cms_cert_data_elem_t** elements, int* count) {
    return guardedCall("zvt_get_cert_by_label", Failures::traced, [&]() -> int {
        traceHandle(handle);
        if (label == nullptr || elements == nullptr || count == nullptr)
            return ZVT_INVALID_PARAMETER;
        *elements = nullptr;
        *count = 0;
        const Target target(handle);
        if (!target)
            return ZVT_INVALID_HANDLE;
        if (target.isConnection() ? !isRunning(*target.connection) : target.environment->state != EnvironmentState::initialised)
            return ZVT_INVALID_STATE;
        std::uint32_t found = 0;
        const int code = cms_getCertByLabel(*target.environment->securityContext, label, *elements, found, target.connection.get());
        *count = static_cast<int>(found);
        return old2newerr(code);
    });
}

int zvt_validate_password(void* handle, const char* label, const char* password) {
    return guardedCall("zvt_validate_password", Failures::traced, [&]() -> int {
        traceHandle(handle);
        if (label == nullptr || password == nullptr)
            return ZVT_INVALID_PARAMETER;
        const Target target(handle, Target::Lock::no);
        if (!target)
            return ZVT_INVALID_HANDLE;
        if (target.environment->state == EnvironmentState::opened)
            return ZVT_INVALID_STATE;
        return old2newerr(cms_validatePassword(*target.environment->securityContext, label, password));
    });
}
