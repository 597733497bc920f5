#pragma once

#include "cms/base/agent.h"
#include "state/forward.h"
#include "zvtssl.h"

// Agents that call the functions of an application for the tracer and the HTTP clients. Whatever such a function throws ends here. They find
// their environment through the registry, so that one that is gone is not called for.

// Hands every trace record to the application, and the record back as it was.
class ZVTTraceCallBackAgent final : public ZVTAgent {
public:
    explicit ZVTTraceCallBackAgent(const EnvironmentHandle* owner) : environment(owner) {}
    ~ZVTTraceCallBackAgent() override;  // takes itself out of the tracer
    int operator()() override { return 0; }
    ZVTBuffer filterBuffer(const ZVTBuffer& record) override;

private:
    const EnvironmentHandle* environment;
};

// Tells the application of an unexpected failure inside the library.
class ZVTYCAPCallBackAgent final : public ZVTInertYCAPCallBackAgent {
public:
    explicit ZVTYCAPCallBackAgent(const EnvironmentHandle* owner) : environment(owner) {}
    ~ZVTYCAPCallBackAgent() override;  // the same
    int operator()() override;

private:
    const EnvironmentHandle* environment;
};

// An HTTP transfer in two calls: the first tells the length of the answer, the second fills it in and may make it shorter.
class ZVTCURLCallBackAgent final : public ZVTCURLAgent {
public:
    ZVTCURLCallBackAgent(void* owner, zvt_curlCallback function) : environment(owner), callback(function) {}
    int operator()(Transfer& transfer) const override;

private:
    void* environment;
    zvt_curlCallback callback;

    int call(Transfer& transfer, unsigned char* buffer, int& length) const;
};
