#include "support/process.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <deque>
#include <stdexcept>

using namespace std::chrono_literals;

namespace {

using Clock = std::chrono::steady_clock;
constexpr auto lookAgain = 5ms;  // the pause between two checks of what cannot be waited for

// The peers must follow their arguments, whatever the policy of this machine is.
const bool withoutSystemPolicy = setenv("OPENSSL_CONF", "/dev/null", 1) == 0 && setenv("GNUTLS_SYSTEM_PRIORITY_FILE", "/dev/null", 1) == 0;

int occurrences(const std::string& output, const std::string& text) {
    int count = 0;
    for (std::size_t at = output.find(text); at != std::string::npos; at = output.find(text, at + 1))
        ++count;
    return count;
}

// While a socket is bound to a port, the kernel does not give this port to a program that asks for any port. The latest of these sockets stay open.
void keepReserved(int fd) {
    constexpr std::size_t kept = 16;
    static std::mutex mutex;
    static std::deque<int> reserved;
    const std::scoped_lock lock(mutex);
    reserved.push_back(fd);
    if (reserved.size() > kept) {
        close(reserved.front());
        reserved.pop_front();
    }
}

}  // namespace

int patience() {
    constexpr int afterFailure = 20;
    return ::testing::UnitTest::GetInstance()->Failed() ? afterFailure : patienceSeconds;
}

Process::Process(const std::vector<std::string>& arguments) {
    int input[2], output[2];
    if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0)
        throw std::runtime_error("no pipe");
    std::vector<char*> argv;
    for (const std::string& argument : arguments) {
        argv.push_back(const_cast<char*>(argument.c_str()));
        d_command += (d_command.empty() ? "" : " ") + argument;
    }
    argv.push_back(nullptr);
    d_pid = fork();
    if (d_pid == 0) {
        dup2(input[0], 0);
        dup2(output[1], 1);
        dup2(output[1], 2);
        signal(SIGPIPE, SIG_DFL);
        execvp(argv[0], argv.data());
        _exit(127);
    }
    close(input[0]);
    close(output[1]);
    d_input = input[1];
    fcntl(d_input, F_SETFL, O_NONBLOCK);
    signal(SIGPIPE, SIG_IGN);
    d_reader = std::thread([this, fd = output[0]] { readOutput(fd); });
}

Process::~Process() {
    closeInput();
    if (d_pid > 0) {
        kill(d_pid, SIGKILL);
        waitpid(d_pid, nullptr, 0);
    }
    d_isStopped = true;
    d_reader.join();
}

// Ends with the output, or with the object, because a program started by this one may keep the output open.
void Process::readOutput(int fd) {
    pollfd ready{fd, POLLIN, 0};
    while (!d_isStopped) {
        constexpr int lookUp = 100;  // ms
        if (poll(&ready, 1, lookUp) == 0)
            continue;
        char buffer[4096];
        const ssize_t count = read(fd, buffer, sizeof buffer);
        const std::scoped_lock lock(d_mutex);
        if (count > 0)
            d_output.append(buffer, static_cast<std::size_t>(count));
        else
            d_ended = true;
        d_changed.notify_all();
        if (count <= 0)
            break;
    }
    close(fd);
}

// Stops the program, so that everything else that the test expects of it fails at once.
void Process::giveUp(const std::string& awaited) {
    ADD_FAILURE() << "waited in vain for " << awaited << " of: " << d_command << "\nIt has printed: " << output();
    if (d_pid > 0)
        kill(d_pid, SIGKILL);
}

void Process::send(const std::string& text) {
    for (std::size_t done = 0; done < text.size();) {
        pollfd ready{d_input, POLLOUT, 0};
        const bool isReading = poll(&ready, 1, patience() * 1000) > 0;
        const ssize_t count = isReading ? write(d_input, text.data() + done, text.size() - done) : -1;
        if (count < 0)
            throw std::runtime_error("does not read what it is sent: " + d_command);
        done += static_cast<std::size_t>(count);
    }
}

void Process::closeInput() {
    if (d_input >= 0)
        close(d_input);
    d_input = -1;
}

bool Process::waitForCount(const std::string& text, int count) {
    std::unique_lock lock(d_mutex);
    const auto isThere = [&] { return occurrences(d_output, text) >= count; };
    const bool isDecided = d_changed.wait_for(lock, std::chrono::seconds(patience()), [&] { return isThere() || d_ended; });
    const bool found = isThere();
    lock.unlock();
    if (!isDecided)
        giveUp("the text '" + text + "'");
    return found;
}

int Process::countOf(const std::string& text) {
    return occurrences(output(), text);
}

std::string Process::output() {
    const std::scoped_lock lock(d_mutex);
    return d_output;
}

int Process::wait() {
    if (d_pid > 0) {
        int status = 0;
        const auto deadline = Clock::now() + std::chrono::seconds(patience());
        while (waitpid(d_pid, &status, WNOHANG) == 0) {
            if (Clock::now() > deadline) {
                giveUp("the end");
                waitpid(d_pid, &status, 0);
                break;
            }
            std::this_thread::sleep_for(lookAgain);
        }
        d_pid = -1;
        d_result = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
        std::unique_lock lock(d_mutex);
        d_changed.wait_for(lock, 5s, [this] { return d_ended; });  // its last output may still be on the way
    }
    return d_result;
}

int freePort() {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    bind(fd, reinterpret_cast<sockaddr*>(&address), length);
    getsockname(fd, reinterpret_cast<sockaddr*>(&address), &length);
    const int shared = 1;  // shared with the program that asks for this port
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &shared, sizeof shared);
    keepReserved(fd);
    return ntohs(address.sin_port);
}

int connectTo(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    const auto deadline = Clock::now() + std::chrono::seconds(patience());
    while (Clock::now() < deadline) {
        const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        limitWaits(fd);
        if (connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0)
            return fd;
        close(fd);
        std::this_thread::sleep_for(lookAgain);
    }
    throw std::runtime_error("nobody listens at port " + std::to_string(port));
}

std::pair<int, int> socketPair() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw std::runtime_error("no socket pair");
    for (const int end : ends)
        limitWaits(end);
    return {ends[0], ends[1]};
}

void limitWaits(int fd, int seconds) {
    const timeval limit{seconds, 0};
    for (const int direction : {SO_RCVTIMEO, SO_SNDTIMEO})
        EXPECT_EQ(setsockopt(fd, SOL_SOCKET, direction, &limit, sizeof limit), 0);
}

bool hasProgram(const std::string& name) {
    return std::system(("command -v " + name + " >/dev/null 2>&1").c_str()) == 0;
}

std::string answerOfChild(const std::function<std::string()>& answer) {
    int ends[2];
    if (pipe(ends) != 0)
        throw std::runtime_error("no pipe");
    const pid_t child = fork();
    if (child == 0) {
        alarm(patienceSeconds);  // limits the child's life
        const std::string text = answer();
        _exit(write(ends[1], text.data(), text.size()) == static_cast<ssize_t>(text.size()) ? 0 : 1);
    }
    close(ends[1]);
    std::string text;
    char buffer[4096];
    for (ssize_t count; (count = read(ends[0], buffer, sizeof buffer)) > 0;)
        text.append(buffer, static_cast<std::size_t>(count));
    close(ends[0]);
    waitpid(child, nullptr, 0);
    return text;
}
