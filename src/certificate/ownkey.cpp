// Which own key a connection uses, and information about it.

#include <algorithm>

#include "certificate/agents.h"
#include "certificate/information.h"
#include "certificate/keys.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/frame.h"
#include "state/validation.h"

namespace {

// With a purpose filter, the result can still be a key that does not fit the filter, because the
// lookup falls back to the label alone.
ZVTKeyRecord* findKey(const SSLHandle& engine, const ZVTString& label, bool useSingleKey) {
    const std::vector<ZVTConstString>& usages = engine.connection->settings.ekuFilterList;
    return usages.empty() ? engine.context->GetKeyByLabel(label, useSingleKey)
                          : engine.context->GetKeyByLabelAndCertByEKU(label, usages, useSingleKey);
}

}  // namespace

int cms_setSSLKey(const ZVTString& label, KeyRole role, SSLHandle& engine) {
    return exceptionFrame("cms_setSSLKey", [&] {
        const bool isClient = role == KeyRole::client;
        SecureSocHandle& connection = *engine.connection;
        // Matters only for an empty label: a server may always fall back to its only key, a client
        // only if the setting allows it. A configured default key is used in both cases.
        ZVTKeyRecord* const key = findKey(engine, label, !isClient || connection.settings.clientDefaultCertEnable);
        // Stored before the checks and even if null. So a failed lookup clears an earlier choice,
        // and a key whose status is an error stays set although the server gets that error.
        engine.localKeyRecord = key;
        if (key == nullptr) {
            if (!label.empty())
                traceMessage([&](std::ostream& out) { out << "Error: Not Found. Label = " << label << "\n"; });
            return isClient ? 0 : Code::noSuchLabel;
        }
        // An incomplete record is only traced and skips the expiry report. It does not end the
        // function; for a server, the status below decides.
        if (key->label.empty() || key->subjectDN.empty()) {
            traceMessage("Label or DN has zero length. Incomplete Key record?\n");
        } else {
            traceMessage([&](std::ostream& out) { out << "Found key. Label =  " << key->label << " DN = " << key->subjectDN << "\n"; });
            reportExpiry(connection, key->label, key->notAfter, ZVTVariantTime::now());
        }
        // A client gets 0 even for a key that has an error status or is out of date.
        if (isClient)
            return 0;
        if (key->status != 0)
            return int{key->status};
        return key->getIsMyCertValid() ? 0 : Code::outOfDate;
    });
}

// The view points into the key's record, so it must not be used after the record is gone or its
// chain has changed.
int cms_getMyCertChain(const SSLHandle& engine, ZVTASNCBuffer& chain) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "cms_getMyCertChain");
    chain = engine.localKeyRecord != nullptr ? ZVTASNCBuffer(engine.localKeyRecord->certChain) : ZVTASNCBuffer();
    return 0;
}

// The first problem decides the code: missing key, status, validity, then password. So for an
// expired key even a wrong password gives Code::outOfDate. An empty label can stand for the only
// key.
int cms_validatePassword(ZVTContext& context, const ZVTString& label, const char* password) {
    const ZVTKeyRecord* const key = context.GetKeyByLabel(label, true);
    if (key == nullptr)
        return Code::noSuchLabel;
    if (key->status != 0)
        return key->status;
    return exceptionFrame("cms_validatePassword", [&] {
        if (!key->getIsMyCertValid())
            return Code::outOfDate;
        return key->getIsPasswordValid(password) ? 0 : Code::wrongPassword;
    });
}

int cms_getCertByLabel(ZVTContext& context, const ZVTString& label, cms_cert_data_elem_t*& elements, std::uint32_t& count,
                       SecureSocHandle* connection) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "cms_getCertByLabel");
    // Cleared first, so that the return for an unknown label leaves no old pointer with the
    // caller.
    elements = nullptr;
    count = 0;

    ZVTKeyRecord* key = nullptr;
    // The connection's token keys take precedence over those of the context. Here the first match
    // counts, whereas GetKeyByLabel takes the last one. Entries may be null and are skipped.
    if (connection != nullptr && connection->tokenKeys) {
        const ZVTKeyVector& own = *connection->tokenKeys;
        const auto found = std::find_if(own.begin(), own.end(), [&](const auto& record) { return record && record->label == label; });
        if (found != own.end())
            key = found->get();
    }
    if (key == nullptr) {
        const bool isClient = connection != nullptr && connection->sslHandle && !connection->sslHandle->isServer;
        // connection is read only if the label is empty and isClient is true, and isClient implies
        // that connection is not null. Keep this order of the operands. Without a connection, the
        // only key may serve as the default.
        key = context.GetKeyByLabel(label, !(label.empty() && isClient) || connection->settings.clientDefaultCertEnable);
    }
    if (key == nullptr)
        return Code::noSuchLabel;

    // The description is created on the first request, because handshakes do not need it. The caller also gets it if the key's status is an error,
    // for example because the chain is incomplete.
    const std::scoped_lock lock(key->certDataLock);
    if (!key->certData)
        key->certData = std::make_shared<CertDataArray>();
    CertDataArray& description = *key->certData;
    // Tests elements rather than certData, because certData already exists when the call that
    // fills it can still fail. The lock keeps two first requests from both creating the
    // description.
    if (description.elements == nullptr) {
        const int code = cms_getNewCertData(key->certificate.getDER(), description.elements, description.count, key->algorithmFactory, key->label);
        if (code != 0)
            return code;
    }
    elements = description.elements;
    count = description.count;
    return key->status;
}
