#pragma once

#include "record/prf.h"
#include "state/handle.h"

// The key schedule of a connection, for SSLv3 to TLS 1.2 and DTLS. Functions that return an int return 0 or a code, but throw most failures.

int PRF(SSLHandle& shp, ProtocolLevel level, std::span<std::uint8_t> out, ZVTASNCBuffer secret, ZVTASNCBuffer label, ZVTASNCBuffer seed1,
        ZVTASNCBuffer seed2 = {});

// Fills `out`. SSLv3 ignores the label, except for its two suites that use the PRF.
int GenerateKeyBlock(SSLHandle& shp, ProtocolLevel level, ZVTASNCBuffer label, ZVTASNCBuffer secret, ZVTASNCBuffer seed1, ZVTASNCBuffer seed2,
                     std::span<std::uint8_t> out);

// Sets the session's master secret. For the extended form, the transcript must already contain the ClientKeyExchange.
int MakeMasterSecret(SSLHandle& shp, ProtocolLevel level, ZVTASNCBuffer premaster);

// Fills keyMaterial from the session's master secret, for both directions.
int MakeReadWriteKeys(SSLHandle& shp, ProtocolLevel level);

// UpdateWriteKey and UpdateReadKey switch everything that a ChangeCipherSpec changes in one direction: cipher spec, keys, MAC, compression,
// encrypt-then-MAC and the counters. UpdateWriteKey also sets maxRecordPlaintext.
int UpdateWriteKey(SSLHandle& shp, ProtocolLevel level);
int UpdateReadKey(SSLHandle& shp, ProtocolLevel level);

// Computes verify_data for the own or the peer's Finished, from the current transcript: 36 bytes in SSLv3, otherwise 12.
int MakeFinishMessage(SSLHandle& shp, ProtocolLevel level, bool own, std::span<std::uint8_t> out, std::uint32_t* length);

// The most application bytes that one record may carry under the current write keys.
std::uint32_t getRecordPlaintextLimit(const SSLHandle& shp);

const ZVTKRYAlgorithmFactory& getAlgorithmFactory(const SSLHandle& shp);
