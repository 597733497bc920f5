# What `make install` brings: library, header, and how pkg-config and CMake find them.
install(TARGETS zvt8ssl EXPORT zvtssl LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(FILES include/zvtssl.h DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

set_target_properties(zvt8ssl PROPERTIES EXPORT_NAME zvtssl)
add_library(zvtssl::zvtssl ALIAS zvt8ssl) # for a project that has this one inside
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/zvtssl)
install(EXPORT zvtssl NAMESPACE zvtssl:: FILE zvtsslConfig.cmake DESTINATION ${package_folder})
write_basic_package_version_file(${PROJECT_BINARY_DIR}/zvtsslConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/zvtsslConfigVersion.cmake DESTINATION ${package_folder})

# The prefix is found from where the file lies, since `cmake --install --prefix` chooses it after this.
file(RELATIVE_PATH to_prefix /prefix/${CMAKE_INSTALL_LIBDIR}/pkgconfig /prefix)
string(REGEX REPLACE "/$" "" to_prefix "${to_prefix}")
configure_file(cmake/zvtssl.pc.in zvtssl.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/zvtssl.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
