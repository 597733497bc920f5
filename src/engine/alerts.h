#pragma once

#include "cms/base/text.h"
#include "codec/numbers.h"

class SSLHandle;
class SSLProtocol;
struct AlertRecord;

void traceAlert(AlertRecord alert);
int getAlertCode(const SSLHandle& shp, AlertRecord alert, bool isTLS13);  // the code that tells the application of the peer's refusal

// Sends a fatal alert and throws a ZVTSSLException.
[[noreturn]] void failWithAlert(SSLProtocol& protocol, Alert::Description description, int code, const ZVTString& text,
                                const char* file = __builtin_FILE(), int line = __builtin_LINE());
