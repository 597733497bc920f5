#include "codec/tls/hellorandom.h"

#include <algorithm>

#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/tls13/messages.h"

namespace {

// These must be equal in all libraries that are to recognise each other.
constexpr std::string_view markerKey = "zvt8q";
constexpr unsigned char markerTag = 0x2D;

constexpr unsigned chainLength = 8;
constexpr unsigned mostSteps = 65536;  // one link in 128 shows the tag

}  // namespace

CryptoMASH::Value CryptoMASH::valueOf(ZVTASNCBuffer bytes) {
    if (bytes.getLength() != valueLength)
        throwError<ZVTSSLException>(Code::badParameter);
    Value value;
    std::copy(bytes.begin(), bytes.end(), value.begin());
    return value;
}

// One link of the chain: the value is the key for a hash of the marker.
CryptoMASH::Value CryptoMASH::next(const Value& value) const {
    const ZVTBuffer hash = ZVTKRYUtility::hmacData_SHA256(ZVTASNCBuffer(value.data(), valueLength), ZVTASNCBuffer(markerKey), d_factory);
    return valueOf(ZVTASNCBuffer(hash).sub(0, valueLength));
}

bool CryptoMASH::testMark(unsigned char first, unsigned char second) const {
    return (first & 0x7F) == (markerTag & 0x7F) && second == d_checkByte;
}

bool CryptoMASH::isValueMarked(ZVTASNCBuffer bytes) {
    Value value = valueOf(bytes);
    for (unsigned i = 0; i < chainLength; ++i)
        value = next(value);
    return testMark(value[0], value[1]);
}

// Follows the chain until a link shows the tag, and returns the value eight links before it. Waiting for a link that also matches a given check byte
// would take 256 times as long. So the link determines that byte, which is as random as the one it replaces.
ZVTFastBuffer CryptoMASH::markValue(ZVTASNCBuffer bytes) {
    Value value = valueOf(bytes);
    std::array<Value, chainLength> window;
    for (unsigned step = 0; step < mostSteps; ++step) {
        value = next(value);
        d_checkByte = value[1];
        Value& eightBefore = window[step % chainLength];
        if (step >= chainLength && testMark(value[0], value[1]))
            return ZVTFastBuffer(valueLength, eightBefore.data());
        eightBefore = value;
    }
    throwError<ZVTSSLException>(Code::cryptoFailed);
}

ZVTFastBuffer CryptoMASH::unmarkValue(ZVTASNCBuffer bytes) {
    Value value = valueOf(bytes);
    while (isValueMarked({value.data(), valueLength}))
        value = next(value);
    return ZVTFastBuffer(valueLength, value.data());
}

// Remembers the random's check byte, and returns the part that carries the mark.
ZVTASNCBuffer CryptoMASH::prepare(ZVTASNCBuffer random) {
    if (random.getLength() < valueLength)
        throwError<ZVTSSLException>(Code::badParameter);
    d_checkByte = random[random.getLength() - 1];
    return random.sub(0, valueLength);
}

void CryptoMASH::change(TLSV13Random& random, ZVTFastBuffer (CryptoMASH::*changeValue)(ZVTASNCBuffer)) {
    const ZVTASNCBuffer old = random.getValue();
    ZVTFastBuffer changed = (this->*changeValue)(prepare(old));
    changed.append(old.sub(valueLength, old.getLength() - valueLength));
    changed.assignAt(changed.getLength() - 1, d_checkByte);
    random.setValue(std::move(changed));
}

void CryptoMASH::markRandom(TLSV13Random& random) {
    change(random, &CryptoMASH::markValue);
}
void CryptoMASH::unmarkRandom(TLSV13Random& random) {
    change(random, &CryptoMASH::unmarkValue);
}
bool CryptoMASH::isRandomMarked(const TLSV13Random& random) {
    return isRandomMarked(ZVTASNCBuffer(random.getValue()));
}
bool CryptoMASH::isRandomMarked(ZVTASNCBuffer random) {
    return isValueMarked(prepare(random));
}
