// The shared library consists of the folders of src/, but CMake requires a source file of its own.

#include <unwind.h>

// When GCC optimises the library as a whole, it gives functions that only clean up the personality routine of C, from libgcc_s. A program linked with
// -static-libstdc++ and -static-libgcc has its own unwinder, and aborts when that unwinder meets this routine. So this file replaces it with the
// routine of C++, which comes from the same place as the exceptions.
extern "C" {

using Personality = _Unwind_Reason_Code(int, _Unwind_Action, _Unwind_Exception_Class, _Unwind_Exception*, _Unwind_Context*);
Personality __gxx_personality_v0;

[[gnu::used, gnu::visibility("hidden")]] _Unwind_Reason_Code __gcc_personality_v0(int version, _Unwind_Action actions, _Unwind_Exception_Class kind,
                                                                                  _Unwind_Exception* exception, _Unwind_Context* context) {
    return __gxx_personality_v0(version, actions, kind, exception, context);
}
}
