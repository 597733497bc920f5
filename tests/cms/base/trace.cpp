/*
 * Writes records through the default tracer or through separate ZVTTraceFile objects, then reads
 * the files back to see what arrived. A record must pass the filter for component and level before
 * it reaches the file or the agent. The file tests force rotation with tiny size limits and
 * disturb it with lost descriptors, blocked names and a second writer. The agent tests cover calls
 * from within, exceptions and removal during a call.
 */
#include "cms/base/trace.h"

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <regex>
#include <thread>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "cms/base/agent.h"
#include "cms/base/exception.h"
#include "cms/base/tracefile.h"
#include "support/clock.h"
#include "support/tracelistener.h"

namespace {

namespace fs = std::filesystem;

ZVTTrace& tracer = *ZVTTrace::s_defaultTracePtr;

class Trace : public testing::Test {
protected:
    // The process number keeps test programs that run at the same time out of each other's folder.
    fs::path folder = fs::temp_directory_path() / ("trace-test-" + std::to_string(::getpid()));
    std::string file = (folder / "trace.txt").string();

    void SetUp() override { fs::create_directories(folder); }
    // The tracer outlives every test, so it must let go of the test's file and agents. The file is
    // closed before its folder is removed.
    void TearDown() override {
        tracer.turnOff();
        tracer.setAgent(nullptr);
        tracer.setYCAPAgent(nullptr);
        fs::remove_all(folder);
    }
    static std::string contents(const std::string& name) {
        std::ostringstream text;
        text << std::ifstream(name).rdbuf();
        return text.str();
    }
    // Lets component 0x40 through with information and failure only. Tests of rotation pass a size
    // of 100 bytes and a count of 2.
    bool start(unsigned size = 0, unsigned count = 1) {
        return tracer.turnOn(0, 0x40, ZVTTraceMask::information | ZVTTraceMask::failure, file.c_str(), size, count);
    }
};

TEST_F(Trace, aRecordReadsLikeASentence) {
    ASSERT_TRUE(start());
    EXPECT_TRUE(tracer.write("/somewhere/src/engine/alert.cpp", 12, 0x40, 1, "first\nsecond"));
    EXPECT_FALSE(tracer.write("x", 1, 0x10, 1, "other component"));
    EXPECT_FALSE(tracer.write("x", 1, 0x40, 0x10, "other level"));
    ZVTASNException("src/cms/asn1/object.cpp", 7, 82313219, "damaged").trace(0x40, tracer);
    tracer.turnOff();
    EXPECT_FALSE(tracer.write("x", 1, 0x40, 1, "too late"));
    // The path is cut after "src/", and a second line of the message is indented by four blanks,
    // so that it cannot be taken for a record of its own.
    const std::regex expected(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}Z \d+ library info engine/alert\.cpp:12 first\n    second\n)"
                              R"([^\n]* library failure cms/asn1/object\.cpp:7 ZVTASNException 82313219: damaged\n)");
    EXPECT_TRUE(std::regex_match(contents(file), expected)) << contents(file);
}

