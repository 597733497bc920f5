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
// A flight is sent again if its answer is overdue, or if the peer repeats the flight before it. Flight 6 has no answer, so it is sent again only if
// the client repeats flight 5. Flight 2 is sent once for each hello. Some servers omit flights 2 and 3.
//
// Sessions are never resumed, and connections never renegotiated.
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

    // Input (input.cpp). ReadMsg provides the next content for the engine, as described in record/recordread.h, and returns its length. Until there
    // is any, it reads datagrams, and repeats this side's flight when that is due.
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

    // Hellos (hello.cpp)
    bool isHelloAtHand() const;                       // the current content is the hello that settles the version
    std::shared_ptr<SSLV3Protocol> agreeOnVersion();  // takes the version from this hello, and returns the protocol object for it

private:
    DTLSRecordReader d_reader;
    DTLSRecordWriter d_writer;
    HandshakeInbox d_inbox;
    FlightTimer d_timer;
    std::shared_ptr<SSLV3Protocol> d_firstProtocol;  // kept alive, because it is still running when agreeOnVersion replaces it

    ZVTBuffer d_presented;      // the current handshake message
    ArrivedMessage d_received;  // the peer's latest message
    unsigned d_writeHandshakeSequenceNumber = 0;
    bool d_hasChangeCipherSpecCome = false;
    struct Answered {  // the last message of the peer's latest flight, once this side has answered it
        unsigned messageNumber;
        std::uint64_t recordNumber;  // of the newest record that has brought it
        unsigned repeats = 0;        // in unprotected records
    };
    std::optional<Answered> d_answered;  // kept for as long as this side's answer may be lost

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
