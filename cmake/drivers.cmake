# libcurl and OpenLDAP's client library are loaded at run time, if a setting needs them. So the build needs their headers, and links neither.
find_path(ZVT_LDAP_HEADERS openldap.h REQUIRED)
find_path(ZVT_CURL_HEADERS curl/curl.h PATHS /usr/include/x86_64-linux-gnu REQUIRED)

# Debian installs the headers of libcurl, which fit every architecture, beside those of OpenSSL, which fit only one. This link shows only libcurl's.
file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/drivers)
file(CREATE_LINK ${ZVT_CURL_HEADERS}/curl ${PROJECT_BINARY_DIR}/drivers/curl SYMBOLIC)
set_source_files_properties(src/cms/revocation/curl.cpp PROPERTIES COMPILE_OPTIONS -isystem${PROJECT_BINARY_DIR}/drivers)
set_source_files_properties(src/cms/revocation/ldap.cpp PROPERTIES COMPILE_OPTIONS -idirafter${ZVT_LDAP_HEADERS})
