#include "cms/token/session.h"

#include <sys/mman.h>

#include <cerrno>
#include <new>
#include <thread>
#include <tuple>
#include <utility>

#include "cms/base/presence.h"

namespace {

std::pair<ZVTString, ZVTString> identityOf(const CK_TOKEN_INFO& token) {
    return {unpadded(token.label), unpadded(token.serialNumber)};
}

std::int64_t steadyMilliseconds() {
    return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

constexpr CK_FLAGS lastTry = CKF_USER_PIN_FINAL_TRY | CKF_USER_PIN_LOCKED, failedTries = CKF_USER_PIN_COUNT_LOW | lastTry;

struct KnownTokens {
    std::mutex lock;
    std::map<std::tuple<const ZVTPKCS11Driver::Library*, CK_SLOT_ID, std::pair<ZVTString, ZVTString>>, std::weak_ptr<ZVTPKCS11SessionPool>> pools;
};

}  // namespace

// ---- The pool ----

std::shared_ptr<ZVTPKCS11SessionPool> ZVTPKCS11SessionPool::forTokenIn(CK_SLOT_ID slot, const std::shared_ptr<ZVTPKCS11Driver>& driver) {
    CK_TOKEN_INFO token{};
    checkDriver(driver->functions()->C_GetTokenInfo(slot, &token), "C_GetTokenInfo");
    if ((token.flags & CKF_TOKEN_INITIALIZED) == 0)
        throwError<ZVTPKCS11Exception>(ZVTError::tokenFailed, "The token has not been set up");

    static auto& knownTokens = *new zvtPerProcess<KnownTokens>([] { return KnownTokens(); });  // never destroyed: threads may outlive the statics
    KnownTokens& known = knownTokens.get();
    const std::scoped_lock lock(known.lock);
    std::erase_if(known.pools, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<ZVTPKCS11SessionPool>& entry = known.pools[{driver->library(), slot, identityOf(token)}];
    std::shared_ptr<ZVTPKCS11SessionPool> pool = entry.lock();
    for (auto each = known.pools.begin(); !pool && each != known.pools.end(); ++each) {
        // Two tokens may have the same label and serial number. But one that is no longer in its old slot must have moved here.
        const auto& [library, place, identity] = each->first;
        const std::shared_ptr<ZVTPKCS11SessionPool> other = each->second.lock();
        if (other && library == driver->library() && identity == identityOf(token) && !other->isIn(place, *driver->functions()))
            pool = other;
    }
    if (!pool)
        pool = std::make_shared<ZVTPKCS11SessionPool>(driver, slot, token);
    entry = pool;
    return pool;
}

ZVTPKCS11SessionPool::ZVTPKCS11SessionPool(std::shared_ptr<ZVTPKCS11Driver> driver, CK_SLOT_ID slot, const CK_TOKEN_INFO& token)
    : d_driver(std::move(driver)), d_identity(identityOf(token)), d_firstSlot(slot), d_tokenFlags(token.flags) {}

// The login ends with the last session of the process. An explicit logout would also log out the application.
ZVTPKCS11SessionPool::~ZVTPKCS11SessionPool() {
    Pool* const own = d_pool.find();
    while (own != nullptr && !own->idle.empty()) {
        if (!ZVTPresence::isProcessEnding() && isAlive(own->idle.front()))  // the driver's objects may be gone
            own->idle.front().functions->C_CloseSession(own->idle.front().handle);
        own->idle.pop_front();
    }
    forgetPin();
}

ZVTPKCS11SessionPool::Sessions ZVTPKCS11SessionPool::take(Pool& pool, bool isForKey) {
    ZVTPKCS11Driver::demandRunningProcess();
    for (;;) {
        Sessions session = takeIdleOrOpen(pool, isForKey);
        if (isAlive(session.front()))
            return session;
        const bool wasUsed = session.front().wasUsed;
        session.clear();
        giveBack(pool, session);
        if (!wasUsed)
            throwError<ZVTPKCS11Exception>(ZVTError::noToken, "The token has gone: " + getLabel());
    }
}

ZVTPKCS11SessionPool::Sessions ZVTPKCS11SessionPool::takeIdleOrOpen(Pool& pool, bool isForKey) {
    const auto start = std::chrono::steady_clock::now();
    std::unique_lock lock(pool.lock);
    while (pool.idle.empty()) {
        // Some drivers read only half of a card if they are asked for it while it is being inserted. So after a few quick searches, a busy server
        // looks once a second at most.
        constexpr unsigned quickSearches = 3;
        const bool isTooSoon = isForKey && pool.vainSearches >= quickSearches && start < pool.searchedInVain + std::chrono::seconds(1);
        if (isTooSoon || pool.searchedInVain > start)
            throwError<ZVTPKCS11Exception>(ZVTError::noToken, "Others have just looked for the token in vain: " + getLabel());
        d_driver->initialise();
        Sessions fresh(1);
        Open& session = fresh.front();
        pool.searchedInVain = std::chrono::steady_clock::now();
        pool.vainSearches += isForKey;
        session.slot = findSlot();
        pool.searchedInVain = {};
        pool.vainSearches = 0;
        session.functions = d_driver->functions();
        const CK_RV result = session.functions->C_OpenSession(session.slot, CKF_SERIAL_SESSION, nullptr, nullptr, &session.handle);
        if (result == CKR_SESSION_COUNT && pool.lent != 0) {  // some cards allow only a few sessions, so wait for one
            pool.givenBack.wait(lock);
            continue;
        }
        checkDriver(result, "C_OpenSession");
        pool.idle.splice(pool.idle.begin(), fresh);
    }
    Sessions taken;
    taken.splice(taken.begin(), pool.idle, pool.idle.begin());
    ++pool.lent;
    return taken;
}

void ZVTPKCS11SessionPool::giveBack(Pool& pool, Sessions& session) noexcept {
    const std::scoped_lock lock(pool.lock);
    for (Open& each : session)
        each.wasUsed = true;
    pool.idle.splice(pool.idle.begin(), session);
    --pool.lent;
    pool.givenBack.notify_all();
}

// If other code finalises the driver and initialises it again, it may get the handles of our dead sessions. An unfinished digest shows which sessions
// are still ours. This takes two calls for each use, so it is done only if the driver has other users.
void ZVTPKCS11SessionPool::mark(Open& session) const {
    CK_MECHANISM digest{CKM_SHA256, nullptr, 0};
    session.isMarked = d_driver->isShared() && session.functions->C_DigestInit(session.handle, &digest) == CKR_OK;
}

// Returns false if the session has died, as it does when its token is unplugged. Also notes whether the user is logged in.
bool ZVTPKCS11SessionPool::isAlive(Open& session) const {
    if (std::exchange(session.isMarked, false)) {
        CK_BYTE digest[32];
        CK_ULONG length = sizeof digest;
        if (session.functions->C_DigestFinal(session.handle, digest, &length) == CKR_OPERATION_NOT_INITIALIZED)
            return false;
    }
    // Some drivers check their reader only when they are asked for the slot, and answer everything else from memory.
    constexpr CK_FLAGS removable = CKF_REMOVABLE_DEVICE, present = CKF_TOKEN_PRESENT;
    CK_SLOT_INFO slot{};
    CK_SESSION_INFO state{};
    const bool isThere = session.functions->C_GetSlotInfo(session.slot, &slot) == CKR_OK && (slot.flags & (removable | present)) != removable;
    const bool isKnown = session.functions->C_GetSessionInfo(session.handle, &state) == CKR_OK;
    if (isKnown && state.slotID != session.slot)
        return false;  // the handle now belongs to other code
    if (!isThere || !isKnown) {
        session.functions->C_CloseSession(session.handle);
        return false;
    }
    session.isLoggedIn = state.state == CKS_RO_USER_FUNCTIONS || state.state == CKS_RW_USER_FUNCTIONS;
    return true;
}

bool ZVTPKCS11SessionPool::isIn(CK_SLOT_ID slot, const CK_FUNCTION_LIST& functions) const {
    CK_TOKEN_INFO token{};
    return functions.C_GetTokenInfo(slot, &token) == CKR_OK && identityOf(token) == d_identity;
}

// Returns 0 if the token does not answer.
CK_FLAGS ZVTPKCS11SessionPool::flagsOf(const Open& session) {
    CK_TOKEN_INFO token{};
    return session.functions->C_GetTokenInfo(session.slot, &token) == CKR_OK ? token.flags : 0;
}

CK_SLOT_ID ZVTPKCS11SessionPool::findSlot() const {
    const std::vector<CK_SLOT_ID> slots = d_driver->getSlots();  // first, because this also makes a driver find its readers again
    const CK_FUNCTION_LIST& functions = *d_driver->functions();
    if (isIn(d_firstSlot, functions))
        return d_firstSlot;
    for (const CK_SLOT_ID slot : slots) {
        if (isIn(slot, functions))
            return slot;
    }
    throwError<ZVTPKCS11Exception>(ZVTError::noToken, "The token is not there: " + getLabel());
}

// ---- The login ----

ZVTPKCS11LoginTurn::ZVTPKCS11LoginTurn()
    : d_shared([] {
          void* const memory = mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
          if (memory == MAP_FAILED)
              throw std::bad_alloc();
          return new (memory) Shared{};
      }()) {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
    pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
    for (pthread_mutex_t* const each : {&d_shared->turn, &d_shared->passing})
        pthread_mutex_init(each, &attributes);
    pthread_mutexattr_destroy(&attributes);
}

ZVTPKCS11LoginTurn::~ZVTPKCS11LoginTurn() {
    munmap(d_shared, sizeof *d_shared);  // the mutexes may still serve other processes
}

// Another process may have ended during its login, or may hang in it: when a token is switched off, some drivers wait for it for a long time, or
// forever. So once a PIN has been proven good, the others wait for such a process only a few seconds, and then go ahead. They still take turns with
// each other, because the PIN may have been changed since.
void ZVTPKCS11LoginTurn::lock() {
    constexpr std::chrono::seconds longestLogin{60}, courtesy{5};  // the user may have to type the PIN on the reader's keypad
    const auto start = std::chrono::steady_clock::now();
    const auto await = [&](auto attempt) {
        while (!attempt()) {
            if (std::chrono::steady_clock::now() >= start + longestLogin)
                throwError<ZVTPKCS11Exception>(ZVTError::tokenFailed, "Another login does not end");
            ZVTPKCS11Driver::demandRunningProcess();  // the driver may be gone before the turn comes
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    };
    const auto take = [&](pthread_mutex_t& turn) {
        int result = pthread_mutex_trylock(&turn);
        if (result == EOWNERDEAD)
            result = pthread_mutex_consistent(&turn);
        if (result == 0)
            d_held = &turn;
        return result == 0;
    };
    const bool isPinGood = isProven(d_shared->proven);
    std::unique_lock threads(d_threads.get(), std::defer_lock);
    await([&] { return threads.try_lock(); });
    await([&] { return take(d_shared->turn) || (isPinGood && std::chrono::steady_clock::now() >= start + courtesy && take(d_shared->passing)); });
    threads.release();
}

void ZVTPKCS11LoginTurn::unlock() {
    pthread_mutex_unlock(d_held);
    d_threads.get().unlock();
}

void ZVTPKCS11LoginTurn::prove(std::uint32_t pin) {
    d_shared->proven = pin;
    trust();
}

// No token reports that it works again, and trying costs it little. So the pauses stay short.
void ZVTPKCS11LoginTurn::doubt(std::uint32_t pin, bool isOwnTrouble) {
    constexpr int shortestPause = 1000, longestPause = 8000;  // a token that is waking up needs some time
    if (!isOwnTrouble || !isProven(pin)) {
        if (d_shared->suspected == pin)
            refuse(pin);
        d_shared->suspected = pin;
    }
    d_shared->pause = d_shared->doubted != 0 ? std::min(2 * d_shared->pause.load(), longestPause) : shortestPause;
    d_shared->doubted = pin;
    d_shared->nextTry = steadyMilliseconds() + d_shared->pause;
}

bool ZVTPKCS11LoginTurn::mayTry() const {
    return d_shared->doubted == 0 || steadyMilliseconds() >= d_shared->nextTry;
}

void ZVTPKCS11SessionPool::login(const ZVTPasswordEncryptor& pin, bool keepsPin) {
    {
        Pool& pool = d_pool.get();
        const std::scoped_lock lock(pool.lock);
        pool.vainSearches = 0;  // the token has just been seen
        pool.searchedInVain = {};
    }
    const ZVTBuffer clear = pin.getPassword();
    if (clear.empty() && (d_tokenFlags & CKF_LOGIN_REQUIRED) == 0)
        return;
    const ZVTPKCS11Session session(*this);
    const Open& open = session.d_open.front();
    const std::scoped_lock turn(d_turn);
    const Pin* const known = d_pin;
    const bool isKnown = known != nullptr && equalInConstantTime(known->text.getPassword(), clear);
    const bool isRefused = known != nullptr && d_turn.isRefused(known->number);
    const CK_RV result = sendPin(open, clear);
    if (result == CKR_USER_ALREADY_LOGGED_IN) {  // the token has not checked the PIN
        if (!isKnown && known != nullptr && d_turn.isProven(known->number))
            throwError<ZVTPKCS11Exception>(ZVTError::pinRefused, "The token is logged in with another PIN");
        if (isKnown && isRefused && !clear.empty() && (flagsOf(open) & failedTries) != 0)
            throwError<ZVTPKCS11Exception>(ZVTError::pinRefused, "The token has refused this PIN since it was logged in");
    } else {
        if (isKnown && !clear.empty() && isAboutPin(result))
            d_turn.refuse(known->number);  // no other thread or process needs to try it
        checkDriver(result, "C_Login");
    }
    if (!isKnown || isRefused) {
        if (!keepsPin && (known == nullptr || result != CKR_OK))
            return;
        keepPin(clear, d_turn.numberPin());
    }
    if (result == CKR_OK)
        d_turn.prove(d_pin.load()->number);
}

void ZVTPKCS11SessionPool::keepPin(ZVTASNCBuffer pin, std::uint32_t number) {
    auto fresh = std::make_unique<Pin>();
    fresh->text.setPassword(pin);
    fresh->number = number;
    delete d_pin.exchange(fresh.release());
}

void ZVTPKCS11SessionPool::forgetPin() {
    delete d_pin.exchange(nullptr);
}

// Logs in again if necessary: a token that was away has forgotten the login, and a forked child has none.
void ZVTPKCS11SessionPool::restoreLogin(Open& session) {
    if (session.isLoggedIn)
        return;
    const std::scoped_lock turn(d_turn);
    const Pin* const known = d_pin;
    if (known == nullptr) {
        if ((d_tokenFlags & CKF_LOGIN_REQUIRED) == 0)
            return;
        throwError<ZVTPKCS11Exception>(ZVTError::loginNeeded, "The token needs its PIN: " + getLabel());
    }
    if (!d_turn.mayTry())
        throwError<ZVTPKCS11Exception>(ZVTError::tokenFailed, "The last login has just failed: " + getLabel());
    const CK_RV result = repeatPin(session, *known);
    if (d_turn.isRefused(known->number))
        forgetPin();
    if (result != CKR_USER_ALREADY_LOGGED_IN)
        checkDriver(result, "C_Login");
}

// Tokens lock after too many wrong PINs. So a PIN is given up when the token has refused it, in this process or another one, and the last try is left
// to people. A failure that does not mention the PIN may have cost a try too. In that case, all remaining tries are left to people.
CK_RV ZVTPKCS11SessionPool::repeatPin(const Open& session, const Pin& pin) {
    if (d_turn.isRefused(pin.number))
        return CKR_PIN_INCORRECT;
    const ZVTBuffer clear = pin.text.getPassword();
    const CK_FLAGS flags = clear.empty() ? 0 : flagsOf(session);
    if ((flags & lastTry) != 0)
        return CKR_PIN_LOCKED;
    if ((flags & failedTries) != 0 && d_turn.isDoubted(pin.number))
        throwError<ZVTPKCS11Exception>(ZVTError::tokenFailed, "The last login has failed, and may have cost the token a try: " + getLabel());
    const CK_RV result = sendPin(session, clear);
    if (result == CKR_USER_PIN_NOT_INITIALIZED)  // the token has a PIN, so the driver has read only half of the token
        return CKR_TOKEN_NOT_PRESENT;
    if (result == CKR_OK)
        d_turn.prove(pin.number);
    else if (result == CKR_USER_ALREADY_LOGGED_IN)
        d_turn.trust();
    else if (isAboutPin(result))
        d_turn.refuse(pin.number);
    else if (!meansTokenIsGone(result) && isIn(session.slot, *session.functions))  // otherwise it was unplugged during the login
        d_turn.doubt(pin.number, isAboutToken(result));
    return result;
}

// Without a PIN, a reader with a keypad asks the user for it. Any other reader would count a failed try, so it is not called.
CK_RV ZVTPKCS11SessionPool::sendPin(const Open& session, ZVTASNCBuffer pin) const {
    if (pin.empty() && (d_tokenFlags & CKF_PROTECTED_AUTHENTICATION_PATH) == 0)
        return CKR_PIN_LEN_RANGE;
    if (!isIn(session.slot, *session.functions))  // the session may be dead, and its handle reused for another token in the slot
        return CKR_TOKEN_NOT_PRESENT;
    const CK_RV result = session.functions->C_Login(session.handle, CKU_USER, pin.empty() ? nullptr : driverInput(pin), pin.getLength());
    d_driver->noteUse(ZVTPKCS11Driver::Use::login);
    return result;
}

// ---- One session ----

ZVTPKCS11Session::ZVTPKCS11Session(ZVTPKCS11SessionPool& pool, Login login) : ZVTPKCS11Session(pool, login == Login::needed) {
    if (login == Login::needed)
        pool.restoreLogin(d_open.front());
}

// Opens the new session first, because the login ends with the last open session. But some tokens have room for only one session.
void ZVTPKCS11Session::replace() const {
    ZVTPKCS11SessionPool::Open& open = d_open.front();
    const auto openInto = [&](CK_SESSION_HANDLE& session) {
        return open.functions->C_OpenSession(open.slot, CKF_SERIAL_SESSION, nullptr, nullptr, &session);
    };
    CK_SESSION_HANDLE fresh = CK_INVALID_HANDLE;
    CK_RV result = openInto(fresh);
    open.functions->C_CloseSession(std::exchange(open.handle, fresh));
    open.keys.clear();
    if (result != CKR_OK)
        result = openInto(open.handle);
    checkDriver(result, "C_OpenSession");
    if (d_isForKey && d_pool.isAlive(open))
        d_pool.restoreLogin(open);
}

std::vector<CK_OBJECT_HANDLE> ZVTPKCS11Session::find(std::vector<CK_ATTRIBUTE> wanted) const {
    checkDriver(begin([&] { return (*this)->C_FindObjectsInit(handle(), wanted.data(), wanted.size()); }), "C_FindObjectsInit");
    struct Search {
        const ZVTPKCS11Session& session;
        ~Search() { session->C_FindObjectsFinal(session.handle()); }
    } const search{*this};

    std::vector<CK_OBJECT_HANDLE> objects;
    for (;;) {
        CK_OBJECT_HANDLE object = CK_INVALID_HANDLE;
        CK_ULONG found = 0;
        checkDriver((*this)->C_FindObjects(handle(), &object, 1, &found), "C_FindObjects");
        if (found == 0)
            return objects;
        objects.push_back(object);
    }
}

ZVTBuffer ZVTPKCS11Session::read(CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type) const {
    constexpr CK_ULONG longestAttribute = 1 << 20;
    ZVTBuffer bytes;
    bytes.setSensitiveData();
    CK_ATTRIBUTE attribute{type, nullptr, 0};
    const CK_RV result = (*this)->C_GetAttributeValue(handle(), object, &attribute, 1);
    if (result == CKR_ATTRIBUTE_TYPE_INVALID || result == CKR_ATTRIBUTE_SENSITIVE)
        return bytes;
    checkDriver(result, "C_GetAttributeValue");
    if (attribute.ulValueLen == 0 || attribute.ulValueLen > longestAttribute)
        return bytes;
    bytes.resize(static_cast<unsigned>(attribute.ulValueLen));
    attribute.pValue = bytes.getValue();
    checkDriver((*this)->C_GetAttributeValue(handle(), object, &attribute, 1), "C_GetAttributeValue");
    bytes.truncate(static_cast<unsigned>(std::min<CK_ULONG>(attribute.ulValueLen, bytes.getLength())));
    return bytes;
}

// If the output is too short, the operation stays open. So there is room for the longest signature, digest or tag in addition to the input.
CK_RV ZVTPKCS11Session::finish(CK_C_Sign operation, ZVTASNCBuffer input, ZVTBuffer& output) const {
    constexpr unsigned longestSignature = 2048;
    output.resize(input.getLength() + longestSignature);
    CK_ULONG length = output.getLength();
    const CK_RV result = operation(handle(), driverInput(input), input.getLength(), output.getValue(), &length);
    output.truncate(static_cast<unsigned>(std::min<CK_ULONG>(length, output.getLength())));
    if (!d_pool.d_hasUsedKey.load(std::memory_order_relaxed)) {
        d_pool.d_driver->noteUse(ZVTPKCS11Driver::Use::key);
        d_pool.d_hasUsedKey = true;
    }
    return result;
}
