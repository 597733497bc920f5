#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "api/interface.h"
#include "state/environment/keys.h"
#include "support/datagramend.h"
#include "support/memoryend.h"

namespace {
std::string contentOf(const std::string& file) {
    std::ostringstream content;
    content << std::ifstream(file).rdbuf();
    return content.str();
}
}  // namespace

TEST(TraceControl, StartsAndStops) {
    const pki::Folder folder;
    const std::string file = folder.path("trace");
    EXPECT_EQ(zvt_stop_trace(), ZVT_TRACE_NOT_STARTED);
    EXPECT_EQ(zvt_start_trace(nullptr, ~0u, ~0u), 0);
    EXPECT_EQ(zvt_stop_trace(), ZVT_TRACE_NOT_STARTED);
    EXPECT_EQ(zvt_start_trace((folder.path("missing") + "/trace").c_str(), ~0u, ~0u), ZVT_TRACE_OPEN_FAILED);
    EXPECT_EQ(zvt_start_trace(file.c_str(), ~0u, ~0u), ZVT_TRACE_STARTED);
    EXPECT_EQ(zvt_start_trace(file.c_str(), 0, 0), ZVT_TRACE_ALREADY_STARTED);

    void* soc = nullptr;
    EXPECT_EQ(zvt_secure_soc_close(&soc), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_secure_soc_misc(nullptr, 0), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_stop_trace(), ZVT_TRACE_STOPPED);
    const std::string trace = contentOf(file);
    for (const char* record : {"zvt_secure_soc_close", "Invalid Handle: 00000000", "New error[ 1 ] trace entry - ZVT_INVALID_HANDLE"})
        EXPECT_NE(trace.find(record), trace.npos) << record;

    EXPECT_EQ(zvt_start_trace(file.c_str(), 0, 0), ZVT_TRACE_STARTED);
    EXPECT_EQ(zvt_stop_trace(), ZVT_TRACE_STOPPED);
}

TEST(TraceControl, AnOpeningEnvironmentStartsTheTraceOfItsVariable) {
    const pki::Folder folder;
    setenv("ZVT_TRACE_FILE", folder.path("trace").c_str(), 1);
    { OpenEnvironment environment(false); }
    unsetenv("ZVT_TRACE_FILE");
    EXPECT_EQ(zvt_start_trace(folder.path("other").c_str(), ~0u, ~0u), ZVT_TRACE_ALREADY_STARTED);
    EXPECT_EQ(zvt_stop_trace(), ZVT_TRACE_STOPPED);
    EXPECT_NE(contentOf(folder.path("trace")).find("zvt_environment_open"), std::string::npos);
}

TEST(TraceControl, TellsWhatAKeyringPassesOver) {
    const pki::Folder folder;
    const std::string keyring = "trusted: no\n" + pki::keyring({}, {pki::makeAuthority("Root")}) +
                                "-----BEGIN RSA PRIVATE KEY-----\nc2VjcmV0\n-----END RSA PRIVATE KEY-----\n";
    ASSERT_EQ(zvt_start_trace(folder.path("trace").c_str(), ~0u, ~0u), ZVT_TRACE_STARTED);
    {
        const OpenEnvironment environment(true, [&](EnvironmentHandle& settings) { settings.keys->keyringData = ZVTBuffer(ZVTASNCBuffer(keyring)); });
    }
    EXPECT_EQ(zvt_stop_trace(), ZVT_TRACE_STOPPED);
    const std::string trace = contentOf(folder.path("trace"));
    EXPECT_NE(trace.find("RSA PRIVATE KEY"), trace.npos);
    EXPECT_NE(trace.find("trusted: no"), trace.npos);
    EXPECT_EQ(trace.find("c2VjcmV0"), trace.npos);
}

