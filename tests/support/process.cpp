#include "support/process.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <stdexcept>

using namespace std::chrono_literals;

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

bool Process::waitFor(const std::string& text, int seconds) {
    std::unique_lock lock(d_mutex);
    const auto found = [&] { return d_output.find(text) != std::string::npos; };
    d_changed.wait_for(lock, std::chrono::seconds(seconds), [&] { return found() || d_ended; });
    return found();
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
    close(fd);
    return ntohs(address.sin_port);
}

int connectTo(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    for (int attempt = 0; attempt < 400; ++attempt) {
        const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0)
            return fd;
        close(fd);
        std::this_thread::sleep_for(25ms);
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
