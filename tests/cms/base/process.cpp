/*
 * Compares the marks of a process, its thread, its child and its grandchild: the thread shares the
 * mark, the others have their own.
 */
#include "cms/base/process.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "support/process.h"

namespace {

TEST(ProcessMark, IsOneForAllThreadsAndAnotherForEachCopy) {
    const std::uint64_t own = zvt_getProcessMark();
    EXPECT_NE(own, 0u);
    std::uint64_t ofThread = 0;
    std::thread([&] { ofThread = zvt_getProcessMark(); }).join();
    EXPECT_EQ(ofThread, own);

    const auto answer = [] { return std::to_string(zvt_getProcessMark()); };
    // The child asks a child of its own, so the answer holds two marks with a space between.
    const std::string ofBoth = answerOfChild([&] { return answer() + ' ' + answerOfChild(answer); });
    const std::size_t space = ofBoth.find(' ');
    ASSERT_NE(space, std::string::npos);
    const std::set<std::string> marks{answer(), ofBoth.substr(0, space), ofBoth.substr(space + 1)};
    EXPECT_EQ(marks.size(), 3u);
    EXPECT_EQ(zvt_getProcessMark(), own);
}

}  // namespace
