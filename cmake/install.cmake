# `make install` installs the library, the header, and the files with which pkg-config and CMake find them.
install(TARGETS zvt8ssl EXPORT zvtssl LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(FILES include/zvtssl.h DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

set_target_properties(zvt8ssl PROPERTIES EXPORT_NAME zvtssl)
add_library(zvtssl::zvtssl ALIAS zvt8ssl) # for projects that include this one as a subdirectory
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/zvtssl)
install(EXPORT zvtssl NAMESPACE zvtssl:: FILE zvtsslConfig.cmake DESTINATION ${package_folder})
write_basic_package_version_file(${PROJECT_BINARY_DIR}/zvtsslConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/zvtsslConfigVersion.cmake DESTINATION ${package_folder})

# The file finds the prefix from its own place, because `cmake --install --prefix` can still change the prefix.
file(RELATIVE_PATH to_prefix /prefix/${CMAKE_INSTALL_LIBDIR}/pkgconfig /prefix)
string(REGEX REPLACE "/$" "" to_prefix "${to_prefix}")
configure_file(cmake/zvtssl.pc.in zvtssl.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/zvtssl.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
