/*
 * Counts the records and bytes that pass in one direction and throws once a cipher's limit is
 * reached. The record count also supplies the sequence number, so each record must go through
 * CipherHighwaterCallback once. A warning for reading goes to the application at once, while one
 * for writing waits in isWarningDue until warnOfLimit delivers it.
 */
#include "record/limits.h"

#include <utility>

#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "record/codes.h"
#include "state/connection.h"
#include "state/environment/records.h"

namespace {

constexpr std::uint64_t rc4Records = 0x4000000;
constexpr std::uint64_t gcmRecords = std::uint64_t{1} << 32;
constexpr std::uint32_t gcmWarning = 0x169C9E6, gcmRecordsEx = 0x16A09E6;  // the warning comes 16384 records before the end
// 2^35 bytes, which are 2^32 blocks of 8 bytes.
constexpr std::uint64_t tdeaBytes = std::uint64_t{8} << 32;

void warnApplication(SecureSocHandle& connection) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherHighwaterCallback");
    // This copy keeps the user data alive even if the callback replaces it on the connection.
    const std::shared_ptr<ZVTBuffer> userData = connection.userData;
    try {
        if (connection.settings.cipherHighwaterCallback != nullptr)
            ZVTPresence::callApplication(
                [&] { connection.settings.cipherHighwaterCallback(&connection, connection.fd, userData ? userData->getValue() : nullptr); });
    } catch (...) {
        traceMessage("Disregarded exception from callback");
    }
}

}  // namespace

std::uint64_t CipherHighwaterCallback(SSLHandle& shp, Direction& direction) {
    const std::uint64_t mine = direction.sequence++;
    const std::uint64_t count = direction.sequence;
    // The count is 0 only after the counter has wrapped around.
    if (count == 0)
        throwRecord(Code::sequenceExhausted, "Sequence number exhaustion.");

    const EnvironmentHandle& environment = *shp.connection->environment;
    switch (direction.cipherSpec.Cipher_Alg) {
        case CipherSpec::RC4:
            if (environment.records->enforceRc4Restriction && count > rc4Records)
                throwRecord(Code::bytesExhausted, "RC4 exhaustion.");
            break;
        case CipherSpec::AES_GCM:
            if (environment.records->enforceGcmRestriction && count >= gcmRecords)
                throwRecord(Code::bytesExhausted, "GCM exhaustion.");
            if (environment.records->enforceGcmRestrictionEx) {
                if (count > gcmRecordsEx)
                    throwRecord(Code::bytesExhausted, "GCM exhaustion EX.");
                // Testing for equality makes the warning come once as the count rises, not with
                // each later record.
                if (count == gcmWarning && &direction == &shp.read)
                    warnApplication(*shp.connection);
                else if (count == gcmWarning)
                    direction.isWarningDue = true;
            }
            break;
        default:
            break;
    }
    return mine;
}

void warnOfLimit(SSLHandle& shp) {
    // The flag is cleared before the callback runs, so writes made inside the callback do not warn
    // again.
    if (std::exchange(shp.write.isWarningDue, false))
        warnApplication(*shp.connection);
}

void TDEAHighwaterCheck(SSLHandle& shp, Direction& direction, std::uint32_t count) {
    // Bytes are added for all ciphers, but only triple DES is held to a limit. The record that
    // reaches it is already refused.
    direction.bytes += count;
    if (direction.cipherSpec.Cipher_Alg == CipherSpec::TDEA && direction.bytes >= tdeaBytes &&
        shp.connection->environment->records->enforceTdeaRestriction)
        throwRecord(Code::bytesExhausted, "TDEA exhaustion.");
}
