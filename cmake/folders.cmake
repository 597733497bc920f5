# The folders of src/. Each may use only itself and those before it in this list.
set(ZVT_FOLDERS cms codec catalogue session state certificate record engine extension handshake tls13 dtls sslv2 validation context attribute api)

# These files ask the system about files and the time. On a 32-bit machine, they get 64-bit answers only if the whole file is compiled for that. Some
# other files cannot be: libldap, for example, expects times of the old size. So the headers of these files contain none of the types that change.
set(zvt_asking_the_system cms/base/clock cms/base/tracefile cms/store/file state/socketuse)
list(TRANSFORM zvt_asking_the_system REPLACE ".+" "${PROJECT_SOURCE_DIR}/src/\\0.cpp")
set_source_files_properties(${zvt_asking_the_system} PROPERTIES COMPILE_DEFINITIONS "_FILE_OFFSET_BITS=64;_TIME_BITS=64")

# The files of a folder are compiled as one. That takes a third of the time and allows optimisation across files, but their private names must differ.
function(zvt_compile_by_folder target)
    set_target_properties(${target} PROPERTIES UNITY_BUILD ${ZVT_UNITY} UNITY_BUILD_MODE GROUP)
    get_target_property(sources ${target} SOURCES)
    # Two files are compiled alone, because they would affect the others: digest.cpp sets a macro for libcrypto's headers, and ciphersuites.cpp makes
    # the names of five enumerations visible.
    list(FILTER sources EXCLUDE REGEX "/(cms/crypto/digest|handshake/ciphersuites)\\.cpp$")
    list(REMOVE_ITEM sources ${zvt_asking_the_system})
    foreach(source IN LISTS sources)
        file(RELATIVE_PATH place ${PROJECT_SOURCE_DIR} ${source})
        if(place MATCHES "^src/(.*)/[^/]*$")
            string(MAKE_C_IDENTIFIER ${CMAKE_MATCH_1} folder)
            set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${folder})
        endif()
    endforeach()
    # gcc regards an included file as a header, and warns of private types in it.
    target_compile_options(${target} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-Wno-subobject-linkage>)
endfunction()

# A short record passes through hundreds of small functions, whose calls take as long as their work. So gcc may inline more of them, and a target with
# this property is optimised as a whole when it is linked. The other targets use the ordinary code, which the folders also contain, and so are linked
# faster.
define_property(TARGET PROPERTY ZVT_OPTIMISED_AS_A_WHOLE)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU" AND CMAKE_BUILD_TYPE STREQUAL "Release")
    set(zvt_whole -flto=auto -ffat-lto-objects)
    set(zvt_records "SHELL:--param=max-inline-insns-auto=100 --param=inline-unit-growth=100")
    add_link_options($<IF:$<BOOL:$<TARGET_PROPERTY:ZVT_OPTIMISED_AS_A_WHOLE>>,-flto=auto,-fno-lto>)
endif()

set(zvt_folder_targets)
set(below zvt_options)
foreach(folder IN LISTS ZVT_FOLDERS)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/${folder}/*.cpp)
    add_library(zvt_${folder} STATIC ${sources})
    zvt_compile_by_folder(zvt_${folder})
    # A short record needs dozens of calls into the C library. All are bound when the library is loaded, so they need no stubs.
    target_compile_options(zvt_${folder} PRIVATE $<$<CONFIG:Release>:-fno-plt> ${zvt_whole})
    if(folder MATCHES "^(state|record|engine|tls13|dtls|api)$")
        target_compile_options(zvt_${folder} PRIVATE ${zvt_records})
    endif()
    target_link_libraries(zvt_${folder} PUBLIC ${below})
    list(APPEND zvt_folder_targets zvt_${folder})
    set(below zvt_${folder})

    # Each folder is also linked without the folders after it, so that a call against the order breaks the build.
    if(ZVT_TESTS AND NOT ZVT_SANITIZE)
        add_library(${folder}_alone MODULE ${PROJECT_SOURCE_DIR}/cmake/anchor.cpp)
        target_link_libraries(${folder}_alone PRIVATE "$<LINK_LIBRARY:WHOLE_ARCHIVE,zvt_${folder}>")
        target_link_options(${folder}_alone PRIVATE -Wl,-z,defs)
        set_target_properties(${folder}_alone PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/folders)
    endif()
endforeach()
