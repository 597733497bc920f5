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
    bool isAuthentic;  // opened with the peer's keys, and new. Anybody can have sent the others
    std::uint64_t number;
    std::span<std::uint8_t> text;  // stays until the next record is taken
};

// From datagrams to records. What does not decode, does not open, was seen before or is of an unknown epoch is discarded without a word.
//
//   epoch 0   is handed on as it is. It has no window, which one forged number could move: handshake messages have numbers of their own
//   epoch 1   waits until the peer's ChangeCipherSpec has taken effect; its application data wait until the peer's Finished is good
class DTLSRecordReader {
public:
    explicit DTLSRecordReader(SSLHandle& handle);

    int readDatagram();                                     // 0, or the transport's code; due when no record is left
    std::optional<ArrivedRecord> nextRecord();              // none: all that has arrived is used up
    bool hasMetForgery() const { return d_hasMetForgery; }  // a record of the last datagram did not open

    void IncrementReadEpoch();  // the read keys are there
    bool isKeyed() const { return d_isKeyed; }
    bool holdsInput() const { return d_inputLength != 0 || !d_rest.empty(); }  // in the handle's readBuffer
    void releaseHeldRecords() { d_isHoldOver = true; }                         // they are judged again, before the rest of the datagram

private:
    SSLHandle& d_shp;  // its readBuffer is what the callback fills; records are opened where they stand
    const bool d_isStream;
    unsigned d_inputLength = 0;      // stream mode: of the record that is not yet whole
    std::span<std::uint8_t> d_rest;  // of the datagram
    bool d_isKeyed = false, d_hasMetForgery = false;
    zvtsslSlidingWindow d_window;
    std::list<ZVTBuffer> d_held;  // whole records, still sealed
    bool d_isHoldOver = false;    // they go back into the readBuffer as soon as nobody looks at a record there

    Transported fillInput(unsigned from, unsigned to);
    int readFromStream();
    void takeHeldRecords();
    std::span<std::uint8_t> cutRecord();  // empty: none is left
    void holdRecord(ZVTASNCBuffer record);
    std::optional<ArrivedRecord> openRecord(const RecordInfo& info, std::span<std::uint8_t> body);
};
