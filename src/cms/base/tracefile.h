#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

// The trace file. When it reaches its size limit, it is renamed to "name.1", an older one to "name.2", and so on. If only one file is kept, it is
// emptied instead.
class ZVTTraceFile {
public:
    bool open(const char* name, unsigned sizeLimit, unsigned count);  // sizeLimit 0: no limit; the newest `count` files are kept
    void close();
    void write(std::string_view record);

private:
    std::string d_name;
    std::uint64_t d_size = 0;
    unsigned d_sizeLimit = 0;
    unsigned d_count = 1;
    int d_file = -1;
    std::pair<std::uint64_t, std::uint64_t> d_identity;  // of the open file
    bool d_isPipe = false;

    bool openFile(int flags);
    bool isStillOpen() const;
    void startNext();
    bool moveAway() const;
};
