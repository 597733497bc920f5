#pragma once

// DTLS 1.0 and 1.2: the handshake and the records of TLS 1.1 and 1.2, over datagrams that can be lost, repeated, reordered and forged.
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
// A flight is sent again if its answer is overdue, or if the peer repeats the flight before it. For flight 6, which has no answer, only the second
// rule applies. Flight 2 is sent once for each hello, and some servers omit 2 and 3. There is no shorter handshake, and no second one.
//
//   callback -> DTLSRecordReader -> HandshakeInbox -> the state machine and messages of TLS -> DTLSRecordWriter -> callback
//
// The TLS engine sees each message once, in order and in TLS format, as if it had arrived over a stream. The transcript uses the DTLS format, and
// starts with the hello that the server accepts.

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

    // Input (input.cpp). Makes the next item for the engine current, as described in record/recordread.h, and returns its length. Until there is one,
    // reads datagrams and keeps the flights going.
    int ReadMsg();
    void IncrementReadEpoch();
    void noteFinished();  // the peer's Finished has been verified
    static int ProcessHeartBeatMsg();
    bool holdsInput() const override { return SSLHandle::holdsInput() || d_reader.holdsInput(); }
    bool holdsOutput() const override { return d_writer.holdsDatagrams(); }

    // Flights (handle.cpp)
    void WriteHskMsg(ZVTASNCBuffer message);  // in the form of TLS
    void RecordReceivedHandshake() { RecordHandshake(d_received.message); }
    int endHandshake();  // 0 once the transport has the last flight

    // Hellos (hello.cpp). Takes the version from the current hello; returns the protocol object for it.
    bool isHelloAtHand() const;
    std::shared_ptr<SSLV3Protocol> agreeOnVersion();

private:
    DTLSRecordReader d_reader;
    DTLSRecordWriter d_writer;
    HandshakeInbox d_inbox;
    FlightTimer d_timer;
    std::shared_ptr<SSLV3Protocol> d_firstProtocol;  // still running after the hellos have chosen the other one

    ZVTBuffer d_presented;      // the current handshake message
    ArrivedMessage d_received;  // the last one; after a flight of this side has been sent, the one that it answers
    unsigned d_writeHandshakeSequenceNumber = 0;
    bool d_hasChangeCipherSpecCome = false;
    struct Answered {
        unsigned messageNumber;
        std::uint64_t recordNumber;  // of its newest copy
        unsigned repeats = 0;
    };
    std::optional<Answered> d_answered;  // the last message of the peer's flight, for as long as this side's answer may be lost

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
