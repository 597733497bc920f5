/*
 * Counts the copies of a text in the writable memory of the running process. The areas come from
 * /proc/self/maps, and their bytes are read through /proc/self/mem, piece by piece, into one
 * static buffer that all calls share. Copies in that buffer do not count, and meeting the caller's
 * own copy proves that the search worked.
 */
#include "process/memorysearch.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <fstream>
#include <string>
#include <vector>

namespace {

struct Area {
    std::uint64_t start, end;
};

// The writable areas, without the tables of the sanitizers, which are larger than any memory.
std::vector<Area> listMemory() {
    constexpr std::uint64_t largest = 1 << 30;
    std::vector<Area> areas;
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) {
        Area area{};
        char access[5] = {};
        if (std::sscanf(line.c_str(), "%" SCNx64 "-%" SCNx64 " %4s", &area.start, &area.end, access) == 3 && access[0] == 'r' && access[1] == 'w' &&
            area.end - area.start < largest)
            areas.push_back(area);
    }
    return areas;
}

}  // namespace

int countInMemory(std::string_view text) {
    static char window[1 << 20];
    const auto addressOf = [](const char* place) { return std::uint64_t{reinterpret_cast<std::uintptr_t>(place)}; };
    const int memory = open("/proc/self/mem", O_RDONLY);
    int count = 0;
    bool hasMetTheCallersOwn = false;
    for (const Area& area : listMemory()) {
        // Neighbouring windows share one byte less than the text has, so a text across a border is
        // found, and none is found twice. With 5 letters, a step is 1048572 bytes, and 4 are read
        // again.
        for (std::uint64_t from = area.start; from < area.end; from += sizeof window - text.size() + 1) {
            const ssize_t length = pread64(memory, window, std::min<std::uint64_t>(sizeof window, area.end - from), static_cast<off64_t>(from));
            const std::string_view seen(window, static_cast<std::size_t>(std::max<ssize_t>(length, 0)));
            for (std::size_t at = seen.find(text); at != seen.npos; at = seen.find(text, at + 1)) {
                const std::uint64_t address = from + at;
                // In the next comparison, an address below the window wraps to a huge number, so
                // one test covers both sides.
                if (address == addressOf(text.data()))
                    hasMetTheCallersOwn = true;
                else if (address - addressOf(window) >= sizeof window)
                    ++count;
            }
        }
    }
    close(memory);
    return hasMetTheCallersOwn ? count : -1;
}
