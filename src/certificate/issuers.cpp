// When a server asks for a certificate and names the authorities it trusts, the application can choose the key.

#include <algorithm>

#include "certificate/keys.h"
#include "certificate/peerinquestion.h"
#include "cms/asn1/utility.h"
#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/stream/fields.h"
#include "state/connection.h"
#include "state/environment/chains.h"
#include "state/frame.h"

namespace {

std::vector<ZVTString> readNames(ZVTASNCBuffer names) {
    std::vector<ZVTString> texts;
    zvtsslData data(names);
    while (data.getRemaining() != 0) {
        zvtsslDissector_Length2ByteVector entry;
        try {
            entry.decode(data);
        } catch (const zvtsslDissectorException&) {
            throwError<ZVTASNException>(ZVTError::badDER, "an authority's name is cut short");
        }
        ZVTASNx500Name name;
        ZVTASNUtility::setDEREncoding(name, entry.value);
        texts.push_back(ZVTASNUtility::getRFC2253String(name));
    }
    return texts;
}

StrListPtr toList(const std::vector<ZVTString>& texts) {
    StrListPtr list;
    for (const ZVTString& text : texts)
        list.reset(ssl_strListAppend(list.release(), text));
    return list;
}

// The keys of the environment's own token are found twice, but listed once.
std::vector<ZVTString> findUsableKeys(SSLHandle& engine, const std::vector<ZVTString>& authorities) {
    std::vector<ZVTString> labels = engine.context->GetSupportedKeysList(authorities);
    for (const ZVTString& name : findTokenKeys(engine)) {
        if (std::ranges::find(labels, name) == labels.end())
            labels.push_back(name);
    }
    return labels;
}

// While inClientCertCallback is set, the application may name another key for the connection.
class ClientCertCallbackScope {
public:
    explicit ClientCertCallbackScope(SecureSocHandle& connection) : d_connection(connection) { d_connection.inClientCertCallback = true; }
    ClientCertCallbackScope(const ClientCertCallbackScope&) = delete;
    ClientCertCallbackScope& operator=(const ClientCertCallbackScope&) = delete;
    ~ClientCertCallbackScope() { d_connection.inClientCertCallback = false; }

private:
    SecureSocHandle& d_connection;
};

int askApplication(const SSLHandle& engine) {
    SecureSocHandle& connection = *engine.connection;
    const ClientCertCallbackScope scope(connection);
    const PeerInQuestion server(engine, engine.peerCertificateChain, engine.session ? engine.session->peerHostConstraints : ZVTBuffer());
    traceMessage("Invoking client cert callback");
    int answer = 0;
    try {
        answer = ZVTPresence::callApplication([&] { return connection.environment->chains->clientCertCallback(&connection); }, connection.lock.get());
    } catch (...) {
        throwError(ZVTError::callbackThrew, "Caught exception from client cert callback");
    }
    traceMessage([&](std::ostream& out) { out << "Return from client cert callback, return code:" << answer << "."; });
    return answer;
}

// If the application has named no key, the key pair of the post-quantum mode is preferred to the default key. The pair is represented by its
// classical key.
ZVTString getChosenLabel(const SecureSocSettings& settings) {
    const bool meansPair = settings.keyLabel.empty() && settings.pqcDemoEnable && settings.keyLabelList.size() == 2;
    return meansPair ? ZVTString(std::string_view(settings.keyLabelList.front())) : settings.keyLabel;
}

// Prefers a key on a token to one in the key store, and the one found last to the others.
ZVTKeyRecord* findChosenKey(const SSLHandle& engine) {
    const SecureSocHandle& connection = *engine.connection;
    const ZVTString label = getChosenLabel(connection.settings);
    if (connection.tokenKeys) {
        for (auto record = connection.tokenKeys->rbegin(); record != connection.tokenKeys->rend(); ++record) {
            if ((*record)->label == label)
                return record->get();
        }
    }
    return engine.context->GetKeyByLabel(label, true);
}

}  // namespace

int cms_processServerIssuersList(SSLHandle& engine, ZVTASNCBuffer names) {
    return exceptionFrame("cms_processServerIssuersList", [&] {
        SecureSocHandle& connection = *engine.connection;
        if (connection.environment->chains->clientCertCallback == nullptr)
            return 0;
        const std::vector<ZVTString> authorities = readNames(names);
        connection.acceptableCaNames = toList(authorities);
        connection.acceptableKeyLabels = toList(findUsableKeys(engine, authorities));

        engine.localKeyRecord = nullptr;
        const int answer = askApplication(engine);
        if (answer == ZVT_ERROR_NO_CERTIFICATE)
            return 0;
        if (answer != 0) {
            traceMessage("Application abort handshake.", ZVTTraceMask::failure);
            return Code::badCertificate;
        }
        ZVTKeyRecord* const key = findChosenKey(engine);
        engine.localKeyRecord = key;
        if (key == nullptr)
            return 0;
        if (key->status != 0)
            return int{key->status};
        return key->getIsMyCertValid() ? 0 : Code::outOfDate;
    });
}
