#pragma once

#include <cstring>
#include <vector>

constexpr int longestTransfer = 1024 * 1024;

// A connection in memory: the bytes that one end writes wait for the other. Both libraries use the same kind.
class Pipe {
public:
    Pipe() { d_bytes.reserve(2 * longestTransfer); }  // so that no transfer allocates

    void write(const char* bytes, std::size_t length) { d_bytes.insert(d_bytes.end(), bytes, bytes + length); }
    std::size_t read(char* buffer, std::size_t length) {  // 0 if no bytes are waiting
        const std::size_t taken = std::min(length, d_bytes.size() - d_begin);
        std::memcpy(buffer, d_bytes.data() + d_begin, taken);
        d_begin += taken;
        if (d_begin == d_bytes.size())
            clear();
        return taken;
    }
    void clear() {
        d_bytes.clear();
        d_begin = 0;
    }

private:
    std::vector<char> d_bytes;
    std::size_t d_begin = 0;
};

struct End {
    Pipe* in;
    Pipe* out;
};

class Wire {
public:
    Wire() = default;
    Wire(const Wire&) = delete;
    Wire& operator=(const Wire&) = delete;
    End client{&d_toClient, &d_toServer}, server{&d_toServer, &d_toClient};
    void clear() {
        d_toClient.clear();
        d_toServer.clear();
    }

private:
    Pipe d_toClient, d_toServer;
};
