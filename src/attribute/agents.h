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
    using ZVTAgent::operator();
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
    using ZVTAgent::operator();
    int operator()() override;

private:
    const EnvironmentHandle* environment;
};

// One HTTP transfer by the application: the first call tells the length of the answer, the second one fills it in. The caller empties
// `response` before and takes an empty one for a failure.
class ZVTCURLCallBackAgent final : public ZVTCURLAgent {
public:
    ZVTCURLCallBackAgent(void* owner, zvt_curlCallback function) : environment(owner) { setCallback(function); }
    using ZVTAgent::operator();
    int operator()() override;
    int getSecondResult(int* result) override;
    int getStatus() override { return status; }
    void setCallback(zvt_curlCallback function) {
        callback = function;
        inert = function == nullptr;
    }

private:
    void* environment;
    zvt_curlCallback callback = nullptr;
    bool inert = true;
    int status = 0, secondResult = 0;

    int transfer(char* buffer, int& length);
};
