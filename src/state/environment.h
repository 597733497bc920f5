#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "catalogue/groups.h"
#include "catalogue/signatures.h"
#include "cms/asn1/structures.h"
#include "cms/base/agent.h"
#include "cms/base/mutex.h"
#include "cms/crypto/factory.h"
#include "cms/crypto/key.h"
#include "cms/crypto/secrets.h"
#include "session/ticketkeys.h"
#include "state/forward.h"
#include "state/settings.h"
#include "state/states.h"
#include "zvtssl.h"

// Closed connections on their way out. Their engines have gone with the close, keys and data included; what it takes to destroy the rest is left to a
// later call. Entries are destroyed after the queue's lock is free again.
class AgedHandleQueue {
public:
    static double now();  // ms, on a clock that never steps back

    void push(std::shared_ptr<SecureSocHandle> connection, double expiry = now());
    void deleteAgedHandles();  // those whose time has come
    void finish();             // all of them, and from now on each one at once

private:
    struct Entry {
        std::shared_ptr<SecureSocHandle> connection;
        double expiry = 0;
    };
    mutable std::mutex d_mutex;
    std::list<Entry> d_entries;  // taking entries out needs no memory: a close must work without any
    bool d_finished = false;
};

struct LDAPServerEntry {
    static constexpr std::string_view namedByCertificates = "URI";  // in place of a server

    ZVTString server, user, driverPath;
    ZVTBuffer password;
    int port = 389;
    int version = 2;
    int searchTimeout = 0;
    int connectTimeout = 0;
    bool traceFullCRL = false;
};

// The directory servers, in the order in which they are tried. Attributes always address the last one.
class LDAPServerList {
public:
    LDAPServerList() : d_entries(1) {}
    LDAPServerEntry& current() { return d_entries.back(); }
    const LDAPServerEntry& current() const { return d_entries.back(); }
    const std::vector<LDAPServerEntry>& entries() const { return d_entries; }
    int getIndex() const { return static_cast<int>(d_entries.size()); }
    int setIndex(int index);  // 0, or ZVT_ERROR_BAD_INDEX and nothing changes

private:
    std::vector<LDAPServerEntry> d_entries;
};

namespace CloseOption {
constexpr std::uint32_t delayed = 1, normal = 2;
}

// An environment: the settings from which its connections are made and, once it is initialised, the security context.
//
// Settings change between open and init only (the ticket key lifetime at any time), so after init everybody reads them without a lock,
// except where a lock is named. Numbers in brackets are attribute ids. Never copied: others point to it.
class EnvironmentHandle {
public:
    EnvironmentHandle() = default;
    EnvironmentHandle(const EnvironmentHandle&) = delete;
    EnvironmentHandle& operator=(const EnvironmentHandle&) = delete;
    ~EnvironmentHandle();

    // Life
    char tag[6] = {'Z', 'V', 'T', 'E', 'N', 'V'};
    std::atomic<std::int32_t> state{EnvironmentState::opened};
    std::atomic<int> openConnections{0};
    std::uint32_t closeOption = CloseOption::normal;  // (411)
    std::atomic<bool> closing{false};                 // a thread has taken it on itself to close the environment
    ZVTMutex lifeLock;                                // init and the end of the context exclude each other
    std::shared_ptr<ZVTContext> securityContext;
    AgedHandleQueue agedHandles;
    std::shared_ptr<GetterStorage> getterStorage;
    void* userEnvPointer = nullptr;  // the application's own (246)
    ZVTString libraryPath;           // (254)
    ZVTString versionText;           // (220)

    // Keys, stores, revocation sources
    ZVTString keyringFile, keyringStashFile;                     // (201, 204)
    ZVTBuffer keyringData;                                       // a key store given in memory, PEM; marked sensitive (272)
    ZVTPasswordEncryptor keyringPassword, pkcs11TokenPassword;   // (202, 215)
    ZVTString pkcs11DriverPath, pkcs11TokenLabel;                // (213, 214)
    ZVTString dhParamsLabel, dssParamsLabel, preSharedKeyLabel;  // (285, 286, 287)
    std::optional<ZVTASNDHParms> dhParams;
    std::optional<ZVTASNDssParms> dssParams;
    ZVTBuffer preSharedKey;                   // marked sensitive
    ZVTString ocspRequestSigKeyLabel;         // (222)
    ZVTKRYAttachInfo::MSCNG mscngAttachInfo;  // (249 to 251, 460)
    ZVTString userInitialPolicySet;           // (270)
    bool userInitialPolicySetEnabled = false;
    ZVTString ocspUrl, ocspProxyServerName, httpProxyServerName, libcurlName;  // (221, 223, 225, 2016)
    ZVTString testOcspResponseData;                                            // test keyword of 246
    LDAPServerList ldapServers;                                                // (209 to 211, 219, 303, 306, 314, 340, 343, 4018)

