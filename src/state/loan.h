#pragma once

#include <memory>
#include <utility>

// Keeps the object of `owner` alive while the connection lock is free. Copying a shared pointer for that costs as much as taking the lock, so the
// copy is made once, and kept in `spare` for the next call. A loan must begin and end under the lock.
//
// To destroy the object, clear the spare as well as the owner.
template <class T>
class Loan {
public:
    Loan(const std::shared_ptr<T>& owner, std::shared_ptr<T>& spare) : d_owner(owner), d_spare(spare), d_held(std::move(spare)) {
        if (d_held != owner)
            d_held = owner;
    }
    ~Loan() {
        if (d_held == d_owner)
            d_spare = std::move(d_held);
    }
    Loan(const Loan&) = delete;
    Loan& operator=(const Loan&) = delete;

    T* get() const { return d_held.get(); }  // null if the owner had none

private:
    const std::shared_ptr<T>& d_owner;
    std::shared_ptr<T>& d_spare;
    std::shared_ptr<T> d_held;
};
