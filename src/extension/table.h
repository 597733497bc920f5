#pragma once

#include "extension/methods.h"

// A method class, as used when processing hellos: a row of the table in table.cpp.
struct MethodRow {
    const char* name;  // for error messages
    std::uint32_t type;
    ProtocolLevel level;  // the lowest version with the extension
    ZVTBuffer (*getExtensionRequest)(SSLProtocol&);
    void (*parseExtensionReply)(SSLProtocol&, ZVTASNCBuffer);
    ZVTBuffer (*parseExtensionRequest)(SSLProtocol&, ZVTASNCBuffer);
};

std::span<const MethodRow> getMethodTable();                                   // in the order of a ClientHello
const MethodRow* findMethod(const SSLProtocol& protocol, std::uint32_t type);  // null if this protocol does not have the extension

inline bool isDatagram(const SSLProtocol& protocol) {
    return protocol.getVersionId() < 0;
}
