#pragma once

#include <array>
#include <span>

#include "codec/tls13/extensions.h"

// All extensions of TLS 1.3, one row for each. The blocks of the messages send, read and compare by this table.

class SSLHandle;
class tls13ProtocolProcessor;

enum class ExtnPlace : std::uint8_t {
    clientHello,
    secondClientHello,  // behind a HelloRetryRequest
    helloRetryRequest,
    serverHello,
    secondServerHello,
    encryptedExtensions,
    certificateRequest,
    count,
};

// What becomes of an extension in the second ClientHello.
enum class InSecondHello : std::uint8_t {
    stays,  // it comes again, and nobody looks at more than its type. So it is with types that are not in the table.
    same,
    changes,
    mayVanish,  // it goes with the ticket or with the length of the hello: tls13ClientHelloExtns::appendEnding sends these, behind all others
};

struct tls13ExtnRow {
    // Answers whether there was something: an extension to send, or one that has been accepted.
    using Step = bool (*)(tls13ProtocolProcessor& owner, SSLHandle& engine, TLSV13SingleExtension& extension);
    struct Steps {
        Step encode = nullptr, decode = nullptr;  // null: not in this message
    };

    unsigned type;
    InSecondHello inSecondHello = InSecondHello::stays;
    const char* limit = "";          // a second one is refused as more than this
    bool isForOlderServers = false;  // in the hello for those that choose another version
    std::array<Steps, static_cast<std::size_t>(ExtnPlace::count)> steps{};

    constexpr Steps& at(ExtnPlace place) { return steps[static_cast<std::size_t>(place)]; }
    constexpr const Steps& at(ExtnPlace place) const { return steps[static_cast<std::size_t>(place)]; }
};

std::span<const tls13ExtnRow> getExtnTable();    // in the order of the wire
const tls13ExtnRow* findExtnRow(unsigned type);  // or null
