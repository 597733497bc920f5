#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

// How long a test waits for what must come. It only keeps a failing test from waiting for ever, so a busy machine has to fit in.
constexpr int patienceSeconds = 90;

// A program that a test starts beside itself: `openssl s_server`, `gnutls-cli` and the like. It is stopped with the object.
class Process {
public:
    explicit Process(const std::vector<std::string>& arguments);
    ~Process();
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    void send(const std::string& text);  // to its standard input
    void closeInput();
    // Waits until the text stands in what the program has printed (both outputs). Answers false after `seconds`, or when it ended without.
    bool waitFor(const std::string& text, int seconds = patienceSeconds);
    bool waitForCount(const std::string& text, int count);  // the same, until it stands there so many times
    int countOf(const std::string& text);
    std::string output();
    int wait();  // for its end; the exit code, or -1 for a signal

private:
    bool waitUntil(const std::function<bool()>& isThere, int seconds);

    int d_pid = -1, d_input = -1, d_result = -1;
    std::mutex d_mutex;
    std::condition_variable d_changed;
    std::string d_output;
    bool d_ended = false;
    std::thread d_reader;
};

int freePort();                    // kept free for a program that is about to listen there
int connectTo(int port);           // a connected socket; waits for the other side to listen
std::pair<int, int> socketPair();  // two connected sockets
bool hasProgram(const std::string& name);
std::string answerOfChild(const std::function<std::string()>& answer);  // a forked copy of this process gives it
