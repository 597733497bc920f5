#include "cms/token/driver.h"

#include <dlfcn.h>

#include <map>
#include <mutex>
#include <set>

#include "cms/base/presence.h"

namespace {

// A driver stays in memory for good: many leave threads or exit handlers behind.
const CK_FUNCTION_LIST* loadDriver(const ZVTString& path) {
    void* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (library == nullptr)
        throwError<ZVTPKCS11Exception>(ZVTError::driverNotLoaded, dlerror());
    const auto getFunctions = reinterpret_cast<CK_C_GetFunctionList>(dlsym(library, "C_GetFunctionList"));
    dlclose(library);
    CK_FUNCTION_LIST* functions = nullptr;
    if (getFunctions == nullptr || getFunctions(&functions) != CKR_OK || functions == nullptr)
        throwError<ZVTPKCS11Exception>(ZVTError::driverNotLoaded, "No PKCS#11 driver: " + path);
    return functions;
}

struct KnownDrivers {
    std::mutex lock;
    std::map<const CK_FUNCTION_LIST*, bool> areShared;  // the drivers that the library has initialised
    std::set<std::pair<const CK_FUNCTION_LIST*, ZVTPKCS11Driver::Use>> uses;
};

KnownDrivers& knownDrivers() {
    static auto& known = *new zvtPerProcess<KnownDrivers>([] { return KnownDrivers(); });  // never destroyed: threads may outlive the statics
    return known.get();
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

ZVTPKCS11Driver::ZVTPKCS11Driver(const ZVTString& path) : d_functions(loadDriver(path)) {
    initialise();
}

void ZVTPKCS11Driver::demandRunningProcess() {
    if (ZVTPresence::isProcessEnding())
        throwError<ZVTPKCS11Exception>(ZVTError::noToken, "The process is ending");
}

// PKCS#11 wants each process to do this for itself, also a child whose parent has done it.
void ZVTPKCS11Driver::initialise() const {
    demandRunningProcess();
    KnownDrivers& known = knownDrivers();
    const std::scoped_lock guard(known.lock);
    CK_INFO info{};
    const std::uint64_t process = zvt_getProcessMark();
    if (d_process == process && d_functions->C_GetInfo(&info) != CKR_CRYPTOKI_NOT_INITIALIZED)
        return;
    CK_C_INITIALIZE_ARGS arguments{};
    arguments.flags = CKF_OS_LOCKING_OK;
    const CK_RV result = d_functions->C_Initialize(&arguments);
    if (result != CKR_CRYPTOKI_ALREADY_INITIALIZED)
        checkDriver(result, "C_Initialize");
    const auto [driver, isFirstTime] = known.areShared.try_emplace(d_functions, false);
    if (isFirstTime == (result == CKR_CRYPTOKI_ALREADY_INITIALIZED))  // else somebody has finalised it since
        driver->second = true;
    d_isShared = driver->second;
    d_process = process;
    if (known.uses.emplace(d_functions, Use::initialisation).second)
        ZVTPresence::registerExitHandler();
}

void ZVTPKCS11Driver::noteUse(Use use) const {
    KnownDrivers& known = knownDrivers();
    const std::scoped_lock guard(known.lock);
    if (known.uses.emplace(d_functions, use).second)
        ZVTPresence::registerExitHandler();
}

std::vector<CK_SLOT_ID> ZVTPKCS11Driver::getSlots() const {
    initialise();
    constexpr CK_ULONG spare = 8;  // for readers that are plugged in between the two calls
    CK_ULONG number = 0;
    checkDriver(d_functions->C_GetSlotList(CK_FALSE, nullptr, &number), "C_GetSlotList");
    std::vector<CK_SLOT_ID> slots(number += spare);
    checkDriver(d_functions->C_GetSlotList(CK_FALSE, slots.data(), &number), "C_GetSlotList");
    slots.resize(std::min<std::size_t>(number, slots.size()));
    return slots;
}

bool meansTokenIsGone(CK_RV result) {
    return result == CKR_TOKEN_NOT_PRESENT || result == CKR_DEVICE_REMOVED || result == CKR_SLOT_ID_INVALID || result == CKR_SESSION_CLOSED ||
           result == CKR_SESSION_HANDLE_INVALID || result == CKR_CRYPTOKI_NOT_INITIALIZED;
}

bool isAboutPin(CK_RV result) {
    return result == CKR_PIN_INCORRECT || result == CKR_PIN_INVALID || result == CKR_PIN_LEN_RANGE || result == CKR_PIN_EXPIRED ||
           result == CKR_PIN_LOCKED;
}

void checkDriver(CK_RV result, const char* call, const char* file, int line) {
    if (result == CKR_OK)
        return;
    ZVTTextStream text;
    text << call << " answered 0x" << std::hex << result;
    throwError<ZVTPKCS11Exception>(errorOfDriver(result), text.str(), 0, file, line);
}
