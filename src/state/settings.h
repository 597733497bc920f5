#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <ostream>
#include <vector>

#include "catalogue/ciphersuite.h"
#include "catalogue/protocols.h"
#include "cms/base/buffer.h"
#include "cms/base/text.h"
#include "zvtssl.h"

// The default functions, used until the application sets its own.
int defREAD(int fd, char* buffer, int length, void* userData);
int defWRITE(int fd, char* buffer, int length, void* userData);
int defREAD_KALDO(int fd, char* buffer, int length, void* userData);  // these two wait for the descriptor (4041)
int defWRITE_KALDO(int fd, char* buffer, int length, void* userData);
int defgetpeerid(int fd);
int defSetSocketOptions();
void defChangeSessionType(int* sessionType, const char* sessionId);  // as a setting, this address means "not set"
void defaultCipherHighwaterCallback(void* connection, int fd, void* userData);

// A list that is cheap to copy, whatever its length: all copies share it until one of them is changed. An environment's lists are final before it has
// connections, so no thread starts to read a list while it changes.
template <class List>
class ZVTSharedList {
public:
    ZVTSharedList() = default;
    ZVTSharedList(const ZVTSharedList&) = default;  // no move: it would leave the source without a list
    ZVTSharedList& operator=(const ZVTSharedList&) = default;

    const List& operator*() const { return *d_list; }
    const List* operator->() const { return d_list.get(); }
    List& change() {
        if (d_list.use_count() != 1)
            d_list = std::make_shared<List>(*d_list);
        return *d_list;
    }
    void clear() { d_list = std::make_shared<List>(); }

private:
    std::shared_ptr<List> d_list = std::make_shared<List>();
};

// Server side: the keys for each host name. Upper and lower case are the same.
class ZVTServerNameKeyMap {
public:
    void add(const ZVTString& hostName, const ZVTConstString& keyLabel);
    void clear() { d_entries.clear(); }
    bool isEmpty() const { return d_entries->empty(); }
    std::vector<ZVTConstString> getKeyLabels(const ZVTString& hostName) const;  // in the order in which they were added
    int size() const { return static_cast<int>(d_entries->size()); }            // host names, not labels
    std::ostream& display(std::ostream& out, int indent = 0, const ZVTString& label = {}) const;

private:
    struct IgnoreCase {
        bool operator()(const ZVTString& a, const ZVTString& b) const { return a.compare_ignorecase(b) < 0; }
    };
    ZVTSharedList<std::map<ZVTString, std::vector<ZVTConstString>, IgnoreCase>> d_entries;
};

// The settings that an environment keeps as a template, and that every connection copies. Numbers in brackets are attribute ids.
struct SecureSocSettings {
    std::uint32_t sessionType = ZVT_CLIENT_SESSION;  // role (402)
    std::uint32_t protocolMask = 15;                 // versions that the application allows; no handshake narrows it
    CipherSuite cipherSuite;
    ZVTString keyLabel;                         // own key (203)
    std::vector<ZVTConstString> keyLabelList;   // several keys (263)
    std::vector<ZVTConstString> ekuFilterList;  // purposes; of keys with the same label, one that has all is preferred (2015)

    IoCallbackRecord ioCallbacks{defREAD, defWRITE, defgetpeerid, defSetSocketOptions, nullptr};  // (800)
    DtlsIoCallbackRecord dtlsIoCallbacks{};                                                       // (811)
    std::int32_t skioTimeout = 0;                                         // longest wait for a blocked socket in ms, before TLS 1.3; 0: no wait (310)
    bool sessionProtectionIo = true;                                      // release the connection lock around socket calls (425)
    zvt_cipherSessionResetCallback cipherSessionResetCallback = nullptr;  // (807)
    zvt_cipherHighwaterCallback cipherHighwaterCallback = defaultCipherHighwaterCallback;  // (818)
    zvt_resetSessionTypeCallback resetSessionTypeCallback = defChangeSessionType;          // (806)
    Pkcs11CallbackRecord pkcs11Callbacks{};                                                // (803)
    bool useKaldoDefaultIoCallbacks = false;                                               // timed default functions are installed (4041)

    std::int32_t dtlsPmtu = -1;               // path MTU, -1 not set (334)
    bool sslv2HelloEnable = true;             // client offers in SSLv2 format (439)
    bool sslv2HelloServerEnable = true;       // server accepts that format (4011)
    bool allowUnauthenticatedResume = false;  // (423)
    bool certificateMessageNoRoot = false;    // leave the root out of Certificate (462)
    bool certificateMessageNoChain = false;   // leave out all but the leaf (keyword of ZVT_USER_ENVPTR)

    ZVTBuffer serverNameRequest;  // client: name to ask for (230, 231)
    bool serverNameRequestCritical = false;
    ZVTServerNameKeyMap serverNameKeyMap;  // server: name to key labels (232, 233)
    bool serverNameListCritical = false;
    ZVTAPIList_ALPN alpnList;  // (276)
    ZVTAPIList_NPN npnList;    // (259)

    ZVTSharedList<std::vector<ZVTString>> hostUriRefIds;       // identities the peer may have (255)
    ZVTString hostPinUri;                                      // the identity for the next chain in hostPinMap (257)
    ZVTSharedList<std::map<ZVTBuffer, ZVTString>> hostPinMap;  // the identity for each pinned chain (258)

    bool etmClientEnable = false, etmServerEnable = true, etmCritical = false;       // encrypt-then-MAC (485, 484, 4014)
    bool emsClientEnable = false, emsServerEnable = true, emsCritical = false;       // extended master secret (4003, 4002, 4004)
    bool ltsEnable = false, ltsCritical = false;                                     // long-term support (4016, which has no effect, and 4019)
    bool tcaEnable = false;                                                          // trusted CA keys (491)
    std::uint32_t tcaIdentifierType = 0;                                             // 0 pre-agreed, 1 key SHA-1, 2 name, 3 certificate SHA-1 (273)
    bool serverNameRequestOnResume = true;                                           // (4020)
    bool supportedVersionClientEnable = false, supportedVersionServerEnable = true;  // extension 43 below TLS 1.3 (4050, 4051)
    bool sendEmptyKeyShare = false;                                                  // (4031)
    bool postHandshakeAuthEnable = false;  // (4035); on a server overwritten by whether the client offered it
    bool useValidationEvents = false;      // chain checks answer with events (4032)
    std::int32_t minRsaKeySize = 0;        // (335); TLS 1.3 takes 2048 when it is not set
    bool minRsaKeySizeSet = false;
    bool tlsv12SafeCurves = false, clientDefaultCertEnable = false;  // (4046, 4056)

    bool pqcDemoEnable = false;  // post-quantum mode (4042) and its results (4045, 4047, 4048)
    bool pqcDemoNegotiated = false, pqcDemoCertFallback = false, pqcDemoPqcCertNegotiated = false;
    ZVTBuffer pqcDemoFallbackRandom;  // client without the mode: the server's random; its mark shows that the server has the mode (4044)
};
