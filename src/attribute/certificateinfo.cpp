// Descriptions of certificates for the application, and the lists from which a client's certificate callback chooses.

#include "attribute/getterstorage.h"
#include "attribute/target.h"
#include "certificate/information.h"
#include "certificate/keys.h"
#include "state/frame.h"
#include "state/handle.h"
#include "state/peer.h"
#include "state/states.h"

namespace {

// References to the application's own variables. The entry point has already set them to null and
// 0, so a describing function that returns early leaves a defined, empty result.
struct Elements {
    cms_cert_data_elem_t*& first;
    int& count;
};

// Created on first request, and again after a renegotiation has brought another certificate.
int describePeer(const Target& target, Elements elements) {
    // A peer without a certificate is not an error: the call succeeds and the result stays null
    // and 0.
    const ZVTASNCBuffer certificate = getReportedPeer(*target.connection->sslHandle).getCertificate();
    if (certificate.empty())
        return ZVT_OK;
    GetterStorage& storage = getGetterStorage(target);
    const std::lock_guard lock(storage.lock);
    // Comparing the whole certificate makes repeated calls return the same array. A different
    // certificate adds an entry and removes none, so an array handed out before a renegotiation is
    // not replaced by the new one. The lock covers search and insertion, so two threads cannot
    // both add the same certificate.
    auto known = std::find_if(storage.peerCertificates.begin(), storage.peerCertificates.end(),
                              [&](const auto& candidate) { return candidate->certificate.compare(certificate) == 0; });
    if (known == storage.peerCertificates.end()) {
        auto made = std::make_unique<GetterStorage::PeerCertificate>();
        made->certificate = ZVTBuffer(certificate);
        CertDataArray& description = made->description;
        // The entry joins the storage only after this has succeeded. On an error the unfinished
        // entry is destroyed, and the next request tries again.
        if (const int error =
                cms_getNewCertData(certificate, description.elements, description.count, &target.connection->context->algorithmFactory, {}))
            return old2newerr(error);
        known = storage.peerCertificates.insert(known, std::move(made));
    }
    elements.first = (*known)->description.elements;
    elements.count = static_cast<int>((*known)->description.count);
    return ZVT_OK;
}

// Describes the key that the connection uses, or else the default key; for an environment, the key with its label. The array belongs to the key.
int describeOwn(const Target& target, Elements elements) {
    const ZVTKeyRecord* const used = target.isConnection() ? target.connection->sslHandle->localKeyRecord : nullptr;
    // Three cases: a connection with a key record uses that key's label, a connection without one
    // uses an empty label, and an environment uses the label from its settings.
    const ZVTString label = used != nullptr ? used->label : target.isConnection() ? ZVTString() : target.settings().keyLabel;
    const std::shared_ptr<ZVTContext> context = target.isConnection() ? target.connection->context : target.environment->securityContext;
    // The lookup counts in an unsigned 32-bit variable while the application has an int, hence the
    // detour through a local variable.
    std::uint32_t count = 0;
    const int error = cms_getCertByLabel(*context, label, elements.first, count, target.connection.get());
    elements.count = static_cast<int>(count);
    return error == 0 ? ZVT_OK : old2newerr(error);
}

// The describing functions dereference sslHandle or securityContext without a test, so this must
// hold before either is called. A connection also qualifies while peerInQuestion is set, even if
// it does not yet count as running.
bool isRunning(const Target& target) {
    if (target.isConnection())
        return target.connection->sslHandle && (isRunning(*target.connection) || target.connection->peerInQuestion != nullptr);
    return target.environment->state == EnvironmentState::initialised && target.environment->securityContext;
}

}  // namespace

int zvt_attribute_get_cert_info(void* handle, int id, cms_cert_data_elem_t** elements, int* count) {
    return guardedCall("zvt_attribute_get_cert_info", Failures::traced, [&]() -> int {
        traceHandle(handle);
        if (elements == nullptr || count == nullptr)
            return ZVT_INVALID_PARAMETER;
        *elements = nullptr;
        *count = 0;
        const Target target(handle);
        if (!target)
            return ZVT_INVALID_HANDLE;
        // Precedes the choice by id, so an unknown id on a handle that is not running gives
        // ZVT_INVALID_STATE.
        if (!isRunning(target))
            return ZVT_INVALID_STATE;
        switch (id) {
            case ZVT_CERT_INFO_PEER:
                return target.isConnection() ? describePeer(target, {*elements, *count}) : ZVT_INVALID_HANDLE;
            case ZVT_CERT_INFO_LOCAL:
                return describeOwn(target, {*elements, *count});
            default:
                return ZVT_ATTRIBUTE_INVALID_ID;
        }
    });
}

// The result is a plain pointer to a list that the connection still owns, so the application must
// not free it. It is null if the connection has no such list. On an error, the application's
// variable is left untouched.
int zvt_attribute_get_data(void* soc, int id, void** result) {
    return guardedCall("zvt_attribute_get_data", Failures::traced, [&]() -> int {
        traceHandle(soc);
        if (result == nullptr)
            return ZVT_INVALID_PARAMETER;
        const Target target(soc);
        if (!target.isConnection())
            return ZVT_INVALID_HANDLE;
        switch (id) {
            case ZVT_DATA_ACCEPTABLE_KEY_LABELS:
                *result = target.connection->acceptableKeyLabels.get();
                return ZVT_OK;
            case ZVT_DATA_ACCEPTABLE_CA_NAMES:
                *result = target.connection->acceptableCaNames.get();
                return ZVT_OK;
            default:
                return ZVT_ATTRIBUTE_INVALID_ID;
        }
    });
}
