#pragma once

#include <exception>
#include <ostream>

#include "cms/base/errors.h"
#include "cms/base/text.h"

class ZVTTrace;

// The base of the library's own failures. A lack of memory throws std::bad_alloc instead. Outcomes that are not failures (would block, waiting for a
// validation) do not derive from this class.
class ZVTException : public std::exception {
public:
    ZVTException(const ZVTString& file, int line, int code, const ZVTString& message, int extra = 0);

    int getError() const { return d_code; }
    int getExtra() const { return d_extra; }
    const ZVTString& getMessage() const { return d_message; }
    const char* what() const noexcept override { return d_message.c_str(); }

    virtual bool isKindOf(const ZVTString& name) const;  // true for its own class and for the bases
    virtual ZVTString getClassName() const;
    void dump(std::ostream& out) const;
    void trace(unsigned long component, ZVTTrace& tracer) const;
    void trace(const char* file, unsigned line, unsigned long component, ZVTTrace& tracer) const;

private:
    ZVTString d_file;
    int d_line;
    int d_code;
    ZVTString d_message;
    int d_extra;
};

// One subclass for each family of failures; they differ in their names only.
#define ZVT_DECLARE_EXCEPTION(Name)                                                                                   \
    class Name : public ZVTException {                                                                                \
    public:                                                                                                           \
        using ZVTException::ZVTException;                                                                             \
        bool isKindOf(const ZVTString& name) const override { return name == #Name || ZVTException::isKindOf(name); } \
        ZVTString getClassName() const override { return #Name; }                                                     \
    }

ZVT_DECLARE_EXCEPTION(ZVTASNException);
ZVT_DECLARE_EXCEPTION(ZVTKRYException);
ZVT_DECLARE_EXCEPTION(ZVTDBException);
ZVT_DECLARE_EXCEPTION(ZVTVALException);
ZVT_DECLARE_EXCEPTION(ZVTDIRException);
ZVT_DECLARE_EXCEPTION(ZVTPKCS11Exception);

template <class E = ZVTException>
[[noreturn, gnu::cold]] void throwError(int code, const ZVTString& message = {}, int extra = 0, const char* file = __builtin_FILE(),
                                        int line = __builtin_LINE()) {
    throw E(file, line, code, message, extra);
}
