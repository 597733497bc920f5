#pragma once

#include "extension/methods.h"

// A method class as the walks over the hellos use it: a row of the table in table.cpp.
struct MethodRow {
    const char* name;  // in refusals
    std::uint32_t type;
    ProtocolLevel level;  // the lowest version that has the extension
    ZVTBuffer (*getExtensionRequest)(SSLProtocol&);
    void (*parseExtensionReply)(SSLProtocol&, ZVTASNCBuffer);
    ZVTBuffer (*parseExtensionRequest)(SSLProtocol&, ZVTASNCBuffer);
};

std::span<const MethodRow> getMethodTable();                                   // in the order of a ClientHello
const MethodRow* findMethod(const SSLProtocol& protocol, std::uint32_t type);  // null for an extension that this protocol does not have

inline bool isDatagram(const SSLProtocol& protocol) {
    return protocol.getVersionId() < 0;
}
