#include "cms/revocation/driver.h"

#include <dlfcn.h>

#include "cms/base/exception.h"

ZVTDriver::ZVTDriver(const ZVTString& path, std::initializer_list<const char*> usualNames) {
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
