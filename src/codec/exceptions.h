#pragma once

#include "cms/base/exception.h"
#include "codec/codes.h"

// The failures of all folders that build on src/cms/, and the signals that are no failures.

ZVT_DECLARE_EXCEPTION(zvtsslDissectorException);  // a message could not be decoded or encoded
ZVT_DECLARE_EXCEPTION(ZVTSSLException);           // an operation failed; the extra value is the alert to send, or other data of the thrower

// The codes of a zvtsslDissectorException. Comments name them without the part before ERROR_.
enum : int {
    ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE = 200000,       // a field's content does not fit its length; the field was not written
    ZVTSSLPROTOCOLDISSECTOR_ERROR_SHORT = 200002,      // the data ends inside a field
    ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE = 300000,   // the data ends inside a record or message: try again with more
    ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE = 300002,      // a decoded value is wrong
    ZVTSSLPROTOCOLDISSECTOR_ERROR_PADDING = 300003,    // a padding holds a byte that is not zero
    ZVTSSLPROTOCOLDISSECTOR_ERROR_NO_FLIGHT = 400001,  // the message belongs to no DTLS flight of this side
};

[[noreturn]] inline void throwDissector(int code, const char* message, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    throw zvtsslDissectorException(file, line, code, message);
}

// An operation that cannot continue now, and has to be called again. The exception goes up to the exported function, which returns the public code.
//
// This family has no base class in common with ZVTException or std::exception, so that no ordinary handler catches it by accident.
class ZVTSSLIOEventException {
public:
    virtual ~ZVTSSLIOEventException() = default;
    virtual int getCode() const = 0;  // such as Code::wantRead
    int getPublicCode() const;        // such as ZVT_EVENT_IO_WANT_READ
    void trace(const char* callerFile, int callerLine, unsigned component) const noexcept;

protected:
    ZVTSSLIOEventException(const char* throwFile, int throwLine, int eventCode) : file(throwFile), line(throwLine), code(eventCode) {}

    const char* file;
    int line;
    int code;
};

template <int Code>
class ZVTSSLIOEvent final : public ZVTSSLIOEventException {
public:
    explicit ZVTSSLIOEvent(const char* throwFile = __builtin_FILE(), int throwLine = __builtin_LINE())
        : ZVTSSLIOEventException(throwFile, throwLine, Code) {}
    int getCode() const override { return code; }
};

using ZVTSSLIOWantReadEventException = ZVTSSLIOEvent<Code::wantRead>;
using ZVTSSLIOWantWriteEventException = ZVTSSLIOEvent<Code::wantWrite>;
using ZVTSSLIOWantValidateEventException = ZVTSSLIOEvent<Code::wantValidate>;
using ZVTSSLIOWantHandshakeEventException = ZVTSSLIOEvent<Code::wantHandshake>;
