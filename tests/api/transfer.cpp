#include <cstring>

#include "api/interface.h"
#include "codec/codes.h"
#include "state/environment/keys.h"

namespace {

constexpr int untouched = 77;

struct Row {
    int engine;
    int publicCode;
    int count;
    bool kept = true;
};

// Checks both calls that read data, and the one that writes them.
void check(const OpenEnvironment& environment, const Row& row, int zeroOnWrite) {
    char buffer[8];
    for (int call = 0; call < 3; ++call) {
        OpenConnection connection(environment);
        ScriptedProtocol& protocol = connection.connect();
        protocol.receive = [&](std::uint8_t*, int size) {
            connection.get().sslHandle->recordLength = static_cast<std::uint32_t>(std::max(row.engine - size, 0));
            return std::min(row.engine, size);
        };
        protocol.send = [&](const std::uint8_t*, int) { return row.engine; };
        connection.get().sslHandle->readBuffer.resize(64);
        connection.get().sslHandle->recordData = connection.get().sslHandle->readBuffer.getValue() + 32;
        int count = untouched;
        const int code = call == 0   ? zvt_secure_soc_read(connection.handle, buffer, 8, &count)
                         : call == 1 ? zvt_secure_soc_peek(connection.handle, buffer, 8, &count)
                                     : zvt_secure_soc_write(connection.handle, buffer, 8, &count);
        EXPECT_EQ(code, row.engine == 0 && call == 2 ? zeroOnWrite : row.publicCode) << row.engine << " in call " << call;
        EXPECT_EQ(count, row.count);
        const bool isLeftToReads = call == 2 && row.publicCode == ZVT_ERROR_SOCKET_CLOSED;
        EXPECT_EQ(connection.get().sslHandle != nullptr, row.kept || isLeftToReads) << row.engine;
    }
}

}  // namespace

TEST(Transfer, OutcomesOfTheEngine) {
    OpenEnvironment environment, strict(true, [](EnvironmentHandle&settings) { settings.keys->ccEnforceRip = true; });
    const Row rows[] = {
        {5, 0, 5},
        {0, ZVT_ERROR_IO, 0},
        {Code::wouldBlock, ZVT_WOULD_BLOCK, 0},
        {Code::wantRead, ZVT_EVENT_IO_WANT_READ, 0},
        {Code::wantWrite, ZVT_EVENT_IO_WANT_WRITE, 0},
        {Code::Engine::badMac, ZVT_ERROR_BAD_MAC, 0, false},
        {Code::Engine::peerClosed, ZVT_ERROR_SOCKET_CLOSED, 0, false},
    };
    for (const Row& row : rows)
        check(environment, row, ZVT_ERROR_IO);
    check(environment, {Code::Engine::ioFailed, ZVT_ERROR_IO, 0, true}, 0);
    check(strict, {Code::Engine::ioFailed, ZVT_ERROR_IO, 0, false}, 0);
}

TEST(Transfer, WhatTheEngineThrows) {
    OpenEnvironment environment;
    struct {
        std::function<int()> engine;
        int publicCode;
        bool kept;
    } const rows[] = {
        {[]() -> int { throw ZVTSSLIOWantReadEventException(); }, ZVT_EVENT_IO_WANT_READ, true},
        {[]() -> int { throw ZVTSSLIOWantValidateEventException(); }, ZVT_EVENT_WANT_VALIDATE, true},
        {[]() -> int { throwError<ZVTSSLException>(Code::Engine::badMessage, "bad"); }, ZVT_ERROR_BAD_MESSAGE, false},
        {[]() -> int { throwError<ZVTSSLException>(ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION, "positive"); },
         ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION, false},
        {[]() -> int { throw std::bad_alloc(); }, ZVT_INSUFFICIENT_STORAGE, false},
        {[]() -> int { throw 1; }, ZVT_ERROR_UNEXPECTED_INT_EXCEPTION, false},
    };
    for (const auto& row : rows) {
        OpenConnection connection(environment);
        connection.connect().receive = [&](std::uint8_t*, int) { return row.engine(); };
        char buffer[8];
        int count = untouched;
        EXPECT_EQ(zvt_secure_soc_read(connection.handle, buffer, 8, &count), row.publicCode);
        EXPECT_EQ(count, untouched);
        EXPECT_EQ(connection.get().sslHandle != nullptr, row.kept);
    }
}

