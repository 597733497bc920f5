#include "support/process.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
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

// The peers do what their arguments say, whatever the policy of this machine is.
const bool withoutSystemPolicy = setenv("OPENSSL_CONF", "/dev/null", 1) == 0 && setenv("GNUTLS_SYSTEM_PRIORITY_FILE", "/dev/null", 1) == 0;

int occurrences(const std::string& output, const std::string& text) {
    int count = 0;
    for (std::size_t at = output.find(text); at != std::string::npos; at = output.find(text, at + 1))
        ++count;
    return count;
}

// While a socket is bound to a port, the kernel gives that port to nobody who asks for any. The latest of these sockets stay open.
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

Process::Process(const std::vector<std::string>& arguments) {
    int input[2], output[2];
    if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0)
        throw std::runtime_error("no pipe");
    std::vector<char*> argv;
    for (const std::string& argument : arguments)
        argv.push_back(const_cast<char*>(argument.c_str()));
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
    signal(SIGPIPE, SIG_IGN);
    d_reader = std::thread([this, fd = output[0]] {
        char buffer[4096];
        for (;;) {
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
    });
}

Process::~Process() {
    closeInput();
    if (d_pid > 0) {
        kill(d_pid, SIGKILL);
        waitpid(d_pid, nullptr, 0);
    }
    d_reader.join();
}

void Process::send(const std::string& text) {
    if (write(d_input, text.data(), text.size()) != static_cast<ssize_t>(text.size()))
        throw std::runtime_error("the program does not read");
}

void Process::closeInput() {
    if (d_input >= 0)
        close(d_input);
    d_input = -1;
}

bool Process::waitUntil(const std::function<bool()>& isThere, int seconds) {
    std::unique_lock lock(d_mutex);
    d_changed.wait_for(lock, std::chrono::seconds(seconds), [&] { return isThere() || d_ended; });
    return isThere();
}

bool Process::waitFor(const std::string& text, int seconds) {
    return waitUntil([&] { return d_output.find(text) != std::string::npos; }, seconds);
}

bool Process::waitForCount(const std::string& text, int count) {
    return waitUntil([&] { return occurrences(d_output, text) >= count; }, patienceSeconds);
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
        waitpid(d_pid, &status, 0);
        d_pid = -1;
        d_result = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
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
    const int shared = 1;  // with the program that asks for this very port
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &shared, sizeof shared);
    keepReserved(fd);
    return ntohs(address.sin_port);
}

int connectTo(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    for (auto waited = 0ms; waited < std::chrono::seconds(patienceSeconds); waited += 5ms) {
        const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0)
            return fd;
        close(fd);
        std::this_thread::sleep_for(5ms);
    }
    throw std::runtime_error("nobody listens at port " + std::to_string(port));
}

std::pair<int, int> socketPair() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw std::runtime_error("no socket pair");
    return {ends[0], ends[1]};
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
