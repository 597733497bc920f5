#include "codec/dtls/window.h"

// Tells the heir about the marked entries from this one to the oldest.
void zvtsslSlidingWindow::releaseFrom(unsigned entry) {
    for (; entry <= size(); ++entry)
        if (d_marks.test(entry))
            release(d_top + 1 - entry);
}

bool zvtsslSlidingWindow::update(std::uint64_t number) {
    if (number > d_top) {
        const std::uint64_t ahead = number - d_top;
        if (ahead > size()) {
            releaseFrom(1);
            d_top = number;
            reset();
        } else {
            releaseFrom(size() + 1 - static_cast<unsigned>(ahead));
            d_marks.shiftLeft(static_cast<unsigned>(ahead));
            d_top = number;
        }
        d_marks.set(1);
        return true;
    }
    const std::uint64_t behind = d_top - number;
    if (behind >= size() || d_marks.test(static_cast<unsigned>(behind) + 1))
        return false;
    d_marks.set(static_cast<unsigned>(behind) + 1);
    return true;
}

bool zvtsslSlidingWindow::check(std::uint64_t number) const {
    return number <= d_top && d_top - number < size() && d_marks.test(static_cast<unsigned>(d_top - number) + 1);
}
