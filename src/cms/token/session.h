#pragma once

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <list>
#include <map>
#include <mutex>

#include "cms/crypto/secrets.h"
#include "cms/token/driver.h"

// Identifies an object permanently. Its handle does not: a token that has been away assigns new ones.
struct ZVTPKCS11ObjectName {
    ZVTBuffer id, label;
};

// Lets threads log in to a token one at a time, including those of forked children: the token counts all their failures together, and locks after a
// few. So the state lies in memory that a fork shares. Call all functions below unlock() only while holding the turn.
class ZVTPKCS11LoginTurn {
public:
    ZVTPKCS11LoginTurn();
    ~ZVTPKCS11LoginTurn();
    ZVTPKCS11LoginTurn(const ZVTPKCS11LoginTurn&) = delete;
    ZVTPKCS11LoginTurn& operator=(const ZVTPKCS11LoginTurn&) = delete;

    void lock();
    void unlock();

    // Every kept PIN has a number, by which all forked processes know it. If the application gives the same PIN again, as in a reload, the number
    // stays the same, unless the token has refused the PIN.
    std::uint32_t numberPin() { return ++d_shared->newest; }
    bool isRefused(std::uint32_t pin) const { return pin <= d_shared->refused; }
    void refuse(std::uint32_t pin) { d_shared->refused = std::max(d_shared->refused.load(), pin); }
    bool isProven(std::uint32_t pin) const { return pin == d_shared->proven && !isRefused(pin); }  // a process has logged in with it
    void prove(std::uint32_t pin);
    // Call this after a failure that does not mention the PIN. If the PIN is proven, and the token reports a problem of its own, the PIN is tried
    // again until the token answers. Any other failure may still have been a refusal, so there is only one more try.
    void doubt(std::uint32_t pin, bool isOwnTrouble);
    bool isDoubted(std::uint32_t pin) const { return pin == d_shared->doubted; }
    bool mayTry() const;  // false during the pause that follows a doubt
    void trust() { d_shared->doubted = d_shared->suspected = 0; }

private:
    struct Shared {
        pthread_mutex_t turn, passing;
        std::atomic<std::uint32_t> newest, refused, proven, doubted, suspected;
        std::atomic<std::int32_t> pause;
        std::atomic<std::int64_t> nextTry;  // milliseconds of the steady clock, which all processes share
    };
    Shared* const d_shared;
    zvtPerProcess<std::mutex> d_threads{[] { return std::mutex(); }};
    pthread_mutex_t* d_held = nullptr;  // `turn` or `passing`, whichever the current holder has locked
};

// The sessions of one token, and its login. A login applies to the whole process, so all environments share this object.
//
// A token is identified by its label and serial number, not by its slot. So it is found wherever it is plugged in again, and another token in its
// slot is never sent its PIN.
class ZVTPKCS11SessionPool {
public:
    static std::shared_ptr<ZVTPKCS11SessionPool> forTokenIn(CK_SLOT_ID slot, const std::shared_ptr<ZVTPKCS11Driver>& driver);  // throws noToken
    ZVTPKCS11SessionPool(std::shared_ptr<ZVTPKCS11Driver> driver, CK_SLOT_ID slot, const CK_TOKEN_INFO& token);
    ~ZVTPKCS11SessionPool();

    const ZVTString& getLabel() const { return d_identity.first; }
    bool hasRandomGenerator() const { return (d_tokenFlags & CKF_RNG) != 0; }
    void login(const ZVTPasswordEncryptor& pin, bool keepsPin);

private:
    friend class ZVTPKCS11Session;
    using Identity = std::pair<ZVTString, ZVTString>;
    struct Open {
        const CK_FUNCTION_LIST* functions = nullptr;
        CK_SESSION_HANDLE handle = CK_INVALID_HANDLE;
        CK_SLOT_ID slot = 0;
        bool wasUsed = false, isLoggedIn = false, isMarked = false;
        std::map<ZVTBuffer, CK_OBJECT_HANDLE> keys;  // by their public keys; the handles end with the session
    };
    using Sessions = std::list<Open>;  // sessions move between lists, so giving one back cannot fail

