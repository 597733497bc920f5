#pragma once

#include <cstdint>

#include "cms/base/text.h"

class SSLProtocol;

// The alerts that the engine sends and understands.
namespace Alert {
enum Level : std::uint8_t { warning = 1, fatal = 2 };
enum Description : std::uint8_t {
    closeNotify = 0,
    unexpectedMessage = 10,
    badRecordMac = 20,
    recordOverflow = 22,
    decompressionFailure = 30,
    handshakeFailure = 40,
    noCertificate = 41,
    badCertificate = 42,
    unsupportedCertificate = 43,
    illegalParameter = 47,
    decodeError = 50,
    decryptError = 51,
    protocolVersion = 70,
    internalError = 80,
    inappropriateFallback = 86,
    noRenegotiation = 100,
    unsupportedExtension = 110,
    unrecognizedName = 112,
    badCertificateStatusResponse = 113,
    noApplicationProtocol = 120,
};
}  // namespace Alert

// Sends a fatal alert and throws a ZVTSSLException.
[[noreturn]] void failWithAlert(SSLProtocol& protocol, Alert::Description description, int code, const ZVTString& text,
                                const char* file = __builtin_FILE(), int line = __builtin_LINE());
