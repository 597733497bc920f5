#pragma once

#include <map>

#include "codec/dtls/messages.h"

// How DTLS handshake messages travel: cut into fragments, put together again, and grouped into flights that are repeated as a whole.

// Collects the fragments of the one message that is expected next. Once complete, the inherited fields hold it.
//
// Fragments may come in any order, overlap and repeat: a peer cuts a repeated flight anew. What is stored never exceeds the message.
class DTLSV10HandshakeReadProcessor : public DTLSV10Handshake {
public:
    void setExpectedMessageSeq(unsigned sequence) { d_expectedMessageSeq = sequence; }
    // Answers whether the message is complete. Throws 200001 "Push back" when the record also carries a later message; what belongs to the
    // expected one is stored before that, and it may be complete then.
    bool addRecord(const DTLSV10Record& record);
    void store(const DTLSV10HandshakeFragment& fragment);             // one of the expected message
    bool agreesWith(const DTLSV10HandshakeFragment& fragment) const;  // in type and length, with those that are stored
    bool reassemble();
    bool isComplete() const { return d_isComplete; }
    void clear();                            // forgets the pieces
    void encode(zvtsslData& data) override;  // takes the message: the processor is ready for the next one

private:
    unsigned d_expectedMessageSeq = 0;
    bool d_isComplete = false;
    bool d_started = false;  // the next three come from the first fragment; others must agree
    unsigned d_type = 0, d_length = 0;
    unsigned d_stored = 0;                       // bytes in all pieces
    std::map<unsigned, ZVTFastBuffer> d_pieces;  // by offset, without overlap

    void storePiece(unsigned offset, ZVTASNCBuffer bytes);
};

// Holds one message to send and hands it out fragment by fragment: decode it, then call nextFragment until isDone.
class DTLSV10HandshakeWriteProcessor : public DTLSV10Handshake {
public:
    explicit DTLSV10HandshakeWriteProcessor(unsigned recordPayload) { setRecordFragmentSize(recordPayload); }

    void setRecordFragmentSize(unsigned recordPayload);  // each fragment carries at least one byte, however small that is
    void decode(zvtsslData& data) override;
    void nextFragment(DTLSV10Record& record);  // sets type, length and fragment; after the last one the record stays as it is
    bool isDone() const { return d_isDone; }

private:
    unsigned d_maxFragmentBody = 1;
    unsigned d_offset = 0;
    bool d_isDone = false;
};

// The flights of one direction. Full handshakes count 1, 3, 5 for the client and 2, 4, 6 for the server; abbreviated ones 101, 103 and 102.
class DTLSV10HandshakeFlight {
public:
    DTLSV10HandshakeFlight(bool isServer, bool isWrite, bool abbreviated);
    virtual ~DTLSV10HandshakeFlight() = default;

    // The flight that a DTLSV10Handshake or a DTLSV10ChangeCipherSpec belongs to; 400001 when it is none of this direction.
    unsigned flightOfMessage(const zvtsslDissector& message) const;
    bool addMessage(const zvtsslDissector& message);  // keeps a copy when it belongs to the current flight
    bool isReadyToSend() const;                       // the current flight is whole

    void setFlight(unsigned flight);  // 300002 "bad setting" for a number of the other side
    void nextFlight();
    unsigned getFlight() const { return d_flight; }
    virtual void reset();  // forgets all messages and keeps the number

    unsigned count() const { return static_cast<unsigned>(d_current.size()); }
    zvtsslDissector& at(unsigned index) const { return *d_current.at(index); }
    unsigned previousCount() const { return static_cast<unsigned>(d_previous.size()); }
    bool hasPrevious() const { return !d_previous.empty(); }
    zvtsslDissector& previousAt(unsigned index) const { return *d_previous.at(index); }
    void clearCurrent() { d_current.clear(); }
    void clearPrevious() { d_previous.clear(); }
    void saveCurrentAsPrevious();
    void restorePrevious();  // the other way round

private:
    using Messages = std::vector<std::unique_ptr<zvtsslDissector>>;

    bool d_isServer, d_isWrite, d_abbreviated;
    bool d_serverFlights;  // the server is the sender
    unsigned d_flight;
    Messages d_current, d_previous;
};
