/*
 * Drives connections from open to close through the public calls and compares the return codes
 * with the state kept behind the handle. No peer takes part: connect() gives a connection an
 * engine whose run function the test supplies, so the value that run returns stands for the
 * outcome of the operation. Tests in the middle of a handshake write the state field themselves
 * before they call zvt_secure_soc_init. The remaining tests cover which protocol versions are
 * offered and what zvt_secure_soc_misc allows in which situation.
 */
#include <chrono>
#include <thread>

#include "api/connectioncalls.h"
#include "api/interface.h"
#include "cms/base/trace.h"
#include "session/sessioncache.h"
#include "state/context.h"
#include "state/environment/algorithms.h"
#include "state/environment/hellos.h"
#include "state/environment/sessions.h"
#include "state/lockfreed.h"

using namespace std::chrono_literals;

TEST(Connection, OpensOnInitialisedEnvironmentsOnly) {
    OpenEnvironment opened(false), environment;
    // Starts as a non-null value, so that the null found after the refused open shows that a
    // failed open clears the caller's variable.
    void* soc = &soc;
    EXPECT_EQ(zvt_secure_soc_open(environment.handle, nullptr), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_secure_soc_open(opened.handle, &soc), ZVT_INVALID_STATE);
    EXPECT_EQ(soc, nullptr);
    ASSERT_EQ(zvt_secure_soc_open(environment.handle, &soc), 0);
    EXPECT_EQ(environment.get().openConnections, 1);
    EXPECT_EQ(zvt_environment_close(&soc), ZVT_INVALID_HANDLE);  // the handle of a connection
    EXPECT_EQ(zvt_secure_soc_close(&soc), 0);
    EXPECT_EQ(environment.get().openConnections, 0);
}

TEST(Connection, CloseKillsTheHandleAtOnceAndTheObjectLater) {
    OpenEnvironment environment;
    void* soc = nullptr;
    ASSERT_EQ(zvt_secure_soc_open(environment.handle, &soc), 0);
    // Close sets the caller's variable to null, so the old value is kept here to play a second
    // copy that the application forgot about.
    void* stale = soc;
    // A weak pointer watches the object without keeping it alive, which a shared one would do.
    const std::weak_ptr<SecureSocHandle> object = HandleRegistry::instance().connection(soc);
    EXPECT_EQ(zvt_secure_soc_close(&soc), 0);
    EXPECT_EQ(soc, nullptr);
    EXPECT_EQ(zvt_secure_soc_close(&soc), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_secure_soc_close(nullptr), ZVT_INVALID_HANDLE);

    int count = 0;
    char buffer[1];
    EXPECT_EQ(zvt_secure_soc_init(stale), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_secure_soc_read(stale, buffer, 1, &count), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_secure_soc_misc(stale, ZVT_SOC_SHUTDOWN), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_get_last_validation_error(stale), ZVT_INVALID_HANDLE);
    // Close has ended the handle but not the object. The test expects the object to be gone after
    // a short pause and the opening of another connection.
    EXPECT_FALSE(object.expired());
    std::this_thread::sleep_for(2ms);
    const OpenConnection next(environment);
    EXPECT_TRUE(object.expired());
}

TEST(Connection, CloseWaitsForThreadsInsideTheSocketOrACallback) {
    // The first close in each round runs into this limit, since the reader stays inside until that
    // close has returned.
    OpenEnvironment environment(true, [](EnvironmentHandle& settings) { settings.closeLockTimeout = 150; });
    // In the first round the reader has given the connection's lock free, as it is during a wait
    // for the socket; in the second it keeps the lock, as during a callback. Close must hold back
    // in both, so a free lock alone must not let it through.
    for (const bool isInSocket : {true, false}) {
        OpenConnection connection(environment);
        std::atomic<bool> inside{false}, leave{false};
        // The thread's own shared pointer keeps the object alive for as long as the thread works
        // on it, whatever close does meanwhile.
        std::thread reader([&, held = HandleRegistry::instance().connection(connection.handle)] {
            ZVTSSLSOCReadLocker locker(held.get());
            // Optional, so that it is made in one round only and yet lasts until the end of the
            // thread's function. Being declared after locker, it is destroyed before it.
            std::optional<ConnectionLockFreed> freed;
            if (isInSocket)
                freed.emplace(*held);
            inside = true;
            for (int i = 0; !leave && i < 20000; ++i)  // limited, so that a close that waits for this thread cannot hang the test
                std::this_thread::sleep_for(1ms);
        });
        // Close may be tried only once the reader is inside; earlier it could succeed and the test
        // would prove nothing.
        while (!inside)
            std::this_thread::yield();
        void* const handle = connection.handle;
        EXPECT_EQ(zvt_secure_soc_close(&connection.handle), ZVT_ERROR_TIMEOUT);
        // After a timeout the handle keeps its value and stays valid, so the caller can try again,
        // as happens below when the reader has left.
        EXPECT_EQ(connection.handle, handle);
        leave = true;
        reader.join();
        EXPECT_EQ(zvt_secure_soc_close(&connection.handle), 0);
    }
}