TEST(Transfer, ADroppedEngineGoesWithTheLastCallThatRunsIt) {
    OpenEnvironment environment;
    OpenConnection connection(environment);
    ScriptedProtocol& protocol = connection.connect();
    const std::weak_ptr<SSLHandle> engine = connection.get().sslHandle;
    char buffer[8];
    int count = 0;
    protocol.receive = [](std::uint8_t*, int) { return 1; };
    protocol.send = [](const std::uint8_t*, int) { return 1; };
    ASSERT_EQ(zvt_secure_soc_read(connection.handle, buffer, 1, &count), 0);
    ASSERT_EQ(zvt_secure_soc_write(connection.handle, buffer, 1, &count), 0);

    protocol.receive = [](std::uint8_t*, int) { return Code::Engine::badMac; };
    protocol.send = [&](const std::uint8_t*, int) {
        EXPECT_EQ(zvt_secure_soc_read(connection.handle, buffer, 1, &count), ZVT_ERROR_BAD_MAC);
        EXPECT_FALSE(engine.expired());
        return 1;
    };
    zvt_secure_soc_write(connection.handle, buffer, 1, &count);
    EXPECT_TRUE(engine.expired());
}

TEST(Transfer, EarlierCallsKeepNoDroppedEngine) {
    OpenEnvironment environment;
    OpenConnection connection(environment);
    ScriptedProtocol& protocol = connection.connect();
    const std::weak_ptr<SSLHandle> engine = connection.get().sslHandle;
    char byte = 0;
    int count = 0;
    protocol.send = [](const std::uint8_t*, int) { return 1; };
    protocol.receive = [](std::uint8_t*, int) { return Code::Engine::badMac; };
    ASSERT_EQ(zvt_secure_soc_write(connection.handle, &byte, 1, &count), 0);
    ASSERT_EQ(zvt_secure_soc_read(connection.handle, &byte, 1, &count), ZVT_ERROR_BAD_MAC);
    EXPECT_TRUE(engine.expired());
}

TEST(Transfer, ArgumentsAreTestedInOrder) {
    OpenEnvironment environment;
    OpenConnection connection(environment);
    char buffer[8];
    int count = 0;
    EXPECT_EQ(zvt_secure_soc_read(connection.handle, buffer, -1, nullptr), ZVT_INVALID_BUFFER_SIZE);
    EXPECT_EQ(zvt_secure_soc_read(connection.handle, buffer, 8, nullptr), ZVT_INVALID_PARAMETER);
    EXPECT_EQ(zvt_secure_soc_peek(connection.handle, buffer, 0, &count), ZVT_INVALID_BUFFER_SIZE);
    EXPECT_EQ(zvt_secure_soc_read(connection.handle, buffer, 8, &count), ZVT_INVALID_STATE);
    EXPECT_EQ(zvt_secure_soc_write(connection.handle, nullptr, 8, &count), ZVT_INVALID_PARAMETER);

    ScriptedProtocol& protocol = connection.connect();
    connection.get().sslHandle->closedForSending = true;
    protocol.send = [](const std::uint8_t*, int) { return 0; };
    EXPECT_EQ(zvt_secure_soc_write(connection.handle, buffer, 1, &count), ZVT_ERROR_SSL_CLOSED);
    EXPECT_EQ(zvt_secure_soc_write(connection.handle, nullptr, 0, &count), 0);  // would finish an earlier write, so it is allowed
}

TEST(Transfer, PeekLeavesTheData) {
    OpenEnvironment environment;
    OpenConnection connection(environment);
    ScriptedProtocol& protocol = connection.connect();
    SSLHandle& engine = *connection.get().sslHandle;
    engine.state = 4;
    engine.recordHeader[0] = 23;
    // Does what a real protocol does: it opens a record in the engine's buffer, and moves the pointer past the bytes that it delivers.
    protocol.receive = [&](std::uint8_t* buffer, int size) {
        if (engine.recordLength == 0) {
            engine.readBuffer.assign(4, "data");
            engine.recordData = engine.readBuffer.getValue();
            engine.recordLength = 4;
        }
        const auto taken = std::min(engine.recordLength, static_cast<std::uint32_t>(size));
        std::memcpy(buffer, engine.recordData, taken);
        engine.recordData += taken;
        engine.recordLength -= taken;
        return static_cast<int>(taken);
    };
    char buffer[10] = {};
    int count = 0;
    EXPECT_EQ(zvt_secure_soc_read(connection.handle, nullptr, 0, &count), 0);
    EXPECT_EQ(count, 0);
    for (int size : {10, 3, 10}) {
        std::memset(buffer, 0, sizeof buffer);
        EXPECT_EQ(zvt_secure_soc_peek(connection.handle, buffer, size, &count), 0);
        EXPECT_EQ(std::string_view(buffer), std::string_view("data").substr(0, size));
        EXPECT_EQ(count, std::min(size, 4));
    }
    EXPECT_EQ(zvt_secure_soc_peek(connection.handle, nullptr, 0, &count), 0);
    EXPECT_EQ(count, 4);
    EXPECT_EQ(zvt_secure_soc_read(connection.handle, buffer, 10, &count), 0);
    EXPECT_EQ(count, 4);
    EXPECT_EQ(engine.recordLength, 0u);

    engine.version = {2, 0};
    EXPECT_EQ(zvt_secure_soc_peek(connection.handle, buffer, 10, &count), ZVT_INVALID_PARAMETER);
    EXPECT_NE(connection.get().sslHandle, nullptr);
}
