/*
 * Turns exceptions of any type into internal codes and writes the trace records for failures and
 * handles. A catch block calls caughtToInternalCode, which throws the current exception again to
 * sort it by type. Neither that conversion nor the handle records let a failing trace disturb the
 * caller.
 */
#include "state/frame.h"

#include <iomanip>
#include <new>
#include <system_error>

#include "codec/codes.h"

void reportUnexpected(const char* text, const char* file, int line) noexcept {
    ZVTTrace::s_defaultTracePtr->writeYCAP(file, static_cast<unsigned>(line), ZVTTraceMask::library, ZVTTraceMask::failure, text);
}

void traceHandle(const void* handle, const char* what) noexcept {
    try {
        traceMessage([&](std::ostream& out) {
            // The cast keeps the low half of a 64-bit address: 0x7F120000A4B0 is written as
            // 0000A4B0. setw holds for one output only, so it must come after the text.
            const auto low = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(handle));
            out << what << std::hex << std::uppercase << std::setw(8) << std::setfill('0') << low;
        });
    } catch (...) {
        // The call does its work even if the trace fails.
    }
}

void traceInvalidHandle(const void* handle) noexcept {
    traceHandle(handle, "Invalid Handle: ");
}
void traceCallbackAddress(const void* address) noexcept {
    traceHandle(address, "Callback func addr: ");
}

int caughtToInternalCode() noexcept {
    // The outer try catches what the handlers below throw themselves, for instance while tracing.
    // Without it, such an exception would leave a noexcept function and end the process.
    try {
        try {
            // Needs an exception that is being handled; outside a catch block this ends the
            // process.
            throw;
        } catch (const ZVTException& exception) {
            exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
            return cms_exceptionToError(exception);
        } catch (const std::bad_alloc&) {
            return Code::noMemory;
        } catch (const std::system_error& refusal) {  // no thread or descriptor available
            traceMessage([&](std::ostream& out) { out << "The system refuses: " << refusal.what(); }, ZVTTraceMask::failure);
            return Code::noMemory;
        } catch (int value) {
            reportUnexpected("Unexpected Integer exception caught");
            traceMessage([&](std::ostream& out) { out << "Unexpected Integer exception caught: " << value; }, ZVTTraceMask::failure);
            return Code::integerThrown;
        } catch (...) {
            reportUnexpected("Unexpected Unknown exception caught");
            traceMessage("UNKNOWN_ERROR set: unknown exception caught.", ZVTTraceMask::failure);
            return Code::unknown;
        }
    } catch (...) {
        return Code::noMemory;  // not even enough to trace the failure
    }
}