// The trace shows whether other threads could use the connection during a socket call. That helps to find races.
TEST(TraceControl, TellsWhetherTheLockIsFreeDuringSocketCalls) {
    const pki::Folder folder;
    const std::string file = folder.path("trace");
    const auto traceHello = [&](auto end, const std::function<void(EnvironmentHandle&)>& configure) {
        const OpenEnvironment environment(true, configure);
        EXPECT_EQ(end->open(environment.handle), 0);
        EXPECT_EQ(zvt_start_trace(file.c_str(), ~0u, ~0u), ZVT_TRACE_STARTED);
        EXPECT_EQ(end->handshake(), ZVT_EVENT_IO_WANT_READ);
        EXPECT_EQ(zvt_stop_trace(), ZVT_TRACE_STOPPED);
        end.reset();  // must close before its environment
        const std::string trace = contentOf(file);
        std::filesystem::remove(file);
        return trace;
    };
    for (const bool isFree : {true, false}) {
        const auto forStreams = [&](EnvironmentHandle& settings) {
            settings.useIoEventsHandshake = true;
            settings.connectionSettings.sessionProtectionIo = isFree;
        };
        const auto forDatagrams = [&](EnvironmentHandle& settings) {
            forStreams(settings);
            settings.connectionSettings.protocolMask = ProtocolMask::DTLSV12;
        };
        for (const std::string& trace :
             {traceHello(std::make_unique<MemoryEnd>(), forStreams), traceHello(std::make_unique<DatagramEnd>(), forDatagrams)}) {
            for (const char* record :
                 {"Protected IO and retain mutex modes activated within S_Read()", "Protected IO and retain mutex modes activated within S_Write()"})
                EXPECT_EQ(trace.find(record) != trace.npos, isFree) << record;
        }
    }
}

// The trace shows why a connection has failed, whatever versions are on.
TEST(TraceControl, TellsWhyAHandshakeHasFailed) {
    const pki::Folder folder;
    const std::string file = folder.path("trace");
    const std::string_view page = "HTTP/1.1 400 Bad Request\r\n\r\n", lostPeer = std::strerror(ECONNREFUSED), gonePeer = std::strerror(EPIPE);
    const auto expectTraced = [&](unsigned protocols, auto& end, const auto& fail, std::string_view reason) {
        const OpenEnvironment environment(true, [&](EnvironmentHandle& settings) {
            settings.useIoEventsHandshake = true;
            settings.connectionSettings.protocolMask = protocols;
        });
        EXPECT_EQ(end.open(environment.handle), 0);
        EXPECT_EQ(zvt_start_trace(file.c_str(), ~0u, ~0u), ZVT_TRACE_STARTED);
        fail();
        EXPECT_EQ(zvt_stop_trace(), ZVT_TRACE_STOPPED);
        EXPECT_EQ(zvt_secure_soc_close(&end.handle), 0);
        const std::string trace = contentOf(file);
        EXPECT_NE(trace.find(reason), trace.npos) << protocols << ": " << reason;
        std::filesystem::remove(file);
    };
    for (const unsigned protocols : {ProtocolMask::TLSV12, ProtocolMask::TLSV12 | ProtocolMask::TLSV13}) {
        MemoryEnd stranger, gone;
        const auto meetStranger = [&] {
            EXPECT_EQ(stranger.handshake(), ZVT_EVENT_IO_WANT_READ);
            stranger.input = page;
            EXPECT_EQ(stranger.handshake(), ZVT_ERROR_BAD_MESSAGE);
        };
        expectTraced(protocols, stranger, meetStranger, "HTTP/");
        gone.hasPeerGone = true;
        expectTraced(
            protocols, gone, [&] { EXPECT_EQ(gone.handshake(), ZVT_ERROR_IO); }, gonePeer);
    }
    DatagramEnd lost;
    lost.whenWriting = [](int) { return errno = ECONNREFUSED, -1; };
    expectTraced(
        ProtocolMask::DTLSV12, lost, [&] { EXPECT_EQ(lost.handshake(), ZVT_ERROR_IO); }, lostPeer);
}
