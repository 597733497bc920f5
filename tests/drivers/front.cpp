#include "drivers/front.h"

#include <dlfcn.h>
#include <p11-kit/pkcs11.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <string>
#include <vector>

namespace {

constexpr CK_SLOT_ID emptySlot = 0x7FFFFFF0;

FrontControls controls;
std::atomic<bool> hasSeenReader{true};
CK_FUNCTION_LIST* behind;
CK_FUNCTION_LIST front;

// Stands for the global objects of real drivers, some of which are created only in the first login or signature. The process crashes if a call is
// using the object when it is destroyed, or uses it later.
struct Object {
    static inline std::atomic<bool> isGone{false};
    static inline std::atomic<int> calls{0};
    ~Object() {
        isGone = true;
        if (calls != 0)
            std::abort();
    }
};
struct CallOfObject {
    CallOfObject() {
        ++Object::calls;
        if (Object::isGone)
            std::abort();
    }
    ~CallOfObject() { --Object::calls; }
    CallOfObject(const CallOfObject&) = delete;
    CallOfObject& operator=(const CallOfObject&) = delete;
};

void visit() {
    if (void (*const visitor)() = controls.visitor)
        visitor();
}

std::vector<CK_SLOT_ID> slotsBehind() {
    std::vector<CK_SLOT_ID> slots(16);
    CK_ULONG number = slots.size();
    slots.resize(behind->C_GetSlotList(CK_TRUE, slots.data(), &number) == CKR_OK ? number : 0);
    return slots;
}

CK_RV getSlotList(CK_BBOOL, CK_SLOT_ID* list, CK_ULONG* number) {
    hasSeenReader = true;
    std::vector<CK_SLOT_ID> slots = controls.noSlots ? std::vector<CK_SLOT_ID>() : slotsBehind();
    for (CK_SLOT_ID& slot : slots)
        slot += controls.slotShift;
    if (controls.endsWithEmptySlot)
        slots.push_back(emptySlot);
    if (list != nullptr)
        std::copy_n(slots.begin(), std::min<std::size_t>(*number, slots.size()), list);
    *number = slots.size();
    return CKR_OK;
}

CK_RV getSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* answer) {
    hasSeenReader = true;
    const CK_RV result = behind->C_GetSlotInfo(slot - controls.slotShift, answer);
    answer->flags |= CKF_REMOVABLE_DEVICE;
    if (controls.tokenIsAway)
        answer->flags &= ~static_cast<CK_FLAGS>(CKF_TOKEN_PRESENT);
    return result;
}

CK_RV getSessionInfo(CK_SESSION_HANDLE session, CK_SESSION_INFO* answer) {
    const CallOfObject call;
    static std::mutex mutex;
    static CK_SESSION_INFO last;
    const CK_RV result = behind->C_GetSessionInfo(session, answer);
    answer->slotID += controls.slotShift;
    const std::scoped_lock lock(mutex);
    if (result == CKR_OK)
        last = *answer;
    else if (controls.answersFromMemory && !hasSeenReader)
        *answer = last;
    else
        return result;
    return CKR_OK;
}

CK_RV getTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* token) {
    visit();
    if (controls.tokenIsAway || slot == emptySlot)
        return CKR_TOKEN_NOT_PRESENT;
    const CK_RV result = behind->C_GetTokenInfo(slot - controls.slotShift, token);
    if (controls.showsOtherSerial)
        token->serialNumber[0] = '-';
    token->flags |= controls.shownFlags;
    return result;
}

CK_RV getMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* answer) {
    ++controls.mechanismQuestions;
    return controls.lacksRawRSA && type == CKM_RSA_X_509 ? CKR_MECHANISM_INVALID
                                                         : behind->C_GetMechanismInfo(slot - controls.slotShift, type, answer);
}

CK_RV openSession(CK_SLOT_ID slot, CK_FLAGS flags, void* application, CK_NOTIFY notify, CK_SESSION_HANDLE* session) {
    visit();
    if (controls.sessionLimit != 0 && controls.openSessions >= controls.sessionLimit)
        return CKR_SESSION_COUNT;
    ++controls.sessions;
    ++controls.openSessions;
    return behind->C_OpenSession(slot - controls.slotShift, flags, application, notify, session);
}