    TicketKeys ticketKeys;  // always under its keyLock

    // Lists
    ZVTSigAlgList sigAlgList, sigAlgAllowedList;                           // (245, 284)
    ZVTTLSV13SignatureSchemeList sigSchemes, sigSchemesAllowed;            // (2001, 2002)
    ZVTTLSV13SignatureSchemeCertificateList sigSchemesCert;                // (2003)
    ZVTTLSV13SignatureSchemeCertificateAllowedList sigSchemesCertAllowed;  // (2004)
    ZVTTLSV13SupportedGroupsList supportedGroups, supportedGroupsAllowed;  // (2005, 2006)

    // Chosen values
    std::uint32_t clientAuthType = ZVT_CLIENT_AUTH_FULL;                    // (401)
    std::uint32_t serverAuthType = ZVT_SERVER_AUTH_FULL;                    // (410)
    std::uint32_t ldapRequiredAtInit = ZVT_INIT_CRL_LDAP_REQUIRED_OFF;      // (412)
    std::uint32_t rainbowAcceleratorMode = ZVT_ACCELERATOR_RAINBOW_CS_OFF;  // (408)
    std::uint32_t ncipherAcceleratorMode = ZVT_ACCELERATOR_NCIPHER_NF_OFF;  // (409)
    bool rainbowAcceleratorModeDefaulted = true, ncipherAcceleratorModeDefaulted = true;
    std::uint32_t fipsModeProcessing = ZVT_FIPS_MODE_PROCESSING_OFF;   // (415)
    std::uint32_t sslFipsMode = ZVT_SSL_FIPS_MODE_PROCESSING_OFF;      // (420)
    std::uint32_t qorFipsMode = 0;                                     // 0: not set (421)
    std::uint32_t baseCryptoLibrary = ZVT_BASE_CRYPTO_SYSTEM_DEFAULT;  // (416)

    // Session cache
    std::int32_t sslv2SessionTimeout = 100;    // s (301)
    std::int32_t sslv3SessionTimeout = 86400;  // s (302)
    std::int32_t sslv2SidCacheSize = 256;      // (304)
    std::int32_t sslv3SidCacheSize = 512;      // (305)
    std::int32_t sidCacheBuckets = 0;          // (339)

    // Tickets
    std::int32_t sessionTicketMaxSize = 8192;  // (341)
    std::int32_t sessionTicketNumber = 2;      // (352)

    // Revocation
    std::int32_t ldapFailoverReconnectPeriod = -1;  // (307)
    std::int32_t crlCacheEntryLifetime = 0;         // (308)
    std::int32_t crlCacheSize = 0;                  // (309)
    std::int32_t httpCrlCacheSize = 0;              // (327)
    std::int32_t httpCdpMaxResponseSize = 204800;   // (316)
    std::int32_t httpCdpTimeout = 30;               // (319)
    std::int32_t httpConnectTimeout = 0;            // (336)
    std::int32_t httpProxyPort = 0;                 // (317)
    std::int32_t ocspProxyPort = 0;                 // (312)
    std::int32_t ocspRequestSigAlg = 0;             // (313)
    std::int32_t ocspMaxResponseSize = 20480;       // (315)
    std::int32_t ocspTimeout = 30;                  // (318)
    std::int32_t ocspNonceSize = 0;                 // (324)
    std::int32_t ocspClientCacheSize = 0;           // (326)
    std::int32_t ocspMaxFollows = 0;                // (355)

    // Validation
    std::int32_t validationMaxChainLength = 35;              // (344)
    std::int32_t validationMaxChainAttempts = 10;            // (345)
    std::int32_t validationServiceMaxThreads = 2;            // (347)
    std::int32_t validationStatusCacheSize = 0;              // (348)
    std::int32_t validationStatusCacheEntryLifetime = 3600;  // s (349)
    std::int32_t certPendingExpiryDays = 30;                 // (338)

