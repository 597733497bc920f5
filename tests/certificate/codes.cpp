/*
 * Checks three helpers of the certificate code: the translation of exception numbers into error
 * codes, the random generator and the Base64 encoder. The tests are independent of each other and
 * share no state.
 */
#include <gtest/gtest.h>

#include "certificate/random.h"
#include "state/frame.h"
#include "support/bytes.h"

namespace {

TEST(ExceptionCodes, MapTheNumbersThatCallersMeet) {
    // Numbers without a code of their own give -99. Neighbours are listed to pin the borders:
    // 571016 gives -29, while 571017 already gives -99.
    const struct {
        int number, code;
    } cases[] = {
        // codes of the library itself
        {-25, -25},
        {-10010, -10010},
        {-10019, -99},
        {-10031, -99},
        {-212, -99},
        {-29, -99},
        {9, -36},
        {414, 414},
        {442, 442},
        {5, 5},
        {0, -99},
        {200000, -99},
        // both ends of ranges, and their neighbours
        {571001, -20},
        {571003, -99},
        {571004, -13},
        {571016, -29},
        {571017, -99},
        {572007, -36},
        {574001, -202},
        {574016, -204},
        {574018, -99},
        {574019, -203},
        {575001, -99},
        {575009, -99},
        {575010, -35},
        {575018, -25},
        {575019, -35},
        {575026, -35},
        {575044, -34},
        {575061, -35},
        {575072, -35},
        {575073, -99},
        {576002, -38},
        {576009, -228},
        {577003, 429},
        {577007, 440},
        {577008, 431},
        {577014, 432},
        {82313216, -99},
        {82313217, -37},
        {82313236, -37},
        {82313237, -99},
        {82313250, -204},
    };
    for (const auto& row : cases)
        EXPECT_EQ(cms_exceptionToError(ZVTException(__FILE__, __LINE__, row.number, {})), row.code) << row.number;
}

TEST(ProtectedRandomBytes, FillTheArrayOrLeaveIt) {
    std::array<unsigned char, 64> bytes{}, zeros{};
    EXPECT_EQ(RNG_ProtectedGenRanBytes(nullptr, bytes.data(), 32), 0);
    EXPECT_NE(bytes, zeros);
    // Only 32 of the 64 bytes were asked for, so the second half must still be zero.
    EXPECT_TRUE(std::equal(bytes.begin() + 32, bytes.end(), zeros.begin()));
    // Even without an array the result is 0.
    EXPECT_EQ(RNG_ProtectedGenRanBytes(nullptr, nullptr, 32), 0);
}

TEST(Base64, PadsItsLastGroup) {
    ZVTBuffer encoded;
    EXPECT_EQ(cms_encodeData_BASE64(text("any carnal pleas"), encoded), 0);
    // The text has 16 bytes, which is five groups of three and one byte left over. That byte needs
    // two padding characters.
    EXPECT_EQ(ZVTString(ZVTASNCBuffer(encoded)), "YW55IGNhcm5hbCBwbGVhcw==");
}

}  // namespace
