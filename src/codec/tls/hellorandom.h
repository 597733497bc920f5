#pragma once

#include <array>
#include <cstdint>

#include "cms/base/buffer.h"

class TLSV13Random;
class ZVTKRYAlgorithmFactory;

// Constant bytes from the protocol. They can be compared and copied like any buffer.
template <unsigned Count>
struct FixedBytes {
    std::uint8_t bytes[Count];

    static constexpr unsigned getLength() { return Count; }
    operator ZVTASNCBuffer() const { return {bytes, Count}; }
};

inline constexpr unsigned helloRandomLength = 32;

// The random of every HelloRetryRequest: SHA-256 of "HelloRetryRequest". Only this distinguishes it from a ServerHello.
inline constexpr FixedBytes<32> helloRetryRequestRandom{{0xCF, 0x21, 0xAD, 0x74, 0xE5, 0x9A, 0x61, 0x11, 0xBE, 0x1D, 0x8C,
                                                         0x02, 0x1E, 0x65, 0xB8, 0x91, 0xC2, 0xA2, 0x11, 0x16, 0x7A, 0xBB,
                                                         0x8C, 0x5E, 0x07, 0x9E, 0x09, 0xE2, 0xC8, 0xA8, 0x33, 0x9C}};

// The last 8 bytes of a ServerHello random if a server that supports TLS 1.3 chooses less: "DOWNGRD", then 1 for TLS 1.2, 0 for older versions.
inline constexpr FixedBytes<8> downgradeSentinelTLSV12{{'D', 'O', 'W', 'N', 'G', 'R', 'D', 1}};
inline constexpr FixedBytes<8> downgradeSentinelTLSV11{{'D', 'O', 'W', 'N', 'G', 'R', 'D', 0}};

// The mark by which two of these libraries recognise each other's post-quantum mode during an ordinary handshake.
//
// The first 16 bytes of a random are marked if a chain of eight keyed hashes over them ends in a pattern that depends on the random's last byte. One
// random in 32768 carries the mark by chance, so a side without the mode removes it from its own. The mark is a label, not a proof: anybody who reads
// this file can create one.
//
// Finding a marked value takes about 128 hashes, testing one takes eight. Use one object on one thread at a time.
class CryptoMASH {
public:
    static constexpr unsigned valueLength = 16;  // of the part that carries the mark

    explicit CryptoMASH(const ZVTKRYAlgorithmFactory* factory = nullptr) : d_factory(factory) {}
    virtual ~CryptoMASH() = default;

    // Marking also changes the last byte. Throws Code::badParameter if the random is shorter than 16 bytes.
    void markRandom(TLSV13Random& random);
    void unmarkRandom(TLSV13Random& random);
    bool isRandomMarked(const TLSV13Random& random);
    bool isRandomMarked(ZVTASNCBuffer random);

    // Mark, unmark and test only the first 16 bytes of a random; any other length throws Code::badParameter. They use the check byte of the last
    // call, and markValue sets a new one.
    ZVTFastBuffer markValue(ZVTASNCBuffer value);
    ZVTFastBuffer unmarkValue(ZVTASNCBuffer value);
    bool isValueMarked(ZVTASNCBuffer value);
    bool testMark(unsigned char first, unsigned char second) const;

private:
    using Value = std::array<std::uint8_t, valueLength>;

    const ZVTKRYAlgorithmFactory* d_factory;
    std::uint8_t d_checkByte = 0;

    Value next(const Value& value) const;
    static Value valueOf(ZVTASNCBuffer bytes);
    ZVTASNCBuffer prepare(ZVTASNCBuffer random);
    void change(TLSV13Random& random, ZVTFastBuffer (CryptoMASH::*changeValue)(ZVTASNCBuffer));
};

class tls13RandomMASH : public CryptoMASH {
public:
    using CryptoMASH::CryptoMASH;
};
