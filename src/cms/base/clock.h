#pragma once

#include <cstdint>

// Reads the wall clock: ticket ages outlive the process.
void zvt_getMilliSecTime(std::uint32_t& seconds, std::uint32_t& milliseconds);  // milliseconds 0 to 999
