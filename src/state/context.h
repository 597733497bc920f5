#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <stop_token>
#include <vector>

#include "cms/base/agent.h"
#include "cms/base/mutex.h"
#include "cms/base/process.h"
#include "cms/base/text.h"
#include "cms/crypto/factory.h"
#include "cms/trust/validation.h"
#include "session/sessioncache.h"
#include "state/forward.h"
#include "state/keyrecord.h"
#include "state/providerlimits.h"

class ZVTPKCS11Manager;

// The security context of an initialised environment. After init it is read-only, except for members that have a lock. src/context/ builds it and
// tears it down. Members are declared in order of dependency: each may use the ones before it until it is destroyed.
class ZVTContext {
public:
    static constexpr std::uint32_t noKey = 0xFFFFFFFF;

    explicit ZVTContext(EnvironmentHandle& owner);  // builds everything; throws on failure
    ZVTContext(const ZVTContext&) = delete;
    ZVTContext& operator=(const ZVTContext&) = delete;
    ~ZVTContext();
    // Drops the waiting chains, ends transfers and waits for the worker threads. Call this before the last reference is released, and without holding
    // a lock: the callbacks of the workers may need any lock.
    void close();

    EnvironmentHandle* environment;
    ZVTASNx509Certificate::Memory certificateMemory;
    ZVTKRYCompositeAlgorithmFactory algorithmFactory;   // makes every algorithm object
    ZVTKRYAlgorithmFactory* providerFactory = nullptr;  // attached provider, may be null
    ProviderLimits providerLimits;                      // what the providers do not support
    ZVTKeyVector keyVector;                             // all own keys: those of the key store, then those of the token
    std::int32_t lastKeyIndex = -1;                     // -1: there is no key
    std::uint32_t defaultKeyIndex = noKey;
    ZVTBuffer caNameList;  // names for CertificateRequest: u16 length and DER for each, no total
    std::shared_ptr<ZVTPKCS11Manager> pkcs11Manager;
    std::int32_t pkcs11SlotCount = 0;
    std::shared_ptr<ZVTPKCS11Token> tokenStore;
    std::shared_ptr<ZVTVALManager> valManager;            // creates the connections' d_valManagerPtr
    std::chrono::seconds longestQuestion{0};              // longest time-out of the revocation sources; 0: none has one
    std::shared_ptr<ZVTOcspClient> ocspClient;            // null unless ocspEnable or ocspUrl is set
    std::shared_ptr<ZVTListSource> listSource;            // null if the settings name no directory
    std::unique_ptr<ZVTSIDCacheManager> sidCacheManager;  // always there
    std::shared_ptr<ZVTValStatusCache> valStatusCache;    // null if validationStatusCacheSize is 0
    struct ChainChecks {
        std::stop_source questions;              // a stop from any thread ends all requests about revocation
        std::shared_ptr<ZVTValQueue> queue;      // null without valStatusCache or useValidationEvents
        std::shared_ptr<zvtThreadPool> workers;  // null without `queue` or validationServiceEnable
    };
    zvtPerProcess<ChainChecks> chainChecks;  // checks that run beside the handshakes

    // 512-bit key of the export suites, renewed after 300 s. Both members are read and written together, under the lock.
    ZVTMutex tempKeyMutex;
    std::shared_ptr<ZVTRSATempKeyPair> rsaTempKeyPair;
    std::int64_t rsaTempKeyExpiry = 0;

    // Null if there is none. An empty label means the default key or, with useSingleKey, the only one.
    ZVTKeyRecord* GetKeyByLabel(const ZVTString& label, bool useSingleKey) const;
    // Prefers a certificate that lists all these purposes.
    ZVTKeyRecord* GetKeyByLabelAndCertByEKU(const ZVTString& label, const std::vector<ZVTConstString>& ekuFilter, bool useSingleKey) const;
    // Labels of the keys whose chains lead to one of these authorities, named as in chainSubjects.
    std::vector<ZVTString> GetSupportedKeysList(const std::vector<ZVTString>& authorities) const;
    void selftestKRY();  // throws when an algorithm gives a wrong answer
};
