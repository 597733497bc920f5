/*
 * Turns one version bit into a shared handshake object: each of the three TLS bits selects its own
 * class, and whatever else comes in yields the SSLv3 object.
 */
#include "handshake/versions.h"

std::shared_ptr<SSLProtocol> makeProtocolUpToTLS12(std::uint32_t versionBit, SSLHandle* handle, SSLProtocolManager* manager) {
    switch (versionBit) {
        case ProtocolMask::TLSV12:
            return std::make_shared<TLSV12Protocol>(handle, manager);
        case ProtocolMask::TLSV11:
            return std::make_shared<TLSV11Protocol>(handle, manager);
        case ProtocolMask::TLSV10:
            return std::make_shared<TLSV10Protocol>(handle, manager);
        default:
            return std::make_shared<SSLV3Protocol>(handle, manager);
    }
}
