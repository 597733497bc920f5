#pragma once

#include <cstring>
#include <optional>
#include <string>

#include "api/interface.h"

// The result of reading a buffer attribute: the code, and the bytes unless the pointer is null.
struct Read {
    int code = 0;
    std::optional<std::string> bytes;
    bool operator==(const Read&) const = default;
};
inline Read read(void* handle, int id) {
    const char* buffer = nullptr;
    int length = 0;
    const int code = zvt_attribute_get_buffer(handle, id, &buffer, &length);
    return {code, buffer != nullptr ? std::optional(std::string(buffer, static_cast<std::size_t>(length))) : std::nullopt};
}
inline void PrintTo(const Read& answer, std::ostream* out) {
    *out << answer.code << ' ' << (answer.bytes ? testing::PrintToString(*answer.bytes) : "null");
}
const Read nothing;  // 0 and a null pointer
inline Read text(const std::string& bytes) {
    return {0, bytes};
}
inline Read refused(int code) {
    return {code, std::nullopt};
}

// Sets exactly these bytes. An empty value becomes a null pointer.
inline int set(void* handle, int id, const std::string& value) {
    return zvt_attribute_set_buffer(handle, id, value.empty() ? nullptr : value.data(), static_cast<int>(value.size()));
}
// Sets a text as applications do: the library finds out its length.
inline int setText(void* handle, int id, const char* value) {
    return zvt_attribute_set_buffer(handle, id, value, 0);
}

inline int enumOf(void* handle, int id) {
    int value = -1;
    EXPECT_EQ(zvt_attribute_get_enum(handle, id, &value), 0) << id;
    return value;
}
inline int numberOf(void* handle, int id) {
    int value = -1;
    EXPECT_EQ(zvt_attribute_get_numeric_value(handle, id, &value), 0) << id;
    return value;
}
