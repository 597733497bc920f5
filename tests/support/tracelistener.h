#pragma once

#include <functional>
#include <string>
#include <vector>

#include "cms/base/agent.h"

// Receives the records of a trace while it is the tracer's agent.
struct TraceListener : ZVTAgent {
    std::vector<std::string> heard;
    std::function<void()> also;
    int operator()() override { return 0; }
    ZVTBuffer filterBuffer(const ZVTBuffer& record) override {
        heard.emplace_back(reinterpret_cast<const char*>(record.getValue()), record.getLength());
        if (also)
            also();
        return record;
    }
};
