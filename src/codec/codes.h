#pragma once

#include "zvtssl.h"

// The internal codes: name, number, and the public code that the exported functions return for it. Traces show the numbers.

// clang-format off
// Each of these codes has two numbers: Code::badMessage, and Code::Engine::badMessage, which is lower by 10000. Both give the same public code when a
// function returns them. For an exception that reaches the exported function, take the lower one: most of the others would become
// ZVT_ERROR_UNKNOWN_ERROR there.
#define ZVT_DOUBLE_CODES(X) \
    X(noCiphers, -1, ZVT_ERROR_NO_CIPHERS) \
    X(noCertificate, -2, ZVT_ERROR_NO_CERTIFICATE) \
    X(badCertificate, -4, ZVT_ERROR_BAD_CERTIFICATE) \
    X(unsupportedCertificate, -6, ZVT_ERROR_UNSUPPORTED_CERTIFICATE_TYPE) \
    X(ioFailed, -10, ZVT_ERROR_IO) \
    X(badMessage, -11, ZVT_ERROR_BAD_MESSAGE) \
    X(badMac, -12, ZVT_ERROR_BAD_MAC) \
    X(unsupported, -13, ZVT_ERROR_UNSUPPORTED) \
    X(certificateRefused, -15, ZVT_ERROR_BAD_CERT) \
    X(badPeer, -16, ZVT_ERROR_BAD_PEER) \
    X(selfSigned, -18, ZVT_ERROR_SELF_SIGNED) \
    X(noMemory, -20, ZVT_INSUFFICIENT_STORAGE) \
    X(wrongState, -21, ZVT_INVALID_STATE) /* also: the connection was closed while its lock was free */ \
    X(peerClosed, -22, ZVT_ERROR_SOCKET_CLOSED) \
    X(outOfDate, -25, ZVT_ERROR_BAD_DATE)

