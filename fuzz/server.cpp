// A whole server, from the first byte of its peer to the last.

#include "support/application.h"

namespace {
const FuzzedApplication& application() {
    static const FuzzedApplication instance(FuzzedApplication::server, ZVT_FUZZ_FOUND);
    return instance;
}
}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    application();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
    application().run({bytes, size});
    return 0;
}
