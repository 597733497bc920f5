#pragma once

#include <cstdint>

// The states of environments, connections and handshakes. Traces and getters show the numbers.

// The values of EnvironmentHandle::state.
namespace EnvironmentState {
constexpr std::int32_t opened = 0, initialised = 1, closePending = 2;
}

// The values of SecureSocHandle::state. From wantRead on, a handshake is interrupted and waits to be continued.
namespace ConnectionState {
constexpr std::int32_t opened = 1, running = 2;
constexpr std::int32_t wantRead = 3, wantWrite = 4, wantValidate = 5, wantHandshake = 6;
constexpr bool isInChainCheck(std::int32_t state) {
    return state == wantValidate || state == wantHandshake;
}
}  // namespace ConnectionState

// The values of SSLHandle::state. The last three belong to a renegotiation.
enum HandshakeState : std::uint32_t {
    state_Initial,
    state_Negotiate,
    state_ChangeCipherSpecPending,
    state_FinishedPending,
    state_Connect,
    state_ConnectedNegotiate,
    state_ConnectedChangeCipherSpecPending,
    state_ConnectedFinishedPending,
    stateCount
};

// The role of this side in a handshake.
namespace HandshakeMode {
enum Value : int { clientWithV2Hello, server, serverThatAsks, serverThatRequires, client };
}

// The role for which an own key is chosen.
enum class KeyRole : bool { client, server };

// The results of a protocol object's getVersionId.
namespace VersionId {
constexpr int upToTLS12 = 0, TLS13 = 34, DTLS10 = -10, DTLS12 = -12;
}
