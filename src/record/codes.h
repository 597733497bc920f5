#pragma once

#include "codec/exceptions.h"
#include "codec/numbers.h"

// What the functions of this folder answer when they do not answer a count.
namespace RecordCode {
enum : int {
    wouldBlock = -30,  // I/O events are off
    wantRead = -150,   // I/O events are on
    wantWrite = -151,
    emptyRecord = -10027,  // a record without content was read and counted: go on with the next one
    socketFailed = -10010,
    badMessage = -10011,
    badMac = -10012,
    peerClosed = -10022,
    sequenceExhausted = -10029,
    bytesExhausted = -10030,
    otherVersion = -10031,
    badLength = -100,
    gone = -21,  // the connection was closed while its lock was free
    internal = -29,
    crypto = -36,
    unsupported = -41,
};
}

// This folder sends no alerts: a failure that the peer has to hear of carries the alert's number in getExtra(), and the engine sends it.
namespace RecordAlert {
using namespace Alert;
inline constexpr Description none = closeNotify;  // the number 0, which no failure of a record asks for
}  // namespace RecordAlert

[[noreturn]] inline void throwRecord(int code, const char* text, int alert = RecordAlert::none, const char* file = __builtin_FILE(),
                                     int line = __builtin_LINE()) {
    throw ZVTSSLException(file, line, code, text, alert);
}
