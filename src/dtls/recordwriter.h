#pragma once

#include <list>

#include "codec/dtls/flight.h"
#include "state/handle.h"

// Packs records into datagrams of at most the path MTU. Keeps the last flight, to split and seal it again whenever it has to be repeated.
//
// Datagrams are queued under the connection lock. One thread at a time sends from the queue, including what others add meanwhile.
class DTLSRecordWriter {
public:
    explicit DTLSRecordWriter(SSLHandle& handle);

    // Flights
    bool addToFlight(const zvtsslDissector& message);  // a DTLSV10Handshake or DTLSV10ChangeCipherSpec; true: the flight is complete and queued
    void ReSendPreviousHandshakeMessageFlight();       // queues the last flight again, in place of what is left of it in the queue
    bool isFlightQueued() const { return isQueued(Datagram::flight); }
    void forgetFlight();
    void IncrementEpochWriteState(Direction plain);  // call this when the write keys are there; a repeated flight still needs the old state
    void skipToNumber(std::uint64_t number);         // unprotected records continue from this number

    int flush();  // 0 once the queue is empty; else wouldBlock, peerClosed or ioFailed
    bool holdsDatagrams() const { return !d_leaving.bytes.empty() || !d_queue.empty(); }

    // These send at once. Their results are those of the application's write and operations: see record/sending.h.
    int sendData(ZVTASNCBuffer data);
    int finishData();
    int sendAlone(std::uint8_t type, ZVTASNCBuffer text);
    int finishSending();

private:
    struct Datagram {
        enum Kind { flight, alert, data };
        Kind kind = flight;
        ZVTBuffer bytes;
    };

    SSLHandle& d_shp;
    const bool d_isStream;
    unsigned d_pmtu = 0;
    DTLSV10HandshakeFlight d_flights;
    std::optional<Direction> d_plain;  // the state of epoch 0, when the handle's own write state belongs to epoch 1

    std::list<Datagram> d_queue;    // usually empty
    Datagram d_leaving;             // taken from the queue, so that it stays in place while the lock is free. Empty: none
    unsigned d_leftCount = 0;       // stream mode: number of bytes of d_leaving already sent
    bool d_wasDataRefused = false;  // the last datagram with data was too large for the path

    unsigned getEpoch() const;
    Direction& getDirection(unsigned epoch);
    void setPMTU(unsigned pmtu);
    unsigned getMaxPayload(unsigned epoch, unsigned taken = 0) const;  // of a record after `taken` bytes of its datagram
    void putRecord(ZVTBuffer& datagram, unsigned start, unsigned epoch, std::uint8_t type, ZVTASNCBuffer text);
    void appendRecord(ZVTBuffer& datagram, unsigned epoch, std::uint8_t type, ZVTASNCBuffer text);
    void queueAlone(Datagram::Kind kind, std::uint8_t type, ZVTASNCBuffer text);
    unsigned makeRoom(unsigned epoch, unsigned least);
    void queueFlight();
    void queueMessage(unsigned epoch, zvtsslDissector& message);

    bool isQueued(Datagram::Kind kind) const;
    void withdraw(Datagram::Kind kind);
    void dropLeaving();
    int sendLeaving();
    int lowerPMTU();
    int sendDataOrWithdraw(ZVTASNCBuffer data);
};
