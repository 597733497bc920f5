#pragma once

#include "cms/base/trace.h"
#include "codec/exceptions.h"

// An event ends the call with its code; everything else goes on to the export.
template <class Work>
int answerEvents(Work&& work) {
    try {
        return work();
    } catch (const ZVTSSLIOEventException& event) {
        event.trace(__FILE__, __LINE__, ZVTTraceMask::library);
        return event.getCode();
    }
}
