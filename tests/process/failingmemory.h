#pragma once

#include <string_view>

// Makes one allocation of this thread fail: the one with the given number, counted from 0 while the object exists. Allocations of libcrypto count
// too.
class FailingAllocation {
public:
    explicit FailingAllocation(long number);
    ~FailingAllocation();
    FailingAllocation(const FailingAllocation&) = delete;
    FailingAllocation& operator=(const FailingAllocation&) = delete;

    bool hasFailed() const;
};

// Searches for a secret in the memory that this thread frees while the object exists, by `delete` or through libcrypto. The secret must outlive the
// object.
class ReleaseWatch {
public:
    explicit ReleaseWatch(std::string_view secret);
    ~ReleaseWatch();
    ReleaseWatch(const ReleaseWatch&) = delete;
    ReleaseWatch& operator=(const ReleaseWatch&) = delete;

    int countFinds() const;
};

// Memory that this thread has taken with `new` and not freed. libcrypto's memory is not included, because it differs from version to version.
long getBytesInUse();
