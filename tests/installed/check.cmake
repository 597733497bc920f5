# Installs the library from BUILD into FOLDER, builds the example programs with what an application finds there, and lets them talk to each other.
# SOURCE is the project's folder, COMPILER a list with the flags of the build, LIBRARIES where libraries belong under a prefix.
file(REMOVE_RECURSE ${FOLDER})
set(prefix ${FOLDER}/prefix)
set(ENV{LD_LIBRARY_PATH} ${prefix}/${LIBRARIES})
set(ENV{PKG_CONFIG_PATH} ${prefix}/${LIBRARIES}/pkgconfig)

function(run)
    execute_process(COMMAND ${ARGN} OUTPUT_VARIABLE output ERROR_VARIABLE output RESULT_VARIABLE result)
    if(NOT result EQUAL 0)
        message(FATAL_ERROR "${ARGN}\n${output}")
    endif()
    set(output "${output}" PARENT_SCOPE)
endfunction()

# Runs the demonstration with the programs of a folder, through the emulator where there is one.
function(demonstrate programs)
    if(EMULATOR)
        foreach(program zvt_server zvt_client)
            file(RENAME ${programs}/${program} ${programs}/${program}.x86)
            file(WRITE ${programs}/${program} "#!/bin/sh\nexec ${EMULATOR} ${programs}/${program}.x86 \"$@\"\n")
            file(CHMOD ${programs}/${program} PERMISSIONS OWNER_READ OWNER_EXECUTE)
        endforeach()
    endif()
    run(${SOURCE}/scripts/demo ${programs})
    if(NOT output MATCHES "resumed session, peer CN=localhost.*hello over UDP")
        message(FATAL_ERROR "${output}")
    endif()
endfunction()

run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${prefix})
if(NOT EXISTS ${prefix}/${LIBRARIES}/libzvt8ssl.so)
    message(FATAL_ERROR "no library in ${LIBRARIES}")
endif()

run(pkg-config --cflags --libs zvtssl)
separate_arguments(flags UNIX_COMMAND "${output}")
file(MAKE_DIRECTORY ${FOLDER}/pkgconfig)
foreach(program zvt_server zvt_client)
    run(${COMPILER} ${SOURCE}/examples/${program}.c ${SOURCE}/examples/common.c ${SOURCE}/examples/datagram.c ${flags} -o ${FOLDER}/pkgconfig/${program})
endforeach()
demonstrate(${FOLDER}/pkgconfig)

list(POP_FRONT COMPILER compiler)
list(JOIN COMPILER " " flags)
run(${CMAKE_COMMAND} -S ${SOURCE}/tests/installed -B ${FOLDER}/cmake -DCMAKE_C_COMPILER=${compiler} -DCMAKE_C_FLAGS=${flags} -DCMAKE_PREFIX_PATH=${prefix}
    -DEXAMPLES=${SOURCE}/examples)
run(${CMAKE_COMMAND} --build ${FOLDER}/cmake)
demonstrate(${FOLDER}/cmake)
