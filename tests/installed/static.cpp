// A program with a C++ runtime of its own, as people link one for containers. What fails in the library is thrown through both, and it goes on.
#include <zvtssl.h>

#include <stdexcept>

int main() {
    void* environment = nullptr;
    int code = zvt_environment_open(&environment);
    if (code == 0)
        code = zvt_attribute_set_buffer(environment, ZVT_KEYRING_FILE, "/nowhere/at/all.pem", 0);
    const bool hasFailed = code == 0 && zvt_environment_init(environment) != 0;
    try {
        throw std::runtime_error("its own");
    } catch (const std::exception&) {
        return hasFailed && zvt_environment_close(&environment) == 0 ? 0 : 1;
    }
}
