#pragma once

#include <list>
#include <memory>

#include "codec/tls13/messages.h"

class SSLHandle;
class tls13ProtocolProcessor;

// Runs a handshake, and every later exchange of messages:
//
//     FlightSequence --> FlightSend --> FlightReceive --> FlightSequence ...
//                             |
//                             +--> FlightDone, when this was the last flight
//
// The sequencer takes received messages with pop_front, and passes new ones to push_back. This class splits and joins records, maintains the
// transcript, and changes keys between records.
//
// It calls these functions of the sequencer: execute(owner), executePostHandshake(owner), and armPostHandshake() when a new exchange after the
// handshake starts.
class tls13FlightProcessor {
public:
    enum State { FlightReceive = 0, FlightSend = 1, FlightSequence = 2, FlightDone = 3 };
    using Message = std::unique_ptr<TLSV13Handshake>;

    tls13FlightProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine) : d_owner(owner), d_engine(engine) {}

    // These continue where an event has stopped them. They return 0, or the stored code of an alert that was sent or received; everything else is
    // thrown. If the socket has no more data, execute returns Code::wantRead, and executePostHandshake throws the want-read event.
    int execute();
    int executePostHandshake();                                       // starts an exchange, or continues the open one
    bool isHandshakeComplete() const { return d_handshakeComplete; }  // stays true: application data may flow
    bool isPostHandshakeRunOpen() const { return d_runOpen; }         // an event has interrupted an exchange, which the next receive continues first
    void setLastFlight() { d_lastFlight = true; }

    // Received messages
    bool isReceiveQueueEmpty() const { return d_receiveQueue.empty(); }
    int getNextType() const { return d_receiveQueue.empty() ? -1 : static_cast<int>(d_receiveQueue.front()->hs_msg_type.get()); }
    Message pop_front();               // null if there is none
    void push_front(Message message);  // puts it back unchanged: its step runs again
    void accumulate(Message message);  // also adds it to the transcript; sends unexpected_message if more are waiting than a flight can have
    void accumulatePostHandshake(Message message) { d_receiveQueue.push_back(std::move(message)); }

    // Received handshake bytes, also for receiving after the handshake. Take all messages before reading another record.
    void addFragment(ZVTASNCBuffer content);  // of a handshake record; sends decode_error above the limit for messages
    Message takeMessage();                    // the next complete one; null if it is incomplete
    bool isMessagePending() const { return d_pending.getLength() != 0; }
    void demandMessageBoundary();  // sends unexpected_message if any data is waiting that must not cross a change of keys

    // Messages to send. push_back saves the message for the older engine, adds it to the transcript, and queues it, so it must not be changed
    // afterwards. A ServerHello or Finished is sealed at once, and then the keys change if that is due.
    void push_back(TLSV13Handshake message);
    void queuedSend();
    void send();
    bool receive();  // false if the socket has no more data yet

private:
    tls13ProtocolProcessor* d_owner;
    SSLHandle* d_engine;
    std::list<TLSV13Handshake> d_sendQueue;
    std::list<Message> d_receiveQueue;
    State d_state = FlightSequence;
    bool d_lastFlight = false, d_handshakeComplete = false, d_runOpen = false;
    zvtsslData d_pending;      // received, but not yet split into messages
    ZVTFastBuffer d_outgoing;  // encoded, but not yet in records
    int d_lastType = 0;        // type of the last message in `d_outgoing`; 0 for a HelloRetryRequest, which changes no keys

    int run(bool postHandshake);
    bool isReceiveQueueFull() const;
    void next();
    void fill();
    ZVTFastBuffer cutRecord();
    void queueChangeCipherSpec();
    void changeKeys();
};
