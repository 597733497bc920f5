// Stands in until the protocol processor and the sequencer are there; this file goes then.

#include "engine/protocol.h"
#include "tls13/alertprocessor.h"
#include "tls13/flightprocessor.h"
#include "tls13/keyupdate.h"
#include "tls13/pqc.h"
#include "tls13/protocolprocessor.h"
#include "tls13/recordprocessor.h"
#include "tls13/sequencer.h"

#define STANDIN __attribute__((weak))

std::shared_ptr<SSLProtocol> makeTLSV13Protocol(SSLHandle*, SSLProtocolManager*) {
    return nullptr;
}

STANDIN tls13ProtocolProcessor::tls13ProtocolProcessor(SSLHandle* connection) : d_keyExchange(connection), d_connection(connection) {
    d_alertProcessor = std::make_shared<tls13AlertProcessor>(this, connection);
    d_recordProcessor = std::make_shared<tls13RecordProcessor>(this, connection);
    createCryptoProcessor(0x1301);
    d_keyUpdateProcessor = std::make_shared<tls13KeyUpdateProcessor>(this, connection);
    d_flightProcessor = std::make_shared<tls13FlightProcessor>(this, connection);
    d_pqcCryptoProcessor = std::make_shared<tls13PQCCryptoProcessor>(this, connection);
}
STANDIN tls13ProtocolProcessor::~tls13ProtocolProcessor() = default;
STANDIN void tls13ProtocolProcessor::createCryptoProcessor(std::uint32_t suite) {
    d_cryptoProcessor = std::make_shared<tls13CryptoProcessor>(this, d_connection, suite);
}
STANDIN void tls13ProtocolProcessor::save(ZVTASNCBuffer message) {
    d_connection->handshakeBuffer.append(message);
}
STANDIN bool tls13ProtocolProcessor::getSendCCS() {
    return std::exchange(d_sendCCS, false);
}
STANDIN void tls13ProtocolSequencer::execute(tls13ProtocolProcessor&) {}
STANDIN void tls13ProtocolSequencer::executePostHandshake(tls13ProtocolProcessor&) {}
STANDIN void tls13ProtocolSequencer::armPostHandshake() {}
