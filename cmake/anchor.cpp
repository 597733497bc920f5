// The shared library is made of the folders of src/ alone; CMake wants one source file of its own.

#include <unwind.h>

// When they are optimised as a whole, GCC gives functions that only clean up the personality of C, which comes from libgcc_s. A program that was
// linked with -static-libstdc++ and -static-libgcc has an unwinder of its own, and aborts where the two meet. So here these functions get that of
// C++, which comes from wherever the exceptions do.
extern "C" {

using Personality = _Unwind_Reason_Code(int, _Unwind_Action, _Unwind_Exception_Class, _Unwind_Exception*, _Unwind_Context*);
Personality __gxx_personality_v0;

[[gnu::used, gnu::visibility("hidden")]] _Unwind_Reason_Code __gcc_personality_v0(int version, _Unwind_Action actions, _Unwind_Exception_Class kind,
                                                                                  _Unwind_Exception* exception, _Unwind_Context* context) {
    return __gxx_personality_v0(version, actions, kind, exception, context);
}
}
