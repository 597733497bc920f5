#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <set>

#include "cms/crypto/utility.h"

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
    constexpr unsigned length = 16;
    for (int round = 0; round < 2; ++round) {  // in one of them at least, drawn bytes are waiting
        ZVTKRYUtility::generatePublicRandomData(length);
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        const pid_t child = fork();
        ASSERT_GE(child, 0);
        const ZVTBuffer own = ZVTKRYUtility::generatePublicRandomData(length);
        if (child == 0)
            _exit(write(ends[1], own.getValue(), length) == length ? 0 : 1);
        close(ends[1]);
        unsigned char childs[length];
        EXPECT_EQ(read(ends[0], childs, length), ssize_t{length});
        close(ends[0]);
        waitpid(child, nullptr, 0);
        EXPECT_NE(own.compare({childs, length}), 0);
    }
}

}  // namespace
