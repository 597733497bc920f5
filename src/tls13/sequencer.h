#pragma once

class SSLHandle;
class tls13ProtocolProcessor;

// What the flight processor needs of the sequencer.
class tls13ProtocolSequencer {
public:
    explicit tls13ProtocolSequencer(SSLHandle* connection) : d_connection(connection) {}

    void execute(tls13ProtocolProcessor& owner);
    void executePostHandshake(tls13ProtocolProcessor& owner);
    void armPostHandshake();

private:
    SSLHandle* d_connection;
};
