#include "engine/protocol.h"

std::shared_ptr<SSLProtocol> makeTLSV13Protocol(SSLHandle*, SSLProtocolManager*) { return nullptr; }