CK_RV closeSession(CK_SESSION_HANDLE session) {
    const CK_RV result = behind->C_CloseSession(session);
    controls.openSessions -= result == CKR_OK;
    return result;
}

CK_RV logIn(CK_SESSION_HANDLE session, CK_USER_TYPE user, CK_BYTE* pin, CK_ULONG length) {
    visit();
    static const Object object;
    const CallOfObject call;
    ++controls.logins;
    if (std::atomic<int>* const all = controls.loginsOfAll)
        ++*all;
    if (controls.failingLogins > 0 && controls.failingLogins-- > 0)
        return controls.loginFault != 0 ? controls.loginFault.load() : CKR_GENERAL_ERROR;
    if (controls.refusesPins)
        return CKR_PIN_INCORRECT;
    std::string typed = pin == nullptr && controls.typedPin != nullptr ? controls.typedPin.load() : "";
    return typed.empty() ? behind->C_Login(session, user, pin, length)
                         : behind->C_Login(session, user, reinterpret_cast<CK_BYTE*>(typed.data()), typed.size());
}

CK_RV decryptInit(CK_SESSION_HANDLE session, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    visit();
    controls.rawDecryptions += mechanism->mechanism == CKM_RSA_X_509;
    return behind->C_DecryptInit(session, mechanism, key);
}

bool breaksOperation() {
    return controls.brokenOperations > 0 && controls.brokenOperations-- > 0;
}

CK_RV decrypt(CK_SESSION_HANDLE session, CK_BYTE* encrypted, CK_ULONG length, CK_BYTE* data, CK_ULONG* room) {
    return breaksOperation() ? CKR_DEVICE_ERROR : behind->C_Decrypt(session, encrypted, length, data, room);
}

CK_RV encryptInit(CK_SESSION_HANDLE session, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    const CK_RV result = behind->C_EncryptInit(session, mechanism, key);
    controls.voidKeys += result == CKR_KEY_HANDLE_INVALID || result == CKR_OBJECT_HANDLE_INVALID;
    return result;
}

CK_RV encrypt(CK_SESSION_HANDLE session, CK_BYTE* data, CK_ULONG length, CK_BYTE* encrypted, CK_ULONG* room) {
    if (breaksOperation())
        return CKR_DEVICE_ERROR;
    const CK_RV result = behind->C_Encrypt(session, data, length, encrypted, room);
    controls.encryptions += result == CKR_OK;
    return result;
}

CK_RV sign(CK_SESSION_HANDLE session, CK_BYTE* data, CK_ULONG length, CK_BYTE* signature, CK_ULONG* room) {
    visit();
    if (breaksOperation())
        return CKR_DEVICE_ERROR;
    static const Object object;
    const CallOfObject call;
    static std::mutex mutex;
    static std::condition_variable arrived;
    std::unique_lock lock(mutex);
    if (controls.signersToMeet != 0) {
        ++controls.signersMet;
        arrived.notify_all();
        if (!arrived.wait_for(lock, std::chrono::minutes(2), [] { return controls.signersMet >= controls.signersToMeet; }))
            return CKR_FUNCTION_FAILED;
    }
    return behind->C_Sign(session, data, length, signature, room);
}

// Counts the calls that succeed.
template <auto function, auto counter, class... Arguments>
CK_RV counted(Arguments... arguments) {
    const CK_RV result = (behind->*function)(arguments...);
    controls.*counter += result == CKR_OK;
    return result;
}

