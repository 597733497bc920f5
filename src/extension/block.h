#pragma once

#include <cstdint>
#include <vector>

#include "engine/protocol.h"

// The block of extensions at the end of a hello: a length, then for each extension type, length and data.

struct HelloExtension {
    std::uint32_t type;
    ZVTASNCBuffer bytes;  // the whole extension, inside the block
};

// Checks the framing of a received block once and for all. What does not fit ends the handshake with decode_error, a type that comes twice with
// illegal_parameter.
std::vector<HelloExtension> splitExtensionBlock(SSLProtocol& protocol, ZVTASNCBuffer block);

ZVTBuffer makeExtensionBlock(const ZVTBuffer& extensions);  // the length in front of them; no extensions, no block

// The extensions of one type that a hello has.
const HelloExtension* findExtension(const std::vector<HelloExtension>& list, std::uint32_t type);
