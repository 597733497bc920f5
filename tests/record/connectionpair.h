#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "record/keys.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/handle.h"

std::string toHex(ZVTASNCBuffer bytes);
std::vector<std::uint8_t> fromHex(const std::string& text);
std::vector<std::uint8_t> makeBytes(std::size_t count, unsigned seed = 1);

// One side of a connection: environment, connection and engine object, without a handshake.
class Side {
public:
    Side(int fd, bool isServer);
    ~Side();

    SSLHandle& shp() { return *engine; }
    void useEvents() { environment->useIoEvents = environment->useIoEventsHandshake = true; }

    std::shared_ptr<EnvironmentHandle> environment;
    std::shared_ptr<SecureSocHandle> connection;
    std::shared_ptr<SSLHandle> engine;
};

// Client and server over a pair of non-blocking sockets.
class ConnectionPair {
public:
    ConnectionPair();

    // Gives both sides the keys of a suite, made from fixed randoms and a fixed premaster secret.
    void agree(ProtocolVersion version, const CipherSpec& spec, bool macLast = false, bool compressed = false);

    // Lets each call of a socket function transfer `bytesPerCall` bytes at most. After every `callsBetweenBlocks` calls, one returns "would block".
    // 0: no limit.
    static void throttle(int bytesPerCall, int callsBetweenBlocks);
    static int socketCalls();  // since the last throttle()

private:
    struct Sockets {
        Sockets();
        ~Sockets();
        int ends[2];
    } d_sockets;

public:
    Side client, server;
};

struct Suite {
    const char* name;
    ProtocolVersion version;
    CipherSpec spec;
    bool macLast = false;
};
CipherSpec makeSpec(std::uint32_t cipher, std::uint32_t hash, std::uint32_t keySize, std::uint32_t prfHash = CipherSpec::prfOfVersion);
const std::vector<Suite>& allSuites();
