# Compares the symbol table of LIBRARY with the declarations in HEADER.
execute_process(COMMAND ${NM} --dynamic --defined-only --with-symbol-versions ${LIBRARY} OUTPUT_VARIABLE table COMMAND_ERROR_IS_FATAL ANY)
string(REGEX MATCHALL "[^ \n]+\n" exported "${table}")
list(TRANSFORM exported STRIP)
list(REMOVE_ITEM exported ZVTSSL)  # the version itself

file(READ ${HEADER} header)
string(REGEX MATCHALL "\nZVTSSL_API [^(]*[ *]zvt_[a-z_]+\\(|ZVTSSL_API const char zvtssl_[A-Za-z]+" declarations "${header}")
list(TRANSFORM declarations REPLACE ".*[ *](zvt[A-Za-z_]+)\\(?$" "\\1@@ZVTSSL")

list(SORT exported)
list(SORT declarations)
if(NOT exported STREQUAL declarations)
    message(FATAL_ERROR "exported: ${exported}\ndeclared: ${declarations}")
endif()
list(LENGTH exported count)
if(NOT count EQUAL 32)
    message(FATAL_ERROR "${count} symbols in place of 30 functions and 2 data objects")
endif()

# If the dynamic linker binds a call of an own export, the call may reach another copy of the library.
execute_process(COMMAND ${READELF} --relocs --wide ${LIBRARY} OUTPUT_VARIABLE relocations COMMAND_ERROR_IS_FATAL ANY)
string(REGEX MATCHALL " zvt_[a-z_]+" replaceable "${relocations}")
if(replaceable)
    message(FATAL_ERROR "own exports that others can replace:${replaceable}")
endif()

# On a 32-bit machine, the old forms of these functions fail beyond 2 GB, with large file numbers and after 2038.
if(POINTER_SIZE EQUAL 4)
    execute_process(COMMAND ${NM} --dynamic --undefined-only ${LIBRARY} OUTPUT_VARIABLE table COMMAND_ERROR_IS_FATAL ANY)
    string(REGEX MATCHALL " (open|creat|fopen|stat|fstat|lstat|lseek|time|gettimeofday|clock_gettime|gmtime|gmtime_r|mktime|timegm)@" old "${table}")
    if(old)
        message(FATAL_ERROR "imported with 32-bit numbers:${old}")
    endif()
endif()
