#pragma once

#include "record/krycontext.h"
#include "state/handle.h"

// Protects the body of one record with the keys of a direction, for TLS and DTLS. The caller counts records and writes headers.

struct PaddingMode {  // for CBC records; `longest` and `flipped` are for testing peers
    bool smart = false, longest = false, flipped = false;
};

// Replaces everything after the first `headerLength` bytes of `record` with the sealed text. The caller fills in the header.
void sealFragment(Direction& direction, const RecordInfo& info, ZVTASNCBuffer text, const PaddingMode& padding, unsigned headerLength,
                  ZVTFastBuffer& record);

// Verifies and decrypts the body in place, and returns its text. If the record may be forged, or has an impossible length, this throws badMac or
// badMessage, both with the alert bad_record_mac. With an authenticated cipher, the text may be decrypted into `room` instead, if it fits there.
std::span<std::uint8_t> openFragment(Direction& direction, const RecordInfo& info, std::span<std::uint8_t> body, bool strictPadding,
                                     std::span<std::uint8_t> room = {});

// Whether the padding bytes of CBC records are checked, according to the environment.
bool isPaddingStrict(const SSLHandle& shp);