    const std::shared_ptr<ZVTPKCS11Driver> d_driver;
    const Identity d_identity;
    const CK_SLOT_ID d_firstSlot;
    const CK_FLAGS d_tokenFlags;

    // A forked child opens its own sessions. It must not touch those of its parent, not even to close them.
    struct Pool {
        std::mutex lock;
        std::condition_variable givenBack;
        Sessions idle;
        unsigned lent = 0;
        std::chrono::steady_clock::time_point searchedInVain;  // start of the last search that failed
        unsigned vainSearches = 0;                             // in a row
    };
    std::atomic<bool> d_hasUsedKey{false};
    zvtPerProcess<Pool> d_pool{[] { return Pool(); }};

    struct Pin {
        ZVTPasswordEncryptor text;  // never sent again once the token has refused it
        std::uint32_t number = 0;
    };
    ZVTPKCS11LoginTurn d_turn;
    std::atomic<const Pin*> d_pin{nullptr};  // replaced as a whole, so that a forked child never finds half of it

    Sessions take(Pool& pool, bool isForKey);
    static void giveBack(Pool& pool, Sessions& session) noexcept;
    Sessions takeIdleOrOpen(Pool& pool, bool isForKey);
    void mark(Open& session) const;
    bool isAlive(Open& session) const;
    bool isIn(CK_SLOT_ID slot, const CK_FUNCTION_LIST& functions) const;
    static CK_FLAGS flagsOf(const Open& session);
    CK_SLOT_ID findSlot() const;
    void restoreLogin(Open& session);
    CK_RV repeatPin(const Open& session, const Pin& pin);
    void keepPin(ZVTASNCBuffer pin, std::uint32_t number);
    void forgetPin();
    CK_RV sendPin(const Open& session, ZVTASNCBuffer pin) const;
};

// A session of the pool, for one operation of one thread.
class ZVTPKCS11Session {
public:
    enum class Login { unneeded, needed };
    ZVTPKCS11Session(ZVTPKCS11SessionPool& pool, Login login);  // throws noToken without the token, loginNeeded if no PIN is known
    ~ZVTPKCS11Session() {
        d_pool.mark(d_open.front());
        ZVTPKCS11SessionPool::giveBack(d_own, d_open);
    }
    ZVTPKCS11Session(const ZVTPKCS11Session&) = delete;
    ZVTPKCS11Session& operator=(const ZVTPKCS11Session&) = delete;

    const CK_FUNCTION_LIST* operator->() const { return d_open.front().functions; }
    CK_SESSION_HANDLE handle() const { return d_open.front().handle; }
    CK_SLOT_ID slot() const { return d_open.front().slot; }
    std::map<ZVTBuffer, CK_OBJECT_HANDLE>& knownKeys() const { return d_open.front().keys; }

    std::vector<CK_OBJECT_HANDLE> find(std::vector<CK_ATTRIBUTE> wanted) const;
    ZVTBuffer read(CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type) const;  // marked sensitive; empty if the object has none, or hides it
    // Starts an operation with `call`. An earlier operation that was never finished, for lack of memory or of the connection to the token, blocks the
    // session until it is closed. In that case, this opens a new session and repeats the call.
    template <class Call>
    CK_RV begin(Call call) const {
        const CK_RV result = call();
        if (result != CKR_OPERATION_ACTIVE)
            return result;
        replace();
        return call();
    }
    // Completes an operation that has been started: with C_Sign, C_Decrypt or the like. After that, the session is free for another one.
    CK_RV finish(CK_C_Sign operation, ZVTASNCBuffer input, ZVTBuffer& output) const;

private:
    friend class ZVTPKCS11SessionPool;
    explicit ZVTPKCS11Session(ZVTPKCS11SessionPool& pool, bool isForKey = false)
        : d_pool(pool), d_own(pool.d_pool.get()), d_isForKey(isForKey), d_open(pool.take(d_own, isForKey)) {}

    ZVTPKCS11SessionPool& d_pool;
    ZVTPKCS11SessionPool::Pool& d_own;
    const bool d_isForKey;
    mutable ZVTPKCS11SessionPool::Sessions d_open;

    void replace() const;
};
