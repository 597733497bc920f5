#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "cms/base/buffer.h"
#include "state/forward.h"

// The (hash, signature) pairs of TLS 1.2, as a ClientHello and a CertificateRequest list them: two bytes each.

using SignaturePair = std::pair<std::uint32_t, std::uint32_t>;
using SignaturePairs = std::vector<SignaturePair>;

ZVTBuffer encodeSignaturePairs(const SignaturePairs& pairs);
SignaturePairs decodeSignaturePairs(ZVTASNCBuffer bytes);  // ignores an odd byte at the end

// The pairs of the peer's list with which this side may sign, in the peer's order.
SignaturePairs decodeAllowedSignaturePairs(ZVTASNCBuffer bytes, const SignaturePairs& allowed);

// The pairs that this side accepts in signatures: the configured ones or, without any, the secure ones.
SignaturePairs getAcceptedSignaturePairs(const EnvironmentHandle& environment);
