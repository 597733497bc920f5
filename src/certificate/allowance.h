#pragma once

#include "cms/trust/allowance.h"
#include "state/connection.h"

// The allowance for judging a chain on behalf of a connection. Its requests end when the connection or the environment is closed.
class ConnectionAllowance : public ZVTAllowance {
public:
    explicit ConnectionAllowance(const SecureSocHandle& connection, unsigned places = mostPlaces);

private:
    struct Relay {
        std::stop_source& stop;
        void operator()() const noexcept { stop.request_stop(); }
    };
    std::stop_callback<Relay> d_onClose, d_onEnvironmentClose;
};

// The allowance of a thread that holds the connection's lock. The lock is released during the requests, so that other threads can query the
// connection, and close it. Without session protection, the lock is kept, see ConnectionLockFreed.
class LockedAllowance : public ConnectionAllowance {
public:
    explicit LockedAllowance(SecureSocHandle& connection) : ConnectionAllowance(connection), d_connection(connection) {}
    void run(const std::function<void()>& questions) override;

private:
    SecureSocHandle& d_connection;
};
