#pragma once

#include <optional>

#include "tls13/keys/cryptoprocessor.h"

// The record layer of one TLS 1.3 connection: reads records one at a time and opens them in place, seals outgoing ones into the connection's output
// queue, counts them, and renews keys before they wear out. It never reads a byte of the next record, since the older engine may have to take over.
//
// Every operation runs under the connection lock, which is free only while the socket callbacks run. What blocks answers nothing or throws the
// want-write event; the call is then repeated, and nothing is sealed or read twice.
class tls13RecordProcessor {
public:
    static constexpr unsigned maxPlaintext = 16384;  // of one record, without its type and padding

    tls13RecordProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine);
    tls13RecordProcessor(const tls13RecordProcessor&) = delete;
    tls13RecordProcessor& operator=(const tls13RecordProcessor&) = delete;

    tls13Transcript transcript;

    // The next record, of any type, or nothing while the socket blocks: an exception costs as much as a dozen short records, and waiting is the
    // usual case. Throws Code::peerClosed, Code::ioFailed, Code::Engine::badMac for a record that does not open (its alert has gone out then),
    // Code::alertQueued after another alert, and Code::wrongState after an alert was received.
    // Application data that fit into `room` may be opened there.
    std::optional<tls13PlainRecord> tryRead(std::span<std::uint8_t> room = {});

    // At most getMaxFragmentLength() bytes each. All of them seal at once, and only queue.
    void queuedWrite(std::uint8_t type, ZVTASNCBuffer content);
    void queuedWriteKeyUpdate(ZVTASNCBuffer message);  // and renews the write key behind it
    void queuedWriteAlert(std::uint8_t level, std::uint8_t description);
    void flush();     // throws the want-write event when the socket blocks, Code::peerClosed, Code::ioFailed
    bool tryFlush();  // what blocks or fails stays queued for the next call; false then
    // For a thread that reads. It sends what the socket takes at once and reads on: were both ends to wait here, neither would read any more.
    void flushAnswers();

    void keyUpdate(bool write);  // calls the cipher-reset callback first
    // A client has announced data that nobody here can read (RFC 8446, 4.2.10). Until a record opens, up to 16 KiB are passed over, headers counted.
    void expectEarlyData() { d_earlyDataLeft = maxPlaintext; }

    std::uint32_t getMaxFragmentLength() const { return maxPlaintext; }
    std::uint64_t getWriteSequenceNumber() const { return d_writeSequence; }
    // For tests, which cannot send their way to the limits of a key.
    void setWriteSequenceNumber(std::uint64_t number) { d_writeSequence = number; }
    void setReadSequenceNumber(std::uint64_t number) { d_readSequence = number; }
    // With each new key
    void resetWriteSequenceNumber() { d_writeSequence = 0; }
    void resetReadSequenceNumber() { d_readSequence = 0; }

private:
    SSLHandle* d_engine;
    tls13ProtocolProcessor* d_owner;
    std::uint64_t d_writeSequence = 0, d_readSequence = 0;
    std::size_t d_earlyDataLeft = 0;
    bool d_writeKeyUpdateDue = false, d_readKeyUpdateDue = false;

    std::uint32_t getReadLimit() const;
    bool readBytes(std::uint8_t* bytes, std::uint32_t length);  // false when the socket blocks
    std::optional<tls13PlainRecord> readRecord();
    bool passOver(const tls13PlainRecord& record);                      // false: it is no early data, or too much
    bool open(tls13PlainRecord& record, std::span<std::uint8_t> room);  // false: it has been passed over
    [[noreturn]] void refuseForgery();
    void renewKey(bool write);
    bool seal(std::uint8_t type, ZVTASNCBuffer content);  // true: a key update has become due
};
