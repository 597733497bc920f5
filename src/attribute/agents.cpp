/*
 * Carries calls from the tracer and the HTTP clients to functions of the application. The two
 * tracer agents keep only a handle and look up its environment at each call; the pointer they get
 * holds the environment while the hook runs. They swallow exceptions, because reporting one would
 * lead back into the same hook. The HTTP agent turns an exception into an error code and checks
 * each length the application reports before using it.
 */
#include "attribute/agents.h"

#include "cms/base/errors.h"
#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "state/environment.h"
#include "state/registry.h"

ZVTTraceCallBackAgent::~ZVTTraceCallBackAgent() {
    ZVTTrace::s_defaultTracePtr->removeAgent(this);
}

// The record is returned in every case: without an environment, without a hook, and after a hook
// that threw.
ZVTBuffer ZVTTraceCallBackAgent::filterBuffer(const ZVTBuffer& record) {
    if (const auto owner = HandleRegistry::instance().environment(environment); owner && owner->traceHookCallback != nullptr) {
        try {
            const ZVTPresence presence(ZVTPresence::working);
            ZVTPresence::callHook([&] {
                owner->traceHookCallback(owner.get(), reinterpret_cast<const char*>(record.getValue()), static_cast<int>(record.getLength()));
            });
        } catch (...) {
            // Tracing this would call the hook again.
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
            const ZVTPresence presence(ZVTPresence::working);
            ZVTPresence::callHook([&] { owner->ycapCallback(owner.get()); });
        } catch (...) {
            // Reporting this would call the hook again.
        }
    }
    return 0;
}

// Makes one of the two calls. The application writes the length and the result code through the
// pointers it gets.
int ZVTCURLCallBackAgent::call(Transfer& transfer, unsigned char* buffer, int& length) const {
    try {
        return ZVTPresence::callApplication([&] {
            return callback(environment, transfer.request1.c_str(), transfer.request2.c_str(), transfer.requestFlag, transfer.request3.c_str(),
                            transfer.request4.c_str(), reinterpret_cast<char*>(buffer), &length, &transfer.resultCode);
        });
    } catch (...) {
        traceMessage("Caught exception from HTTP callback");
        return ZVTError::callbackThrew;
    }
}

// With 1000 announced and 800 reported by the second call, the response gets 800 bytes. The
// response is replaced only after both calls succeed.
int ZVTCURLCallBackAgent::operator()(Transfer& transfer) const {
    int announced = 0;
    // An announced length of 0 or less ends the transfer with code 0 and leaves the response
    // untouched.
    if (const int failure = call(transfer, nullptr, announced); failure != 0 || announced <= 0)
        return failure;
    // Checked before resize, so that an excessive announcement allocates nothing.
    if (announced > transfer.maxLength)
        return ZVTError::outOfRange;
    ZVTBuffer answer;
    answer.resize(static_cast<unsigned>(announced));
    int length = announced;
    if (const int failure = call(transfer, answer.getValue(), length); failure != 0)
        return failure;
    // A negative length would turn into a huge unsigned one in truncate, and one above the
    // announced size would exceed the buffer.
    if (length < 0 || length > announced)
        return ZVTError::outOfRange;
    answer.truncate(static_cast<unsigned>(length));
    transfer.response = std::move(answer);
    return 0;
}
