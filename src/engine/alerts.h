#pragma once

#include "cms/base/text.h"
#include "codec/numbers.h"

class SSLProtocol;

// Sends a fatal alert and throws a ZVTSSLException.
[[noreturn]] void failWithAlert(SSLProtocol& protocol, Alert::Description description, int code, const ZVTString& text,
                                const char* file = __builtin_FILE(), int line = __builtin_LINE());
