#pragma once

// The lowest layer of the access to tokens. Only this folder includes it, so the declarations of PKCS#11 stay in here.

#include <p11-kit/pkcs11.h>

#include <atomic>
#include <memory>
#include <vector>

#include "cms/base/exception.h"
#include "cms/base/process.h"

// A loaded and initialised driver. The process has only one copy of each, and other code may use it too. So this library never finalises a driver,
// except for a new instance that has found no slots. If other code finalises it, its tokens are treated as if they had been unplugged.
class ZVTPKCS11Driver {
public:
    // What the process knows about a driver. All its users in the process share this object, and a forked child inherits a copy.
    struct Library {
        void* const handle;
        const CK_C_GetFunctionList getFunctions;
        Library* const next;
        std::atomic<const CK_FUNCTION_LIST*> functions{nullptr};
        const CK_FUNCTION_LIST* spare = nullptr;  // a new instance, for the next attempt to reach a lost daemon
    };

    explicit ZVTPKCS11Driver(const ZVTString& path);  // throws driverNotLoaded if the file is no driver
    ZVTPKCS11Driver(const ZVTPKCS11Driver&) = delete;
    ZVTPKCS11Driver& operator=(const ZVTPKCS11Driver&) = delete;

    // When the process ends, the objects of a driver may be destroyed before those that use it. From then on, this throws noToken.
    static void demandRunningProcess();

    const Library* library() const { return &d_library; }
    const CK_FUNCTION_LIST* functions() const { return d_library.functions; }  // replaced when reconnect() succeeds
    void initialise() const;                                                   // does nothing while it is initialised in this process
    bool isShared() const { return d_isShared; }
    // Some drivers create their static objects only when they are first used for something. So the exit handler is registered again after each kind
    // of use, once per driver.
    enum class Use { initialisation, login, key };
    void noteUse(Use use) const;
    std::vector<CK_SLOT_ID> getSlots() const;  // including empty ones

private:
    Library& d_library;
    mutable std::uint64_t d_process = 0;           // the process that has initialised it
    mutable std::atomic<bool> d_isShared = false;  // other code initialises the driver too, and may finalise it

    bool reconnect() const;
};

bool meansTokenIsGone(CK_RV result);
bool isAboutPin(CK_RV result);    // the token has refused the PIN
bool isAboutToken(CK_RV result);  // a problem of the token, or of the connection to it, which may soon be over
// Throws a ZVTPKCS11Exception unless the call has succeeded.
void checkDriver(CK_RV result, const char* call, const char* file = __builtin_FILE(), int line = __builtin_LINE());

// PKCS#11 pads its text fields with blanks. Nevertheless, some drivers end them with a NUL.
template <std::size_t size>
ZVTString unpadded(const unsigned char (&field)[size]) {
    std::string text(field, field + size);
    text.erase(std::min(text.find('\0'), size));
    text.erase(text.find_last_not_of(' ') + 1);
    return text;
}

// Templates and input point to memory of the caller. The driver does not write there, although its declarations would allow it.
inline CK_BYTE* driverInput(ZVTASNCBuffer bytes) {
    static CK_BYTE none;  // drivers refuse a null pointer, even for no bytes
    return bytes.empty() ? &none : const_cast<CK_BYTE*>(bytes.getValue());
}
inline CK_ATTRIBUTE bytesAttribute(CK_ATTRIBUTE_TYPE type, ZVTASNCBuffer bytes) {
    return {type, driverInput(bytes), bytes.getLength()};
}
template <CK_ULONG number>
CK_ATTRIBUTE numberAttribute(CK_ATTRIBUTE_TYPE type) {
    static CK_ULONG held = number;
    return {type, &held, sizeof held};
}
inline CK_ATTRIBUTE flagAttribute(CK_ATTRIBUTE_TYPE type, bool on) {
    static CK_BBOOL yes = CK_TRUE, no = CK_FALSE;
    return {type, on ? &yes : &no, sizeof yes};
}
