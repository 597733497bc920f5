#pragma once

#include <cstring>
#include <deque>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "zvtssl.h"

// A DTLS connection without a socket: it reads from one list of datagrams and writes to another. All operations return the library's code.
class DatagramEnd {
public:
    void* handle = nullptr;
    std::deque<std::string> input;
    std::vector<std::string> output;
    std::function<int()> whenIdle = [] { return ZVT_IO_WOULD_BLOCK; };  // the result of a read that finds no input
    // Returns the transport's result of a write: the number of bytes that go to the output.
    std::function<int(int length)> whenWriting = [](int length) { return length; };

    DatagramEnd() = default;
    ~DatagramEnd() {
        if (handle != nullptr)
            zvt_secure_soc_close(&handle);
    }
    DatagramEnd(const DatagramEnd&) = delete;
    DatagramEnd& operator=(const DatagramEnd&) = delete;

    int open(void* environment) {
        DatagramEnd* const self = this;
        DtlsIoCallbackRecord callbacks{ZVT_DTLS_IO_VERSION, takeInput, putOutput};
        int code = zvt_secure_soc_open(environment, &handle);
        if (code == 0)
            code = zvt_attribute_set_buffer(handle, ZVT_USER_DATA, reinterpret_cast<const char*>(&self), sizeof self);
        return code == 0 ? zvt_attribute_set_callback(handle, ZVT_DTLS_IO_CALLBACK, &callbacks) : code;
    }
    int handshake() { return zvt_secure_soc_init(handle); }
    int operate(int operation) { return zvt_secure_soc_misc(handle, operation); }
    int write(std::string_view data) {
        int written = 0;
        return zvt_secure_soc_write(handle, data.data(), static_cast<int>(data.size()), &written);
    }

    // Reads until the input is used up, and appends the result of each read. Returns 0, or the code that has ended the reading.
    int readAll(std::vector<std::string>& received) {
        for (;;) {
            char buffer[16384];
            int count = 0;
            const int code = zvt_secure_soc_read(handle, buffer, sizeof buffer, &count);
            if (code == 0)
                received.emplace_back(buffer, static_cast<std::size_t>(count));
            else if (code != ZVT_WOULD_BLOCK)
                return code;
            else if (input.empty())
                return 0;
        }
    }

    void deliverTo(DatagramEnd& peer) {
        peer.input.insert(peer.input.end(), output.begin(), output.end());
        output.clear();
    }

private:
    static DatagramEnd* of(void* soc, void* userData) {
        DatagramEnd* self = nullptr;
        std::memcpy(&self, userData, sizeof self);
        return self->handle == soc ? self : nullptr;
    }
    // Data that do not fit into the buffer stay for the next read, as in a stream.
    static int takeInput(void* soc, int, char* buffer, int length, void* userData) {
        DatagramEnd* const self = of(soc, userData);
        if (self == nullptr || self->input.empty())
            return self != nullptr ? self->whenIdle() : -1;
        const std::size_t count = self->input.front().copy(buffer, static_cast<std::size_t>(length));
        if (self->input.front().erase(0, count).empty())
            self->input.pop_front();
        return static_cast<int>(count);
    }
    static int putOutput(void* soc, int, char* buffer, int length, void* userData) {
        DatagramEnd* const self = of(soc, userData);
        const int taken = self != nullptr ? self->whenWriting(length) : -1;
        if (taken > 0)
            self->output.emplace_back(buffer, static_cast<std::size_t>(taken));
        return taken;
    }
};
