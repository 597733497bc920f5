/*
 * Borrows tools from a ZVTShelf and checks reuse, limited storage and exclusive loans, with
 * Tool::alive counting the objects that exist.
 */
#include "cms/base/shelf.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

struct Tool {
    static inline std::atomic<int> alive;
    int borrowers = 0;

    Tool() { ++alive; }
    ~Tool() { --alive; }
};

std::unique_ptr<Tool> makeTool() {
    return std::make_unique<Tool>();
}

TEST(Shelf, LendsWhatCameBackAndFreesWhatItHasNoRoomFor) {
    static ZVTShelf<Tool> shelf;
    const int before = Tool::alive;
    // The loan ends with this statement, so the tool is back before the next borrow. A new tool
    // would show 0 instead of 7.
    shelf.borrow(makeTool)->borrowers = 7;
    EXPECT_EQ(shelf.borrow(makeTool)->borrowers, 7);

    constexpr int crowd = 200;
    std::vector<ZVTShelf<Tool>::Loan> loans;
    for (int i = 0; i < crowd; ++i)
        loans.push_back(shelf.borrow(makeTool));
    EXPECT_EQ(Tool::alive - before, crowd);
    loans.clear();
    EXPECT_LT(Tool::alive - before, crowd / 2);
}

TEST(Shelf, LendsNothingTwiceAtOnce) {
    static ZVTShelf<Tool> shelf;
    std::atomic<int> shared = 0;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([&] {
                for (int round = 0; round < 2000; ++round) {
                    const auto tool = shelf.borrow(makeTool);
                    ++tool->borrowers;
                    std::this_thread::yield();
                    // A tool lent to two threads can still count the other borrower here, which
                    // adds 1 to shared.
                    shared += --tool->borrowers != 0;
                }
            });
        }
    }
    EXPECT_EQ(shared, 0);
}

}  // namespace
