/*
 * Listens on a loopback port and accepts connections on one thread, which starts a worker for
 * each. A worker reads a single request, records it, runs the current handler and closes the
 * connection. The mutex guards the handler and the recorded requests, which tests and workers
 * share. The destructor stops the accepting first and returns only when the workers have finished.
 */
#include "peers/revocation/webserver.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <stdexcept>
#include <utility>

bool WebServer::Request::send(const std::string& bytes) const {
    // `MSG_NOSIGNAL` turns a closed connection into a plain error instead of a SIGPIPE that would
    // end the test program. A partly sent text counts as failure too.
    return ::send(fd, bytes.data(), bytes.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(bytes.size());
}

void WebServer::Request::answer(const std::string& content, const std::string& status, const std::string& moreLines) const {
    send("HTTP/1.1 " + status + "\r\nConnection: close\r\n" + moreLines + "Content-Length: " + std::to_string(content.size()) + "\r\n\r\n" + content);
}

bool WebServer::Request::waitForClose(int milliseconds) const {
    // `POLLRDHUP` reports that the client has closed its sending side. Unread data alone does not
    // end the wait.
    pollfd closed{fd, POLLRDHUP, 0};
    return poll(&closed, 1, milliseconds) != 0;
}

void WebServer::Request::sendUntilClosed(const std::string& start, const std::string& again, int pauseMilliseconds) const {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(patience());
    for (bool isOpen = send(start); isOpen && !waitForClose(pauseMilliseconds); isOpen = send(again)) {
        if (std::chrono::steady_clock::now() > deadline) {
            ADD_FAILURE() << "the client does not give up";
            return;
        }
    }
}

WebServer::WebServer(Handler handler) : d_fd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), d_handler(std::move(handler)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    // The port is still 0 here, so the system picks a free one, and `getsockname` writes it back
    // into `address`.
    if (bind(d_fd, any, length) != 0 || listen(d_fd, SOMAXCONN) != 0 || getsockname(d_fd, any, &length) != 0)
        throw std::runtime_error("no port for a web server");
    d_port = ntohs(address.sin_port);
    d_acceptor = std::thread([this] {
        // The vector joins its threads when the acceptor's function ends, so joining the acceptor
        // also waits for the handlers.
        std::vector<std::jthread> workers;
        for (int fd; (fd = accept4(d_fd, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
            workers.emplace_back([this, fd] {
                handle(fd);
                close(fd);
            });
        }
    });
}

WebServer::~WebServer() {
    // Makes the blocked `accept4` fail, which ends the loop. The descriptor is closed only after
    // the join, so its number cannot be reused while the acceptor still uses it.
    shutdown(d_fd, SHUT_RDWR);
    d_acceptor.join();
    close(d_fd);
}

void WebServer::setHandler(Handler handler) {
    const std::lock_guard lock(d_mutex);
    d_handler = std::move(handler);
}

void WebServer::serve(const std::string& content) {
    setHandler([content](const Request& request) { request.answer(content); });
}

std::vector<WebServer::Request> WebServer::takeRequests() {
    const std::lock_guard lock(d_mutex);
    return std::exchange(d_requests, {});
}

void WebServer::handle(int fd) {
    limitWaits(fd);
    Request request{fd, {}, {}, {}, {}};
    // Reads byte by byte so that nothing of the body is taken along with the head.
    for (char c; !request.head.ends_with("\r\n\r\n"); request.head += c) {
        if (read(fd, &c, 1) != 1)
            return;
    }
    const std::size_t gap = request.head.find(' ');
    request.method = request.head.substr(0, gap);
    // For "GET /a HTTP/1.1" the spaces are at 3 and 6, so the target starts at 4 and has 6 - 3 - 1
    // = 2 characters.
    request.target = request.head.substr(gap + 1, request.head.find(' ', gap + 1) - gap - 1);
    const std::string lengthLine = "Content-Length: ";
    if (const std::size_t at = request.head.find(lengthLine); at != std::string::npos) {
        request.body.resize(std::stoul(request.head.substr(at + lengthLine.size())));
        recv(fd, request.body.data(), request.body.size(), MSG_WAITALL);
    }
    std::unique_lock lock(d_mutex);
    // Recorded before the handler runs, so a test that has its answer also finds the request in
    // `takeRequests`.
    d_requests.push_back(request);
    // The handler runs on a copy and without the lock, so it may take long or call `setHandler`
    // itself.
    const Handler handler = d_handler;
    lock.unlock();
    if (handler)
        handler(request);
}
