#include "cms/token/driver.h"

#include <dlfcn.h>

#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "cms/base/presence.h"

namespace {

struct KnownDrivers {
    std::mutex lock;
    std::map<const CK_FUNCTION_LIST*, bool> areShared;  // by driver: does other code use it too?
    std::set<std::pair<const ZVTPKCS11Driver::Library*, ZVTPKCS11Driver::Use>> uses;
    std::map<const ZVTPKCS11Driver::Library*, std::chrono::steady_clock::time_point> reconnections;  // the last attempt of each driver
};

KnownDrivers& knownDrivers() {
    static auto& known = *new zvtPerProcess<KnownDrivers>([] { return KnownDrivers(); });  // never destroyed: threads may outlive the statics
    return known.get();
}

CK_RV askForFunctions(const ZVTPKCS11Driver::Library& library, const CK_FUNCTION_LIST*& functions) {
    CK_FUNCTION_LIST* given = nullptr;
    const CK_RV result = library.getFunctions(&given);
    functions = given;
    return given != nullptr ? result : CKR_GENERAL_ERROR;
}

// A driver is never unloaded, because many drivers leave threads or exit handlers behind. Loading one again does not ask it for its functions again:
// p11-kit would create a new instance of itself, and all knowledge of logins and refused PINs would be lost.
ZVTPKCS11Driver::Library& loadDriver(const ZVTString& path) {
    using Library = ZVTPKCS11Driver::Library;
    static std::atomic<Library*> libraries{nullptr};  // only grows, so a forked child finds it intact

    void* const handle = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (handle == nullptr)
        throwError<ZVTPKCS11Exception>(ZVTError::driverNotLoaded, dlerror());
    const auto getFunctions = reinterpret_cast<CK_C_GetFunctionList>(dlsym(handle, "C_GetFunctionList"));
    dlclose(handle);
    const std::scoped_lock guard(knownDrivers().lock);
    for (Library* each = libraries; each != nullptr; each = each->next) {
        if (each->handle == handle)
            return *each;
    }
    std::unique_ptr<Library> library(new Library{handle, getFunctions, libraries});
    const CK_FUNCTION_LIST* functions = nullptr;
    if (getFunctions == nullptr || askForFunctions(*library, functions) != CKR_OK)
        throwError<ZVTPKCS11Exception>(ZVTError::driverNotLoaded, "No PKCS#11 driver: " + path);
    library->functions = functions;
    libraries = library.get();
    return *library.release();
}

CK_RV initialiseFunctions(const CK_FUNCTION_LIST& functions) {
    CK_C_INITIALIZE_ARGS arguments{};
    arguments.flags = CKF_OS_LOCKING_OK;
    return functions.C_Initialize(&arguments);
}

CK_RV listSlots(const CK_FUNCTION_LIST& functions, std::vector<CK_SLOT_ID>& slots) {
    constexpr CK_ULONG spare = 8;  // for readers that are plugged in between the two calls
    CK_ULONG number = 0;
    slots.clear();
    if (const CK_RV result = functions.C_GetSlotList(CK_FALSE, nullptr, &number); result != CKR_OK)
        return result;
    slots.resize(number += spare);
    const CK_RV result = functions.C_GetSlotList(CK_FALSE, slots.data(), &number);
    slots.resize(result == CKR_OK ? std::min<std::size_t>(number, slots.size()) : 0);
    return result;
}

int errorOfDriver(CK_RV result) {
    if (meansTokenIsGone(result))
        return ZVTError::noToken;
    if (isAboutPin(result))
        return ZVTError::pinRefused;
    switch (result) {
        case CKR_USER_NOT_LOGGED_IN:
            return ZVTError::loginNeeded;
        case CKR_DEVICE_ERROR:
            return ZVTError::tokenBroken;
        default:
            return ZVTError::tokenFailed;
    }
}

}  // namespace

ZVTPKCS11Driver::ZVTPKCS11Driver(const ZVTString& path) : d_library(loadDriver(path)) {
    initialise();
}

void ZVTPKCS11Driver::demandRunningProcess() {
    if (ZVTPresence::isProcessEnding())
        throwError<ZVTPKCS11Exception>(ZVTError::noToken, "The process is ending");
}

