#include "codec/exceptions.h"

#include <sstream>

#include "cms/base/trace.h"

int ssl_noteError(int code) {
    return code;
}

int ZVTSSLIOEventException::getPublicCode() const {
    switch (getCode()) {
        case -150:
            return 550;
        case -151:
            return 551;
        case -153:
            return 552;
        case -154:
            return 553;
        default:
            return 12;
    }
}

void ZVTSSLIOEventException::trace(const char* callerFile, int callerLine, unsigned component) const noexcept {
    try {
        ZVTTrace& tracer = *ZVTTrace::s_defaultTracePtr;
        if (!tracer.wants(component, ZVTTraceMask::failure))
            return;
        std::ostringstream text;
        text << "ZVTSSLIOEventException(" << code << "), in " << file << "[" << line << "]";
        tracer.write(callerFile, static_cast<unsigned>(callerLine), component, ZVTTraceMask::failure, text.str());
    } catch (...) {  // a trace never disturbs the event on its way
    }
}
