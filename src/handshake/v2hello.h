#pragma once

// In our own hello in SSLv2 format, the challenge is at the end of clientRandom, where SSL 2.0 expects it.
constexpr unsigned v2ChallengeLength = 16;
