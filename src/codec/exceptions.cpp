/*
 * Translates the codes of I/O events into public constants, and writes such events to the default
 * trace.
 */
#include "codec/exceptions.h"

#include "cms/base/trace.h"
#include "codec/codes.h"

int ZVTSSLIOEventException::getPublicCode() const {
    switch (getCode()) {
        case Code::wantRead:
            return ZVT_EVENT_IO_WANT_READ;
        case Code::wantWrite:
            return ZVT_EVENT_IO_WANT_WRITE;
        case Code::wantValidate:
            return ZVT_EVENT_WANT_VALIDATE;
        case Code::wantHandshake:
            return ZVT_EVENT_WANT_HANDSHAKE;
        // A code without a public event is reported as an unknown error.
        default:
            return ZVT_ERROR_UNKNOWN_ERROR;
    }
}

void ZVTSSLIOEventException::trace(const char* callerFile, int callerLine, unsigned component) const noexcept {
    try {
        ZVTTrace& tracer = *ZVTTrace::s_defaultTracePtr;
        // Asked first, so that no text is built for an unwanted trace.
        if (!tracer.wants(component, ZVTTraceMask::failure))
            return;
        ZVTTextStream text;
        // The text names the place stored in the event, while the trace entry carries the
        // caller's.
        text << "ZVTSSLIOEventException(" << code << "), in " << file << "[" << line << "]";
        tracer.write(callerFile, static_cast<unsigned>(callerLine), component, ZVTTraceMask::failure, text.str());
    } catch (...) {  // a failing trace must not replace the event
    }
}
