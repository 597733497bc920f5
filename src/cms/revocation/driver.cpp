#include "cms/revocation/driver.h"

#include <dlfcn.h>

#include <cstdlib>

#include "cms/base/exception.h"

namespace {

// A program may run with rights that its caller lacks, and the caller could abuse them through these variables: libcurl writes to the file that the
// first one names, and libldap runs code from the folder in the second. Neither can be told not to.
void refuseOrdersOfStrangers() {
    for (const char* const variable : {"SSLKEYLOGFILE", "SASL_PATH"}) {
        if (std::getenv(variable) != nullptr && secure_getenv(variable) == nullptr)
            throwError(ZVTError::libraryNotLoaded, ZVTString("No driver is loaded with the rights of others and with ") + variable);
    }
}

}  // namespace

ZVTDriver::ZVTDriver(const ZVTString& path, std::initializer_list<const char*> usualNames) {
    refuseOrdersOfStrangers();
    const std::initializer_list<const char*> given = {path.c_str()};
    for (const char* name : path.empty() ? usualNames : given) {
        d_library = dlopen(name, RTLD_NOW | RTLD_LOCAL);
        if (d_library != nullptr)
            return;
    }
    throwError(ZVTError::libraryNotLoaded, dlerror());
}

void* ZVTDriver::find(const char* name) const {
    void* const function = dlsym(d_library, name);
    if (function == nullptr)
        throwError(ZVTError::libraryNotLoaded, ZVTString("The library has no function ") + name);
    return function;
}
