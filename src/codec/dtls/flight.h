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
    void store(const DTLSV10HandshakeFragment& fragment);             // one of the expected message
    bool agreesWith(const DTLSV10HandshakeFragment& fragment) const;  // in type and length, with those that are stored
    bool reassemble();                                                // false while something is missing

private:
    unsigned d_expectedMessageSeq = 0;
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
    ZVTFastBuffer nextFragment();  // with its header: the text of one record
    bool isDone() const { return d_isDone; }

private:
    unsigned d_maxFragmentBody = 1;
    unsigned d_offset = 0;
    bool d_isDone = false;
};

// The flights that one side sends: 1, 3 and 5 for the client, 2, 4 and 6 for the server. Collects the current one and keeps the one before.
class DTLSV10HandshakeFlight {
public:
    explicit DTLSV10HandshakeFlight(bool isServer) : d_isServer(isServer), d_flight(isServer ? 2 : 1) {}

    // The flight that a DTLSV10Handshake or a DTLSV10ChangeCipherSpec belongs to; ERROR_NO_FLIGHT when it is none of this side.
    unsigned flightOfMessage(const zvtsslDissector& message) const;
    void addMessage(const zvtsslDissector& message);  // keeps a copy when it belongs to the current flight
    bool isReadyToSend() const;                       // the current flight is whole

    unsigned getFlight() const { return d_flight; }
    void setFlight(unsigned flight);  // ERROR_VALUE for a number of the other side
    void nextFlight();

    unsigned previousCount() const { return static_cast<unsigned>(d_previous.size()); }
    zvtsslDissector& previousAt(unsigned index) const { return *d_previous.at(index); }
    void clearPrevious() { d_previous.clear(); }

private:
    using Messages = std::vector<std::unique_ptr<zvtsslDissector>>;

    bool d_isServer;
    unsigned d_flight;
    Messages d_current, d_previous;
};
