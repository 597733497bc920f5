#pragma once

#include "cms/base/trace.h"
#include "codec/exceptions.h"

// Returns the result of `work`, or the code of the event that it throws. All other exceptions go on to the exported function.
template <class Work>
int answerEvents(Work&& work) {
    try {
        return work();
    } catch (const ZVTSSLIOEventException& event) {
        event.trace(__FILE__, __LINE__, ZVTTraceMask::library);
        return event.getCode();
    }
}
