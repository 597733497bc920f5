/*
 * Helpers that let the codec tests write bytes as hexadecimal text and compare failures as
 * numbers. Text goes through bytesOf into a codec and comes back through encoded or hexOf, without
 * blanks. thrownBy turns an exception of the library into its code, and tryDamaged feeds a decoder
 * many broken variants of one input.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "codec/stream/fields.h"

// Hexadecimal digits as bytes; blanks are skipped.
inline ZVTFastBuffer bytesOf(std::string_view hex) {
    ZVTFastBuffer bytes;
    std::string digits;
    for (const char c : hex)
        if (c != ' ')
            digits += c;
    // Takes digits in pairs; an odd last digit is dropped, so ABC gives the single byte AB.
    for (std::size_t i = 0; i + 1 < digits.size(); i += 2)
        bytes.append(static_cast<unsigned char>(std::stoi(digits.substr(i, 2), nullptr, 16)));
    return bytes;
}

inline std::string hexOf(ZVTASNCBuffer bytes) {
    return toHex({reinterpret_cast<const char*>(bytes.getValue()), bytes.getLength()});
}

inline std::string withoutBlanks(std::string_view hex) {
    return hexOf(bytesOf(hex));
}

inline std::string encoded(zvtsslDissector& codec) {
    zvtsslData data;
    codec.encode(data);
    return hexOf(data.getBuffer());
}

constexpr int sizeError = ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, shortField = ZVTSSLPROTOCOLDISSECTOR_ERROR_SHORT,
              needMore = ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE, valueError = ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE;

// The code that the call throws, 0 for none.
inline int thrownBy(const std::function<void()>& call) {
    // Exceptions of other types pass through and fail the test that made the call.
    try {
        call();
        return 0;
    } catch (const ZVTException& e) {
        return e.getError();
    }
}

// Codec and data stay with the caller, who can check the position and the partly filled codec
// after a failure.
inline int decodeError(zvtsslDissector& codec, zvtsslData& data) {
    return thrownBy([&] { codec.decode(data); });
}

// Cuts a valid input at every length, and damages each of its bytes. Each attempt must end in a message or a refusal.
inline void tryDamaged(ZVTASNCBuffer valid, const std::function<void(zvtsslData&)>& decode) {
    const auto attempt = [&](ZVTFastBuffer bytes) {
        zvtsslData data(std::move(bytes));
        try {
            decode(data);
        } catch (const ZVTException&) {
        }
        // Holds after success and refusal alike: no decoder may leave the position behind the end.
        EXPECT_LE(data.getPosition(), data.getLength());
    };
    // Ends before the full length. An input of 10 bytes gives 10 cuts and, below, 40 spoiled
    // copies.
    for (unsigned length = 0; length < valid.getLength(); ++length)
        attempt(ZVTFastBuffer(valid.sub(0, length)));
    for (unsigned i = 0; i < valid.getLength(); ++i)
        for (const unsigned char wrong : {0x00, 0x01, 0x7F, 0xFF}) {
            ZVTFastBuffer spoiled(valid);
            spoiled.assignAt(i, wrong);
            attempt(std::move(spoiled));
        }
}
