#pragma once

#include "library.h"
#include "measure.h"

// The minimum cost for any library that uses libcrypto.

// The public-key operations of one full handshake, both ends together: the signature, its check and that of the certificate, two key pairs
// and two shared secrets. A client certificate doubles the first three, and a resumption needs none of them.
Work publicKeyWork(const Task& task, const Identities& identities);

// Seals `length` bytes in records of the maximum length, sends them through the wire and opens them on the other side. The time for setting the keys
// is not included.
Work recordWork(const std::string& suite, int length);