TEST_F(Trace, datesGoOnAfter2038) {
    const ClockStandIn clock;
    ASSERT_TRUE(start());
    clock.set(3'155'760'000);  // a century
    tracer.write("x.cpp", 1, 0x40, 1, "late");
    // stoi stops at the first dash, so of a date such as 2130-05-01 only the year is read.
    const int year = std::stoi(contents(file));
    EXPECT_TRUE(year > 2100 && year < 2200) << year;
}

TEST_F(Trace, theGuardWritesBothEnds) {
    ASSERT_TRUE(start());
    // start() lets neither entry nor exit records through, so the filter must be changed first.
    tracer.setFilter(0x40, ZVTTraceMask::entry | ZVTTraceMask::exit);
    try {
        const TraceFunctionGuard guard(0x40, "doWork");
        // Leaves the guard's scope by an exception, so the exit record has to come from its
        // destructor.
        throw 1;
    } catch (int) {
    }
    const std::string text = contents(file);
    EXPECT_NE(text.find(" entry "), std::string::npos) << text;
    EXPECT_NE(text.find(" exit doWork\n"), std::string::npos) << text;
}

TEST_F(Trace, theNewestFilesAreKept) {
    ASSERT_TRUE(start(100, 2));
    // With its date and place, each record is longer than 100 bytes and fills a file alone. Number
    // 5 ends in the file, number 4 in ".1", and the older ones are dropped because only 2 files
    // are kept.
    for (int i = 0; i < 6; ++i)
        tracer.write("x.cpp", 1, 0x40, 1, std::string(60, 'x') + std::to_string(i));
    EXPECT_NE(contents(file).find("x5\n"), std::string::npos);
    EXPECT_NE(contents(file + ".1").find("x4\n"), std::string::npos);
    EXPECT_FALSE(fs::exists(file + ".2"));
}

TEST_F(Trace, aFileIsKeptUntilTheNextOneIsOpen) {
    ASSERT_TRUE(start(100, 2));
    const auto write = [](const char* text) { tracer.write("x.cpp", 1, 0x40, 1, std::string(60, 'x') + text); };
    write("first");
    rlimit limit{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    const rlimit none{0, limit.rlim_max};
    // With a limit of 0, no file can be opened, but descriptors that are already open still work.
    // The records must go on into the old file, which has become ".1" by then.
    setrlimit(RLIMIT_NOFILE, &none);
    write("second");
    write("third");
    // Must come before contents(), which needs a descriptor itself.
    setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_NE(contents(file + ".1").find("third\n"), std::string::npos);
    write("fourth");
    EXPECT_NE(contents(file).find("fourth\n"), std::string::npos);
}

TEST_F(Trace, aFileThatCannotMoveIsNotEmptied) {
    ASSERT_TRUE(start(100, 2));
    // A folder that is not empty cannot be replaced by renaming a file, so the rotation fails. All
    // three records must then stay in one file, although it grows beyond its limit.
    fs::create_directories(fs::path(file + ".1") / "in the way");
    for (const char* text : {"first", "second", "third"})
        tracer.write("x.cpp", 1, 0x40, 1, std::string(60, 'x') + text);
    for (const char* text : {"first", "second", "third"})
        EXPECT_NE(contents(file).find(text), std::string::npos) << text;
    // Once the name is free, the next record makes up for the rotation.
    fs::remove_all(file + ".1");
    tracer.write("x.cpp", 1, 0x40, 1, "fourth");
    EXPECT_NE(contents(file + ".1").find("third"), std::string::npos);
}

TEST_F(Trace, processesMayShareAFile) {
    ZVTTraceFile one, other;
    ASSERT_TRUE(one.open(file.c_str(), 10, 2) && other.open(file.c_str(), 10, 2));
    // These 13 bytes exceed the limit of 10, so the next write through the same object moves the
    // file.
    one.write("the first 10\n");
    other.write("the second\n");
    one.write("moves them\n");
    // This must only open the name again. Another rotation would move "moves them" to ".1" and
    // lose the first two lines.
    other.write("and goes on\n");  // the file that it has open was moved by the other one
    EXPECT_EQ(contents(file + ".1"), "the first 10\nthe second\n");
    EXPECT_EQ(contents(file), "moves them\nand goes on\n");
    one.close();
    other.close();
}

// Daemons close all descriptors that they have inherited. The trace must not write into the file that gets its old number next.
TEST_F(Trace, aDescriptorThatWasClosedAndGivenOutAgainIsLeftAlone) {
    // The system gives out the lowest free number, so opening and closing a file tells which
    // descriptor the trace will get.
    const int next = ::open("/dev/null", O_RDONLY);
    ::close(next);
    ZVTTraceFile trace;
    ASSERT_TRUE(trace.open(file.c_str(), 0, 1));
    trace.write("first ");
    // Closes the descriptor behind the back of the trace. The next open then gets the same number
    // for another file.
    ASSERT_EQ(::close(next), 0);
    const std::string other = file + ".other";
    ASSERT_EQ(::open(other.c_str(), O_WRONLY | O_CREAT, 0600), next);
    trace.write("second");
    EXPECT_EQ(contents(file), "first second");
    EXPECT_EQ(contents(other), "");
    trace.close();
    // Succeeds only if trace.close() has left the number alone, which belongs to the other file
    // now.
    EXPECT_EQ(::close(next), 0);
}

// Daemons leave the folder in which they were started. A relative file name must still mean the same file.
TEST_F(Trace, aChangeOfFolderLosesNoFile) {
    const fs::path before = fs::current_path();
    fs::current_path(folder);
    ZVTTraceFile trace;
    ASSERT_TRUE(trace.open("trace.txt", 10, 2));
    fs::create_directories(folder / "elsewhere");
    // The second record rotates while the process is in this folder, so both names must still be
    // resolved against the folder in which the trace was opened.
    fs::current_path(folder / "elsewhere");
    trace.write("the first 10\n");
    trace.write("the second\n");
    // Goes back before TearDown removes the folder.
    fs::current_path(before);
    trace.close();
    EXPECT_EQ(contents(file + ".1"), "the first 10\n");
    EXPECT_EQ(contents(file), "the second\n");
    EXPECT_TRUE(fs::is_empty(folder / "elsewhere"));
}

TEST_F(Trace, onlyRegularFilesAreRotated) {
    // The link leads to a device. Renaming it would put a regular file in its place.
    fs::create_symlink("/dev/null", file);
    ASSERT_TRUE(start(100, 2));
    for (int i = 0; i < 6; ++i)
        tracer.write("x.cpp", 1, 0x40, 1, std::string(60, 'x'));
    EXPECT_TRUE(fs::is_symlink(file));
    EXPECT_FALSE(fs::exists(file + ".1"));
}

TEST_F(Trace, aPipeWithoutAReaderStopsNobody) {
    ASSERT_EQ(::mkfifo(file.c_str(), 0600), 0);
    // Opening a pipe for writing normally waits for a reader. Here it has to fail at once instead.
    EXPECT_FALSE(start());
    int reader = ::open(file.c_str(), O_RDONLY | O_NONBLOCK);
    ASSERT_TRUE(start());
    tracer.write("x.cpp", 1, 0x40, 1, "heard");
    char record[200]{};
    EXPECT_GT(::read(reader, record, sizeof record - 1), 0);
    EXPECT_NE(std::string(record).find("heard"), std::string::npos);
    ::close(reader);

    // A signal that was blocked and left pending would strike later, when it is unblocked.
    const auto isSignalPending = [] {
        sigset_t pending;
        sigpending(&pending);
        return sigismember(&pending, SIGPIPE) == 1;
    };
    // By default SIGPIPE ends the process, so getting past the next write is part of the test.
    const auto before = ::signal(SIGPIPE, SIG_DFL);
    tracer.write("x.cpp", 1, 0x40, 1, "unheard");
    EXPECT_FALSE(isSignalPending());
    ::signal(SIGPIPE, before);
}

TEST_F(Trace, saysWhetherItIsOn) {
    EXPECT_FALSE(tracer.turnOn(0, 0x40, 1, (folder / "missing" / "trace.txt").c_str(), 0, 1));
    EXPECT_FALSE(tracer.isOn());
    // Without a file name the trace is still on, which is enough for an agent.
    EXPECT_TRUE(tracer.turnOn(0, 0x40, 1, nullptr, 0, 0));
    ::unsetenv("ZVT_TEST_TRACE");
    EXPECT_FALSE(tracer.turnOnEnv("ZVT_TEST_TRACE", 0, 0x40, 1));
    ::setenv("ZVT_TEST_TRACE", file.c_str(), 1);
    EXPECT_TRUE(tracer.turnOnEnv("ZVT_TEST_TRACE", 0, 0x40, 1));
    ::unsetenv("ZVT_TEST_TRACE");
    EXPECT_TRUE(fs::exists(file));
}

TEST_F(Trace, anAgentHearsNothingOfItsOwn) {
    TraceListener listener;
    // This record comes from inside the agent. It must be dropped, or each call would cause the
    // next one.
    listener.also = [] { tracer.write("x", 1, 0x40, 1, "from within"); };
    tracer.setAgent(&listener);
    ASSERT_TRUE(tracer.turnOn(0, 0x40, 1, nullptr, 0, 0));
    EXPECT_TRUE(tracer.write("x", 1, 0x40, 1, "hello"));
    ASSERT_EQ(listener.heard.size(), 1U);
    EXPECT_NE(listener.heard[0].find("hello"), std::string::npos);

    listener.also = [] {
        tracer.setAgent(nullptr);  // must not wait until this call has left the agent
        throw 1;
    };
    // The agent's exception must not reach the writer, and the record still counts as written.
    EXPECT_TRUE(tracer.write("x", 1, 0x40, 1, "the last"));
    tracer.write("x", 1, 0x40, 1, "unheard");
    EXPECT_EQ(listener.heard.size(), 2U);
}

TEST_F(Trace, anAgentIsRemovedOnlyWhenNobodyIsInside) {
    std::atomic<bool> inside = false, leaving = false;
    TraceListener listener;
    listener.also = [&] {
        inside = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        leaving = true;
    };
    tracer.setAgent(&listener);
    ASSERT_TRUE(tracer.turnOn(0, 0x40, 1, nullptr, 0, 0));
    std::thread writer([] { tracer.write("x", 1, 0x40, 1, "slow"); });
    // Waits until the writer is inside the agent, so that the removal surely meets a running call.
    while (!inside)
        std::this_thread::yield();
    // Has to block until the agent's 50 milliseconds are over. Otherwise leaving would still be
    // false, and a caller could destroy the listener while it is in use.
    tracer.setAgent(nullptr);
    EXPECT_TRUE(leaving);
    writer.join();
}

TEST_F(Trace, failureReportsWorkWithoutATrace) {
    struct Reporter : ZVTInertYCAPCallBackAgent {
        int calls = 0;
        int operator()() override { return ++calls; }
    } reporter;
    tracer.setYCAPAgent(&reporter);
    tracer.writeYCAP("src/state/frame.cpp", 9, 64, 2, "Unexpected");
    EXPECT_EQ(reporter.calls, 0) << "it is still inert";
    reporter.inert = false;
    // The trace is off, hence false, but the agent is called all the same.
    EXPECT_FALSE(tracer.writeYCAP("src/state/frame.cpp", 9, 64, 2, "Unexpected"));
    EXPECT_EQ(reporter.calls, 1);
    EXPECT_EQ(tracer.getYCAPText(), "<64><2> state/frame.cpp:9 Unexpected");
    tracer.writeYCAP("x", 1, 64, 2, std::string(1000, 'y'));
    // The text is cut to 256 characters.
    EXPECT_EQ(tracer.getYCAPText().size(), 256U);
}

}  // namespace
