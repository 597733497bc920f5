#pragma once

#include "state/handle.h"

// The cipher kinds of SSL 2.0, and the keys that come of a master key.

// Makes the kind that of the session and the pending one of the connection. Throws Code::unknown for a number that is no kind.
void SelectV2CipherSpec(SSLHandle& shp, std::uint32_t kind);

// How many bytes of the master key travel in the clear: with the kinds for export all but five.
unsigned getClearKeyLength(const CipherSpec& spec);

// Gives both directions their cipher and MAC, from the master key and the key argument of the session.
void ProduceKeys(SSLHandle& shp, ZVTASNCBuffer challenge, ZVTASNCBuffer connectionId);

// What a client signs to prove its certificate. Marked sensitive: it holds the keys of the connection.
ZVTBuffer makeCertificateProof(const SSLHandle& shp, ZVTASNCBuffer certificateChallenge, ZVTASNCBuffer serverCertificate);