namespace {

// What an engine operation returns, and the public code and the connection state that must follow.
struct Outcome {
    int engine;
    int publicCode;
    int state;
};

}  // namespace

TEST(Connection, ContinuesTheHandshakeAfterAnEvent) {
    OpenEnvironment environment;
    // Without this setting the engine's wantRead and wantWrite need not come out as the event
    // codes that the table expects.
    environment.get().useIoEventsHandshake = true;
    for (int state : {3, 4, 5, 6}) {
        // States 5 and 6 belong to the check of the peer's chain, and a further want-validate or
        // want-handshake leaves them as they are. From 3, wantValidate leads to 5 and
        // wantHandshake to 6; from 6, wantValidate stays at 6 and does not go back to 5.
        const bool inChainCheck = state > 4;
        const Outcome outcomes[] = {
            {0, 0, 2},
            {Code::wantRead, ZVT_EVENT_IO_WANT_READ, 3},
            {Code::wantWrite, ZVT_EVENT_IO_WANT_WRITE, 4},
            {Code::wantValidate, ZVT_EVENT_WANT_VALIDATE, inChainCheck ? state : 5},
            {Code::wantHandshake, ZVT_EVENT_WANT_HANDSHAKE, inChainCheck ? state : 6},
            {Code::Engine::badMessage, ZVT_ERROR_BAD_MESSAGE, state},
        };
        // A new connection for each row, because the call under test changes the state. Success
        // leads to state 2 from everywhere, while a failure such as badMessage leaves the state as
        // it was.
        for (const Outcome& outcome : outcomes) {
            OpenConnection connection(environment);
            connection.connect().run = [&] { return outcome.engine; };
            connection.get().state = state;
            EXPECT_EQ(zvt_secure_soc_init(connection.handle), outcome.publicCode);
            EXPECT_EQ(connection.get().state, outcome.state) << outcome.engine;
        }
        // This connection never got an engine through connect(). The state claims a handshake
        // under way, but there is nothing to continue, so the call is refused and the state stays.
        OpenConnection gone(environment);
        gone.get().state = state;
        EXPECT_EQ(zvt_secure_soc_init(gone.handle), ZVT_INVALID_STATE);
        EXPECT_EQ(gone.get().state, state);
    }
}

// While a handshake waits for the socket, the connection's lock is free. A transfer must be refused even then, because it would use the same
// buffers as the handshake.
TEST(Connection, NobodyElseTransfersDuringAHandshake) {
    OpenEnvironment environment;
    OpenConnection connection(environment);
    char data[4] = "abc";
    int count = 0, refusals = 0;
    // The engine's function runs inside zvt_secure_soc_init, so both transfers are tried at a
    // moment when the handshake is certainly under way. Each comparison adds 1 if the transfer was
    // refused.
    connection.connect().run = [&] {
        refusals += zvt_secure_soc_read(connection.handle, data, 4, &count) == ZVT_INVALID_HANDLE;
        refusals += zvt_secure_soc_write(connection.handle, data, 4, &count) == ZVT_INVALID_HANDLE;
        return 0;
    };
    connection.get().state = 3;
    EXPECT_EQ(zvt_secure_soc_init(connection.handle), 0);
    EXPECT_EQ(refusals, 2);
    // The same call with the same arguments succeeds once the handshake is over, so the refusals
    // came from the handshake and not from the handle or the buffer.
    EXPECT_EQ(zvt_secure_soc_write(connection.handle, data, 4, &count), 0);
}

