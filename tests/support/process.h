#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

// How long a test waits for what must come. It only keeps a failing test from waiting for ever, so a busy machine has to fit in.
constexpr int patienceSeconds = 90;
int patience();  // the same in seconds, and less once a test has failed: a peer that hangs everywhere must not use up the time of the others

// A program that a test starts beside itself: `openssl s_server`, `gnutls-cli` and the like. It is stopped with the object, or as soon as a test has
// waited for it in vain. That fails the test and says what has not come.
class Process {
public:
    explicit Process(const std::vector<std::string>& arguments);
    ~Process();
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    void send(const std::string& text);  // to its standard input
    void closeInput();
    // Waits until the text stands in what the program has printed (both outputs). Answers false when it ended without.
    bool waitFor(const std::string& text) { return waitForCount(text, 1); }
    bool waitForCount(const std::string& text, int count);  // the same, until it stands there so many times
    int countOf(const std::string& text);
    std::string output();
    int wait();  // for its end; the exit code, or -1 for a signal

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

int freePort();                    // kept free for a program that is about to listen there
int connectTo(int port);           // a connected socket; waits for the other side to listen
std::pair<int, int> socketPair();  // two connected sockets
// No call waits on this socket for ever: it fails with EAGAIN. The sockets above are made so. A signal ends such a call, whatever its handler asks
// for; limitWaits(fd, 0) takes the limit away.
void limitWaits(int fd, int seconds = patience());
bool hasProgram(const std::string& name);
std::string answerOfChild(const std::function<std::string()>& answer);  // a forked copy of this process gives it
