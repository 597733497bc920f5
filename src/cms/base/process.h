#pragma once

#include <cstdint>

// Tells a process from its copies: what must not go on in one is kept with the mark of the process that began it. A fork gives the child a mark that
// no process before it had in its place; it is never 0. Cheap enough for every use.
std::uint64_t zvt_getProcessMark();
