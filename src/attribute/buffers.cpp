/*
 * Sets and reads attributes whose value is a text or a block of bytes. Both entry points resolve
 * the handle to a target, and findBuffer() finds the row that says who may use the attribute and
 * which function does the work. A setter receives a BufferValue made from pointer and length. A
 * getter fills a BufferAnswer, either with a pointer to existing bytes or with a copy in the
 * getter storage of the target. That storage is shared between threads, so its lock is held while
 * a getter runs.
 */
#include "attribute/buffers.h"

#include <cstring>

#include "attribute/names.h"
#include "cms/base/utility.h"
#include "codec/exceptions.h"
#include "state/frame.h"
#include "state/handle.h"
#include "state/registry.h"

bool BufferValue::isNone() const {
    return ZVTString("none").compare_ignorecase(bytes) == 0;
}

// Hands out the address without copying, so the bytes must outlive this call and belong to
// something that stays.
void BufferAnswer::refer(ZVTASNCBuffer bytes) {
    d_buffer = reinterpret_cast<const char*>(bytes.getValue());
    d_length = static_cast<int>(bytes.getLength());
}
void BufferAnswer::refer(const ZVTString& text) {
    d_buffer = text.c_str();
    d_length = static_cast<int>(text.size());
}
// An empty text leaves the answer as it was, so the caller sees null instead of a pointer to "".
void BufferAnswer::referIfAny(const ZVTString& text) {
    if (!text.empty())
        refer(text);
}
// For "abc" the length is 3, or 4 with Count::textAndNul; the NUL follows the bytes in both cases.
void BufferAnswer::keep(const ZVTString& text, Count count) {
    keep(ZVTBuffer(ZVTASNCBuffer(text)));
    if (count == Count::textAndNul)
        ++d_length;
}
// The NUL is appended before storing, so that callers can read the copy as a C string, and is then
// taken off the length again. The pointer must refer to the stored copy, because the parameter
// ends with this call.
void BufferAnswer::keep(ZVTBuffer bytes) {
    bytes.append('\0');
    refer(d_storage.keep(d_id, bytes));
    --d_length;
}

// Throws instead of returning null, so callers can use the result directly. The shared pointer
// they hold keeps the protocol alive meanwhile.
std::shared_ptr<SSLProtocol> getProtocolInUse(const SSLHandle& engine) {
    const std::shared_ptr<SSLProtocol> protocol = engine.protocolManager ? engine.protocolManager->getProtocol() : nullptr;
    if (!protocol)
        throwError(ZVTError::invalidPointer, "Attempting to use invalid object pointer");
    return protocol;
}

// Asks the tables one after the other; the first one that knows the id decides.
const BufferAttribute* findBuffer(int id) {
    for (const auto find :
         {findKeyBuffer, findCipherBuffer, findListBuffer, findTLS13Buffer, findIdentityBuffer, findApplicationBuffer, findDiagnosticBuffer}) {
        if (const BufferAttribute* row = find(id))
            return row;
    }
    return nullptr;
}

