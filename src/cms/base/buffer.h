#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <utility>

// A non-owning view of bytes. Every buffer converts to one implicitly.
class ZVTASNCBuffer {
public:
    ZVTASNCBuffer() = default;
    ZVTASNCBuffer(const void* bytes, unsigned length)
        : d_value(length != 0 ? static_cast<const unsigned char*>(bytes) : nullptr), d_length(bytes != nullptr ? length : 0) {}
    explicit ZVTASNCBuffer(std::string_view text) : ZVTASNCBuffer(text.data(), static_cast<unsigned>(text.size())) {}

    const unsigned char* getValue() const { return d_value; }
    unsigned getLength() const { return d_length; }
    bool empty() const { return d_length == 0; }
    unsigned char operator[](unsigned index) const;          // throws boundsCheck past the end
    ZVTASNCBuffer sub(unsigned from, unsigned count) const;  // throws boundsCheck

    const unsigned char* begin() const { return d_value; }
    const unsigned char* end() const { return d_value + d_length; }

private:
    const unsigned char* d_value = nullptr;
    unsigned d_length = 0;
};

// Owns its bytes. Empty means "not set".
//
// A buffer marked sensitive wipes its bytes before it releases them, and passes the mark on to every buffer that is copied, assigned or appended from
// it. A view does not carry the mark, so whatever is copied from a view has to be marked again.
class ZVTBuffer {
public:
    ZVTBuffer() = default;
    ZVTBuffer(unsigned count, const void* bytes);
    explicit ZVTBuffer(ZVTASNCBuffer bytes);
    ZVTBuffer(const ZVTBuffer& other);
    ZVTBuffer(ZVTBuffer&& other) noexcept
        : d_bytes(std::move(other.d_bytes)),
          d_length(std::exchange(other.d_length, 0)),
          d_capacity(std::exchange(other.d_capacity, 0)),
          d_sensitive(other.d_sensitive) {}
    ZVTBuffer& operator=(const ZVTBuffer& other);
    ZVTBuffer& operator=(ZVTBuffer&& other) noexcept {
        if (this != &other) {
            if (d_sensitive)
                wipe(0, d_length);
            d_bytes = std::move(other.d_bytes);
            d_length = std::exchange(other.d_length, 0);
            d_capacity = std::exchange(other.d_capacity, 0);
            d_sensitive = d_sensitive || other.d_sensitive;
        }
        return *this;
    }
    ~ZVTBuffer() {
        if (d_sensitive)
            wipe(0, d_length);
    }

    operator ZVTASNCBuffer() const { return {d_bytes.get(), d_length}; }

    unsigned getLength() const { return d_length; }
    bool empty() const { return d_length == 0; }
    unsigned char* getValue() { return d_length != 0 ? d_bytes.get() : nullptr; }  // null when empty
    const unsigned char* getValue() const { return d_length != 0 ? d_bytes.get() : nullptr; }
    const unsigned char* getValue(unsigned atLeast) const;  // throws outOfRange when fewer exist
    unsigned char operator[](unsigned index) const;         // throws outOfRange
    std::span<unsigned char> span() { return {getValue(), d_length}; }

    void assign(unsigned count, const void* bytes);
    void assignAt(unsigned index, unsigned char byte);  // index < length, else outOfRange
    void append(unsigned count, const void* bytes);
    void append(ZVTASNCBuffer bytes);
    void append(const ZVTBuffer& bytes);  // copies the sensitive mark too
    void append(unsigned char byte);

    // These never reduce the capacity, so a buffer that is reused for every record soon stops allocating.
    void clear();
    void truncate(unsigned keep);              // keeps the first bytes
    void crop(unsigned drop);                  // drops the first bytes
    void crop(unsigned first, unsigned last);  // keeps [first, last)
    void resize(unsigned length);              // new bytes are 0
    void reserve(unsigned capacity);

    int compare(ZVTASNCBuffer other) const;  // 0: same length, same bytes
    void setSensitiveData(bool sensitive = true) { d_sensitive = sensitive; }
    bool isSensitiveData() const { return d_sensitive; }

private:
    std::unique_ptr<unsigned char[]> d_bytes;
    unsigned d_length = 0;
    unsigned d_capacity = 0;
    bool d_sensitive = false;

    void moveTo(std::unique_ptr<unsigned char[]> storage, unsigned capacity) noexcept;
    void wipe(unsigned from, unsigned to) noexcept;
};

using ZVTFastBuffer = ZVTBuffer;
using ZVTASNBuffer = ZVTBuffer;

bool operator==(ZVTASNCBuffer a, ZVTASNCBuffer b);
bool operator<(ZVTASNCBuffer a, ZVTASNCBuffer b);            // bytewise, for map keys
bool equalInConstantTime(ZVTASNCBuffer a, ZVTASNCBuffer b);  // for secrets, MACs and Finished values
