// A long record is opened straight into the application's buffer. Nothing but its verified content may stay there.

#include "api/wire.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/registry.h"

namespace {

constexpr WireKind olderWithGCM{false, Events::off, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256"};

struct LongRecords : ::testing::TestWithParam<WireKind> {
    static constexpr char unused = '-';
    Wire wire{GetParam()};
    const std::string text = makeText();
    std::string buffer;
    int count = 0;

    static std::string makeText() {
        std::string numbers;
        for (int i = 0; numbers.size() < 9000; ++i)
            numbers += std::to_string(i);
        return numbers;
    }
    int take(decltype(&zvt_secure_soc_read) call, std::size_t size) {
        buffer.assign(size, unused);
        return call(wire.server.handle, buffer.data(), static_cast<int>(size), &count);
    }
    std::string taken() const { return buffer.substr(0, static_cast<std::size_t>(count)); }
    bool holdsNothingBehind(std::size_t from) const { return buffer.find_first_not_of(std::string{unused, '\0'}, from) == std::string::npos; }
};
INSTANTIATE_TEST_SUITE_P(Both, LongRecords, ::testing::Values(olderWithGCM, tls13Kinds[0]), ::testing::PrintToStringParamName());

TEST_P(LongRecords, FitExactlyOrComeInPieces) {
    for (const std::size_t size : {text.size() + 100, text.size(), text.size() - 1}) {
        ASSERT_OK(wire.client.write(text));
        ASSERT_OK(take(zvt_secure_soc_read, size));
        EXPECT_EQ(buffer, (text + std::string(100, unused)).substr(0, size));
        wire.server.received = taken();
        EXPECT_EQ(wire.server.read(), ZVT_WOULD_BLOCK);
        EXPECT_EQ(wire.server.received, text);
    }
}

TEST_P(LongRecords, PeekKeepsACopyOfItsOwn) {
    ASSERT_OK(wire.client.write(text));
    for (const auto call : {zvt_secure_soc_peek, zvt_secure_soc_peek, zvt_secure_soc_read}) {
        ASSERT_OK(take(call, text.size()));
        EXPECT_EQ(taken(), text);
    }
    EXPECT_EQ(take(zvt_secure_soc_read, text.size()), ZVT_WOULD_BLOCK);
}

TEST_P(LongRecords, AForgedOneLeavesNoPlaintext) {
    ASSERT_OK(wire.client.write(text));
    wire.up.bytes.back() ^= 1;
    EXPECT_EQ(take(zvt_secure_soc_read, text.size()), ZVT_ERROR_BAD_MAC);
    EXPECT_TRUE(holdsNothingBehind(0));
}

TEST_P(LongRecords, PaddingIsNotDelivered) {
    constexpr int paddedLength = 12000;
    HandleRegistry::instance().environment(wire.clientSide.handle)->paddingProtectMaxSize = paddedLength;
    ASSERT_OK(wire.client.write(text));
    ASSERT_OK(take(zvt_secure_soc_read, paddedLength));
    EXPECT_EQ(taken(), text);
    EXPECT_TRUE(holdsNothingBehind(text.size()));
}

}  // namespace
