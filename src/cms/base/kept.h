#pragma once

#include <atomic>
#include <memory>

// An object that is made when it is first needed, and never destroyed: it is meant to be a static. What could not be made is tried again the next
// time.
template <class T, class Free = std::default_delete<T>>
class ZVTKept {
public:
    // `make` answers a pointer of its own, or null. Of two threads that make one at the same time, both get the same.
    template <class Make>
    const T* get(Make make) {
        if (const T* const known = d_object.load(std::memory_order_acquire)) [[likely]]
            return known;
        std::unique_ptr<T, Free> fresh = make();
        T* first = nullptr;
        if (!fresh || !d_object.compare_exchange_strong(first, fresh.get()))
            return first;
        return fresh.release();
    }

private:
    std::atomic<T*> d_object{nullptr};
};
