// Cookies, versions, and hellos without sessions, tickets and renegotiations.

#include "certificate/agents.h"
#include "cms/crypto/utility.h"
#include "dtls/link.h"
#include "state/environment/chains.h"
#include "state/validation.h"
#include "validation/loop.h"

namespace {

// This is offset 48 in the record body: 12 bytes of handshake header, 2 of version, 32 of random,
// the zero length of the session ID and the cookie's own length byte. In the bare message, that
// length byte is at 48 - 12 - 1 = 35.
constexpr std::size_t cookieAt = 12 + 2 + 32 + 1 + 1;  // in an unfragmented hello without a session ID

TEST(Cookies, AWrongOneGetsANewRequestAndNothingElse) {
    Link link;
    // Client, server, client: the hello that repeats the server's cookie now waits in the server's
    // input.
    link.turns(3);
    WireRecord hello = recordsOf({link.server.input.front()}).at(0);
    // One changed bit makes the cookie wrong, while the lengths and the rest of the hello stay
    // valid.
    hello.body[cookieAt] ^= 1;
    link.server.input = {hello.encode()};
    link.server.step();
    // Five seconds are well past the first wait of a flight. The server must not repeat its
    // request by itself, so one record is still the right count.
    link.clock.advance(5s);
    link.server.step();
    const std::vector<WireRecord> answers = recordsOf(link.server.output);
    ASSERT_EQ(answers.size(), 1u);
    EXPECT_TRUE(answers[0].isMessage(HandshakeType::helloVerifyRequest));
    // The request names DTLS 1.0 (FE FF) although the link uses 1.2, and 0x20 announces a cookie
    // of 32 bytes.
    EXPECT_EQ(answers[0].body.substr(12, 3), "\xFE\xFF\x20");
    link.carry(link.server);
    EXPECT_TRUE(link.connect());
}

TEST(Cookies, OneOfAnotherConnectionIsWorthNothing) {
    Link link;
    // The first server's request waits in the client's input, so the client's next hello brings
    // that server's cookie to `other`.
    link.turns(2);
    Side other(ZVT_SERVER_SESSION, Keyrings::get().small, LinkSetup().server);
    // Round 0 gets a new request, round 1 the server's flight and round 2 its Finished, which the
    // client reads in round 3.
    for (int round = 0; round < 4; ++round) {
        link.client.step();
        link.client.deliverTo(other);
        other.step();
        if (round == 0) {
            EXPECT_TRUE(recordsOf(other.output).at(0).isMessage(HandshakeType::helloVerifyRequest));
        }
        other.deliverTo(link.client);
    }
    EXPECT_OK(link.client.code);
    EXPECT_OK(other.code);
}

TEST(Cookies, WhatCameBeforeIsForgotten) {
    Link link;
    link.turns(3);
    // The hello with the cookie is message 1, so the client's next message has number 2. This
    // complete three-byte message 2 comes ahead of the hello. If the server kept it, it would
    // stand in the place of the real key exchange.
    link.server.input.push_front(WireRecord{22, 0, 9, fragmentOf(HandshakeType::clientKeyExchange, 2, 3, 0, "old")}.encode());
    EXPECT_TRUE(link.connect());
}

// A new client on the same port may still receive the server's answer to the former client. It must forget that answer when the server asks it for a
// cookie.
TEST(Cookies, AClientForgetsWhatCameBeforeTheRequest) {
    Link former, link;
    former.turns(3);
    former.server.step();
    ASSERT_TRUE(recordsOf(former.server.output).at(0).isMessage(HandshakeType::serverHello));
    link.turns(2);
    // The former flight goes ahead of the waiting request. Its messages have the numbers that the
    // real flight will have, so one that the client kept would be taken for the real one.
    link.client.input.insert(link.client.input.begin(), former.server.output.begin(), former.server.output.end());
    EXPECT_TRUE(link.connect());
}

TEST(Cookies, OutliveOneChangeOfTheSecret) {
    // The clock comes before the maker, so that the maker lives in test time from the start.
    TestClock clock;
    CookieMaker maker(*ZVTKRYUtility::getDefaultAlgorithmFactory());
    DTLSV10ClientHello hello;
    const std::string random(32, 'r');
    zvtsslData randomField{ZVTASNCBuffer(random)};
    hello.random.decode(randomField);
    // The cookie is made while the hello has none, and checked below with the field filled in. So
    // its value must not depend on that field.
    hello.cookie.setValue(maker.makeCookie(hello));
    clock.advance(301s);
    EXPECT_TRUE(maker.verifyCookie(hello));
    // At 301 s the cookie is still good, at 602 s no longer: it survives one change of the secret
    // but not two.
    clock.advance(301s);
    EXPECT_FALSE(maker.verifyCookie(hello));
}

// A server may do without a cookie, but the library's own always asks for one. So the test answers the request in place of the client. In the
// server's transcript, it then replaces the hello that has the cookie with the client's own.
TEST(Cookies, AServerMayDoWithout) {
    for (const Settings& version : {dtls10, dtls12 + ephemeral}) {
        // The server takes its settings from the client's, so both ends have just this version.
        Link link({.client = version + withEvents});
        link.turns(1);
        std::string hello = recordsOf({link.server.input.front()}).at(0).body.substr(12);
        link.server.step();
        // After the header and the version come the cookie's length byte and the cookie, taken
        // together. Emptying the output hides the request from the client, which still waits for
        // an answer to its first hello.
        const std::string cookie = recordsOf(std::exchange(link.server.output, {})).at(0).body.substr(12 + 2);
        // The zero length byte of the empty cookie gives way to 33 bytes, the new length and the
        // cookie. The later fields just move.
        hello.replace(cookieAt - 12 - 1, 1, cookie);
        // The message number stays 0, because the client has sent one message and will give its
        // next the number 1. The record number is new, so that the record is not dropped as a
        // repeat.
        link.server.input = {WireRecord{22, 0, 1, fragmentOf(HandshakeType::clientHello, 0, hello.size(), 0, hello)}.encode()};
        link.server.step();
        ZVTFastBuffer& transcript = link.server.engine().handshakeBuffer;
        // The hello with the cookie is cut from the front, header included, and the client's
        // transcript, so far its own hello, takes its place. Otherwise the two ends would compute
        // different Finished values.
        transcript.crop(static_cast<unsigned>(12 + hello.size()));
        ZVTFastBuffer seen = link.client.engine().handshakeBuffer;
        seen.append(transcript);
        transcript = seen;

        WireRecord repeat = recordsOf(link.server.output).back();
        // With a number that the client has not seen, the record passes the replay check and
        // counts as a real repeat.
        repeat.number += 9;
        link.turn(link.server);
        link.client.step();
        // The client's answer is lost. No time passes after this, so the repeated record alone can
        // make the client send it again.
        link.client.output.clear();
        link.client.input = {repeat.encode()};
        link.turn(link.client);
        EXPECT_FALSE(link.server.input.empty()) << "the client's answer was lost, so it must answer the repeated record too";
        ASSERT_TRUE(link.connect());
        link.expectEcho();
    }
}

TEST(Versions, TheHighestThatBothHave) {
    const Settings both = dtls10 + dtls12, fallingBack = {{ZVT_FALLBACK_SCSV_CLIENT, 1}}, watchful = {{ZVT_FALLBACK_SCSV_SERVER, 1}};
    const struct {
        Settings client, server;
        // `used` is 0 in the rows whose handshake must fail. Codes that a row leaves out are 0,
        // for success.
        int used, clientCode = 0, serverCode = 0;
    } rows[] = {
        {both, both, ZVT_PROTOCOL_USED_DTLSV12},
        {both, dtls10, ZVT_PROTOCOL_USED_DTLSV10},
        {dtls10, both, ZVT_PROTOCOL_USED_DTLSV10},
        {dtls10, dtls12, 0, ZVT_ERROR_SOCKET_CLOSED, ZVT_ERROR_NO_CIPHERS},
        {dtls12, dtls10, 0, ZVT_ERROR_NO_CIPHERS, ZVT_ERROR_SOCKET_CLOSED},
        {dtls10 + fallingBack, both + watchful, 0, ZVT_ERROR_SOCKET_CLOSED, ZVT_ERROR_BAD_MESSAGE},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        Link link({.client = row.client + withEvents, .server = row.server + withEvents});
        // Some rows must fail, so this runs the loop without the check for success that connect()
        // adds.
        link.settle();
        EXPECT_EQ(link.client.code, row.clientCode);
        EXPECT_EQ(link.server.code, row.serverCode);
        if (row.used == 0)
            continue;
        EXPECT_EQ(getEnum(link.client.handle, ZVT_PROTOCOL_USED), row.used);
        EXPECT_EQ(getEnum(link.server.handle, ZVT_PROTOCOL_USED), row.used);
        link.expectEcho();
    }
}

TEST(Versions, OneWithoutCiphersIsNotOffered) {
    // Both ends switch both versions on, so a handshake that settles on 1.0 shows the effect of
    // the client's lists of suites.
    Link link({.client = dtls10 + dtls12 + withEvents + Settings{{ZVT_DTLSV12_DTLSV10_CIPHER_SPECS, "TLS_RSA_WITH_AES_128_CBC_SHA"}} + suite(""),
               .server = dtls10 + dtls12 + withEvents});
    ASSERT_TRUE(link.connect());
    EXPECT_EQ(getEnum(link.client.handle, ZVT_PROTOCOL_USED), ZVT_PROTOCOL_USED_DTLSV10);
}

// Suite B leaves no cipher for DTLS 1.0, and a list of signatures switches TLS 1.2 on. The handshake must fail, and not use TLS.
TEST(Versions, TLSNeverStandsInForDTLS) {
    const Settings settings = {{ZVT_SSL_SUITEB_MODE_PROCESSING, 1}, {ZVT_SSL_EXTN_SIGALG_SELECT_ALL, 1}};
    // No peer is needed: the client must find the error in its own settings, before it waits for
    // an answer.
    EXPECT_EQ(Side(ZVT_CLIENT_SESSION, Keyrings::get().trust, dtls10 + settings).handshake(), ZVT_ERROR_NO_CIPHERS);
}

// After a validation event, the application repeats its call. If each call added the Certificate to the transcript again, no Finished would be
// correct.
TEST(Handshake, GoesOnAfterValidationEvents) {
    const Settings queued = {{ZVT_VALIDATION_STATUS_CACHE_SIZE, 4}, {ZVT_USE_VALIDATION_EVENTS, 1}};
    Link link({.client = LinkSetup().client + queued, .serverType = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, .clientKeys = Keyrings::get().small});
    int events = 0;
    // Seven turns are a whole handshake without losses. In the last one, the client reads the
    // server's Finished.
    for (int turn = 0; turn < 7; ++turn) {
        Side& side = turn % 2 == 0 ? link.client : link.server;
        // step() does not call the handshake again after these two codes, so the loop does.
        // `events` counts over both ends, and its limit ends a loop that makes no progress.
        for (side.step(); (side.code == ZVT_EVENT_WANT_VALIDATE || side.code == ZVT_EVENT_WANT_HANDSHAKE) && ++events < 10;) {
            EXPECT_OK(side.validateQueued());
            side.code = side.handshake();
        }
        link.carry(side);
    }
    EXPECT_GE(events, 2);
    EXPECT_OK(link.client.code);
    EXPECT_OK(link.server.code);
}

TEST(Handshake, GoesOnAfterTheVerdictOfAWorker) {
    Mailbox mailbox;
    Link link(
        {.client = LinkSetup().client + withService(1), .serverType = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, .clientKeys = Keyrings::get().small});
    for (Side* side : {&link.client, &link.server}) {
        EnvironmentHandle& environment = *static_cast<SecureSocHandle*>(side->handle)->environment;
        environment.chains->validationDoneAgent = std::make_shared<ZVTValidationDoneCallbackAgent>(Mailbox::post);
    }
    // The server's certificate now waits in the client's input. The client must come first in the
    // loop below, since its turn there brings its own certificate to the server.
    link.turns(4);
    for (Side* side : {&link.client, &link.server}) {
        ASSERT_EQ(side->handshake(), ZVT_EVENT_WANT_VALIDATE);
        // The verdict must be in before the next call, which could otherwise ask for validation
        // again.
        ASSERT_EQ(mailbox.take(), side->handle);
        ASSERT_EQ(side->handshake(), ZVT_EVENT_WANT_HANDSHAKE);
        // The handshake was called directly, so `code` still has its waiting value and step()
        // calls the handshake once more.
        link.turn(*side);
    }
    ASSERT_TRUE(link.connect());
    link.expectEcho();
}

TEST(Hellos, NoSessionsTicketsOrSecondHandshakes) {
    const Settings eager = {{ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, 1}, {ZVT_SSL_EXTN_ALPN, "h2"}};
    Link link({.client = LinkSetup().client + eager});
    link.turns(1);
    // An empty session ticket extension is type 0x0023 with length 0. The search begins after the
    // random, where the same bytes could occur by chance.
    EXPECT_EQ(link.server.input.front().find(std::string("\x00\x23\x00\x00", 4), 13 + cookieAt), std::string::npos);
    link.turns(4);
    ASSERT_TRUE(link.connect());
    EXPECT_TRUE(link.client.engine().session->sessionId.empty());
    // ALPN comes from the same settings and is agreed, so extensions do work and the ticket alone
    // is left out.
    EXPECT_TRUE(link.client.engine().selectedALPNProtocol.has_value());
    for (Side* side : {&link.client, &link.server}) {
        EXPECT_EQ(side->operate(ZVT_SOC_IS_SESSION_CACHED), ZVT_INVALID_SESSION);
        EXPECT_EQ(side->operate(ZVT_SOC_RENEGOTIATE), ZVT_ERROR_UNSUPPORTED);
    }
    link.expectEcho();
}

TEST(Hellos, TheTranscriptCanBeReadAsText) {
    Link link;
    ASSERT_TRUE(link.connect());
    for (const Side* side : {&link.client, &link.server}) {
        const char* buffer = nullptr;
        int length = 0;
        ASSERT_EQ(zvt_attribute_get_buffer(side->handle, ZVT_HANDSHAKE_TRANSCRIPT_TEXT, &buffer, &length), 0);
        const std::string text(buffer, static_cast<std::size_t>(length));
        const std::size_t serverHello = text.find("<server_hello>");
        // A missing server hello fails here too, since a search that starts at npos finds nothing.
        EXPECT_NE(text.find("<finished>", serverHello), std::string::npos) << text;
        EXPECT_LT(text.find("_with_aes_"), serverHello) << "the client's suites, which follow its cookie, are not shown";
        EXPECT_EQ(text.find("Indecipherable"), std::string::npos);
    }
}

}  // namespace
