#pragma once

#include <cstdint>

// The numbers of the wire that more than one place needs, under the names of the standards. They convert to the integers of the codecs.

namespace ContentType {
enum Value : std::uint8_t { changeCipherSpec = 20, alert = 21, handshake = 22, applicationData = 23, heartbeat = 24 };
}

namespace HandshakeType {
enum Value : std::uint8_t {
    helloRequest = 0,
    clientHello = 1,
    serverHello = 2,
    helloVerifyRequest = 3,
    newSessionTicket = 4,
    encryptedExtensions = 8,
    certificate = 11,
    serverKeyExchange = 12,
    certificateRequest = 13,
    serverHelloDone = 14,
    certificateVerify = 15,
    clientKeyExchange = 16,
    finished = 20,
    certificateStatus = 22,
    keyUpdate = 24,
    nextProtocol = 67,
    messageHash = 254,  // stands in transcripts alone
};
}

namespace ExtensionType {
enum Value : std::uint32_t {
    serverName = 0,
    statusRequest = 5,
    supportedGroups = 10,
    signatureAlgorithms = 13,
    alpn = 16,
    padding = 21,
    preSharedKey = 41,
    earlyData = 42,
    supportedVersions = 43,
    cookie = 44,
    pskKeyExchangeModes = 45,
    certificateAuthorities = 47,
    postHandshakeAuth = 49,
    signatureAlgorithmsCert = 50,
    keyShare = 51,
    pqcKeyShare = 0x9A9A,
};
}

namespace Alert {
enum Level : std::uint8_t { warning = 1, fatal = 2 };
enum Description : std::uint8_t {
    closeNotify = 0,
    unexpectedMessage = 10,
    badRecordMac = 20,
    recordOverflow = 22,
    decompressionFailure = 30,
    handshakeFailure = 40,
    noCertificate = 41,
    badCertificate = 42,
    unsupportedCertificate = 43,
    illegalParameter = 47,
    decodeError = 50,
    decryptError = 51,
    protocolVersion = 70,
    internalError = 80,
    inappropriateFallback = 86,
    userCanceled = 90,
    noRenegotiation = 100,
    missingExtension = 109,
    unsupportedExtension = 110,
    unrecognizedName = 112,
    badCertificateStatusResponse = 113,
    noApplicationProtocol = 120,
};
}  // namespace Alert
