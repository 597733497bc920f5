#pragma once

#include "state/handle.h"

// The cipher kinds of SSL 2.0, and the keys derived from a master key.

// Stores the kind in the session, and as the pending one of the connection. Throws Code::unknown for a number that is no kind.
void SelectV2CipherSpec(SSLHandle& shp, std::uint32_t kind);

// How many bytes of the master key are sent in the clear: all but five for the export kinds, none for the others.
unsigned getClearKeyLength(const CipherSpec& spec);

// Sets up cipher and MAC of both directions, from the session's master key and key argument.
void ProduceKeys(SSLHandle& shp, ZVTASNCBuffer challenge, ZVTASNCBuffer connectionId);

// The data that a client signs to prove that it owns its certificate. Marked sensitive, because it contains the connection's keys.
ZVTBuffer makeCertificateProof(const SSLHandle& shp, ZVTASNCBuffer certificateChallenge, ZVTASNCBuffer serverCertificate);
