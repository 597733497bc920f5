/*
 * Implements a bounds-checked view of bytes and a growing buffer that owns its bytes. Whatever
 * adds bytes ends in append() or assign(), both of which accept bytes from the buffer's own
 * storage; whatever shortens it ends in truncate(). A buffer marked as sensitive wipes the bytes
 * it gives up, so the mark has to be set before bytes are moved or cut. Comparisons work on views
 * and thus serve both types.
 */
#include "cms/base/buffer.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>
#include <new>
#include <utility>

#include <openssl/crypto.h>

#include "cms/base/exception.h"
#include "cms/base/memory.h"

namespace {

[[noreturn]] void outOfView() {
    throwError<ZVTASNException>(ZVTError::boundsCheck, "A range leaves its buffer");
}

// Lengths have 32 bits; the sum of two must not wrap.
unsigned sum(unsigned a, unsigned b) {
    if (b > std::numeric_limits<unsigned>::max() - a)
        throw std::bad_alloc();
    return a + b;
}

}  // namespace

unsigned char ZVTASNCBuffer::operator[](unsigned index) const {
    if (index >= d_length)
        outOfView();
    return d_value[index];
}

ZVTASNCBuffer ZVTASNCBuffer::sub(unsigned from, unsigned count) const {
    // Written as a subtraction because from + count could wrap: 8 + 4294967295 would give 7 and
    // pass.
    if (from > d_length || count > d_length - from)
        outOfView();
    return count != 0 ? ZVTASNCBuffer(d_value + from, count) : ZVTASNCBuffer();
}

ZVTBuffer::ZVTBuffer(unsigned count, const void* bytes) : ZVTBuffer(ZVTASNCBuffer(bytes, count)) {}

ZVTBuffer::ZVTBuffer(ZVTASNCBuffer bytes) {
    append(bytes);
}

ZVTBuffer::ZVTBuffer(const ZVTBuffer& other) : d_sensitive(other.d_sensitive) {
    append(ZVTASNCBuffer(other));
}

ZVTBuffer& ZVTBuffer::operator=(const ZVTBuffer& other) {
    if (this != &other) {
        // The mark is only ever added: assigning ordinary bytes does not remove it. It comes
        // before assign(), so that the bytes cut off there are wiped.
        d_sensitive = d_sensitive || other.d_sensitive;
        assign(other.d_length, other.d_bytes.get());
    }
    return *this;
}

const unsigned char* ZVTBuffer::getValue(unsigned atLeast) const {
    if (atLeast > d_length)
        throwError(ZVTError::outOfRange, "A buffer holds fewer bytes than asked for");
    return getValue();
}

unsigned char ZVTBuffer::operator[](unsigned index) const {
    if (index >= d_length)
        throwError(ZVTError::outOfRange, "Index past the end of a buffer");
    return d_bytes[index];
}

// `bytes` may point into this buffer.
void ZVTBuffer::assign(unsigned count, const void* bytes) {
    const ZVTASNCBuffer from(bytes, count);
    if (from.getLength() > d_capacity) {
        // The copy is finished before the old storage is given up, since the source may lie in it.
        ZVTBuffer fresh(from);
        fresh.d_sensitive = d_sensitive;
        *this = std::move(fresh);
        return;
    }
    if (!from.empty())
        std::memmove(d_bytes.get(), from.getValue(), from.getLength());
    // Clears the rest of a longer old value: going from 10 bytes to 4 wipes the last 6. If the new
    // value is longer, this does nothing.
    wipe(from.getLength(), d_length);
    d_length = from.getLength();
}

void ZVTBuffer::assignAt(unsigned index, unsigned char byte) {
    if (index >= d_length)
        throwError(ZVTError::outOfRange, "Index past the end of a buffer");
    d_bytes[index] = byte;
}

void ZVTBuffer::append(unsigned count, const void* bytes) {
    append(ZVTASNCBuffer(bytes, count));
}

