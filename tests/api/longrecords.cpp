// A record may be opened directly in the application's buffer. Nothing but its verified content may remain there.

#include <list>

#include "api/wire.h"
#include "state/connection.h"
#include "state/environment/records.h"
#include "state/registry.h"

namespace {

// Every suite here is an AEAD, so a record counts as genuine only after its tag has been checked
// over the whole of it. If it is decrypted in place, plaintext may reach the application's buffer
// before that check has ended.
constexpr WireKind authenticatedKinds[] = {{false, Events::off, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256"},
                                           {false, Events::handshakes, "TLS_ECDHE_ECDSA_WITH_CHACHA20_POLY1305_SHA256"},
                                           {true, Events::off, "TLS_AES_256_GCM_SHA384"},
                                           {true, Events::transfers, "TLS_CHACHA20_POLY1305_SHA256"},
                                           {true, Events::off, "TLS_AES_128_CCM_SHA256"}};

struct LongRecords : ::testing::TestWithParam<WireKind> {
    // The text consists of digits only, so a '-' in a buffer marks a byte that the library has not
    // written.
    static constexpr char unused = '-';
    Wire wire{GetParam()};
    const std::string text = makeText();
    std::string buffer;
    int count = 0;

    // Joins 0, 1, 2 and so on until there are at least 9000 bytes. The numbers up to 999 give 2890
    // bytes and 1528 numbers of four digits follow, so the text has 9002.
    static std::string makeText() {
        std::string numbers;
        for (int i = 0; numbers.size() < 9000; ++i)
            numbers += std::to_string(i);
        return numbers;
    }
    // Refills the whole buffer before the call, so nothing from an earlier call can pass for a
    // result of this one.
    int take(decltype(&zvt_secure_soc_read) call, std::size_t size) {
        buffer.assign(size, unused);
        return call(wire.server.handle, buffer.data(), static_cast<int>(size), &count);
    }
    // Relies on the count of the last call, so it means something only after a call that has
    // succeeded.
    std::string taken() const { return buffer.substr(0, static_cast<std::size_t>(count)); }
    // Zeros are accepted beside untouched bytes, because the library may wipe what it takes back.
    // The braces build a string of two characters, in which the zero is one of those searched for
    // and not a terminator.
    bool holdsNothingBehind(std::size_t from) const { return buffer.find_first_not_of(std::string{unused, '\0'}, from) == std::string::npos; }
};
INSTANTIATE_TEST_SUITE_P(Both, LongRecords, ::testing::ValuesIn(authenticatedKinds), ::testing::PrintToStringParamName());

TEST_P(LongRecords, FitExactlyOrComeInPieces) {
    // The sizes are 9102, 9002 and 9001: 100 bytes stay untouched, the record fits exactly, or its
    // last byte is left for the next read.
    for (const std::size_t size : {text.size() + 100, text.size(), text.size() - 1}) {
        ASSERT_OK(wire.client.write(text));
        ASSERT_OK(take(zvt_secure_soc_read, size));
        EXPECT_EQ(buffer, (text + std::string(100, unused)).substr(0, size));
        // The read below appends to this, so the two parts together must give the text again.
        wire.server.received = taken();
        EXPECT_EQ(wire.server.read(), GetParam().blockedRead());
        EXPECT_EQ(wire.server.received, text);
    }
}

TEST_P(LongRecords, PeekKeepsACopyOfItsOwn) {
    ASSERT_OK(wire.client.write(text));
    for (const auto call : {zvt_secure_soc_peek, zvt_secure_soc_peek, zvt_secure_soc_read}) {
        ASSERT_OK(take(call, text.size()));
        EXPECT_EQ(taken(), text);
    }
    // The peeks must not have left a second copy that would be delivered now.
    EXPECT_EQ(take(zvt_secure_soc_read, text.size()), GetParam().blockedRead());
}

TEST_P(LongRecords, AForgedOneLeavesNoPlaintext) {
    ASSERT_OK(wire.client.write(text));
    // The last byte belongs to the tag. The content itself still decrypts correctly, so only the
    // check of the tag can reject the record.
    wire.up.bytes.back() ^= 1;
    EXPECT_EQ(take(zvt_secure_soc_read, text.size()), ZVT_ERROR_BAD_MAC);
    EXPECT_TRUE(holdsNothingBehind(0));
}

TEST_P(LongRecords, PaddingIsNotDelivered) {
    constexpr int paddedLength = 12000;
    // The sender does the padding, so this is set at the client, and before it writes. Up to 12000
    // bytes, 2998 are left behind the text.
    HandleRegistry::instance().environment(wire.clientSide.handle)->records->paddingProtectMaxSize = paddedLength;
    ASSERT_OK(wire.client.write(text));
    ASSERT_OK(take(zvt_secure_soc_read, paddedLength));
    EXPECT_EQ(taken(), text);
    // In TLS 1.3 the content type stands behind the data inside the encrypted record, followed by
    // zeros as padding. The type is not zero, so it would be found here if it were left in the
    // buffer.
    EXPECT_TRUE(holdsNothingBehind(text.size()));
}

// Records arrive in pieces, between renegotiations and key updates, and each call has a new buffer. After a call has returned, the library must not
// write to its buffer any more.
TEST_P(LongRecords, GoToTheBufferOfTheCallThatCompletesThem) {
    // The longest piece starts at offset 1 at most and ends at 9000, within the 9002 bytes of the
    // text.
    constexpr std::size_t lengths[] = {1, 2047, 2048, 2049, 3072, 3073, 4096, 8999}, fence = 32;
    std::mt19937 chance(1);
    const auto pickLength = [&] { return lengths[chance() % std::size(lengths)]; };
    const bool renewsKeys = GetParam().isTLS13 || GetParam().events == Events::off;
    std::string sent, received;
    std::list<std::string> givenBack;
    for (int round = 0; round < 60; ++round) {
        // The transport must not cut short at random while the new keys are settled. The
        // randomness comes back before the reads.
        wire.up.chance.reset();
        if (renewsKeys && round % 10 == 0)
            wire.server.run(ZVT_SOC_RENEGOTIATE);
        wire.settle();
        const std::string piece = text.substr(chance() % 2, pickLength());
        ASSERT_OK(wire.client.write(piece));
        sent += piece;

        wire.up.chance.emplace(chance());
        while (received.size() < sent.size()) {
            const std::size_t size = pickLength();
            // The list keeps every buffer alive and in its place until the end, so a late write
            // can still be seen. The library is told only the size without the fence.
            std::string& own = givenBack.emplace_back(size + fence, unused);
            const bool peeks = chance() % 4 == 0;
            const int code = (peeks ? zvt_secure_soc_peek : zvt_secure_soc_read)(wire.server.handle, own.data(), static_cast<int>(size), &count);
            ASSERT_TRUE(code == ZVT_OK || isWait(code)) << code;
            // A call that has to wait owes nothing, so its whole buffer must be untouched.
            // Otherwise the bytes that follow those already received are due.
            const std::string due = sent.substr(received.size(), code == ZVT_OK ? static_cast<std::size_t>(count) : 0);
            ASSERT_EQ(own, due + std::string(size + fence - due.size(), unused));
            // A peek does not move on, so the next call owes the same bytes again.
            received += peeks ? "" : due;
            // The content has been checked. From here on, whatever else appears in this buffer was
            // written after the call had returned.
            std::ranges::fill(own, unused);
        }
    }
    for (const std::string& own : givenBack)
        EXPECT_EQ(own.find_first_not_of(unused), std::string::npos);
}

}  // namespace
