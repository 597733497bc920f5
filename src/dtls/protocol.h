#pragma once

#include <memory>

#include "handshake/versions.h"

class DTLSHandle;

// Creates the protocol object for DTLS 1.0, which is that of TLS 1.1 with different input and output, or for DTLS 1.2, which is based on TLS 1.2.
std::shared_ptr<SSLV3Protocol> makeDTLSProtocol(DTLSHandle& handle, ProtocolVersion version);
