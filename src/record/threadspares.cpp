#include "record/threadspares.h"

#include <utility>

namespace {

thread_local ThreadSpares* current = nullptr;  // most calls look only at this pointer: in a shared library, each thread-local costs a call

[[gnu::cold, gnu::noinline]] void makeSpares() {
    struct Holder {
        ThreadSpares spares;
        Holder() { current = &spares; }
        ~Holder() { current = nullptr; }
    };
    thread_local bool hasBeenMade = false;
    if (!std::exchange(hasBeenMade, true))
        thread_local Holder holder;
}

}  // namespace

[[gnu::noinline]] ThreadSpares* threadSpares() {
    __asm__ __volatile__("");  // reads the thread-local variable anew, see zvt_errno
    if (current == nullptr) [[unlikely]]
        makeSpares();
    return current;
}
