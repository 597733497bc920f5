#pragma once

#include <array>
#include <span>

#include "codec/tls13/extensions.h"

// All extensions of TLS 1.3, one row for each. The blocks of the messages use this table to send, read and compare them.

class SSLHandle;
class tls13ProtocolProcessor;

enum class ExtnPlace : std::uint8_t {
    clientHello,
    secondClientHello,  // after a HelloRetryRequest
    helloRetryRequest,
    serverHello,
    secondServerHello,
    encryptedExtensions,
    certificateRequest,
    count,
};

// How an extension changes in the second ClientHello.
enum class InSecondHello : std::uint8_t {
    stays,  // must be repeated, but only its type is compared. This also applies to types that are not in the table.
    same,
    changes,
    mayVanish,  // depends on the ticket or the length of the hello: sent by tls13ClientHelloExtns::appendEnding, after all others
};

struct tls13ExtnRow {
    // Returns true if there is an extension to send, or if one has been accepted.
    using Step = bool (*)(tls13ProtocolProcessor& owner, SSLHandle& engine, TLSV13SingleExtension& extension);
    struct Steps {
        Step encode = nullptr, decode = nullptr;  // null: not in this message
    };

    unsigned type;
    InSecondHello inSecondHello = InSecondHello::stays;
    const char* limit = "";          // error text for a second extension of this type
    bool isForOlderServers = false;  // sent in the hello in case the server chooses an older version
    std::array<Steps, static_cast<std::size_t>(ExtnPlace::count)> steps{};

    constexpr Steps& at(ExtnPlace place) { return steps[static_cast<std::size_t>(place)]; }
    constexpr const Steps& at(ExtnPlace place) const { return steps[static_cast<std::size_t>(place)]; }
};

std::span<const tls13ExtnRow> getExtnTable();    // in wire order
const tls13ExtnRow* findExtnRow(unsigned type);  // null if there is none
