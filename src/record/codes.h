#pragma once

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"

// This folder sends no alerts. If the peer has to learn of a failure, getExtra() returns the number of the alert, and the engine sends it.
inline constexpr int noAlert = Alert::closeNotify;  // the number 0, which no failure of a record uses

[[noreturn, gnu::cold]] inline void throwRecord(int code, const char* text, int alert = noAlert, const char* file = __builtin_FILE(),
                                                int line = __builtin_LINE()) {
    throw ZVTSSLException(file, line, code, text, alert);
}
