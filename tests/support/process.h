#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

// How long a test waits for an expected event. This only keeps a failing test from waiting for ever, so it must be long enough for a busy machine.
constexpr int patienceSeconds = 90;
int patience();  // returns patienceSeconds, or less after a failure: a peer that always hangs must not use up the time of all tests

// A program that a test runs beside itself: `openssl s_server`, `gnutls-cli` and the like. It is stopped with the object, or as soon as a test has
// waited for it in vain. In that case, the test fails and reports what has not come.
class Process {
public:
    explicit Process(const std::vector<std::string>& arguments);
    ~Process();
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    void send(const std::string& text);  // to its standard input
    void closeInput();
    // Waits until the program has printed the text (to either output). Returns false if the program has ended without it.
    bool waitFor(const std::string& text) { return waitForCount(text, 1); }
    bool waitForCount(const std::string& text, int count);  // waits until the text has been printed so many times
    int countOf(const std::string& text);
    std::string output();
    int wait();  // waits for its end; returns the exit code, or -1 for a signal

private:
    void giveUp(const std::string& awaited);
    void readOutput(int fd);

    std::string d_command;
    int d_pid = -1, d_input = -1, d_result = -1;
    std::atomic<bool> d_isStopped = false;
    std::mutex d_mutex;
    std::condition_variable d_changed;
    std::string d_output;
    bool d_ended = false;
    std::thread d_reader;
};

int freePort();                    // reserved for a program that will listen there
int connectTo(int port);           // a connected socket; waits for the other side to listen
std::pair<int, int> socketPair();  // two connected sockets
// Ensures that no call waits on this socket for ever: it fails with EAGAIN. The sockets above already have this limit. A signal ends such a call,
// even if its handler was set with SA_RESTART; limitWaits(fd, 0) removes the limit.
void limitWaits(int fd, int seconds = patience());
bool hasProgram(const std::string& name);
std::string answerOfChild(const std::function<std::string()>& answer);  // calculated in a forked copy of this process
