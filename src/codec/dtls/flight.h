#pragma once

#include <map>

#include "codec/dtls/messages.h"

// The transport of DTLS handshake messages: split into fragments, reassembled, and grouped into flights that are repeated as a whole.

// Collects the fragments of the next expected message. Once `reassemble` has returned true, the inherited fields contain the message.
//
// Fragments may arrive in any order, overlap and repeat, because a peer may split a repeated flight differently. The stored data never exceeds the
// message.
class DTLSV10HandshakeReadProcessor : public DTLSV10Handshake {
public:
    void setExpectedMessageSeq(unsigned sequence) { d_expectedMessageSeq = sequence; }
    void store(const DTLSV10HandshakeFragment& fragment);             // a fragment of the expected message
    bool agreesWith(const DTLSV10HandshakeFragment& fragment) const;  // whether type and length match the stored fragments
    bool reassemble();                                                // false if something is missing

private:
    unsigned d_expectedMessageSeq = 0;
    bool d_started = false;  // the first fragment sets type and length; later ones must have the same
    unsigned d_type = 0, d_length = 0;
    unsigned d_stored = 0;                       // bytes in all pieces
    std::map<unsigned, ZVTFastBuffer> d_pieces;  // by offset, without overlap

    void storePiece(unsigned offset, ZVTASNCBuffer bytes);
};

// Holds one message to send, and returns it in fragments: decode it, then call nextFragment until isDone.
class DTLSV10HandshakeWriteProcessor : public DTLSV10Handshake {
public:
    explicit DTLSV10HandshakeWriteProcessor(unsigned recordPayload) { setRecordFragmentSize(recordPayload); }

    void setRecordFragmentSize(unsigned recordPayload);  // each fragment carries at least one byte, even if this is too small
    void decode(zvtsslData& data) override;
    ZVTFastBuffer nextFragment();  // including its header: the text of one record
    bool isDone() const { return d_isDone; }

private:
    unsigned d_maxFragmentBody = 1;
    unsigned d_offset = 0;
    bool d_isDone = false;
};

// The flights of one side: 1, 3 and 5 for the client, 2, 4 and 6 for the server. Collects the current flight, and keeps the previous one.
class DTLSV10HandshakeFlight {
public:
    explicit DTLSV10HandshakeFlight(bool isServer) : d_isServer(isServer), d_flight(isServer ? 2 : 1) {}

    // The flight of a DTLSV10Handshake or a DTLSV10ChangeCipherSpec; throws ERROR_NO_FLIGHT if it belongs to none of this side.
    unsigned flightOfMessage(const zvtsslDissector& message) const;
    void addMessage(const zvtsslDissector& message);  // keeps a copy if it belongs to the current flight
    bool isReadyToSend() const;                       // the current flight is complete

    unsigned getFlight() const { return d_flight; }
    void setFlight(unsigned flight);  // throws ERROR_VALUE if this side has no such flight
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
