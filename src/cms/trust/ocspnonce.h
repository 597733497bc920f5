#pragma once

#include <string_view>

// The extension that ties an OCSP answer to one request (RFC 8954).
inline constexpr std::string_view ocspNonceOID = "1.3.6.1.5.5.7.48.1.2";