TEST(Connection, OffersWhatFitsItsSettings) {
    using Settings = SecureSocSettings;
    using Environment = EnvironmentHandle;
    constexpr std::uint32_t TLSV10 = ProtocolMask::TLSV10, TLSV11 = ProtocolMask::TLSV11, TLSV12 = ProtocolMask::TLSV12,
                            TLSV13 = ProtocolMask::TLSV13, SSLV2 = ProtocolMask::SSLV2, SSLV3 = ProtocolMask::SSLV3;
    // One change to the default settings per row, with the versions that remain and whether a
    // hello in SSLv2 format may still be sent. The two results are separate: adding TLS 1.2 keeps
    // SSLv2 among the versions but ends the SSLv2 hello. Extended master secret removes SSLv2 and
    // SSLv3, whereas ALPN and a critical encrypt-then-MAC remove SSLv2 alone.
    struct {
        // A plain function pointer is enough, since none of the lambdas in the rows captures
        // anything.
        void (*configure)(Settings&, Environment&);
        std::uint32_t versions;
        bool sslv2Hello;
    } const rows[] = {
        {[](Settings&, Environment&) {}, SSLV2 | SSLV3 | TLSV10 | TLSV11, true},
        {[](Settings& s, Environment&) { s.protocolMask |= TLSV12; }, SSLV2 | SSLV3 | TLSV10 | TLSV11 | TLSV12, false},
        {[](Settings& s, Environment&) { s.protocolMask |= TLSV13; }, TLSV10 | TLSV11 | TLSV13, false},
        {[](Settings& s, Environment&) { s.cipherSuite[CipherProtocol::TLSV10].clear(); }, SSLV2 | SSLV3 | TLSV11, true},
        {[](Settings&, Environment& e) { e.algorithms->fipsModeProcessing = ZVT_FIPS_MODE_PROCESSING_ON; }, TLSV10 | TLSV11, true},
        {[](Settings& s, Environment&) { s.alpnList.setAPIList({"h2"}); }, SSLV3 | TLSV10 | TLSV11, false},
        {[](Settings&, Environment& e) { e.hellos->renegotiationIndicationRiExtn = true; }, SSLV2 | SSLV3 | TLSV10 | TLSV11, false},
        {[](Settings& s, Environment&) { s.emsClientEnable = true; }, TLSV10 | TLSV11, false},
        {[](Settings& s, Environment&) { s.sessionType = ZVT_SERVER_SESSION, s.emsCritical = true; }, TLSV10 | TLSV11, false},
        {[](Settings& s, Environment&) { s.sessionType = ZVT_SERVER_SESSION, s.etmCritical = true; }, SSLV3 | TLSV10 | TLSV11, false},
    };
    for (const auto& row : rows) {
        OpenEnvironment environment(false);
        Settings& settings = environment.get().connectionSettings;
        // A version without cipher suites is dropped, as the row that clears TLSV10 shows. These
        // protocols get one suite, so that a missing suite cannot be the reason for their absence.
        // The DTLS ones must stay out of the result even so.
        for (CipherProtocol protocol : {CipherProtocol::SSLV20, CipherProtocol::DTLSV10, CipherProtocol::DTLSV12})
            settings.cipherSuite[protocol] = {1};
        row.configure(settings, environment.get());
        // Must come before the next check, because usableProtocols also writes sslv2HelloEnable
        // into the settings it is given. The difference of the pointers prints the number of the
        // failing row.
        EXPECT_EQ(usableProtocols(settings, environment.get()), row.versions) << &row - rows;
        EXPECT_EQ(settings.sslv2HelloEnable, row.sslv2Hello) << &row - rows;
    }
}

TEST(Connection, OffersWhatTheProviderDoes) {
    // First the versions the provider cannot do, then the cipher suites it cannot do, and last its
    // demand for the extended master secret.
    const ProviderLimits limits{ProtocolMask::SSLV2 | ProtocolMask::SSLV3 | ProtocolMask::TLSV10, {0x002F, 0x1303}, true};
    OpenEnvironment environment(false);
    SecureSocSettings settings = environment.get().connectionSettings;
    settings.protocolMask = 0x3F;
    settings.cipherSuite[CipherProtocol::TLSV12] = {0x002F, 0x0035, 0x000A};
    settings.cipherSuite[CipherProtocol::TLSV13] = {0x1303};
    // SSLV2, SSLV3 and TLSV10 go because the provider lacks them. TLSV13 goes for another reason:
    // its only suite, 0x1303, is taken away and an empty list is left. TLSV12 loses 0x002F and
    // keeps the other two in their order.
    EXPECT_EQ(usableProtocols(settings, environment.get(), limits), ProtocolMask::TLSV11 | ProtocolMask::TLSV12);
    EXPECT_EQ(settings.cipherSuite[CipherProtocol::TLSV12], (CipherSpecList{0x0035, 0x000A}));
    EXPECT_TRUE(settings.emsClientEnable && settings.emsCritical);
}

