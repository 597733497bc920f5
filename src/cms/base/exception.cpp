/*
 * Stores what a failure reports and formats it as class name, code, extra number and message, for
 * a stream or for the tracer.
 */
#include "cms/base/exception.h"

#include "cms/base/trace.h"

ZVTException::ZVTException(const ZVTString& file, int line, int code, const ZVTString& message, int extra)
    : d_file(file), d_line(line), d_code(code), d_message(message), d_extra(extra) {}

bool ZVTException::isKindOf(const ZVTString& name) const {
    return name == "ZVTException";
}

ZVTString ZVTException::getClassName() const {
    return "ZVTException";
}

void ZVTException::dump(std::ostream& out) const {
    out << getClassName() << ' ' << d_code;
    if (d_extra != 0)
        out << " (" << d_extra << ')';
    if (!d_message.empty())
        out << ": " << d_message;
}

// Reports the place stored in the exception; the other overload takes a place from its caller.
void ZVTException::trace(unsigned long component, ZVTTrace& tracer) const {
    trace(d_file.c_str(), static_cast<unsigned>(d_line), component, tracer);
}

void ZVTException::trace(const char* file, unsigned line, unsigned long component, ZVTTrace& tracer) const {
    const auto bits = static_cast<unsigned>(component);
    // Asked first, so that no text is built for a trace that nobody wants.
    if (!tracer.wants(bits, ZVTTraceMask::failure))
        return;
    ZVTTextStream text;
    dump(text);
    tracer.write(file, line, bits, ZVTTraceMask::failure, text.str());
}
