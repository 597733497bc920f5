#pragma once

// The lowest part of the way to a token. Only the sources of this folder include it, and with it the declarations of PKCS#11.

#include <p11-kit/pkcs11.h>

#include <atomic>
#include <memory>
#include <vector>

#include "cms/base/exception.h"
#include "cms/base/process.h"

// A driver, loaded and initialised. It is one for the whole process, and others in it may use it too. So nobody here finalises it, and when
// somebody else has done so, it counts like a token that was pulled.
class ZVTPKCS11Driver {
public:
    // What the process knows of a driver. All who load it share this, children too.
    struct Library {
        void* const handle;
        const CK_C_GetFunctionList getFunctions;
        Library* const next;
        std::atomic<const CK_FUNCTION_LIST*> functions{nullptr};
        const CK_FUNCTION_LIST* spare = nullptr;  // for the next attempt to reach a lost daemon
    };

    explicit ZVTPKCS11Driver(const ZVTString& path);  // driverNotLoaded for what is no driver
    ZVTPKCS11Driver(const ZVTPKCS11Driver&) = delete;
    ZVTPKCS11Driver& operator=(const ZVTPKCS11Driver&) = delete;

    // At the end of the process a driver's objects may go before those that use it. From then on there is no token.
    static void demandRunningProcess();

    const Library* library() const { return &d_library; }
    const CK_FUNCTION_LIST* functions() const { return d_library.functions; }  // others after the driver has lost its token's daemon
    void initialise() const;                                                   // again, where that is needed
    bool isShared() const { return d_isShared; }
    // Some drivers make their objects only when they are first used for something. So the exit handler goes behind these too, once for each.
    enum class Use { initialisation, login, key };
    void noteUse(Use use) const;
    std::vector<CK_SLOT_ID> getSlots() const;  // empty ones too

private:
    Library& d_library;
    mutable std::uint64_t d_process = 0;           // the one that has initialised it
    mutable std::atomic<bool> d_isShared = false;  // somebody else initialises it too, and may finalise it

    bool reconnect() const;
};

bool meansTokenIsGone(CK_RV result);
bool isAboutPin(CK_RV result);    // which the token has refused
bool isAboutToken(CK_RV result);  // or the way to it, which may be well again in a moment
// Throws a ZVTPKCS11Exception unless the call has succeeded.
void checkDriver(CK_RV result, const char* call, const char* file = __builtin_FILE(), int line = __builtin_LINE());

// The texts of PKCS#11 fill their fields with blanks. Some drivers end them with a NUL all the same.
template <std::size_t size>
ZVTString unpadded(const unsigned char (&field)[size]) {
    std::string text(field, field + size);
    text.erase(std::min(text.find('\0'), size));
    text.erase(text.find_last_not_of(' ') + 1);
    return text;
}

// Templates and input only point to what the caller holds. The driver does not write there, though its declarations allow it.
inline CK_BYTE* driverInput(ZVTASNCBuffer bytes) {
    static CK_BYTE none;  // drivers refuse a null pointer, also for no bytes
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
