/*
 * Compares the start of an address with a scheme, ignoring case, after looking for control
 * characters anywhere in it.
 */
#include "cms/revocation/address.h"

#include <algorithm>

bool isAddressOf(std::string_view scheme, const ZVTString& address) {
    const std::string start = std::string(scheme) + "://";
    const bool hasControl = std::ranges::any_of(address, [](unsigned char c) { return c < ' '; });
    return !hasControl && ZVTString(address.substr(0, start.size())).compare_ignorecase(start) == 0;
}
