/*
 * Gives a session its key, hash, serial number and expiry. A server session is keyed by sessionId
 * and a client session by peerId, so the constructor and generateSessionID end with rehash to keep
 * the stored hash in step. Expiry is kept in steady time, to which expireBy converts the
 * certificate's end. When a session found is not resumed, forgetResumption turns it back into a
 * new one.
 */
#include "session/session.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>

#include "cms/asn1/certificate.h"
#include "cms/base/clock.h"
#include "cms/crypto/utility.h"

namespace {

std::atomic<std::uint32_t> sessionSerialCounter{0};

// The ELF string hash.
std::uint32_t hashOf(ZVTASNCBuffer key) {
    std::uint32_t hash = 0;
    for (unsigned char byte : key) {
        hash = (hash << 4) + byte;
        const std::uint32_t top = hash & 0xF0000000;
        // Folds the top four bits into bits 4 to 7 and clears them, so the hash stays below 2^28:
        // 0x12345678 becomes 0x02345668.
        hash = (hash ^ top >> 24) & ~top;
    }
    return hash;
}

// Callers pass the text to C programs, so it includes the final NUL.
ZVTString base64WithNul(ZVTASNCBuffer bytes) {
    ZVTString text(ZVTASNCBuffer(ZVTKRYUtility::encodeData_BASE64(bytes)));
    if (!text.empty())
        text.push_back('\0');
    return text;
}

}  // namespace

ZvtSSLSession::ZvtSSLSession(bool isServer, const ZVTBuffer& peer) {
    isServerSession = isServer;
    peerId = peer;
    serialNumber = sessionSerialCounter.fetch_add(1, std::memory_order_relaxed);
    rehash();
}

void ZvtSSLSession::rehash() {
    hash = hashOf(key());
}

bool ZvtSSLSession::operator==(const ZvtSSLSession& other) const {
    return isServerSession ? sessionId.compare(other.sessionId) == 0 : peerId.compare(other.peerId) == 0;
}

bool ZvtSSLSession::Valid() {
    // Storing the result makes expiry final: a later expireBy cannot revive the session. An
    // expiryTime equal to the current time counts as expired.
    valid = valid && expiryTime > ZVTClock::getSteadyTime();
    return valid;
}

void ZvtSSLSession::expireBy(std::int64_t time) {
    // A latestExpiry of 0 means no limit, so `time` stands in for it. With time 1000, latestExpiry
    // 800 and a certificate end of 900 the result is 800; with latestExpiry 0 it is 900.
    expiryTime = std::min({time, latestExpiry != 0 ? latestExpiry : time, ZVTClock::toSteadyTime(getPeerCertificateEnd())});
}

std::int64_t ZvtSSLSession::getPeerCertificateEnd() const {
    constexpr std::int64_t never = std::numeric_limits<std::int64_t>::max();
    try {
        return peerCertificate.empty() ? never : ZVTASNx509Certificate(peerCertificate).notAfter().getSeconds();
    } catch (const ZVTException&) {
        return never;  // only an unchecked chain can have a certificate without a date
    }
}

void ZvtSSLSession::generateSessionID() {
    sessionId.clear();
    if (majorVersion == 2) {
        const unsigned char serial[4] = {static_cast<unsigned char>(serialNumber >> 24), static_cast<unsigned char>(serialNumber >> 16),
                                         static_cast<unsigned char>(serialNumber >> 8), static_cast<unsigned char>(serialNumber)};
        const auto process = static_cast<std::uint32_t>(getpid());
        const auto now = static_cast<std::uint32_t>(ZVTClock::getDate());
        // Bytes 0 to 3 hold the process ID, 4 to 7 the start of peerId, 8 to 11 the time and 12 to
        // 15 the serial number. A shorter peerId leaves zeros.
        unsigned char id[16] = {};
        std::memcpy(id, &process, 4);
        for (unsigned i = 0; i < 4 && i < peerId.getLength(); ++i)
            id[4 + i] = peerId[i];
        std::memcpy(id + 8, &now, 4);
        std::memcpy(id + 12, serial, 4);
        sessionId.assign(sizeof id, id);
    } else {
        sessionId = ZVTKRYUtility::generatePublicRandomData(32);
    }
    rehash();
}

void ZvtSSLSession::forgetResumption(const ZVTBuffer& peerCertificateBefore) {
    peerCertificate = peerCertificateBefore;
    masterSecret.clear();
    keyArg.clear();
    ticket.clear();
    newSession = true;
    expiryTime = latestExpiry = 0;  // they belonged to the session found; the new one gets its own
    // Without a new serial number, an SSL 2.0 ID generated in the same second would equal that of the session found.
    serialNumber = sessionSerialCounter.fetch_add(1, std::memory_order_relaxed);
    // Must follow the new serial number, which goes into an SSLv2 ID. A client session keeps its
    // key, peerId.
    if (isServerSession)
        generateSessionID();
}

ZVTString ZvtSSLSession::getSessionIDBase64() const {
    return base64WithNul(sessionId);
}
ZVTString ZvtSSLSession::getPeerIDBase64() const {
    return base64WithNul(peerId);
}
