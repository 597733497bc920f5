#pragma once

#include "cms/trust/allowance.h"
#include "state/connection.h"

// The allowance of a judgement for a connection. Its questions end with the connection, or with the environment.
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

// The same for a thread that holds the connection's lock. It is free during the questions, so that others can ask the connection something, and close
// it.
class LockedAllowance : public ConnectionAllowance {
public:
    explicit LockedAllowance(SecureSocHandle& connection) : ConnectionAllowance(connection), d_connection(connection) {}
    void run(const std::function<void()>& questions) override;

private:
    SecureSocHandle& d_connection;
};
