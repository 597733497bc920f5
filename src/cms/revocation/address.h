#pragma once

#include <string_view>

#include "cms/base/text.h"

// Whether the address starts with this scheme, in upper or lower case, and "://", and contains nothing that could end a line of a request.
bool isAddressOf(std::string_view scheme, const ZVTString& address);
