#pragma once

#include "cms/base/buffer.h"
#include "cms/base/text.h"

// Carries an application's callback to places that know no application.
class ZVTAgent {
public:
    virtual ~ZVTAgent() = default;
    virtual int operator()() = 0;
    virtual int operator()(int) { return 0; }
    virtual int getFirstResult() { return 0; }
    virtual int getSecondResult(int*) { return 0; }  // writes nothing; overriders also store through a non-null pointer
    virtual int getResult(int* result) { return getSecondResult(result); }
    virtual int getStatus() { return 0; }
    virtual ZVTBuffer filterBuffer(const ZVTBuffer& buffer) { return buffer; }
    virtual ZVTBuffer getBuffer(const ZVTBuffer& buffer) { return filterBuffer(buffer); }
    virtual ZVTString filterString(const ZVTString& text) { return text; }
    virtual ZVTString getString(const ZVTString& text) { return filterString(text); }
};

// Told of the unexpected. This one does nothing; the one that calls the application derives from it.
class ZVTInertYCAPCallBackAgent : public ZVTAgent {
public:
    bool inert = true;
    using ZVTAgent::operator();
    int operator()() override { return 0; }
};

// One HTTP transfer, done by the application.
class ZVTCURLAgent : public ZVTAgent {
public:
    using ZVTAgent::operator();
    ZVTString request1, request2, request3, request4, response;
    bool requestFlag = false;
    int resultCode = 0;
    int lengthHint = 0;
};