    // Records and messages
    std::int32_t maxSslMessageSize = 131072;      // (320)
    std::int32_t maxFragmentSize = 0;             // 0 none, else 512 to 4096 (321)
    std::int32_t extendedRandomSize = 0;          // (322, 323)
    std::int32_t cbcProtectionMethod = 0;         // (329)
    std::int32_t paddingCheckProtectMaxSize = 0;  // (350)
    std::int32_t paddingProtectMaxSize = 0;       // (351)
    std::int32_t closeLockTimeout = 0;            // ms (331); -1 does not wait, 0 waits without limit
    std::int32_t dhParamsMinimumBits = 2048;      // (342)

    // Provider
    std::int32_t qorPrngSelection = 0, qorTrngSelection = 0, qorNumRngSelection = 0;  // (325, 328, 332)

    // Without an attribute
    std::int32_t renegotiationLimit = 10;  // version objects for a connection
    std::int32_t minPreSharedKeyLength = 16;
    std::atomic<int> certRequestContextCounter{0};

    // OCSP, CRL, HTTP
    bool ocspEnable = false;                 // (426)
    bool ocspNonceCheckEnable = false;       // (427)
    bool ocspNonceGenerationEnable = false;  // (428)
    bool ocspCheckAiaFirst = false;          // (493)
    bool ocspGetViaHeader = false;           // (499)
    bool ocspUsePost = true;                 // inverse of 435
    bool uriCdpDisable = false;              // (429)
    bool inhibitLdapCrl = false;             // (4012)
    bool httpPollEnable = true;              // (4001)

    // Path checks
    bool pkixCertValidationMode = false;            // (422)
    bool validateExtendedKeyUsage = false;          // (430)
    bool validateExtendedKeyUsageCritical = false;  // (4008)
    bool allowNonCriticalBasicConstraint = false;   // (432)
    bool allowNonCriticalInhibitAnyPolicy = false;  // (4021)
    bool allowNonCriticalNameConstraints = false;   // (4049)
    bool allowIgnoreSymantecCaPolicy = false;       // (4023)
    bool allowIgnorePkixPolicy = false;             // (4040)
    bool strictBasicConstraint = false;             // (489)
    bool binaryDnMatching = false;                  // (441)
    bool checkPeerCertChain = false;                // (488)
    bool truncatePeerCertChain = false;             // (4043)
    bool strictEeKeyUsageCheck = false;             // (478)
    bool allowRsaPssCertificates = false;           // (4010)
    bool allowSha3Certificates = false;             // (4015)
    bool strictSigAlg = false;                      // (466)
    bool tlsFeaturesExtnEnable = false;             // (4013)
    bool validationServiceEnable = false;           // (4033)

    // Providers, stores
    bool cryptoTestEnable = false;                                                                                                           // (458)
    bool mscngEnable = false;                                                                                                                // (459)
    bool mscapiEnable = false;                                                                                                               // (461)
    bool useWindowsCertStore = false;                                                                                                        // (4059)
    bool qorAesNiDisable = false;                                                                                                            // (465)
    bool qorNoLoadN = false;                                                                                                                 // (4006)
    bool qorNoLoadC = false;                                                                                                                 // (4007)
    bool tdeaKeyCheck = false;                                                                                                               // (464)
    bool nistDesFipsDeprecation = false;                                                                                                     // (433)
    bool strictKeyfileErrors = false;                                                                                                        // (476)
    bool dhParamsEphemeral = false;                                                                                                          // (4009)
    bool pkcs11OnlyTrusted = false;                                                                                                          // (431)
    bool pkcs11RsaPaddingProtection = true;                                                                                                  // (434)
    bool pkcs11UseMechDirect = false;                                                                                                        // (4057)
    bool pkcs11ForceCacheTokenInfo = false;                                                                                                  // (4058)
    bool pkcs11SymmetricCipher = false, pkcs11Digest = false, pkcs11RandomDataGen = false, pkcs11PublicKeyGen = false;                       // (417)
    bool ccDisableStashFile = false, ccEnforceStrongPassword = false, ccEnforceStrongKdb = false, ccEnforceRip = false, ccFipsMode = false;  // (418)

    // Records
    bool enforceRc4Restriction = false;                                  // (482)
    bool enforceGcmRestriction = false;                                  // (498)
    bool enforceGcmRestrictionEx = false;                                // (4024)
    bool enforceTdeaRestriction = false;                                 // (463)
    bool strictCbcPadBytes = true;                                       // (471)
    bool strictCbcPadBytesSsl = false;                                   // (472)
    bool specialRecordCoalesce = false;                                  // (419)
    bool paddingSmart = false, paddingMax = false, paddingFlip = false;  // keywords of 246

