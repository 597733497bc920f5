#pragma once

#include "record/krycontext.h"
#include "state/handle.h"

constexpr unsigned largestMac = 64;

// The MAC of one record, Hash_Size bytes: the SSLv3 form if the direction holds a MAC secret, otherwise HMAC. Does not change the sequence number.
void computeRecordMac(Direction& direction, const RecordInfo& info, ZVTASNCBuffer fragment, std::uint8_t* mac);

// Gives a direction the MAC of its cipher spec. `ssl3`: the SSLv3 form.
void installMac(Direction& direction, ZVTASNCBuffer secret, bool ssl3, const ZVTKRYAlgorithmFactory& factory);
