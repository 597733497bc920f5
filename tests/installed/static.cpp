// A program with its own C++ runtime, as people link one for containers. The exceptions inside the library then meet the runtime of the program.
// After a failure in the library, the program must continue, and still catch its own exceptions.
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
