#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"
#include "support/bytes.h"
#include "tls13/flightprocessor.h"
#include "tls13/keys/pqc.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/alertprocessor.h"
#include "tls13/records/direct.h"
#include "tls13/records/keyupdate.h"
#include "tls13/records/recordprocessor.h"

// One end of a TLS 1.3 connection over a pair of sockets, without hellos and certificates. Tests put both ends into the state that they need.
struct End {
    End(int fd, bool isServer, bool isShared);
    ~End();

    std::shared_ptr<EnvironmentHandle> environment;
    std::shared_ptr<SecureSocHandle> connection;
    std::unique_ptr<tls13ProtocolProcessor> processor;

    tls13RecordProcessor& records() { return *processor->getRecordProcessor(); }
    tls13CryptoProcessor& crypto() { return *processor->d_cryptoProcessor; }
    tls13FlightProcessor& flight() { return *processor->getFlightProcessor(); }
    tls13AlertProcessor& alerts() { return *processor->getAlertProcessor(); }
    SSLHandle& shp() { return *connection->sslHandle; }

    void send(ZVTASNCBuffer data) { writeRecord(records(), 23, data); }
    // Returns the content of the next record, which must have this type.
    ZVTBuffer receive(std::uint8_t type = 23);
};

class Pair {
    int d_sockets[2];

public:
    explicit Pair(bool isShared = false);  // isShared: several threads use each end
    ~Pair();

    End client, server;

    void record(TLSV13Handshake message);                 // in both transcripts
    void useHandshakeKeys(std::uint32_t suite = 0x1301);  // after a real key exchange
    void useApplicationKeys(std::uint32_t suite = 0x1301);

    // Lets each socket call transfer `bytesAtOnce` bytes at most, and makes every other call block. 0: no limit.
    static void throttle(int bytesAtOnce);
};

TLSV13Handshake makeMessage(unsigned type, ZVTASNCBuffer body);
std::vector<std::uint8_t> takeFromSocket(End& end);  // the raw bytes that are waiting for it
