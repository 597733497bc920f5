#pragma once

#include "cms/base/buffer.h"
#include "cms/base/text.h"

// Base class of function objects. Many of them carry a callback of the application into layers that know nothing about the application.
class ZVTAgent {
public:
    virtual ~ZVTAgent() = default;
    virtual int operator()() = 0;
    virtual ZVTBuffer filterBuffer(const ZVTBuffer& buffer) { return buffer; }
};

// Receives failure reports. This default does nothing; the agent that calls the application derives from it.
class ZVTInertYCAPCallBackAgent : public ZVTAgent {
public:
    bool inert = true;
    int operator()() override { return 0; }
};

// Lets the application make HTTP transfers. Each transfer has its own state, so all threads may share one agent.
class ZVTCURLAgent {
public:
    struct Transfer {
        ZVTString request1, request2;  // URL; proxy as host:port, or empty
        bool requestFlag = false;      // POST
        ZVTString request3, request4;  // content type; body in base64
        int maxLength = 0;             // of the response
        ZVTBuffer response = {};
        int resultCode = 0;  // HTTP status
    };
    virtual ~ZVTCURLAgent() = default;
    virtual int operator()(Transfer& transfer) const = 0;  // returns 0 if response and resultCode are filled in
};
