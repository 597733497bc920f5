#pragma once

#include <initializer_list>

#include "cms/base/text.h"

// A library that is loaded when a setting needs it, so that other programs do not depend on it. It is never unloaded, because such libraries leave
// threads and exit handlers behind. All failures throw libraryNotLoaded.
class ZVTDriver {
public:
    ZVTDriver(const ZVTString& path, std::initializer_list<const char*> usualNames);  // usualNames are tried if the path is empty

    template <class Function>
    Function* get(const char* name) const {
        return reinterpret_cast<Function*>(find(name));
    }

private:
    void* d_library = nullptr;

    void* find(const char* name) const;
};

// For a struct that begins with `ZVTDriver driver`: declares a member that points to the function of the same name.
#define ZVT_DRIVER_FUNCTION(name) decltype(::name)* const name = driver.get<decltype(::name)>(#name)
