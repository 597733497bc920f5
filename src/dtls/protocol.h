#pragma once

#include <memory>

#include "handshake/versions.h"

class DTLSHandle;

// The protocol object of DTLS 1.0, which is that of TLS 1.1 with another way in and out, or of DTLS 1.2, which is that of TLS 1.2.
std::shared_ptr<SSLV3Protocol> makeDTLSProtocol(DTLSHandle& handle, ProtocolVersion version);
