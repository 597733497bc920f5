#pragma once

#include <optional>

#include "tls13/keys/cryptoprocessor.h"

// The record layer of one TLS 1.3 connection. Reads records one at a time and opens them in place, seals outgoing ones into the connection's output
// queue, counts them, and renews keys before they are exhausted. Never reads a byte of the next record, because the older engine may have to take
// over.
//
// Every operation runs under the connection lock, which is free only during the socket callbacks. If an operation blocks, it returns nothing or
// throws the want-write event. It can then be repeated, and nothing is sealed or read twice.
class tls13RecordProcessor {
public:
    static constexpr unsigned maxPlaintext = 16384;  // of one record, without type and padding

    tls13RecordProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine);
    tls13RecordProcessor(const tls13RecordProcessor&) = delete;
    tls13RecordProcessor& operator=(const tls13RecordProcessor&) = delete;

    tls13Transcript transcript;

    // Returns the next record, of any type, or nothing if the socket blocks: waiting is the usual case, and an exception costs as much as a dozen
    // short records. Throws Code::peerClosed, Code::ioFailed, Code::Engine::badMac for a record that cannot be opened (after sending its alert),
    // Code::alertQueued after another alert, and Code::wrongState after an alert has been received.
    // Application data that fits into `room` may be decrypted there.
    std::optional<tls13PlainRecord> tryRead(std::span<std::uint8_t> room = {});

    // These functions seal one record at once, with at most getMaxFragmentLength() bytes of content, and queue it. flush sends it.
    void queuedWrite(std::uint8_t type, ZVTASNCBuffer content);
    void queuedWriteKeyUpdate(ZVTASNCBuffer message);  // also renews the write key after it
    void queuedWriteAlert(std::uint8_t level, std::uint8_t description);
    void flush();     // throws the want-write event if the socket blocks, Code::peerClosed, Code::ioFailed
    bool tryFlush();  // returns false if it blocks or fails; the rest stays queued for the next call
    // For a thread that reads. Sends what the socket accepts immediately, and continues to read: if both sides waited here, neither would read any
    // more.
    void flushAnswers();

    void keyUpdate(bool write);  // calls the cipher-reset callback first
    // Call this if a client has announced data that this side cannot decrypt (RFC 8446, 4.2.10). Until a record can be opened, up to 16 KiB are
    // skipped, including headers.
    void expectEarlyData() { d_earlyDataLeft = maxPlaintext; }

    std::uint32_t getMaxFragmentLength() const { return maxPlaintext; }
    std::uint64_t getWriteSequenceNumber() const { return d_writeSequence; }
    // For tests, which cannot send enough records to reach the limits of a key.
    void setWriteSequenceNumber(std::uint64_t number) { d_writeSequence = number; }
    void setReadSequenceNumber(std::uint64_t number) { d_readSequence = number; }
    // For each new key
    void resetWriteSequenceNumber() { d_writeSequence = 0; }
    void resetReadSequenceNumber() { d_readSequence = 0; }

private:
    SSLHandle* d_engine;
    tls13ProtocolProcessor* d_owner;
    std::uint64_t d_writeSequence = 0, d_readSequence = 0;
    std::size_t d_earlyDataLeft = 0;
    bool d_writeKeyUpdateDue = false, d_readKeyUpdateDue = false;

    std::uint32_t getReadLimit() const;
    bool readBytes(std::uint8_t* bytes, std::uint32_t length);  // false if the socket blocks
    std::optional<tls13PlainRecord> readRecord();
    bool passOver(const tls13PlainRecord& record);                      // false: it is no early data, or there is too much
    bool open(tls13PlainRecord& record, std::span<std::uint8_t> room);  // false: it was skipped
    [[noreturn]] void refuseForgery();
    void renewKey(bool write);
    bool seal(std::uint8_t type, ZVTASNCBuffer content);  // true: a key update is due
};
