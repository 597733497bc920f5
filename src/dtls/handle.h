#pragma once

// DTLS 1.0 and 1.2: the handshake and the records of TLS 1.1 and 1.2, over datagrams that get lost, repeated, reordered and forged.
//
//   client                                                   server
//   1  ClientHello                               ->
//                                                <-    2  HelloVerifyRequest, with a cookie
//   3  ClientHello, with the cookie              ->
//                                                <-    4  ServerHello .. ServerHelloDone
//   5  .. ClientKeyExchange .. ChangeCipherSpec,
//      Finished                                  ->
//                                                <-    6  ChangeCipherSpec, Finished
//
// A flight is sent again when its answer is overdue, or when the peer repeats the flight before it. Only the second holds for 6, which has no
// answer. 2 is sent once for each hello, and some servers do without it and 3. There is no shorter handshake, and no second one.
//
//   callback -> DTLSRecordReader -> HandshakeInbox -> the state machine and messages of TLS -> DTLSRecordWriter -> callback
//
// The engine of TLS sees each message once, in order and in its own form, as if it had come over a stream. The transcript has the form of DTLS, and
// begins with the hello that the server takes.

#include "dtls/cookie.h"
#include "dtls/inbox.h"
#include "dtls/recordreader.h"
#include "dtls/recordwriter.h"
#include "dtls/timer.h"
#include "handshake/versions.h"

class DTLSHandle : public SSLHandle {
public:
    DTLSHandle(std::uint32_t protocolMask, SecureSocHandle* owner, bool server);

    DTLSRecordWriter& getWriter() { return d_writer; }

    // Input (input.cpp). Puts the next thing that the engine is to see at hand, as record/recordread.h describes it, and answers its length. Reads,
    // and keeps the flights going, until there is one.
    int ReadMsg();
    void IncrementReadEpoch();
    void noteFinished();  // the peer's is good
    static int ProcessHeartBeatMsg();
    bool holdsInput() const override { return SSLHandle::holdsInput() || d_reader.holdsInput(); }
    bool holdsOutput() const override { return d_writer.holdsDatagrams(); }

    // Flights (handle.cpp)
    void WriteHskMsg(ZVTASNCBuffer message);  // in the form of TLS
    void RecordReceivedHandshake() { RecordHandshake(d_received.message); }
    int endHandshake();  // 0 once the transport has the last flight

    // Hellos (hello.cpp). The version is that of the hello at hand; answers the protocol object that speaks it.
    bool isHelloAtHand() const;
    std::shared_ptr<SSLV3Protocol> agreeOnVersion();

private:
    DTLSRecordReader d_reader;
    DTLSRecordWriter d_writer;
    HandshakeInbox d_inbox;
    FlightTimer d_timer;
    std::shared_ptr<SSLV3Protocol> d_firstProtocol;  // still running when the hellos have chosen the other

    ZVTBuffer d_presented;      // a handshake message that is at hand
    ArrivedMessage d_received;  // the last one; when a flight of this side is out, the one that it answers
    unsigned d_writeHandshakeSequenceNumber = 0;
    bool d_hasChangeCipherSpecCome = false;
    struct Answered {
        unsigned messageNumber;
        std::uint64_t recordNumber;  // of its newest copy
        unsigned repeats = 0;
    };
    std::optional<Answered> d_answered;  // the last message of the peer's flight, as long as this side's answer may be lost

    CookieMaker d_cookies;              // server
    DTLSV10ClientHello d_hello;         // client
    unsigned d_cookieRequestCount = 0;  // client

    // input.cpp
    int useArrivedRecords();
    int takeRecord(const ArrivedRecord& record);
    int takeAuthenticRecord(const ArrivedRecord& record);
    void takeFragments(const ArrivedRecord& record);
    void takeFragment(const DTLSV10HandshakeFragment& fragment, const ArrivedRecord& record);
    int presentHandshakeInput();
    int present(std::uint8_t type, std::span<std::uint8_t> text);
    int presentCopy(std::uint8_t type, ZVTASNCBuffer text);

    // handle.cpp
    SSLV3Protocol& getProtocol() const;
    void RecordHandshake(DTLSV10Handshake& message);
    void SendHandshakeMessageToFlight(std::uint8_t type, ZVTBuffer body);
    int sendQueuedFlight();
    int sendLastFlight();
    void runTimer();
    void answerRepeat(const DTLSV10HandshakeFragment& fragment, const ArrivedRecord& record);

    // hello.cpp
    bool isAwaitingCookie() const { return isServer && state == state_Initial; }
    void SendClientHello(zvtsslData body);
    void sendStoredHello();
    void RcvHelloVerifyRequest();
    std::optional<ZVTBuffer> RcvClientHello();
    std::optional<ZVTBuffer> ConvertHandshakeMessageToTLS();
};
