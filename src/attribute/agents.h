#pragma once

#include "cms/base/agent.h"
#include "state/forward.h"
#include "zvtssl.h"

// Agents that call functions of the application for the tracer and the HTTP clients. Exceptions of these functions end here. Those for the tracer
// find their environment through the registry, so that no hook is called for an environment that is gone.

// Passes every trace record to the application, and returns the record unchanged.
class ZVTTraceCallBackAgent final : public ZVTAgent {
public:
    explicit ZVTTraceCallBackAgent(const EnvironmentHandle* owner) : environment(owner) {}
    ~ZVTTraceCallBackAgent() override;  // removes itself from the tracer
    int operator()() override { return 0; }
    ZVTBuffer filterBuffer(const ZVTBuffer& record) override;

private:
    const EnvironmentHandle* environment;
};

// Informs the application of an unexpected failure inside the library.
class ZVTYCAPCallBackAgent final : public ZVTInertYCAPCallBackAgent {
public:
    explicit ZVTYCAPCallBackAgent(const EnvironmentHandle* owner) : environment(owner) {}
    ~ZVTYCAPCallBackAgent() override;  // removes itself from the tracer
    int operator()() override;

private:
    const EnvironmentHandle* environment;
};

// An HTTP transfer in two calls: the first returns the length of the answer, the second fills it in, and may shorten it.
class ZVTCURLCallBackAgent final : public ZVTCURLAgent {
public:
    ZVTCURLCallBackAgent(void* owner, zvt_curlCallback function) : environment(owner), callback(function) {}
    int operator()(Transfer& transfer) const override;

private:
    void* environment;
    zvt_curlCallback callback;

    int call(Transfer& transfer, unsigned char* buffer, int& length) const;
};
