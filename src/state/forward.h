#pragma once

// Types from other folders, most of them later ones. They are held by std::shared_ptr, which can destroy them without their definition.

class KRYContext;          // record: a cipher with its key set once
class ZVTRSATempKeyPair;   // certificate: the 512-bit pair of the export suites
struct CertDataArray;      // certificate: a description for the application
class SSLProtocolManager;  // engine
class zvtThreadPool;       // validation
class ZVTOcspClient;       // cms: revocation sources
class ZVTListSource;
class ZVTPKCS11Token;
class GetterStorage;  // attribute: texts and arrays that getters hand out

struct PeerRecord;
class SSLHandle;
class SecureSocHandle;
class EnvironmentHandle;
class ZVTContext;
class ZVTKeyRecord;
class ZVTValQueue;
class ZVTValStatusCache;
struct AwaitedChain;
class ZVTValidationDoneCallbackAgent;
class ZVTPeerCertReadyCallbackAgent;

// Groups of an environment's settings, each in its file of state/environment/
struct KeySettings;
struct AlgorithmSettings;
struct HelloSettings;
struct ChainSettings;
struct RevocationSettings;
struct SessionSettings;
struct RecordSettings;