TEST(Connection, PeerIdsStandBehindZeros) {
    constexpr std::string_view text = "12345678901234567890";
    // Thirteen zero bytes and three characters make 16. The last zero is written with three octal
    // digits, because \0123 would be read as the single byte \012 followed by a 3.
    EXPECT_EQ(sessionPeerId(ZVTASNCBuffer(text.substr(0, 3))).compare(ZVTBuffer(16, "\0\0\0\0\0\0\0\0\0\0\0\0\000123")), 0);
    // Twenty characters are too many; the first 16 are kept and the rest is dropped.
    EXPECT_EQ(sessionPeerId(ZVTASNCBuffer(text)).compare(ZVTBuffer(16, "1234567890123456")), 0);
}

TEST(Connection, RefusesToStartWithoutAVersion) {
    OpenEnvironment environment;
    struct {
        std::uint32_t mask;
        int code;
    } const rows[] = {{0, ZVT_ERROR_NO_CIPHERS}, {ProtocolMask::SSLV2, ZVT_ERROR_NO_CIPHERS}};
    for (const auto& row : rows) {
        OpenConnection connection(environment);
        connection.get().settings.protocolMask = row.mask;
        EXPECT_EQ(zvt_secure_soc_init(connection.handle), row.code);
        // The refused start leaves the state at 2, so no handshake counts as begun.
        EXPECT_EQ(connection.get().state, 2);
    }
    // The other way to have nothing to offer: the versions stay switched on, but each list of
    // cipher suites is empty.
    OpenConnection noSuites(environment);
    for (unsigned i = 0; i < cipherProtocolCount; ++i)
        noSuites.get().settings.cipherSuite[static_cast<CipherProtocol>(i)].clear();
    EXPECT_EQ(zvt_secure_soc_init(noSuites.handle), ZVT_ERROR_NO_CIPHERS);
}

TEST(Misc, NeedsARunningConnection) {
    OpenEnvironment environment;
    OpenConnection connection(environment);
    // Before a connection runs, the state is judged first, so an unknown number gives the state
    // error and not ZVT_MISC_INVALID_ID. ZVT_SOC_UNEXPECTED_FAILURE on the next line is answered
    // without a running connection.
    EXPECT_EQ(zvt_secure_soc_misc(connection.handle, 999), ZVT_INVALID_STATE);
    EXPECT_EQ(zvt_secure_soc_misc(connection.handle, ZVT_SOC_UNEXPECTED_FAILURE), ZVT_INTERNAL_ERROR);
    connection.connect();
    for (int id : {0, 97, 109, 999})
        EXPECT_EQ(zvt_secure_soc_misc(connection.handle, id), ZVT_MISC_INVALID_ID);
    // A connection closed for sending outranks the unknown number: 999 gave ZVT_MISC_INVALID_ID a
    // moment ago and now gives ZVT_ERROR_SSL_CLOSED.
    connection.get().sslHandle->closedForSending = true;
    EXPECT_EQ(zvt_secure_soc_misc(connection.handle, 999), ZVT_ERROR_SSL_CLOSED);
}

TEST(Misc, OutcomesOfEngineOperations) {
    struct {
        int id;
        int engine;
        int publicCode;
        // True unless a row says otherwise. With I/O events an engine that would block shows as
        // ZVT_EVENT_IO_WANT_WRITE, without them as ZVT_WOULD_BLOCK.
        bool ioEvents = true;
    } const rows[] = {
        {ZVT_SOC_RENEGOTIATE, 0, 0},
        {ZVT_SOC_RENEGOTIATE, Code::wantRead, ZVT_EVENT_IO_WANT_READ},
        {ZVT_SOC_RENEGOTIATE_NEW, Code::wouldBlock, ZVT_EVENT_IO_WANT_WRITE},
        {ZVT_SOC_RENEGOTIATE_NEW, Code::noRenegotiationInfo, ZVT_ERROR_NO_RI_INDICATION},
        {ZVT_SOC_SHUTDOWN, Code::wouldBlock, ZVT_WOULD_BLOCK, false},
        {ZVT_SOC_SHUTDOWN, Code::Engine::ioFailed, ZVT_ERROR_IO},
        {ZVT_SOC_SEND_TICKET, Code::wantWrite, ZVT_EVENT_IO_WANT_WRITE},
        {ZVT_SOC_REQUEST_CERTIFICATE, Code::wantWrite, ZVT_WOULD_BLOCK, false},
    };
    for (const auto& row : rows) {
        OpenEnvironment environment(true, [&](EnvironmentHandle& settings) {
            settings.useIoEvents = row.ioEvents;
            // Together with postHandshakeAuthEnable below and a TLS 1.3 server, this opens the way
            // for the ticket and certificate rows. Otherwise they would end with ZVT_INVALID_STATE
            // before the engine is asked.
            settings.sessions->newSessionTicketEnable = true;
        });
        OpenConnection connection(environment);
        connection.get().settings.postHandshakeAuthEnable = true;
        connection.connect(true, tls13Id).run = [&] { return row.engine; };
        EXPECT_EQ(zvt_secure_soc_misc(connection.handle, row.id), row.publicCode) << row.id;
    }
}