void ZVTBuffer::append(ZVTASNCBuffer bytes) {
    if (bytes.empty())
        return;
    const unsigned length = sum(d_length, bytes.getLength());
    if (length > d_capacity) {  // keep the old storage until the bytes are copied: they may lie in it
        // Grows by half to keep repeated appends cheap: a full buffer of 40 gets 60 for one more
        // byte. If that sum wraps, the needed length is still the largest.
        const unsigned capacity = std::max({length, d_capacity + d_capacity / 2, 32U});
        std::unique_ptr<unsigned char[]> storage(new unsigned char[capacity]);
        // The new bytes are copied before moveTo(), which wipes and releases the storage they may
        // come from.
        std::memcpy(storage.get() + d_length, bytes.getValue(), bytes.getLength());
        moveTo(std::move(storage), capacity);
    } else {
        std::memmove(d_bytes.get() + d_length, bytes.getValue(), bytes.getLength());
    }
    // Set last, because moveTo() uses the old length to know what to copy and wipe.
    d_length = length;
}

void ZVTBuffer::append(const ZVTBuffer& bytes) {
    // A view carries no mark, so it is taken over here, before the bytes.
    d_sensitive = d_sensitive || bytes.d_sensitive;
    append(ZVTASNCBuffer(bytes));
}

void ZVTBuffer::append(unsigned char byte) {
    append(ZVTASNCBuffer(&byte, 1));
}

void ZVTBuffer::clear() {
    truncate(0);
}

void ZVTBuffer::truncate(unsigned keep) {
    if (keep >= d_length)
        return;
    // Wiped while the old length is still known. The storage itself is kept for reuse.
    wipe(keep, d_length);
    d_length = keep;
}

void ZVTBuffer::crop(unsigned drop) {
    crop(drop, d_length);
}

void ZVTBuffer::crop(unsigned first, unsigned last) {
    // Both ends are clamped instead of refused: crop(3, 100) on 5 bytes keeps the last 2.
    last = std::min(last, d_length);
    first = std::min(first, last);
    if (first != 0 && first != last)
        std::memmove(d_bytes.get(), d_bytes.get() + first, last - first);
    // Also wipes what the move left behind at the end.
    truncate(last - first);
}

void ZVTBuffer::resize(unsigned length) {
    if (length <= d_length) {
        truncate(length);
        return;
    }
    reserve(length);
    // New storage is uninitialised, and reused storage may hold old bytes, so the added part is
    // set to zero.
    std::memset(d_bytes.get() + d_length, 0, length - d_length);
    d_length = length;
}

void ZVTBuffer::reserve(unsigned capacity) {
    if (capacity > d_capacity)
        moveTo(std::unique_ptr<unsigned char[]>(new unsigned char[capacity]), capacity);
}

int ZVTBuffer::compare(ZVTASNCBuffer other) const {
    return *this == other ? 0 : ZVTASNCBuffer(*this) < other ? -1 : 1;
}

// The new storage must hold at least d_length bytes. The length stays as it is, and the old bytes
// are wiped before their storage is released.
void ZVTBuffer::moveTo(std::unique_ptr<unsigned char[]> storage, unsigned capacity) noexcept {
    if (d_length != 0)
        std::memcpy(storage.get(), d_bytes.get(), d_length);
    wipe(0, d_length);
    d_bytes = std::move(storage);
    d_capacity = capacity;
}

void ZVTBuffer::wipe(unsigned from, unsigned to) noexcept {
    if (d_sensitive && from < to)
        zvt_memset(d_bytes.get() + from, 0, to - from);
}

bool operator==(ZVTASNCBuffer a, ZVTASNCBuffer b) {
    return a.getLength() == b.getLength() && (a.empty() || std::memcmp(a.getValue(), b.getValue(), a.getLength()) == 0);
}

bool operator<(ZVTASNCBuffer a, ZVTASNCBuffer b) {
    const unsigned common = std::min(a.getLength(), b.getLength());
    const int order = common != 0 ? std::memcmp(a.getValue(), b.getValue(), common) : 0;
    // A shorter sequence comes first if it is the beginning of the longer one: 01 02 is less than
    // 01 02 00.
    return order != 0 ? order < 0 : a.getLength() < b.getLength();
}

bool equalInConstantTime(ZVTASNCBuffer a, ZVTASNCBuffer b) {
    // Different lengths are reported at once; for equal lengths the time does not depend on where
    // the bytes differ.
    return a.getLength() == b.getLength() && (a.empty() || CRYPTO_memcmp(a.getValue(), b.getValue(), a.getLength()) == 0);
}