#define ZVT_SINGLE_CODES(X) \
    X(badParameter, -28, ZVT_INVALID_PARAMETER) \
    X(internal, -29, ZVT_INTERNAL_ERROR) \
    X(wouldBlock, -30, ZVT_WOULD_BLOCK) /* I/O events are off */ \
    X(libraryNotLoaded, -31, ZVT_ERROR_LOAD_ZVTLIB) \
    X(noDirectory, -34, ZVT_ERROR_LDAP_NOT_AVAILABLE) \
    X(validationFailed, -35, ZVT_ERROR_CERT_VALIDATION) \
    X(cryptoFailed, -36, ZVT_ERROR_CRYPTO) \
    X(badDER, -37, ZVT_ERROR_ASN) \
    X(directoryFailed, -38, ZVT_ERROR_LDAP) \
    X(badV2Cipher, -40, ZVT_ERROR_BAD_V2_CIPHER) \
    X(badV3Cipher, -41, ZVT_ERROR_BAD_V3_CIPHER) \
    X(conflictingValidation, -46, ZVT_CONFLICTING_VALIDATION_SETTING) \
    X(wrongSessionType, -49, ZVT_ERROR_INCORRECT_SESSION_TYPE) \
    X(unknown, -99, ZVT_ERROR_UNKNOWN_ERROR) \
    X(badBufferSize, -100, ZVT_INVALID_BUFFER_SIZE) \
    X(integerThrown, -152, ZVT_ERROR_UNEXPECTED_INT_EXCEPTION) \
    /* An operation waits, and is to be called again. */ \
    X(wantRead, -150, ZVT_EVENT_IO_WANT_READ) \
    X(wantWrite, -151, ZVT_EVENT_IO_WANT_WRITE) \
    X(wantValidate, -153, ZVT_EVENT_WANT_VALIDATE) \
    X(wantHandshake, -154, ZVT_EVENT_WANT_HANDSHAKE) \
    /* Key files and directories */ \
    X(keyFileIO, -201, ZVT_KEYFILE_IO_ERROR) \
    X(keyFileNotOpened, -202, ZVT_KEYRING_OPEN_ERROR) \
    X(keyFileFormat, -203, ZVT_KEYFILE_INVALID_FORMAT) \
    X(wrongPassword, -204, ZVT_ERROR_BAD_KEYFILE_PASSWORD) \
    X(noSuchLabel, -212, ZVT_ERROR_BAD_KEYFILE_LABEL) \
    X(badFormatOrPassword, -216, ZVT_BAD_FORMAT_OR_INVALID_PASSWORD) \
    X(noSuchDirectoryObject, -227, ZVT_ERROR_LDAP_NO_SUCH_OBJECT) \
    X(directoryRefusedLogin, -228, ZVT_ERROR_LDAP_INVALID_CREDENTIALS) \
    /* Signals inside the TLS 1.3 engine, which do not leave it. */ \
    X(fallbackSignal, -2000, ZVT_INTERNAL_ERROR) /* an older version takes the handshake over */ \
    X(alertQueued, -2001, ZVT_INTERNAL_ERROR) /* a fatal alert waits to be sent; the alert processor has the code */ \
    X(alertEnded, -2002, ZVT_INTERNAL_ERROR) /* the peer's alert has ended the connection */ \
    X(retrySignal, -2004, ZVT_INTERNAL_ERROR) /* a HelloRetryRequest */ \
    /* Connections */ \
    X(unusableCertificate, -10003, ZVT_ERROR_UNUSABLE_CERTIFICATE) \
    X(emptyRecord, -10027, ZVT_ERROR_EMPTY_DATA_SEGMENT) /* a record without content was read and counted: go on with the next one */ \
    X(noRenegotiationInfo, -10028, ZVT_ERROR_NO_RI_INDICATION) \
    X(sequenceExhausted, -10029, ZVT_ERROR_SEQNUM_EXHAUSTED) \
    X(bytesExhausted, -10030, ZVT_ERROR_BYTECOUNT_EXHAUSTED) \
    X(otherVersion, -10031, ZVT_ERROR_PROTOCOL_MISMATCH) \
    X(otherFatalAlert, -10032, ZVT_ERROR_OTHER_FATAL_ALERT) \
    X(noApplicationProtocol, -10033, ZVT_ERROR_NO_APPLICATION_PROTOCOL) \
    X(missingExtension, -10034, ZVT_ERROR_MISSING_EXTENSION) \
    X(unsupportedExtension, -10035, ZVT_ERROR_UNSUPPORTED_EXTENSION) \
    X(illegalParameter, -10036, ZVT_ERROR_ILLEGAL_PARAMETER) \
    X(decodeError, -10037, ZVT_ERROR_DECODE_ERROR) \
    X(decryptError, -10038, ZVT_ERROR_DECRYPT_ERROR)
// clang-format on

namespace Code {

#define ZVT_CONSTANT(name, number, publicCode) inline constexpr int name = number;
ZVT_DOUBLE_CODES(ZVT_CONSTANT)
ZVT_SINGLE_CODES(ZVT_CONSTANT)
#undef ZVT_CONSTANT
namespace Engine {
#define ZVT_CONSTANT(name, number, publicCode) inline constexpr int name = number - 10000;
ZVT_DOUBLE_CODES(ZVT_CONSTANT)
#undef ZVT_CONSTANT
}  // namespace Engine

struct Conversion {
    int internalCode;
    int publicCode;
};
#define ZVT_CONVERSION(name, number, publicCode) {name, publicCode},
#define ZVT_ENGINE_CONVERSION(name, number, publicCode) {Engine::name, publicCode},
inline constexpr Conversion conversions[] = {ZVT_DOUBLE_CODES(ZVT_CONVERSION) ZVT_DOUBLE_CODES(ZVT_ENGINE_CONVERSION)
                                                 ZVT_SINGLE_CODES(ZVT_CONVERSION)};
#undef ZVT_CONVERSION
#undef ZVT_ENGINE_CONVERSION

}  // namespace Code

#undef ZVT_DOUBLE_CODES
#undef ZVT_SINGLE_CODES