TEST(Misc, OperationsAfterTheHandshakeAreForTLS13ServersAlone) {
    OpenEnvironment environment;  // the settings for tickets and for post-handshake authentication are off
    for (bool isServer : {false, true}) {
        // Of the four combinations only the TLS 1.3 server has the right role and version, and it
        // is refused because the settings are off.
        for (int version : {0, tls13Id}) {
            OpenConnection connection(environment);
            connection.connect(isServer, version);
            EXPECT_EQ(zvt_secure_soc_misc(connection.handle, ZVT_SOC_SEND_TICKET), ZVT_INVALID_STATE);
            EXPECT_EQ(zvt_secure_soc_misc(connection.handle, ZVT_SOC_REQUEST_CERTIFICATE), ZVT_INVALID_STATE);
        }
    }
    OpenConnection busy(environment);
    busy.connect(true, tls13Id);
    busy.get().settings.postHandshakeAuthEnable = true;
    // Four requests still waiting for an answer are enough for the next one to be refused.
    busy.get().pendingCertRequestContexts.resize(4);
    EXPECT_EQ(zvt_secure_soc_misc(busy.handle, ZVT_SOC_REQUEST_CERTIFICATE), ZVT_ERROR_TOO_MANY_CERT_REQUESTS);
}

TEST(Misc, SessionOperations) {
    OpenEnvironment environment;
    OpenConnection connection(environment);
    connection.connect();
    ZvtSSLSession& session = *connection.get().sslHandle->session;
    // No handshake has filled the session, so the test sets the version and the id itself before
    // it puts the session into the cache.
    session.majorVersion = 3;
    session.sessionId = ZVTBuffer(1, "x");
    const auto misc = [&](int id) { return zvt_secure_soc_misc(connection.handle, id); };
    // That the connection has a session is not enough; the question is whether the cache holds it.
    // Forgetting, further down, takes it out of the cache again.
    EXPECT_EQ(misc(ZVT_SOC_IS_SESSION_CACHED), ZVT_INVALID_SESSION);
    ASSERT_TRUE(environment.get().securityContext->sidCacheManager->Insert(session));
    EXPECT_EQ(misc(ZVT_SOC_IS_SESSION_CACHED), 0);
    EXPECT_EQ(misc(ZVT_SOC_FORGET_SESSION), 0);
    EXPECT_EQ(misc(ZVT_SOC_IS_SESSION_CACHED), ZVT_INVALID_SESSION);

    EXPECT_EQ(misc(ZVT_SOC_INVALIDATE_SESSION), 0);
    EXPECT_TRUE(session.sessionId.empty());
    // The escapes are octal, so \10 to \17 are the bytes 8 to 15. The length is given because the
    // first byte is zero.
    EXPECT_EQ(session.peerId.compare(ZVTBuffer(16, "\0\1\2\3\4\5\6\7\10\11\12\13\14\15\16\17")), 0);
}

TEST(Connection, AHandshakeReportsFailuresOfTheLayerBelow) {
    // Static, because the callback is a plain C function pointer and its lambda can capture
    // nothing.
    static int reports = 0;
    const zvt_ycapCallback count = [](void*) { ++reports; };
    OpenEnvironment environment(true, [&](EnvironmentHandle& settings) {
        EXPECT_EQ(zvt_attribute_set_callback(&settings, ZVT_YCAP_CALLBACK, reinterpret_cast<void*>(count)), 0);
    });
    // The failure of the cryptography and the missing object reach the callback once each; bad DER
    // comes from the data, gets its own code and is not reported.
    const struct {
        int thrown, code, reports;
    } cases[] = {
        {ZVTError::cryptoFailed, ZVT_ERROR_CRYPTO, 1},
        {ZVTError::missingObject, ZVT_INTERNAL_ERROR, 1},
        {ZVTError::badDER, ZVT_ERROR_ASN, 0},
    };
    for (const auto& row : cases) {
        const OpenConnection connection(environment);
        // The return type is written out because the body only throws and would otherwise be taken
        // to return void.
        connection.connect().run = [&]() -> int { throwError(row.thrown); };
        connection.get().state = ConnectionState::wantRead;
        reports = 0;
        EXPECT_EQ(zvt_secure_soc_init(connection.handle), row.code);
        EXPECT_EQ(reports, row.reports) << row.thrown;
    }
    ZVTTrace::s_defaultTracePtr->turnOff();  // setting the callback has switched the trace on
}
