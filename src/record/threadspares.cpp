#include "record/threadspares.h"

#include <utility>

namespace {

thread_local ThreadSpares* current = nullptr;  // all that most calls look at: in a shared library each thread-local costs a call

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
    __asm__ __volatile__("");  // looks anew, as zvt_errno does
    if (current == nullptr) [[unlikely]]
        makeSpares();
    return current;
}
