#include "attribute/agents.h"

#include "cms/base/trace.h"
#include "state/environment.h"
#include "state/registry.h"

ZVTTraceCallBackAgent::~ZVTTraceCallBackAgent() {
    ZVTTrace::s_defaultTracePtr->removeAgent(this);
}

ZVTBuffer ZVTTraceCallBackAgent::filterBuffer(const ZVTBuffer& record) {
    if (const auto owner = HandleRegistry::instance().environment(environment); owner && owner->traceHookCallback != nullptr) {
        try {
            owner->traceHookCallback(owner.get(), reinterpret_cast<const char*>(record.getValue()), static_cast<int>(record.getLength()));
        } catch (...) {
            // A trace of this would come back here.
        }
    }
    return record;
}

ZVTYCAPCallBackAgent::~ZVTYCAPCallBackAgent() {
    inert = true;
    ZVTTrace::s_defaultTracePtr->removeYCAPAgent(this);
}

int ZVTYCAPCallBackAgent::operator()() {
    if (const auto owner = HandleRegistry::instance().environment(environment); owner && owner->ycapCallback != nullptr) {
        try {
            owner->ycapCallback(owner.get());
        } catch (...) {
            // It was called because something had failed already.
        }
    }
    return 0;
}

int ZVTCURLCallBackAgent::getSecondResult(int* result) {
    if (result != nullptr)
        *result = secondResult;
    return secondResult;
}

int ZVTCURLCallBackAgent::transfer(char* buffer, int& length) {
    return callback(environment, request1.c_str(), request2.c_str(), requestFlag, request3.c_str(), request4.c_str(), buffer, &length, &resultCode);
}

int ZVTCURLCallBackAgent::operator()() {
    if (inert) {
        traceMessage("ZVTCURLCallBackAgent is inert");
        return 0;
    }
    try {
        int length = lengthHint;
        if (const int failure = transfer(nullptr, length); failure != 0 || length <= 0)
            return failure;
        ZVTString answer(static_cast<std::size_t>(length), '\0');
        const int failure = transfer(answer.data(), length);
        if (failure == 0 && length > 0)
            response = std::move(answer);
        return failure;
    } catch (...) {
        traceMessage("Caught exception from HTTP callback");
        return 0;
    }
}
