/*
 * Converts sessions to DER records and back, for a cache that the application keeps. Encoding
 * copies the session into a ZVTASNSSLSessionData and writes that out; decoding reads the bytes
 * into one and then copies its fields to a session. Both directions walk the same list in
 * forEachField, with ToRecord or FromRecord as the copier, while version and expiry are handled
 * apart. A failed encoding throws, but a failed decoding returns false and leaves the caller's
 * session as it was.
 */
#include "session/sessionrecord.h"

#include <limits>

#include "cms/base/clock.h"
#include "codec/exceptions.h"

namespace {

// getSession refuses every other number, so after a change of this value the sessions already
// stored count as misses.
constexpr int recordVersion = 3;

// The fields of a record, listed once for both directions: `f` gets each field together with the corresponding member of the session.
template <class Record, class Session, class F>
void forEachField(Record& record, Session& session, F f) {
    // A member that is not listed here does not survive the record: after reading, `ticket` is
    // empty and `newSession` is true, as in a fresh session.
    f(record.sessionId, session.sessionId);
    f(record.peerId, session.peerId);
    f(record.masterSecret, session.masterSecret);
    f(record.keyArg, session.keyArg);
    f(record.peerCertificate, session.peerCertificate);
    f(record.cipherSpec, session.cipherSpec);
    f(record.isServerSession, session.isServerSession);
    f(record.majorVersion, session.majorVersion);
    f(record.minorVersion, session.minorVersion);
    f(record.maxFragmentLength, session.maxFragmentLength);
    f(record.serverNameAcknowledged, session.serverNameAcknowledged);
    f(record.serverNameCritical, session.serverNameCritical);
    f(record.extendedRandomSize, session.extendedRandomSize);
    f(record.extendedRandomCritical, session.extendedRandomCritical);
    f(record.statusRequestOffered, session.statusRequestOffered);
    f(record.signatureAlgorithms, session.signatureAlgorithms);
    f(record.compressionMethod, session.compressionMethod);
    f(record.ticketSession, session.ticketSession);
    f(record.encryptThenMac, session.encryptThenMac);
    f(record.extendedMasterSecret, session.extendedMasterSecret);
    f(record.longTermSupport, session.longTermSupport);
    f(record.requestedServerName, session.requestedServerName);
    f(record.tls13TicketSession, session.tls13TicketSession);
    f(record.localCertificateDigest, session.localCertificateDigest);
    f(record.peerHostConstraints, session.peerHostConstraints);
}

// The type of the session's member picks the overload: buffers take the first, flags and numbers
// the second.
struct ToRecord {
    template <class Field>
    void operator()(Field& field, const ZVTBuffer& bytes) const {
        // An empty buffer leaves an optional field unset, but a mandatory field is set even then.
        if (!bytes.empty() || !field.is_optional())
            field = ZVTASNCBuffer(bytes);
    }
    template <class Field, class Number>
    void operator()(Field& field, const Number& value) const {
        field = value;
    }
};

struct FromRecord {
    template <class Field>
    void operator()(const Field& field, ZVTBuffer& bytes) const {
        // An absent field empties the member, which matches ToRecord leaving out empty optional
        // ones.
        const ZVTASNCBuffer value = field.is_present() ? ZVTASNCBuffer(*field) : ZVTASNCBuffer();
        bytes.assign(value.getLength(), value.getValue());  // `bytes` stays marked sensitive
    }
    template <class Field>
    void operator()(const Field& field, bool& flag) const {
        flag = *field;
    }
    template <class Field>
    void operator()(const Field& field, std::uint32_t& number) const {
        const std::int64_t value = (*field).getNumber();
        // Without this check the cast would wrap: a majorVersion of 4294967298 would become 2 and
        // pass for SSLv2. The throw comes before getSession has touched the caller's session.
        if (value < 0 || value > std::numeric_limits<std::uint32_t>::max())
            throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "wrong value");
        number = static_cast<std::uint32_t>(value);
    }
};

// The four smaller lengths are those a client can request with the TLS max_fragment_length
// extension; 16384 is the normal limit of a record.
bool isFragmentLength(std::uint32_t length) {
    return length == 512 || length == 1024 || length == 2048 || length == 4096 || length == 16384;
}

}  // namespace

ZVTASNSSLSessionData::ZVTASNSSLSessionData() {
    masterSecret.set_secure();
    keyArg.set_secure();
}

// Besides the fields of forEachField, this list has version and expiryTime. A new field belongs in
// both lists.
Fields ZVTASNSSLSessionData::fields() const {
    return {&version,
            &sessionId,
            &peerId,
            &expiryTime,
            &masterSecret,
            &keyArg,
            &peerCertificate,
            &cipherSpec,
            &isServerSession,
            &majorVersion,
            &minorVersion,
            &maxFragmentLength,
            &serverNameAcknowledged,
            &serverNameCritical,
            &extendedRandomSize,
            &extendedRandomCritical,
            &statusRequestOffered,
            &signatureAlgorithms,
            &compressionMethod,
            &ticketSession,
            &encryptThenMac,
            &extendedMasterSecret,
            &longTermSupport,
            &requestedServerName,
            &tls13TicketSession,
            &localCertificateDigest,
            &peerHostConstraints};
}

bool ZVTASNSSLSessionData::setSession(const ZvtSSLSession& session) {
    try {
        version = recordVersion;
        forEachField(*this, session, ToRecord());
        // The record carries a date instead of the steady time. latestExpiry is not stored;
        // getSession derives it from this date.
        expiryTime = ZVTClock::toDate(session.expiryTime);
        return true;
    } catch (const ZVTException&) {
        return false;
    }
}

bool ZVTASNSSLSessionData::getSession(ZvtSSLSession& session) const {
    try {
        if ((*version).getNumber() != recordVersion)
            return false;
        // Filled separately, so that an exception halfway leaves `session` unchanged. The role
        // given here is provisional, as the record's isServerSession replaces it.
        ZvtSSLSession read(false);
        forEachField(*this, read, FromRecord());
        // An unknown length does not spoil the record: 3000, for example, is replaced by the
        // default of 16384.
        if (!isFragmentLength(read.maxFragmentLength))
            read.maxFragmentLength = SSLSessionData().maxFragmentLength;
        // Setting both means that a later expireBy can shorten the life of the session, but not
        // extend it beyond the stored date.
        read.expiryTime = read.latestExpiry = ZVTClock::toSteadyTime((*expiryTime).getNumber());
        // The fields were written directly, so the hash is still that of the empty key from the
        // constructor.
        read.rehash();
        session = std::move(read);
        return true;
    } catch (const ZVTException&) {
        return false;
    }
}

ZVTBuffer encodeSessionRecord(const ZvtSSLSession& session) {
    ZVTASNSSLSessionData record;
    // The encoded record contains the master secret, so its buffer is marked sensitive before
    // anything is written to it.
    ZVTBuffer der = SSLSessionData::secret();
    if (!record.setSession(session) || record.write(der) != 0)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "wrong length");
    return der;
}

bool decodeSessionRecord(ZVTASNCBuffer bytes, ZvtSSLSession& session) {
    ZVTASNSSLSessionData record;
    return record.read(bytes) == 0 && record.getSession(session);
}
