#pragma once

#include "support/application.h"

// What libFuzzer calls, for a target that is one whole application. The target defines the role.
extern const FuzzedApplication::Role fuzzedRole;

inline const FuzzedApplication& application() {
    static const FuzzedApplication instance(fuzzedRole, ZVT_FUZZ_FOUND);
    return instance;
}

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    application();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
    application().run({bytes, size});
    return 0;
}
