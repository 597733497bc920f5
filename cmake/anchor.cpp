// The shared library is made of the rooms alone; CMake wants one source file of its own.
