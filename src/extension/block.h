#pragma once

#include <cstdint>
#include <vector>

#include "engine/protocol.h"

// The block of extensions at the end of a hello: a length, then for each extension type, length and data.

struct HelloExtension {
    std::uint32_t type;
    ZVTASNCBuffer bytes;  // the complete extension, inside the block
};

// Checks the framing of a received block, so that later code can rely on it. If it is malformed, the handshake ends with decode_error; if a type is
// repeated, with illegal_parameter.
std::vector<HelloExtension> splitExtensionBlock(SSLProtocol& protocol, ZVTASNCBuffer block);

ZVTBuffer makeExtensionBlock(const ZVTBuffer& extensions);  // with the length before them; nothing if there are no extensions

// Returns the extension of this type in a hello, or null.
const HelloExtension* findExtension(const std::vector<HelloExtension>& list, std::uint32_t type);