// PKCS#11 requires every process to initialise the driver itself, even a child whose parent has done so.
void ZVTPKCS11Driver::initialise() const {
    demandRunningProcess();
    KnownDrivers& known = knownDrivers();
    const std::scoped_lock guard(known.lock);
    CK_INFO info{};
    const std::uint64_t process = zvt_getProcessMark();
    if (d_process == process && functions()->C_GetInfo(&info) != CKR_CRYPTOKI_NOT_INITIALIZED)
        return;
    const CK_RV result = initialiseFunctions(*functions());
    if (result != CKR_CRYPTOKI_ALREADY_INITIALIZED)
        checkDriver(result, "C_Initialize");
    const auto [driver, isFirstTime] = known.areShared.try_emplace(functions(), false);
    if (isFirstTime == (result == CKR_CRYPTOKI_ALREADY_INITIALIZED))  // initialised by another user of the driver before, or finalised since
        driver->second = true;
    d_isShared = driver->second;
    d_process = process;
    if (known.uses.emplace(&d_library, Use::initialisation).second)
        ZVTPresence::registerExitHandler();
}

void ZVTPKCS11Driver::noteUse(Use use) const {
    KnownDrivers& known = knownDrivers();
    const std::scoped_lock guard(known.lock);
    if (known.uses.emplace(&d_library, use).second)
        ZVTPresence::registerExitHandler();
}

std::vector<CK_SLOT_ID> ZVTPKCS11Driver::getSlots() const {
    initialise();
    std::vector<CK_SLOT_ID> slots;
    CK_RV result = listSlots(*functions(), slots);
    if (slots.empty() && reconnect())
        result = listSlots(*functions(), slots);
    checkDriver(result, "C_GetSlotList");
    return slots;
}

// If p11-kit's daemon has ended, or was not there at first, the connection to it stays dead until the instance is finalised. But only an instance
// that has no other users may be finalised. So a new instance replaces the old one as soon as it finds slots. Other drivers have no second instance.
bool ZVTPKCS11Driver::reconnect() const {
    KnownDrivers& known = knownDrivers();
    const std::scoped_lock guard(known.lock);
    const auto now = std::chrono::steady_clock::now();
    auto& last = known.reconnections[&d_library];
    if (last != std::chrono::steady_clock::time_point() && now < last + std::chrono::seconds(1))
        return false;
    last = now;
    const CK_FUNCTION_LIST*& spare = d_library.spare;
    CK_INFO info{};
    if (spare == nullptr && askForFunctions(d_library, spare) != CKR_OK)
        spare = nullptr;
    if (spare == nullptr || spare == functions() || spare->C_GetInfo(&info) != CKR_CRYPTOKI_NOT_INITIALIZED || initialiseFunctions(*spare) != CKR_OK)
        return false;
    struct Attempt {
        const CK_FUNCTION_LIST* functions;
        ~Attempt() {
            if (functions != nullptr)
                functions->C_Finalize(nullptr);
        }
    } attempt{spare};
    std::vector<CK_SLOT_ID> slots;
    if (listSlots(*spare, slots) != CKR_OK || slots.empty())
        return false;
    known.areShared.emplace(spare, false);
    attempt.functions = nullptr;
    d_library.functions = std::exchange(spare, nullptr);
    return true;
}

bool meansTokenIsGone(CK_RV result) {
    return result == CKR_TOKEN_NOT_PRESENT || result == CKR_DEVICE_REMOVED || result == CKR_SLOT_ID_INVALID || result == CKR_SESSION_CLOSED ||
           result == CKR_SESSION_HANDLE_INVALID || result == CKR_CRYPTOKI_NOT_INITIALIZED;
}

bool isAboutPin(CK_RV result) {
    return result == CKR_PIN_INCORRECT || result == CKR_PIN_INVALID || result == CKR_PIN_LEN_RANGE || result == CKR_PIN_EXPIRED ||
           result == CKR_PIN_LOCKED;
}

bool isAboutToken(CK_RV result) {
    return result == CKR_GENERAL_ERROR || result == CKR_FUNCTION_FAILED || result == CKR_DEVICE_ERROR || result == CKR_DEVICE_MEMORY ||
           result == CKR_HOST_MEMORY || result == CKR_USER_ANOTHER_ALREADY_LOGGED_IN || result == CKR_USER_TOO_MANY_TYPES;
}

void checkDriver(CK_RV result, const char* call, const char* file, int line) {
    if (result == CKR_OK)
        return;
    ZVTTextStream text;
    text << call << " answered 0x" << std::hex << result;
    throwError<ZVTPKCS11Exception>(errorOfDriver(result), text.str(), 0, file, line);
}
