#pragma once

#include <array>
#include <atomic>
#include <memory>

// Keeps objects that are expensive to create for reuse. All threads share a shelf, but an object has one borrower at a time. There is no lock, so no
// thread waits, and a fork cannot leave one locked. Objects on a shelf are never freed, so a shelf is meant to be a static variable. An object that
// is given back to a full shelf is freed at once.
template <class T, class Free = std::default_delete<T>>
class ZVTShelf {
public:
    using Owned = std::unique_ptr<T, Free>;
    struct GiveBack {
        ZVTShelf* shelf;
        void operator()(T* object) const noexcept { shelf->keep(object); }
    };
    using Loan = std::unique_ptr<T, GiveBack>;

    // An object as its last borrower left it, or else the result of `make`, which may be null.
    template <class Make>
    Loan borrow(Make make) {
        for (std::atomic<T*>& place : d_places) {
            if (place.load(std::memory_order_relaxed) == nullptr)
                continue;
            if (T* const object = place.exchange(nullptr, std::memory_order_acquire))
                return Loan(object, GiveBack{this});
        }
        return Loan(Owned(make()).release(), GiveBack{this});
    }

private:
    static constexpr std::size_t room = 32;
    std::array<std::atomic<T*>, room> d_places{};

    void keep(T* object) noexcept {
        for (std::atomic<T*>& place : d_places) {
            T* empty = nullptr;
            if (place.load(std::memory_order_relaxed) == nullptr && place.compare_exchange_strong(empty, object, std::memory_order_release))
                return;
        }
        Free()(object);
    }
};
