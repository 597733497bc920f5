#pragma once

#include <bitset>
#include <cstdint>

// The marks of a window over record numbers. Entry 1 stands for the newest number accepted, entry k for the number k - 1 below it.
class zvtsslBitSet {
public:
    static constexpr unsigned capacity = 128;
    explicit zvtsslBitSet(unsigned size) : d_size(size < capacity ? size : capacity) {}

    unsigned size() const { return d_size; }
    bool test(unsigned entry) const { return holds(entry) && d_marks[entry - 1]; }
    void set(unsigned entry) {
        if (holds(entry))
            d_marks.set(entry - 1);
    }
    void reset(unsigned entry) {
        if (holds(entry))
            d_marks.reset(entry - 1);
    }
    void clearAll() { d_marks.reset(); }
    void shiftLeft(unsigned count) {  // towards the old end
        d_marks <<= count;
        d_marks &= ~std::bitset<capacity>() >> (capacity - d_size);
    }
    void shiftRight(unsigned count) { d_marks >>= count; }

private:
    unsigned d_size;
    std::bitset<capacity> d_marks;

    bool holds(unsigned entry) const { return entry >= 1 && entry <= d_size; }
};

// Tells new record numbers from repeated and outdated ones. A heir may keep something for each number and is told when that is to go.
class zvtsslSlidingWindow {
public:
    explicit zvtsslSlidingWindow(unsigned size) : d_marks(size) {}
    virtual ~zvtsslSlidingWindow() = default;

    bool update(std::uint64_t number);       // true: new, and marked now
    bool check(std::uint64_t number) const;  // marked and inside the window; changes nothing
    void setTop(std::uint64_t number) { d_top = number; }
    std::uint64_t getTop() const { return d_top; }
    unsigned size() const { return d_marks.size(); }
    virtual void reset() { d_marks.clearAll(); }

protected:
    virtual void release(std::uint64_t) {}  // the number leaves the window

private:
    std::uint64_t d_top = 0;
    zvtsslBitSet d_marks;

    void releaseFrom(unsigned entry);
};
