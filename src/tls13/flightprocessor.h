#pragma once

#include <list>
#include <memory>

#include "codec/tls13/messages.h"

class SSLHandle;
class tls13ProtocolProcessor;

// Runs a handshake, and every exchange of messages after it:
//
//     FlightSequence --> FlightSend --> FlightReceive --> FlightSequence ...
//                             |
//                             +--> FlightDone, when this was the last flight
//
// The sequencer takes received messages with pop_front and gives new ones to push_back; this class cuts and joins records, keeps the transcript, and
// changes keys between the records.
//
// Of the sequencer it calls execute(owner), executePostHandshake(owner), and armPostHandshake() when a new run after the handshake begins.
class tls13FlightProcessor {
public:
    enum State { FlightReceive = 0, FlightSend = 1, FlightSequence = 2, FlightDone = 3 };
    using Message = std::unique_ptr<TLSV13Handshake>;

    tls13FlightProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine) : d_owner(owner), d_engine(engine) {}

    // Go on from where an event stopped them. 0, or the stored code of an alert that was sent or received; everything else is thrown.
    // Only the first one answers Code::wantRead, in place of the want-read event.
    int execute();
    int executePostHandshake();                                       // begins a run, or resumes the one that is open
    bool isHandshakeComplete() const { return d_handshakeComplete; }  // stays true: application data may flow
    bool isPostHandshakeRunOpen() const { return d_runOpen; }         // an event interrupted it: the next receive resumes it first
    void setLastFlight() { d_lastFlight = true; }

    // Received messages
    bool isReceiveQueueEmpty() const { return d_receiveQueue.empty(); }
    int getNextType() const { return d_receiveQueue.empty() ? -1 : static_cast<int>(d_receiveQueue.front()->hs_msg_type.get()); }
    Message pop_front();               // null when there is none
    void push_front(Message message);  // back in front, untouched: its step runs again
    void accumulate(Message message);  // adds it to the transcript, too; unexpected_message when more waits than a flight has
    void accumulatePostHandshake(Message message) { d_receiveQueue.push_back(std::move(message)); }

    // Received handshake bytes, for the receive path after the handshake too. Take all messages before you read another record.
    void addFragment(ZVTASNCBuffer content);  // of a handshake record; decode_error above the limit for messages
    Message takeMessage();                    // the next whole one; null while it is incomplete
    bool isMessagePending() const { return d_pending.getLength() != 0; }
    void demandMessageBoundary();  // unexpected_message when anything waits that a change of keys would leave behind

    // Messages to send. push_back saves it for the older engine, adds it to the transcript and queues it: it must not change any more.
    // A ServerHello or Finished is sealed at once, and keys change behind it.
    void push_back(TLSV13Handshake message);
    void queuedSend();
    void send();
    bool receive();  // false when the socket has nothing more yet

private:
    tls13ProtocolProcessor* d_owner;
    SSLHandle* d_engine;
    std::list<TLSV13Handshake> d_sendQueue;
    std::list<Message> d_receiveQueue;
    State d_state = FlightSequence;
    bool d_lastFlight = false, d_handshakeComplete = false, d_runOpen = false;
    zvtsslData d_pending;      // received, not yet cut into messages
    ZVTFastBuffer d_outgoing;  // encoded, not yet in records
    int d_lastType = 0;        // of the last message in `d_outgoing`; 0 when keys stay as they are

    int run(bool postHandshake);
    bool isReceiveQueueFull() const;
    void next();
    void fill();
    ZVTFastBuffer cutRecord();
    void queueChangeCipherSpec();
    void changeKeys();
};
