#pragma once

#include "library.h"
#include "measure.h"

// The least that any library over libcrypto has to pay.

// The public-key operations of one full handshake, both ends together: the signature, its check and that of the certificate, two key pairs
// and two shared secrets. A client certificate doubles the first three.
Work publicKeyWork(const Task& task, const Identities& identities);

// So many bytes in records as long as they may be, sealed with keys that were set before, sent through the wire and opened on the other side.
Work recordWork(const std::string& suite, int length);
