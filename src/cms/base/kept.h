#pragma once

#include <atomic>
#include <memory>

// An object that is created on first use and never destroyed; meant for static variables. If creation fails, the next use tries again.
template <class T, class Free = std::default_delete<T>>
class ZVTKept {
public:
    // `make` returns an owning pointer, or null. If two threads create the object at the same time, both get the same one.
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
