#pragma once

#include <algorithm>
#include <deque>
#include <vector>

// A list of pointers, plain or shared, in which nothing stands twice.
template <class T>
class ZVTPrioritySet : public std::deque<T> {
public:
    bool add(const T& pointer) {  // at the end; false when it is there already
        if (std::find(this->begin(), this->end(), pointer) != this->end())
            return false;
        this->push_back(pointer);
        return true;
    }
};

// A list of plain pointers that deletes its elements when it was told to own them.
template <class C>
class ZVTPtrContainer : public C {
public:
    explicit ZVTPtrContainer(int ownership) : d_ownership(ownership) {}  // 1: it owns its elements
    ZVTPtrContainer(const ZVTPtrContainer&) = delete;
    ZVTPtrContainer& operator=(const ZVTPtrContainer&) = delete;
    virtual ~ZVTPtrContainer() {
        if (d_ownership == 1) {
            for (auto* element : *this)
                delete element;
        }
    }

private:
    int d_ownership;
};
