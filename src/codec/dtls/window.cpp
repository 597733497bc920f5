/*
 * Accepts a record number at most once, and rejects those 64 or more behind the highest.
 */
#include "codec/dtls/window.h"

#include <algorithm>

bool zvtsslSlidingWindow::update(std::uint64_t number) {
    if (number > d_top) {
        // Capped at 64, which already clears all marks.
        d_marks <<= static_cast<std::size_t>(std::min<std::uint64_t>(number - d_top, size));
        d_top = number;
    }
    if (d_top - number >= size)
        return false;
    auto mark = d_marks[static_cast<std::size_t>(d_top - number)];
    if (mark)
        return false;
    mark = true;
    return true;
}
