#pragma once

// Lets one allocation of this thread fail: the one with the given number, counted from 0 while the object lives. Those of libcrypto count too.
class FailingAllocation {
public:
    explicit FailingAllocation(long number);
    ~FailingAllocation();
    FailingAllocation(const FailingAllocation&) = delete;
    FailingAllocation& operator=(const FailingAllocation&) = delete;

    bool hasFailed() const;
};

// What this thread has taken with `new` and not given back. libcrypto's memory is not in it: that differs from version to version.
long getBytesInUse();