    // Engine
    bool useIoEvents = false;                                               // (473)
    bool useIoEventsHandshake = false;                                      // (494, sets both)
    bool useSocMutex = true;                                                // (424)
    bool alertSpecificError = false;                                        // (467)
    bool strictClientVersionCheck = false;                                  // (468)
    bool fallbackScsvClient = false;                                        // (496)
    bool fallbackScsvServer = false;                                        // (495)
    bool clientDeflateEnable = false;                                       // (444, 469)
    bool serverDeflateEnable = false;                                       // (470, inverse of 445)
    bool suiteBMode = false, suiteB128Mode = false, suiteB192Mode = false;  // (454 to 456)
    bool nistSp800131aMode = false;                                         // (477)
    bool certReqDnListEnable = true;                                        // (457)
    // The digits behind the keyword ZVT_CLIENTHELLOVERSIONTOLERANCE of 246; "302" offers version 3.2 whatever is enabled.
    ZVTString clientHelloVersionOverride;

    // Renegotiation
    bool allowRenegotiation = false;              // (446, inverse of 442)
    bool allowAbbreviatedRenegotiation = false;   // (443)
    bool allowOnlyExtendedRenegotiation = true;   // (447)
    bool renegotiationIndicationEnable = true;    // (448)
    bool renegotiationIndicationScsv = true;      // (449)
    bool renegotiationIndicationRiExtn = false;   // (450)
    bool renegotiationCriticalClient = false;     // (451)
    bool renegotiationCriticalServer = false;     // (452)
    bool renegotiationPeerIdentityCheck = false;  // (453)

    // Extensions, tickets
    bool certStatusRequestEnable = false;          // (440)
    bool multipleCertStatusRequestEnable = false;  // (479)
    bool paddingExtensionEnable = false;           // (487)
    bool extendedRandomCritical = false;           // 322 clears, 323 sets
    bool sessionTicketEnable = false;              // (480, sets the next one too)
    bool newSessionTicketEnable = false;           // (4039)
    bool sessionTicketEphemeral = false;           // (490)
    bool ticketForwardSecrecy = false;             // (4038)
    bool ticketResumeForwardSecrecy = true;        // (4037)
    bool ticketNoReuse = false;                    // (4036; 1 also sets forward secrecy)
    bool tlsv13MiddleboxMode = true;               // (4034)

    // Callbacks
    SidCacheCallbackRecord sidCacheCallbacks{};                         // (801)
    SidCacheCallbackRecordEx sidCacheCallbacksEx{};                     // (814)
    zvt_clientCertCallback clientCertCallback = nullptr;                // (802)
    zvt_environmentCloseCallback environmentCloseCallback = nullptr;    // (804)
    CertValidationCallbackRecord certValidationCallback{};              // (805)
    zvt_ldapInitCallback ldapInitCallback = nullptr;                    // (808)
    zvt_traceHookCallback traceHookCallback = nullptr;                  // (809)
    zvt_qorAttrSetCallback qorAttrSetCallback = nullptr;                // (810)
    zvt_qorAttrGetCallback qorAttrGetCallback = nullptr;                // (815)
    zvt_certExpiryCallback certExpiryCallback = nullptr;                // (812)
    zvt_certPendingExpiryCallback certPendingExpiryCallback = nullptr;  // (813)
    zvt_validationDoneCallback validationDoneCallback = nullptr;        // (816)
    bool peerCertReadyCallbackSet = false;                              // 817: true even for a null function
    zvt_ycapCallback ycapCallback = nullptr;                            // (819)
    zvt_curlCallback curlCallback = nullptr;                            // (820)
    std::shared_ptr<ZVTAgent> traceAgent;
    std::shared_ptr<ZVTInertYCAPCallBackAgent> ycapAgent;
    std::shared_ptr<ZVTCURLAgent> curlAgent;
    std::shared_ptr<ZVTValidationDoneCallbackAgent> validationDoneAgent;
    std::shared_ptr<ZVTPeerCertReadyCallbackAgent> peerCertReadyAgent;

    SecureSocSettings connectionSettings;  // the template that each new connection copies
};

// Fills in what the members' own defaults leave open.
void setEnvironmentDefaults(EnvironmentHandle& environment);
