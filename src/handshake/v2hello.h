#pragma once

// The challenge of the own hello in SSLv2 format stands at the end of clientRandom, where SSL 2.0 finds it.
constexpr unsigned v2ChallengeLength = 16;
