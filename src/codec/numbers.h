#pragma once

#include <cstdint>

// Protocol numbers that are used in more than one place, under the names of the standards. They convert to the integers of the codecs.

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
    draftHelloRetryRequest = 6,  // no longer sent by any peer, but still shown in transcripts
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
    messageHash = 254,  // never sent: an entry of the transcript that is hashed
};
}

namespace HeartbeatType {
enum Value : std::uint8_t { request = 1, response = 2 };
}

namespace ExtensionType {
enum Value : std::uint32_t {
    serverName = 0,
    maxFragmentLength = 1,
    trustedCaKeys = 3,
    statusRequest = 5,
    supportedGroups = 10,
    ecPointFormats = 11,
    signatureAlgorithms = 13,
    alpn = 16,
    statusRequestV2 = 17,
    signedCertificateTimestamp = 18,
    padding = 21,
    encryptThenMac = 22,
    extendedMasterSecret = 23,
    longTermSupport = 26,
    sessionTicket = 35,
    preSharedKey = 41,
    earlyData = 42,
    supportedVersions = 43,
    cookie = 44,
    pskKeyExchangeModes = 45,
    certificateAuthorities = 47,
    oidFilters = 48,
    postHandshakeAuth = 49,
    signatureAlgorithmsCert = 50,
    keyShare = 51,
    extendedRandom = 100,
    nextProtocolNegotiation = 13172,
    pqcKeyShare = 0x9A9A,
    renegotiationInfo = 0xFF01,
    ticketRequest = 0xFFFF,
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

namespace WireVersion {
enum Value : std::uint16_t { TLS12 = 0x0303, TLS13 = 0x0304 };  // TLS 1.3 writes TLS12 wherever older peers look
}

// Entries in lists of suites that are no suites.
namespace SignallingSuite {
enum Value : std::uint32_t { renegotiation = 0x00FF, fallback = 0x5600 };
}

namespace StatusType {
enum Value : std::uint32_t { ocsp = 1, ocspMulti = 2 };
}

namespace PskMode {
enum Value : std::uint8_t { withKeyExchange = 1 };
}

namespace NamedGroup {
enum : std::uint32_t { secp256r1 = 23, secp384r1 = 24, secp521r1 = 25, x25519 = 29, x448 = 30, noGroup = 0xFFFF };
}

// The two halves of a signature pair of TLS 1.2.
namespace HashCode {
enum : std::uint32_t { none = 0, MD5 = 1, SHA1 = 2, SHA224 = 3, SHA256 = 4, SHA384 = 5, SHA512 = 6, ofScheme = 8 };  // 8 starts RSA-PSS and EdDSA
}
namespace SignatureCode {
enum : std::uint32_t { none = 0, RSA = 1, DSA = 2, ECDSA = 3 };
}

// A signature pair as one number, as in TLS 1.3: the hash is the high byte.
namespace SignatureScheme {
enum Value : std::uint16_t {
    rsaPkcs1Md5 = 0x0101,
    rsaPkcs1Sha1 = 0x0201,
    dsaSha1 = 0x0202,
    ecdsaSha1 = 0x0203,
    rsaPkcs1Sha224 = 0x0301,
    ecdsaSha224 = 0x0303,
    rsaPkcs1Sha256 = 0x0401,
    dsaSha256 = 0x0402,
    ecdsaP256Sha256 = 0x0403,
    rsaPkcs1Sha384 = 0x0501,
    dsaSha384 = 0x0502,
    ecdsaP384Sha384 = 0x0503,
    rsaPkcs1Sha512 = 0x0601,
    dsaSha512 = 0x0602,
    ecdsaP521Sha512 = 0x0603,
    rsaPssRsaeSha256 = 0x0804,
    rsaPssRsaeSha384 = 0x0805,
    rsaPssRsaeSha512 = 0x0806,
    ed25519 = 0x0807,
    ed448 = 0x0808,
    rsaPssPssSha256 = 0x0809,
    rsaPssPssSha384 = 0x080A,
    rsaPssPssSha512 = 0x080B,
};
}

// SSL 2.0
namespace SSLV2MessageType {
enum Value : std::uint8_t {
    error,
    clientHello,
    clientMasterKey,
    clientFinished,
    serverHello,
    serverVerify,
    serverFinished,
    requestCertificate,
    clientCertificate
};
}
namespace SSLV2ErrorCode {
enum Value : std::uint16_t { noCipher = 1, noCertificate = 2, badCertificate = 4, unsupportedCertificate = 6, badMessage = 16 };
}
namespace SSLV2Number {
constexpr std::uint16_t version = 2;
constexpr std::uint8_t x509Certificate = 1, md5WithRSA = 1;
constexpr std::uint8_t shortHeaderBit = 0x80, escapeBit = 0x40;  // of the first byte of a record
}  // namespace SSLV2Number
