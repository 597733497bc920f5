// A whole client, from the first byte of its peer to the last.

#include "support/wholeend.h"

const FuzzedApplication::Role fuzzedRole = FuzzedApplication::client;
