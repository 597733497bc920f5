#pragma once

#include "support/process.h"
#include "tls13/extensions/side.h"
#include "tls13/flightprocessor.h"
#include "tls13/messages/certificates.h"
#include "tls13/messages/ends.h"
#include "tls13/records/direct.h"

// A peer that speaks TLS 1.3 with the library's engine and valid keys, but sends what a test tells it to.
class HostilePeer {
public:
    HostilePeer(int fd, bool isServer, const std::string& keyring);
    // The same end returns for a resumption: a client with its tickets, a server with the keys for them.
    HostilePeer(int fd, const Connection& earlier);
    ~HostilePeer();

    // Exchanges the hellos like an honest peer. A client continues up to the server's Finished.
    void greet();
    void shakeHands();   // the whole handshake; the client is willing to show a certificate later
    void hearRequest();  // reads the request for that certificate

    // Returns the next message of an honest peer. The message is added to the transcript, so that later messages match it, whether it is sent or not.
    template <class Message>
    ZVTBuffer make() {
        TLSV13Handshake message;
        Message(d_processor.get(), &shp()).encode(message);
        records().transcript.add(message);
        zvtsslData encoded;
        message.encode(encoded);
        return encoded.takeBuffer();
    }
    void useKey(const char* label) { shp().localKeyRecord = d_connection->context->GetKeyByLabel(label, true); }

    void say(ZVTASNCBuffer content, std::uint8_t type = 22);  // one record under the current keys
    void askForNewKeys();
    int countNewKeys();  // reads the key updates that have arrived, and returns their number

    // Sends nothing more. Returns the description of the final alert, or -1.
    int awaitAlert();

private:
    int d_fd;
    std::shared_ptr<SecureSocHandle> d_connection;
    std::unique_ptr<tls13ProtocolProcessor> d_processor;

    void start(bool isServer);
    SSLHandle& shp() { return *d_connection->sslHandle; }
    tls13RecordProcessor& records() { return *d_processor->getRecordProcessor(); }
    std::unique_ptr<TLSV13Handshake> hear();
};

// A handshake message as bytes.
ZVTBuffer makeBytes(unsigned type, ZVTASNCBuffer body);
ZVTBuffer operator+(ZVTBuffer first, ZVTASNCBuffer second);

struct HostileCase {
    const char* name;
    int alert;  // that the script must cause
    int code;   // of the handshake call that fails then
    std::function<void(HostilePeer&)> script;
};
inline std::string nameOfCase(const ::testing::TestParamInfo<HostileCase>& test) {
    return test.param.name;
}
