#pragma once

#include <atomic>
#include <condition_variable>
#include <list>
#include <map>
#include <mutex>

#include "cms/crypto/secrets.h"
#include "cms/token/driver.h"

// What finds an object again. Its handle would not: a token that has been away gives out new ones.
struct ZVTPKCS11ObjectName {
    ZVTBuffer id, label;
};

// The sessions with one token, and its login. A login holds for the whole process, so all environments share this object.
//
// A token is known by its label and serial number, not by its slot: when it comes back it is found wherever it is, and another token in its
// place is never sent its PIN.
class ZVTPKCS11SessionPool {
public:
    static std::shared_ptr<ZVTPKCS11SessionPool> forTokenIn(CK_SLOT_ID slot, const std::shared_ptr<ZVTPKCS11Driver>& driver);  // noToken: none
    ZVTPKCS11SessionPool(std::shared_ptr<ZVTPKCS11Driver> driver, CK_SLOT_ID slot, const CK_TOKEN_INFO& token);
    ~ZVTPKCS11SessionPool();

    const ZVTString& getLabel() const { return d_identity.first; }
    bool hasRandomGenerator() const { return (d_tokenFlags & CKF_RNG) != 0; }
    void login(const ZVTPasswordEncryptor& pin, bool keepsPin);

private:
    friend class ZVTPKCS11Session;
    using Identity = std::pair<ZVTString, ZVTString>;
    struct Open {
        CK_SESSION_HANDLE handle = CK_INVALID_HANDLE;
        CK_SLOT_ID slot = 0;
        bool wasUsed = false, isLoggedIn = false, isMarked = false;
        std::map<ZVTBuffer, CK_OBJECT_HANDLE> keys;  // by their public halves. Handles are worth nothing once their session has died
    };
    using Sessions = std::list<Open>;  // a session moves from list to list, so giving it back cannot fail

    const std::shared_ptr<ZVTPKCS11Driver> d_driver;
    const CK_FUNCTION_LIST& d_functions;
    const Identity d_identity;
    const CK_SLOT_ID d_firstSlot;
    const CK_FLAGS d_tokenFlags;

    // A child opens sessions of its own. Those of its parent are none of its business, not even to be closed.
    struct Pool {
        std::mutex lock;
        std::condition_variable givenBack;
        Sessions idle;
        unsigned lent = 0;
        std::mutex loginLock;
    };
    zvtPerProcess<Pool> d_pool{[] { return Pool(); }};

    struct Pin {
        ZVTPasswordEncryptor text;  // never one that the token has refused
        bool isProven = false;      // a token that is logged in does not look at a PIN
    };
    std::atomic<const Pin*> d_pin{nullptr};  // replaced as a whole, so that a child never finds half of it

    Sessions take(Pool& pool);
    static void giveBack(Pool& pool, Sessions& session) noexcept;
    Sessions takeIdleOrOpen(Pool& pool);
    void mark(Open& session) const;
    bool isAlive(Open& session) const;
    bool isIn(CK_SLOT_ID slot) const;
    CK_SLOT_ID findSlot() const;
    void restoreLogin(Open& session);
    void keepPin(ZVTASNCBuffer pin, bool isProven);
    void forgetPin();
    CK_RV sendPin(const Open& session, ZVTASNCBuffer pin) const;
};

// A session of the pool, for one operation of one thread.
class ZVTPKCS11Session {
public:
    enum class Login { unneeded, needed };
    ZVTPKCS11Session(ZVTPKCS11SessionPool& pool, Login login);  // noToken without the token, loginNeeded when nobody has given its PIN
    ~ZVTPKCS11Session() {
        d_pool.mark(d_open.front());
        ZVTPKCS11SessionPool::giveBack(d_own, d_open);
    }
    ZVTPKCS11Session(const ZVTPKCS11Session&) = delete;
    ZVTPKCS11Session& operator=(const ZVTPKCS11Session&) = delete;

    const CK_FUNCTION_LIST* operator->() const { return &d_pool.d_functions; }
    CK_SESSION_HANDLE handle() const { return d_open.front().handle; }
    CK_SLOT_ID slot() const { return d_open.front().slot; }
    std::map<ZVTBuffer, CK_OBJECT_HANDLE>& knownKeys() { return d_open.front().keys; }

    std::vector<CK_OBJECT_HANDLE> find(std::vector<CK_ATTRIBUTE> wanted) const;
    ZVTBuffer read(CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type) const;  // marked sensitive; empty when the object has none, or hides it
    // The one call of an operation that has been begun: C_Sign, C_Decrypt and their like. The session is free for another afterwards.
    CK_RV finish(CK_C_Sign operation, ZVTASNCBuffer input, ZVTBuffer& output) const;

private:
    friend class ZVTPKCS11SessionPool;
    explicit ZVTPKCS11Session(ZVTPKCS11SessionPool& pool) : d_pool(pool), d_own(pool.d_pool.get()), d_open(pool.take(d_own)) {}

    ZVTPKCS11SessionPool& d_pool;
    ZVTPKCS11SessionPool::Pool& d_own;
    ZVTPKCS11SessionPool::Sessions d_open;
};
