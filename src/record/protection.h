#pragma once

#include "record/krycontext.h"
#include "state/handle.h"

// The body of one record under the keys of a direction, for TLS and DTLS alike. The caller counts records and writes headers.

struct PaddingMode {  // of CBC records; the second two are for tests of peers
    bool smart = false, longest = false, flipped = false;
};

// Replaces what stands behind the first `headerLength` bytes of `record` by the sealed text. Those bytes are the caller's to fill.
void sealFragment(Direction& direction, const RecordInfo& info, ZVTASNCBuffer text, const PaddingMode& padding, unsigned headerLength,
                  ZVTFastBuffer& record);

// Checks and deciphers the body where it stands and answers its text. Throws badMac, with its alert, for whatever may be forged,
// badMessage for lengths that cannot be. The text of an authenticated cipher may be deciphered into `room` instead, if it fits there.
std::span<std::uint8_t> openFragment(Direction& direction, const RecordInfo& info, std::span<std::uint8_t> body, bool strictPadding,
                                     std::span<std::uint8_t> room = {});

// Whether the bytes of a CBC padding are checked, as the environment is set.
bool isPaddingStrict(const SSLHandle& shp);
