#pragma once

#include <list>

#include "codec/dtls/flight.h"
#include "state/handle.h"

// From records to datagrams of at most the path MTU. Keeps the last flight, to cut and seal it anew whenever it has to be sent again.
//
// Datagrams are queued under the connection lock. One thread at a time sends from the queue, and sends also what others add meanwhile.
class DTLSRecordWriter {
public:
    explicit DTLSRecordWriter(SSLHandle& handle);

    // Flights
    bool addToFlight(const zvtsslDissector& message);  // a DTLSV10Handshake or DTLSV10ChangeCipherSpec; true: the flight is whole, and queued
    void ReSendPreviousHandshakeMessageFlight();       // queues it, in place of what is left of it in the queue
    bool isFlightQueued() const { return isQueued(Datagram::flight); }
    void forgetFlight();
    void IncrementEpochWriteState(Direction plain);  // the write keys are there; a repeated flight still needs what was before
    void skipToNumber(std::uint64_t number);         // of the records without keys

    int flush();  // 0 once the queue is empty; else wouldBlock, peerClosed or ioFailed
    bool holdsDatagrams() const { return !d_leaving.bytes.empty() || !d_queue.empty(); }

    // These send at once. They answer as the application's write and operations do: see record/sending.h.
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
    std::optional<Direction> d_plain;  // epoch 0, once the handle's direction is that of epoch 1

    std::list<Datagram> d_queue;    // mostly empty
    Datagram d_leaving;             // taken from the queue, so that it stays in place while the lock is free. Empty: none
    unsigned d_leftCount = 0;       // stream mode: bytes of it that are gone
    bool d_wasDataRefused = false;  // the last that was tried, as too large

    unsigned getEpoch() const;
    Direction& getDirection(unsigned epoch);
    void setPMTU(unsigned pmtu);
    unsigned getMaxPayload(unsigned epoch, unsigned taken = 0) const;  // of a record behind so many bytes of its datagram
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
