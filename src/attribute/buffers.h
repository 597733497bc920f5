#pragma once

#include <string_view>

#include "attribute/getterstorage.h"
#include "attribute/target.h"
#include "engine/protocolmanager.h"

// The value passed to zvt_attribute_set_buffer: exactly the counted bytes, which may include NULs. With a length of 0, it is the text up to its NUL.
struct BufferValue {
    const char* pointer;     // the application's own
    std::string_view bytes;  // empty without a pointer

    bool empty() const { return bytes.empty(); }
    bool isNone() const;  // "none" in any letter case; an empty value is not "none"
    ZVTString text() const { return ZVTString(bytes); }
    operator ZVTASNCBuffer() const { return ZVTASNCBuffer(bytes); }
};

// Where zvt_attribute_get_buffer stores its result. If nothing is stored, the result is null and 0.
class BufferAnswer {
public:
    BufferAnswer(const char*& buffer, int& length, GetterStorage& storage, int id)
        : d_buffer(buffer), d_length(length), d_storage(storage), d_id(id) {}

    // For data that stays in the handle
    void refer(ZVTASNCBuffer bytes);
    void refer(const ZVTString& text);  // also when it is empty
    void referIfAny(const ZVTString& text);

    // For data created for this result. A NUL follows it, for callers that treat it as a text.
    enum class Count { text, textAndNul };
    void keep(const ZVTString& text, Count count = Count::text);
    void keep(ZVTBuffer bytes);

    // These are also input, for the one attribute that fills a buffer of the caller.
    const char*& buffer() { return d_buffer; }
    int& length() { return d_length; }

private:
    const char*& d_buffer;
    int& d_length;
    GetterStorage& d_storage;
    int d_id;
};

// Both operations return a public code.
struct BufferAttribute : Attribute {
    Handles settable, readable;
    int (*set)(Target& target, const BufferValue& value);
    int (*get)(Target& target, BufferAnswer& answer);
    bool (*alsoSettable)(const Target& target, const BufferValue& value) = nullptr;  // settable even after the handle's init
};

const BufferAttribute* findBuffer(int id);

// The tables, each in the file for its subject
const BufferAttribute* findKeyBuffer(int id);
const BufferAttribute* findCipherBuffer(int id);
const BufferAttribute* findListBuffer(int id);
const BufferAttribute* findTLS13Buffer(int id);
const BufferAttribute* findIdentityBuffer(int id);
const BufferAttribute* findApplicationBuffer(int id);
const BufferAttribute* findDiagnosticBuffer(int id);

inline bool atAnyTime(const Target&, const BufferValue&) {
    return true;
}
inline bool atAnyTimeOnConnections(const Target& target, const BufferValue&) {
    return target.isConnection();
}

std::shared_ptr<SSLProtocol> getProtocolInUse(const SSLHandle& engine);  // throws when there is none

// For results from the engine object, which a connection has from its init on
template <int (*read)(const SSLHandle& engine, BufferAnswer& answer)>
int fromEngine(Target& target, BufferAnswer& answer) {
    return target.connection->sslHandle ? read(*target.connection->sslHandle, answer) : ZVT_INVALID_STATE;
}

// Texts that are only stored and read back
template <auto text>
int setText(Target& target, const BufferValue& value) {
    at<text>(target) = value.text();
    return ZVT_OK;
}
template <auto text>
int getText(Target& target, BufferAnswer& answer) {
    answer.refer(at<text>(target));
    return ZVT_OK;
}
template <auto text>
int getTextIfAny(Target& target, BufferAnswer& answer) {
    answer.referIfAny(at<text>(target));
    return ZVT_OK;
}
