#pragma once

#include <string_view>

// Lets one allocation of this thread fail: the one with the given number, counted from 0 while the object lives. Those of libcrypto count too.
class FailingAllocation {
public:
    explicit FailingAllocation(long number);
    ~FailingAllocation();
    FailingAllocation(const FailingAllocation&) = delete;
    FailingAllocation& operator=(const FailingAllocation&) = delete;

    bool hasFailed() const;
};

// Looks for a secret in the memory that this thread gives back while the object lives, by `delete` or through libcrypto. The secret outlives it.
class ReleaseWatch {
public:
    explicit ReleaseWatch(std::string_view secret);
    ~ReleaseWatch();
    ReleaseWatch(const ReleaseWatch&) = delete;
    ReleaseWatch& operator=(const ReleaseWatch&) = delete;

    int countFinds() const;
};

// What this thread has taken with `new` and not given back. libcrypto's memory is not in it: that differs from version to version.
long getBytesInUse();