namespace {

// These values are not traced here: they are secrets, pointers or bulk data, or the attribute's own function traces them.
constexpr int untracedWhenSet[] = {ZVT_USER_DATA,
                                   ZVT_KEYRING_PW,
                                   ZVT_LDAP_USER_PW,
                                   ZVT_PKCS11_TOKEN_PWD,
                                   ZVT_USER_ENVPTR,
                                   ZVT_MSCNG_CRYPTO_PROVIDER,
                                   ZVT_MSCNG_STORAGE_PROVIDER,
                                   ZVT_MSCNG_PIN,
                                   ZVT_USERTRACEMESSAGE,
                                   ZVT_SSL_EXTN_SESSIONTICKET_KEY,
                                   ZVT_KEYRING_DATA};
// Separate from the list above because the two directions differ: ZVT_PEER_ID is dumped when it is
// set but not traced when it is read.
constexpr int untracedWhenRead[] = {
    ZVT_USER_DATA,    ZVT_KEYRING_PW,           ZVT_LDAP_USER_PW, ZVT_PKCS11_TOKEN_PWD, ZVT_PEER_ID, ZVT_MSCNG_PIN, ZVT_SSL_EXTN_SESSIONTICKET_KEY,
    ZVT_KEYRING_DATA, ZVT_HANDSHAKE_TRANSCRIPT, ZVT_KEYRING_PW_EX};

template <std::size_t count>
bool contains(const int (&ids)[count], int id) {
    return std::find(std::begin(ids), std::end(ids), id) != std::end(ids);
}

// Traces texts as they are, and anything else as a dump.
void traceBytes(std::string_view bytes) {
    traceMessage([&](std::ostream& out) {
        // Only one closing NUL is dropped, so "abc" passed with its NUL still counts as text.
        const std::string_view text = bytes.ends_with('\0') ? bytes.substr(0, bytes.size() - 1) : bytes;
        // Compared as unsigned char: with a signed char, bytes from 0x80 up would be negative and
        // make UTF-8 text look like control characters.
        if (std::ranges::none_of(text, [](unsigned char c) { return c < ' ' && c != '\n' && c != '\t'; }))
            out << text;
        else
            out << ZVTUtility::hexdump(ZVTASNCBuffer(bytes));
    });
}

// Null gives an empty value whatever the length is, and so comes before the length check. Length 0
// means a C string to be measured: "abc" gives 3 bytes with length 0 and 2 bytes with length 2.
BufferValue makeValue(const char* buffer, int length) {
    if (buffer == nullptr)
        return {nullptr, {}};
    if (length < 0)
        throwError<ZVTSSLException>(ZVT_ATTRIBUTE_INVALID_LENGTH, "ATTRIBUTE_INVALID_LENGTH");
    return {buffer, std::string_view(buffer, length != 0 ? static_cast<std::size_t>(length) : std::strlen(buffer))};
}

// Runs before the length has been checked. A negative length must not reach makeValue() here,
// which would throw before the trace shows the length; it is traced with no bytes instead.
void traceValue(int id, const char* buffer, int length) {
    if (buffer == nullptr || contains(untracedWhenSet, id) || !ZVTTrace::s_defaultTracePtr->wants(ZVTTraceMask::library, ZVTTraceMask::information))
        return;
    const std::string_view bytes = length < 0 ? std::string_view() : makeValue(buffer, length).bytes;
    if (id == ZVT_PEER_ID)
        traceMessage([&](std::ostream& out) { out << "PEER_ID: \n" << ZVTUtility::hexdump(ZVTASNCBuffer(bytes)); });
    else if (!bytes.empty())
        traceBytes(bytes);
    traceMessage([&](std::ostream& out) { out << "in_buf_size size: " << length << "\n calculated size: " << bytes.size(); });
}

// Looks up the row first, because the row may permit a change that the state of the target
// forbids.
int setBuffer(Target& target, int id, const BufferValue& value) {
    const BufferAttribute* row = findBuffer(id);
    const bool isKnown = row != nullptr && target.isOneOf(row->settable);
    // The state is judged before the id: on a target that is not configurable, an unknown id gives
    // ZVT_INVALID_STATE and not ZVT_ATTRIBUTE_INVALID_ID.
    if (!target.isConfigurable() && !(isKnown && row->alsoSettable != nullptr && row->alsoSettable(target, value)))
        return ZVT_INVALID_STATE;
    return isKnown ? row->set(target, value) : ZVT_ATTRIBUTE_INVALID_ID;
}

int getBuffer(Target& target, int id, const char*& buffer, int& length) {
    const BufferAttribute* row = findBuffer(id);
    if (row == nullptr || !target.isOneOf(row->readable))
        return ZVT_ATTRIBUTE_INVALID_ID;
    GetterStorage& storage = getGetterStorage(target);
    // Held until the function returns, so it covers both the getter, which may replace a stored
    // copy, and the trace, which reads it.
    const std::lock_guard lock(storage.lock);
    BufferAnswer answer(buffer, length, storage, id);
    const int code = row->get(target, answer);
    if (code == ZVT_OK && length > 0 && !contains(untracedWhenRead, id))  // once the lock is free, a get of another thread may replace the value
        traceBytes({buffer, static_cast<std::size_t>(length)});
    return code;
}

}  // namespace

int zvt_attribute_set_buffer(void* handle, int id, const char* buffer, int length) {
    return guardedCall("zvt_attribute_set_buffer", Failures::traced, [&]() -> int {
        traceHandle(handle);
        traceMessage([&](std::ostream& out) { out << getAttributeName(id); });
        traceValue(id, buffer, length);
        // Made before the handle is resolved, so a negative length is reported even for an invalid
        // handle.
        const BufferValue value = makeValue(buffer, length);
        Target target(handle);
        return target ? setBuffer(target, id, value) : ZVT_INVALID_HANDLE;
    });
}

int zvt_attribute_get_buffer(void* handle, int id, const char** buffer, int* length) {
    return guardedCall("zvt_attribute_get_buffer", Failures::traced, [&]() -> int {
        // Handled before the check of `length`, which may be null for this id.
        if (id == ZVT_USER_ENVPTR) {  // a pointer, not bytes: it has no length
            if (buffer == nullptr)
                return ZVT_INVALID_PARAMETER;
            if (const auto environment = HandleRegistry::instance().environment(handle))
                *buffer = static_cast<const char*>(environment->userEnvPointer);
            return ZVT_OK;
        }
        traceHandle(handle);
        traceMessage([&](std::ostream& out) { out << getAttributeName(id); });
        if (buffer == nullptr || length == nullptr)
            return ZVT_INVALID_PARAMETER;
        // Cleared first, so that a failure or a missing value reads as null and 0. For
        // ZVT_KEYRING_PW_EX the caller's pointer and length are left in place and reach its getter
        // unchanged.
        if (id != ZVT_KEYRING_PW_EX) {
            *buffer = nullptr;
            *length = 0;
        }
        Target target(handle);
        if (!target)
            return ZVT_INVALID_HANDLE;
        return getBuffer(target, id, *buffer, *length);
    });
}
