#pragma once

#include <cstdint>

#include "cms/base/buffer.h"
#include "state/forward.h"
#include "state/states.h"

// A flight is the run of handshake messages that one side sends before it waits for the other:
//
//   full       1 ClientHello ->   <- 2 ServerHello..ServerHelloDone   3 ..Finished ->   <- 4 ..Finished
//   resumed    101 ClientHello ->   <- 102 ServerHello..Finished   103 ..Finished ->
//
// The records of a flight wait in the connection's output queue. This object only decides when they may be sent: while
// SSLHandle::isQueueingHandshakeFlight holds, not before the last message of the flight is sealed.
class TLSV10HandshakeFlight {
public:
    enum State {
        state_FirstFlight = 1,  // a client that has not yet completed its first flight
        state_Ready = 2,        // the flight is complete, or an alert goes with it
        state_Collecting = 3,   // some messages of the flight are still missing
        state_Done = 4,         // the handshake is over: every record is sent at once
    };

    explicit TLSV10HandshakeFlight(SSLHandle* handle);  // the role must be set already

    void reset();
    void nextFlight();
    bool isReadyToSend();
    void examineMessage(ZVTASNCBuffer bytes, std::uint8_t type);  // one write, before it is cut into records

    void setFlightState(int state) { d_state = state; }

    ZVTFastBuffer& getCollectedMessages() { return d_collected; }  // messages that WriteHskMsg still holds back

private:
    SSLHandle* d_handle;
    std::uint32_t d_flight = 0;
    std::uint32_t d_lastMessageType = 0;
    int d_state = state_FirstFlight;
    ZVTFastBuffer d_collected;
};