// A list of functions with its own connection to the daemon, as with p11-kit. After this connection is cut, the calls fail until the list is
// finalised and initialised again. If the daemon has ended by then, there are no slots.
template <int number>
class Line {
public:
    static CK_FUNCTION_LIST* list() {
        static CK_FUNCTION_LIST functions = front;
        functions.C_Initialize = initialise;
        functions.C_Finalize = finalise;
        functions.C_GetSlotList = listSlots;
        functions.C_GetInfo = call<&CK_FUNCTION_LIST::C_GetInfo>;
        functions.C_GetSlotInfo = call<&CK_FUNCTION_LIST::C_GetSlotInfo>;
        functions.C_GetTokenInfo = call<&CK_FUNCTION_LIST::C_GetTokenInfo>;
        functions.C_GetSessionInfo = call<&CK_FUNCTION_LIST::C_GetSessionInfo>;
        functions.C_OpenSession = call<&CK_FUNCTION_LIST::C_OpenSession>;
        return &functions;
    }

private:
    static inline std::atomic<int> end{0};  // the daemon at its other end

    static CK_RV initialise(void* arguments) {
        if (end != 0)
            return CKR_CRYPTOKI_ALREADY_INITIALIZED;
        end = controls.daemon.load();
        behind->C_Initialize(arguments);
        return CKR_OK;
    }
    static CK_RV finalise(void*) {
        end = 0;
        return CKR_OK;
    }
    static CK_RV listSlots(CK_BBOOL present, CK_SLOT_ID* list, CK_ULONG* count) {
        if (end != FrontControls::awayDaemon)
            return call<&CK_FUNCTION_LIST::C_GetSlotList>(present, list, count);
        *count = 0;
        return CKR_OK;
    }
    template <auto function, class... Arguments>
    static CK_RV call(Arguments... arguments) {
        if (end == 0)
            return CKR_CRYPTOKI_NOT_INITIALIZED;
        return end == controls.daemon ? (front.*function)(arguments...) : CKR_DEVICE_ERROR;
    }
};

bool standInFront() {
    void* const library = dlopen(ZVT_SOFTHSM, RTLD_NOW);
    if (library == nullptr || reinterpret_cast<CK_C_GetFunctionList>(dlsym(library, "C_GetFunctionList"))(&behind) != CKR_OK)
        return false;
    front = *behind;
    front.C_GetSlotList = getSlotList;
    front.C_GetSlotInfo = getSlotInfo;
    front.C_GetSessionInfo = getSessionInfo;
    front.C_GetTokenInfo = getTokenInfo;
    front.C_GetMechanismInfo = getMechanismInfo;
    front.C_OpenSession = openSession;
    front.C_Login = logIn;
    front.C_DecryptInit = decryptInit;
    front.C_Decrypt = decrypt;
    front.C_EncryptInit = encryptInit;
    front.C_Encrypt = encrypt;
    front.C_Sign = sign;
    front.C_CloseSession = closeSession;
    front.C_Finalize = counted<&CK_FUNCTION_LIST::C_Finalize, &FrontControls::finalisations>;
    front.C_Digest = counted<&CK_FUNCTION_LIST::C_Digest, &FrontControls::digests>;
    front.C_GenerateRandom = counted<&CK_FUNCTION_LIST::C_GenerateRandom, &FrontControls::randoms>;
    front.C_GenerateKeyPair = counted<&CK_FUNCTION_LIST::C_GenerateKeyPair, &FrontControls::keyPairs>;
    return true;
}

}  // namespace

FrontControls* frontControls() {
    return &controls;
}

void frontPullToken() {
    controls.tokenIsAway = true;
    hasSeenReader = false;
    controls.openSessions = 0;
    for (const CK_SLOT_ID slot : slotsBehind())
        behind->C_CloseAllSessions(slot);
}

__attribute__((visibility("default"))) CK_RV C_GetFunctionList(CK_FUNCTION_LIST** list) {
    static const bool ready = standInFront();
    static CK_FUNCTION_LIST* const lines[] = {Line<0>::list(), Line<1>::list(), Line<2>::list(), Line<3>::list(),
                                              Line<4>::list(), Line<5>::list(), Line<6>::list(), Line<7>::list()};
    const int given = controls.lists++;
    *list = controls.daemon == 0 ? &front : lines[static_cast<std::size_t>(given) % std::size(lines)];
    return ready ? CKR_OK : CKR_GENERAL_ERROR;
}
