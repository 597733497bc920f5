#include <gtest/gtest.h>

#include <set>

#include "cms/crypto/utility.h"
#include "support/process.h"

namespace {

TEST(PublicRandom, NoBytesComeTwice) {
    constexpr unsigned window = 8;
    std::set<std::string> seen;
    for (const unsigned count : {0U, 32U, 4U, 1000U, 16U, 1024U, 1025U, 33U, 500U, 500U, 24U, 8U, 4096U}) {
        const ZVTBuffer bytes = ZVTKRYUtility::generatePublicRandomData(count);
        ASSERT_EQ(bytes.getLength(), count);
        for (unsigned at = 0; at + window <= count; ++at)
            ASSERT_TRUE(seen.emplace(bytes.getValue() + at, bytes.getValue() + at + window).second) << count;
    }
}

TEST(PublicRandom, AChildDoesNotRepeatItsParent) {
    const auto draw = [] { return ZVTString(ZVTASNCBuffer(ZVTKRYUtility::generatePublicRandomData(16))); };
    for (int round = 0; round < 2; ++round) {  // in one of them at least, drawn bytes are waiting
        draw();
        const std::string childs = answerOfChild(draw);
        EXPECT_EQ(childs.size(), 16u);
        EXPECT_NE(draw(), childs);
    }
}

}  // namespace
