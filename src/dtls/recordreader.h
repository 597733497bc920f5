#pragma once

#include <list>
#include <optional>
#include <span>

#include "codec/dtls/window.h"
#include "dtls/transport.h"
#include "record/krycontext.h"
#include "state/handle.h"

struct ArrivedRecord {
    std::uint8_t type;
    bool isAuthentic;  // opened with the peer's keys, and not seen before. If false, anybody can have sent it
    std::uint64_t number;
    std::span<std::uint8_t> text;  // valid until the next record is taken
};

// Extracts records from datagrams. Silently drops records that cannot be decoded or opened, repeated ones, and those of an unknown epoch.
//
//   epoch 0   is passed on as it is, even if repeated. One forged number could move a replay window past all honest records. Handshake messages have
//             numbers of their own, which show repetitions
//   epoch 1   waits until the peer's ChangeCipherSpec has taken effect; its application data waits until the peer's Finished is verified
class DTLSRecordReader {
public:
    explicit DTLSRecordReader(SSLHandle& handle);

    int readDatagram();                                     // 0, or the transport's code; call this when no record is left
    std::optional<ArrivedRecord> nextRecord();              // none: everything that has arrived is used up
    bool hasMetForgery() const { return d_hasMetForgery; }  // a record of the last datagram did not open

    void IncrementReadEpoch();  // call this when the read keys are there
    bool isKeyed() const { return d_isKeyed; }
    bool holdsInput() const { return d_inputLength != 0 || !d_rest.empty(); }  // in the handle's readBuffer
    void releaseHeldRecords() { d_isHoldOver = true; }                         // reads them again, before the rest of the datagram

private:
    SSLHandle& d_shp;  // the callback fills its readBuffer, and records are opened in place there
    const bool d_isStream;
    unsigned d_inputLength = 0;      // stream mode: of the incomplete record
    std::span<std::uint8_t> d_rest;  // of the datagram
    bool d_isKeyed = false, d_hasMetForgery = false;
    zvtsslSlidingWindow d_window;
    std::list<ZVTBuffer> d_held;  // whole records, still sealed
    bool d_isHoldOver = false;    // the held records return to readBuffer as soon as no other record there is in use

    Transported fillInput(unsigned from, unsigned to);
    int readFromStream();
    void takeHeldRecords();
    std::span<std::uint8_t> cutRecord();  // empty if none is left
    void holdRecord(ZVTASNCBuffer record);
    std::optional<ArrivedRecord> openRecord(const RecordInfo& info, std::span<std::uint8_t> body);
};
