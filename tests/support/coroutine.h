#pragma once

#include <ucontext.h>

#include <functional>
#include <utility>

// Work that runs on its own stack, inside the object. It can pause, and the caller that resumes it continues it, on any thread.
class Coroutine {
public:
    explicit Coroutine(std::function<void()> work) : d_work(std::move(work)) {
        getcontext(&d_inside);
        d_inside.uc_stack.ss_sp = d_stack;
        d_inside.uc_stack.ss_size = sizeof d_stack;
        d_inside.uc_link = &d_outside;
        s_latest = this;
        makecontext(&d_inside, begin, 0);
    }
    Coroutine(const Coroutine&) = delete;
    Coroutine& operator=(const Coroutine&) = delete;

    void resume() { swapcontext(&d_outside, &d_inside); }
    void pause() { swapcontext(&d_inside, &d_outside); }

private:
    static inline Coroutine* s_latest;
    static void begin() { s_latest->d_work(); }

    std::function<void()> d_work;
    char d_stack[1 << 18];
    ucontext_t d_inside, d_outside;
};
