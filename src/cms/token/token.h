#pragma once

#include <map>
#include <memory>
#include <vector>

#include "cms/base/mutex.h"
#include "cms/crypto/accelerator.h"
#include "cms/store/datastore.h"

class ZVTPKCS11Driver;
class ZVTPKCS11SessionPool;

// Hardware modules and smart cards, accessed through their PKCS#11 drivers. All threads may share these objects. Failures throw a ZVTPKCS11Exception:
// noToken without a token, loginNeeded without a login, pinRefused for a refused PIN.

struct ZVTPKCS11Options {
    bool rsaSafeGuard = true;  // decrypts RSA raw if the token can, so that the token never checks a peer's padding
    bool mechDirect = false;   // uses mechanisms without asking whether the token has them
    bool forceCache = false;   // asks the token once about each mechanism, not before each use
};

class ZVTPKCS11Token : public std::enable_shared_from_this<ZVTPKCS11Token> {
public:
    struct Items {
        std::vector<ZVTCertItem> certificates;  // certificates without a private key
        std::vector<ZVTKeyCertItem> keys;       // RSA and EC keys that have a certificate
    };
    // keep: the PIN stays in memory, encrypted, to log in again when the token has been away. forget: it stays only if it replaces one that was kept.
    enum class Pin { keep, forget };

    ZVTPKCS11Token(std::shared_ptr<ZVTPKCS11SessionPool> sessions, ZVTPKCS11Options options) : d_sessions(std::move(sessions)), d_options(options) {}

    const ZVTString& getLabel() const;
    ZVTString nameOf(const ZVTStoreItem& item) const { return getLabel() + ":" + item.label; }  // as the application names a key
    void login(const ZVTPasswordEncryptor& pin, Pin afterwards) const;
    Items getItems() const;

    // For the keys and the accelerator in this folder
    ZVTPKCS11SessionPool& getSessions() const { return *d_sessions; }
    const ZVTPKCS11Options& getOptions() const { return d_options; }
    bool offers(unsigned long mechanism, unsigned long purpose) const;  // false also while the token is away
    bool askFor(unsigned long mechanism, unsigned long purpose) const;  // throws while the token is away, so a "no" is reliable
    bool offersRandom() const;

private:
    const std::shared_ptr<ZVTPKCS11SessionPool> d_sessions;
    const ZVTPKCS11Options d_options;
    mutable ZVTMutex d_lock;
    mutable std::map<unsigned long, unsigned long> d_purposes;  // by mechanism; only used with forceCache
};

// A driver as one environment uses it. The tokens that it has returned stay logged in for as long as it lives.
class ZVTPKCS11Manager {
public:
    using SlotId = unsigned long;
    struct Description {
        ZVTString version, library, manufacturer;
    };

    static std::unique_ptr<ZVTPKCS11Manager> connectPKCS11(const ZVTString& path, ZVTPKCS11Options options = {});  // throws driverNotLoaded
    ZVTPKCS11Manager(std::shared_ptr<ZVTPKCS11Driver> driver, ZVTPKCS11Options options) : d_driver(std::move(driver)), d_options(options) {}

    Description describe() const;
    std::vector<SlotId> getSlots() const;  // the current ones, including empty ones
    std::shared_ptr<ZVTPKCS11Token> getToken(SlotId slot);

private:
    const std::shared_ptr<ZVTPKCS11Driver> d_driver;
    const ZVTPKCS11Options d_options;
    ZVTMutex d_lock;
    std::map<SlotId, std::shared_ptr<ZVTPKCS11Token>> d_tokens;
};

struct ZVTPKCS11Work {
    bool ciphers = false, digests = false, random = false, keyGeneration = false;
};
// Returns an accelerator that sends the chosen kinds of work to the first token with the mechanism.
std::shared_ptr<const ZVTKRYAccelerator> makeTokenAccelerator(std::vector<std::shared_ptr<ZVTPKCS11Token>> tokens, ZVTPKCS11Work work);
