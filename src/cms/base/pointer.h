#pragma once

#include <memory>
#include <utility>

#include "cms/base/exception.h"

// A shared pointer whose use throws when it is empty, so that a maker's null result becomes a failure by itself.
template <class T>
class ZVTSharedPtr {
public:
    ZVTSharedPtr() = default;  // empty: may be copied, assigned, tested
    template <class U>
    ZVTSharedPtr(std::unique_ptr<U> object) : d_object(std::move(object)) {
        check();
    }
    template <class U>
    ZVTSharedPtr(const ZVTSharedPtr<U>& other) : d_object(other.d_object) {}

    template <class U>
    ZVTSharedPtr<U> cast() const {  // down the tree; throws 571016 when empty
        check();
        ZVTSharedPtr<U> result;
        result.d_object = std::static_pointer_cast<U>(d_object);
        return result;
    }
    T& operator*() const {
        check();
        return *d_object;
    }
    T* operator->() const {
        check();
        return d_object.get();
    }
    T* get() const { return d_object.get(); }  // null when empty
    explicit operator bool() const { return d_object != nullptr; }
    bool operator==(const ZVTSharedPtr& other) const { return d_object == other.d_object; }
    void reset() { d_object.reset(); }

private:
    template <class U>
    friend class ZVTSharedPtr;
    std::shared_ptr<T> d_object;

    void check() const {
        if (!d_object)
            throwError(ZVTError::invalidPointer, "Attempting to use invalid object pointer");
    }
};

template <class T, class... Args>
ZVTSharedPtr<T> makeShared(Args&&... args) {
    return ZVTSharedPtr<T>(std::make_unique<T>(std::forward<Args>(args)...));
}
