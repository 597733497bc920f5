#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "peers/programs.h"

// A peer that sends what a test tells it to, byte by byte and unencrypted.
namespace raw {

enum Content { changeCipherSpec = 20, alert = 21, handshake = 22, applicationData = 23, heartbeat = 24 };
enum Type {
    helloRequest = 0,
    clientHello = 1,
    serverHello = 2,
    newSessionTicket = 4,
    certificate = 11,
    serverKeyExchange = 12,
    certificateRequest = 13,
    serverHelloDone = 14,
    certificateVerify = 15,
    clientKeyExchange = 16,
    finished = 20,
};

std::string number(std::size_t value, int size);           // big-endian
std::string sized(int sizeOfLength, std::string content);  // content after its length
std::string record(int type, const std::string& content, int version = 0x0303);
std::string message(int type, const std::string& body);  // a handshake message, without record
inline std::string messageRecord(int type, const std::string& body) {
    return record(handshake, message(type, body));
}
std::string extension(int type, const std::string& data);

// The fields of both hellos. Change one to make it wrong.
struct Hello {
    std::string version = number(0x0303, 2);
    std::string random = std::string(32, 'r');
    std::string sessionId = sized(1, "");
    std::string suites = {};       // ClientHello: a list after its length; ServerHello: one suite
    std::string compression = {};  // ClientHello: a list after its length; ServerHello: one method
    std::string extensions = {};   // with their length, or nothing

    std::string body() const { return version + random + sessionId + suites + compression + extensions; }
};
inline Hello clientHelloWith(const std::vector<int>& suites) {
    std::string list;
    for (const int suite : suites)
        list += number(static_cast<std::size_t>(suite), 2);
    return {.suites = sized(2, list), .compression = sized(1, std::string(1, '\0'))};
}
inline Hello serverHelloWith(int suite) {
    return {.suites = number(static_cast<std::size_t>(suite), 2), .compression = std::string(1, '\0')};
}

constexpr int sealedAlert = 0x7FFF;  // an alert under keys that a raw peer does not have

class Peer {
public:
    explicit Peer(int fd) : d_fd(fd) {}
    ~Peer() { ::close(d_fd); }
    Peer(const Peer&) = delete;
    Peer& operator=(const Peer&) = delete;

    void send(const std::string& bytes) const;  // does not fail if the other side has gone
    void hangUp() const;
    // Reads records up to the end of a handshake message of this type. False when the stream ends or an alert comes first.
    bool awaitMessage(int type);
    // Reads to the end of the stream. Returns the last alert of the other side (level * 256 + description), sealedAlert, or 0 if there is none. Fails
    // the test if any record follows an alert.
    int awaitEnd();
    std::string readToEnd() const;  // for bytes that are not records

private:
    struct Record {
        int type;
        std::string content;
    };
    std::string read(std::size_t size) const;  // empty if the stream ends earlier
    std::optional<Record> readRecord() const;
    int d_fd;
    int d_alert = 0;
    std::string d_messages;
};

// Checks the last alert that a connection has sent: a fatal one with this number, or none at all for 0. `end` is the result of `awaitEnd`.
void expectAlert(const Connection& connection, int end, int description);

}  // namespace raw
