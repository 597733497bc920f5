#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "support/process.h"

// An HTTP server on loopback that does what a test tells it, right or wrong. Each request runs on its own thread.
class WebServer {
public:
    struct Request {
        int fd;
        std::string method, target, head, body;

        bool send(const std::string& bytes) const;  // false: the client has closed
        void answer(const std::string& content, const std::string& status = "200 OK", const std::string& moreLines = "") const;
        bool waitForClose(int milliseconds = patience() * 1000) const;
        // Sends `start`, and then `again` until the client closes. Fails the test if the client never does.
        void sendUntilClosed(const std::string& start, const std::string& again, int pauseMilliseconds = 0) const;
    };
    using Handler = std::function<void(const Request&)>;

    explicit WebServer(Handler handler = {});
    ~WebServer();

    void setHandler(Handler handler);
    void serve(const std::string& content);  // for all requests
    int port() const { return d_port; }
    std::string url(const std::string& path = "/") const { return "http://127.0.0.1:" + std::to_string(d_port) + path; }
    std::vector<Request> takeRequests();  // those since the last call

private:
    int d_fd, d_port;
    std::mutex d_mutex;
    Handler d_handler;
    std::vector<Request> d_requests;
    std::thread d_acceptor;

    void handle(int fd);
};
