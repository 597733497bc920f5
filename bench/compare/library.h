#pragma once

#include <memory>
#include <string>
#include <vector>

#include "support/pki.h"
#include "wire.h"

// DTLS, with a cookie exchange, uses the same wire: all waiting bytes are read as one datagram.
enum class Version { TLS12, TLS13, DTLS12 };
constexpr int pathMtu = 1400;

// The last two are only for this library, and include a HelloRetryRequest.
enum class Exchange { direct, retried, postQuantum };

// Which side shows another certificate in each handshake. In all other tasks, clients show none.
enum class Strangers { none, servers, clients };

// The task for both libraries, with settings as equal as they allow: one suite, the same group, no server name, the extended master secret in
// TLS 1.2, and a client that checks the server's chain. The server sends its own certificate, not the root.
struct Task {
    Version version;
    pki::KeyKind key;
    std::string suite;     // as the standard writes it: TLS_AES_128_GCM_SHA256
    bool resumes = false;  // every handshake except the first resumes the session before it: by session ID in TLS 1.2, by ticket in TLS 1.3
    Exchange exchange = Exchange::direct;
    Strangers strangers = Strangers::none;
    bool cachesVerdicts = false;  // only for this library: the client checks a chain once
};

// Both ends of one connection, driven in turn by the calling thread. Failures throw std::runtime_error.
class Connection {
public:
    virtual ~Connection() = default;
    virtual void shakeHands() = 0;
    virtual void send(bool fromServer, const char* bytes, int length) = 0;
    virtual void receive(bool atServer, char* buffer, int length) = 0;  // reads the whole length
    virtual bool isResumed() const = 0;
};

class Library {
public:
    virtual ~Library() = default;
    virtual std::unique_ptr<Connection> connect(Wire& wire) = 0;  // from any thread, unless sessions are resumed or strangers take turns
};

struct Identities {
    pki::Identity root, server;
    std::vector<pki::Identity> strangers;  // far more than a library caches in decoded form
};

// The environments of one side. If there are several, each connection uses the next one.
template <class Environment>
class Side {
public:
    void add(Environment environment) { d_environments.push_back(std::move(environment)); }
    const Environment& next() { return d_environments.size() == 1 ? d_environments.front() : d_environments[d_turn++ % d_environments.size()]; }

private:
    std::vector<Environment> d_environments;
    std::size_t d_turn = 0;
};

std::unique_ptr<Library> makeZVT(const Task& task, const Identities& identities);
std::unique_ptr<Library> makeLibssl(const Task& task, const Identities& identities);
